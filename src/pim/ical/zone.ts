/** Knows when a clock somewhere on earth shows a time. */
import { findIana } from 'windows-iana';
import { type CalendarPart, partText, propertyOf, textOf } from './calendarText.ts';
import { type CalendarTime, type ClockMs, DAY_MS, timeOf, timesNamed } from './clock.ts';
import { endOfRule, rulesOf, timesByRule } from './rule.ts';

export interface Zone {
  /** An hour that comes twice means the first one; one that is skipped counts on from before the change. */
  momentOf(time: ClockMs): number;
  timeAt(moment: number): ClockMs;
}

export const UTC: Zone = { momentOf: (time) => time, timeAt: (moment) => moment };

/** The clock of this computer. */
const HERE: Zone = {
  momentOf(time) {
    const date = new Date(time);
    return new Date(
      date.getUTCFullYear(),
      date.getUTCMonth(),
      date.getUTCDate(),
      date.getUTCHours(),
      date.getUTCMinutes(),
      date.getUTCSeconds(),
    ).getTime();
  },
  timeAt: (moment) => moment - new Date(moment).getTimezoneOffset() * 60_000,
};

/** Whole days are dates, the same in every zone. */
export function zoneOf({ isDate, tzid }: CalendarTime, calendar: CalendarPart): Zone {
  if (isDate || tzid === 'UTC') return UTC;
  if (tzid === null) return HERE;
  return zoneOfTheWorld(tzid) ?? zoneOfFile(tzid, calendar) ?? zoneNamed(tzid) ?? UTC;
}

/** Bounded, because files may name what they like. */
const remembered = new Map<string, Zone | undefined>();
const MOST_REMEMBERED = 1000;

function remember(key: string, find: () => Zone | undefined): Zone | undefined {
  if (remembered.has(key)) return remembered.get(key);
  if (remembered.size >= MOST_REMEMBERED) remembered.clear();
  const zone = find();
  remembered.set(key, zone);
  return zone;
}

/** Some programs put their own name first, as in "/mozilla.org/20050126_1/Europe/Berlin", others write names of Windows. */
const zoneOfTheWorld = (tzid: string) =>
  remember(tzid, () => {
    const steps = tzid.split('/');
    // No place has more than three, such as "America/Argentina/Ushuaia".
    const names = steps.length > 1 ? [steps.slice(-3), steps.slice(-2)].map((last) => last.join('/')) : [];
    for (const name of [...names, ...findIana(tzid)]) {
      const zone = zoneNamed(name);
      if (zone) return zone;
    }
    return undefined;
  });

/** Names without a place, such as "IST", stand for several zones: what their file says goes first. */
const zoneNamed = (name: string) =>
  remember(`name ${name}`, () => {
    try {
      const format = new Intl.DateTimeFormat('en-US', { timeZone: name, timeZoneName: 'longOffset' });
      return zoneOfOffsets((moment) => offsetIn(format.format(moment)));
    } catch {
      return undefined;
    }
  });

const OFFSET = /([+-])(\d\d):?(\d\d):?(\d\d)?$/;

function offsetIn(text: string): number {
  const [, sign, hours, minutes, seconds] = OFFSET.exec(text) ?? [];
  const ms = (Number(hours ?? 0) * 3600 + Number(minutes ?? 0) * 60 + Number(seconds ?? 0)) * 1000;
  return sign === '-' ? -ms : ms;
}

const WEEK_MS = 7 * DAY_MS;

/** Asks once for each week: no clock is changed twice in one. */
function zoneOfOffsets(ask: (moment: number) => number): Zone {
  const weeks = new Map<number, { before: number; changeAt: number; after: number }>();
  const readWeek = (start: number) => {
    const [before, after] = [ask(start), ask(start + WEEK_MS)];
    if (before === after) return { before, changeAt: start, after };
    let [low, high] = [start, start + WEEK_MS];
    while (high - low > 1000) {
      const middle = Math.round((low + high) / 2000) * 1000;
      if (ask(middle) === before) low = middle;
      else high = middle;
    }
    return { before, changeAt: high, after };
  };
  const offsetAt = (moment: number) => {
    const number = Math.floor(moment / WEEK_MS);
    let week = weeks.get(number);
    if (!week) {
      week = readWeek(number * WEEK_MS);
      if (weeks.size >= MOST_REMEMBERED) weeks.clear();
      weeks.set(number, week);
    }
    return moment < week.changeAt ? week.before : week.after;
  };
  return {
    momentOf(time) {
      const [before, after] = [offsetAt(time - DAY_MS), offsetAt(time + DAY_MS)];
      const isAfter = before !== after && offsetAt(time - before) !== before && offsetAt(time - after) === after;
      return time - (isAfter ? after : before);
    },
    timeAt: (moment) => moment + offsetAt(moment),
  };
}

/** As the file itself explains it. */
function zoneOfFile(tzid: string, calendar: CalendarPart): Zone | undefined {
  const part = calendar.parts.find((each) => each.name === 'VTIMEZONE' && textOf(each, 'TZID') === tzid);
  return part && remember(partText(part), () => zoneOfSeasons(part.parts));
}

const FIRST_CHANGE = Date.UTC(1970, 0);
const LAST_CHANGE = Date.UTC(2100, 0);

function zoneOfSeasons(seasons: CalendarPart[]): Zone | undefined {
  const changes = seasons.flatMap((season) => {
    const start = timeOf(propertyOf(season, 'DTSTART')?.values[0])?.clockMs;
    if (start === undefined) return [];
    const [before, after] = [offsetIn(textOf(season, 'TZOFFSETFROM')), offsetIn(textOf(season, 'TZOFFSETTO'))];
    const byRule = rulesOf(season).flatMap((rule) => {
      const end = endOfRule(rule, (moment) => moment + before);
      return [...timesByRule(rule, start, FIRST_CHANGE, Math.min(end, LAST_CHANGE))];
    });
    const named = timesNamed(season, 'RDATE').map(({ clockMs }) => clockMs);
    return [start, ...byRule, ...named].map((time) => ({ moment: time - before, before, after }));
  });
  changes.sort((one, other) => one.moment - other.moment);
  const first = changes[0];
  if (!first) return undefined;
  return zoneOfOffsets((moment) => changes.findLast((change) => change.moment <= moment)?.after ?? first.before);
}
