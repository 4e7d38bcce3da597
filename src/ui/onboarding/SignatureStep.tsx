/** The words that stand below every letter: for all mailboxes, or for one of them. */
import { useState } from 'react';
import { isEmptySignature } from '../../data/render/signatures.ts';
import { useAccounts } from '../accountsHub/accountsHub.ts';
import { Select } from '../design/Field.tsx';
import { SignatureEditor } from '../settings/signatures/SignatureEditor.tsx';
import { DEFAULT_TARGET, signatureAt, type SigTarget } from '../settings/signatures/signatureTargets.ts';
import { useSettings } from '../settingsStore.ts';

const DEFAULT_VALUE = '__default__';

export function SignatureStep({ accountCount }: { accountCount: number }) {
  const { accounts } = useAccounts();
  const { settings, loading } = useSettings();
  const [chosenId, choose] = useState(DEFAULT_VALUE);
  const hasMailbox = Number.isFinite(accountCount) && accountCount > 0 && accounts.length > 0;
  // It may have been removed meanwhile.
  const chosen = accounts.find(({ accountId }) => accountId === chosenId);
  const target: SigTarget = chosen ? { kind: 'account', accountId: chosen.accountId } : DEFAULT_TARGET;
  const options = accounts.map(({ accountId, displayName }) => {
    const usesDefault = isEmptySignature(signatureAt(settings.signatures, { kind: 'account', accountId }));
    return { value: accountId, label: usesDefault ? `${displayName} — uses default` : displayName };
  });
  return (
    <>
      {hasMailbox ? (
        <Select
          label="Signature for"
          disabled={loading}
          options={[{ value: DEFAULT_VALUE, label: 'Default — every mailbox without its own' }, ...options]}
          value={chosen?.accountId ?? DEFAULT_VALUE}
          onChange={choose}
        />
      ) : (
        <p className="tavren-wizard-lead">
          No mailbox is connected yet, so this sign-off becomes the default for every mailbox you add. Per-mailbox
          signatures live in Settings › General.
        </p>
      )}
      {!loading && <SignatureEditor target={target} />}
    </>
  );
}
