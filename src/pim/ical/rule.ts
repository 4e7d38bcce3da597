/** Counts out when a rule has an event take place, such as on the last Friday of every other month. */
import ICAL from 'ical.js';
import { type CalendarPart, linesNamed } from './calendarText.ts';
import { type ClockMs, DAY_MS, timeOf } from './clock.ts';
import { dayCheck } from './ruleDays.ts';
import { HOUR_MS, MINUTE_MS, SECOND_MS, unitMsOf, unitsOf } from './ruleUnits.ts';

export type Rule = ICAL.Recur;

/** A rule that nothing fits, such as one for 30 February, would search for ever. This is some 250 years of days. */
const MOST_LOOKS = 100_000;

/** Nearly every series has a single one. */
const MOST_RULES = 5;

/** Those that make sense. */
export const rulesOf = (part: CalendarPart): Rule[] =>
  linesNamed(part, 'RRULE')
    .slice(0, MOST_RULES)
    .flatMap(({ text }) => {
      try {
        const rule = ICAL.Recur.fromString(text.replace(/\s|^[^:]*:/g, '').toUpperCase());
        return rule.freq ? rule : [];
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
  const basesIn = unitMsOf(rule) < DAY_MS ? momentsOf(rule, start) : daysOf(rule, start);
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
