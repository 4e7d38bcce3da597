/** Whose mail the list shows, as the mailbox publishes it: the command bar searches the same. */
import { useSyncExternalStore } from 'react';
import type { AccountId } from '../../engine/accounts.ts';
import { createBus } from '../createBus.ts';

export const ALL_ACCOUNTS_LABEL = 'All accounts';

export interface MailboxListScopeAccount {
  accountId: AccountId;
  displayName: string;
}

export interface MailboxListScope {
  /** Null for all accounts. */
  filter: AccountId | null;
  accounts: readonly MailboxListScopeAccount[];
}

const bus = createBus<void>();
let current: MailboxListScope | null = null;

const isSame = (a: MailboxListScope, b: MailboxListScope) =>
  a.filter === b.filter &&
  a.accounts.length === b.accounts.length &&
  a.accounts.every((account, index) => {
    const other = b.accounts[index]!;
    return account.accountId === other.accountId && account.displayName === other.displayName;
  });

export const mailboxListScope = {
  get: () => current,
  /** A scope that says the same tells nobody, so a view may publish at each of its renders. */
  publish(scope: MailboxListScope): void {
    if (current && isSame(current, scope)) return;
    current = scope;
    bus.publish();
  },
  subscribe: (listener: () => void) => bus.subscribe(listener),
  reset(): void {
    current = null;
    bus.clear();
  },
};

export const useMailboxListScope = (): MailboxListScope | null =>
  useSyncExternalStore(mailboxListScope.subscribe, mailboxListScope.get);
