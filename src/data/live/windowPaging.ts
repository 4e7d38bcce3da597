/** Keeps a page of rows ready below those in view. */
import { useEffect, useMemo, useSyncExternalStore } from 'react';
import { createStore } from '../../ui/createStore.ts';
import { DEFAULT_INITIAL_PAGE, type ThreadPageFetcher } from '../readerPort.ts';
import type { ThreadCollection } from './threadCollection.ts';

export interface WindowPaging {
  isLoading: boolean;
  hasMore: boolean;
  /** The last page could not be read. Scrolling on tries again. */
  hasFailed: boolean;
}

/** `firstRows` come alone, before the first page: a whole one is longer on its way than a window's fill. */
export function createWindowPager(
  collection: ThreadCollection,
  fetchPage: ThreadPageFetcher | undefined,
  pageSize = DEFAULT_INITIAL_PAGE,
  firstRows = 0,
) {
  const hasMore = fetchPage !== undefined;
  const { snapshot, subscribe, set } = createStore<WindowPaging>({ isLoading: false, hasMore, hasFailed: false });
  let visibleEnd = 0;

  const isDue = () => snapshot().hasMore && !snapshot().isLoading && visibleEnd + pageSize > collection.pagedCount();

  async function readAhead(): Promise<void> {
    if (!fetchPage) return;
    while (isDue()) {
      const before = collection.pagedCount();
      set({ isLoading: true, hasMore: true, hasFailed: false });
      try {
        const hasMore =
          before === 0 && firstRows > 0
            ? await readPage(collection, fetchPage, 0, firstRows)
            : await readNextPage(collection, fetchPage, pageSize, firstRows);
        set({ isLoading: false, hasMore, hasFailed: false });
      } catch {
        set({ isLoading: false, hasMore: true, hasFailed: true });
      }
      if (collection.pagedCount() === before) return;
    }
  }

  return {
    snapshot,
    subscribe,
    /** `end` is the row after the last one in view. */
    showUpTo(end: number): void {
      visibleEnd = end;
      void readAhead();
    },
    follow: () => collection.subscribe(() => void readAhead()),
    /** The end of the list is not here any more. */
    expectMore: () => set({ ...snapshot(), hasMore: true }),
  };
}

/** False when it was the last one. */
async function readPage(
  collection: ThreadCollection,
  fetchPage: ThreadPageFetcher,
  offset: number,
  size: number,
): Promise<boolean> {
  const page = await fetchPage(offset, size);
  collection.appendPage(page);
  return page.length === size;
}

/**
 * Reads the page after the rows that are here; false when it was the last one. It begins with a row that is here
 * already: if that has gone from the store, so may have others, and the page would leave out as many that were never
 * read. Then it begins earlier.
 */
async function readNextPage(
  collection: ThreadCollection,
  fetchPage: ThreadPageFetcher,
  pageSize: number,
  firstRows: number,
): Promise<boolean> {
  if (collection.pagedCount() <= firstRows) return readPage(collection, fetchPage, 0, pageSize);
  for (let start = collection.pagedCount() - 1; ; start -= pageSize) {
    const offset = Math.max(0, start);
    const page = await fetchPage(offset, pageSize);
    if (offset > 0 && !(page[0] && collection.isPagedTo(page[0]))) continue;
    collection.appendPage(page);
    return page.length === pageSize;
  }
}

/** `visibleEnd` is the row after the last one in view. */
export function useThreadWindowPaging(
  collection: ThreadCollection,
  fetchPage: ThreadPageFetcher | undefined,
  visibleEnd: number,
  pageSize?: number,
): WindowPaging {
  const pager = useMemo(() => createWindowPager(collection, fetchPage, pageSize), [collection, fetchPage, pageSize]);
  useEffect(() => pager.follow(), [pager]);
  useEffect(() => pager.showUpTo(visibleEnd), [pager, visibleEnd]);
  return useSyncExternalStore(pager.subscribe, pager.snapshot);
}
