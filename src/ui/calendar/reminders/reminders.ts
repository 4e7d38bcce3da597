/** Reminds of events before they begin, also while the calendar is closed. It reads; it never changes anything. */
import type { CalendarAccountsAnswer } from '../../../../bridge/calendar.ts';
import { readList, writeList, type ListStorage } from '../../storedList.ts';
import { type AddressOf, onlyInCloud, wireToDisplayEvent } from '../calendarData.ts';
import {
  READ_LIMIT,
  readCloud,
  readLocal,
  type CloudCall,
  type LocalCall,
  type PeriodBounds,
} from '../calendarReads.ts';
import type { DisplayEvent } from '../types.ts';
import { MINUTE_MS } from '../zoneClock.ts';
import type { ReminderLead } from './reminderLead.ts';

/**
 * Timers stand still while a computer sleeps, so the clock is looked at more often than events are read. The first look waits
 * as long: at the start others have more to do.
 */
const LOOK_EVERY_MS = 10_000;
const READ_EVERY_MS = MINUTE_MS;
/** It is asked through the network, and so for a day ahead: an outage or a session that ends takes no reminder along. */
const READ_CLOUD_EVERY_MS = 10 * MINUTE_MS;
const CLOUD_AHEAD_MS = 24 * 60 * MINUTE_MS;
/** Whoever opens the computer a little late still wants to know. */
const LONG_AGO_MS = 10 * MINUTE_MS;
const MOST_TOLD = 1000;
/** A calendar of others may hold any number that begin at once. More notices than these would cover the mail. */
const MOST_SHOWN = 5;
const TOLD_KEY = 'tavren.calendar.reminded';
/** Those that the user has dismissed or followed. The others of that list come again after a restart, until their event begins. */
const DONE_KEY = 'tavren.calendar.reminders-done';

export function planReminders<Row extends Pick<DisplayEvent, 'startTime'>>(
  rows: readonly Row[],
  now: number,
  leadMinutes: number,
): Row[] {
  if (leadMinutes <= 0) return [];
  return rows.filter(({ startTime }) => {
    const start = Date.parse(startTime);
    return start >= now && start <= now + leadMinutes * MINUTE_MS;
  });
}

/** One that is shown. */
export interface Reminder<About = DisplayEvent> {
  /** It says what is true by now. */
  update(about: About): void;
  withdraw(): void;
}

export interface ReminderPorts {
  listLocalEvents?: LocalCall;
  platformCalendar?: CloudCall;
  listAccounts?(): Promise<CalendarAccountsAnswer>;
  askServers?(): Promise<void>;
  addressOf?: AddressOf;
  /** Nobody is reminded of what the cloud told somebody else. */
  onSignInChange?(hear: (isSignedIn: boolean, isSameUser: boolean) => void): () => void;
  lead: ReminderLead;
  storage: ListStorage | undefined;
  /** `onDone` is called once the user has dealt with it, or it has left after its event began. */
  remind(event: DisplayEvent, onDone: () => void): Reminder;
  /** Of all for which there is no room. */
  remindOfRest(events: readonly DisplayEvent[], onDone: () => void): Reminder<readonly DisplayEvent[]>;
  /** Nothing goes from under the pointer. */
  isPointedAt?(): boolean;
  now?(): number;
}

const periodBetween = (sinceMs: number, untilMs: number): PeriodBounds => ({
  since: new Date(sinceMs).toISOString(),
  until: new Date(untilMs).toISOString(),
});

/** The same meeting may lie in several calendars. */
const nameOf = ({ eventId, startTime }: DisplayEvent): string => `${eventId}\n${startTime}`;

