/** Counts out when a rule has an event take place, such as on the last Friday of every other month. */
import ICAL from 'ical.js';
import { type CalendarPart, linesNamed } from './calendarText.ts';
import { type ClockMs, DAY_MS, timeOf } from './clock.ts';

export type Rule = ICAL.Recur;

const HOUR_MS = 3_600_000;
const MINUTE_MS = 60_000;
const SECOND_MS = 1000;
const WEEK_MS = 7 * DAY_MS;

/** A rule that nothing fits, such as one for 30 February, would search for ever. This is some 250 years of days. */
const MOST_LOOKS = 100_000;

/** Those that make sense. */
export const rulesOf = (part: CalendarPart): Rule[] =>
  linesNamed(part, 'RRULE').flatMap(({ text }) => {
    try {
      return ICAL.Recur.fromString(
        text
          .replace(/\s/g, '')
          .replace(/^[^:]*:/, '')
          .toUpperCase(),
      );
    } catch {
      return [];
    }
  });

/** The first time that is too late for it. `timeAt` tells what the event's own clock shows at a moment. */
export function endOfRule({ until }: Rule, timeAt: (moment: number) => ClockMs): ClockMs {
  const last = until && timeOf(until.toString());
  if (!last) return Infinity;
  if (last.isDate) return last.clockMs + DAY_MS;
  return (last.tzid === 'UTC' ? timeAt(last.clockMs) : last.clockMs) + 1;
}

/**
 * In order, and only those after `start`, which is the first time whether or not the rule names it. What happens in one year, month,
 * week or day of a rule depends on no other, so it begins with that of `from`, unless all have to be counted.
 */
export function* timesByRule(rule: Rule, start: ClockMs, from: ClockMs, before: ClockMs): Generator<ClockMs> {
  const units = unitsOf(rule);
  const basesIn = isByDays(rule) ? daysOf(rule, start) : momentsOf(rule, start);
  const offsets = offsetsOf(rule, start);
  const interval = Math.max(1, rule.interval);
  const first = units.at(start);
  const stepAt = (time: ClockMs) => (units.at(time) - first) / interval;

  let left = (rule.count ?? Infinity) - 1;
  let step = rule.count === null ? Math.max(0, Math.floor(stepAt(from))) : 0;
  for (let looks = 0; looks < MOST_LOOKS && left > 0;) {
    const unit = first + step * interval;
    const unitStart = units.startOf(unit);
    if (!(unitStart < before)) return;
    const { bases, looked, next } = basesIn(unitStart, units.startOf(unit + 1));
    looks += looked;
    const count = bases.length * offsets.length;
    const places = rule.parts.BYSETPOS && placesAmong(count, rule.parts.BYSETPOS);
    for (let at = 0; at < (places?.length ?? count); at++) {
      const place = places?.[at] ?? at;
      const time = bases[Math.floor(place / offsets.length)]! + offsets[place % offsets.length]!;
      if (time >= before) return;
      if (time > start) {
        if (time >= from) yield time;
        if (--left <= 0) return;
      }
      if (++looks > MOST_LOOKS) return;
    }
    step = Math.max(step + 1, Math.ceil(stepAt(next)));
  }
}

/** Of the times in a unit, 1 is the first and -1 the last. */
function placesAmong(count: number, positions: readonly number[]): number[] {
  const places = positions.map((position) => (position > 0 ? position - 1 : count + position));
  return [...new Set(places)].filter((place) => place >= 0 && place < count).sort((one, other) => one - other);
}

