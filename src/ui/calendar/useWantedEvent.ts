/** Shows the event that was asked for, on its day, or begins a new one. */
import { useEffect } from 'react';
import type { CalendarWriteAccount } from '../../../bridge/calendar.ts';
import { getBridge } from '../bridge/bridge.ts';
import { typedAhead } from '../composer/typedAhead.ts';
import { toasts } from '../toast/toasts.ts';
import { ADD_CALENDAR } from './addCalendar.ts';
import { wireToDisplayEvent } from './calendarData.ts';
import { localDayKey, sameEvent, titleOf, utcDayKey } from './calendarModel.ts';
import { readCloud } from './calendarReads.ts';
import { listedAccounts, type CalendarStore } from './calendarStore.ts';
import { eventDeskOf } from './event/eventDesk.ts';
import { findPresent } from './findEvent.ts';
import type { DisplayEvent } from './types.ts';
import { wantedEvent, type NewEventWish } from './wantedEvent.ts';
import { DAY_MS } from './zoneClock.ts';

/** So long a new event waits to learn which calendars there are. Then it opens without them. */
const PATIENCE_MS = 500;

export function useWantedEvent(store: CalendarStore): void {
  useEffect(() => followWishes(store), [store]);
}

/** Null where it is gone, and undefined where nobody can tell. */
type Present = Promise<DisplayEvent | null | undefined>;

async function presentHere(event: DisplayEvent, store: CalendarStore): Present {
  const record = await findPresent(getBridge().calendar.listLocalEvents, event);
  const isIts = ({ accountId }: CalendarWriteAccount) => accountId === event.localAccountId;
  return record && wireToDisplayEvent(record, listedAccounts(store.snapshot()).find(isIts));
}

async function presentInCloud(event: DisplayEvent): Present {
  const day = (days: number) => new Date(Date.parse(event.startTime) + days * DAY_MS).toISOString();
  const answer = await readCloud(getBridge().live.platformCalendar, { since: day(-1), until: day(1) });
  if (!answer.ok) return undefined;
  return answer.events.find((other) => sameEvent(other, event)) ?? (answer.isWhole ? null : undefined);
}

function followWishes(store: CalendarStore): () => void {
  const desk = eventDeskOf(store);
  let patience: ReturnType<typeof setTimeout> | undefined;
  let hasLeft = false;
  let shown: DisplayEvent | null = null;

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

  function openDayOf({ startTime, isAllDay }: DisplayEvent): void {
    store.openAgenda(isAllDay ? utcDayKey(startTime) : localDayKey(startTime, store.snapshot().zone));
  }

  /** What told of it may be old: by now it may have been moved, or be gone. */
  async function show(event: DisplayEvent): Promise<void> {
    wantedEvent.set(null);
    desk.setAside();
    openDayOf(event);
    const { anchor } = store.snapshot();
    const isOfCloud = event.source === 'platform';
    // The cloud takes its time.
    if (isOfCloud) store.select(event);
    const present = await (isOfCloud ? presentInCloud(event) : presentHere(event, store));
    const { selected, anchor: lookedAt } = store.snapshot();
    const isStillThere = lookedAt === anchor && (isOfCloud ? selected && sameEvent(selected, event) : !selected);
    if (hasLeft || !isStillThere) return;
    showPresent(event, present);
    if (!isOfCloud) shown = store.snapshot().selected;
  }

  function showPresent(event: DisplayEvent, present: Awaited<Present>): void {
    if (present === null) {
      store.select(null);
      toasts.info(`“${titleOf(event)}” was deleted or moved.`);
      return;
    }
    if (present && present.startTime !== event.startTime) openDayOf(present);
    store.select(present ?? event);
  }

  /** Its server is asked as the calendar opens, and may know better a moment later. */
  async function followShown(): Promise<void> {
    const { load, selected, events, mode, anchor } = store.snapshot();
    if (!shown || !selected || !sameEvent(shown, selected)) return void (shown = null);
    const isRead = load.kind === 'loaded' && load.isDone && load.period.mode === mode && load.period.anchor === anchor;
    if (!isRead || events.some((event) => sameEvent(event, selected))) return;
    shown = null;
    const present = await presentHere(selected, store);
    if (!hasLeft && store.snapshot().selected === selected) showPresent(selected, present);
  }

  function look(): void {
    if (shown) void followShown();
    const wanted = wantedEvent.snapshot();
    const isWaiting = wanted && 'focus' in wanted && store.snapshot().accounts.kind === 'loading';
    if (isWaiting) return void (patience ??= setTimeout(begin, PATIENCE_MS, wanted));
    clearTimeout(patience);
    patience = undefined;
    if (wanted) return 'focus' in wanted ? begin(wanted) : void show(wanted);
  }

  const endings = [wantedEvent.subscribe(look), store.subscribe(look)];
  look();
  return () => {
    hasLeft = true;
    for (const end of endings) end();
    clearTimeout(patience);
    // Whoever has left before it could begin does not want it any more.
    wantedEvent.set(null);
  };
}
