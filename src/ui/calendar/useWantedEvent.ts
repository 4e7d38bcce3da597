/** Shows the event that was asked for, on its day, or begins a new one. */
import { useEffect } from 'react';
import { typedAhead } from '../composer/typedAhead.ts';
import { toasts } from '../toast/toasts.ts';
import { localDayKey, utcDayKey } from './calendarModel.ts';
import { ADD_CALENDAR } from './addCalendar.ts';
import { listedAccounts, type CalendarStore } from './calendarStore.ts';
import { eventDeskOf } from './event/eventDesk.ts';
import type { DisplayEvent } from './types.ts';
import { wantedEvent, type NewEventWish } from './wantedEvent.ts';

/** So long a new event waits to learn which calendars there are. Then it opens without them. */
const PATIENCE_MS = 500;

export function useWantedEvent(store: CalendarStore): void {
  useEffect(() => followWishes(store), [store]);
}

function followWishes(store: CalendarStore): () => void {
  const desk = eventDeskOf(store);
  let patience: ReturnType<typeof setTimeout> | undefined;

  function begin({ focus, day }: NewEventWish): void {
    wantedEvent.set(null);
    focus.fulfil(() => {
      if (desk.openNew(day)) return;
      typedAhead.refuse();
      // The button for it is off; whoever pressed its key has to hear why.
      if (listedAccounts(store.snapshot()).length > 0) toasts.info('New events need a calendar with writes on.');
      else toasts.info('New events need a calendar.', { action: ADD_CALENDAR });
    });
  }

  function show(event: DisplayEvent): void {
    const { startTime, isAllDay } = event;
    wantedEvent.set(null);
    desk.setAside();
    store.openAgenda(isAllDay ? utcDayKey(startTime) : localDayKey(startTime, store.snapshot().zone));
    store.select(event);
  }

  function look(): void {
    const wanted = wantedEvent.snapshot();
    const isWaiting = wanted && 'focus' in wanted && store.snapshot().accounts.kind === 'loading';
    if (isWaiting) return void (patience ??= setTimeout(begin, PATIENCE_MS, wanted));
    clearTimeout(patience);
    patience = undefined;
    if (wanted) return 'focus' in wanted ? begin(wanted) : show(wanted);
  }

  const endings = [wantedEvent.subscribe(look), store.subscribe(look)];
  look();
  return () => {
    for (const end of endings) end();
    clearTimeout(patience);
    // Whoever has left before it could begin does not want it any more.
    wantedEvent.set(null);
  };
}
