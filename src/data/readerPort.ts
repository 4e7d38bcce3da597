/**
 * The one way to list, count, open and search the mail on this computer, wherever the reader lives. Pages reach it
 * through their bridge with `createIpcReaderPort`; the main process has its own beside the store.
 */
import type { AccountId } from '../engine/accounts.ts';
import type { FolderRole, MessageModel, ThreadHeader } from '../engine/mail.ts';
import {
  type AccountFolderCounts,
  type FolderCounts,
  type FolderDiscoveryMeta,
  type FolderTreeNode,
  INBOX_FOLDER_KEY,
  type ThreadListScope,
  type ThreadQueryOptions,
  type ThreadView,
  type ViewCounts,
} from './threadLists.ts';

export const MAX_PAGE = 500;
export const DEFAULT_INITIAL_PAGE = 200;
export const DEFAULT_SEARCH_LIMIT = 200;
/** They fill a large window, and come before the rest of a list's first page. */
export const FIRST_ROWS = 30;

/** SQLite takes a negative limit for "all", so none gets through. What is no number at all asks for a usual page. */
export function clampPage(size: number): number {
  return Number.isNaN(size) ? DEFAULT_INITIAL_PAGE : Math.floor(Math.min(Math.max(size, 0), MAX_PAGE));
}

export interface CountThreadsRequest extends ThreadQueryOptions {
  accountId: AccountId;
  /** Null for every folder. */
  folder: string | null;
  /** Several accounts at once; they need a folder or a view. */
  accountIds?: AccountId[];
  /** Instead of a folder. */
  view?: ThreadView;
}

export interface ListThreadsRequest extends CountThreadsRequest {
  limit: number;
  offset: number;
}

export interface SearchRequest {
  accountId: AccountId;
  query: string;
  limit?: number;
  accountIds?: AccountId[];
  folder?: string | null;
  /** Answers with what is on this computer at once; the whole search is then asked for in a second call. */
  localOnly?: boolean;
}

export interface LiveHybridSearchResult {
  headers: ThreadHeader[];
  /** Says what the search left out, here or at the provider; the results stand all the same. */
  serverWarning?: string;
}

export interface InitialThreadPage {
  accountId: AccountId;
  folder: string | null;
  headers: ThreadHeader[];
  total: number;
}

export const THREAD_MATCH_KINDS = ['sender', 'domain', 'subject'] as const;
export type ThreadMatchKind = (typeof THREAD_MATCH_KINDS)[number];

export interface ThreadIdsMatchingRequest {
  accountId: AccountId;
  folder: string;
  kind: ThreadMatchKind;
  key: string;
}

export interface ThreadIdsMatchingResult {
  /** Null when nobody could count; then `threadIds` is empty. */
  total: number | null;
  threadIds: string[];
}

/** The messages of up to `MAX_PAGE` conversations, for whoever is going to change them. */
export interface ThreadRefsRequest {
  accountId: AccountId;
  threadIds: string[];
}

/** For each conversation that was asked for, in that order. Without messages it is no longer there. */
export interface ThreadRefs {
  threadId: string;
  /** Oldest first. */
  messages: ThreadMessageRef[];
}

export interface ThreadMessageRef {
  messageId: string;
  unread: boolean;
  starred: boolean;
  /** Empty when nobody knows where it lies. */
  labels: FolderRole[];
  date: string;
  /** In a Google mailbox: what goes to a bin leaves all its labels. */
  isAtGoogle?: true;
}

export interface SnoozedEntry {
  messageId: string;
  wakeMs: number;
}

export const LABEL_CATALOG_KINDS = ['gmail', 'categories', 'none'] as const;
export type LabelCatalogKind = (typeof LABEL_CATALOG_KINDS)[number];

export interface LabelCatalogResult {
  kind: LabelCatalogKind;
  labels: { id: string; name: string }[];
}

export type ThreadPageFetcher = (offset: number, limit: number) => Promise<ThreadHeader[]>;

export interface ReaderPort {
  getInitialPage(): Promise<InitialThreadPage | null>;
  getInitialPageForAccount(accountId: AccountId): Promise<InitialThreadPage | null>;
  listThreads(request: ListThreadsRequest): Promise<ThreadHeader[]>;
  listThreadsByView(request: Omit<ListThreadsRequest, 'folder'> & { view: ThreadView }): Promise<ThreadHeader[]>;
  countThreads(request: CountThreadsRequest): Promise<number>;
  pageFor(scope: ThreadListScope, options?: ThreadQueryOptions): ThreadPageFetcher;
  getThread(threadId: string, accountId?: AccountId): Promise<ThreadHeader | null>;
  getThreadMessages(threadId: string): Promise<MessageModel[]>;
  search(request: SearchRequest): Promise<ThreadHeader[]>;
  searchScoped(request: SearchRequest): Promise<ThreadHeader[]>;
  folderCounts(): Promise<FolderCounts[]>;
  folderCountsForAccount(accountId: AccountId): Promise<FolderCounts[]>;
  foldersForAccount(accountId: AccountId): Promise<FolderTreeNode[]>;
  folderDiscoveryForAccount(accountId: AccountId): Promise<FolderDiscoveryMeta | null>;
  viewCountsForAccount(accountId: AccountId): Promise<ViewCounts[]>;
  threadIdsMatching(request: ThreadIdsMatchingRequest): Promise<ThreadIdsMatchingResult>;
}

