/** One account's live list: its conversations, the changes that reach them, and the reads that belong to it. */
import type { AccountId } from '../../engine/accounts.ts';
import type { EngineEvent } from '../../engine/events.ts';
import type { MessageModel, ThreadHeader } from '../../engine/mail.ts';
import {
  createIpcReaderPort,
  DEFAULT_INITIAL_PAGE,
  type InitialThreadPage,
  type ReaderBridge,
  type ThreadPageFetcher,
} from '../readerPort.ts';
import type { FolderCounts } from '../threadLists.ts';
import { DeltaBridge, type Scheduler } from './deltaBridge.ts';
import { folderPredicate } from './listRules.ts';
import { ThreadCollection } from './threadCollection.ts';

export type SubscribeEngineEvents = (callback: (event: EngineEvent) => void) => () => void;

/** Each may answer at once or later, and each may fail. */
export interface ThreadBodyReaderSeam {
  getThreadMessages(threadId: string): MessageModel[] | Promise<MessageModel[]>;
  folderCounts(folder: string): FolderCounts | Promise<FolderCounts>;
}

export interface RealDataSource {
  collection: ThreadCollection;
  reader: ThreadBodyReaderSeam;
  bridge: DeltaBridge;
  accountId: AccountId;
  /** Null for the whole account. */
  folder: string | null;
  fetchPage?: ThreadPageFetcher;
  /** May be called again. */
  close(): void;
}

export interface RealDataSourceConfig<ReaderOptions = unknown> {
  dbPath: string;
  accountId: AccountId;
  folder?: string | null;
  initialPageSize?: number;
  readerOptions?: ReaderOptions;
  scheduler?: Scheduler;
}

/** A store reader within reach, for programs without a sandbox. */
interface InProcessReader extends ThreadBodyReaderSeam {
  listThreads(accountId: AccountId, folder: string | null, limit: number, offset: number): ThreadHeader[];
  close(): void;
}

export function createRealDataSource<ReaderOptions>(
  config: RealDataSourceConfig<ReaderOptions>,
  openReader: (dbPath: string, options?: ReaderOptions) => InProcessReader,
): RealDataSource {
  const { accountId, folder = null, initialPageSize = DEFAULT_INITIAL_PAGE } = config;
  const reader = openReader(config.dbPath, config.readerOptions);
  const list = (offset: number, limit: number) => reader.listThreads(accountId, folder, limit, offset);
  try {
    return createSource({
      accountId,
      folder,
      headers: list(0, initialPageSize),
      reader,
      readPage: async (offset, limit) => list(offset, limit),
      release: () => reader.close(),
      scheduler: config.scheduler,
    });
  } catch (error) {
    reader.close();
    throw error;
  }
}

/** Over the bridge of a page, which cannot open the store itself. */
function createChannelDataSource(bridge: ReaderBridge, { accountId, folder, headers }: InitialThreadPage) {
  const port = createIpcReaderPort(bridge);
  return createSource({
    accountId,
    folder,
    headers,
    reader: {
      getThreadMessages: (threadId) => port.getThreadMessages(threadId),
      async folderCounts(wanted) {
        const counts = await port.folderCountsForAccount(accountId);
        return counts.find((row) => row.folder === wanted) ?? { folder: wanted, total: 0, unread: 0 };
      },
    },
    readPage: (offset, limit) => port.listThreads({ accountId, folder, offset, limit }),
  });
}

interface SourceParts extends Pick<RealDataSource, 'accountId' | 'folder' | 'reader'> {
  headers: readonly ThreadHeader[];
  readPage: ThreadPageFetcher;
  release?: () => void;
  scheduler?: Scheduler | undefined;
}

function createSource({
  accountId,
  folder,
  headers,
  reader,
  readPage,
  release,
  scheduler,
}: SourceParts): RealDataSource {
  const collection = new ThreadCollection();
  collection.hydrate(headers);
  let isClosed = false;
  return {
    collection,
    bridge: new DeltaBridge(collection, scheduler, folderPredicate(folder)),
    reader,
    accountId,
    folder,
    // A list that the user has just left may still ask for its next page.
    fetchPage: async (offset, limit) => (isClosed ? [] : readPage(offset, limit)),
    close() {
      if (isClosed) return;
      isClosed = true;
      release?.();
    },
  };
}

