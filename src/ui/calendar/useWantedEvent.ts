/** Shows the event that was asked for, on its day. */
import { useEffect, useSyncExternalStore } from 'react';
import { localDayKey, utcDayKey } from './calendarModel.ts';
import type { CalendarStore } from './calendarStore.ts';
import { wantedEvent } from './wantedEvent.ts';

export function useWantedEvent(store: CalendarStore): void {
  const wanted = useSyncExternalStore(wantedEvent.subscribe, wantedEvent.snapshot);
  useEffect(() => {
    if (!wanted) return;
    wantedEvent.set(null);
    const { startTime, isAllDay } = wanted;
    store.openAgenda(isAllDay ? utcDayKey(startTime) : localDayKey(startTime, store.snapshot().zone));
    store.select(wanted);
  }, [store, wanted]);
}
