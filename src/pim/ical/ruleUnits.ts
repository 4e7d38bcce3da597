/** Numbers the years, months, weeks, days, hours, minutes or seconds that a rule counts in. */
import { type ClockMs, DAY_MS, WEEK_MS } from './clock.ts';
import type { Rule } from './rule.ts';

export const SECOND_MS = 1000;
export const MINUTE_MS = 60_000;
export const HOUR_MS = 3_600_000;

export interface Units {
  at(time: ClockMs): number;
  startOf(unit: number): ClockMs;
}

const equalUnits = (length: number, offset = 0): Units => ({
  at: (time) => Math.floor((time - offset) / length),
  startOf: (unit) => unit * length + offset,
});

const monthUnits = (months: number): Units => ({
  at: (time) => Math.floor(monthOf(new Date(time)) / months),
  startOf: (unit) => startOfMonth(unit * months),
});

export const monthOf = (date: Date) => (date.getUTCFullYear() - 1970) * 12 + date.getUTCMonth();
export const startOfMonth = (month: number) => Date.UTC(1970, month);

/** The first day of 1970 was a Thursday, which the library numbers 5. */
export const weeksOf = (rule: Rule) => equalUnits(WEEK_MS, (rule.wkst - 5) * DAY_MS);

export function unitsOf(rule: Rule): Units {
  switch (rule.freq) {
    case 'YEARLY':
      return monthUnits(12);
    case 'MONTHLY':
      return monthUnits(1);
    case 'WEEKLY':
      return weeksOf(rule);
    default:
      return equalUnits(unitMsOf(rule));
  }
}

const SHORT_UNITS: Partial<Record<string, number>> = { HOURLY: HOUR_MS, MINUTELY: MINUTE_MS, SECONDLY: SECOND_MS };
/** A day for all that lasts longer. */
export const unitMsOf = ({ freq }: Rule) => SHORT_UNITS[freq] ?? DAY_MS;