/** All accounts' events come on one stream; another mailbox's conversations must never get into this list. */
export function feedSource({ accountId, bridge, collection }: RealDataSource, event: EngineEvent): void {
  if (event.event === 'mail_erased') {
    const removed = collection.list().map(({ thread_id }) => thread_id);
    return bridge.ingest({ event: 'delta', account_id: accountId, added: [], updated: [], removed });
  }
  if (event.event !== 'delta' || event.account_id === accountId) bridge.ingest(event);
}

/** "mock" when the page has no real mail of its account to show. */
export type SourceMode = 'live' | 'mock';

export interface LiveDataSource {
  source: RealDataSource | null;
  sourceMode: SourceMode;
  /** There may well be mail. */
  hasReadFailed?: boolean;
  /** Without it the list never changes. */
  subscribeEvents?: SubscribeEngineEvents;
}

export interface LiveDataSourceDeps {
  /** `tavren.live` of the page. */
  readerBridge?: ReaderBridge & { onEngineEvent?: SubscribeEngineEvents };
  /** In place of a bridge, for programs that read the store themselves. */
  getDataConfig?: () => RealDataSourceConfig | Promise<RealDataSourceConfig>;
  loadFactory?: () => Promise<(config: RealDataSourceConfig) => RealDataSource>;
  subscribeEvents?: SubscribeEngineEvents;
  warn?: (line: string) => void;
}

export const eventFeedOf = (deps: LiveDataSourceDeps): SubscribeEngineEvents | undefined =>
  deps.subscribeEvents ?? deps.readerBridge?.onEngineEvent;

export async function resolveLiveDataSource(
  deps: LiveDataSourceDeps = {},
  accountId?: AccountId,
): Promise<LiveDataSource> {
  const subscribe = eventFeedOf(deps);
  const feed = subscribe ? followEarly(subscribe) : undefined;
  const events = feed && { subscribeEvents: feed.subscribe };
  try {
    const source = await openSource(deps, accountId);
    if (source) feed?.deliverTo(source);
    else feed?.end();
    return { source, sourceMode: source ? 'live' : 'mock', ...events };
  } catch (error) {
    feed?.end();
    const reason = error instanceof Error ? error.message : String(error);
    (deps.warn ?? console.warn)(`[tavren-mail] the local mail cannot be read, so mock data is used: ${reason}`);
    return { source: null, sourceMode: 'mock', hasReadFailed: true, ...events };
  }
}

async function openSource(deps: LiveDataSourceDeps, accountId?: AccountId): Promise<RealDataSource | null> {
  const { readerBridge, getDataConfig, loadFactory } = deps;
  if (readerBridge) {
    const page = await (accountId !== undefined && readerBridge.getInitialPageForAccount
      ? readerBridge.getInitialPageForAccount(accountId)
      : readerBridge.getInitialPage());
    // Without a page for each account, the one that there is may be another account's mail.
    const isWanted = page && (accountId === undefined || page.accountId === accountId);
    return isWanted ? createChannelDataSource(readerBridge, page) : null;
  }
  if (!getDataConfig || !loadFactory) return null;
  const config = await getDataConfig();
  const create = await loadFactory();
  return create(config);
}

/**
 * Mail that arrives after the first page was read, and before the page listens, would be missing from the list for good.
 * So the source is fed from the start, until its first listener takes over.
 */
function followEarly(subscribe: SubscribeEngineEvents) {
  let early: EngineEvent[] = [];
  let hear = (event: EngineEvent): void => {
    early.push(event);
  };
  const end = subscribe((event) => hear(event));
  return {
    end,
    deliverTo(source: RealDataSource): void {
      const { close } = source;
      source.close = () => {
        end();
        close();
      };
      hear = (event) => feedSource(source, event);
      early.forEach(hear);
      early = [];
    },
    subscribe: ((callback) => {
      const unsubscribe = subscribe(callback);
      end();
      return unsubscribe;
    }) satisfies SubscribeEngineEvents,
  };
}
