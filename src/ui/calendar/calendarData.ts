/** What comes over the bridge, in the forms that the calendar's views use. */
import type { CalendarWriteAccount, PlatformCalendarEvent } from '../../../bridge/calendar.ts';
import type { AccountId } from '../../engine/accounts.ts';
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

/** By its id; nothing for what is no mailbox. */
export type AddressOf = (accountId: AccountId) => string | undefined;

/** `account` is the calendar account that it came from. Events of a mailbox's own calendar have none. */
export function wireToDisplayEvent(
  record: CalendarEventWire,
  account?: CalendarWriteAccount,
  addressOf?: AddressOf,
): DisplayEvent {
  const { attendees } = record;
  const owner = account ?? { email: addressOf?.(record.account_id) ?? null };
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
    isDeclined: attendees.some(
      ({ email, status }) => status?.toUpperCase() === 'DECLINED' && isOwnAddress(owner, email),
    ),
    source: 'local',
  };
}

/**
 * What only the cloud knows. Where this computer reads a mailbox's calendars from their provider, the same events come from the
 * cloud as well, under other ids and with the mailbox's address in place of its id.
 */
export function onlyInCloud(
  ofCloud: readonly DisplayEvent[],
  records: readonly CalendarEventWire[],
  addressOf: AddressOf = () => undefined,
): readonly DisplayEvent[] {
  if (ofCloud.length === 0) return ofCloud;
  const accountIds = new Set(records.map((record) => record.account_id));
  const readHere = new Set([...accountIds].map((accountId) => addressOf(accountId)?.toLowerCase()));
  return ofCloud.filter(({ account }) => !readHere.has(account.toLowerCase()));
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
  isDeclined: false,
  source: 'platform',
});
