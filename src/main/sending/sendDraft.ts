/**
 * The one way on which a message of an account in the engine leaves. The confirmed text itself goes to the engine, once,
 * and only then is the engine asked to send it, so nothing that a page saves meanwhile can take its place.
 */
import type { SendDraftRequest, SendDraftResult, SendRefusal } from '../../../bridge/sending.ts';
import { isPlatformShapedAccountId } from '../../engine/accounts.ts';
import {
  classifyEngineSendError,
  type EngineSendFailureClass,
  failureKind,
  finalRefusal,
  letterCause,
} from '../../engine/failures.ts';
import type { LongText } from '../../engine/longText.ts';
import {
  buildSaveDraftTask,
  buildSendDraftTask,
  executeTaskCommand,
  type MailTaskWire,
  NOT_SAVED_HERE,
} from '../../engine/tasks.ts';
import { classifySaveDraftFailure } from '../../shared/saveDraftFailure.ts';
import { mintIntentPreviewToken } from '../../shared/sending/intentPreview.ts';
import { type EngineCommandPort, unexpectedAnswer } from '../engine/ports.ts';
import { EngineDied } from '../engine/requests.ts';
import type { Letters } from '../letters/letters.ts';
import type { ConfirmedSend, ConfirmedSendLedger, NativeSend } from './confirmedSendLedger.ts';
import type { IntentNonceStore } from './intentNonceStore.ts';

export { classifyEngineSendError, type EngineSendFailureClass };

interface Consents {
  gate: Pick<IntentNonceStore, 'validate'>;
  ledger: Pick<ConfirmedSendLedger, 'take' | 'holdForReplay'>;
}

export interface SendDraftDeps extends Consents {
  letters: Pick<Letters, 'begin' | 'end' | 'noteUnsent' | 'refusalOf' | 'wasHandedOver'>;
  port: Pick<EngineCommandPort, 'sendCommand'>;
  nextId(): number;
  /** Whether the engine holds the account and may write to it. */
  hasAccount(accountId: string): boolean;
  /** Hears of a letter that has waited, and does not leave because of what another device did to its draft. */
  noteTouched?: ((accountId: string, draftId: string) => void) | undefined;
  /** Runs before the engine may hand the message to a mail server. */
  beforeHandOver?: ((accountId: string, draftId: string, source: ConfirmedSend['source']) => Promise<void>) | undefined;
  /** Remembers the text of a send, for the case that its outcome stays unknown. */
  saved?: { remember(accountId: string, draftId: string, rfc822: string | LongText, sha256: string): void };
}

export const ENGINE_STOPPED_BEFORE = 'the mail engine stopped before it had begun to send';

const refuse = (rejectedReason: SendRefusal, engineMessage?: string): SendDraftResult => ({
  ok: false,
  rejectedReason,
  ...(engineMessage === undefined ? {} : { engineMessage }),
});

/** Uses up the token and what was confirmed under it, both at once, whatever comes of it. */
function spend({ gate, ledger }: Consents, { intentToken, operationId }: SendDraftRequest) {
  const confirmed = ledger.take(intentToken);
  return { confirmed, verdict: gate.validate(intentToken, operationId, 'send', confirmed?.bind) };
}

/** Why a page may not have this confirmed letter sent under the names that it gives. */
export function misfitOf(
  confirmed: Pick<NativeSend, 'accountId' | 'draftId'>,
  accountId: string,
  draftId: string,
  hasAccount: (accountId: string) => boolean,
) {
  if (confirmed.accountId !== accountId || confirmed.draftId !== draftId) return 'payload_mismatch';
  if (hasAccount(accountId)) return undefined;
  return isPlatformShapedAccountId(accountId) ? 'account_cannot_send' : 'no_account';
}

