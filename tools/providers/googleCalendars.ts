/** Google's calendars, as its interface tells them: each meeting of a series by itself. */
import { createChangingList, failure, invalid, notFound, ok, scope } from './googleAnswers.ts';
import type { Answer, Call, Route } from './settingsSite.ts';

/** A day of the calendar, or a moment with its offset. */
type GoogleTime = { date: string } | { dateTime: string; timeZone?: string };

/**
 * Whatever else an event carries counts too: the list of changes compares the JSON text of the
 * whole event, so an edit to any field that JSON shows is told as a change.
 */
export interface GoogleEvent {
  id: string;
  start: GoogleTime;
  /** The first day or moment after it. */
  end: GoogleTime;
  [field: string]: unknown;
}

/**
 * The object itself is the key under which its reading tokens are kept, so a change should be made
 * in place; a new object with the same `id` starts with no known tokens.
 */
export interface GoogleCalendar {
  id: string;
  summary: string;
  accessRole: 'owner' | 'writer' | 'reader' | 'freeBusyReader';
  primary?: true;
  /** Whether Google's own page shows its events, and lists it at all. */
  selected?: boolean;
  hidden?: boolean;
  /** It is listed, and that is all. */
  isClosed?: boolean;
  events: GoogleEvent[];
  /** Refuses what it gave before as a sign of how far somebody has read. */
  hasForgotten?: boolean;
}

const EVENT_FIELDS = ['attendees', 'attendeesOmitted', 'created', 'creator', 'description', 'end', 'etag'].concat(
  ['eventType', 'hangoutLink', 'htmlLink', 'iCalUID', 'id', 'kind', 'location', 'organizer', 'originalStartTime'],
  ['recurringEventId', 'sequence', 'start', 'status', 'summary', 'transparency', 'updated', 'visibility'],
);
/**
 * One flat set for all depths: a name is accepted wherever it stands in the mask, and one that is
 * missing here turns the whole request into a 400.
 */
const KNOWN_FIELDS = new Set(
  [...EVENT_FIELDS, 'items', 'nextPageToken', 'nextSyncToken', 'timeZone', 'accessRole', 'primary', 'selected'].concat([
    'hidden',
    'date',
    'dateTime',
    'email',
    'displayName',
    'self',
    'responseStatus',
    'resource',
    'optional',
  ]),
);

/** What is left of an answer of which only some fields were asked for, as "items(id,start(date)),nextPageToken". */
function masked(value: unknown, fields: string): unknown {
  // A mask goes through a list to each of its elements, so "items(id)" needs no sign that `items`
  // is a list.
  if (Array.isArray(value)) return value.map((one) => masked(one, fields));
  if (typeof value !== 'object' || value === null) return value;
  const shown: Record<string, unknown> = {};
  // Matches a name and, if there is one, what its parentheses hold, which may contain one more
  // pair. "items(id,start(date)),nextPageToken" gives `items` with "id,start(date)", then
  // `nextPageToken` with nothing, which is shown whole.
  for (const [, name = '', within] of fields.matchAll(/(\w+)(?:\(((?:[^()]|\([^()]*\))*)\))?/g)) {
    const field = (value as Record<string, unknown>)[name];
    if (field !== undefined) shown[name] = within === undefined ? field : masked(field, within);
  }
  return shown;
}

function answered(body: Record<string, unknown>, { query }: Call): Answer {
  const fields = query.get('fields');
  if (fields === null) return ok(body);
  const unknown = fields.match(/\w+/g)?.find((name) => !KNOWN_FIELDS.has(name));
  return unknown ? invalid(`Invalid field selection ${unknown}`) : ok(masked(body, fields));
}

/**
 * A bare day is read as midnight UTC, so "2024-05-01" is the same moment as
 * "2024-05-01T00:00:00Z".
 */
