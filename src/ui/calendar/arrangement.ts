/** Where events stand: on their days, beside those that take place at the same time, and in bands over several days. */
import {
  boundsOfPeriod,
  clockReader,
  clockSpanOf,
  daysOfPeriod,
  fractionOfDay,
  GRID_TOTAL_HOURS,
  sameEvent,
  type ClockSpan,
  type Period,
} from './calendarModel.ts';
import type { DisplayEvent } from './types.ts';
import { DAY_MS } from './zoneClock.ts';

export interface PlacedEvent extends ClockSpan {
  event: DisplayEvent;
  /** It is drawn above the hours: a whole day or more. */
  isBand: boolean;
}

export interface EventsOfDay {
  /** Its key. */
  day: string;
  startMs: number;
  /** Whatever touches the day, in the order in which it begins. */
  events: PlacedEvent[];
}

const byBeginning = (a: PlacedEvent, b: PlacedEvent) =>
  a.fromMs - b.fromMs || Number(b.isBand) - Number(a.isBand) || b.untilMs - a.untilMs;

/** `days` follow each other. What touches none of them is left out. */
export function groupEventsByDay(events: readonly DisplayEvent[], days: readonly string[], zone = ''): EventsOfDay[] {
  const grouped = days.map((day): EventsOfDay => ({ day, startMs: Date.parse(`${day}T00:00:00Z`), events: [] }));
  const firstMs = grouped[0]?.startMs ?? 0;
  const placed: PlacedEvent[] = [];
  const readClock = clockReader(zone);
  for (const event of events) {
    const span = clockSpanOf(event, zone, readClock);
    if (span) placed.push({ event, ...span, isBand: event.isAllDay || span.untilMs - span.fromMs >= DAY_MS });
  }
  for (const one of placed.sort(byBeginning)) {
    const first = Math.floor((one.fromMs - firstMs) / DAY_MS);
    // What ends at midnight does not touch the day that begins then.
    const last = Math.max(first, Math.ceil((one.untilMs - firstMs) / DAY_MS) - 1);
    for (let at = Math.max(first, 0); at <= last && at < grouped.length; at++) grouped[at]!.events.push(one);
  }
  return grouped;
}

const arranged = new WeakMap<readonly DisplayEvent[], { name: string; days: EventsOfDay[] }>();

/** Once for each list of events, so that a period can be arranged before anybody looks at it. */
export function arrangePeriod(events: readonly DisplayEvent[], period: Period): EventsOfDay[] {
  const { since, until } = boundsOfPeriod(period);
  const name = [since, until, period.zone].join();
  const known = arranged.get(events);
  if (known?.name === name) return known.days;
  const grouped = groupEventsByDay(events, daysOfPeriod(period), period.zone);
  arranged.set(events, { name, days: grouped });
  return grouped;
}

/** On which side of a day an event goes on. */
export const continuation = ({ fromMs, untilMs }: ClockSpan, { startMs }: Pick<EventsOfDay, 'startMs'>) => ({
  isFromBefore: fromMs < startMs,
  goesOn: untilMs > startMs + DAY_MS,
});

/* Hours */

const HOUR_MS = DAY_MS / GRID_TOTAL_HOURS;
/** Shorter ones are drawn as long as this, so that a line of text has room. */
const SHORTEST_MS = HOUR_MS / 2;

export interface Place {
  fromHour: number;
  hours: number;
  lane: number;
  /** Over how many lanes it reaches: those beside it may be free at its time. */
  width: number;
  lanes: number;
}
/** A null event stands for as many as found no room. */
export type Block = Place & ({ placed: PlacedEvent; count: 1 } | { placed: null; count: number });

interface Drawn {
  placed: PlacedEvent;
  fromMs: number;
  untilMs: number;
  lane: number;
}

export interface LaneLimits {
  most: number;
  /** Where there are more: the last of them says how many events have none. */
  crowded: number;
}