export function createSendDraftHandler(deps: SendDraftDeps) {
  const { ledger, letters, port, nextId, hasAccount, noteTouched, beforeHandOver, saved } = deps;

  /** The engine's verdict; throws when none comes. */
  async function execute(accountId: string, requestId: number, task: MailTaskWire) {
    const answer = await port.sendCommand(executeTaskCommand(accountId, requestId, task));
    if (answer.event !== 'task_result') throw new Error(unexpectedAnswer(answer));
    return answer;
  }

  async function saveAndSend(
    confirmed: ConfirmedSend,
    { accountId, draftId, fromIdentity, rfc822, sha256 }: NonNullable<ConfirmedSend['native']>,
    intentToken: string,
  ): Promise<SendDraftResult> {
    const hasWaited = confirmed.source === 'outbox';
    try {
      const save = await execute(accountId, nextId(), {
        ...buildSaveDraftTask(draftId, rfc822, fromIdentity),
        ...(hasWaited && { unless_touched: true }),
      });
      if (!save.ok && classifySaveDraftFailure(save.error) === 'provider_refused') {
        return refuse('provider_refused', save.error ?? undefined);
      }
      // Another try would be refused too, until the schedule is cancelled, and then send what was not meant any more.
      const cause = letterCause(save.error);
      if (cause === 'scheduled') return refuse('scheduled', save.error ?? undefined);
      if (cause === 'being_sent') return refuse('send_in_progress');
      if (cause === 'sent_before') return refuse('post_send_bookkeeping', save.error ?? undefined);
      if (cause === 'touched') {
        noteTouched?.(accountId, draftId);
        return refuse('draft_touched');
      }
      if (!save.ok) {
        ledger.holdForReplay(confirmed);
        const isOffline = failureKind(save.error) === 'offline';
        if (isOffline) return refuse('pre_transport', hasWaited ? (save.error ?? undefined) : undefined);
        return refuse('pre_transport', `${NOT_SAVED_HERE}${save.error ?? ''}`);
      }
    } catch {
      ledger.holdForReplay(confirmed);
      return refuse('pre_transport');
    }
    saved?.remember(accountId, draftId, rfc822, sha256);
    await beforeHandOver?.(accountId, draftId, confirmed.source);

    const requestId = nextId();
    const intent = mintIntentPreviewToken(`${intentToken};sha256=${sha256}`);
    const answer = await execute(accountId, requestId, buildSendDraftTask(draftId, intent)).catch(
      (error: unknown) => error as Error,
    );
    if (answer instanceof Error) {
      // Its record of a send comes before the first byte.
      const hasSentNothing = answer instanceof EngineDied && letters.wasHandedOver(accountId, draftId) === false;
      // Otherwise it may have got the command and be sending.
      if (!hasSentNothing) return refuse('post_transport_uncertain');
      ledger.holdForReplay(confirmed);
      // A try, unlike one without an engine: this very letter may be what ends it.
      return refuse('pre_transport', ENGINE_STOPPED_BEFORE);
    }
    if (answer.ok) return { ok: true, queuedTaskId: `send/${requestId}/${draftId}` };
    const error = answer.error ?? undefined;
    const refusal = finalRefusal(error);
    const failure = classifyEngineSendError(error);
    // Else an earlier send may be what is in its way.
    const isOwnFailure = letterCause(error) === undefined;
    if (isOwnFailure && (refusal !== undefined || failure === 'pre_transport')) letters.noteUnsent(accountId, draftId);
    if (refusal !== undefined) return refuse('provider_refused', refusal);
    if (failure === 'pre_transport') ledger.holdForReplay(confirmed);
    return refuse(failure, error);
  }

  return async function sendDraft(request: SendDraftRequest): Promise<SendDraftResult> {
    const { accountId, draftId, intentToken } = request;
    // Nothing is used up: the same confirmation can send once the other send has failed.
    const refusal = letters.refusalOf('send', accountId, draftId);
    if (refusal) return refuse(refusal);
    const { confirmed, verdict } = spend(deps, request);
    if (!verdict.ok) return refuse(verdict.reason);
    const native = confirmed?.native;
    if (!native || confirmed.rail !== 'native' || confirmed.sendAt !== undefined) return refuse('not_confirmed');
    const misfit = misfitOf(native, accountId, draftId, hasAccount);
    if (misfit) return refuse(misfit);
    const stop = letters.begin(accountId, draftId, 'leaving');
    try {
      const result = await saveAndSend(confirmed, native, intentToken);
      // Before anybody may write it again.
      if (result.ok) letters.end(accountId, draftId, 'sent');
      return result;
    } finally {
      stop();
    }
  };
}

/** Nothing can have left, so the outbox may try again later without asking anew. */
export function rejectSendDraftWithoutEngine(request: SendDraftRequest, consents: Consents): SendDraftResult {
  const { confirmed, verdict } = spend(consents, request);
  if (!verdict.ok) return refuse(verdict.reason);
  if (confirmed) consents.ledger.holdForReplay(confirmed);
  return refuse('engine_unavailable');
}
