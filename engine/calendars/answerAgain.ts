/** An answer to an invitation is the one change that may be given to a version that its user has not seen. */
import type { CalendarAttendee, CalendarEventWire } from '../../src/engine/calendar.ts';
import { changeBetween, isAnswer } from './eventChange.ts';

/** The newest row with the answers that `after` gives and `before` does not. Null when they differ in anything else. */
export function answerAgain(
  before: CalendarEventWire,
  after: CalendarEventWire,
  newest: CalendarEventWire,
): CalendarEventWire | null {
  const change = changeBetween(before, after);
  if (!isAnswer(change)) return null;
  const attendees = new Map<string, CalendarAttendee>();
  for (const guest of newest.attendees) attendees.set(guest.email.toLowerCase(), guest);
  for (const { email, name, status } of [...change.changedGuests, ...change.newGuests]) {
    attendees.set(email, { name, ...attendees.get(email), email, status });
  }
  return { ...newest, attendees: [...attendees.values()] };
}
