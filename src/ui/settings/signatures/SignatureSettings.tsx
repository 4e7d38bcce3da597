/** The user's signatures: whose is shown, its text, a suggestion for it, and its copy at the provider. */
import { useState } from 'react';
import { isEmptySignature } from '../../../data/render/signatures.ts';
import { useAccounts } from '../../accountsHub/accountsHub.ts';
import { ReadFailure } from '../../design/EmptyState.tsx';
import { Select } from '../../design/Field.tsx';
import { settingsStore, useSettings } from '../../settingsStore.ts';
import { ServerSignature } from './ServerSignature.tsx';
import { SignatureEditor, useSignatureDraft } from './SignatureEditor.tsx';
import { SignatureSuggestionCard } from './SignatureSuggestionCard.tsx';
import { signatureDrafts } from './signatureDrafts.ts';
import { showsNothing, signatureAt, signatureTargets, type SigTarget } from './signatureTargets.ts';

/**
 * Names the signature that applies when the chosen place has none: an address falls back to its
 * mailbox, a mailbox to the common one. With kind 'account' and `hasOwn` false it reads "This
 * mailbox has none of its own and uses the one for all mailboxes." For the default, `hasOwn` plays
 * no part.
 */
function hintFor({ kind }: SigTarget, hasOwn: boolean): string {
  if (kind === 'default') return 'Stands below what you write, unless the mailbox or the address has its own.';
  const place = kind === 'account' ? 'mailbox' : 'address';
  if (hasOwn) return `Stands below what you write from this ${place}.`;
  const other = kind === 'account' ? 'the one for all mailboxes' : 'the one of its mailbox';
  return `This ${place} has none of its own and uses ${other}.`;
}

/**
 * Signatures is mounted only when the settings are loaded and stored. Otherwise the editor could
 * open on a text that was never read.
 */
export function SignatureSettings() {
  const { loading, isStored } = useSettings();
  if (loading) return null;
  if (!isStored) return <ReadFailure what="your signatures" onRetry={() => void settingsStore.readAgain()} />;
  return <Signatures />;
}

function Signatures() {
  const { signatures } = useSettings().settings;
  const { accounts, activeAccountId } = useAccounts();
  // No JSON text is empty, so this matches no choice and the first one stands until the user picks
  // another.
  const [chosen, setChosen] = useState('');
  // The targets are compared by their JSON, such as `{"kind":"default"}`, since object identity
  // need not last from one render to the next. The order of the properties counts, so a target has
  // to be built the same way each time. The same text keys the card and the server copy below, so
  // both start afresh with another target.
  const choices = signatureTargets(accounts, signatures).map((choice) => ({
    ...choice,
    value: JSON.stringify(choice.target),
  }));
  // The mailbox of the chosen one may have been removed meanwhile.
  const { target, value } = choices.find((choice) => choice.value === chosen) ?? choices[0]!;
  // Read from the store that SignatureEditor uses by default, so typing there renders this
  // component too.
  const { html, isDirty } = useSignatureDraft(target);
  // The stored text, apart from what is being typed. The hint and the server copy go by it, while
  // the suggestion card goes by the draft as long as that is dirty.
  const saved = signatureAt(signatures, target);
  // The default signature has no mailbox of its own, so a suggestion for it is drawn from the
  // active one.
  const accountId = target.kind === 'default' ? activeAccountId : target.accountId;
  // Undefined when there is no such mailbox; the suggestion and the provider's part are then left
  // out, and the editor stays usable.
  const account = accounts.find((one) => one.accountId === accountId);

  return (
    <>
      <div className="tavren-mailbox-choice">
        <Select
          label="Signature for"
          hint={hintFor(target, !isEmptySignature(saved))}
          options={choices}
          value={value}
          onChange={setChosen}
        />
      </div>
      <SignatureEditor target={target} />
      {account && (
        <>
          <SignatureSuggestionCard
            key={`suggestion ${value}`}
            account={account}
            target={target}
            hasSignature={!showsNothing(isDirty ? html : saved.html)}
            onApply={(found) => signatureDrafts.replace(target, found)}
          />
          <div className="tavren-signature-part">
            <h5>Copy at your provider</h5>
            {target.kind === 'default' ? (
              <p className="tavren-field-note">
                Providers keep a signature for each sender address. Choose a mailbox above to give its provider a copy.
              </p>
            ) : (
              <ServerSignature
                key={`server ${value}`}
                account={account}
                target={target}
                savedHtml={saved.html}
                hasUnsavedChanges={isDirty}
              />
            )}
          </div>
        </>
      )}
    </>
  );
}