/** Blocks reach as far as the next one that stands beside them. */
function widen(blocks: readonly Block[]): void {
  const isBeside = (block: Block, other: Block) =>
    other.lane > block.lane &&
    other.fromHour < block.fromHour + block.hours &&
    other.fromHour + other.hours > block.fromHour;
  for (const block of blocks) {
    const lanesBeside = blocks.filter((other) => isBeside(block, other)).map(({ lane }) => lane);
    block.width = Math.min(block.lanes, ...lanesBeside) - block.lane;
  }
}

/** Events that overlap share the width of their day. The selected one is seen, also among those that find no room. */
export function blocksOfDay(
  { startMs, events }: EventsOfDay,
  limits: LaneLimits,
  selected: DisplayEvent | null = null,
): Block[] {
  const endMs = startMs + DAY_MS;
  const blocks: Block[] = [];
  let group: Drawn[] = [];
  let laneEnds: number[] = [];
  let groupEndMs = -Infinity;

  const finishGroup = () => {
    const firstOfGroup = blocks.length;
    const isCrowded = laneEnds.length > limits.most;
    const lanes = isCrowded ? limits.crowded : laneEnds.length;
    const place = (fromMs: number, untilMs: number, lane: number): Place => ({
      fromHour: fractionOfDay(fromMs) * GRID_TOTAL_HOURS,
      hours: (untilMs - fromMs) / HOUR_MS,
      lane,
      width: 1,
      lanes,
    });
    const rest = isCrowded ? group.filter(({ lane }) => lane >= lanes - 1) : [];
    for (const { placed, fromMs, untilMs, lane } of group) {
      if (!isCrowded || lane < lanes - 1) blocks.push({ placed, count: 1, ...place(fromMs, untilMs, lane) });
    }
    if (rest.length > 0) {
      const untilMs = rest.reduce((latest, { untilMs: end }) => Math.max(latest, end), 0);
      blocks.push({ placed: null, count: rest.length, ...place(rest[0]!.fromMs, untilMs, lanes - 1) });
      const wanted = selected && rest.find(({ placed }) => sameEvent(placed.event, selected));
      if (wanted) blocks.push({ placed: wanted.placed, count: 1, ...place(wanted.fromMs, wanted.untilMs, lanes - 1) });
    }
    widen(blocks.slice(firstOfGroup));
    group = [];
    laneEnds = [];
  };

  for (const placed of events) {
    if (placed.isBand) continue;
    const fromMs = Math.min(Math.max(placed.fromMs, startMs), endMs - SHORTEST_MS);
    const untilMs = Math.min(Math.max(placed.untilMs, fromMs + SHORTEST_MS), endMs);
    if (fromMs >= groupEndMs) finishGroup();
    const free = laneEnds.findIndex((end) => end <= fromMs);
    const lane = free < 0 ? laneEnds.length : free;
    laneEnds[lane] = untilMs;
    groupEndMs = group.length === 0 ? untilMs : Math.max(groupEndMs, untilMs);
    group.push({ placed, fromMs, untilMs, lane });
  }
  finishGroup();
  return blocks;
}

/* Bands */

export interface Band {
  placed: PlacedEvent;
  /** Of the days that were given: the first and the last that it covers. */
  first: number;
  last: number;
  row: number;
}

/** Each stays in one row over all its days. Those that find none within `mostRows` are left out. */
export function bandsOf(days: readonly EventsOfDay[], mostRows: number): Band[] {
  const bands: Band[] = [];
  const known = new Set<PlacedEvent>();
  /** By row, the first day that is free. */
  const freeFrom: number[] = [];
  days.forEach(({ events }, first) => {
    for (const placed of events) {
      if (!placed.isBand || known.has(placed)) continue;
      known.add(placed);
      const found = freeFrom.findIndex((day) => day <= first);
      const row = found < 0 ? freeFrom.length : found;
      if (row >= mostRows) continue;
      let last = first;
      while (days[last + 1] && placed.untilMs > days[last + 1]!.startMs) last++;
      freeFrom[row] = last + 1;
      bands.push({ placed, first, last, row });
    }
  });
  return bands;
}
