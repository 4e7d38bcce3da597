/** What the calendar's views draw: days, periods and the words for them. Nothing here reads a clock or asks anybody. */
import { clockFormat } from '../../shared/localTime.ts';
import type { DisplayEvent } from './types.ts';
import { clockAt, DAY_MS, MINUTE_MS, momentAt, timeZoneSupported } from './zoneClock.ts';

export { accountColorIndex } from '../accountsHub/accountLooks.ts';
export { timeZoneSupported };

export type CalendarGridMode = 'agenda' | 'day' | 'week' | 'month';

/** Days that the agenda tells. */
export const horizonDays = 14;

export const GRID_HOUR_START = 0;
export const GRID_HOUR_END = 24;
export const GRID_TOTAL_HOURS = GRID_HOUR_END - GRID_HOUR_START;

/* Days. A day key such as "2026-11-04" is a date, the same in every zone. */

const clockOfKey = (day: string): number => Date.parse(`${day}T00:00:00Z`);
export const dayKeyAt = (clockMs: number): string => new Date(clockMs).toISOString().slice(0, 10);

const keyOrNone = (clockMs: number): string => (Number.isFinite(clockMs) ? dayKeyAt(clockMs) : '');

/** Empty for what is no moment. */
export const localDayKey = (instant: string, zone = ''): string => keyOrNone(clockAt(Date.parse(instant), zone));
export const utcDayKey = (instant: string): string => keyOrNone(Date.parse(instant));
export const todayKey = (now: number = Date.now(), zone = ''): string => dayKeyAt(clockAt(now, zone));
export const shiftDayKey = (day: string, days: number): string => dayKeyAt(clockOfKey(day) + days * DAY_MS);

/** A Monday. */
export function weekStartKey(day: string): string {
  return shiftDayKey(day, -((new Date(clockOfKey(day)).getUTCDay() + 6) % 7));
}

const dayKeysFrom = (first: string, count: number): string[] =>
  Array.from({ length: count }, (_, days) => shiftDayKey(first, days));

export const weekDayKeys = (day: string): string[] => dayKeysFrom(weekStartKey(day), 7);

/* Periods */

/** What is looked at. An empty zone is the computer's own. */
export interface Period {
  mode: CalendarGridMode;
  /** The day that it is built around. */
  anchor: string;
  zone: string;
}

const firstOfMonth = (day: string): string => `${day.slice(0, 7)}-01`;
const firstOfNextMonth = (day: string): string => firstOfMonth(shiftDayKey(firstOfMonth(day), 31));

export function daysOfPeriod({ mode, anchor }: Pick<Period, 'mode' | 'anchor'>): string[] {
  switch (mode) {
    case 'agenda':
      return dayKeysFrom(anchor, horizonDays);
    case 'day':
      return [anchor];
    case 'week':
      return weekDayKeys(anchor);
    case 'month': {
      const first = weekStartKey(firstOfMonth(anchor));
      const end = clockOfKey(firstOfNextMonth(anchor));
      return dayKeysFrom(first, Math.ceil((end - clockOfKey(first)) / (7 * DAY_MS)) * 7);
    }
  }
}

/** What a month shows of others is none of its days. */
export const isInPeriod = (day: string, period: Pick<Period, 'mode' | 'anchor'>): boolean =>
  period.mode === 'month' ? firstOfMonth(day) === firstOfMonth(period.anchor) : daysOfPeriod(period).includes(day);

/** From the first midnight to the last, on the clock of the zone. */
export function boundsOfPeriod(period: Period): { since: string; until: string } {
  const days = daysOfPeriod(period);
  const midnight = (day: string) => new Date(momentAt(clockOfKey(day), period.zone)).toISOString();
  return { since: midnight(days[0]!), until: midnight(shiftDayKey(days.at(-1)!, 1)) };
}

/** Where "Previous" (-1) and "Next" (1) lead. */
export function steppedAnchor(mode: CalendarGridMode, anchor: string, steps: -1 | 1): string {
  if (mode === 'week') return shiftDayKey(anchor, 7 * steps);
  if (mode !== 'month') return shiftDayKey(anchor, steps);
  const first = steps === 1 ? firstOfNextMonth(anchor) : firstOfMonth(shiftDayKey(firstOfMonth(anchor), -1));
  // The 31st leads to the last day of a shorter month.
  const sameDay = shiftDayKey(first, Number(anchor.slice(8)) - 1);
  return sameDay.startsWith(first.slice(0, 7)) ? sameDay : shiftDayKey(firstOfNextMonth(first), -1);
}

/** Where most people go next, the likeliest first. A list is read quickly enough when it is asked for. */
export function periodsNear({ mode, anchor, zone }: Period): Period[] {
  const near = (other: CalendarGridMode, steps?: -1 | 1) => ({
    mode: other,
    anchor: steps ? steppedAnchor(other, anchor, steps) : anchor,
    zone,
  });
  if (mode === 'month') return [near('month', 1), near('month', -1)];
  return mode === 'week' ? [near('week', 1), near('month'), near('week', -1)] : [near('week'), near('month')];
}

/* Words. Every text is made of what a clock shows, so the formatters serve each zone, also when the computer changes its own. */

/** Made when first needed, since each takes a while. */
function formatter(options: Intl.DateTimeFormatOptions): () => Intl.DateTimeFormat {
  let format: Intl.DateTimeFormat | undefined;
  return () => (format ??= clockFormat(options));
}

