/** What each day of a month has room for. */
import { bandsOf, type EventsOfDay, type PlacedEvent } from './arrangement.ts';
import { sameEvent } from './calendarModel.ts';
import type { DisplayEvent } from './types.ts';

/** However little room there is, a day shows so many before it counts the rest. */
export const MONTH_MAX_CHIPS = 4;

export interface Chip {
  placed: PlacedEvent;
  /** Over how many days its name may run, from this one on. Zero where a day before has the name already. */
  nameDays: number;
}

export interface MonthCell extends EventsOfDay {
  /** Null keeps a band below it in its row. */
  rows: (Chip | null)[];
  moreCount: number;
}

/** `mostRows` is what has room, with the line that counts the rest. The selected event is always seen. */
export function cellsOfWeek(
  week: readonly EventsOfDay[],
  mostRows: number,
  selected: DisplayEvent | null = null,
): MonthCell[] {
  const bands = bandsOf(week, mostRows - 1);
  return week.map((day, at) => {
    const { events } = day;
    const ofDay = bands.filter(({ first, last }) => first <= at && at <= last);
    const bandCount = events.reduce((count, { isBand }) => count + Number(isBand), 0);
    const isFull = events.length > mostRows || bandCount > ofDay.length;
    const rows: (Chip | null)[] = Array.from({ length: isFull ? mostRows - 1 : mostRows }, () => null);
    for (const { placed, first, last, row } of ofDay) {
      rows[row] = { placed, nameDays: at === first ? last - first + 1 : 0 };
    }
    let free = 0;
    let shownCount = ofDay.length;
    for (const placed of events) {
      while (rows[free]) free++;
      if (free >= rows.length) break;
      if (placed.isBand) continue;
      rows[free] = { placed, nameDays: 1 };
      shownCount++;
    }
    const wanted = selected && events.find(({ event }) => sameEvent(event, selected));
    const last = rows.at(-1);
    if (wanted && last && !last.placed.isBand && !rows.some((chip) => chip?.placed === wanted)) {
      rows[rows.length - 1] = { placed: wanted, nameDays: 1 };
    }
    while (rows.length > 0 && !rows.at(-1)) rows.pop();
    return { ...day, rows, moreCount: events.length - shownCount };
  });
}
