/** Whose mail the window shows, and where it lies: the mailboxes in scope with their folders, followed as they come and go. */
import { useEffect, useLayoutEffect, useMemo, useSyncExternalStore } from 'react';
import type { AccountId } from '../../engine/accounts.ts';
import { accountAccentColor } from '../accountsHub/accountLooks.ts';
import type { AccountSummary } from '../accountsHub/accountRecord.ts';
import type { AccountFolderSource, FolderTrees } from './folders/folderModel.ts';
import { useFolderTreesForAccounts } from './folders/folderTrees.ts';
import type { Mailbox } from './mailbox.ts';
import { mailboxListScope } from './mailboxListScope.ts';

const sourcesOf = (accounts: readonly AccountSummary[], trees: FolderTrees) =>
  accounts.map(({ accountId, displayName }): AccountFolderSource => ({
    accountId,
    label: displayName,
    color: accountAccentColor(accountId),
    items: trees.byAccount[accountId] ?? [],
    failed: trees.statusByAccount[accountId] === 'error',
  }));

export function useMailScope(mailbox: Mailbox, accounts: readonly AccountSummary[], activeAccountId: AccountId | null) {
  const { state } = mailbox;
  // Only these: opening a conversation must not draw the whole window anew.
  const accountFilter = useSyncExternalStore(state.subscribe, () => state.snapshot().accountFilter);
  const selection = useSyncExternalStore(state.subscribe, () => state.snapshot().selection);
  const dataAccountId = accountFilter ?? activeAccountId ?? accounts[0]?.accountId ?? null;
  useLayoutEffect(() => mailbox.know(accounts, dataAccountId), [mailbox, accounts, dataAccountId]);
  const allIds = useMemo(() => accounts.map(({ accountId }) => accountId), [accounts]);
  const accountIds = useMemo(() => (accountFilter === null ? allIds : [accountFilter]), [allIds, accountFilter]);

  const trees = useFolderTreesForAccounts(allIds);
  const sources = useMemo(() => sourcesOf(accounts, trees), [accounts, trees]);
  useEffect(() => state.reconcile(sources, trees.statusByAccount), [state, sources, trees]);
  // A mailbox that was removed takes its filter along.
  useEffect(() => {
    if (accountFilter !== null && accounts.length > 0 && !allIds.includes(accountFilter)) {
      state.filterAccount(null, sources);
    }
  }, [state, accountFilter, accounts, allIds, sources]);
  useEffect(
    () =>
      mailboxListScope.publish({
        filter: accountFilter,
        accounts: accounts.map(({ accountId, displayName }) => ({ accountId, displayName })),
      }),
    [accountFilter, accounts],
  );
  return {
    selection,
    /** Of the mailboxes in scope. */
    accountIds,
    /** The mailbox that a list of one is read from. */
    dataAccountId,
    trees,
    sources,
  };
}
