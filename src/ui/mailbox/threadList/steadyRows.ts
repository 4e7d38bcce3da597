/** Keeps what someone reads where it is, while rows come and go above it. */
import type { Virtualizer } from '@tanstack/react-virtual';
import { useLayoutEffect, useRef } from 'react';
import type { ThreadRowVM } from '../../message/viewModels.ts';
import type { RowsInView } from './arrivals.ts';

type Scroller = Virtualizer<HTMLDivElement, Element>;

/**
 * The first row in view that is still there stands at the top afterwards. If it has had news and gone up past others, the next
 * one stays where it is.
 */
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
  const placesThen = before.map(({ threadId }) => places.get(threadId) ?? -1);
  const lowestAbove = placesThen.slice(0, first).reduce((lowest, place) => Math.max(lowest, place), -1);
  const stillThere = placesThen.slice(first).filter((place) => place >= 0);
  const firstToStay = stillThere.findIndex((place) => place > lowestAbove);
  const skipped = Math.max(0, firstToStay);
  const place = stillThere[skipped];
  return place === undefined ? scrollTop : scrollTop + (place - first - skipped) * rowHeight;
}

/** Where lists were scrolled to, until the browser tells of it. It does so with its next frame, and rows can come faster. */
const untoldOffsets = new WeakMap<EventTarget, number>();
const forgetUntold = ({ currentTarget }: Event) => void untoldOffsets.delete(currentTarget!);

function scrollTo({ scrollElement }: Scroller, top: number): void {
  if (!scrollElement?.scrollTo) return;
  scrollElement.scrollTo({ top });
  untoldOffsets.set(scrollElement, scrollElement.scrollTop);
  // Before the virtualizer hears of it, and draws anew.
  scrollElement.addEventListener('scroll', forgetUntold, { capture: true, once: true });
}

/** Reckoned, not measured, which would make the browser lay out the page. */
const offsetOf = ({ scrollElement, scrollOffset }: Scroller): number =>
  (scrollElement && untoldOffsets.get(scrollElement)) ?? scrollOffset ?? 0;

export function bringIntoView(virtualizer: Scroller, index: number, rowHeight: number): void {
  const top = index * rowHeight;
  const lowest = top + rowHeight - (virtualizer.scrollRect?.height ?? 0);
  const offset = offsetOf(virtualizer);
  const next = Math.min(Math.max(offset, lowest), top);
  if (next !== offset) scrollTo(virtualizer, next);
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

/** Those of which at least half is in view. */
export function rowsInView(virtualizer: Scroller, rowHeight: number): RowsInView {
  const first = Math.round(offsetOf(virtualizer) / rowHeight);
  return { first, last: first + Math.floor((virtualizer.scrollRect?.height ?? 0) / rowHeight) - 1 };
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
    const scrollTop = offsetOf(virtualizer);
    const isSameList = before.listKey === listKey;
    const next = isSameList ? steadyScrollTop(before.rows, rows, scrollTop, rowHeight, isFromEnd) : 0;
    if (next !== scrollTop) scrollTo(virtualizer, next);
  }, [virtualizer, rows, rowHeight, listKey, isFromEnd]);
}
