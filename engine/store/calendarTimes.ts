/**
 * When events take place. All times of one event that begin in the same stretch of sixteen days are one row: a series that
 * takes place every day would otherwise write hundreds of rows all over the file.
 */
import type { Occurrence } from './calendarTypes.ts';
import type { Sql } from './statements.ts';

const DAY_MS = 86_400_000;
/** The index of the times that run on into later stretches has this number too. */
const STRETCH_MS = 16 * DAY_MS;
/** Nobody can see more of one event, and others need room in an answer. */
const MOST_IN_DAY = 48;
const LONGEST_PERIOD_MS = 8 * STRETCH_MS;

export interface Period {
  fromMs: number;
  untilMs: number;
}

/** The times of one event that begin in one stretch, as the store keeps them. */
export interface StretchTimes {
  stretch: number;
  lastEndMs: number;
  timesJson: string;
}

export type EventTime = Occurrence & { eventRow: number };

type KeptTime = [recurrence: string, startMs: number, endMs: number, content: number];

const stretchOf = (ms: number): number => Math.floor(ms / STRETCH_MS);

export function packTimes(occurrences: Iterable<Occurrence>): StretchTimes[] {
  const byStretch = new Map<number, Map<string, KeptTime>>();
  const countOfDay = new Map<number, number>();
  for (const { recurrence, startMs, endMs, content } of occurrences) {
    const stretch = stretchOf(startMs);
    const times = byStretch.get(stretch) ?? new Map<string, KeptTime>();
    byStretch.set(stretch, times);
    // Who asks for one period after another hears twice of what runs on from one to the next.
    if (times.has(recurrence)) continue;
    const day = Math.floor(startMs / DAY_MS);
    const count = (countOfDay.get(day) ?? 0) + 1;
    countOfDay.set(day, count);
    if (count <= MOST_IN_DAY) times.set(recurrence, [recurrence, startMs, endMs, content]);
  }
  return Array.from(byStretch, ([stretch, times]) => ({
    stretch,
    lastEndMs: Math.max(...Array.from(times.values(), ([, , endMs]) => endMs)),
    timesJson: JSON.stringify([...times.values()]),
  }));
}

/** Of stretches in order. Those that follow each other are one period, though none so long that series are cut off in it. */
export function periodsOf(stretches: readonly number[]): Period[] {
  const periods: Period[] = [];
  for (const stretch of stretches) {
    const fromMs = stretch * STRETCH_MS;
    const latest = periods.at(-1);
    if (latest?.untilMs === fromMs && fromMs - latest.fromMs < LONGEST_PERIOD_MS) latest.untilMs += STRETCH_MS;
    else periods.push({ fromMs, untilMs: fromMs + STRETCH_MS });
  }
  return periods;
}

interface TimesRow {
  event_row: number;
  times_json: string;
}

const unpack = ({ event_row, times_json }: TimesRow): EventTime[] =>
  (JSON.parse(times_json) as KeptTime[]).map(([recurrence, startMs, endMs, content]) => ({
    eventRow: event_row,
    recurrence,
    startMs,
    endMs,
    content,
  }));

export function createCalendarTimes(sql: Sql) {
  const remove = (eventRow: number) => void sql('DELETE FROM calendar_times WHERE event_row = ?').run(eventRow);

  function add(eventRow: number, times: readonly StretchTimes[]): void {
    for (const { stretch, lastEndMs, timesJson } of times) {
      // Before the first stretch that was asked for, only those are known that run on into it: the longer list knows more.
      sql(
        `INSERT INTO calendar_times (stretch, event_row, last_end_ms, times_json) VALUES (?, ?, ?, ?)
         ON CONFLICT DO UPDATE SET last_end_ms = excluded.last_end_ms, times_json = excluded.times_json
         WHERE length(excluded.times_json) > length(times_json)`,
      ).run(stretch, eventRow, lastEndMs, timesJson);
    }
  }

  return {
    add,
    remove,

    replace(eventRow: number, times: readonly StretchTimes[]): void {
      remove(eventRow);
      add(eventRow, times);
    },

    of: (eventRow: number): EventTime[] =>
      (
        sql('SELECT event_row, times_json FROM calendar_times WHERE event_row = ? ORDER BY stretch').all(
          eventRow,
        ) as TimesRow[]
      ).flatMap(unpack),

    /** Those that touch the period, the earliest first. */
    *touching(sinceMs: number | null, untilMs: number): Generator<EventTime> {
      const isTouching = ({ startMs, endMs }: EventTime) =>
        startMs < untilMs && (sinceMs === null || endMs > sinceMs || startMs >= sinceMs);
      const inOrder = (rows: unknown[]) =>
        (rows as TimesRow[])
          .flatMap(unpack)
          .filter(isTouching)
          .sort((one, other) => one.startMs - other.startMs || one.eventRow - other.eventRow);
      let stretch = -Number.MAX_SAFE_INTEGER;
      if (sinceMs !== null) {
        stretch = stretchOf(sinceMs);
        const running = `SELECT event_row, times_json FROM calendar_times
          WHERE last_end_ms > ? AND last_end_ms > (stretch + 1) * ${STRETCH_MS} AND stretch < ?`;
        yield* inOrder(sql(running).all(sinceMs, stretch));
      }
      const next = sql('SELECT min(stretch) FROM calendar_times WHERE stretch >= ?').pluck();
      for (;;) {
        const found = next.get(stretch) as number | null;
        if (found === null || found > stretchOf(untilMs - 1)) return;
        yield* inOrder(sql('SELECT event_row, times_json FROM calendar_times WHERE stretch = ?').all(found));
        stretch = found + 1;
      }
    },

    // --------------------------------------------------------- how far the times of series are known

    /** For which the times of all series are there. */
    periods: (): Period[] =>
      periodsOf(sql('SELECT stretch FROM calendar_stretch ORDER BY 1').pluck().all() as number[]),

    /** The stretches of a period for which they are not. */
    missing({ fromMs, untilMs }: Period): number[] {
      const known = new Set(sql('SELECT stretch FROM calendar_stretch').pluck().all());
      const missing: number[] = [];
      for (let stretch = stretchOf(fromMs); stretch * STRETCH_MS < untilMs; stretch++) {
        if (!known.has(stretch)) missing.push(stretch);
      }
      return missing;
    },

    note(stretches: readonly number[]): void {
      for (const stretch of stretches) sql('INSERT OR IGNORE INTO calendar_stretch VALUES (?)').run(stretch);
    },
  };
}
