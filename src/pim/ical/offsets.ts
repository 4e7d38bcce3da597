/** Makes a zone of whatever tells how far its clocks are ahead. */
import { type ClockMs, DAY_MS, WEEK_MS } from './clock.ts';

export interface Zone {
  /** An hour that comes twice means the first one; one that is skipped counts on from before the change. */
  momentOf(time: ClockMs): number;
  timeAt(moment: number): ClockMs;
}

const OFFSET = /([+-])(\d\d):?(\d\d):?(\d\d)?$/;

/** At the end of the text, such as "+01:00". */
export function offsetIn(text: string): number {
  const [, sign, hours, minutes, seconds] = OFFSET.exec(text) ?? [];
  const ms = (Number(hours ?? 0) * 3600 + Number(minutes ?? 0) * 60 + Number(seconds ?? 0)) * 1000;
  return sign === '-' ? -ms : ms;
}

/** Some twenty years. */
const MOST_WEEKS = 1000;

/** `ask` is slow, so each week is asked for once: no clock is changed twice in one. */
export function zoneByOffsets(ask: (moment: number) => number): Zone {
  const weeks = new Map<number, { before: number; changeAt: number; after: number }>();

  const readWeek = (start: number) => {
    const [before, after] = [ask(start), ask(start + WEEK_MS)];
    let [low, high] = [start, start + WEEK_MS];
    if (before === after) return { before, changeAt: high, after };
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
      if (weeks.size >= MOST_WEEKS) weeks.clear();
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