/** The years, months, weeks, days, hours, minutes or seconds of a rule, numbered. */
interface Units {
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

const monthOf = (date: Date) => (date.getUTCFullYear() - 1970) * 12 + date.getUTCMonth();
const startOfMonth = (month: number) => Date.UTC(1970, month);

/** The first day of 1970 was a Thursday, which the library numbers 5. */
const weeksOf = (rule: Rule) => equalUnits(WEEK_MS, (rule.wkst - 5) * DAY_MS);

function unitsOf(rule: Rule): Units {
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

const isByDays = (rule: Rule) => !['HOURLY', 'MINUTELY', 'SECONDLY'].includes(rule.freq);
const SHORT_UNITS: Partial<Record<string, number>> = { HOURLY: HOUR_MS, MINUTELY: MINUTE_MS, SECONDLY: SECOND_MS };
const unitMsOf = ({ freq }: Rule) => SHORT_UNITS[freq] ?? DAY_MS;

/** How long after the beginning of its day, hour or minute an event takes place. */
function offsetsOf(rule: Rule, start: ClockMs): number[] {
  const { BYHOUR, BYMINUTE, BYSECOND } = rule.parts;
  const unitMs = unitMsOf(rule);
  const date = new Date(start);
  const hours = unitMs > HOUR_MS ? (BYHOUR ?? [date.getUTCHours()]) : [0];
  const minutes = unitMs > MINUTE_MS ? (BYMINUTE ?? [date.getUTCMinutes()]) : [0];
  const seconds = unitMs > SECOND_MS ? (BYSECOND ?? [date.getUTCSeconds()]) : [0];
  return hours
    .flatMap((hour) => minutes.map((minute) => hour * HOUR_MS + minute * MINUTE_MS))
    .flatMap((ms) => seconds.map((second) => ms + second * SECOND_MS))
    .sort((one, other) => one - other);
}

/** The days, hours, minutes or seconds of a unit that fit. Nothing fits between them and `next`. */
type BasesIn = (unitStart: ClockMs, unitEnd: ClockMs) => { bases: ClockMs[]; looked: number; next: ClockMs };

function daysOf(rule: Rule, start: ClockMs): BasesIn {
  const dayFits = dayCheck(rule, start);
  return (unitStart, unitEnd) => {
    const bases: ClockMs[] = [];
    let looked = 0;
    let day = unitStart;
    while (day < unitEnd) {
      const next = dayFits(day);
      if (next === day) bases.push(day);
      day = Math.max(next, day + DAY_MS);
      looked++;
    }
    return { bases, looked, next: day };
  };
}

const floorTo = (time: ClockMs, length: number) => Math.floor(time / length) * length;

function momentsOf(rule: Rule, start: ClockMs): BasesIn {
  const { BYHOUR, BYMINUTE, BYSECOND } = rule.parts;
  const unitMs = unitMsOf(rule);
  const dayFits = dayCheck(rule, start);
  const nextFit = (time: ClockMs): ClockMs => {
    const day = floorTo(time, DAY_MS);
    const date = new Date(time);
    if (dayFits(day) !== day) return day + DAY_MS;
    if (BYHOUR && !BYHOUR.includes(date.getUTCHours())) return floorTo(time, HOUR_MS) + HOUR_MS;
    if (unitMs < HOUR_MS && BYMINUTE && !BYMINUTE.includes(date.getUTCMinutes()))
      return floorTo(time, MINUTE_MS) + MINUTE_MS;
    if (unitMs < MINUTE_MS && BYSECOND && !BYSECOND.includes(date.getUTCSeconds())) return time + SECOND_MS;
    return time;
  };
  return (unitStart) => {
    const next = nextFit(unitStart);
    return { bases: next === unitStart ? [unitStart] : [], looked: 1, next };
  };
}

/** Gives the day itself if it fits, else one from which on it is worth looking. */
function dayCheck(rule: Rule, start: ClockMs): (day: ClockMs) => ClockMs {
  const { months, monthDays, yearDays, weeks, weekdays } = namedDays(rule, new Date(start));
  const units = weeksOf(rule);
  const weekOfJanuary4 = (year: number) => units.startOf(units.at(startOfMonth((year - 1970) * 12) + 3 * DAY_MS));
  /** Without months, "the second Monday" is that of the year. */
  const weekdaySpan = rule.freq === 'YEARLY' && !rule.parts.BYMONTH ? 12 : 1;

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
    const spanStart = month - (month - yearStart) * (weekdaySpan === 12 ? 1 : 0);
    const fits = weekdays.some(
      ({ weekday, number }) =>
        weekday === date.getUTCDay() &&
        (!number || isOneOf([number], day, startOfMonth(spanStart), startOfMonth(spanStart + weekdaySpan), WEEK_MS)),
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
