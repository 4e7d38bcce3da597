/** Reminds of events before they begin, also while the calendar is closed. It reads; it never changes anything. */
import type { CalendarPeriod, LocalEventsAnswer, PlatformCalendarAnswer } from '../../../../bridge/calendar.ts';
import { readList, writeList, type ListStorage } from '../../storedList.ts';
import { platformToDisplayEvent, wireToDisplayEvent } from '../calendarData.ts';
import { clockSpanOf } from '../calendarModel.ts';
import type { DisplayEvent } from '../types.ts';
import { MINUTE_MS, momentAt } from '../zoneClock.ts';
import type { ReminderLead } from './reminderLead.ts';

/**
 * Timers stand still while a computer sleeps, so the clock is looked at more often than events are read. The first look waits
 * as long: at the start others have more to do.
 */
const LOOK_EVERY_MS = 10_000;
const READ_EVERY_MS = MINUTE_MS;
/** Its events change through the network, and are asked for a while ahead. */
const READ_CLOUD_EVERY_MS = 10 * MINUTE_MS;
/** Whoever opens the computer a little late still wants to know. */
const LONG_AGO_MS = 10 * MINUTE_MS;
const MOST_AT_ONCE = 200;
const TOLD_KEY = 'tavren.calendar.reminded';

type Times = Pick<DisplayEvent, 'startTime' | 'endTime' | 'isAllDay'>;

/** Whole days begin at midnight of this computer. NaN where the beginning is no moment. */
export function startMsOf(event: Times): number {
  if (!event.isAllDay) return Date.parse(event.startTime);
  const span = clockSpanOf(event);
  return span ? momentAt(span.fromMs, '') : NaN;
}

export function planReminders<Row extends Times>(rows: readonly Row[], now: number, leadMinutes: number): Row[] {
  if (leadMinutes <= 0) return [];
  return rows.filter((row) => {
    const start = startMsOf(row);
    return start >= now && start <= now + leadMinutes * MINUTE_MS;
  });
}

export interface ReminderPorts {
  listLocalEvents?(period: CalendarPeriod): Promise<LocalEventsAnswer>;
  platformCalendar?(period: CalendarPeriod): Promise<PlatformCalendarAnswer>;
  lead: ReminderLead;
  storage: ListStorage | undefined;
  remind(event: DisplayEvent): void;
  now?(): number;
}

const nameOf = ({ account, eventId, startTime }: DisplayEvent): string => [account, eventId, startTime].join('\n');

/** Returns what ends it. */
export function startReminders({ lead, storage, remind, now = Date.now, ...ports }: ReminderPorts): () => void {
  let told = readList(TOLD_KEY, storage);
  let lastLookMs = 0;
  let lastReadMs = 0;
  let cloud: { readMs: number; events: readonly DisplayEvent[] } = { readMs: 0, events: [] };
  let isReading = false;
  let isOver = false;

  /** Null without an answer: whatever was due then is told later. */
  async function readLocal(period: CalendarPeriod): Promise<DisplayEvent[] | null> {
    const answer = await ports.listLocalEvents?.(period).catch(() => undefined);
    return answer?.ok ? answer.events.map((record) => wireToDisplayEvent(record)) : null;
  }
  async function readCloud(period: CalendarPeriod): Promise<readonly DisplayEvent[]> {
    const nowMs = now();
    if (nowMs - cloud.readMs < READ_CLOUD_EVERY_MS) return cloud.events;
    const answer = await ports.platformCalendar?.(period).catch(() => undefined);
    cloud = { readMs: nowMs, events: answer?.ok ? answer.events.map(platformToDisplayEvent) : cloud.events };
    return cloud.events;
  }

  async function look(): Promise<void> {
    const nowMs = now();
    const minutes = lead.snapshot();
    if (minutes === 0 || isReading || nowMs - lastReadMs < READ_EVERY_MS) return;
    isReading = true;
    lastReadMs = nowMs;
    const since = Math.max(lastLookMs, nowMs - LONG_AGO_MS);
    const until = nowMs + minutes * MINUTE_MS;
    const [local, online] = await Promise.all([
      readLocal({ since, until: until + 1, limit: MOST_AT_ONCE }),
      readCloud({ since, until: until + READ_CLOUD_EVERY_MS, limit: MOST_AT_ONCE }),
    ]);
    isReading = false;
    if (isOver) return;
    if (local) lastLookMs = nowMs;
    const due = planReminders([...(local ?? []), ...online], since, (until - since) / MINUTE_MS);
    const untold = due.filter((event) => !told.includes(nameOf(event)));
    if (untold.length === 0) return;
    told = [...told, ...untold.map(nameOf)].slice(-MOST_AT_ONCE);
    writeList(TOLD_KEY, told, storage);
    untold.forEach(remind);
  }

  const timer = setInterval(() => void look(), LOOK_EVERY_MS);
  const leave = lead.subscribe(() => {
    lastReadMs = 0;
    void look();
  });
  return () => {
    isOver = true;
    clearInterval(timer);
    leave();
  };
}
