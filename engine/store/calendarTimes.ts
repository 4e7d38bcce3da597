/**
 * When events take place. All times of one event that begin in the same stretch of sixteen days are one row: a series that
 * takes place every day would otherwise write hundreds of rows all over the file.
 */
import type { Occurrence } from '../calendars/types.ts';
import type { Sql } from './statements.ts';

/** The index of the times that run on into later stretches has this number too. */
const STRETCH_MS = 16 * 86_400_000;

export interface Period {
  fromMs: number;
  untilMs: number;
}

export type EventTime = Occurrence & { eventRow: number };

type KeptTime = [recurrence: string, startMs: number, endMs: number, content: number];

interface TimesRow {
  event_row: number;
  times_json: string;
}

export const stretchOf = (ms: number): number => Math.floor(ms / STRETCH_MS);

const readTimes = ({ event_row, times_json }: TimesRow): EventTime[] =>
  (JSON.parse(times_json) as KeptTime[]).map(([recurrence, startMs, endMs, content]) => ({
    eventRow: event_row,
    recurrence,
    startMs,
    endMs,
    content,
  }));

export type CalendarTimes = ReturnType<typeof createCalendarTimes>;

export function createCalendarTimes(sql: Sql) {
  const remove = (eventRow: number) => void sql('DELETE FROM calendar_times WHERE event_row = ?').run(eventRow);

  function add(eventRow: number, occurrences: readonly Occurrence[]): void {
    const byStretch = new Map<number, KeptTime[]>();
    for (const { recurrence, startMs, endMs, content } of occurrences) {
      const stretch = stretchOf(startMs);
      const times = byStretch.get(stretch) ?? [];
      times.push([recurrence, startMs, endMs, content]);
      byStretch.set(stretch, times);
    }
    for (const [stretch, times] of byStretch) {
      const lastEndMs = times.reduce((latest, [, , endMs]) => Math.max(latest, endMs), -Infinity);
      // Of a stretch before those that were asked for, only the times are known that run on into them.
      sql(
        `INSERT INTO calendar_times (stretch, event_row, last_end_ms, times_json) VALUES (?, ?, ?, ?)
         ON CONFLICT DO UPDATE SET last_end_ms = excluded.last_end_ms, times_json = excluded.times_json
         WHERE length(excluded.times_json) > length(times_json)`,
      ).run(stretch, eventRow, lastEndMs, JSON.stringify(times));
    }
  }

  return {
    add,
    remove,

    replace(eventRow: number, occurrences: readonly Occurrence[]): void {
      remove(eventRow);
      add(eventRow, occurrences);
    },

    of: (eventRow: number): EventTime[] =>
      (
        sql('SELECT event_row, times_json FROM calendar_times WHERE event_row = ? ORDER BY stretch').all(
          eventRow,
        ) as TimesRow[]
      ).flatMap(readTimes),

    /** Those that touch the period, the earliest first. */
    *touching(sinceMs: number | null, untilMs: number): Generator<EventTime> {
      const inOrder = (rows: unknown[]) =>
        (rows as TimesRow[])
          .flatMap(readTimes)
          .filter(
            ({ startMs, endMs }) => startMs < untilMs && (sinceMs === null || Math.max(endMs, startMs + 1) > sinceMs),
          )
          .sort((one, other) => one.startMs - other.startMs || one.eventRow - other.eventRow);
      let stretch = -Number.MAX_SAFE_INTEGER;
      if (sinceMs !== null) {
        stretch = stretchOf(sinceMs);
        yield* inOrder(
          sql(
            `SELECT event_row, times_json FROM calendar_times
             WHERE last_end_ms > ? AND last_end_ms > (stretch + 1) * ${STRETCH_MS} AND stretch < ?`,
          ).all(sinceMs, stretch),
        );
      }
      const next = sql('SELECT min(stretch) FROM calendar_times WHERE stretch >= ?').pluck();
      for (;;) {
        const found = next.get(stretch) as number | null;
        if (found === null || found > stretchOf(untilMs - 1)) return;
        yield* inOrder(sql('SELECT event_row, times_json FROM calendar_times WHERE stretch = ?').all(found));
        stretch = found + 1;
      }
    },

    /** For which the times of series are kept, or will be in a moment. */
    periods(): Period[] {
      const periods: Period[] = [];
      for (const stretch of sql('SELECT stretch FROM calendar_stretch ORDER BY 1').pluck().all() as number[]) {
        const fromMs = stretch * STRETCH_MS;
        const latest = periods.at(-1);
        if (latest?.untilMs === fromMs) latest.untilMs += STRETCH_MS;
        else periods.push({ fromMs, untilMs: fromMs + STRETCH_MS });
      }
      return periods;
    },
  };
}
