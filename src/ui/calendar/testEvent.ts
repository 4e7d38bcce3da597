/** For tests: an event as the engine tells it. Its title is its id. */
import type { CalendarEventWire } from '../../engine/calendar.ts';

export const testEvent = (
  event_id: string,
  more: Pick<CalendarEventWire, 'start' | 'end'> & Partial<CalendarEventWire>,
): CalendarEventWire => ({
  event_id,
  account_id: 'cal:a',
  subject: event_id,
  all_day: false,
  organizer_email: null,
  location: null,
  show_as: 'busy',
  attendees: [],
  etag: '1',
  sequence: 0,
  ...more,
});
