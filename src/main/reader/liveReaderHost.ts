/**
 * Owns the one reader of the mail on this computer. Without a store there is nothing to read, which is not a failure:
 * each read looks again. Every answer shows the store as it is at that moment.
 */
import { existsSync, statSync } from 'node:fs';
import { isFilledText } from '../../../bridge/values.ts';
import {
  DEFAULT_SEARCH_LIMIT,
  type CountThreadsRequest,
  type InitialThreadPage,
  type ListThreadsRequest,
  type LiveHybridSearchResult,
  type ReaderPort,
  type SearchRequest,
  type SnoozedEntry,
  type ThreadIdsMatchingRequest,
  type ThreadIdsMatchingResult,
  type ThreadRefs,
  type ThreadRefsRequest,
} from '../../data/readerPort.ts';
import type { ListUnfiledSendsResult, SendSubmissionRecord, UnfiledSendPhase } from '../../data/sendJournal.ts';
import { searchLengthWarning } from '../../data/search/searchQuery.ts';
import { DatabaseReader } from '../../data/store/databaseReader.ts';
import { DatabaseNotInitialisedError, type DatabaseReaderOptions } from '../../data/store/storeConnection.ts';
import {
  SnoozedViewUnavailableError,
  type AccountFolderCounts,
  type FolderCounts,
  type FolderDiscoveryMeta,
  type FolderTreeNode,
  type ViewCounts,
} from '../../data/threadLists.ts';
import { type AccountId, isPlatformShapedAccountId } from '../../engine/accounts.ts';
import type { MessageModel, ThreadHeader } from '../../engine/mail.ts';
import { draftLockKey } from '../../shared/sending/draftIds.ts';
import { mergeLocalHeadersWithServer, type ServerSearchDeps, type ServerSearchFn } from '../search/providerSearch.ts';
import { DEFAULT_READER_FOLDER, requireLiveSource, type EngineDataConfig } from './readerConfig.ts';
import { createReaderPortFromReader } from './readerPort.ts';

export interface LiveReaderHostDeps extends ServerSearchDeps {
  env: NodeJS.ProcessEnv;
  /** The store to open at once. */
  config?: EngineDataConfig | undefined;
  /** Where the engine keeps its store, or will. */
  daemonDbPath?: string;
  /** Whose first page answers a page that names no account. */
  firstAccountId?: () => AccountId | undefined;
  openReader?: (path: string, options: DatabaseReaderOptions) => DatabaseReader;
  readerOptions?: DatabaseReaderOptions;
  initialPageSize?: number;
  fileExists?: (path: string) => boolean;
  /** Whether the engine holds or has synchronised the account. */
  isEngineKnownAccount?: (accountId: AccountId) => boolean;
  /** The engine's list of snoozed messages. */
  listSnoozed?: (accountId: AccountId) => Promise<SnoozedEntry[]>;
  /** Whether the outcome of the draft's send is still awaited. */
  isSendInFlight?: (accountId: AccountId, draftId: string) => boolean;
  /** What was heard of the draft's latest send. On a full disk the store may lack it. */
  answerOf?: (accountId: AccountId, draftId: string) => 'sent' | 'unsent' | undefined;
  /** Scheduled letters that the engine is sending at this moment, by the keys of their drafts. */
  sentBySchedule?: () => Promise<ReadonlySet<string>>;
  slowReadWarnMs?: number;
  warn?: (line: string) => void;
}

export type SourceMode = 'live' | 'mock';

export const SLOW_READ_WARN_MS = 250;

export class LiveSourceRequiredError extends Error {
  override readonly name = 'LiveSourceRequiredError';

  constructor(reason: string) {
    super(`TAVREN_REQUIRE_LIVE_SOURCE=1 but no live data source: ${reason}`);
  }
}

interface Live {
  reader: DatabaseReader;
  port: ReaderPort;
  /** The file itself, whatever now lies at its path. */
  identity: string | undefined;
}

export class LiveReaderHost {
  readonly #deps: LiveReaderHostDeps;
  readonly #daemonDbPath: string;
  readonly #fileExists: (path: string) => boolean;
  #serverSearch: ServerSearchDeps;
  #live: Live | undefined;
  #isClosed = false;
  #openError: Error | undefined;
  #source: EngineDataConfig;

