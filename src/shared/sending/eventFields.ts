/**
 * Reads an event as a page or the assistant wrote it. The question to the user and the change that follows it both read it
 * here, so that they mean the same.
 */
import { isFilledText, isRecord } from '../../../bridge/values.ts';
import type { CalendarAttendee } from '../../engine/calendar.ts';
import {
  cleanEventText,
  isPlausibleEmail,
  MAX_EVENT_ATTENDEES,
  MAX_GUEST_NAME,
  MAX_GUEST_STATUS,
} from '../calendarLimits.ts';

export const MAX_EMAIL = 254;

/** Null for what is no text, or holds none. */
export function sanitizeText(value: unknown, most: number, hasLines = false): string | null {
  return typeof value === 'string' ? cleanEventText(value, most, hasLines) || null : null;
}

/** Pages write `allDay`, the assistant writes it as the engine does. */
export const isWholeDays = (event: Record<string, unknown>): boolean => (event['allDay'] ?? event['all_day']) === true;

/** Whoever is invited: the first who have an address, as many as an event may have. */
export function sanitizeAttendees(value: unknown): CalendarAttendee[] {
  const attendees: CalendarAttendee[] = [];
  for (const item of Array.isArray(value) ? (value as unknown[]) : []) {
    if (attendees.length === MAX_EVENT_ATTENDEES) break;
    if (!isRecord(item) || !isFilledText(item['email']) || !isPlausibleEmail(item['email'])) continue;
    attendees.push({
      email: item['email'].trim().toLowerCase(),
      name: sanitizeText(item['name'], MAX_GUEST_NAME),
      status: sanitizeText(item['status'], MAX_GUEST_STATUS),
    });
  }
  return attendees;
}
