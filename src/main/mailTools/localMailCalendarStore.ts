/** What the assistant may do with the calendars on this computer. Without any, it reads those in the cloud. */
import { isFilledText, isRecord } from '../../../bridge/values.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { CALENDAR_REFUSALS, type CalendarEventWire } from '../../engine/calendar.ts';
import type { EngineEvent } from '../../engine/events.ts';
import { isWholeDays } from '../../shared/sending/eventFields.ts';
import type { ToolAnswer, ToolArguments } from '../auth/toolRequest.ts';
import {
  type CalendarEngine,
  type CalendarOwnersAnswer,
  invitesGuests,
  listCalendarOwners,
} from '../calendar/accountRows.ts';
import { listEventsFromEngine, validateLocalListRequest } from '../calendar/calendarLocalRead.ts';
import { commandOfChange, fetchEvent } from '../calendar/eventChange.ts';
import { leftOut, whatFits } from './answerLength.ts';
import {
  type AgentCalendarChange,
  boundsOf,
  BRIEFED_MEETINGS,
  eventIdOf,
  holdsQuery,
  type MailCalendarStore,
  type PlannedChange,
  queryOf,
} from './platformBackedCalendarStore.ts';

/** How far ahead is read when the assistant names no end. */
const USUAL_PERIOD_MS = 30 * 24 * 60 * 60 * 1000;

const refuse = (reason: string) => ({ ok: false, reason }) as const;

/**
 * Given by plan both when no account here holds calendars and when the engine refuses the change
 * as provider_read_only.
 */
const READ_ONLY = 'provider_read_only: this calendar can only be read here';

/**
 * Matches "2025-03-01T10:00Z" and "2025-03-01T10:00+02:00". A bare "2025-03-01T10:00" or
 * "2025-03-01" does not match.
 */
const HAS_OFFSET = /(?:z|[+-]\d\d:?\d\d)$/i;

/** What an agent names and no event here carries, it would take for written. */
function whatIsLost(change: ToolArguments): string | undefined {
  // Refused rather than dropped, so that the agent can repeat the call with notes.
  if (isFilledText(change['description'])) return 'an event has no description; its text goes into notes';
  const hasZone = ['timezone', 'time_zone'].some((name) => isFilledText(change[name]));
  const times = [change['start'], change['end']];
  // A named zone does no harm when nothing depends on it: for whole days, or when start and end
  // both carry an offset. An update that names a zone and only a start is refused, because the
  // missing end fails the test.
  const isClear = isWholeDays(change) || times.every((time) => isFilledText(time) && HAS_OFFSET.test(time.trim()));
  return hasZone && !isClear ? 'an event has no timezone; start and end need their offset from UTC' : undefined;
}

export class LocalMailCalendarStore implements MailCalendarStore {
  /**
   * Plans by intent token. confirm puts them in and the first #write with that token takes them
   * out.
   */
  readonly #confirmed = new Map<string, PlannedChange>();
  readonly #port: CalendarEngine;
  readonly #nextId: () => number;
  readonly #platform: MailCalendarStore;

  constructor(port: CalendarEngine, nextId: () => number, platform: MailCalendarStore) {
    this.#port = port;
    this.#nextId = nextId;
    this.#platform = platform;
  }

  /** Whether there is an account that takes them is found out by each write. */
  supportsLocalWrites(): boolean {
    return true;
  }

  async listEvents(args: ToolArguments): Promise<ToolAnswer> {
    const kept = await this.#owners();
    // Only an empty list of owners hands the call to the cloud. A list that could not be read
    // becomes an error, as the events of this computer might otherwise silently be missing.
    if (kept.ok && kept.accountIds.length === 0) return this.#platform.listEvents(args);
    const read = kept.ok ? await this.#read(args) : kept;
    if (!read.ok) return { events: [], error: read.reason, source: 'local' };
    const events = whatFits(read.events);
    // If 40 events were read and 25 fit, leftOut is told of 15.
    return { events, ...leftOut(read.events.length - events.length), source: 'local' };
  }

