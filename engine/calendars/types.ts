/**
 * What the parts that keep calendars know of each other. `calendarObject.ts` reads and changes the file of an event, `caldav.ts`
 * and `feed.ts` speak to those who serve such files, `../store/calendars.ts` keeps what they said, `calendars.ts` brings all
 * of them together.
 */
import type { EventContent, Occurrence, ServedCalendar, ServedObject } from '../store/calendarTypes.ts';

/** The file of an event, read. It holds one event, with what differs in single meetings of its series. */
export interface CalendarObject {
  uid: string;
  isSeries: boolean;
  /** Its times follow the clock of this computer, whichever zone that is in. */
  isFloating: boolean;
  contents: EventContent[];
  /** Those that touch the period, in order. A series that takes place more often than anybody can see is cut off. */
  occurrences(fromMs: number, untilMs: number): Occurrence[];
}

export interface CalendarChanges {
  changed: ServedObject[];
  gone: string[];
}

/** Reads the calendars of one account. Everything here rejects with `ServerFailure`. */
export interface CalendarSource {
  /** One request, once it is known where they are. */
  list(): Promise<ServedCalendar[]>;
  /** Whether the server tells guests and organisers by itself, once it was heard. */
  sendsInvitations(): boolean | undefined;
  /**
   * What is different there now. `known` holds the versions that we have. It comes in parts that are small enough to be taken at
   * once, and ends only when all of it was told: then the calendar is as `since` of the next call, which it returns, says.
   */
  changes(
    calendar: ServedCalendar,
    since: string | null,
    known: ReadonlyMap<string, string>,
  ): AsyncGenerator<CalendarChanges, string | null>;
}

/** Whose calendars can be changed too. */
export interface WritableSource extends CalendarSource {
  /** Null when it is not there. */
  read(url: string): Promise<ServedObject | null>;
  /**
   * Writes over this version, or a new file where `etag` is null. False when somebody else was faster: nothing was written.
   * Whether a broken line came before or after the writing, `read` tells.
   */
  write(url: string, ics: string, etag: string | null): Promise<boolean>;
  /** The same for its deletion. One that is gone already counts as deleted. */
  remove(url: string, etag: string): Promise<boolean>;
}
