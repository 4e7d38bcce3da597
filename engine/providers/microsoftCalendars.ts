/** Microsoft's calendars. A view of one tells each meeting of a series by itself. */
import * as z from 'zod/mini';
import type { ProviderEvent } from '../store/calendarTypes.ts';
import type { Period } from '../store/calendarTimes.ts';
import type { ProviderCalendars } from './calendars.ts';
import { providerEvent } from './eventWords.ts';
import { graphOf, graphPages, IN_UTC, momentOf, readAll, UTC_TIME } from './graph.ts';
import type { Road } from './road.ts';

const SCOPE = 'https://graph.microsoft.com/Calendars.Read';

const word = z.nullish(z.string());
const flag = z.nullish(z.boolean());
const PERSON = z.nullish(z.object({ name: word, address: word }));
const CALENDAR = z.object({ id: z.string(), isDefaultCalendar: flag, owner: PERSON });
/** Enough to see what has changed. */
const VERSION = z.object({ id: z.string(), changeKey: word, isCancelled: flag, start: UTC_TIME, end: UTC_TIME });
/**
 * The keys of this shape, like those of VERSION, are sent as `$select`. A field added here is
 * thereby requested too, so its name has to be one of Graph's.
 */
const EVENT = z.object({
  id: z.string(),
  subject: word,
  location: z.nullish(z.object({ displayName: word })),
  body: z.nullish(z.object({ content: word })),
  organizer: z.nullish(z.object({ emailAddress: PERSON })),
  attendees: z.nullish(z.array(z.object({ emailAddress: PERSON, status: z.nullish(z.object({ response: word })) }))),
  showAs: word,
  seriesMasterId: word,
  isAllDay: flag,
  isCancelled: flag,
  start: UTC_TIME,
  end: UTC_TIME,
});

const MINUTE_MS = 60_000;
const DAY_MS = 24 * 60 * MINUTE_MS;

export function microsoftCalendars(road: Road): ProviderCalendars {
  const address = `${graphOf(road)}/calendars`;
  // UTC_TIME accepts no zone but UTC, so each request for events has to carry the first
  // preference. The second asks for notes as plain text instead of HTML.
  const headers = { prefer: `${IN_UTC}, outlook.body-content-type="text"` };

  // `size` is the length of a page, not a limit: graphPages follows the links to further pages.
  function view<Item extends z.ZodMiniObject>(
    calendar: string,
    { fromMs, untilMs }: Period,
    item: Item,
    size: number,
  ): AsyncGenerator<z.infer<Item>[]> {
    const url = new URL(`${address}/${encodeURIComponent(calendar)}/calendarView`);
    url.searchParams.set('startDateTime', new Date(fromMs).toISOString());
    url.searchParams.set('endDateTime', new Date(untilMs).toISOString());
    url.searchParams.set('$top', String(size));
    url.searchParams.set('$select', Object.keys(item.shape).join(','));
    return graphPages(road, url.href, item, headers);
  }

  return {
    async list() {
      await road.requireScope(SCOPE);
      const all = await readAll(road, `${address}?$top=100&$select=id,isDefaultCalendar,owner`, CALENDAR);
      // The owner of this calendar stands for the user in the filter below. If it is missing or
      // names no owner, only calendars without an owner's address pass that filter.
      const main = all.find(({ isDefaultCalendar }) => isDefaultCalendar);
      // Others may have shown theirs to the user. The permission is for his own.
      const others = all.filter((one) => !one.owner?.address || one.owner.address === main?.owner?.address);
      // The main calendar comes first, and the Set drops its second mention among the others. If
      // there is none, the empty list vanishes in `flat()`.
      return [...new Set([main ?? [], others].flat())].map(({ id }) => id);
    },

    // Reads in two passes: a light one over the whole period for ids and change keys, then a full
    // one only if something is new. A meeting that is cancelled or gone is not reported in
    // `changed`; it is just absent from the new `versions`.
    async read(calendar, period, before) {
      const versions = new Map<string, string>();
      const news: z.infer<typeof VERSION>[] = [];
      for await (const page of view(calendar, period, VERSION, 1000)) {
        for (const event of page) {
          if (event.isCancelled) continue;
          versions.set(event.id, event.changeKey ?? '');
          // Without a change key nothing can be compared, so such a meeting counts as new at each
          // read. Without `before`, all of them do.
          if (!event.changeKey || before?.versions.get(event.id) !== event.changeKey) news.push(event);
        }
      }
      const changed: ProviderEvent[] = [];
      if (news.length > 0) {
        // One look at the time in which all of them lie.
        const firstMs = Math.min(...news.map(({ start }) => momentOf(start))) - MINUTE_MS;
        // The minute on each side keeps meetings at the edge, or without length, inside the
        // window: one from 10:00 to 10:00 is looked for from 9:59 to 10:01.
        const lastMs = Math.max(...news.map(({ end }) => momentOf(end))) + MINUTE_MS;
        // A meeting may reach beyond the period. If the period starts at 9:00 and the meeting at
        // 8:30, the window starts at 9:00, not at 8:29.
        const fromMs = Math.max(period.fromMs, firstMs);
        const untilMs = Math.min(period.untilMs, lastMs);
        // Unchanged meetings in the same window come along, so `changed` can hold more than
        // `news`.
        for await (const page of view(calendar, { fromMs, untilMs }, EVENT, 200))
          changed.push(...page.flatMap(eventOf));
      }
      return { changed, now: { period, versions } };
    },
  };
}

function eventOf(item: z.infer<typeof EVENT>): ProviderEvent[] {
  // The window of the second pass can also contain cancelled meetings that the first one skipped.
  if (item.isCancelled) return [];
  // Whole days are rounded to the nearest midnight in UTC: 22:00 on 4 May and 05:00 on 5 May both
  // become 5 May, 00:00.
  const isWholeDay = item.isAllDay === true;
  // Days come as midnights. Programs have written some by the clock of their own zone: they lie next to the day that is meant.
  const msOf = (time: z.infer<typeof UTC_TIME>) =>
    isWholeDay ? Math.round(momentOf(time) / DAY_MS) * DAY_MS : momentOf(time);
  const event = providerEvent({
    id: item.id,
    title: item.subject,
    place: item.location?.displayName,
    notes: item.body?.content,
    organizer: item.organizer?.emailAddress?.address,
    guests: (item.attendees ?? []).map(({ emailAddress, status }) => ({
      email: emailAddress?.address,
      name: emailAddress?.name,
      answer: status?.response,
    })),
    showAs: item.showAs ?? 'busy',
    isOfSeries: !!item.seriesMasterId,
    isWholeDay,
    startMs: msOf(item.start),
    endMs: msOf(item.end),
  });
  return event ? [event] : [];
}
