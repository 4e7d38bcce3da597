/** What the store keeps of calendars, as those who read them hand it over. */
import type { CalendarEventWire } from '../../src/engine/calendar.ts';
import type { StretchTimes } from './calendarTimes.ts';

/** Where a server has the calendars of an account, and which of the possible user names it knows. */
export interface CalendarPlace {
  url: string;
  /** It is one calendar itself, and the user wants no other. */
  isCalendar: boolean;
  /** By which the server knows its owner, the usual one first. Absent until that was heard. */
  addresses?: readonly string[];
  login: number;
}

/** A calendar as its server lists it. */
export interface ServedCalendar {
  url: string;
  /** New events go there. */
  isDefault: boolean;
  isReadOnly: boolean;
  /** Differs once anything in it has changed; null where the server tells nothing of the kind. */
  mark: string | null;
}

export interface ServedObject {
  url: string;
  /** Names this version of it. */
  etag: string;
  ics: string;
}

/** What a row tells of an event beside where it lies and when it takes place. */
export type EventContent = Omit<CalendarEventWire, 'event_id' | 'account_id' | 'start' | 'end' | 'etag' | 'read_only'>;

/** One time that an event takes place. Whole days run from midnight to midnight in UTC. */
export interface Occurrence {
  /** Which of the contents it shows. */
  content: number;
  /** What names it within its series, such as "20270105T080000Z" or "20270105"; empty for an event that takes place once. */
  recurrence: string;
  startMs: number;
  /** The first moment after it; never before `startMs`. */
  endMs: number;
}

/** What the file of an event tells, as the store keeps it. */
export interface EventFile {
  uid: string;
  isSeries: boolean;
  /** By whose clock it takes place, where the file names no zone. */
  zone: string | null;
  /** A list of `EventContent`. */
  contentsJson: string;
  /** Those of a series within the periods that were asked for. */
  times: StretchTimes[];
}

/** An event of a provider whose interface tells each meeting of a series by itself. */
export interface ProviderEvent {
  eventId: string;
  content: EventContent;
  startMs: number;
  endMs: number;
}
