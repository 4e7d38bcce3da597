/**
 * "Send later": the mail engine keeps the letter and sends it at its time. It gets one only after the user has agreed to
 * exactly this letter at exactly this time; another time is another question.
 */
import * as z from 'zod';
import { IPC } from '../../../bridge/channels.ts';
import type {
  CancelScheduledSendResult,
  ListScheduledSendsResult,
  RescheduleSendResult,
  ScheduledSend,
  ScheduleSendRejection,
  ScheduleSendRequest,
  ScheduleSendResult,
} from '../../../bridge/outbox.ts';
import type { ConfirmIntentResponse } from '../../../bridge/sending.ts';
import { isNonEmptyText } from '../../../bridge/values.ts';
import type { ScheduledSendInfo } from '../../engine/events.ts';
import { piecesOf } from '../../engine/longText.ts';
import { failureText } from '../../shared/failureText.ts';
import { headOf, parseRfc822Headers } from '../../shared/sending/headerReader.ts';
import type { Channels } from '../channels/channels.ts';
import { letterName } from '../channels/schemas.ts';
import { type EngineCommandPort, unexpectedAnswer } from '../engine/ports.ts';
import type { Letters } from '../letters/letters.ts';
import type { ConfirmedSendLedger } from './confirmedSendLedger.ts';
import { nativeSendBind } from './digests.ts';
import type { IntentNonceStore } from './intentNonceStore.ts';
import { misfitOf } from './sendDraft.ts';

/** A letter whose time passed while the program was closed still leaves by itself for so long. */
export const SCHEDULED_SEND_GRACE_MS = 4 * 60 * 60 * 1000;

/**
 * A port is asked for its ids as well as its answers, so the id and the command that carries it go
 * to the same engine.
 */
export type ScheduledSendEngine = Pick<EngineCommandPort, 'sendCommand' | 'nextRequestId'>;

export interface ScheduleSendDeps {
  gate: Pick<IntentNonceStore, 'validate'>;
  /**
   * Taking is also removing: a second attempt with the same token finds no letter.
   */
  ledger: Pick<ConfirmedSendLedger, 'take'>;
  letters: Pick<Letters, 'begin' | 'refusalOf' | 'schedule'>;
  /** Null when none runs. */
  engine(): ScheduledSendEngine | null;
  hasAccount(accountId: string): boolean;
}

const RESCHEDULE = letterName.extend({ sendAt: z.number() });
/** The operation is compared with the one that was confirmed, so any other value fits none. */
const SCHEDULE = RESCHEDULE.extend({ intentToken: z.string().min(1), operationId: z.string().catch('') });

/**
 * Leaves out the error key when there is no text, instead of sending it as undefined.
 */
const refuse = (rejectedReason: ScheduleSendRejection, error?: string) =>
  ({ ok: false, rejectedReason, ...(error !== undefined && { error }) }) as const;

/**
 * The order is the point: checks that cost nothing come first, then the confirmation is used up,
 * then the letter is marked as leaving and handed over. The letter itself comes from the ledger,
 * so a page can name a draft and a time but cannot supply another text here.
 */