  async getEvent(args: ToolArguments): Promise<ToolAnswer> {
    const eventId = eventIdOf(args);
    if (eventId === null) return { error: 'event_id required' };
    const kept = await this.#owners();
    if (!kept.ok) return { error: kept.reason };
    if (kept.accountIds.length === 0) return this.#platform.getEvent(args);
    const { account_id: named } = args;
    // A named account is searched alone. Otherwise the accounts are asked in turn, and the first
    // that has the event answers.
    const accountIds = isFilledText(named) ? [named] : kept.accountIds;
    try {
      for (const accountId of accountIds) {
        const event = await fetchEvent(this.#port, this.#nextId, accountId, eventId);
        if (event) return { event, source: 'local' };
      }
    } catch {
      // One failed read ends the search. Going on to "not found" would claim more than was read.
      return { error: 'engine_unavailable' };
    }
    return { error: 'event not found in the calendars on this computer' };
  }

  async meetingBrief(args: ToolArguments): Promise<ToolAnswer> {
    const kept = await this.#owners();
    if (kept.ok && kept.accountIds.length === 0) return this.#platform.meetingBrief(args);
    const read = kept.ok ? await this.#read(args) : kept;
    if (!read.ok) return { error: read.reason, attendees: [], events: [] };
    const query = queryOf(args);
    // The query is applied after the read, so the limit in the arguments bounds what is searched,
    // and BRIEFED_MEETINGS bounds what is left of it.
    const events = read.events
      .filter(({ subject, organizer_email, location }) => holdsQuery(query, [subject, organizer_email, location]))
      .slice(0, BRIEFED_MEETINGS);
    // Taken from the events that are returned, not from all that were read. The set drops an
    // address that comes up again in the same spelling.
    const attendees = new Set(events.flatMap((event) => event.attendees.map(({ email }) => email)));
    return { source: 'local', events, attendees: [...attendees] };
  }

  createEvent(args: ToolArguments, intentToken: string): Promise<ToolAnswer> {
    return this.#write('create', args, intentToken);
  }

  updateEvent(args: ToolArguments, intentToken: string): Promise<ToolAnswer> {
    return this.#write('update', args, intentToken);
  }

  deleteEvent(args: ToolArguments, intentToken: string): Promise<ToolAnswer> {
    return this.#write('delete', args, intentToken);
  }

  #owners(): Promise<CalendarOwnersAnswer> {
    return listCalendarOwners(this.#port, this.#nextId);
  }

  async #read(args: ToolArguments) {
    // Without a start the period begins now; without an end it lasts 30 days from the start, so a
    // since of 1 March at midnight UTC ends on 31 March. validateLocalListRequest then judges
    // both, and its refusal goes back as it is.
    const { since = new Date().toISOString(), until } = boundsOf(args);
    const { limit } = args;
    const usualEnd = Date.parse(since) + USUAL_PERIOD_MS;
    const asked = validateLocalListRequest({ since, until: until ?? usualEnd, limit });
    if (!asked.ok) return asked;
    const { ok: _, ...period } = asked;
    return listEventsFromEngine(this.#port, this.#nextId, period);
  }

  /**
   * Works out the complete command, and the event as it will look, without sending anything.
   * #write calls it itself when no plan was confirmed under its token.
   */
  async plan(op: AgentCalendarChange, args: ToolArguments): Promise<PlannedChange> {
    const owners = await this.#owners();
    // What was read then came from the cloud.
    if (owners.ok && owners.accountIds.length === 0) return refuse(READ_ONLY);
    // The fields may stand in a nested event or directly in the arguments. The ids are looked for
    // outside first, then inside.
    const change = isRecord(args['event']) ? args['event'] : args;
    const accountId = [args['account_id'], change['account_id']].find(isFilledText);
    const eventId = eventIdOf(args) ?? eventIdOf(change) ?? '';
    if (!accountId || (op !== 'create' && !eventId)) return refuse('account_id and event_id required');
    // It was confirmed as a series, and would be written as a single event.
    if (op !== 'delete' && isFilledText(change['rrule'])) return refuse('repeating events cannot be written from here');
    // A delete writes no fields, so nothing the agent names can get lost.
    const lost = op === 'delete' ? undefined : whatIsLost(change);
    if (lost) return refuse(lost);
    // A create has nothing to read, so kept stays undefined below. Update and delete need the
    // event as it is now.
    const found = op === 'create' ? undefined : await this.#findChangeable(accountId, eventId);
    if (found && !found.ok) return found;
    const kept = found?.event;
    // Compares the organizer that is stored with the one that is named, regardless of case. A
    // missing one does not count, so a create, or an update that names nobody, leaves at most one
    // entry and passes.
    const isCalledBy = [kept?.organizer_email, change['organizer_email']].filter(isFilledText);
    if (new Set(isCalledBy.map((address) => address.toLowerCase())).size > 1) {
      return refuse('nobody can change who calls an event');
    }
    // The assistant may name only what it changes. Without the rest, the place, the notes and all guests would be deleted.
    // Whoever names another time says with it whether that means whole days.
    const whole: ToolArguments = { ...kept, ...('start' in change && { all_day: false }), ...change };
    // The order of the spreads matters: etag comes last, so the version just read wins over one
    // the assistant may have sent along.
    const input = { eventId, organizerEmail: whole['organizer_email'], ...whole, ...(kept && { etag: kept.etag }) };
    const wanted = { op, accountId, eventId, request: { event: input, etag: kept?.etag }, intent: '' };
    const made = await commandOfChange(this.#port, this.#nextId, wanted);
    if (!made.ok) return made.reason === 'provider_read_only' ? refuse(READ_ONLY) : made;
    const { command, account } = made;
    const changed = 'event' in command ? (command.event as CalendarEventWire) : undefined;
    // Both sides are compared in lower case. With guests A, B and C before and A and C in the
    // command, leftOut holds B. A command without an event leaves guests empty, so nobody is
    // reported.
    const stay = new Set(changed?.attendees.map(({ email }) => email.toLowerCase()));
    const guests = changed ? (kept?.attendees ?? []).map(({ email }) => email) : [];
    // Shows the stored event with the changes laid over it. For a command that carries no event,
    // it is the stored one alone.
    const event = { ...kept, ...changed } as CalendarEventWire;
    // isInviting is false only if invitesGuests answers exactly false; an uncertain answer counts
    // as inviting.
    return {
      ok: true,
      accountId,
      command,
      event,
      isInviting: invitesGuests(account, event.organizer_email) !== false,
      leftOut: guests.filter((email) => !stay.has(email.toLowerCase())),
    };
  }

  async #findChangeable(accountId: AccountId, eventId: string) {
    let event: CalendarEventWire | undefined;
    try {
      event = await fetchEvent(this.#port, this.#nextId, accountId, eventId);
    } catch {
      return refuse('engine_unavailable');
    }
    if (!event) return refuse('event not found in the calendars on this computer');
    if (event.read_only) return refuse('this event can only be read');
    // An event without a count passes. With a count of 120 and 100 listed attendees it is refused,
    // since 20 guests could not be shown to the user.
    const { attendees, attendee_count: count = 0 } = event;
    // Each of them would hear of it.
    return count > attendees.length
      ? refuse('this event has more guests than can be shown')
      : ({ ok: true, event } as const);
  }

  /**
   * Keeps the plan, so that #write sends just this one instead of working it out again from the
   * arguments.
   */
  confirm(intent: string, change: PlannedChange): void {
    this.#confirmed.set(intent, change);
  }

  async #write(op: AgentCalendarChange, args: ToolArguments, intent: string): Promise<ToolAnswer> {
    if (!isFilledText(intent)) return { error: 'a confirmed intent token is required to change a calendar' };
    // With a confirmed plan, op and args are no longer looked at. Without one, the change is
    // planned now, against the calendar as it stands.
    const change = this.#confirmed.get(intent) ?? (await this.plan(op, args));
    // Taken out before anything is sent, so a stored plan goes out at most once, even if sending
    // fails.
    this.#confirmed.delete(intent);
    if (!change.ok) return { error: change.reason };
    // The request id is drawn at sending, and it and the token replace whatever the planned
    // command held.
    const command = { ...change.command, request_id: this.#nextId(), intent };
    // A rejected promise doesn't tell whether the change was still written, so the answer says
    // "unsure" and not "failed".
    return this.#port.sendCommand(command).then(answerOf, () => ({ error: CALENDAR_REFUSALS.unsure }));
  }
}

function answerOf(answer: EngineEvent): ToolAnswer {
  switch (answer.event) {
    case 'calendar_event_result':
      // Success needs an item and no error. The || also replaces an empty error text, which would
      // otherwise look like no failure.
      return answer.item && !answer.error
        ? { event: answer.item, source: 'local' }
        : { error: answer.error || 'write failed' };
    // This result carries no event, so only ok is passed on.
    case 'task_result':
      return answer.ok ? { ok: true } : { error: answer.error || 'write failed' };
    default:
      return { error: `unexpected engine response: ${answer.event}` };
  }
}

/** Without an engine there are no calendars on this computer. */
export const createLocalOrPlatformCalendarStore = (
  port: CalendarEngine | null,
  nextId: () => number,
  platform: MailCalendarStore,
): MailCalendarStore => (port ? new LocalMailCalendarStore(port, nextId, platform) : platform);
