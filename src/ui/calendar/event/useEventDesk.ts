/** Ties the event desk of a calendar to a view's life. */
import { useState, useSyncExternalStore } from 'react';
import { isUnavailable, type CalendarStore } from '../calendarStore.ts';
import { eventDeskOf } from './eventDesk.ts';

export function useEventDesk(store: CalendarStore) {
  const desk = eventDeskOf(store);
  return { desk, ...useSyncExternalStore(desk.subscribe, desk.snapshot) };
}

/** False until something was read. While another period is on its way, it stays as it was: a button that goes off loses the focus. */
export function useIsCalendarThere(store: CalendarStore): boolean {
  const state = useSyncExternalStore(store.subscribe, store.snapshot);
  const [isThere, setThere] = useState(false);
  const next = state.load.kind === 'loaded' ? !isUnavailable(state) : isThere;
  if (next !== isThere) setThere(next);
  return next;
}