  constructor(deps: LiveReaderHostDeps) {
    const { config, env, serverSearch, serverSearchDialect, serverSearchTimeoutMs } = deps;
    this.#deps = deps;
    this.#daemonDbPath = deps.daemonDbPath ?? config?.dbPath ?? '';
    this.#fileExists = deps.fileExists ?? existsSync;
    this.#serverSearch = { serverSearch, serverSearchDialect, serverSearchTimeoutMs };
    this.#source = config ?? { dbPath: this.#daemonDbPath, accountId: '', folder: DEFAULT_READER_FOLDER };

    if (config) this.#open(config);
    if (!requireLiveSource(env) || this.#live) return;
    throw new LiveSourceRequiredError(
      config ? `reader open failed: ${this.#openError?.message}` : 'no engine DB config advertised',
    );
  }

  get sourceMode(): SourceMode {
    return this.#live ? 'live' : 'mock';
  }

  get isLive(): boolean {
    return this.#live !== undefined;
  }

  /** Why the store could not be opened when that was last tried. */
  get openError(): Error | undefined {
    return this.#openError;
  }

  /** Why a store that is there cannot be opened, as opposed to one that is still to come. */
  brokenStore(): Error | undefined {
    const error = this.#openError;
    if (!error || error instanceof DatabaseNotInitialisedError || !this.#fileExists(this.#source.dbPath)) {
      return undefined;
    }
    return new Error(`the local mail store could not be opened: ${error.message}`, { cause: error });
  }

  get hasServerSearch(): boolean {
    return this.#serverSearch.serverSearch !== undefined;
  }

  setServerSearch({ serverSearch, timeoutMs }: { serverSearch: ServerSearchFn; timeoutMs?: number }): void {
    const isUsable = Number.isFinite(timeoutMs) && timeoutMs! > 0;
    this.#serverSearch = { ...this.#serverSearch, serverSearch, ...(isUsable && { serverSearchTimeoutMs: timeoutMs }) };
  }

  /** True when the store at the path is open afterwards. A file that took the place of the open one is opened anew. */
  ensureLive(dbPath: string, accountId: AccountId, folder?: string | null): boolean {
    this.#isClosed = false;
    const wasLive = this.#live !== undefined;
    const hasFile = dbPath !== '' && this.#fileExists(dbPath);
    if (wasLive && (!hasFile || !this.#isReplaced(dbPath))) return true;
    if (!hasFile) return false;
    return this.#reopenAt({
      dbPath,
      accountId: accountId || (wasLive ? '' : this.#source.accountId) || 'unknown',
      folder: folder === undefined ? (wasLive ? this.#source.folder : DEFAULT_READER_FOLDER) : folder,
    });
  }

  /** For when the engine has begun a new store. */
  reopen(): void {
    this.#isClosed = false;
    this.#reopenAt(this.#source);
  }

  /** Lets go of the store's files. Only `reopen` and `ensureLive` take them up again, so they can be deleted now. */
  close(): void {
    this.#isClosed = true;
    this.#closeReader();
  }

  async getInitialPage(): Promise<InitialThreadPage | null> {
    return this.#goLive()?.port.getInitialPage() ?? null;
  }

  /** Null for an account that this store knows nothing of; an account without mail in its Inbox has an empty page. */
  async getInitialPageForAccount(accountId: AccountId): Promise<InitialThreadPage | null> {
    if (!isFilledText(accountId)) return null;
    const page = await this.#goLive(accountId)?.port.getInitialPageForAccount(accountId);
    if (!page) return null;
    const isKnown = page.total > 0 || this.#isEngineKnown(accountId) || this.hasAccountRows(accountId);
    return isKnown ? page : null;
  }

  async listThreads(request: ListThreadsRequest): Promise<ThreadHeader[]> {
    const complete = await this.#withSnoozed(request);
    return this.#port(request.accountId).listThreads(complete);
  }

  async countThreads(request: CountThreadsRequest): Promise<number> {
    const complete = await this.#withSnoozed(request);
    return this.#port(request.accountId).countThreads(complete);
  }

  async getThreadMessages(threadId: string): Promise<MessageModel[]> {
    return this.#port().getThreadMessages(threadId);
  }

  async getThreadHeader(request: { threadId: string; accountId?: AccountId }): Promise<ThreadHeader | null> {
    return this.#port(request.accountId).getThread(request.threadId, request.accountId);
  }

  /** What is on this computer, alone. */
  async search(request: SearchRequest): Promise<ThreadHeader[]> {
    return this.#port(request.accountId).search(request);
  }

  /** Searches at the provider too, where the whole of one account is meant. */
  async searchForUi(request: SearchRequest): Promise<LiveHybridSearchResult> {
    const { headers, serverWarning } = await this.#searchHereAndThere(request);
    const warnings = [searchLengthWarning(request.query), serverWarning].filter((warning) => warning !== undefined);
    return { headers, ...(warnings.length > 0 && { serverWarning: warnings.join(' ') }) };
  }

  async #searchHereAndThere(request: SearchRequest): Promise<LiveHybridSearchResult> {
    const { accountId, accountIds = [], folder, query, limit = DEFAULT_SEARCH_LIMIT, localOnly } = request;
    const port = this.#port(accountId);
    if (accountIds.length > 1 || folder) return { headers: await port.searchScoped(request) };
    const headers = await port.search(request);
    if (localOnly || !this.hasServerSearch) return { headers };
    try {
      return await mergeLocalHeadersWithServer(this.#serverSearch, accountId, query, headers, limit);
    } catch {
      return { headers };
    }
  }

  async folderCounts(): Promise<FolderCounts[]> {
    return this.#port().folderCounts();
  }

  async folderCountsForAccount(accountId: AccountId): Promise<AccountFolderCounts[]> {
    return this.#readAccount('folderCountsForAccount', accountId, []);
  }

  async foldersForAccount(accountId: AccountId): Promise<FolderTreeNode[]> {
    return this.#readAccount('foldersForAccount', accountId, []);
  }

  async viewCountsForAccount(accountId: AccountId): Promise<ViewCounts[]> {
    return this.#readAccount('viewCountsForAccount', accountId, []);
  }

  /** Null as long as the engine has not looked for folders. */
  async folderDiscoveryForAccount(accountId: AccountId): Promise<FolderDiscoveryMeta | null> {
    return this.#readAccount('folderDiscoveryForAccount', accountId, null);
  }

  async threadIdsMatching(request: ThreadIdsMatchingRequest): Promise<ThreadIdsMatchingResult> {
    const { accountId, folder, kind, key } = request;
    const reader = this.#goLive(accountId)?.reader;
    if (!reader) return { total: null, threadIds: [] };
    return this.#timed('threadIdsMatching', () => reader.threadIdsMatching(accountId, folder, kind, key));
  }

  async threadRefs({ accountId, threadIds }: ThreadRefsRequest): Promise<ThreadRefs[]> {
    const reader = this.#goLive(accountId)?.reader;
    if (!reader) throw this.#noSource();
    return this.#timed('threadRefs', () => reader.threadRefs(accountId, threadIds));
  }

  async getThreadMessagesForAccount(accountId: AccountId, threadId: string): Promise<MessageModel[]> {
    if (!isFilledText(accountId)) return [];
    const reader = this.#goLive(accountId)?.reader;
    if (!reader) throw this.#noSource();
    return this.#timed('getThreadMessagesForAccount', () => reader.getThreadMessagesForAccount(accountId, threadId));
  }

  /** Whether the store holds any mail of the account, in whatever folder. */
  hasAccountRows(accountId: AccountId): boolean {
    return isFilledText(accountId) && (this.#live?.reader.hasAccountRows(accountId) ?? false);
  }

  isAtGoogle(accountId: AccountId): boolean {
    return this.#live?.reader.isAtGoogle(accountId) ?? false;
  }

  /** Whether a mail server may have got the draft; undefined when the journal of sends cannot be read. */
  wasHandedOver(accountId: AccountId, draftId: string): boolean | undefined {
    try {
      return this.#goLive()?.reader.wasHandedOver(accountId, draftId);
    } catch {
      return undefined;
    }
  }

  /** Whether a mail server has said that it took the draft. False when nobody can say. */
  wasTaken(accountId: AccountId, draftId: string): boolean {
    try {
      return this.#goLive()?.reader.wasTaken(accountId, draftId) ?? false;
    } catch {
      return false;
    }
  }

  /** False when nobody can say. */
  isInTrash(accountId: AccountId, messageIdHeader: string): boolean {
    try {
      return this.#goLive()?.reader.findMessage(accountId, messageIdHeader)?.isInTrash === true;
    } catch {
      return false;
    }
  }

  async listUnfiledSends(): Promise<ListUnfiledSendsResult> {
    const reader = this.#goLive()?.reader;
    if (!reader) {
      const broken = this.brokenStore();
      if (broken) return { ok: false, reason: 'read_failed', error: broken.message };
      const isBeingMade = this.#openError instanceof DatabaseNotInitialisedError;
      return {
        ok: false,
        reason: 'no_local_store',
        error: isBeingMade
          ? 'the local mail engine store is still being created'
          : 'no local mail engine store on this install',
      };
    }
    try {
      const answerOf = ({ account_id, draft_id }: SendSubmissionRecord) => this.#deps.answerOf?.(account_id, draft_id);
      const unfiled = this.#timed('listAllUnfiledSubmissions', () => reader.listAllUnfiledSubmissions()).filter(
        (record) => answerOf(record) !== 'unsent',
      );
      const retained = this.#timed('listAllFiledRetainedSubmissions', () => reader.listAllFiledRetainedSubmissions());
      const resendFailures = this.#timed('listResendFailures', () => reader.listResendFailures());
      const phaseOf = (record: SendSubmissionRecord): UnfiledSendPhase => {
        const phase = unfiledPhase(record);
        return phase === 'unconfirmed' && answerOf(record) === 'sent' ? 'accepted' : phase;
      };
      const isSomethingOpen = unfiled.some((record) => phaseOf(record) === 'unconfirmed');
      const scheduled = isSomethingOpen ? await this.#deps.sentBySchedule?.() : undefined;
      const subjectOf = ({ account_id, message_id_header }: (typeof unfiled)[number]) => {
        const { subject } = reader.findMessage(account_id, message_id_header) ?? {};
        return subject !== undefined && { subject };
      };
      const isInFlight = ({ account_id, draft_id }: (typeof unfiled)[number]) =>
        this.#deps.isSendInFlight?.(account_id, draft_id) || scheduled?.has(draftLockKey(account_id, draft_id));
      return {
        ok: true,
        rows: unfiled.map((record) => ({
          ...identityOf(record),
          submittedAt: record.submitted_at,
          phase: phaseOf(record),
          ...subjectOf(record),
          ...(record.resendFailure !== undefined && { resendFailure: record.resendFailure }),
          ...(isInFlight(record) && { inFlight: true as const }),
        })),
        retainedAfterFiling: retained.map(identityOf),
        resendFailures,
      };
    } catch (error) {
      return { ok: false, reason: 'read_failed', error: (error as Error).message };
    }
  }

  async #readAccount<
    Name extends 'folderCountsForAccount' | 'foldersForAccount' | 'viewCountsForAccount' | 'folderDiscoveryForAccount',
  >(
    name: Name,
    accountId: AccountId,
    nothing: ReturnType<DatabaseReader[Name]>,
  ): Promise<ReturnType<DatabaseReader[Name]>> {
    if (!isFilledText(accountId)) return nothing;
    const reader = this.#goLive(accountId)?.reader;
    if (reader) {
      return this.#timed(name, () => reader[name](accountId) as ReturnType<DatabaseReader[Name]>);
    }
    const broken = this.brokenStore();
    if (broken) throw broken;
    return nothing;
  }

  /** Which messages are snoozed is asked anew for each read. One account without an answer fails it. */
  async #withSnoozed<Request extends CountThreadsRequest>(request: Request): Promise<Request> {
    if (request.view !== 'snoozed' || request.snoozedMessageIds) return request;
    const { listSnoozed } = this.#deps;
    if (!listSnoozed) throw new SnoozedViewUnavailableError();
    const accountIds = request.accountIds?.length ? request.accountIds : [request.accountId];
    // The engine has no list for a cloud account that it has never seen.
    const held = accountIds.filter((id) => !isPlatformShapedAccountId(id) || this.#isEngineKnown(id));
    const lists = await Promise.all(held.map((id) => listSnoozed(id)));
    return { ...request, snoozedMessageIds: lists.flat().map(({ messageId }) => messageId) };
  }

  #isEngineKnown(accountId: AccountId): boolean {
    return this.#deps.isEngineKnownAccount?.(accountId) ?? false;
  }

  #goLive(accountId: AccountId = ''): Live | undefined {
    if (!this.#live && !this.#isClosed && this.#daemonDbPath) {
      this.ensureLive(this.#daemonDbPath, accountId || (this.#deps.firstAccountId?.() ?? ''));
    }
    return this.#live;
  }

  #port(accountId?: AccountId): ReaderPort {
    const live = this.#goLive(accountId);
    if (!live) throw this.#noSource();
    return live.port;
  }

  #noSource(): Error {
    return new Error(`no live source: ${this.brokenStore()?.message ?? 'there is no local mail store yet'}`);
  }