const fullDay = formatter({ weekday: 'long', day: 'numeric', month: 'long', year: 'numeric' });
const plainDay = formatter({ day: 'numeric', month: 'long', year: 'numeric' });
const shortDay = formatter({ weekday: 'short', day: 'numeric', month: 'short' });
const month = formatter({ month: 'long', year: 'numeric' });
const weekday = formatter({ weekday: 'short' });
const hourAndMinute = formatter({ hour: '2-digit', minute: '2-digit' });

export function periodLabel({ mode, anchor }: Pick<Period, 'mode' | 'anchor'>): string {
  if (mode === 'day') return fullDay().format(clockOfKey(anchor));
  if (mode === 'month') return month().format(clockOfKey(anchor));
  const days = daysOfPeriod({ mode, anchor });
  const range = plainDay().formatRange(clockOfKey(days[0]!), clockOfKey(days.at(-1)!));
  return range.replaceAll('\u{2009}', ' ');
}

const dayTexts = new Map<string, string>();

/** Such as "Wednesday 4 November 2026". */
export function formatDay(day: string): string {
  let text = dayTexts.get(day);
  if (text === undefined) dayTexts.set(day, (text = fullDay().format(clockOfKey(day))));
  return text;
}
/** Such as "Wed 4 Nov". */
export const formatShortDay = (day: string): string => shortDay().format(clockOfKey(day));

export function formatDayHeading(day: string, today: string = todayKey()): string {
  if (day === today) return 'Today';
  return day === shiftDayKey(today, 1) ? 'Tomorrow' : formatShortDay(day);
}

/** Such as "Wed" and "4". */
export const formatGridDayHead = (day: string): { weekday: string; day: string } => ({
  weekday: weekday().format(clockOfKey(day)),
  day: String(Number(day.slice(8))),
});

const msOfDay = (clockMs: number): number => ((clockMs % DAY_MS) + DAY_MS) % DAY_MS;

const clockTexts = new Map<number, string>();

/** Such as "13:00", from what a clock shows. */
export function formatClock(clockMs: number): string {
  const minute = Math.floor(msOfDay(clockMs) / MINUTE_MS);
  let text = clockTexts.get(minute);
  if (text === undefined) clockTexts.set(minute, (text = hourAndMinute().format(minute * MINUTE_MS)));
  return text;
}

export const formatHourLabel = (hour: number): string => formatClock(hour * 60 * MINUTE_MS);

/** How much of its day is over when the clock shows that. */
export const fractionOfDay = (clockMs: number): number => msOfDay(clockMs) / DAY_MS;

/* Events */

export const titleOf = ({ title }: Pick<DisplayEvent, 'title'>): string => title || '(No title)';

export const sameEvent = (
  a: Pick<DisplayEvent, 'account' | 'eventId'>,
  b: Pick<DisplayEvent, 'account' | 'eventId'>,
): boolean => a.eventId === b.eventId && a.account === b.account;

/** What the clock shows when an event begins, and at the first moment after it. */
export interface ClockSpan {
  fromMs: number;
  untilMs: number;
}

type Times = Pick<DisplayEvent, 'startTime' | 'endTime' | 'isAllDay'>;

/** What the clock of the zone shows at an instant. Thousands of events share few: each is read once. */
export function clockReader(zone: string): (instant: string) => number {
  const known = new Map<string, number>();
  return (instant) => {
    let clockMs = known.get(instant);
    if (clockMs === undefined) known.set(instant, (clockMs = clockAt(Date.parse(instant), zone)));
    return clockMs;
  };
}

/** Whole days are dates: they are taken as they are written, in every zone. Null where the beginning is no moment. */
export function clockSpanOf(
  { startTime, endTime, isAllDay }: Times,
  zone = '',
  readClock = (instant: string) => clockAt(Date.parse(instant), zone),
): ClockSpan | null {
  if (isAllDay) {
    const fromMs = clockOfKey(startTime.slice(0, 10));
    const untilMs = clockOfKey(endTime.slice(0, 10));
    return Number.isNaN(fromMs) ? null : { fromMs, untilMs: untilMs > fromMs ? untilMs : fromMs + DAY_MS };
  }
  const fromMs = readClock(startTime);
  if (Number.isNaN(fromMs)) return null;
  const endMs = readClock(endTime);
  // In the night when clocks go back, an event can seem to end before it begins.
  return { fromMs, untilMs: endMs > fromMs ? endMs : fromMs };
}

const dayAndClock = (clockMs: number) => `${formatShortDay(dayKeyAt(clockMs))} ${formatClock(clockMs)}`;

/** Such as "10:00–11:30" or "All day", with its days where it lasts a day or longer; empty for a zone that the system does not know. */
export function formatEventTime(event: Times, zone = ''): string {
  if (event.isAllDay) return 'All day';
  const span = timeZoneSupported(zone) ? clockSpanOf(event, zone) : null;
  return span ? formatSpan(span) : '';
}

/** As that of an event which is no whole day. */
export function formatSpan({ fromMs, untilMs }: ClockSpan): string {
  if (untilMs - fromMs >= DAY_MS) return `${dayAndClock(fromMs)} – ${dayAndClock(untilMs)}`;
  return untilMs > fromMs ? `${formatClock(fromMs)}–${formatClock(untilMs)}` : formatClock(fromMs);
}
