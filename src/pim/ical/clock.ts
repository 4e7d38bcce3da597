/** Times as calendar files write them: what a clock shows, and where it hangs. */
import { type CalendarPart, type CalendarProperty, linesNamed, readLine } from './calendarText.ts';

export const DAY_MS = 86_400_000;
export const WEEK_MS = 7 * DAY_MS;

/**
 * What a clock shows, counted as if it hung in Greenwich: 9:00 in Berlin and 9:00 in New York are the same number. Only a zone
 * makes a moment of it.
 */
export type ClockMs = number;

export interface CalendarTime {
  clockMs: ClockMs;
  /** A whole day: midnight. */
  isDate: boolean;
  /** The zone's name in its file; null where the time follows the clock of whoever reads it. */
  tzid: string | null;
}

const TIME = /^(\d{4}-\d\d-\d\d)(?:T(\d\d:\d\d:\d\d)(Z?))?/;

/** `value` is in the library's form, such as "2027-01-05T09:00:00Z". Undefined for what no clock shows. */
export function timeOf(value: unknown, { tzid }: CalendarProperty['params'] = {}): CalendarTime | undefined {
  const [, date, time, isUtc] = TIME.exec(String(value)) ?? [];
  const clockMs = date ? Date.parse(`${date}T${time ?? '00:00:00'}Z`) : NaN;
  if (Number.isNaN(clockMs)) return undefined;
  return { clockMs, isDate: !time, tzid: isUtc ? 'UTC' : (time && tzid && String(tzid)) || null };
}

export const timeNamed = (part: CalendarPart, name: string): CalendarTime | undefined => timesNamed(part, name)[0];

/** Of all lines of this name. Of periods it is the beginning. */
export const timesNamed = (part: CalendarPart, name: string): CalendarTime[] =>
  linesNamed(part, name).flatMap((line) => {
    const property = readLine(line);
    return property?.values.flatMap((value) => timeOf(value, property.params) ?? []) ?? [];
  });
