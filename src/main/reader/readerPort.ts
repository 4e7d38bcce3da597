/** The reader port over an open store. */
import {
  clampPage,
  DEFAULT_INITIAL_PAGE,
  DEFAULT_SEARCH_LIMIT,
  queryOptionsOf,
  requestForScope,
  scopeOfRequest,
  type InitialThreadPage,
  type ListThreadsRequest,
  type ReaderPort,
} from '../../data/readerPort.ts';
import { parseSearchQuery } from '../../data/search/searchQuery.ts';
import type { DatabaseReader } from '../../data/store/databaseReader.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { compileSearch, compileSearchScoped } from '../search/compileSearch.ts';

/** Every operation is asynchronous, so that a failed read reaches the caller as a rejection. */
export function createReaderPortFromReader(
  reader: DatabaseReader,
  accountId: AccountId,
  folder: string | null,
  { initialPageSize = DEFAULT_INITIAL_PAGE }: { initialPageSize?: number | undefined } = {},
): ReaderPort {
  const firstPage = (accountId: AccountId): InitialThreadPage => ({
    accountId,
    folder,
    ...reader.initialPage(accountId, folder, clampPage(initialPageSize)),
  });

  async function listThreads(request: ListThreadsRequest) {
    const offset = Number.isFinite(request.offset) ? Math.max(0, Math.floor(request.offset)) : 0;
    const limit = clampPage(request.limit);
    const options = queryOptionsOf(request);
    const scope = scopeOfRequest(request);
    return scope
      ? reader.listThreadsScoped(scope, limit, offset, options)
      : reader.listThreads(request.accountId, null, limit, offset, options);
  }

  return {
    getInitialPage: async () => firstPage(accountId),
    getInitialPageForAccount: async (accountId) => firstPage(accountId),
    listThreads,
    listThreadsByView: (request) => listThreads({ ...request, folder: null }),
    async countThreads(request) {
      const options = queryOptionsOf(request);
      const scope = scopeOfRequest(request);
      return scope ? reader.countThreadsScoped(scope, options) : reader.countThreads(request.accountId, null, options);
    },
    pageFor:
      (scope, options = {}) =>
      async (offset, limit) =>
        listThreads(requestForScope(scope, options, offset, limit)),
    getThread: async (threadId, accountId) =>
      (accountId === undefined ? reader.getThread(threadId) : reader.getThreadForAccount(accountId, threadId)) ?? null,
    getThreadMessages: async (threadId) => reader.getThreadMessages(threadId),
    search: async ({ accountId, query, limit = DEFAULT_SEARCH_LIMIT }) =>
      reader.search(compileSearch(parseSearchQuery(query), accountId, clampPage(limit))),
    async searchScoped({ accountId, accountIds, folder, query, limit = DEFAULT_SEARCH_LIMIT }) {
      const scope = { accountIds: accountIds?.length ? accountIds : [accountId], folder: folder ?? null };
      return reader.search(compileSearchScoped(parseSearchQuery(query), scope, clampPage(limit)));
    },
    folderCounts: async () => reader.allFolderCounts(),
    folderCountsForAccount: async (accountId) => reader.folderCountsForAccount(accountId),
    foldersForAccount: async (accountId) => reader.foldersForAccount(accountId),
    folderDiscoveryForAccount: async (accountId) => reader.folderDiscoveryForAccount(accountId),
    viewCountsForAccount: async (accountId) => reader.viewCountsForAccount(accountId),
    threadIdsMatching: async ({ accountId, folder, kind, key }) =>
      reader.threadIdsMatching(accountId, folder, kind, key),
  };
}