const momentOf = (time: GoogleTime) => Date.parse('date' in time ? time.date : time.dateTime);
/**
 * Seconds and an offset are required: "2024-05-01T10:00:00Z" passes, the same without "Z" does
 * not.
 */
const HAS_OFFSET = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(?:\.\d+)?(?:Z|[+-]\d\d:\d\d)$/;

export function calendarRoutes(): Route<{ calendars: GoogleCalendar[] }>[] {
  const scopes = [scope('calendar.readonly')];
  const lists = new WeakMap<GoogleCalendar, ReturnType<typeof newList>>();
  const newList = () =>
    createChangingList<GoogleEvent>(
      ({ id }) => id,
      // Nothing else is left of it.
      ({ id }) => ({ id, status: 'cancelled' }) as unknown as GoogleEvent,
    );
  const listOf = (calendar: GoogleCalendar) => {
    // A new list knows no tokens, so those for pages and those for changes are all refused from
    // then on.
    if (!lists.has(calendar) || calendar.hasForgotten) lists.set(calendar, newList());
    // Forgetting happens once. If the flag stayed, the tokens of the next answer would be lost
    // again too.
    delete calendar.hasForgotten;
    return lists.get(calendar)!;
  };

  return [
    {
      at: /^GET \/calendar\/v3\/users\/me\/calendarList$/,
      scopes,
      answer({ calendars }, call) {
        const size = Math.min(250, Number(call.query.get('maxResults') ?? 100));
        const listed = calendars.filter(({ hidden }) => !hidden || call.query.get('showHidden') === 'true');
        // Here a page token is just the index to go on from. Of three calendars with
        // `maxResults=2`, the first answer carries "2", and the second starts there and carries
        // none.
        const start = Number(call.query.get('pageToken') ?? 0);
        const items = listed.slice(start, start + size).map((calendar) => ({ ...calendar, events: undefined }));
        const rest = listed.length > start + size ? { nextPageToken: String(start + size) } : {};
        return answered({ kind: 'calendar#calendarList', ...rest, items }, call);
      },
    },
    {
      at: /^GET \/calendar\/v3\/calendars\/(?<calendar>[^/]+)\/events$/,
      scopes,
      answer({ calendars }, call) {
        const { query, named } = call;
        const calendar = calendars.find(({ id }) => id === named.calendar);
        if (!calendar || calendar.isClosed) return notFound;
        if (query.get('singleEvents') !== 'true') return invalid('This stand-in knows no series as a whole.');
        const [from, until] = [query.get('timeMin'), query.get('timeMax')];
        // `??` passes over null only, so this is null just when all three parameters are missing.
        if (query.has('syncToken') && (from ?? until ?? query.get('orderBy')) !== null)
          return invalid('Sync token cannot be used with these parameters.');
        if ([from, until].some((bound) => bound !== null && !HAS_OFFSET.test(bound))) return invalid('Bad Request');
        const size = Math.min(2500, Number(query.get('maxResults') ?? 250));
        // Keeps what overlaps the period. As an end is exclusive, a meeting from 9 to 10 is not
        // shown for a period that starts at 10 or ends at 9.
        const shown = calendar.events.filter(
          ({ start, end }) =>
            (from === null || momentOf(end) > Date.parse(from)) &&
            (until === null || momentOf(start) < Date.parse(until)),
        );
        // What changes outside of the period that was asked for at first is told too.
        const page = listOf(calendar)(calendar.events, shown, size, query);
        if (page === 'pageToken') return invalid('Invalid page token value.');
        if (page === 'syncToken') {
          const message = 'Sync token is no longer valid, a full sync is required.';
          return failure(410, 'GONE', 'fullSyncRequired', message);
        }
        // The event is spread last, so the "cancelled" of a deleted one wins over "confirmed".
        const items = page.items.map((event) => ({ kind: 'calendar#event', status: 'confirmed', ...event }));
        return answered({ kind: 'calendar#events', accessRole: calendar.accessRole, ...page, items }, call);
      },
    },
  ];
}
