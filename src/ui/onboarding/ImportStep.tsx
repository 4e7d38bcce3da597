/** Brings in old mail, once there is a mailbox that takes it. */
import { useImperativeHandle, useState, type Ref } from 'react';
import type { AccountId } from '../../engine/accounts.ts';
import { MailboxImport } from '../accounts/MailboxImport.tsx';
import { useAccounts } from '../accountsHub/accountsHub.ts';
import { Banner } from '../design/Banner.tsx';
import { Button } from '../design/Button.tsx';
import { importSectionSurface } from '../settings/ImportSection.tsx';
import type { StepHandle } from './steps.ts';

export const IMPORT_NEEDS_MAILBOX_WIZARD_COPY =
  'Old mail is imported into one of your mailboxes, and none is connected yet. Go back to “Add your email account” to connect one, or do this later.';

export interface ImportStepProps {
  accountCount: number;
  activeAccountId: AccountId;
  onBack(): void;
  onSkip(): void;
  ref?: Ref<StepHandle>;
}

export const canImportInto = (accountCount: number, activeAccountId: AccountId): boolean =>
  importSectionSurface(accountCount).canImport && activeAccountId.trim() !== '';

export function ImportStep({ accountCount, activeAccountId, onBack, onSkip, ref }: ImportStepProps) {
  const { accounts } = useAccounts();
  const accountId = activeAccountId.trim();
  /** Chosen, and not imported yet. */
  const [waiting, setWaiting] = useState<string | null>(null);
  const [toldOf, setToldOf] = useState<string | null>(null);
  useImperativeHandle(ref, () => ({
    async finish() {
      setToldOf(waiting);
      return waiting === null || waiting === toldOf;
    },
  }));
  if (!canImportInto(accountCount, activeAccountId)) {
    return (
      <>
        <p className="tavren-wizard-lead">{IMPORT_NEEDS_MAILBOX_WIZARD_COPY}</p>
        <div className="tavren-wizard-choices">
          <Button onClick={onBack}>Back to Add your email</Button>
          <Button onClick={onSkip}>Skip for now</Button>
        </div>
      </>
    );
  }
  const name = accounts.find((account) => account.accountId === accountId)?.displayName ?? accountId;
  return (
    <>
      <MailboxImport key={accountId} accountId={accountId} displayName={name} onSkip={onSkip} onWaiting={setWaiting} />
      {waiting !== null && waiting === toldOf && (
        <Banner tone="warning">{`“${waiting}” is not imported yet. Import it, or press “Continue” again to leave it out.`}</Banner>
      )}
    </>
  );
}
