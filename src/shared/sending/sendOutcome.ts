/**
 * What became of a letter that was to leave: one value for whoever sends, keeps or tells it. Every answer to a send is read
 * here and nowhere else; `sendWords.ts` has the words for each cause.
 */
import { fieldsOf } from '../../../bridge/values.ts';
import { isRateLimited } from './outboxCounts.ts';
import { failureKind, letterCause, plainWords } from '../../engine/failures.ts';

export type SendFate =
  | 'sent'
  /** An earlier try has sent it, perhaps one of another program. */
  | 'sent_before'
  /** A mail server may have it. Only a person can find out, and nothing sends it again by itself. */
  | 'uncertain'
  /** It may have been put on the schedule. */
  | 'perhaps_scheduled'
  /** Somebody else is sending it at this moment. */
  | 'leaving'
  /** Nothing has left, and the same letter may get through later: it can wait in the outbox. */
  | 'unreached'
  /** Nothing has left, and the same letter would be refused again. */
  | 'refused'
  /** Nothing has left: this program stopped it before any server was asked. */
  | 'stopped'
  /** Nothing has left, for the user could not be asked at this moment. */
  | 'unasked'
  /** The user said no. */
  | 'cancelled';

export interface SendFailure {
  fate: Exclude<SendFate, 'sent'>;
  /** A code. The outbox keeps it with the letter, so those of older versions are still found there. */
  cause: string;
  /** For people alone: what the server or the engine says, or which file it is about. */
  detail?: string;
}

export type SendOutcome = { fate: 'sent'; taskId?: string } | SendFailure;

/** What became of handing a letter that did not leave to the outbox: not tried, under way, kept, or not kept. */
export type OutboxPersistState = 'idle' | 'pending' | 'saved' | 'failed';

export const LOGIN_REFUSED = 'login_refused';
export const PROVIDER_REFUSED = 'provider_refused';
/** This computer could not write down that the letter is being sent. */
export const PRE_TRANSPORT_LOCAL_OUTBOX_REASON = 'network:local_send_record';
/** Nor could it save the letter itself. */
export const NOT_SAVED = 'network:not_saved';
/** Of Tavren: letters of its mailboxes wait until somebody has signed in again. */
export const SIGNED_OUT = 'no_jwt';
/** Its mailbox is not among those of whoever is signed in, who must not get to see it: it waits for its writer. */
export const NOT_LINKED = 'account_not_found';
export const SENT_ELSEWHERE = 'post_send_bookkeeping:sent_elsewhere';

/** Why nobody knows whether a letter has arrived, where no server or engine says so. */
export const DOUBTS = {
  noAnswer: 'post_transport_uncertain:no_answer',
  brokeOff: 'post_transport_uncertain:replay_threw',
  interrupted: 'post_transport_uncertain:interrupted',
  inJournal: 'post_transport_uncertain:in_journal',
} as const;

const failure = (fate: SendFailure['fate'], cause: string, detail = ''): SendFailure => ({
  fate,
  cause,
  ...(detail && { detail }),
});

// ------------------------------------------------------------------------------------ codes of causes

const MAY_HAVE_LEFT = /post_transport|post_send|\[send-uncertain\]/;
/** A time-out, too many requests, and gateways without the server behind them: all of them pass. */
const PASSING_STATUS = /^http_(?:408|429|502|503|504)(?!\d)/;

/** Of the cloud; behind the code may stand for how long it wants to be left alone. */
export const isCloudBusy = (cause: string): boolean => PASSING_STATUS.test(cause);

/** Tells a send that failed for want of a connection from one that must not be tried again by itself. */
export function isConnectivityFailure(reason: unknown): boolean {
  if (typeof reason !== 'string' || MAY_HAVE_LEFT.test(reason)) return false;
  return (
    reason.startsWith('network:') ||
    reason === 'pre_transport' ||
    reason === 'engine_unavailable' ||
    isCloudBusy(reason)
  );
}

/** Without a network or an engine nobody has refused anything: the letter waits for as long as that lasts. */
export const isOffline = (cause: string): boolean =>
  cause === 'network:offline' || cause === 'network:engine_unavailable';

