/** Keeps what someone reads where it is, while rows come and go above it. */
import type { Virtualizer } from '@tanstack/react-virtual';
import { useLayoutEffect, useRef } from 'react';
import type { ThreadRowVM } from '../../message/viewModels.ts';

type Scroller = Virtualizer<HTMLDivElement, Element>;

/** The first row in view that is still there stands at the top afterwards. */
export function steadyScrollTop(
  before: readonly ThreadRowVM[],
  after: readonly ThreadRowVM[],
  scrollTop: number,
  rowHeight: number,
  isFromEnd = false,
): number {
  // Whoever stands at the top wants to see what is new.
  if ((scrollTop <= 0 && !isFromEnd) || before === after) return scrollTop;
  const places = new Map(after.map(({ threadId }, index) => [threadId, index]));
  const first = Math.floor(scrollTop / rowHeight);
  for (let index = first; index < before.length; index++) {
    const place = places.get(before[index]!.threadId);
    if (place !== undefined) return scrollTop + (place - first) * rowHeight;
  }
  return scrollTop;
}

/** Reckoned, not measured, which would make the browser lay out the page. */
export function bringIntoView({ scrollElement, scrollOffset, scrollRect }: Scroller, index: number, rowHeight: number) {
  const top = index * rowHeight;
  const lowest = top + rowHeight - (scrollRect?.height ?? 0);
  const next = Math.min(Math.max(scrollOffset ?? 0, lowest), top);
  if (next !== scrollOffset) scrollElement?.scrollTo?.({ top: next });
}

/** At least half of it. The browser is asked: it has scrolled for the last key, though it has told nobody yet. */
export function isRowInView(
  { scrollElement, scrollRect }: Scroller,
  index: number,
  rowHeight: number,
  heightPx = scrollRect?.height,
): boolean {
  const middle = (index + 0.5) * rowHeight - (scrollElement?.scrollTop ?? 0);
  return middle >= 0 && middle <= (heightPx || Infinity);
}

/** Another `listKey` is another list, which begins at its top. */
export function useSteadyRows(
  virtualizer: Scroller,
  rows: readonly ThreadRowVM[],
  rowHeight: number,
  listKey: string,
  isFromEnd: boolean,
): void {
  const shown = useRef({ rows, listKey });
  useLayoutEffect(() => {
    const before = shown.current;
    shown.current = { rows, listKey };
    const scrollTop = virtualizer.scrollOffset ?? 0;
    const isSameList = before.listKey === listKey;
    const next = isSameList ? steadyScrollTop(before.rows, rows, scrollTop, rowHeight, isFromEnd) : 0;
    if (next !== scrollTop) virtualizer.scrollToOffset(next);
  }, [virtualizer, rows, rowHeight, listKey, isFromEnd]);
}
