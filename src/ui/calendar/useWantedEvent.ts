/** Shows the event that was asked for, on its day, or begins a new one. */
import { useEffect, useSyncExternalStore } from 'react';
import { typedAhead } from '../composer/typedAhead.ts';
import { localDayKey, utcDayKey } from './calendarModel.ts';
import type { CalendarState, CalendarStore } from './calendarStore.ts';
import { eventDeskOf } from './event/eventDesk.ts';
import { wantedEvent } from './wantedEvent.ts';

export function useWantedEvent(store: CalendarStore, { accounts }: Pick<CalendarState, 'accounts'>): void {
  const wanted = useSyncExternalStore(wantedEvent.subscribe, wantedEvent.snapshot);
  const isReady = wanted !== 'new' || accounts.kind !== 'loading';
  useEffect(() => {
    if (!wanted || !isReady) return;
    wantedEvent.set(null);
    if (wanted === 'new') {
      if (!eventDeskOf(store).openNew()) typedAhead.refuse();
      return;
    }
    const { startTime, isAllDay } = wanted;
    store.openAgenda(isAllDay ? utcDayKey(startTime) : localDayKey(startTime, store.snapshot().zone));
    store.select(wanted);
  }, [store, wanted, isReady]);
  // Whoever has left before it could begin does not want it any more.
  useEffect(() => () => wantedEvent.set(null), []);
}
