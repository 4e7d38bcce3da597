/** Answers pages with the events that the engine keeps on this computer. */
import type { LocalEventsAnswer } from '../../../bridge/calendar.ts';
import { isRecord } from '../../../bridge/values.ts';
import type { CalendarEngine } from './accountRows.ts';

export const DEFAULT_LOCAL_EVENT_LIMIT = 500;
/** As many as a month of a very full calendar has. */
export const MAX_LOCAL_EVENT_LIMIT = 5000;
/** A year and what the weeks at its ends show of others. */
export const MAX_LOCAL_EVENT_WINDOW_MS = 400 * 24 * 60 * 60 * 1000;

export type LocalListRequest =
  | { ok: true; since: string | null; until: string; limit: number }
  | { ok: false; reason: 'bad_request' };

const BAD_REQUEST = { ok: false, reason: 'bad_request' } as const;

/** Null for what is no moment. */
export function parseBoundMs(bound: unknown): number | null {
  const ms = typeof bound === 'string' ? Date.parse(bound.trim()) : bound;
  // A date has an end, which a number can lie beyond.
  return typeof ms === 'number' && !Number.isNaN(new Date(ms).getTime()) ? ms : null;
}

export function validateLocalListRequest(request: unknown): LocalListRequest {
  if (!isRecord(request)) return BAD_REQUEST;
  const { since, until, limit } = request;
  const untilMs = parseBoundMs(until);
  if (untilMs === null) return BAD_REQUEST;
  const sinceMs = parseBoundMs(since);
  if (since != null) {
    if (sinceMs === null || untilMs <= sinceMs || untilMs - sinceMs > MAX_LOCAL_EVENT_WINDOW_MS) return BAD_REQUEST;
  }
  if (limit != null && !(typeof limit === 'number' && Number.isFinite(limit) && limit >= 1)) return BAD_REQUEST;
  return {
    ok: true,
    since: sinceMs === null ? null : new Date(sinceMs).toISOString(),
    until: new Date(untilMs).toISOString(),
    limit: Math.min(Math.floor(limit ?? DEFAULT_LOCAL_EVENT_LIMIT), MAX_LOCAL_EVENT_LIMIT),
  };
}

export interface LocalListPorts {
  /** Null when no engine runs. */
  portOf(): CalendarEngine | null;
  nextId(): number;
}

export function createCalendarLocalListHandler({ portOf, nextId }: LocalListPorts) {
  return async function listLocalEvents(request: unknown): Promise<LocalEventsAnswer> {
    const asked = validateLocalListRequest(request);
    if (!asked.ok) return asked;
    const { since, until, limit } = asked;
    const port = portOf();
    return port
      ? listEventsFromEngine(port, nextId, { since, until, limit })
      : { ok: false, reason: 'engine_unavailable' };
  };
}

/** Of all calendars on this computer. */
export async function listEventsFromEngine(
  port: CalendarEngine,
  nextId: () => number,
  period: { since: string | null; until: string; limit: number },
): Promise<LocalEventsAnswer> {
  const command = 'list_calendar_events';
  const asking = port.sendCommand({ command, request_id: nextId(), account_id: null, ...period });
  const answer = await asking.catch(() => null);
  if (!answer) return { ok: false, reason: 'engine_unavailable' };
  if (answer.event !== 'calendar_events') return { ok: false, reason: `unexpected_event:${answer.event}` };
  if (answer.error) return { ok: false, reason: answer.error };
  return Array.isArray(answer.events) ? { ok: true, events: answer.events } : { ok: false, reason: 'bad_response' };
}
