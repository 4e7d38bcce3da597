/** Reads a time zone that a calendar file explains by itself: when its clocks change, and by how much. */
import { type CalendarPart, textOf } from './calendarText.ts';
import { type ClockMs, timeNamed, timesNamed } from './clock.ts';
import { offsetIn, type Zone, zoneByOffsets } from './offsets.ts';
import { endOfRule, rulesOf, timesByRule } from './rule.ts';

/** Some files tell the whole history of a zone. */
const MOST_SEASONS = 200;
const FIRST_CHANGE = Date.UTC(1970, 0);
const LAST_CHANGE = Date.UTC(2100, 0);
const MOST_YEARS = 130;

export function zoneOfSeasons({ parts }: CalendarPart): Zone | undefined {
  const changes = parts
    .slice(0, MOST_SEASONS)
    .flatMap((season) => {
      const [before, after] = [offsetIn(textOf(season, 'TZOFFSETFROM')), offsetIn(textOf(season, 'TZOFFSETTO'))];
      return changesOf(season, before).map((time) => ({ moment: time - before, before, after }));
    })
    .sort((one, other) => one.moment - other.moment);
  const first = changes[0];
  if (!first) return undefined;
  return zoneByOffsets((moment) => changes.findLast((change) => change.moment <= moment)?.after ?? first.before);
}

/** On the clock as it is before each of them. */
function changesOf(season: CalendarPart, offset: number): ClockMs[] {
  const start = timeNamed(season, 'DTSTART')?.clockMs;
  if (start === undefined) return [];
  const named = timesNamed(season, 'RDATE').map(({ clockMs }) => clockMs);
  const rule = rulesOf(season).find(({ freq }) => freq === 'YEARLY');
  if (!rule) return [start, ...named];
  const end = endOfRule(rule, (moment) => moment + offset);
  return [start, ...named, ...timesByRule(rule, start, FIRST_CHANGE, Math.min(end, LAST_CHANGE)).take(MOST_YEARS)];
}
