/** Reads the calendars that the user has linked in the Tavren cloud. */
import * as z from 'zod';
import type { PlatformCalendarAnswer, PlatformCalendarEvent } from '../../../bridge/calendar.ts';
import { type PlatformApiClient, rowsIn } from '../auth/platformApiClient.ts';
import { filledText, lenientObject, listOf, perhaps } from '../channels/schemas.ts';

export const CALENDAR_EVENTS_PATH = '/api/v1/calendar/events';
const DEFAULT_LIMIT = 200;
/** As many as a page asks for at once. */
const MAX_LIMIT = 1000;

/**
 * Gives a whole number from 1 to 1000: 0 becomes 1, 2.7 becomes 2 and 5000 becomes 1000. Without a
 * value it is 200.
 */
export const clampCalendarLimit = (limit = DEFAULT_LIMIT): number =>
  Math.min(Math.max(Math.floor(limit), 1), MAX_LIMIT);

const REQUEST = lenientObject({
  since: perhaps(filledText),
  until: perhaps(filledText),
  limit: perhaps(z.number()),
});

export function buildCalendarQuery(request: unknown): string {
  const { since, until, limit } = REQUEST.parse(request);
  // Absent bounds are left out, as `URLSearchParams` would write them as the word `undefined`. It
  // also encodes the values, so the plus sign of an offset survives.
  const query = new URLSearchParams({ ...(since && { since }), ...(until && { until }) });
  query.set('limit', String(clampCalendarLimit(limit)));
  return `?${query}`;
}

/**
 * A bad value in an optional field becomes null here, and the row is kept. The id and both times
 * have no such fallback, so a row without them is dropped.
 */
const textOrNull = filledText.nullable().catch(null);
const text = z.string().catch('');
/**
 * The title is the first of `title` and `subject` that has text. Only a real `true` marks a whole
 * day; `yes` or 1 does not.
 */
const EVENTS = listOf(
  z
    .object({
      event_id: filledText,
      start_time: filledText,
      end_time: filledText,
      account: text,
      provider: text,
      title: textOrNull,
      subject: textOrNull,
      location: textOrNull,
      organizer: textOrNull,
      is_all_day: z.unknown().optional(),
    })
    .transform((row): PlatformCalendarEvent => ({
      eventId: row.event_id,
      account: row.account,
      provider: row.provider,
      title: row.title ?? row.subject ?? '(No title)',
      location: row.location,
      organizer: row.organizer,
      startTime: row.start_time,
      endTime: row.end_time,
      isAllDay: row.is_all_day === true,
    })),
);

export class PlatformCalendarSource {
  readonly #api: Pick<PlatformApiClient, 'get'>;
  readonly #hasUser: () => boolean;

  /** `hasUser`: whoever signed in last has not signed out since. */
  constructor(api: Pick<PlatformApiClient, 'get'>, hasUser: () => boolean) {
    this.#api = api;
    this.#hasUser = hasUser;
  }

  /**
   * Refusals come back as answers with the client's reason, such as `http_403`.
   */
  async list(request: unknown): Promise<PlatformCalendarAnswer> {
    const answer = await this.#api.get(CALENDAR_EVENTS_PATH + buildCalendarQuery(request));
    if (!answer.ok) {
      // `no_jwt` alone does not tell a lost session from a sign-out. `isMissed` is added only when
      // a user is still expected, and otherwise the key is absent.
      const isMissed = answer.reason === 'no_jwt' && this.#hasUser();
      return { ok: false, reason: answer.reason, ...(isMissed && { isMissed }) };
    }
    const rows = rowsIn(answer.data);
    // An empty list is a good answer with no events; only data in which no list is found becomes
    // `bad_response`.
    return rows ? { ok: true, events: EVENTS.parse(rows) } : { ok: false, reason: 'bad_response' };
  }
}
