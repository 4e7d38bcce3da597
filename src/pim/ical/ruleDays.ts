/** Tells which days a rule means, such as the last Friday of a month. */
import { type ClockMs, DAY_MS, WEEK_MS } from './clock.ts';
import type { Rule } from './rule.ts';
import { monthOf, startOfMonth, weeksOf } from './ruleUnits.ts';

/** Gives the day itself if it fits, else one from which on it is worth looking. */
export function dayCheck(rule: Rule, start: ClockMs): (day: ClockMs) => ClockMs {
  const { months, monthDays, yearDays, weeks, weekdays } = namedDays(rule, new Date(start));
  const units = weeksOf(rule);
  const weekOfJanuary4 = (year: number) => units.startOf(units.at(startOfMonth((year - 1970) * 12) + 3 * DAY_MS));
  const countsWeekdays = rule.freq === 'MONTHLY' || rule.freq === 'YEARLY';
  /** Without months, "the second Monday" is that of the year. */
  const isOfYear = rule.freq === 'YEARLY' && !rule.parts.BYMONTH;

  if (!months && !monthDays && !yearDays && !weeks && !weekdays) return (day) => day;
  return (day) => {
    const date = new Date(day);
    const month = monthOf(date);
    if (months && !months.includes(date.getUTCMonth() + 1)) return startOfMonth(month + 1);
    const later = day + DAY_MS;
    if (monthDays && !isOneOf(monthDays, day, startOfMonth(month), startOfMonth(month + 1), DAY_MS)) return later;
    const yearStart = month - date.getUTCMonth();
    if (yearDays && !isOneOf(yearDays, day, startOfMonth(yearStart), startOfMonth(yearStart + 12), DAY_MS))
      return later;
    if (weeks) {
      // A week belongs to the year in which its fourth day lies.
      const year = new Date(units.startOf(units.at(day)) + 3 * DAY_MS).getUTCFullYear();
      if (!isOneOf(weeks, day, weekOfJanuary4(year), weekOfJanuary4(year + 1), WEEK_MS)) return later;
    }
    if (!weekdays) return day;
    const [from, until] = isOfYear ? [yearStart, yearStart + 12] : [month, month + 1];
    const fits = weekdays.some(
      ({ weekday, number }) =>
        weekday === date.getUTCDay() &&
        (!number || !countsWeekdays || isOneOf([number], day, startOfMonth(from), startOfMonth(until), WEEK_MS)),
    );
    return fits ? day : later;
  };
}

/** Whether the day, or its week, has one of these numbers within a month or a year: 1 is the first, -1 the last. */
const isOneOf = (numbers: number[], day: ClockMs, from: ClockMs, until: ClockMs, length: number): boolean =>
  numbers.includes(Math.ceil((day + DAY_MS - from) / length)) || numbers.includes(-Math.ceil((until - day) / length));

/** What the rule leaves open is as on the first day. */
function namedDays({ freq, parts }: Rule, first: Date) {
  const { BYMONTH, BYMONTHDAY, BYYEARDAY, BYWEEKNO, BYDAY } = parts;
  const isOpen = !BYMONTHDAY && !BYYEARDAY && !BYDAY;
  const takesDate = isOpen && !BYWEEKNO && (freq === 'YEARLY' || freq === 'MONTHLY');
  const takesWeekday = isOpen && (BYWEEKNO || freq === 'WEEKLY');
  return {
    months: BYMONTH ?? (takesDate && freq === 'YEARLY' ? [first.getUTCMonth() + 1] : undefined),
    monthDays: BYMONTHDAY ?? (takesDate ? [first.getUTCDate()] : undefined),
    yearDays: BYYEARDAY,
    weeks: BYWEEKNO,
    weekdays: BYDAY?.map(parseWeekday) ?? (takesWeekday ? [{ weekday: first.getUTCDay(), number: 0 }] : undefined),
  };
}

const WEEKDAYS = ['SU', 'MO', 'TU', 'WE', 'TH', 'FR', 'SA'];

/** Such as "-1FR". */
const parseWeekday = (text: string) => ({
  weekday: WEEKDAYS.indexOf(text.slice(-2)),
  number: Number(text.slice(0, -2)),
});