/** As the outbox keeps it, in codes that older versions know too. */
export function keptReason({ cause, detail }: SendFailure): string {
  if (cause === NOT_SAVED) return PRE_TRANSPORT_LOCAL_OUTBOX_REASON;
  return cause === PROVIDER_REFUSED && detail ? `${cause}: ${detail}` : cause;
}

export function readKeptReason(reason: string): Pick<SendFailure, 'cause' | 'detail'> {
  const beginning = `${PROVIDER_REFUSED}: `;
  return reason.startsWith(beginning)
    ? { cause: PROVIDER_REFUSED, detail: reason.slice(beginning.length) }
    : { cause: reason };
}

// ------------------------------------------------------------------------------------------- answers

export type SendAnswer =
  | { ok: true; queuedTaskId: string }
  | { ok: false; rejectedReason: string; engineMessage?: string };

/** Of a letter that its own mailbox sends. */
export function outcomeOfSend(answer: SendAnswer): SendOutcome {
  if (answer.ok) return { fate: 'sent', taskId: answer.queuedTaskId };
  const { rejectedReason: cause, engineMessage = '' } = answer;
  switch (cause) {
    case 'engine_unavailable':
      return failure('unreached', 'network:engine_unavailable');
    case 'pre_transport':
      return beforeTransport(engineMessage);
    case 'post_transport_uncertain':
    case 'post_send_bookkeeping':
      return letterCause(engineMessage) === 'sent_before'
        ? failure('sent_before', SENT_ELSEWHERE)
        : failure('uncertain', cause, withoutCodes(engineMessage));
    case PROVIDER_REFUSED:
      return failure('refused', cause, engineMessage);
    case 'send_in_progress':
      return failure('leaving', cause);
    default:
      return failure('stopped', cause);
  }
}

function beforeTransport(engineMessage: string): SendFailure {
  const kind = failureKind(engineMessage);
  // Each further try with the same password brings the mailbox nearer to being locked.
  if (kind === 'auth_required') return failure('refused', LOGIN_REFUSED);
  const detail = withoutCodes(engineMessage);
  if (letterCause(engineMessage) === 'not_saved') return failure('unreached', NOT_SAVED, detail);
  if (kind === 'not_written') return failure('unreached', PRE_TRANSPORT_LOCAL_OUTBOX_REASON, detail);
  return failure('unreached', kind === 'offline' ? 'network:offline' : 'network:pre_transport', detail);
}

/** The engine's own words, without what is meant for programs: "pre_transport: offline: ". */
const withoutCodes = (engineMessage: string) =>
  plainWords(engineMessage.replaceAll('[send-uncertain]', '').replace(/\s+/g, ' ').trim());

/** Of a letter that the cloud sends. */
export function outcomeOfCloudSend(answer: unknown): SendOutcome {
  const { ok, reason, retryAfterSeconds, providerMessageId } = fieldsOf(answer);
  if (ok === true) return { fate: 'sent', ...(typeof providerMessageId === 'string' && { taskId: providerMessageId }) };
  if (typeof reason !== 'string' || reason === 'unknown') return failure('uncertain', DOUBTS.noAnswer);
  if (reason === 'send_in_progress') return failure('leaving', reason);
  // The cloud is still busy with an earlier try.
  if (MAY_HAVE_LEFT.test(reason) || reason === 'conflict') return failure('uncertain', reason);
  if (isRateLimited(reason) && typeof retryAfterSeconds === 'number')
    return failure('unreached', `${reason} Retry-After: ${retryAfterSeconds}`);
  return failure(isConnectivityFailure(reason) ? 'unreached' : 'refused', reason);
}

const LASTING_REFUSALS = new Set([
  'unreadable_recipients',
  'too_many_recipients',
  'file_missing',
  'text_lost',
  'unsupported_rail',
  'unanswered',
]);

/** Of a letter to which the user has not said yes. */
export function outcomeOfQuestion(reason: string): SendFailure {
  if (reason === 'user_cancelled') return failure('cancelled', reason);
  return failure(LASTING_REFUSALS.has(reason) ? 'stopped' : 'unasked', reason);
}

/** Of a letter that was to be sent later, and that the engine did not take or did not answer for. */
export function outcomeOfSchedule(rejectedReason: string, error?: string): SendFailure {
  const fate = rejectedReason === 'outcome_unknown' ? 'perhaps_scheduled' : 'stopped';
  return failure(fate, `schedule:${rejectedReason}`, error);
}
