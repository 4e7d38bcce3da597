/** The rows of whatever list is open, as the store has them, and how the reading of each mailbox goes. */
import { useCallback, useState } from 'react';
import type { AccountId } from '../../../engine/accounts.ts';
import type { ThreadHeader } from '../../../engine/mail.ts';
import { INBOX_FOLDER_KEY, type ThreadListScope } from '../../../data/threadLists.ts';
import {
  isPlatformAccountId,
  type AccountLoadStatus,
  type AccountLoadStatuses,
  type ReadFailureKind,
} from '../accountLoad.ts';
import { isMergedRoleItem, type MergedFolderRead } from '../folders/folderModel.ts';
import type { ListScopeSelection } from '../listScope.ts';
import type { ThreadRowVM } from '../../message/viewModels.ts';
import { useClassicRows } from './classicRows.ts';
import { useFolderThreads } from './folderThreads.ts';
import { useMergedRoleThreads } from './mergedRoleThreads.ts';
import { useThreadCount } from './threadCount.ts';
import type { ListEnds, ListQuery } from './useFeeds.ts';

export interface MailListRequest {
  /** The mailboxes in scope. */
  accountIds: readonly AccountId[];
  activeAccountId: AccountId | null;
  /** Null for the Inbox. */
  selection: ListScopeSelection | null;
  query: ListQuery;
  /** What is looked for, where someone else keeps the mail: the cloud's mailboxes are searched there. */
  searchText?: string;
  /** The row after the last one in view; of a list from its end, counted from there. */
  visibleEnd: number;
  now: number;
}

export interface MailList {
  /** In the order in which they are shown. */
  rows: readonly ThreadRowVM[];
  /** What the rows were made of; the same array while nothing changes. */
  headers: readonly ThreadHeader[];
  /** The few above the list; only demonstration mail has any. */
  brief: readonly ThreadRowVM[];
  status: AccountLoadStatus;
  statusByAccount: AccountLoadStatuses;
  failureKindByAccount: Readonly<Record<AccountId, ReadFailureKind>>;
  notice: string | null;
  /** Null when nobody could count. */
  total: number | null;
  hasMore: boolean;
  /** Absent where the list is known from its beginning alone. */
  ends?: ListEnds | undefined;
  reload(): void;
}

const NOTHING: readonly never[] = [];
const NO_FAILURES = {};

export function useMailList(request: MailListRequest): MailList {
  const { accountIds, activeAccountId, selection, query, searchText, visibleEnd, now } = request;
  const [reloadNonce, setReloadNonce] = useState(0);
  const reload = useCallback(() => setReloadNonce((before) => before + 1), []);
  const window = { query, visibleEnd, now };
  const view = selection?.view;
  const isMerged = selection !== null && !view && isMergedRoleItem(selection.item);
  const isFolder = selection !== null && !isMerged;
  const reads = isMerged ? selection.item.mergedReads : NOTHING;

  const inbox = useClassicRows(activeAccountId, selection ? NOTHING : accountIds, searchText, {
    ...window,
    reloadNonce,
  });
  const merged = useMergedRoleThreads(reads, isMerged, reloadNonce, window);
  const accountId = view?.accountIds[0] ?? selection?.accountId ?? activeAccountId ?? '';
  const folder = useFolderThreads(accountId, selection?.item.role ?? null, isFolder, reloadNonce, {
    ...window,
    view: view?.view,
    accountIds: view?.accountIds,
  });
  const several = isMerged ? merged : inbox;
  const counted = useThreadCount(
    isFolder ? null : scopeOf(isMerged ? reads : accountIds.map((id) => ({ accountId: id, folder: INBOX_FOLDER_KEY }))),
    query,
    several.headers,
    reloadNonce,
  );

  if (isFolder) {
    const statusByAccount = Object.fromEntries((view?.accountIds ?? [accountId]).map((id) => [id, folder.status]));
    return { ...folder, brief: NOTHING, statusByAccount, failureKindByAccount: NO_FAILURES, reload };
  }
  return {
    rows: isMerged ? merged.rows : inbox.all,
    headers: several.headers,
    brief: isMerged ? NOTHING : inbox.brief,
    status: several.status,
    statusByAccount: several.statusByAccount,
    failureKindByAccount: isMerged ? NO_FAILURES : inbox.failureKindByAccount,
    notice: null,
    total: counted,
    hasMore: several.hasMore,
    ends: several.ends,
    reload,
  };
}

/** The store counts several mailboxes at once. What lies in the cloud it cannot count. */
function scopeOf(reads: readonly MergedFolderRead[]): ThreadListScope | null {
  const [first] = reads;
  if (!first || reads.some(({ accountId }) => isPlatformAccountId(accountId))) return null;
  return { kind: 'folder', accountIds: reads.map(({ accountId }) => accountId), folder: first.folder };
}
