/** Shows the event that was asked for, on its day, or begins a new one. */
import { useEffect, useSyncExternalStore } from 'react';
import { typedAhead } from '../composer/typedAhead.ts';
import { toasts } from '../toast/toasts.ts';
import { localDayKey, utcDayKey } from './calendarModel.ts';
import { ADD_CALENDAR } from './addCalendar.ts';
import { listedAccounts, type CalendarState, type CalendarStore } from './calendarStore.ts';
import { eventDeskOf } from './event/eventDesk.ts';
import { wantedEvent } from './wantedEvent.ts';

/** The button for it is off; whoever pressed its key has to hear why. */
function tellWhyNot(state: CalendarState): void {
  if (state.accounts.kind !== 'listed') return;
  if (listedAccounts(state).length > 0) toasts.info('New events need a calendar with writes on.');
  else toasts.info('New events need a calendar.', { action: ADD_CALENDAR });
}

export function useWantedEvent(store: CalendarStore, { accounts }: Pick<CalendarState, 'accounts'>): void {
  const wanted = useSyncExternalStore(wantedEvent.subscribe, wantedEvent.snapshot);
  const isReady = wanted !== 'new' || accounts.kind !== 'loading';
  useEffect(() => {
    if (!wanted || !isReady) return;
    wantedEvent.set(null);
    if (wanted === 'new') {
      if (eventDeskOf(store).openNew()) return;
      typedAhead.refuse();
      return tellWhyNot(store.snapshot());
    }
    const { startTime, isAllDay } = wanted;
    store.openAgenda(isAllDay ? utcDayKey(startTime) : localDayKey(startTime, store.snapshot().zone));
    store.select(wanted);
  }, [store, wanted, isReady]);
  // Whoever has left before it could begin does not want it any more.
  useEffect(() => () => wantedEvent.set(null), []);
}
