/** Makes of a change that the user has agreed to the engine's command, once its calendar takes changes at all. */
import { randomBytes } from 'node:crypto';
import type { CalendarChangeAnswer, CalendarWriteAccount } from '../../../bridge/calendar.ts';
import { fieldsOf, isRecord } from '../../../bridge/values.ts';
import type { AccountId } from '../../engine/accounts.ts';
import type { CalendarEventWire } from '../../engine/calendar.ts';
import type { ClientCommand } from '../../engine/commands.ts';
import type { EngineEvent } from '../../engine/events.ts';
import { parseRsvpResponse, RSVP_PARTSTAT, type ParticipationStatus } from '../../pim/rsvpResponse.ts';
import { isPlausibleEmail } from '../../shared/calendarLimits.ts';
import type { CalendarOperation } from '../../shared/sending/calendarWrite.ts';
import { MAX_EMAIL, sanitizeText } from '../../shared/sending/eventFields.ts';
import { type CalendarEngine, findAccount, writeRefusal } from './accountRows.ts';
import { buildEventWire } from './eventWire.ts';

/**
 * Applies to an id that a page proposes for a new event; the other operations take `eventId` as it
 * comes.
 */
const MAX_EVENT_ID = 200;

type Refused = { ok: false; reason: string };
const refuse = (reason: string): Refused => ({ ok: false, reason });

/**
 * The time in base 36, then eight random digits, so that two ids from the same millisecond still
 * differ. A byte of 46 gives 10, written as `a`.
 */
function newEventId(): string {
  const random = Array.from(randomBytes(8), (byte) => (byte % 36).toString(36)).join('');
  return `evt-${Date.now().toString(36)}-${random}`;
}

/**
 * `request` holds unchecked values. Create and update read `event` from it, delete reads `etag`,
 * and rsvp reads `response` and `attendeeEmail`.
 */
export interface EventChange {
  op: CalendarOperation;
  accountId: AccountId;
  /** Empty for a new event. */
  eventId: string;
  /** With the other fields of the operation. */
  request: Record<string, unknown>;
  /** The token that stands for the user's yes. */
  intent: string;
}

/**
 * Only builds the command and sends no change itself; the account is returned with it for the
 * caller. What it sends on the way are reads: the account, and for an rsvp the event.
 */
export async function commandOfChange(
  port: CalendarEngine,
  nextId: () => number,
  { op, accountId, eventId, request, intent }: EventChange,
): Promise<{ ok: true; command: ClientCommand; account: CalendarWriteAccount } | Refused> {
  const found = await findAccount(port, nextId, accountId);
  if (!found.ok) return found;
  // Stands before the switch so that it stops all four operations, the answer to an invitation
  // included.
  const refusal = writeRefusal(found.account);
  if (refusal) return refuse(refusal);

  const { event: input, etag } = request;
  const made = (command: ClientCommand) => ({ ok: true, command, account: found.account }) as const;
  // Shared by update and rsvp: an answer to an invitation reaches the engine as an update of the
  // whole event.
  const update = (event: CalendarEventWire) =>
    made({
      command: 'update_calendar_event',
      request_id: nextId(),
      account_id: accountId,
      event_id: eventId,
      event,
      intent,
    });

  switch (op) {
    case 'create': {
      if (!isRecord(input)) return refuse('event_required');
      // A page may choose the id, as the test does with `lunch`; a new one is made only when none
      // is left after sanitizing.
      const built = buildEventWire(accountId, sanitizeText(input['eventId'], MAX_EVENT_ID) ?? newEventId(), input);
      if (!built.ok) return built;
      const { event } = built;
      return made({ command: 'create_calendar_event', request_id: nextId(), account_id: accountId, event, intent });
    }
    case 'update': {
      if (!isRecord(input)) return refuse('event_required');
      // The id comes from the change itself. One inside `input` is not read, so the content cannot
      // point the update at another event.
      const built = buildEventWire(accountId, eventId, input);
      return built.ok ? update(built.event) : built;
    }
    case 'delete':
      return made({
        command: 'delete_calendar_event',
        request_id: nextId(),
        account_id: accountId,
        event_id: eventId,
        etag: typeof etag === 'string' ? etag : null,
        intent,
      });
    case 'rsvp': {
      const response = parseRsvpResponse(request['response']);
      if (!response) return refuse('invalid_rsvp_response');
      // Starts from the event as stored, so the update keeps its other fields and its etag. A
      // failed fetch ends like a missing event, with `event_not_found`.
      const event = await fetchEvent(port, nextId, accountId, eventId).catch(() => undefined);
      if (!event) return refuse('event_not_found');
      // An address in the request goes before the account's own. It is put in lower case here
      // because `answered` lowers only the guests' side of its comparison.
      const own = (sanitizeText(request['attendeeEmail'], MAX_EMAIL) ?? found.account.email ?? '').toLowerCase();
      if (!isPlausibleEmail(own)) return refuse('attendee_email_required');
      const attendees = answered(event.attendees, own.trim(), RSVP_PARTSTAT[response]);
      // The ids come after the spread, so those of the change win over whatever the stored record
      // says.
      return update({ ...event, account_id: accountId, event_id: eventId, attendees });
    }
  }
}

/** As it is stored now; undefined where there is none. Rejects when no engine answers. */
export async function fetchEvent(
  port: CalendarEngine,
  nextId: () => number,
  accountId: AccountId,
  eventId: string,
): Promise<CalendarEventWire | undefined> {
  const command = 'fetch_calendar_event';
  const answer = await port.sendCommand({
    command,
    request_id: nextId(),
    account_id: accountId,
    event_id: eventId,
  });
  return answer.event === 'calendar_event_result' ? answer.item : undefined;
}

/** The guests with this one's answer. Somebody who was invited through a list is none of them yet. */
function answered(
  attendees: CalendarEventWire['attendees'],
  email: string,
  status: ParticipationStatus,
): CalendarEventWire['attendees'] {
  // The value comes from the engine, and its type is not proof at run time; anything but a list
  // counts as no guests.
  const guests = Array.isArray(attendees) ? attendees : [];
  // `email` must already be in lower case. Only the first match is answered; a second entry with
  // the same address stays as it was.
  const own = guests.findIndex((guest) => String(fieldsOf(guest)['email']).toLowerCase() === email);
  // With guests Bo and Cy and an answer from Ann, the result is Bo, Cy and Ann without a name. A
  // new list is returned and the stored one stays unchanged.
  if (own < 0) return [...guests, { email, name: null, status }];
  return guests.map((guest, index) =>
    index === own ? { email: guest.email, name: guest.name ?? null, status } : guest,
  );
}

/** What came of a change. */
export function summarizeMutation(answer: EngineEvent): CalendarChangeAnswer {
  switch (answer.event) {
    // Success needs both an item and no error. Without either, the reason is `write_failed`.
    case 'calendar_event_result':
      // A refusal may bring the event along as it stands there now.
      return answer.item && !answer.error ? { ok: true, event: answer.item } : refuse(answer.error || 'write_failed');
    // This kind of answer carries no event, so a success gives `event: null` and callers must
    // allow for that.
    case 'task_result':
      return answer.ok ? { ok: true, event: null } : refuse(answer.error || 'write_failed');
    default:
      return refuse(`unexpected_event:${answer.event}`);
  }
}
