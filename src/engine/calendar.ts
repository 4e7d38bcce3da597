/** What the main process and the engine say to each other about calendars. */

export interface CalendarAccountWire {
  account_id: string;
  provider: 'caldav' | 'proton';
  write_enabled: boolean;
  email: string | null;
  display_name: string | null;
}

export interface CalendarAccountRow extends CalendarAccountWire {
  /** Whether the server tells guests and organisers by itself. Absent until it was asked. */
  sends_invitations?: boolean;
  /** By which the server knows the owner of the calendars, the usual one first. Absent where it tells none. */
  addresses?: string[];
}

export interface CalendarCredential {
  username: string;
  password: string;
  auth_header?: string;
}

/** The names under which an account's `config_json` says where its calendars lie. */
export const CALDAV_CONFIG_URL_KEY = 'calendar_url';
export const PROTON_CONFIG_URL_KEY = 'ics_feed_url';

/** What may stand at the end of that address, for the engine alone. */
export const ADDRESS_MARKS = {
  /** Its server leaves out changes: all is read anew, and from then on every version compared. */
  full: '#tavren-full',
  /** The link alone opens this feed. */
  public: '#tavren-public',
} as const;
/** Says the same as the latter, in the place of a password. */
export const PUBLIC_FEED_PASSWORD = 'public';

export interface CalendarAttendee {
  email: string;
  name: string | null;
  /** As calendars say it, such as "ACCEPTED". In a change, null leaves the answer as it is. */
  status: string | null;
}

/**
 * One event, or one meeting of a series, which has an id of its own. In a change, the engine compares it with the row that it
 * gave before, and touches only what differs.
 */
export interface CalendarEventWire {
  event_id: string;
  account_id: string;
  subject: string;
  /** In UTC. Whole days run from midnight to midnight in UTC, whatever the zone: they are dates, not moments. */
  start: string;
  /** The first moment after it. */
  end: string;
  all_day: boolean;
  organizer_email: string | null;
  location: string | null;
  show_as: string;
  attendees: CalendarAttendee[];
  etag: string | null;
  sequence: number;
  notes?: string;

  /** From here on in answers only: one meeting of a series. */
  repeats?: true;
  /** How many are invited, where not all of them are listed. */
  attendee_count?: number;
  /** Its calendar takes no changes from this user. */
  read_only?: true;
}

/** Refusals that the windows have words for. What else stops a change is a sentence of the engine's. */
export const CALENDAR_REFUSALS = {
  /** The version that the change was made from is not the latest. That one is in the store by now. */
  changed: 'refused: somebody else has changed this event',
  gone: 'not_found: this event is no longer in its calendar',
  /** The line broke, and the server can't be asked what became of the change. */
  unsure: 'offline: nobody knows whether the calendar server has saved this',
  writes_off: 'refused: changes are switched off for this calendar',
} as const;