/** Returns what ends it. */
export function startReminders({
  lead,
  storage,
  remind,
  remindOfRest,
  now = Date.now,
  ...ports
}: ReminderPorts): () => void {
  let told = readList(TOLD_KEY, storage);
  let done = readList(DONE_KEY, storage);
  const shown = new Map<string, Reminder>();
  let rest: { reminder: Reminder<readonly DisplayEvent[]>; events: readonly DisplayEvent[] } | undefined;
  let lastLookMs = 0;
  let lastReadMs = 0;
  let lastCloudReadMs = 0;
  let lastAskedMs = 0;
  let ofCloud: readonly DisplayEvent[] = [];
  let isReading = false;
  let isOver = false;

  /** What it says counts from the next look on: nobody waits for the cloud. */
  async function lookAtCloud(nowMs: number): Promise<void> {
    if (nowMs - lastCloudReadMs < READ_CLOUD_EVERY_MS) return;
    lastCloudReadMs = nowMs;
    const answer = await readCloud(ports.platformCalendar, periodBetween(nowMs, nowMs + CLOUD_AHEAD_MS));
    const isCurrent = lastCloudReadMs === nowMs;
    if (answer.ok && isCurrent) ofCloud = answer.events;
  }

  function finish(names: string[]): void {
    done = [...done, ...names].slice(-MOST_TOLD);
    writeList(DONE_KEY, done, storage);
  }

  function tell(event: DisplayEvent): void {
    const name = nameOf(event);
    const onDone = () => {
      shown.delete(name);
      finish([name]);
    };
    shown.set(name, remind(event, onDone));
    told = [...told.filter((other) => other !== name), name].slice(-MOST_TOLD);
    writeList(TOLD_KEY, told, storage);
  }

  /** They come one by one as others are dealt with. */
  function tellOfRest(events: readonly DisplayEvent[]): void {
    if (events.length === 0) {
      if (ports.isPointedAt?.()) return;
      rest?.reminder.withdraw();
      rest = undefined;
    } else if (rest) {
      rest.events = events;
      rest.reminder.update(events);
    } else {
      const onDone = () => {
        finish(rest!.events.map(nameOf));
        rest = undefined;
      };
      rest = { events, reminder: remindOfRest(events, onDone) };
    }
  }

  /** What was deleted or moved is announced no longer. */
  function follow(events: readonly DisplayEvent[]): void {
    if (ports.isPointedAt?.()) return;
    for (const [name, reminder] of shown) {
      const event = events.find((one) => nameOf(one) === name);
      if (event) reminder.update(event);
      else {
        shown.delete(name);
        reminder.withdraw();
      }
    }
  }

  async function look(): Promise<void> {
    const nowMs = now();
    // Times of a clock that was ahead, and has been put right.
    if (nowMs < lastReadMs) lastLookMs = lastReadMs = lastCloudReadMs = lastAskedMs = 0;
    const minutes = lead.snapshot();
    const isDue = shown.size > 0 || (minutes > 0 && nowMs - lastReadMs >= READ_EVERY_MS);
    if (!isDue || isReading) return;
    isReading = true;
    lastReadMs = nowMs;
    void lookAtCloud(nowMs);
    const since = Math.max(lastLookMs, nowMs - LONG_AGO_MS);
    const until = nowMs + minutes * MINUTE_MS;
    const shownMs = [...shown.keys()].map((name) => Date.parse(name.slice(name.indexOf('\n') + 1)));
    const period = periodBetween(Math.min(since, ...shownMs), Math.max(until, ...shownMs) + 1);
    const local = await readLocal(ports.listLocalEvents, period, READ_LIMIT, () => !isOver);
    const records = local?.records ?? [];
    // Which of the answers in an event is the user's own, only its calendar tells.
    const listed = records.length > 0 ? await ports.listAccounts?.().catch(() => undefined) : undefined;
    const accounts = listed?.ok ? listed.accounts : [];
    isReading = false;
    if (isOver) return;
    // What was due while nobody answered is told later.
    if (local) lastLookMs = nowMs;
    const all = [
      ...records.map((record) => {
        const account = accounts.find(({ accountId }) => accountId === record.account_id);
        return wireToDisplayEvent(record, account, ports.addressOf);
      }),
      ...onlyInCloud(ofCloud, records, ports.addressOf),
    ];
    // Whole days begin when nobody wants to hear of them.
    const events = all.filter((event) => !event.isAllDay && !event.isDeclined);
    if (local?.isWhole) follow(events);
    const due = (minutes > 0 ? planReminders(events, since, (until - since) / MINUTE_MS) : []).filter((event) => {
      const name = nameOf(event);
      const isOld = told.includes(name) && Date.parse(event.startTime) <= nowMs;
      return !isOld && !done.includes(name) && !shown.has(name);
    });
    const room = Math.max(0, MOST_SHOWN - shown.size);
    due.slice(0, room).forEach(tell);
    if (local?.isWhole || due.length > room) tellOfRest(due.slice(room));
    // Meetings are put off in their last minutes, too.
    if (shown.size === 0 || nowMs - lastAskedMs < READ_EVERY_MS) return;
    lastAskedMs = nowMs;
    ports.askServers?.().catch(() => {});
  }

  const timer = setInterval(() => void look(), LOOK_EVERY_MS);
  const endings = [
    lead.subscribe(() => {
      lastReadMs = 0;
      void look();
    }),
    ports.onSignInChange?.((_isSignedIn, isSameUser) => {
      lastCloudReadMs = 0;
      if (!isSameUser) ofCloud = [];
    }),
  ];
  return () => {
    isOver = true;
    clearInterval(timer);
    endings.forEach((end) => end?.());
  };
}
