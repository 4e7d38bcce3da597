/** What pages and the main process say to each other about calendars. */
import type { AccountId } from '../src/engine/accounts.ts';
import type { CalendarEventWire } from '../src/engine/calendar.ts';
import type { CalendarResponse } from './sending.ts';

export interface CalendarWriteAccount {
  accountId: AccountId;
  provider: string;
  writeEnabled: boolean;
  email: string | null;
  displayName: string | null;
  /** It can never be changed from here. */
  readOnlyProvider: boolean;
  /** Whether its server tells guests and organisers by itself. Absent while nobody knows. */
  sendsInvitations?: boolean;
  /** By which its server knows the owner, the usual one first. Absent where it tells none. */
  addresses?: readonly string[];
}

export interface CalendarWriteEventInput {
  /** Of a new event from the opening of its composer on, so that a second try is the same event. */
  eventId?: string;
  subject: string;
  /** With the offset by which it was typed; whole days in UTC. */
  start: string;
  end: string;
  allDay?: boolean;
  location?: string;
  organizerEmail?: string;
  attendees?: { email: string; name?: string; status?: string }[];
  notes?: string;
  /** The version that the change was made from. */
  etag?: string | null;
}

/** What every change of a calendar carries: the user's yes to exactly this change. */
interface ConfirmedCalendarChange {
  accountId: AccountId;
  operationId: string;
  intentToken: string;
}

export type CreateEventRequest = ConfirmedCalendarChange & { event: CalendarWriteEventInput };
export type UpdateEventRequest = CreateEventRequest & { eventId: string };
export type DeleteEventRequest = ConfirmedCalendarChange & { eventId: string; etag?: string | null };
export type RsvpRequest = ConfirmedCalendarChange & {
  eventId: string;
  response: CalendarResponse;
  attendeeEmail?: string;
};

type Refused = { ok: false; reason: string };

export type CalendarAccountsAnswer = { ok: true; accounts: CalendarWriteAccount[] } | Refused;
export type CalendarAccountAnswer = { ok: true; account: CalendarWriteAccount } | Refused;
/** With the event as it is stored now, where there still is one. */
export type CalendarChangeAnswer = { ok: true; event: CalendarEventWire | null } | Refused;
export type RemoveCalendarAnswer = { ok: true; accountId: AccountId } | Refused;

export interface AddCalendarAccountRequest {
  provider: string;
  calendarUrl: string;
  email?: string;
  displayName?: string;
  username?: string;
  password?: string;
  credential?: unknown;
  writeEnabled?: boolean;
}

/** Moments as text or in epoch milliseconds. */
export interface CalendarPeriod {
  since?: string | number;
  until?: string | number;
  limit?: number;
}

export type LocalEventsAnswer = { ok: true; events: CalendarEventWire[] } | Refused;

export interface PlatformCalendarEvent {
  eventId: string;
  /** Together with the id it names the event: other accounts may have one with the same id. */
  account: string;
  provider: string;
  title: string;
  location: string | null;
  organizer: string | null;
  /** In UTC. Whole days run from midnight to midnight in UTC, and stay on their day in every zone. */
  startTime: string;
  endTime: string;
  isAllDay: boolean;
}

export type PlatformCalendarAnswer =
  | { ok: true; events: PlatformCalendarEvent[] }
  /** `isMissed`: there is no sign-in, though nobody has signed out. Its user counts on these calendars. */
  | (Refused & { isMissed?: true });
