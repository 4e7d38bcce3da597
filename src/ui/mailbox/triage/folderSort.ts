/** How each folder's list is ordered, as this device remembers it. */
import { isThreadListSort, type ThreadListSort } from '../../../data/threadLists.ts';
import type { ThreadRowVM } from '../../message/viewModels.ts';
import { pageStorage, readText, writeText } from '../../storedList.ts';

export const folderSortStorageKey = (accountId: string, folderKey: string): string =>
  `tavren.classic.folderSort.${accountId}::${folderKey}`;

/** Newest first where nothing was chosen, or an order that is no longer offered. */
export function readFolderSort(accountId: string, folderKey: string, storage = pageStorage()): ThreadListSort {
  const stored = readText(folderSortStorageKey(accountId, folderKey), storage);
  return isThreadListSort(stored) ? stored : 'date';
}

export const writeFolderSort = (
  accountId: string,
  folderKey: string,
  sort: ThreadListSort,
  storage = pageStorage(),
): void => writeText(folderSortStorageKey(accountId, folderKey), sort, storage);

type SortedRow = Pick<ThreadRowVM, 'threadId' | 'iso' | 'from' | 'subject' | 'unread'>;

const compare = <Value extends string | number>(a: Value, b: Value): number => (a < b ? -1 : a > b ? 1 : 0);

/** In the store's own order, so that a row keeps its place when the list is read again. */
export function sortThreadRows<Row extends SortedRow>(rows: readonly Row[], sort: ThreadListSort): Row[] {
  const keyed = rows.map((row) => ({ row, time: Date.parse(row.iso) || 0, key: sortKey(row, sort) }));
  keyed.sort((a, b) => compare(a.key, b.key) || b.time - a.time || compare(a.row.threadId, b.row.threadId));
  return keyed.map(({ row }) => row);
}

/** The store folds the case of plain Latin letters only. */
const folded = (text: string): string => text.replace(/[A-Z]+/g, (letters) => letters.toLowerCase());

function sortKey({ from, subject, unread }: SortedRow, sort: ThreadListSort): string {
  switch (sort) {
    case 'date':
      return '';
    case 'sender':
      return folded(from);
    case 'subject':
      return folded(subject);
    case 'unread-first':
      return unread ? '0' : '1';
  }
}
