/** Finds every conversation of a list, and not only those that are loaded. */
import type {
  CountThreadsRequest,
  ListThreadsRequest,
  ThreadIdsMatchingRequest,
  ThreadIdsMatchingResult,
} from '../../../data/readerPort.ts';
import { INBOX_FOLDER_KEY } from '../../../data/threadLists.ts';
import type { AccountId } from '../../../engine/accounts.ts';
import type { ThreadHeader } from '../../../engine/mail.ts';
import { isReadInCloud } from '../accountLoad.ts';
import { narrowingOf, type ListQuery } from '../data/useFeeds.ts';
import { isMergedRoleItem, type MergedFolderRead } from '../folders/folderModel.ts';
import type { ListScopeSelection } from '../listScope.ts';

const PAGE_SIZE = 200;
const MOST_PAGES = 500;

/** None for a view: what it shows is no folder. */
export function readsOfScope(
  selection: ListScopeSelection | null,
  accountIds: readonly AccountId[],
): readonly MergedFolderRead[] {
  if (!selection) {
    const held = accountIds.filter((accountId) => accountId.trim() !== '' && !isReadInCloud(accountId));
    return held.map((accountId) => ({ accountId, folder: INBOX_FOLDER_KEY }));
  }
  const { item, accountId, view } = selection;
  if (view) return [];
  if (isMergedRoleItem(item)) return item.mergedReads;
  return accountId === null ? item.mergedReads : [{ accountId, folder: item.role }];
}

export interface ScopeRequest {
  reads: readonly MergedFolderRead[];
  /** What the list leaves out is none of its conversations. */
  query?: ListQuery;
  loadedIds: readonly string[];
  /** Null when the folder's count is not known; then what is loaded counts as all. */
  total: number | null;
}

export interface PagedScope {
  ids: string[];
  /** False when a part could not be read: then nobody may speak of the whole folder. */
  complete: boolean;
  total: number;
}

export interface ScopePorts {
  listThreads(request: ListThreadsRequest): Promise<ThreadHeader[]>;
  countThreads(request: CountThreadsRequest): Promise<number>;
  /** The list may never have shown it, or show something else by the time. */
  onOwner(threadId: string, accountId: AccountId): void;
}

export async function pageScope(
  { reads, query = {}, loadedIds, total: known }: ScopeRequest,
  ports: ScopePorts,
): Promise<PagedScope> {
  const total = known ?? loadedIds.length;
  const isLoaded = loadedIds.length >= total;
  if (reads.length === 0 || isLoaded) return { ids: [...loadedIds], complete: isLoaded, total };
  const ids = new Set(loadedIds);
  const wholes = await Promise.all(reads.map((read) => pageFolder(read, query, ids, ports)));
  // What was counted before may have changed since then, also beyond the rows that the list has loaded.
  const counts = reads.map(({ accountId, folder }) =>
    ports.countThreads({ accountId, folder, ...narrowingOf(query, [accountId]) }),
  );
  const present = await Promise.all(counts).then(
    (each) => each.reduce((sum, count) => sum + count, 0),
    () => total,
  );
  return { ids: [...ids], complete: wholes.every(Boolean) && ids.size >= present, total: present };
}

/** Answers whether the folder was read to its end. */
async function pageFolder(
  { accountId, folder }: MergedFolderRead,
  query: ListQuery,
  ids: Set<string>,
  { listThreads, onOwner }: ScopePorts,
): Promise<boolean> {
  const request = { accountId, folder, ...narrowingOf(query, [accountId]), limit: PAGE_SIZE };
  let offset = 0;
  for (let page = 0; page < MOST_PAGES; page++) {
    let headers: unknown;
    try {
      headers = await listThreads({ ...request, offset });
    } catch {
      return false;
    }
    if (!Array.isArray(headers) || headers.length === 0) return true;
    for (const { thread_id: threadId } of headers as ThreadHeader[]) {
      onOwner(threadId, accountId);
      ids.add(threadId);
    }
    offset += headers.length;
    if (headers.length < PAGE_SIZE) return true;
  }
  return false;
}

export interface MatchPorts extends Pick<ScopePorts, 'onOwner'> {
  threadIdsMatching(request: ThreadIdsMatchingRequest): Promise<ThreadIdsMatchingResult>;
}

/** All conversations of the list that are like one. The total is null when it is not known of every mailbox. */
export async function selectMatching(
  reads: readonly MergedFolderRead[],
  match: Pick<ThreadIdsMatchingRequest, 'kind' | 'key'>,
  { threadIdsMatching, onOwner }: MatchPorts,
): Promise<ThreadIdsMatchingResult> {
  const unknown = { total: null, threadIds: [] };
  const found = await Promise.all(
    reads.map(async (read) => {
      const answer = await threadIdsMatching({ ...read, ...match }).catch(() => unknown);
      for (const threadId of answer.threadIds) onOwner(threadId, read.accountId);
      return answer;
    }),
  );
  if (found.length === 0 || found.some(({ total }) => total === null)) return unknown;
  return {
    total: found.reduce((sum, { total }) => sum + total!, 0),
    threadIds: found.flatMap(({ threadIds }) => threadIds),
  };
}