export function createScheduleSendHandler({ gate, ledger, letters, engine, hasAccount }: ScheduleSendDeps) {
  return async function schedule(request: unknown): Promise<ScheduleSendResult> {
    const { data } = SCHEDULE.safeParse(request);
    if (!data) return refuse('missing');
    const { operationId, accountId, draftId, sendAt, intentToken } = data;
    // Up to here nothing is used up: the same confirmation can do it later.
    const refusal = letters.refusalOf('send', accountId, draftId);
    if (refusal) return refuse(refusal);
    const port = engine();
    if (!port) return refuse('engine_unavailable');

    // From this line on the attempt costs the user's yes. The ledger entry and the token are both
    // used up before the first refusal below, so a failed try cannot be repeated with changed
    // values.
    const confirmed = ledger.take(intentToken);
    // A yes to sending at once is none to sending later.
    const native = confirmed?.sendAt === undefined ? undefined : confirmed.native;
    // Called even when there is no letter, so that the token is spent then too. The bind uses the
    // time in the request: a yes for 10:00 that is presented with 11:00 gives another hash and
    // ends as bind_mismatch.
    const verdict = gate.validate(intentToken, operationId, 'send', native && nativeSendBind(native, sendAt));
    if (!native) return refuse('not_confirmed');
    if (!verdict.ok) return refuse(verdict.reason);
    // The gate compares the operation, the time and the letter, but not the draft that the request
    // names. This catches a token for draft 'd' used with draft 'e'.
    const misfit = misfitOf(native, accountId, draftId, hasAccount);
    if (misfit) return refuse(misfit);
    const { rfc822, sha256, fromIdentity } = native;
    // Subject and recipients are taken from the confirmed letter, so what the engine lists agrees
    // with what it will send.
    const read = parseRfc822Headers(headOf(piecesOf(rfc822)[0] ?? ''));
    if (!read.ok) return refuse('not_confirmed');
    const { to, cc, bcc, subject } = read.headers;

    // A letter set for 10:00 may still leave until 14:00; the engine gets this limit along with
    // the time.
    const confirmExpiresAt = sendAt + SCHEDULED_SEND_GRACE_MS;
    // Marks the draft as leaving while the engine is asked; the finally below lifts the mark
    // however the attempt ends, so the user can try again.
    const stop = letters.begin(accountId, draftId, 'leaving');
    try {
      const answer = await port.sendCommand({
        command: 'schedule_send',
        request_id: port.nextRequestId(),
        account_id: accountId,
        draft_id: draftId,
        rfc822: String(rfc822),
        intent: `${intentToken};sha256=${sha256}`,
        send_at_ms: sendAt,
        confirm_expires_ms: confirmExpiresAt,
        subject,
        recipients: [...to, ...cc, ...bcc].map(({ address }) => address),
        ...(fromIdentity && { from_identity: fromIdentity }),
      });
      // An answer of another kind says neither yes nor no, so it is reported as unknown and not as
      // a refusal.
      if (answer.event !== 'task_result') return refuse('outcome_unknown');
      // A null error becomes undefined, which makes refuse leave the key out.
      if (!answer.ok) return refuse('engine_refused', answer.error ?? undefined);
      // Told only after the engine has agreed, so nothing shows as scheduled on the strength of a
      // request alone.
      letters.schedule(accountId, draftId);
      return { ok: true, sendAt, confirmExpiresAt };
    } catch {
      // A throw, such as a timeout, does not prove that the engine never took the letter. Calling
      // it a refusal could lead the user to schedule a second copy.
      return refuse('outcome_unknown');
    } finally {
      stop();
    }
  };
}

export interface RescheduleDeps {
  engine(): ScheduledSendEngine | null;
  /** The question that every page has to go through. */
  confirm(request: unknown): Promise<ConfirmIntentResponse>;
  schedule(request: ScheduleSendRequest): Promise<ScheduleSendResult>;
}

/** The letter is the one that the engine has: a page names it and the new time, and nothing else. */
export function createRescheduleHandler({ engine, confirm, schedule }: RescheduleDeps) {
  // Fetches the stored letter, asks the user about it with the new time, then passes the token to
  // the ordinary schedule handler. The old schedule is not cancelled first, so a cancel or a
  // failure before that last step leaves it untouched.
  return async function reschedule(request: unknown): Promise<RescheduleSendResult> {
    const { data } = RESCHEDULE.safeParse(request);
    if (!data) return refuse('missing');
    const { accountId, draftId, sendAt } = data;
    const port = engine();
    if (!port) return refuse('engine_unavailable');
    const answer = await port
      .sendCommand({
        command: 'get_scheduled_send',
        request_id: port.nextRequestId(),
        account_id: accountId,
        draft_id: draftId,
      })
      .catch((error: unknown) => failureText(error, 'the mail engine did not answer'));
    // A string can only come from the catch above, so it means that the call itself failed.
    if (typeof answer === 'string') return refuse('engine_unavailable', answer);
    if (answer.event !== 'scheduled_send') return refuse('engine_refused', unexpectedAnswer(answer));
    const { send, error } = answer;
    if (!send) return refuse('engine_refused', error ?? 'there is no scheduled send for that message');
    // A send that is already under way must not be moved, and a reply about another draft must not
    // be put before the user. Both get the same refusal.
    if (send.state !== 'scheduled' || send.account_id !== accountId || send.draft_id !== draftId) {
      return refuse('engine_refused', 'Only a send that is still waiting for its time can be rescheduled.');
    }

    // The operation id is the draft id here and in the schedule call below; the gate compares the
    // two, so they have to stay the same.
    const consent = await confirm({
      rail: 'native',
      source: 'outbox',
      operationId: draftId,
      accountId,
      draftId,
      fromIdentity: send.from_identity ?? '',
      rfc822: send.rfc822,
      sendAt,
    });
    if (consent.ok) return schedule({ operationId: draftId, accountId, draftId, sendAt, intentToken: consent.token });
    // A cancel keeps its own reason. Others, such as 'bad_request', become not_confirmed with the
    // original reason as the error text.
    return consent.reason === 'user_cancelled' ? refuse('user_cancelled') : refuse('not_confirmed', consent.reason);
  };
}

