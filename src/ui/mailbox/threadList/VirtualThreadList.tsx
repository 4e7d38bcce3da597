/** The conversations of a list. Only those in view exist as elements; keys and selection know all of them. */
import { useVirtualizer } from '@tanstack/react-virtual';
import {
  useCallback,
  useEffect,
  useEffectEvent,
  useId,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  useSyncExternalStore,
  type DragEvent,
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
} from 'react';
import type { AccountId } from '../../../engine/accounts.ts';
import { MAIL_ACTIONS, takesAway, type MailActionId, type ResponseId } from '../triage/mailActions.ts';
import { THREAD_DRAG_MIME } from '../triage/threadDrop.ts';
import type { ThreadRowVM } from '../../message/viewModels.ts';
import { listFilterEmptyMessage } from './listFilters.ts';
import type { Arrivals } from './arrivals.ts';
import type { HeldOrder } from './heldOrder.ts';
import { showDragged } from './dragPicture.ts';
import { countText } from '../folders/sidebarViews.ts';
import { ListHead, type ListHeadProps } from './ListHead.tsx';
import { followerOfMoved, placeOfGone } from './goingOn.ts';
import { idsToActOn, listKeyAction } from './listKeys.ts';
import type { IsMarked } from './listPrefs.ts';
import type { ThreadListStore } from './listState.ts';
import type { ListEnds } from '../data/useFeeds.ts';
import { bringIntoView, isRowInView, rowsInView, useSteadyRows } from './steadyRows.ts';
import { CursorActions, ThreadRow, type AccountChip } from './ThreadRow.tsx';
import { moveFocus } from '../../focus.ts';

export interface VirtualThreadListProps extends Omit<ListHeadProps, 'label'> {
  label?: string;
  /** The cursor and the selection. */
  list: ThreadListStore;
  /** In the order in which they are shown. */
  rows: readonly ThreadRowVM[];
  /** Learns when somebody works in the list. */
  order?: Pick<HeldOrder, 'point' | 'press' | 'letGo'>;
  /** Learns which rows are in view. */
  arrivals?: Pick<Arrivals, 'look'>;
  /** Unread conversations that wait for their place. */
  waiting?: readonly ThreadRowVM[];
  activeId: string | null;
  /** Tells one list from another: each begins at its top, with nothing selected, and does so each time it is chosen. */
  listKey?: string;
  onOpen(threadId: string): void;
  /** What Enter and a double click do instead of opening. */
  onEnter?: ((threadId: string) => void) | undefined;
  /** Tells whether that puts them away. */
  onAction(action: MailActionId, threadIds: string[]): boolean;
  /** Opens the conversation with a letter that answers it. Absent where nothing can be written. */
  onAnswer?: ((threadId: string, response: ResponseId) => void) | undefined;
  isMarked?: IsMarked;
  /** Given while the rows come from several mailboxes. */
  accountChipFor?: ((accountId: AccountId) => AccountChip) | undefined;
  isReadOnly?(accountId: AccountId): boolean;
  gmailShortcuts?: boolean;
  estimateRowHeight?: number;
  /** The keyboard stands on it: it may be opened next, unless a key that is held down only passes. */
  onPointAt?(threadId: string, isPassing: boolean): void;
  /** Its first row may be another one in a moment. */
  isSearching?: boolean;
  /** Where more rows follow than are here. */
  ends?: ListEnds | undefined;
  /** The row after the last one in view, or a few more; of a list from its end, counted from there. */
  onShownUpTo?(end: number): void;
  /** Between the filters and the rows. */
  above?: ReactNode;
  /** After the last row. */
  below?: ReactNode;
  /** Where Tab leads from the rows. */
  next?: ReactNode;
  /** In place of rows where there are none. */
  children?: ReactNode;
}

const ROWS_AROUND = 5;
const ROWS_AROUND_AFTER_MS = 150;
/** Whoever loads further pages need not hear of each row. */
const TOLD_EVERY = 50;

