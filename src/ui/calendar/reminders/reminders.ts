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
const MOST_TOLD = 200;
const TOLD_KEY = 'tavren.calendar.reminded';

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

export interface ReminderPorts {
  listLocalEvents?: LocalCall;
  platformCalendar?: CloudCall;
  listAccounts?(): Promise<CalendarAccountsAnswer>;
  addressOf?: AddressOf;
  /** Nobody is reminded of what the cloud told somebody else. */
  onSignInChange?(hear: (isSignedIn: boolean, isSameUser: boolean) => void): () => void;
  lead: ReminderLead;
  storage: ListStorage | undefined;
  remind(event: DisplayEvent): void;
  now?(): number;
}

const periodBetween = (sinceMs: number, untilMs: number): PeriodBounds => ({
  since: new Date(sinceMs).toISOString(),
  until: new Date(untilMs).toISOString(),
});

const nameOf = ({ account, eventId, startTime }: DisplayEvent): string => [account, eventId, startTime].join('\n');

/** Returns what ends it. */
export function startReminders({ lead, storage, remind, now = Date.now, ...ports }: ReminderPorts): () => void {
  let told = readList(TOLD_KEY, storage);
  let lastLookMs = 0;
  let lastReadMs = 0;
  let lastCloudReadMs = 0;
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

  async function look(): Promise<void> {
    const nowMs = now();
    const minutes = lead.snapshot();
    if (minutes === 0 || isReading || nowMs - lastReadMs < READ_EVERY_MS) return;
    isReading = true;
    lastReadMs = nowMs;
    void lookAtCloud(nowMs);
    const since = Math.max(lastLookMs, nowMs - LONG_AGO_MS);
    const until = nowMs + minutes * MINUTE_MS;
    const local = await readLocal(ports.listLocalEvents, periodBetween(since, until + 1), READ_LIMIT, () => !isOver);
    const records = local?.records ?? [];
    // Which of the answers in an event is the user's own, only its calendar tells.
    const listed = records.length > 0 ? await ports.listAccounts?.().catch(() => undefined) : undefined;
    const accounts = listed?.ok ? listed.accounts : [];
    isReading = false;
    if (isOver) return;
    // What was due while nobody answered is told later.
    if (local) lastLookMs = nowMs;
    const events = [
      ...records.map((record) => {
        const account = accounts.find(({ accountId }) => accountId === record.account_id);
        return wireToDisplayEvent(record, account, ports.addressOf);
      }),
      ...onlyInCloud(ofCloud, records, ports.addressOf),
    ];
    const due = planReminders(events, since, (until - since) / MINUTE_MS);
    // Whole days begin when nobody wants to hear of them.
    const untold = due.filter((event) => !event.isAllDay && !event.isDeclined && !told.includes(nameOf(event)));
    if (untold.length === 0) return;
    told = [...told, ...untold.map(nameOf)].slice(-MOST_TOLD);
    writeList(TOLD_KEY, told, storage);
    untold.forEach(remind);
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
