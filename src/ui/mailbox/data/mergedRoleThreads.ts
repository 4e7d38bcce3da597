/** The lists of one role, such as "Sent", of several mailboxes as one. */
import type { AccountId } from '../../../engine/accounts.ts';
import type { ThreadHeader } from '../../../engine/mail.ts';
import type { AccountLoadStatus, AccountLoadStatuses } from '../accountLoad.ts';
import type { MergedFolderRead } from '../folders/folderModel.ts';
import type { ThreadRowVM } from '../../message/viewModels.ts';
import type { ScopedListOptions } from './folderThreads.ts';
import { useStableRows } from './stableRows.ts';
import { useFeeds, type ListEnds } from './useFeeds.ts';

export interface MergedRoleThreads {
  rows: readonly ThreadRowVM[];
  headers: readonly ThreadHeader[];
  status: AccountLoadStatus;
  statusByAccount: AccountLoadStatuses;
  notice: string | null;
  /** Whose mail is missing from the rows. */
  failedAccountIds: readonly AccountId[];
  hasMore: boolean;
  ends: ListEnds;
}

export function useMergedRoleThreads(
  reads: readonly MergedFolderRead[],
  isActive: boolean,
  reloadNonce = 0,
  { now, query, visibleEnd }: Omit<ScopedListOptions, 'view'> = {},
): MergedRoleThreads {
  // An inactive list passes no scopes instead of returning early, because hooks have to run in the
  // same order on every render. Each read becomes a scope of a single account, so the Sent folders
  // of two mailboxes make two scopes.
  const scopes = (isActive ? reads : []).map(({ accountId, folder }) => ({
    kind: 'folder' as const,
    accountIds: [accountId],
    folder,
  }));
  const { headers, status, statusByAccount, hasMore, ends } = useFeeds({ scopes, query, visibleEnd, reloadNonce });
  // A mailbox that is still loading does not count as missing: { a: 'loaded', b: 'loading', c:
  // 'error' } gives ['c']. The array is new on every render, so an effect that depends on it would
  // run each time.
  const failedAccountIds = Object.keys(statusByAccount).filter((accountId) => statusByAccount[accountId] === 'error');
  return {
    rows: useStableRows(headers, now),
    headers,
    status,
    statusByAccount,
    notice: null,
    failedAccountIds,
    hasMore,
    ends,
  };
}
