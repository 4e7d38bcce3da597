/** Narrows a list to what someone looks for, and finds the next unread row in it. */
import { pageStorage, readText, writeText } from '../../storedList.ts';
import { filterVipRows } from '../viewPrefs/vipSenders.ts';
import type { ThreadRowVM } from '../../message/viewModels.ts';

/**
 * The type, the check of stored values and the tables of texts all hang on this list. These values
 * are also what gets stored, so a renamed one is no longer recognised and reads as 'all'.
 */
export const FOLDER_LIST_FILTERS = ['all', 'unread', 'flagged', 'has-attachment', 'vip'] as const;
export type FolderListFilter = (typeof FOLDER_LIST_FILTERS)[number];

export const isFolderListFilter = (value: unknown): value is FolderListFilter =>
  FOLDER_LIST_FILTERS.includes(value as FolderListFilter);

export const LIST_FILTER_LABELS: Record<FolderListFilter, string> = {
  all: 'All',
  unread: 'Unread',
  flagged: 'Starred',
  'has-attachment': 'Has attachment',
  vip: 'VIP',
};

const EMPTY_MESSAGES: Record<FolderListFilter, string> = {
  all: 'No messages in this folder',
  unread: 'No unread messages in this folder',
  flagged: 'No starred messages in this folder',
  'has-attachment': 'No messages with attachments in this folder',
  vip: 'No messages from VIP senders in this folder',
};

export const listFilterEmptyMessage = (filter: FolderListFilter): string => EMPTY_MESSAGES[filter];

export function filterThreadRows(
  rows: readonly ThreadRowVM[],
  filter: FolderListFilter,
  vipEmails: readonly string[] = [],
): ThreadRowVM[] {
  // There is no default, so that in strict mode the type check reports a filter that was added
  // without a case.
  switch (filter) {
    case 'all':
      // A copy, since the caller's list is readonly and the result may be changed.
      return [...rows];
    case 'unread':
      return rows.filter(({ unread }) => unread);
    case 'flagged':
      return rows.filter(({ starred }) => starred);
    case 'has-attachment':
      return rows.filter(({ hasAttachment }) => hasAttachment);
    case 'vip':
      return filterVipRows(rows, vipEmails, ({ fromEmail }) => fromEmail);
  }
}

type UnreadRows = readonly Pick<ThreadRowVM, 'unread'>[];

/**
 * The cursor's own row does not count. With unread rows at 1 and 4, a cursor at 1 gives 4, and one
 * at 4 gives null, as the search does not start again at the top. A cursor of -1 takes in the
 * first row too.
 */
export function findNextUnreadIndex(rows: UnreadRows, cursor: number): number | null {
  const found = rows.findIndex(({ unread }, index) => unread && index > cursor);
  return found < 0 ? null : found;
}

/**
 * The mirror image: with unread rows at 1 and 4, a cursor at 4 gives 1, and one at 1 gives null.
 */
export function findPrevUnreadIndex(rows: UnreadRows, cursor: number): number | null {
  const found = rows.findLastIndex(({ unread }, index) => unread && index < cursor);
  return found < 0 ? null : found;
}

/**
 * Reading and writing must build the same key, so both go through here. Each folder of each
 * account keeps a filter of its own.
 */
export const folderListFilterStorageKey = (accountId: string, folderKey: string): string =>
  `tavren.classic.folderListFilter.${accountId}::${folderKey}`;

/**
 * Stored text may be anything, so whatever is not a known filter gives 'all', which hides no row.
 * The default storage is fetched at each call and not once at import.
 */
export function readFolderListFilter(accountId: string, folderKey: string, storage = pageStorage()): FolderListFilter {
  const stored = readText(folderListFilterStorageKey(accountId, folderKey), storage);
  return isFolderListFilter(stored) ? stored : 'all';
}

export const writeFolderListFilter = (
  accountId: string,
  folderKey: string,
  filter: FolderListFilter,
  storage = pageStorage(),
): void => writeText(folderListFilterStorageKey(accountId, folderKey), filter, storage);
