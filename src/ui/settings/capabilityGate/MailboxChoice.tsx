/** Lets the user choose the mailbox whose settings are shown; at first it is the one that is open in the window. */
import { useState, type ReactNode } from 'react';
import type { AccountId } from '../../../engine/accounts.ts';
import type { AccountSummary } from '../../accountsHub/accountRecord.ts';
import { useAccounts } from '../../accountsHub/accountsHub.ts';
import { ReadFailure } from '../../design/EmptyState.tsx';
import { Select } from '../../design/Field.tsx';
import { NothingToSet } from '../SettingRow.tsx';

export interface MailboxChoiceProps {
  /** The accessible name, which says what is chosen for. */
  name: string;
  hint?: string;
  children(account: AccountSummary): ReactNode;
}

interface Choice {
  accountId: AccountId;
  whileActive: AccountId | null;
}

/** Whoever has looked at another section comes back to the mailbox in which they were writing. */
const lastChoices = new Map<string, Choice>();

const nameOf = ({ displayName, email }: AccountSummary) =>
  email && email !== displayName ? `${displayName} — ${email}` : displayName;

export function MailboxChoice({ name, hint, children }: MailboxChoiceProps) {
  const { accounts, activeAccountId, accountsLoadState, refreshAccounts } = useAccounts();
  const [choice, setChoice] = useState(lastChoices.get(name));
  const choose = (next: Choice) => {
    lastChoices.set(name, next);
    setChoice(next);
  };

  if (accounts.length === 0) {
    if (accountsLoadState.kind === 'loading') return null;
    if (accountsLoadState.kind === 'failed') {
      return <ReadFailure what="your mailboxes" onRetry={() => void refreshAccounts()} />;
    }
    return <NothingToSet>Add a mailbox first.</NothingToSet>;
  }
  // Another mailbox opened in the window is a newer choice.
  const wanted = choice?.whileActive === activeAccountId ? choice?.accountId : activeAccountId;
  const account = accounts.find(({ accountId }) => accountId === wanted) ?? accounts[0]!;
  return (
    <>
      <div className="tavren-mailbox-choice">
        <Select
          label="Mailbox"
          aria-label={name}
          hint={hint}
          options={accounts.map((one) => ({ value: one.accountId, label: nameOf(one) }))}
          value={account.accountId}
          onChange={(accountId) => choose({ accountId, whileActive: activeAccountId })}
        />
      </div>
      {children(account)}
    </>
  );
}