function withoutLetter(job: ScheduledSendInfo): ScheduledSend {
  // The sender identity is removed together with the text, and the remaining fields pass through
  // as they are.
  const { rfc822: _, from_identity: _identity, ...send } = job;
  return send;
}

/** Without the letters' texts: pages ask again and again. */
export async function listScheduledSends(engine: ScheduledSendEngine | null): Promise<ListScheduledSendsResult> {
  const failed = (error: string) => ({ ok: false, reason: 'read_failed', error }) as const;
  if (!engine) return { ok: false, reason: 'no_engine', error: 'no local mail engine' };
  try {
    const answer = await engine.sendCommand({ command: 'list_scheduled_sends', request_id: engine.nextRequestId() });
    if (answer.event === 'error') return failed(answer.message);
    if (answer.event !== 'scheduled_sends') return failed(unexpectedAnswer(answer));
    // A reply without a list is reported as a failed read; taken as empty, it would tell the user
    // that nothing is scheduled.
    if (!Array.isArray(answer.sends)) return failed('engine scheduled_sends reply carried no list');
    return { ok: true, sends: answer.sends.map(withoutLetter) };
  } catch (error) {
    return failed(failureText(error, 'list_scheduled_sends failed'));
  }
}

/** Nothing is ever sent by it, so nobody is asked. */
export async function cancelScheduledSend(
  engine: ScheduledSendEngine | null,
  accountId: unknown,
  draftId: unknown,
): Promise<CancelScheduledSendResult> {
  const failed = (error: string) => ({ ok: false, error }) as const;
  // Both ids come from a page as unknown values, so they are checked before the engine is asked.
  // An empty string counts as missing.
  if (!isNonEmptyText(accountId) || !isNonEmptyText(draftId)) return failed('missing account or draft');
  if (!engine) return failed('engine unavailable');
  const requestId = engine.nextRequestId();
  try {
    const answer = await engine.sendCommand({
      command: 'cancel_scheduled_send',
      request_id: requestId,
      account_id: accountId,
      draft_id: draftId,
    });
    // Success needs a task_result for this very request. An answer with another id proves nothing
    // about this send, which may still be due.
    if (answer.event !== 'task_result' || answer.request_id !== requestId) return failed(unexpectedAnswer(answer));
    return answer.ok ? { ok: true } : failed(failureText(answer.error, 'cancel failed'));
  } catch (error) {
    return failed(failureText(error, 'cancel_scheduled_send failed'));
  }
}

export interface ScheduledSendHandlers extends Pick<RescheduleDeps, 'engine'> {
  schedule(request: unknown): Promise<ScheduleSendResult>;
  letters: Pick<Letters, 'hearSchedule' | 'unschedule'>;
  reschedule(request: unknown): Promise<RescheduleSendResult>;
}

export function registerScheduledSendIpc(
  channels: Channels,
  { schedule, reschedule, engine, letters }: ScheduledSendHandlers,
): void {
  channels.handle(IPC.scheduleSend, (_event, request) => schedule(request));
  channels.handle(IPC.scheduledSendReschedule, (_event, request) => reschedule(request));
  channels.handle(IPC.scheduledSendsList, async () => {
    const answer = await listScheduledSends(engine());
    // Only a list that was really read is passed on; a failed read says nothing about which
    // letters are waiting.
    if (answer.ok) letters.hearSchedule(answer.sends);
    return answer;
  });
  channels.handle(IPC.scheduledSendCancel, async (_event, accountId, draftId) => {
    const answer = await cancelScheduledSend(engine(), accountId, draftId);
    // An ok answer means that both ids passed the text check, so String changes nothing and only
    // satisfies the types.
    if (answer.ok) letters.unschedule(String(accountId), String(draftId));
    return answer;
  });
}
