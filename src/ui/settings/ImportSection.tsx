/** Brings mail from files into one of the mailboxes. */
import { useState, useSyncExternalStore } from 'react';
import type { AccountId } from '../../engine/accounts.ts';
import { ImportMail } from '../accounts/ImportMail.tsx';
import { MailboxImport } from '../accounts/MailboxImport.tsx';
import { runningImports } from '../accounts/runningImports.ts';
import type { AccountSummary } from '../accountsHub/accountRecord.ts';
import { useAccounts } from '../accountsHub/accountsHub.ts';
import { Button } from '../design/Button.tsx';
import { ReadFailure } from '../design/EmptyState.tsx';
import { Select } from '../design/Field.tsx';

export const IMPORT_NEEDS_ACCOUNT_MESSAGE =
  'Connect an account first — importing adds mail to an existing mailbox. Add one in Settings › Accounts, then come back.';

export function importSectionSurface(accountCount: number): { canImport: boolean; note: string | null } {
  const canImport = Number.isFinite(accountCount) && accountCount > 0;
  return { canImport, note: canImport ? null : IMPORT_NEEDS_ACCOUNT_MESSAGE };
}

function nameOf({ accountId, displayName, email }: AccountSummary): string {
  const name = displayName || email || accountId;
  return email && email !== name ? `${name} — ${email}` : name;
}

export function ImportSection() {
  const { accounts, activeAccountId, accountsLoadState, refreshAccounts } = useAccounts();
  const { canImport, note } = importSectionSurface(accounts.length);

  return (
    <>
      <p className="tavren-settings-note">
        Bring in an existing mbox, .eml file, or maildir folder. Mail lands in a local Imported folder — nothing is
        uploaded, and nothing is merged into your inbox. You can close Settings while it runs; choosing the same file
        later resumes where it left off.
      </p>
      {canImport ? (
        // Whoever turns to another mailbox in the window wants to import there.
        <ImportInto key={activeAccountId} accounts={accounts} activeAccountId={activeAccountId} />
      ) : accountsLoadState.kind === 'failed' ? (
        <ReadFailure what="your mailboxes" onRetry={() => void refreshAccounts()} />
      ) : (
        accountsLoadState.kind === 'ready' && (
          <p role="note" className="tavren-settings-note">
            {note}
          </p>
        )
      )}
    </>
  );
}

interface ImportIntoProps {
  accounts: readonly AccountSummary[];
  activeAccountId: AccountId | null;
}

function ImportInto({ accounts, activeAccountId }: ImportIntoProps) {
  const [chosenId, choose] = useState(activeAccountId);
  const running = useSyncExternalStore(runningImports.subscribe, runningImports.snapshot);
  const chosen = accounts.find(({ accountId }) => accountId === chosenId);
  const options = accounts.map((account) => ({ value: account.accountId, label: nameOf(account) }));

  return (
    <div className="tavren-settings-import">
      <Select
        label="Mailbox"
        aria-label="Import destination mailbox"
        hint="Imported mail lands under this mailbox’s Imported folder."
        options={chosen ? options : [{ value: '', label: 'Choose a mailbox', isDisabled: true }, ...options]}
        value={chosen?.accountId ?? ''}
        onChange={choose}
      />
      {accounts
        .filter(({ accountId }) => accountId !== chosenId && running.has(accountId))
        .map(({ accountId, displayName }) => (
          <div key={accountId} className="tavren-settings-actions">
            <span>Mail is being imported into {displayName}.</span>
            <Button onClick={() => choose(accountId)}>Show</Button>
          </div>
        ))}
      {chosen ? (
        <MailboxImport key={chosen.accountId} accountId={chosen.accountId} displayName={chosen.displayName} />
      ) : (
        <ImportMail />
      )}
    </div>
  );
}
