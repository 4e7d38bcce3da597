/** Calendars as Microsoft Graph has them. A view of a calendar tells each meeting of a series by itself. */
import { createHash } from 'node:crypto';
import { htmlText } from '../../engine/mime/htmlText.ts';
import { invalid, inUtc, notFound, paged, scopes, type ZonedTime } from './microsoftAnswers.ts';
import type { Answer, Call, Route } from './settingsSite.ts';

export interface MicrosoftEvent {
  id: string;
  start: ZonedTime;
  end: ZonedTime;
  /** Then both are midnights of their zone, and stay so in every other. */
  isAllDay?: boolean;
  body?: { contentType: 'html' | 'text'; content: string };
  /**
   * Whatever else an event holds goes into the answer as it stands, unless $select leaves it out.
   */
  [field: string]: unknown;
}

export interface MicrosoftCalendar {
  id: string;
  name: string;
  isDefaultCalendar?: boolean;
  owner?: { name: string; address: string };
  events: MicrosoftEvent[];
}

/**
 * The names that $select may ask for in a calendar view. One that is missing here gets the whole
 * request refused, even if an event holds such a field.
 */
const EVENT_FIELDS = new Set(
  ['attendees', 'body', 'bodyPreview', 'changeKey', 'end', 'iCalUId', 'id', 'isAllDay', 'isCancelled'].concat(
    ['isOrganizer', 'lastModifiedDateTime', 'location', 'locations', 'organizer', 'responseStatus', 'sensitivity'],
    ['seriesMasterId', 'showAs', 'start', 'subject', 'type', 'webLink'],
  ),
);
/**
 * 1825 days, which is five years of 365. A window of exactly this length still passes.
 */
const LONGEST_VIEW_MS = 1825 * 24 * 60 * 60_000;

/**
 * The first 23 characters end with the milliseconds, "2030-01-07T08:00:00.000", which drops the
 * four padding digits before parsing. The zone of a stored event must be one that `inUtc` knows,
 * or this throws.
 */
const momentOf = (time: ZonedTime) => Date.parse(`${inUtc(time)!.dateTime.slice(0, 23)}Z`);

/** As the headers of a request want it. They hold for that request alone, not for the next page. */
function told(event: MicrosoftEvent, { headers }: Call): object {
  // The header may be absent, one string or several, and becomes one string to search in.
  const prefer = [headers.prefer ?? []].flat().join();
  const zone = /outlook\.timezone="([^"]+)"/.exec(prefer)?.[1] ?? 'UTC';
  const inZone = (time: ZonedTime): ZonedTime => {
    // Only the name of the zone changes here. Converting the time would move midnight to another
    // hour, and the event would no longer cover whole days.
    if (event.isAllDay) return { ...time, timeZone: zone };
    if (zone !== 'UTC') throw new Error('This stand-in tells times in UTC alone.');
    return inUtc(time)!;
  };
  const wantsText = /outlook\.body-content-type="text"/.test(prefer);
  const { contentType = 'html', content = '' } = event.body ?? {};
  // Order matters: the defaults stand before the event, so its own values win, while start, end
  // and body stand after it, so the converted ones win. The change key is a hash of the stored
  // event, so it does not depend on the headers.
  return {
    type: 'singleInstance',
    isAllDay: false,
    isCancelled: false,
    showAs: 'busy',
    changeKey: createHash('sha256').update(JSON.stringify(event)).digest('base64').slice(0, 24),
    ...event,
    start: inZone(event.start),
    end: inZone(event.end),
    body: wantsText && contentType === 'html' ? { contentType: 'text', content: htmlText(content) } : event.body,
  };
}

/**
 * The one part of a mailbox that these routes read, which lets them work with any mailbox type
 * that has calendars.
 */
interface Holder {
  calendars: MicrosoftCalendar[];
}

/** `route` knows where mailboxes lie. */
export const calendarRoutes = <Mailbox extends Holder>(
  route: (at: string, needed: string[], answer: (mailbox: Holder, call: Call) => Answer) => Route<Mailbox>,
): Route<Mailbox>[] => [
  route('GET calendars', scopes('Calendars.Read'), ({ calendars }, call) =>
    paged(calendars, call, (calendar) => ({ ...calendar, events: undefined })),
  ),
  route('GET calendars/(?<id>[^/]+)/calendarView', scopes('Calendars.Read'), ({ calendars }, call) => {
    const { query, named } = call;
    const calendar = calendars.find(({ id }) => id === named.id);
    if (!calendar) return notFound;
    const [from, until] = ['startDateTime', 'endDateTime'].map((name) => Date.parse(query.get(name) ?? ''));
    // A missing or unreadable bound is NaN, which fails the comparison and is refused here, as is
    // a window whose ends are equal or swapped.
    if (!(from! < until!)) return invalid('This request requires a time window specified by the query string.');
    if (until! - from! > LONGEST_VIEW_MS) return invalid('The requested calendar view is too long.');
    const unknown = query
      .get('$select')
      ?.split(',')
      .find((name) => !EVENT_FIELDS.has(name));
    if (unknown) return invalid(`Could not find a property named '${unknown}' on type 'microsoft.graph.event'.`);
    // Overlap is enough, but touching is not. For a window from 9:00 to 10:00, a meeting from 8:30
    // to 9:30 is shown, and one from 8:00 to 9:00 is not.
    const shown = calendar.events.filter(({ start, end }) => momentOf(end) > from! && momentOf(start) < until!);
    return paged(shown, call, (event) => told(event, call));
  }),
];
