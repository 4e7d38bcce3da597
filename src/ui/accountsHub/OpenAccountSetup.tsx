/** The dialog that connects a mailbox or changes one, for whoever on the page asks for it. */
import { useSyncExternalStore } from 'react';
import type { AccountId } from '../../engine/accounts.ts';
import type { EditedAccount } from '../accounts/accountSetup.ts';
import { createStore } from '../createStore.ts';
import { ErrorBoundary } from '../design/ErrorBoundary.tsx';
import { later } from '../later.tsx';
import { accountsHub, knownAccount, selectAddedAccount } from './accountsHub.ts';

const AccountSetupOverlay = later(
  async () => (await import('../accounts/AccountSetupOverlay.tsx')).AccountSetupOverlay,
);

const opened = createStore<{ edited?: EditedAccount } | null>(null);

export const accountSetup = {
  isOpen: () => opened.snapshot() !== null,
  subscribe: opened.subscribe,
  add: () => opened.set({}),
  edit(accountId: AccountId): void {
    const edited = knownAccount(accountId);
    if (edited) opened.set({ edited });
  },
};

/** `onListed` is called once it has closed and the mailboxes were read anew. */
export function OpenAccountSetup({ onListed }: { onListed(): void }) {
  const setup = useSyncExternalStore(opened.subscribe, opened.snapshot);
  if (!setup) return null;
  const close = () => {
    opened.set(null);
    // A mailbox that was connected through the cloud, and how one signs in, stand in the list alone.
    void accountsHub.refreshAccounts().then(onListed);
  };
  return (
    <ErrorBoundary label="Account set-up">
      <AccountSetupOverlay
        editAccount={setup.edited}
        onClose={close}
        onAdded={(accountId) => void selectAddedAccount(accountId)}
        onRefresh={accountsHub.refreshAccounts}
      />
    </ErrorBoundary>
  );
}