export function VirtualThreadList(props: VirtualThreadListProps) {
  const { list, rows, activeId, label = 'All mail', listFilter = 'all' } = props;
  const { isMarked = () => false, accountChipFor, isReadOnly, estimateRowHeight = 56 } = props;
  const { onShownUpTo, ends, order, arrivals, waiting, isSearching = false } = props;
  const isFromEnd = ends?.isFromEnd === true;
  const returns = useSyncExternalStore(list.subscribe, () => list.snapshot().returns);
  const listKey = `${props.listKey ?? label} ${returns}`;
  const cursorId = useSyncExternalStore(list.subscribe, () => list.snapshot().cursorId);
  const isSelecting = useSyncExternalStore(list.subscribe, () => list.snapshot().selected.size > 0);
  const scrollerRef = useRef<HTMLDivElement>(null);
  const idPrefix = useId();

  // oxlint-disable-next-line react/incompatible-library -- the list itself draws at every change; its rows do not
  const virtualizer = useVirtualizer({
    count: rows.length,
    getScrollElement: () => scrollerRef.current,
    estimateSize: () => estimateRowHeight,
    overscan: useRowsAround(listKey),
    // Before anything was measured: the first rows are there with the first paint.
    initialRect: { width: 0, height: window.innerHeight },
    // Two mailboxes may hold conversations of one name.
    getItemKey: (index) => `${rows[index]!.accountId} ${rows[index]!.threadId}`,
  });
  useEffect(() => virtualizer.measure(), [virtualizer, estimateRowHeight]);
  useSteadyRows(virtualizer, rows, estimateRowHeight, listKey, isFromEnd);
  const shown = virtualizer.getVirtualItems();
  const shownCount = isFromEnd ? rows.length - (shown[0]?.index ?? 0) : (shown.at(-1)?.index ?? -1) + 1;
  const end = Math.ceil(shownCount / TOLD_EVERY) * TOLD_EVERY;
  useEffect(() => onShownUpTo?.(end), [onShownUpTo, end]);

  const { markedAt, cursorPlace } = useCursorPlace(list, rows, cursorId ?? activeId, listKey, isSearching);
  const returningId = useSyncExternalStore(list.subscribe, () => list.snapshot().returningId);
  useLayoutEffect(() => {
    const place = returningId === null ? -1 : rows.findIndex(({ threadId }) => threadId === returningId);
    if (place < 0) return;
    bringIntoView(virtualizer, place, estimateRowHeight);
    list.moveTo(rows[place]!.threadId, list.snapshot().isByKeyboard);
  }, [list, rows, returningId, virtualizer, estimateRowHeight]);
  useEffect(() => {
    const { returns: before } = list.snapshot();
    // In one go with what the list draws anew.
    return list.subscribe(() => list.snapshot().returns !== before && ends?.goTo('first'));
  }, [list, returns, ends]);
  const shownEnd = useRef({ isFromEnd, listKey });
  useLayoutEffect(() => {
    const before = shownEnd.current;
    shownEnd.current = { isFromEnd, listKey };
    if (before.isFromEnd === isFromEnd || before.listKey !== listKey || rows.length === 0) return;
    // Other rows have come for whoever asked for that end.
    const place = isFromEnd ? rows.length - 1 : 0;
    bringIntoView(virtualizer, place, estimateRowHeight);
    list.moveTo(rows[place]!.threadId, list.snapshot().isByKeyboard);
  }, [list, rows, listKey, isFromEnd, virtualizer, estimateRowHeight]);
  // After an action the cursor goes on by itself, and stays in sight of whoever works by keys.
  const goOnInView = useEffectEvent(() => {
    if (markedAt >= 0 && list.snapshot().isByKeyboard) bringIntoView(virtualizer, markedAt, estimateRowHeight);
  });
  useLayoutEffect(() => goOnInView(), [cursorId]);
  const heightPx = virtualizer.scrollRect?.height;
  const heightBefore = useRef(heightPx);
  // A lower window, or a notice, takes nothing out of sight that the next key means.
  const stayInView = useEffectEvent(() => {
    if (isRowInView(virtualizer, markedAt, estimateRowHeight, heightBefore.current)) goOnInView();
    heightBefore.current = heightPx;
  });
  useLayoutEffect(() => stayInView(), [heightPx]);
  useLayoutEffect(() => {
    // From its end a list has nothing of what is new.
    const inView = rowsInView(virtualizer, estimateRowHeight);
    arrivals?.look(rows, listKey, isFromEnd ? { ...inView, first: 0 } : inView, waiting);
  });
  const latest = useRef(props);
  useEffect(() => {
    latest.current = props;
  });

  const isKeyHeld = useRef(false);
  const moveTo = (index: number) => {
    const row = rows[index]!;
    // First, while nothing has changed: else the browser would lay out the page for it, and again for the rows it brings.
    bringIntoView(virtualizer, index, estimateRowHeight);
    list.moveTo(row.threadId, true);
    props.onPointAt?.(row.threadId, isKeyHeld.current);
    // From a button of the row that is left
    moveFocus(scrollerRef.current, { preventScroll: true });
  };

  const act = useCallback((action: MailActionId, threadIds: string[]) => {
    const now = latest.current;
    const isLeaving = now.onAction(action, threadIds) && takesAway(action);
    // From a button of a row that goes
    if (isLeaving) moveFocus(scrollerRef.current, { preventScroll: true });
    const { asks, change } = MAIL_ACTIONS[action];
    // One that asks means what is still selected then, and what only this device remembers is no work on a selection.
    if (!change || asks) return;
    if (threadIds.some((threadId) => now.list.snapshot().selected.has(threadId))) now.list.clearSelection();
  }, []);
  const actOnRow = useCallback((action: MailActionId, threadId: string) => act(action, [threadId]), [act]);

  function handleKey(event: KeyboardEvent): void {
    isKeyHeld.current = event.repeat;
    const target = event.target as Element;
    // A row's menu lies elsewhere, but its keys arrive here too.
    if (event.defaultPrevented || !event.currentTarget.contains(target)) return;
    if (event.key === 'Enter' && target.closest('button')) return;
    const { onOpen, onEnter = onOpen, gmailShortcuts: hasExtendedKeys = false } = props;
    const answer = props.onAnswer;
    const cursorAt = cursorPlace();
    const isInView = () => isRowInView(virtualizer, cursorAt, estimateRowHeight);
    const place = { rows, cursorAt, isMarked: markedAt >= 0, isInView, openId: activeId, list };
    const context = { ...place, hasExtendedKeys, moveTo, goTo: ends?.goTo, onEnter, act, answer };
    const run = listKeyAction(event, context);
    if (!run) return;
    event.preventDefault();
    run();
  }

  const press = useCallback(
    (event: MouseEvent, threadId: string) => {
      const now = latest.current;
      if (event.shiftKey) {
        return list.selectRange(
          now.rows.map((row) => row.threadId),
          threadId,
        );
      }
      if (event.ctrlKey || event.metaKey) return list.toggleId(threadId);
      list.moveTo(threadId, false);
      now.onOpen(threadId);
    },
    [list],
  );

  function usePointer(): void {
    list.usePointer();
    order?.point();
  }

  const rowIdAt = (target: EventTarget) => (target as Element).closest?.('[role="option"]')?.id.slice(idPrefix.length);

  function pressTwice({ target }: MouseEvent): void {
    const id = rowIdAt(target);
    if (id !== undefined && !(target as Element).closest('[role="button"]')) props.onEnter?.(id);
  }

  /** The selection goes along where the row is in it. */
  function drag(event: DragEvent): void {
    const id = rowIdAt(event.target);
    if (id === undefined) return;
    const isSelected = list.snapshot().selected.has(id);
    const ids = isSelected ? idsToActOn({ rows, cursorAt: cursorPlace(), list }) : [id];
    event.dataTransfer.setData(THREAD_DRAG_MIME, ids.join('\n'));
    event.dataTransfer.effectAllowed = 'move';
    const subject = rows.find(({ threadId }) => threadId === ids[0])?.subject.trim() || '(no subject)';
    showDragged(event, ids.length === 1 ? subject : `${countText(ids.length)} conversations`);
  }

  const rowId = (threadId: string) => `${idPrefix}${threadId}`;
  const cursorRow = rows[cursorId === null ? Math.max(0, markedAt) : markedAt];
  const isCursorShown = shown.some(({ index }) => rows[index] === cursorRow);
  const isByKeyboard = useSyncExternalStore(list.subscribe, () => list.snapshot().isByKeyboard);
  const contentOf = (row: ThreadRowVM) => ({
    row,
    isPinned: isMarked(row, 'pinned'),
    isMuted: isMarked(row, 'muted'),
    isVip: isMarked(row, 'vip'),
    chip: accountChipFor?.(row.accountId),
    list,
    onAction: actOnRow,
  });
  return (
    <>
      <ListHead {...props} label={label} />
      {props.above}
      <div
        ref={scrollerRef}
        className={isSelecting ? 'threads selecting' : 'threads'}
        role="listbox"
        aria-label={label}
        aria-multiselectable="true"
        aria-activedescendant={cursorRow && isCursorShown ? rowId(cursorRow.threadId) : undefined}
        tabIndex={0}
        onKeyDown={handleKey}
        onKeyDownCapture={order?.press}
        onPointerDown={usePointer}
        onMouseMove={usePointer}
        onWheel={order?.point}
        onMouseLeave={order?.letGo}
        onDragStart={drag}
        onDoubleClick={pressTwice}
      >
        {rows.length === 0 && !props.children && listFilter !== 'all' && (
          <p className="thread-none" role="note">
            {listFilterEmptyMessage(listFilter)}
          </p>
        )}
        <div className="thread-extent" aria-hidden="true" style={{ height: virtualizer.getTotalSize() }} />
        {rows.length > 0 && props.below}
        {shown.map(({ index, start, key }) => {
          const row = rows[index]!;
          return (
            <ThreadRow
              key={key}
              {...contentOf(row)}
              id={rowId(row.threadId)}
              offsetPx={start}
              position={index + 1}
              count={rows.length}
              isOpen={row.threadId === activeId}
              isDraggable={!isReadOnly?.(row.accountId)}
              onPress={press}
            />
          );
        })}
      </div>
      {rows.length === 0 && props.children}
      {props.next}
      {cursorRow && isByKeyboard && isCursorShown && <CursorActions {...contentOf(cursorRow)} onKeyDown={handleKey} />}
    </>
  );
}

