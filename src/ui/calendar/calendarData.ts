/** What comes over the bridge, in the forms that the calendar's views use. */
import type { CalendarWriteAccount, PlatformCalendarEvent } from '../../../bridge/calendar.ts';
import type { CalendarEventWire } from '../../engine/calendar.ts';
import { isOwnAddress } from '../../shared/calendarOwner.ts';
import type { DisplayAttendee, DisplayEvent } from './types.ts';

export const isWritable = ({ writeEnabled, readOnlyProvider }: CalendarWriteAccount): boolean =>
  writeEnabled && !readOnlyProvider;

/** As whom the owner of the calendar was invited. */
export const ownGuest = (
  { attendees }: Pick<DisplayEvent, 'attendees'>,
  account: CalendarWriteAccount,
): DisplayAttendee | undefined => attendees.find(({ email }) => isOwnAddress(account, email));

/** `account` is the calendar account that it came from. Events of a mailbox's own calendar have none. */
export function wireToDisplayEvent(record: CalendarEventWire, account?: CalendarWriteAccount): DisplayEvent {
  const { attendees } = record;
  return {
    eventId: record.event_id,
    account: record.account_id,
    provider: account?.provider ?? '',
    title: record.subject,
    location: record.location,
    organizer: record.organizer_email,
    startTime: record.start,
    endTime: record.end,
    isAllDay: record.all_day,
    attendees,
    attendeeCount: record.attendee_count ?? attendees.length,
    notes: record.notes ?? '',
    etag: record.etag,
    localAccountId: account?.accountId ?? null,
    repeats: record.repeats === true,
    isReadOnly: record.read_only === true,
    source: 'local',
  };
}

export const platformToDisplayEvent = (event: PlatformCalendarEvent): DisplayEvent => ({
  ...event,
  attendees: [],
  attendeeCount: 0,
  notes: '',
  etag: null,
  localAccountId: null,
  repeats: false,
  isReadOnly: true,
  source: 'platform',
});
