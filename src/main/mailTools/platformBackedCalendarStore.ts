/** What the assistant may read of the calendars in the Tavren cloud. Nothing there can be changed from here. */
import type { CalendarPeriod, PlatformCalendarAnswer, PlatformCalendarEvent } from '../../../bridge/calendar.ts';
import { isFilledText } from '../../../bridge/values.ts';
import type { AccountId } from '../../engine/accounts.ts';
import type { CalendarEventWire } from '../../engine/calendar.ts';
import type { ClientCommand } from '../../engine/commands.ts';
import { type ToolAnswer, type ToolArguments } from '../auth/toolRequest.ts';

export type AgentCalendarChange = 'create' | 'update' | 'delete';

/** What a change would do, with the event as it will be, or as it is where it goes. */
export type PlannedChange =
  | {
      ok: true;
      accountId: AccountId;
      command: ClientCommand;
      event: CalendarEventWire;
      /** Whether its calendar tells the guests, as far as anybody knows. */
      isInviting: boolean;
      /** Guests whom the change takes off the event: they may hear that it is cancelled. */
      leftOut: string[];
    }
  | { ok: false; reason: string };

/** What the assistant's calendar tools work on. */
export interface MailCalendarStore {
  listEvents(args: ToolArguments): Promise<ToolAnswer>;
  getEvent(args: ToolArguments): Promise<ToolAnswer>;
  meetingBrief(args: ToolArguments): Promise<ToolAnswer>;
  /** Only where it answers true are there those below. */
  supportsLocalWrites?(): boolean;
  /** Comes before the question to the user: nobody is asked for what can't be done. */
  plan?(op: AgentCalendarChange, args: ToolArguments): Promise<PlannedChange>;
  /** The user has agreed to this very plan: the change that comes with the token writes nothing else. */
  confirm?(intentToken: string, change: PlannedChange): void;
  createEvent?(args: ToolArguments, intentToken: string): Promise<ToolAnswer>;
  updateEvent?(args: ToolArguments, intentToken: string): Promise<ToolAnswer>;
  deleteEvent?(args: ToolArguments, intentToken: string): Promise<ToolAnswer>;
}

/** The calendars in the cloud. */
export interface CloudCalendars {
  list(period: CalendarPeriod): Promise<PlatformCalendarAnswer>;
}

/** The cloud tells no single event: this many are searched for it. */
const SEARCHED_EVENTS = 200;
const SEARCHED_MEETINGS = 50;
export const BRIEFED_MEETINGS = 10;

export const summariseEvent = (event: PlatformCalendarEvent) => ({
  event_id: event.eventId,
  title: event.title,
  start_time: event.startTime,
  end_time: event.endTime,
  is_all_day: event.isAllDay,
  location: event.location,
  organizer: event.organizer,
  account: event.account,
  provider: event.provider,
});

export const boundsOf = ({ since, until }: ToolArguments): { since?: string; until?: string } => ({
  ...(typeof since === 'string' && { since }),
  ...(typeof until === 'string' && { until }),
});

/** In lower case; empty when nothing in particular is asked for. */
export const queryOf = ({ query, title }: ToolArguments): string =>
  ([query, title].find(isFilledText) ?? '').toLowerCase();

export const eventIdOf = ({ event_id, id }: ToolArguments): string | null => [event_id, id].find(isFilledText) ?? null;

export const holdsQuery = (query: string, texts: readonly (string | null)[]): boolean =>
  texts.some((text) => text?.toLowerCase().includes(query));

export class PlatformBackedMailCalendarStore implements MailCalendarStore {
  readonly #source: CloudCalendars;

  constructor(source: CloudCalendars) {
    this.#source = source;
  }

  async listEvents(args: ToolArguments): Promise<ToolAnswer> {
    const { limit } = args;
    const read = await this.#source.list({ ...boundsOf(args), ...(typeof limit === 'number' && { limit }) });
    if (!read.ok) return { events: [], error: read.reason, source: 'platform' };
    return { events: read.events.map(summariseEvent), source: 'platform', count: read.events.length };
  }

  async getEvent(args: ToolArguments): Promise<ToolAnswer> {
    const eventId = eventIdOf(args);
    if (eventId === null) return { error: 'event_id required' };
    const read = await this.#source.list({ limit: SEARCHED_EVENTS });
    if (!read.ok) return { error: read.reason };
    const event = read.events.find((one) => one.eventId === eventId);
    return event
      ? { event: summariseEvent(event), source: 'platform' }
      : { error: 'event not found in current calendar window' };
  }

  async meetingBrief(args: ToolArguments): Promise<ToolAnswer> {
    const query = queryOf(args);
    const read = await this.#source.list({ ...boundsOf(args), limit: SEARCHED_MEETINGS });
    if (!read.ok) return { error: read.reason, attendees: [], events: [] };
    const found = read.events.filter(({ title, organizer, location }) =>
      holdsQuery(query, [title, organizer, location]),
    );
    return {
      source: 'platform',
      events: found.slice(0, BRIEFED_MEETINGS).map(summariseEvent),
      attendees: [],
      note:
        found.length === 0
          ? 'No matching events in the platform calendar window.'
          : 'Schedule from Tavren platform calendar (read-only). Local mailbox attendee history lands with tavren-mail-cal P3.',
    };
  }
}
