/** Brings in old mail, once there is a mailbox that takes it. */
import { useImperativeHandle, useState, type Ref } from 'react';
import type { AccountId } from '../../engine/accounts.ts';
import { MailboxImport } from '../accounts/MailboxImport.tsx';
import type { AccountSummary } from '../accountsHub/accountRecord.ts';
import { useAccounts } from '../accountsHub/accountsHub.ts';
import { Banner } from '../design/Banner.tsx';
import { Button } from '../design/Button.tsx';
import { importSectionSurface, isOnDevice, whyNotInto } from '../settings/ImportSection.tsx';
import type { StepHandle } from './steps.ts';

/**
 * Offers the import of old mail during the first run, into one mailbox that passes `isOnDevice`.
 * `useImportTarget` picks that mailbox, and `canImportInto` decides between the import form and a
 * text with ways back and onward. The form reports what was chosen but not imported through
 * `onWaiting`. The wizard calls `finish` through `ref` before it goes on, and that holds the user
 * back the first time something is still waiting.
 */
export const IMPORT_NEEDS_MAILBOX_WIZARD_COPY =
  'Old mail is imported into one of your mailboxes, and none is connected yet. Go back to “Add your email account” to connect one, or do this later.';

/** The mailbox in front, or another one where that lies in the cloud. */
export function useImportTarget(): AccountSummary | undefined {
  const { accounts, activeAccountId } = useAccounts();
  const own = accounts.filter(isOnDevice);
  // With `b` active and only `a` and `c` on the device, this gives `a`. With none on the device it
  // gives undefined.
  return own.find(({ accountId }) => accountId === activeAccountId) ?? own[0];
}

export interface ImportStepProps {
  onBack(): void;
  onSkip(): void;
  ref?: Ref<StepHandle>;
}

export const canImportInto = (accountCount: number, activeAccountId: AccountId): boolean =>
  importSectionSurface(accountCount).canImport && activeAccountId.trim() !== '';

export function ImportStep({ onBack, onSkip, ref }: ImportStepProps) {
  const { accounts } = useAccounts();
  const { accountId = '', displayName = '' } = useImportTarget() ?? {};
  /** Chosen, and not imported yet. */
  const [waiting, setWaiting] = useState<string | null>(null);
  // Holds the name and not a mere flag, so another choice made after the warning gets a warning of
  // its own.
  const [toldOf, setToldOf] = useState<string | null>(null);
  useImperativeHandle(ref, () => ({
    async finish() {
      setToldOf(waiting);
      // `toldOf` is still the value of this render, whatever was set just above: the first press
      // gives false and shows the banner, the second finds both equal and gives true.
      return waiting === null || waiting === toldOf;
    },
  }));
  if (!canImportInto(accounts.filter(isOnDevice).length, accountId)) {
    return (
      <>
        <p className="tavren-wizard-lead">
          {accounts.length > 0 ? whyNotInto(accounts) : IMPORT_NEEDS_MAILBOX_WIZARD_COPY}
        </p>
        <div className="tavren-wizard-choices">
          <Button onClick={onBack}>Back to Add your email</Button>
          <Button onClick={onSkip}>Skip for now</Button>
        </div>
      </>
    );
  }
  return (
    <>
      <MailboxImport
        key={accountId}
        accountId={accountId}
        displayName={displayName}
        onSkip={onSkip}
        onWaiting={setWaiting}
      />
      {waiting !== null && waiting === toldOf && (
        <Banner tone="warning">{`“${waiting}” is not imported yet. Import it, or press “Continue” again to leave it out.`}</Banner>
      )}
    </>
  );
}
