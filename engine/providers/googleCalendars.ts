/** Google's calendars. Each meeting of a series comes by itself. */
import * as z from 'zod/mini';
import type { ProviderEvent } from '../store/calendarTypes.ts';
import type { Period } from '../store/calendarTimes.ts';
import { ServerFailure } from '../types.ts';
import type { CalendarNews, ProviderCalendars, ReadCalendar } from './calendars.ts';
import { providerEvent } from './eventWords.ts';
import { googlePages } from './google.ts';
import type { Road } from './road.ts';

const SCOPE = 'https://www.googleapis.com/auth/calendar.readonly';
const CALENDARS = 'https://www.googleapis.com/calendar/v3';

const text = z.optional(z.string());
const flag = z.optional(z.boolean());
// Without its kind, any answer with nothing in it would be a calendar without events.
const LIST = z.object({
  kind: z.literal('calendar#calendarList'),
  items: z._default(z.array(z.object({ id: z.string(), primary: flag, selected: flag, hidden: flag })), []),
  nextPageToken: text,
});
const TIME = z.optional(z.object({ date: text, dateTime: text }));
const EVENT = z.object({
  id: z.string(),
  status: text,
  summary: text,
  location: text,
  description: text,
  eventType: text,
  transparency: text,
  recurringEventId: text,
  organizer: z.optional(z.object({ email: text })),
  start: TIME,
  end: TIME,
  attendees: z.optional(z.array(z.object({ email: text, displayName: text, responseStatus: text }))),
});
type Event = z.infer<typeof EVENT>;
const EVENTS = z.object({
  kind: z.literal('calendar#events'),
  items: z._default(z.array(EVENT), []),
  nextPageToken: text,
  nextSyncToken: text,
});
const FIELDS =
  'kind,nextPageToken,nextSyncToken,items(id,status,summary,location,description,eventType,transparency,recurringEventId,' +
  'organizer(email),start(date,dateTime),end(date,dateTime),attendees(email,displayName,responseStatus))';
/** The engine answers nothing while it reads a page. */
const PAGE_SIZE = '200';

/** By then the events that have come into the period since are worth a whole reading. */
const MARK_MS = 7 * 24 * 60 * 60_000;

export function googleCalendars(road: Road): ProviderCalendars {
  const pages = (calendar: string, query: Record<string, string>) =>
    googlePages(
      road,
      `${CALENDARS}/calendars/${encodeURIComponent(calendar)}/events`,
      { singleEvents: 'true', maxResults: PAGE_SIZE, fields: FIELDS, ...query },
      EVENTS,
    );

  async function readWhole(calendar: string, period: Period): Promise<CalendarNews> {
    const [timeMin, timeMax] = [period.fromMs, period.untilMs].map((ms) => new Date(ms).toISOString());
    const changed: ProviderEvent[] = [];
    let mark: string | undefined;
    for await (const { items, nextSyncToken } of pages(calendar, { timeMin: timeMin!, timeMax: timeMax! })) {
      changed.push(...items.flatMap((item) => eventOf(item, period) ?? []));
      mark = nextSyncToken;
    }
    return { changed, now: { period, mark, versions: new Map(changed.map(({ eventId }) => [eventId, ''])) } };
  }

  /** Undefined where only a whole reading tells what has become of the calendar. */
  async function readChanges(calendar: string, before: ReadCalendar): Promise<CalendarNews | undefined> {
    if (!before.mark) return undefined;
    const versions = new Map(before.versions);
    const changed: ProviderEvent[] = [];
    let mark: string | undefined;
    try {
      for await (const { items, nextSyncToken } of pages(calendar, { syncToken: before.mark })) {
        for (const item of items) {
          const event = eventOf(item, before.period);
          // Of a series that was changed as a whole, not every meeting that is gone has to be told.
          if (item.recurringEventId || (!event && !versions.has(item.id))) return undefined;
          if (event) changed.push(event);
          if (event) versions.set(item.id, '');
          else versions.delete(item.id);
        }
        mark = nextSyncToken;
      }
    } catch (error) {
      // Google keeps marks for a while only.
      if (error instanceof ServerFailure && ['refused', 'not_found'].includes(error.kind)) return undefined;
      throw error;
    }
    return { changed, now: { period: before.period, mark, versions } };
  }

  return {
    async list() {
      await road.requireScope(SCOPE);
      const address = `${CALENDARS}/users/me/calendarList`;
      const query = { maxResults: '250', fields: 'kind,nextPageToken,items(id,primary,selected,hidden)' };
      const all: z.infer<typeof LIST>['items'] = [];
      for await (const { items } of googlePages(road, address, query, LIST)) all.push(...items);
      return all
        .filter(({ selected, hidden }) => selected && !hidden)
        .sort((one, other) => Number(other.primary ?? false) - Number(one.primary ?? false))
        .map(({ id }) => id);
    },

    async read(calendar, period, before) {
      const isRecent = before && period.fromMs - before.period.fromMs < MARK_MS;
      return (isRecent && (await readChanges(calendar, before))) || readWhole(calendar, period);
    },
  };
}

/** Undefined for what does not take place within the period. */
function eventOf(item: Event, { fromMs, untilMs }: Period): ProviderEvent | undefined {
  const { id, status, eventType, start, end, organizer, attendees = [] } = item;
  // Where somebody works on which day is told as an event too.
  if (status === 'cancelled' || eventType === 'workingLocation') return undefined;
  const event = providerEvent({
    id,
    title: item.summary,
    place: item.location,
    notes: item.description,
    organizer: organizer?.email,
    guests: attendees.map(({ email, displayName: name, responseStatus: answer }) => ({ email, name, answer })),
    showAs: item.transparency === 'transparent' ? 'free' : status === 'tentative' ? 'tentative' : 'busy',
    isOfSeries: item.recurringEventId !== undefined,
    isWholeDay: start?.date !== undefined,
    startMs: Date.parse(start?.date ?? start?.dateTime ?? ''),
    endMs: Date.parse(end?.date ?? end?.dateTime ?? ''),
  });
  return event && event.endMs > fromMs && event.startMs < untilMs ? event : undefined;
}
