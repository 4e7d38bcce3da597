/** The words that stand below every letter: for all mailboxes, or for one of them. */
import { useEffect, useEffectEvent, useImperativeHandle, useState, type Ref } from 'react';
import { isEmptySignature } from '../../data/render/signatures.ts';
import { useAccounts } from '../accountsHub/accountsHub.ts';
import { Select } from '../design/Field.tsx';
import { SignatureEditor } from '../settings/signatures/SignatureEditor.tsx';
import { signatureDrafts } from '../settings/signatures/signatureDrafts.ts';
import { DEFAULT_TARGET, signatureAt, type SigTarget } from '../settings/signatures/signatureTargets.ts';
import { useSettings } from '../settingsStore.ts';
import { toasts } from '../toast/toasts.ts';
import type { StepHandle } from './steps.ts';

/**
 * Lets the user write a sign-off for all mailboxes or for one of them. The text lives in the
 * shared `signatureDrafts` and not in this component, so several targets can be unsaved at once.
 * The choice is kept as a plain string, which `targetOf` turns into a target for the editor and
 * the drafts. `finish` saves what is unsaved before the wizard goes on, while leaving in another
 * way only tells that something waits.
 */
const DEFAULT_VALUE = '__default__';

/**
 * Any string but the default one is taken for an account id, without a look at whether that
 * account exists.
 */
const targetOf = (value: string): SigTarget =>
  value === DEFAULT_VALUE ? DEFAULT_TARGET : { kind: 'account', accountId: value };

export interface SignatureStepProps {
  accountCount: number;
  ref?: Ref<StepHandle>;
}

export function SignatureStep({ accountCount, ref }: SignatureStepProps) {
  const { accounts } = useAccounts();
  const { settings, loading } = useSettings();
  const [chosenId, choose] = useState(DEFAULT_VALUE);
  // The count comes from the wizard and the list from the accounts hub. Both have to show a
  // mailbox, and a count that is NaN shows none.
  const hasMailbox = Number.isFinite(accountCount) && accountCount > 0 && accounts.length > 0;
  // It may have been removed meanwhile.
  const chosen = accounts.find(({ accountId }) => accountId === chosenId);
  const target = targetOf(chosen?.accountId ?? DEFAULT_VALUE);
  const options = accounts.map(({ accountId, displayName }) => {
    // An account whose own signature is empty is labelled as using the default.
    const usesDefault = isEmptySignature(signatureAt(settings.signatures, targetOf(accountId)));
    return { value: accountId, label: usesDefault ? `${displayName} — uses default` : displayName };
  });

  /** Written for one mailbox, and then another was chosen: that one counts too. */
  const findUnsaved = () =>
    [DEFAULT_VALUE, ...accounts.map(({ accountId }) => accountId)]
      .map((value) => ({ value, target: targetOf(value) }))
      .find((choice) => signatureDrafts.draftAt(choice.target).isDirty);
  useImperativeHandle(ref, () => ({
    async finish() {
      // Looks again after each save, so text typed during the wait is found as well. With drafts
      // for the default and for one mailbox, the default goes first. The loop relies on a save
      // that either leaves the draft clean or ends in one of the two phases below; anything else
      // would go round again.
      for (let unsaved = findUnsaved(); unsaved; unsaved = findUnsaved()) {
        await signatureDrafts.save(unsaved.target);
        const { phase } = signatureDrafts.draftAt(unsaved.target);
        if (phase !== 'error' && phase !== 'too_large') continue;
        // Its editor says why.
        choose(unsaved.value);
        return false;
      }
      return true;
    },
  }));
  // An effect event sees the accounts of the latest render. A plain function in the cleanup below
  // would search only those known at the first one. After a `finish` that saved everything nothing
  // is unsaved, so no toast appears.
  const leave = useEffectEvent(() => {
    if (findUnsaved()) toasts.info('Your sign-off isn’t saved. It waits in Settings › General.');
  });
  useEffect(() => () => leave(), []);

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
