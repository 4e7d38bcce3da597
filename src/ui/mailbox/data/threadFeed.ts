/**
 * One list of the store as a page shows it: read page by page as far as someone looks, and patched by what the engine
 * reports, so that no change reads it anew.
 */
import type { SubscribeEngineEvents } from '../../../data/live/dataSource.ts';
import { DeltaBridge } from '../../../data/live/deltaBridge.ts';
import { filteredPredicate, folderPredicate, headerIn, orderOf, viewPredicate } from '../../../data/live/listRules.ts';
import { ThreadCollection } from '../../../data/live/threadCollection.ts';
import { createWindowPager } from '../../../data/live/windowPaging.ts';
import {
  FIRST_ROWS,
  requestForScope,
  type ListThreadsRequest,
  type ThreadPageFetcher,
} from '../../../data/readerPort.ts';
import type { ThreadListScope, ThreadQueryOptions } from '../../../data/threadLists.ts';
import type { ThreadHeader } from '../../../engine/mail.ts';
import { createStore } from '../../createStore.ts';
import { CLASSIC_PAGE_SIZE, type AccountLoadStatus } from '../accountLoad.ts';

export interface FeedState {
  /** Without a gap, from the first on. */
  headers: readonly ThreadHeader[];
  status: Exclude<AccountLoadStatus, 'idle'>;
  hasMore: boolean;
  /** The next page could not be read. Scrolling on tries again. */
  isHeldUp: boolean;
}

export interface ThreadFeed {
  snapshot(): FeedState;
  subscribe(listener: () => void): () => void;
  /** `end` is the row after the last one in view. */
  showUpTo(end: number): void;
  /** Reads and listens until the function that it returns is called. */
  follow(): () => void;
  /** What is here stays until the answer comes, and also where none does. */
  reload(): Promise<void>;
}

export interface ThreadFeedPorts {
  listThreads(request: ListThreadsRequest): Promise<ThreadHeader[]>;
  onEngineEvent: SubscribeEngineEvents;
}

export function createThreadFeed(
  { listThreads, onEngineEvent }: ThreadFeedPorts,
  scope: ThreadListScope,
  options: ThreadQueryOptions = {},
): ThreadFeed {
  const collection = new ThreadCollection(orderOf(options.sort, scope, options.fromEnd));
  const feed = createFeed(collection, (offset, limit) => listThreads(requestForScope(scope, options, offset, limit)));
  const isInScope = filteredPredicate(
    scope.kind === 'folder' ? folderPredicate(scope.folder) : viewPredicate(scope.view),
    options,
  );
  const changes = new DeltaBridge(collection, undefined, (header) => {
    const isMember = isInScope(header);
    const isHere = collection.get(header.thread_id) !== undefined || collection.isPagedTo(header);
    // What lies behind the last page comes with the next one.
    return isMember && !isHere && feed.snapshot().hasMore ? undefined : isMember;
  });
  const listed = (header: ThreadHeader) => headerIn(scope.kind === 'folder' ? scope.folder : null, header);
  return {
    ...feed,
    follow() {
      const stopListening = onEngineEvent((event) => {
        if (event.event === 'mail_erased') return void feed.reload();
        if (event.event !== 'delta' || !scope.accountIds.includes(event.account_id)) return;
        // Only the engine knows what is snoozed. And what could not be read may well be there now.
        const isSnoozed = scope.kind === 'view' && scope.view === 'snoozed';
        if (isSnoozed || feed.snapshot().status === 'error') void feed.reload();
        else changes.ingest({ ...event, added: event.added.map(listed), updated: event.updated.map(listed) });
      });
      const stop = feed.follow();
      return () => {
        stopListening();
        stop();
      };
    },
  };
}

/** During a first synchronisation a list grows by itself. So many more than were looked at are kept. */
const MOST_UNSEEN = 5 * CLASSIC_PAGE_SIZE;

function createFeed(collection: ThreadCollection, fetchPage: ThreadPageFetcher): ThreadFeed {
  const pager = createWindowPager(collection, fetchPage, CLASSIC_PAGE_SIZE, FIRST_ROWS);
  let shownEnd = 0;
  let seenEnd = 0;
  let hasReloadFailed = false;

  function read(): FeedState {
    const { hasMore, hasFailed } = pager.snapshot();
    const all = collection.list();
    const count = hasMore ? collection.pagedCount() : all.length;
    const headers = count < all.length ? all.slice(0, count) : all;
    const isUnread = hasMore && count === 0;
    const status = isUnread ? (hasFailed ? 'error' : 'loading') : count === 0 ? 'empty' : 'loaded';
    return { headers, status: hasReloadFailed ? 'error' : status, hasMore, isHeldUp: hasFailed };
  }
  const { snapshot, subscribe, set } = createStore(read());
  const update = () => {
    const next = read();
    const before = snapshot();
    const isChanged = (Object.keys(next) as (keyof FeedState)[]).some((field) => next[field] !== before[field]);
    if (isChanged) set(next);
  };

  function dropUnseen(): void {
    if (pager.snapshot().hasMore || collection.size() <= seenEnd + 2 * MOST_UNSEEN) return;
    pager.expectMore();
    collection.keepFirst(seenEnd + MOST_UNSEEN);
  }
  const showUpTo = (end: number) => {
    shownEnd = end;
    seenEnd = Math.max(seenEnd, end);
    pager.showUpTo(end);
  };

  return {
    snapshot,
    subscribe,
    showUpTo,
    follow() {
      const stops = [
        collection.subscribe(dropUnseen),
        pager.follow(),
        collection.subscribe(update),
        pager.subscribe(update),
      ];
      showUpTo(shownEnd);
      return () => stops.forEach((stop) => stop());
    },
    async reload() {
      if (pager.snapshot().hasFailed) return showUpTo(shownEnd);
      try {
        const page = await fetchPage(0, CLASSIC_PAGE_SIZE);
        hasReloadFailed = false;
        const isWhole = page.length < CLASSIC_PAGE_SIZE;
        if (!isWhole) pager.expectMore();
        collection.renewBeginning(page, isWhole);
      } catch {
        hasReloadFailed = true;
      }
      update();
    },
  };
}