  #reopenAt(source: EngineDataConfig): boolean {
    this.#closeReader();
    if (!source.dbPath || !this.#fileExists(source.dbPath)) return false;
    return this.#open({ ...source, accountId: source.accountId || 'unknown' });
  }

  #open(source: EngineDataConfig): boolean {
    const { openReader = openDatabaseReader, readerOptions = {}, initialPageSize } = this.#deps;
    this.#source = source;
    try {
      const reader = openReader(source.dbPath, readerOptions);
      const port = createReaderPortFromReader(reader, source.accountId, source.folder, { initialPageSize });
      this.#live = { reader, port, identity: identityAt(source.dbPath) };
      this.#openError = undefined;
      return true;
    } catch (error) {
      this.#openError = error as Error;
      return false;
    }
  }

  #closeReader(): void {
    const reader = this.#live?.reader;
    this.#live = undefined;
    if (!reader) return;
    try {
      this.#timed('close', () => reader.close());
    } catch {
      // Nothing more is read through it.
    }
  }

  #isReplaced(path: string): boolean {
    const identity = identityAt(path);
    return identity !== undefined && identity !== this.#live?.identity;
  }

  /** These reads hold up the whole main process, so one that takes long names itself, without saying what it read. */
  #timed<Answer>(operation: string, read: () => Answer): Answer {
    const { slowReadWarnMs, warn = console.warn } = this.#deps;
    const limitMs = Number.isFinite(slowReadWarnMs) && slowReadWarnMs! >= 0 ? slowReadWarnMs! : SLOW_READ_WARN_MS;
    const startedMs = performance.now();
    try {
      return read();
    } finally {
      const elapsedMs = performance.now() - startedMs;
      if (elapsedMs > limitMs) {
        warn(`[tavren-mail][live-reader][${operation}][${Math.round(elapsedMs)}ms] slow read of the local store`);
      }
    }
  }
}

const openDatabaseReader = (path: string, options: DatabaseReaderOptions) => new DatabaseReader(path, options);

/** Undefined when the file cannot be looked at, which says nothing about a replacement. */
function identityAt(path: string): string | undefined {
  try {
    const { dev, ino } = statSync(path, { bigint: true });
    return `${dev}:${ino}`;
  } catch {
    return undefined;
  }
}

const identityOf = ({ account_id, draft_id, message_id_header }: SendSubmissionRecord) => ({
  accountId: account_id,
  draftId: draft_id,
  messageIdHeader: message_id_header,
});

function unfiledPhase({ filing_state, retained_blob_ref }: SendSubmissionRecord): UnfiledSendPhase {
  if (filing_state === 'filing_failed') return 'filing_failed';
  return retained_blob_ref === null ? 'unconfirmed' : 'accepted';
}
