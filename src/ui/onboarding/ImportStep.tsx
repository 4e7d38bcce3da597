/** Brings in old mail, once there is a mailbox that takes it. */
import type { AccountId } from '../../engine/accounts.ts';
import { MailboxImport } from '../accounts/MailboxImport.tsx';
import { useAccounts } from '../accountsHub/accountsHub.ts';
import { Button } from '../design/Button.tsx';
import { importSectionSurface } from '../settings/ImportSection.tsx';

export const IMPORT_NEEDS_MAILBOX_WIZARD_COPY =
  'Old mail is imported into one of your mailboxes, and none is connected yet. Go back to “Add your email account” to connect one, or do this later.';

export interface ImportStepProps {
  accountCount: number;
  activeAccountId: AccountId;
  onBack(): void;
  onSkip(): void;
}

export const canImportInto = (accountCount: number, activeAccountId: AccountId): boolean =>
  importSectionSurface(accountCount).canImport && activeAccountId.trim() !== '';

export function ImportStep({ accountCount, activeAccountId, onBack, onSkip }: ImportStepProps) {
  const { accounts } = useAccounts();
  const accountId = activeAccountId.trim();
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
  return <MailboxImport key={accountId} accountId={accountId} displayName={name} onSkip={onSkip} />;
}
