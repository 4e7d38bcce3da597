/** Conversations that this device keeps quiet, and those that it keeps on top. The mail itself does not change. */
import {
  clearList,
  firstThose,
  pageStorage,
  readList,
  toggled,
  writeList,
  type ListStorage,
} from '../../storedList.ts';

/**
 * Keeps lists of thread ids in the page's storage, muted ones per account and pinned ones per
 * account and folder. Toggling only returns a new list: it lasts once the caller hands it to the
 * matching write, which cuts it to the cap again.
 */
export const MUTED_THREADS_CAP = 200;
export const PINNED_THREADS_CAP = 50;

export const mutedThreadsStorageKey = (accountId: string): string => `tavren.classic.mutedThreads.${accountId}`;
/**
 * The folder is part of the key, so a conversation pinned in one folder is not thereby pinned in
 * another.
 */
export const pinnedThreadsStorageKey = (accountId: string, folderKey: string): string =>
  `tavren.classic.pinnedThreads.${accountId}::${folderKey}`;

export const readMutedThreads = (accountId: string, storage: ListStorage | undefined = pageStorage()): string[] =>
  readList(mutedThreadsStorageKey(accountId), storage);

/**
 * Ids from the front are kept: of 201, the last is dropped.
 */
export const writeMutedThreads = (accountId: string, threadIds: readonly string[], storage = pageStorage()): void =>
  writeList(mutedThreadsStorageKey(accountId), threadIds.slice(0, MUTED_THREADS_CAP), storage);

export const clearMutedThreads = (accountId: string, storage = pageStorage()): void =>
  clearList(mutedThreadsStorageKey(accountId), storage);

export const toggleMutedThread = (threadIds: readonly string[], threadId: string, cap = MUTED_THREADS_CAP): string[] =>
  toggled(threadIds, threadId, cap);

export const readPinnedThreads = (accountId: string, folderKey: string, storage = pageStorage()): string[] =>
  readList(pinnedThreadsStorageKey(accountId, folderKey), storage);

export const writePinnedThreads = (
  accountId: string,
  folderKey: string,
  threadIds: readonly string[],
  storage = pageStorage(),
): void => writeList(pinnedThreadsStorageKey(accountId, folderKey), threadIds.slice(0, PINNED_THREADS_CAP), storage);

export const togglePinnedThread = (
  threadIds: readonly string[],
  threadId: string,
  cap = PINNED_THREADS_CAP,
): string[] => toggled(threadIds, threadId, cap);

/**
 * Only membership is asked of pinnedIds, so the order in which they were pinned has no say in the
 * order of the rows.
 */
export const hoistPinnedRows = <Row extends { threadId: string }>(
  rows: readonly Row[],
  pinnedIds: readonly string[],
): Row[] => firstThose(rows, ({ threadId }) => pinnedIds.includes(threadId));
