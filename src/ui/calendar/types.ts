/** An event as the calendar shows it, whoever told it. */
import type { PlatformCalendarEvent } from '../../../bridge/calendar.ts';
import type { AccountId } from '../../engine/accounts.ts';

export interface DisplayAttendee {
  email: string;
  name: string | null;
  /** As calendars say it, such as "ACCEPTED". */
  status: string | null;
}

export interface DisplayEvent extends PlatformCalendarEvent {
  attendees: readonly DisplayAttendee[];
  /** How many are invited, where not all of them are listed. */
  attendeeCount: number;
  notes: string;
  /** Of events on this computer: the version that a change is made from. */
  etag: string | null;
  /** Only in events of a calendar account that has an address of its own: those can be changed. */
  localAccountId: AccountId | null;
  /** One meeting of a series: a change concerns it alone. */
  repeats: boolean;
  isReadOnly: boolean;
  /** The owner of the calendar does not attend. */
  isDeclined: boolean;
  source: 'platform' | 'local';
}
