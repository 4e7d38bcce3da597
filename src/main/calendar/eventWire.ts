/** Makes of an event that a page wrote the record that the engine stores. */
import type { AccountId } from '../../engine/accounts.ts';
import type { CalendarEventWire } from '../../engine/calendar.ts';
import { MAX_LOCATION, MAX_NOTES, MAX_TITLE } from '../../shared/calendarLimits.ts';
import { isWholeDays, MAX_EMAIL, sanitizeAttendees, sanitizeText } from '../../shared/sending/eventFields.ts';

const DAY_MS = 24 * 60 * 60 * 1000;
const MAX_DATE_TIME = 64;
/** Calendars have four digits for a year. */
const isInCalendars = (time: string) => /^\d{4}-/.test(new Date(time).toISOString());

export type EventWireResult =
  | { ok: true; event: CalendarEventWire }
  | { ok: false; reason: 'subject_required' | 'start_end_required' | 'invalid_datetime' | 'end_before_start' };

/** Whole days in UTC, of which there is at least one. The end is the first midnight after them. */
export function normalizeAllDayInterval(startMs: number, endMs: number): { start: string; end: string } {
  // From 13:00 to 14:00 UTC on 2 March, the start goes down to 2 March 00:00 and the end up to 3
  // March 00:00.
  const firstMs = Math.floor(startMs / DAY_MS) * DAY_MS;
  // When start and end are the same midnight, rounding leaves no length at all; the second value
  // then makes it one day.
  const lastMs = Math.max(Math.ceil(endMs / DAY_MS) * DAY_MS, firstMs + DAY_MS);
  return { start: new Date(firstMs).toISOString(), end: new Date(lastMs).toISOString() };
}

/**
 * The checks run in order and the first failure gives the reason. A timed event keeps its times as
 * the page wrote them, offset included; only whole days are rewritten in UTC.
 */
export function buildEventWire(accountId: AccountId, eventId: string, input: Record<string, unknown>): EventWireResult {
  const subject = sanitizeText(input['subject'], MAX_TITLE);
  if (subject === null) return { ok: false, reason: 'subject_required' };
  const start = sanitizeText(input['start'], MAX_DATE_TIME);
  const end = sanitizeText(input['end'], MAX_DATE_TIME);
  if (start === null || end === null) return { ok: false, reason: 'start_end_required' };
  // A bare date is read as UTC, but a date and time without an offset as local time of this
  // computer.
  const [startMs, endMs] = [Date.parse(start), Date.parse(end)];
  if (Number.isNaN(startMs) || Number.isNaN(endMs)) return { ok: false, reason: 'invalid_datetime' };
  // Equal times pass: an event may have no duration.
  if (endMs < startMs) return { ok: false, reason: 'end_before_start' };

  const isAllDay = isWholeDays(input);
  const period = isAllDay ? normalizeAllDayInterval(startMs, endMs) : { start, end };
  // Must follow the NaN check, since `toISOString` throws on an invalid date. It looks at the
  // rounded period because a whole day on 9999-12-31 ends in year 10000, which is written with a
  // sign and six digits.
  if (!isInCalendars(period.start) || !isInCalendars(period.end)) return { ok: false, reason: 'invalid_datetime' };
  // Without notes the key is left out of the record, while an absent location is stored as null.
  const notes = sanitizeText(input['notes'], MAX_NOTES, true);
  const event: CalendarEventWire = {
    event_id: eventId,
    account_id: accountId,
    subject,
    ...period,
    all_day: isAllDay,
    organizer_email: sanitizeText(input['organizerEmail'], MAX_EMAIL),
    location: sanitizeText(input['location'], MAX_LOCATION),
    show_as: 'busy',
    attendees: sanitizeAttendees(input['attendees']),
    etag: typeof input['etag'] === 'string' ? input['etag'] : null,
    sequence: 0,
    ...(notes !== null && { notes }),
  };
  return { ok: true, event };
}