/** None stands for the whole of the request's one account. */
export function scopeOfRequest(request: CountThreadsRequest): ThreadListScope | undefined {
  const { accountId, folder, view } = request;
  const accountIds = request.accountIds?.length ? request.accountIds : [accountId];
  if (view !== undefined) {
    if (folder != null) throw new Error('list-threads: a view request must not also name a folder');
    return { kind: 'view', accountIds, view };
  }
  if (folder != null) return { kind: 'folder', accountIds, folder };
  if (accountIds.length > 1) throw new Error('list-threads: a multi-account request needs a folder or a view');
  return undefined;
}

export function queryOptionsOf(request: ThreadQueryOptions): ThreadQueryOptions {
  const { filter, sort, fromEnd, vipEmails, snoozedMessageIds } = request;
  return {
    ...(filter !== undefined && { filter }),
    ...(sort !== undefined && { sort }),
    ...(fromEnd && { fromEnd }),
    ...(vipEmails !== undefined && { vipEmails }),
    ...(snoozedMessageIds !== undefined && { snoozedMessageIds }),
  };
}

export function requestForScope(
  scope: ThreadListScope,
  options: ThreadQueryOptions,
  offset: number,
  limit: number,
): ListThreadsRequest {
  const [accountId] = scope.accountIds;
  if (!accountId) throw new Error('pageFor: the scope has no account');
  return {
    accountId,
    ...(scope.accountIds.length > 1 && { accountIds: scope.accountIds }),
    ...(scope.kind === 'folder' ? { folder: scope.folder } : { folder: null, view: scope.view }),
    ...queryOptionsOf(options),
    limit,
    offset,
  };
}

/** What the mail window asks first: the inbox of all its mailboxes. */
export const firstRowsOf = (accountIds: AccountId[]): ListThreadsRequest =>
  requestForScope({ kind: 'folder', folder: INBOX_FOLDER_KEY, accountIds }, {}, 0, FIRST_ROWS);

/** What the port needs of a page's bridge. An older bridge may lack the optional members. */
export interface ReaderBridge {
  getInitialPage(): Promise<InitialThreadPage | null>;
  listThreads(request: ListThreadsRequest): Promise<ThreadHeader[]>;
  getThreadMessages(threadId: string): Promise<MessageModel[]>;
  search(request: SearchRequest): Promise<LiveHybridSearchResult>;
  folderCounts(): Promise<FolderCounts[]>;
  getInitialPageForAccount?(accountId: AccountId): Promise<InitialThreadPage | null>;
  countThreads?(request: CountThreadsRequest): Promise<number>;
  getThread?(request: { threadId: string; accountId?: AccountId }): Promise<ThreadHeader | null>;
  folderDiscoveryForAccount?(accountId: AccountId): Promise<FolderDiscoveryMeta | null>;
  viewCountsForAccount?(accountId: AccountId): Promise<ViewCounts[]>;
  folderCountsForAccount?(accountId: AccountId): Promise<AccountFolderCounts[]>;
  foldersForAccount?(accountId: AccountId): Promise<FolderTreeNode[]>;
  threadIdsMatching?(request: ThreadIdsMatchingRequest): Promise<ThreadIdsMatchingResult>;
}

export class ReaderChannelUnavailableError extends Error {
  override readonly name = 'ReaderChannelUnavailableError';

  constructor(channel: keyof ReaderBridge) {
    super(`this version of the application cannot answer ${channel}`);
  }
}

export function createIpcReaderPort(bridge: ReaderBridge): ReaderPort {
  /** Nothing is made up for a channel that is missing: the call fails. */
  async function required<Answer>(channel: keyof ReaderBridge, call: () => Promise<Answer> | undefined) {
    const answer = call();
    if (!answer) throw new ReaderChannelUnavailableError(channel);
    return answer;
  }

  return {
    getInitialPage: async () => bridge.getInitialPage(),
    // The page without an account may be another account's mail, so it cannot stand in.
    getInitialPageForAccount: (accountId) =>
      required('getInitialPageForAccount', () => bridge.getInitialPageForAccount?.(accountId)),
    listThreads: async (request) => bridge.listThreads(request),
    listThreadsByView: async (request) => bridge.listThreads({ ...request, folder: null }),
    countThreads: (request) => required('countThreads', () => bridge.countThreads?.(request)),
    pageFor:
      (scope, options = {}) =>
      async (offset, limit) =>
        bridge.listThreads(requestForScope(scope, options, offset, clampPage(limit))),
    getThread: (threadId, accountId) =>
      required('getThread', () => bridge.getThread?.({ threadId, ...(accountId !== undefined && { accountId }) })),
    getThreadMessages: async (threadId) => bridge.getThreadMessages(threadId),
    search: async (request) => (await bridge.search(request)).headers,
    searchScoped: async (request) => (await bridge.search(request)).headers,
    folderCounts: async () => bridge.folderCounts(),
    // The sum over all accounts is the same for whoever has one.
    folderCountsForAccount: async (accountId) => bridge.folderCountsForAccount?.(accountId) ?? bridge.folderCounts(),
    foldersForAccount: async (accountId) => bridge.foldersForAccount?.(accountId) ?? [],
    folderDiscoveryForAccount: (accountId) =>
      required('folderDiscoveryForAccount', () => bridge.folderDiscoveryForAccount?.(accountId)),
    viewCountsForAccount: (accountId) =>
      required('viewCountsForAccount', () => bridge.viewCountsForAccount?.(accountId)),
    threadIdsMatching: async (request) => bridge.threadIdsMatching?.(request) ?? { total: null, threadIds: [] },
  };
}
