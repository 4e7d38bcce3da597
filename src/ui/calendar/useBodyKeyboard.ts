/** Keeps the keyboard among days and events, whatever is read, opened or deleted there meanwhile. */
import { useLayoutEffect, useRef, type FocusEvent, type KeyboardEvent, type RefObject } from 'react';
import { leaveFocus, moveFocus } from '../focus.ts';
import { firstPlace, heirsOf, isArrowKey, itemTowards, letTabReach, nearestItem } from './calendarKeys.ts';
import { daysOfPeriod, sameEvent, shiftDayKey } from './calendarModel.ts';
import type { CalendarState, CalendarStore } from './calendarStore.ts';
import { eventKey } from './EventButtons.tsx';
import type { DisplayEvent } from './types.ts';

const DAYS_IN_WEEK = 7;

export function useBodyKeyboard(
  bodyRef: RefObject<HTMLElement | null>,
  store: CalendarStore,
  { load, selected, today }: Pick<CalendarState, 'load' | 'selected' | 'today'>,
) {
  /** Where the keyboard is at work, or is to go on once that day is read. Null while it is elsewhere. */
  const dayRef = useRef<string | null>(null);
  const selectedRef = useRef(selected);
  /** Whether that one stands there by now: its days may still be on their way. */
  const isDrawnRef = useRef(false);
  const heirsRef = useRef<HTMLElement[]>([]);
  /** The period whose events were last drawn. */
  const drawnRef = useRef('');

  useLayoutEffect(() => {
    const body = bodyRef.current!;
    const before = selectedRef.current;
    selectedRef.current = selected;
    const drawn = load.kind === 'loaded' ? JSON.stringify(load.period) : '';
    const isSamePeriod = drawn === drawnRef.current;
    drawnRef.current = drawn;
    const placeOf = (event: DisplayEvent) =>
      body.querySelector<HTMLElement>(`[data-event="${CSS.escape(eventKey(event))}"]`);

    const place = selected && placeOf(selected);
    const hasCome = place !== null && !(before && sameEvent(before, selected!) && isDrawnRef.current);
    isDrawnRef.current = place !== null;

    const { activeElement } = document;
    const isNowhere = activeElement === document.body;
    const isReady = activeElement === body || isAround(activeElement, body);
    // Whoever has just opened the calendar, or lost what was under the focus, goes on here. Who clicked beside the events reads.
    const isAwaited = isNowhere
      ? dayRef.current !== null
      : isReady && (!isSamePeriod || activeElement!.matches(':focus-visible'));
    if (before && !selected && isNowhere) {
      const heir = heirsRef.current.find(({ isConnected }) => isConnected);
      moveFocus(placeOf(before) ?? heir ?? firstPlace(body) ?? body, { preventScroll: true });
    } else if (hasCome && (isNowhere || body.contains(activeElement))) {
      // It was just saved, and the keyboard goes on with it.
      if (activeElement === body) leaveFocus(body, place);
      else if (!activeElement!.matches('[data-selected]')) moveFocus(place);
    } else if (isAwaited && load.kind !== 'opening') {
      const next = nearestItem(body, dayRef.current) ?? body.querySelector<HTMLElement>('button') ?? body;
      // What is around the days has the keyboard only for as long as nothing is in them.
      leaveFocus(activeElement, next, { preventScroll: isNowhere && isSamePeriod });
    }
    if (selected) heirsRef.current = heirsOf(body, place);
    if (!body.querySelector('[data-day][tabindex="0"]')) letTabReach(body, firstPlace(body));
  }, [bodyRef, load, selected]);

  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    const { key, currentTarget: body } = event;
    const target = event.target as HTMLElement;
    const isHeld = event.ctrlKey || event.metaKey || event.altKey || event.shiftKey;
    if (!isArrowKey(key) || isHeld || event.defaultPrevented || load.kind !== 'loaded') return;
    if (target !== body && !('day' in target.dataset)) return;
    event.preventDefault();
    const isUpright = key === 'ArrowUp' || key === 'ArrowDown';
    const next = target === body ? (isUpright ? firstPlace(body) : undefined) : itemTowards(body, target, key);
    if (next) return moveFocus(next);
    if (isUpright && load.period.mode !== 'month') return;
    const steps = key === 'ArrowLeft' || key === 'ArrowUp' ? -1 : 1;
    const days = daysOfPeriod(load.period);
    // The same day may also stand in the next period, and must not keep the focus.
    moveFocus(body, { preventScroll: true });
    dayRef.current = isUpright
      ? shiftDayKey(target.dataset['day'] ?? load.period.anchor, steps * DAYS_IN_WEEK)
      : shiftDayKey(steps === 1 ? days.at(-1)! : days[0]!, steps);
    store.step(steps);
  };

  return {
    onKeyDown,
    onFocus({ currentTarget: body, target }: FocusEvent<HTMLElement>): void {
      // Whoever comes to the days and to none of them means today.
      const day = target === body ? today : target.dataset['day'];
      if (day === undefined) return;
      dayRef.current = day;
      if (target !== body) letTabReach(body, target);
    },
    onBlur({ currentTarget: body, relatedTarget }: FocusEvent<HTMLElement>): void {
      // What is taken away is left for nothing, and its place is kept.
      if (relatedTarget && !body.contains(relatedTarget)) dayRef.current = null;
    },
  };
}

const isAround = (focused: Element | null, body: HTMLElement) =>
  focused !== null && focused !== document.body && focused !== body && focused.contains(body);
