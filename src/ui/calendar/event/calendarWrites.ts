/** How a change of a calendar leaves the page: confirmed by the user in a window that no page can reach, then exactly as confirmed. */
import type { TavrenBridge } from '../../../../bridge/bridge.ts';
import type { CalendarChangeAnswer } from '../../../../bridge/calendar.ts';
import type { ConfirmIntentRequest } from '../../../../bridge/sending.ts';
import { CALENDAR_REFUSALS } from '../../../engine/calendar.ts';
import { calendarServerWords } from '../../../engine/failures.ts';

/**
 * Picks the one request shape whose rail is `calendar_write`, so the fields that can be confirmed
 * follow the bridge's own definition.
 */
type CalendarIntent = Extract<ConfirmIntentRequest, { rail: 'calendar_write' }>;
/** What is confirmed. The same fields go to the write. */
export type CalendarWrite = Omit<CalendarIntent, 'rail' | 'source' | 'operationId' | 'deadline'>;

/**
 * One list feeds both the `WriteBridge` type and the check in `writeBridgeOf`. A method added here
 * is demanded by the compiler and at run time alike, so a build without it gets no write bridge.
 */
const WRITE_METHODS = ['listAccounts', 'setWriteEnabled', 'createEvent', 'updateEvent', 'deleteEvent', 'rsvp'] as const;

export type WriteBridge = Pick<TavrenBridge, 'confirmIntent'> &
  Pick<TavrenBridge['calendar'], (typeof WRITE_METHODS)[number]>;

/** Null in a build that lacks any part of it. */
export function writeBridgeOf(bridge: Partial<Pick<TavrenBridge, 'calendar' | 'confirmIntent'>>): WriteBridge | null {
  const { calendar, confirmIntent } = bridge;
  const isWhole = confirmIntent && calendar && WRITE_METHODS.every((method) => typeof calendar[method] === 'function');
  // The calendar's methods and `confirmIntent` end up side by side in one new object, which is why
  // callers can take either from the same value.
  return isWhole ? { ...calendar, confirmIntent } : null;
}

/** Null unless the user has said yes. */
export async function mintWriteIntent(
  operationId: string,
  write: CalendarWrite,
  { confirmIntent }: Pick<WriteBridge, 'confirmIntent'>,
): Promise<string | null> {
  // A rejected call becomes null, so a broken bridge ends like a "no": the caller gets no token
  // and has nothing to write with.
  const answer = await confirmIntent({ rail: 'calendar_write', source: 'calendar', operationId, ...write }).catch(
    () => null,
  );
  return answer?.ok ? answer.token : null;
}

/**
 * `op` only chooses the method and is left out of the request. A `create` with `accountId` and
 * `event` calls `createEvent` with those two plus `operationId` and `intentToken`. `confirmed` is
 * spread last, so its two values win over fields of the same name.
 */
export function sendWrite(
  bridge: WriteBridge,
  { op, ...fields }: CalendarWrite,
  confirmed: { operationId: string; intentToken: string },
): Promise<CalendarChangeAnswer> {
  const send = {
    create: bridge.createEvent,
    update: bridge.updateEvent,
    delete: bridge.deleteEvent,
    rsvp: bridge.rsvp,
  };
  // The cast is needed because the compiler can't tie `op` to the matching fields. It also means
  // that a wrong pairing of the two isn't caught here.
  return (send[op] as (request: object) => Promise<CalendarChangeAnswer>)({ ...fields, ...confirmed });
}

const NOT_CONFIRMED = 'Nothing was changed: what was confirmed no longer fits. Try again.';

/**
 * Looked up by the exact reason before any pattern is tried. Nearly all of them promise that
 * nothing was changed; the one for `unsure` must not, because the write may have arrived.
 */
const SENTENCES: Partial<Record<string, string>> = {
  engine_unavailable: 'Nothing was changed: the mail engine is not running. Try again in a moment.',
  account_id_required: 'Nothing was changed: no calendar was chosen.',
  unknown_account: 'Nothing was changed: this calendar is no longer connected.',
  provider_read_only: 'Nothing was changed: this calendar can only be read.',
  write_disabled: 'Nothing was changed: writes are off for this calendar.',
  account_and_event_required: 'Nothing was changed: it isn’t clear which event is meant.',
  event_required: 'Nothing was changed: the event was empty.',
  event_not_found: 'Nothing was changed: this event is no longer in its calendar.',
  subject_required: 'Nothing was changed: the event needs a title.',
  start_end_required: 'Nothing was changed: the event needs a start and an end.',
  invalid_datetime: 'Nothing was changed: the event’s times can’t be read.',
  end_before_start: 'Nothing was changed: the event would end before it starts.',
  attendee_email_required: 'Nothing was changed: this calendar doesn’t know the address that you answer with.',
  invalid_rsvp_response: 'Nothing was changed: this is no answer to an invitation.',
  intent_expired: 'Nothing was changed: your confirmation had to wait for too long. Confirm it once more.',
  operation_id_required: NOT_CONFIRMED,
  bad_response: 'Nothing was changed: the mail engine’s answer couldn’t be read.',
  write_failed: 'Nothing was changed: the calendar server didn’t take it.',
  [CALENDAR_REFUSALS.changed]: 'Nothing was changed: somebody else was faster. You now see their version.',
  [CALENDAR_REFUSALS.gone]: 'Nothing was changed: this event is no longer in its calendar.',
  [CALENDAR_REFUSALS.unsure]:
    'The connection broke, and nobody knows yet whether this was saved. Try again: it is never done twice.',
  [CALENDAR_REFUSALS.writes_off]: 'Nothing was changed: writes are off for this calendar.',
};

/** One sentence for whatever stopped a change. */
export function writeErrorCopy(reason: string): string {
  const known = SENTENCES[reason];
  if (known) return known;
  // Comes after the exact lookup, so `intent_expired` keeps its own sentence, while other reasons
  // that begin with `intent_` or end in `_mismatch` share this one.
  if (/^intent_|_mismatch$/.test(reason)) return NOT_CONFIRMED;
  if (reason.startsWith('unexpected_event:')) return SENTENCES['bad_response']!;
  // Full stops and spaces at the end are cut, since the sentence adds its own: "Quota reached. "
  // becomes "Nothing was changed: Quota reached." If no words are left, the general sentence for a
  // failed write stands in.
  const words = calendarServerWords(reason).replace(/[.\s]+$/, '');
  return words ? `Nothing was changed: ${words}.` : SENTENCES['write_failed']!;
}