/**
 * Where the row is that the keys mean: the cursor's, or until that was moved, the open conversation's. Where the list has it
 * not, or not any more, nothing is marked, and the next key shows where it goes on: nobody has seen yet what took its place.
 */
function useCursorPlace(
  list: ThreadListStore,
  rows: readonly ThreadRowVM[],
  seenId: string | null,
  listKey: string,
  isSearching: boolean,
): { markedAt: number; cursorPlace(): number } {
  const shownKey = useRef(listKey);
  const shownRows = useRef(rows);
  const markedAt = useMemo(() => rows.findIndex(({ threadId }) => threadId === seenId), [rows, seenId]);
  useLayoutEffect(() => {
    const before = shownRows.current;
    shownRows.current = rows;
    if (shownKey.current !== listKey) {
      shownKey.current = listKey;
      list.notePlace(0);
      list.reset();
    } else list.notePlace(markedAt >= 0 ? markedAt : placeOfGone(before, rows, list.place()));
    const { cursorId, isByKeyboard } = list.snapshot();
    const followerId = cursorId === null ? undefined : followerOfMoved(before, rows, cursorId);
    if (followerId !== undefined) list.goOnAt(followerId);
    // Whoever opened another list with the keyboard begins at its top, and is where the first key leads from then on.
    if (cursorId === null && isByKeyboard && rows[0] && !isSearching) list.moveTo(rows[0].threadId, true);
  }, [list, rows, listKey, markedAt, isSearching]);
  return { markedAt, cursorPlace: () => (markedAt >= 0 ? markedAt : list.place()) };
}

/** A list that was just opened draws what is in view, and what lies around it only after that was painted. */
function useRowsAround(listKey: string): number {
  const [paintedKey, setPaintedKey] = useState<string>();
  useEffect(() => {
    const timer = setTimeout(() => setPaintedKey(listKey), ROWS_AROUND_AFTER_MS);
    return () => clearTimeout(timer);
  }, [listKey]);
  return paintedKey === listKey ? ROWS_AROUND : 1;
}
