/**
 * The events of calendars that people have linked in the cloud, by the address at Tavren:
 *
 *     cloud.calendars.events['ann@tavren.example'] = [{ event_id: 'e1', account: 'alice@gmail.com', … }];
 */
import { inEnvelope, type Routes } from './routes.ts';

export interface CloudEvent {
  event_id: string;
  /** The address of the mailbox that it comes with. */
  account: string;
  provider: string;
  title: string;
  start_time: string;
  end_time: string;
  is_all_day?: boolean;
  location?: string | null;
  organizer?: string | null;
}

export function createCalendars() {
  const events: Record<string, CloudEvent[]> = {};
  const routes: Routes = {
    'GET /api/v1/calendar/events'({ person, query }) {
      const [sinceMs, untilMs] = ['since', 'until'].map((name) => Date.parse(query.get(name) ?? ''));
      const found = (events[person] ?? [])
        .filter((event) => !(Date.parse(event.end_time) <= sinceMs!) && !(Date.parse(event.start_time) >= untilMs!))
        .sort((one, other) => Date.parse(one.start_time) - Date.parse(other.start_time));
      return inEnvelope({ items: found.slice(0, Number(query.get('limit') ?? 100)), total: found.length });
    },
  };
  return { events, routes };
}
