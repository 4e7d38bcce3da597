/**
 * The one way on which a letter leaves through the cloud. What leaves is what was confirmed, byte for byte; the page has to
 * name the same once more. From before its first byte until its fate is known the outbox has the letter, which no mailbox keeps.
 */
import type { PlatformSendResult } from '../../../bridge/cloud.ts';
import { isConnectivityFailure, outcomeOfCloudSend, type SendOutcome } from '../../shared/sending/sendOutcome.ts';
import type { Letters } from '../letters/letters.ts';
import type { ConfirmedSendLedger } from './confirmedSendLedger.ts';
import { platformSendBind } from './digests.ts';
import type { IntentNonceStore } from './intentNonceStore.ts';
import type { ParsedPlatformSendRequest, PlatformSendRequest, WrittenPlatformSend } from './platformSend.ts';

export interface LivePlatformSendDeps {
  gate: Pick<IntentNonceStore, 'validate'>;
  ledger: Pick<ConfirmedSendLedger, 'dropHeldForOperation' | 'holdForReplay' | 'take'>;
  send(request: PlatformSendRequest): Promise<PlatformSendResult>;
  read(payload: unknown): ParsedPlatformSendRequest;
  letters: Pick<Letters, 'begin' | 'end' | 'refusalOf'>;
  outbox: {
    /** `isFromHere`: it waited there, and whoever tries again keeps its record. */
    keepLeaving(operationId: string, letter: WrittenPlatformSend, isFromHere: boolean): void;
    settle(operationId: string, outcome: SendOutcome, isFromHere: boolean): void;
  };
}

const refuse = (reason: string): PlatformSendResult => ({ ok: false, reason, phase: 'local_refusal' });

export function createLivePlatformSendHandler(deps: LivePlatformSendDeps) {
  const { gate, ledger, letters, outbox, read, send } = deps;

  return async function platformSend(payload: unknown): Promise<PlatformSendResult> {
    const parsed = read(payload);
    // Nothing is used up: the same confirmation can send the letter once it is mended, or the other send has failed.
    if (!parsed.ok) return refuse(parsed.reason);
    const { operationId, intentToken, sendRequest: letter } = parsed;
    const { accountId } = letter;
    const refusal = letters.refusalOf('send', accountId, operationId);
    if (refusal) return refuse(refusal === 'not_confirmed' ? 'gate:not_confirmed' : refusal);

    const confirmed = ledger.take(intentToken);
    const bind = platformSendBind(letter);
    const verdict = gate.validate(intentToken, operationId, 'send', bind);
    if (!verdict.ok) return refuse(`gate:${verdict.reason}`);
    const isConfirmed = confirmed?.operationId === operationId && confirmed.bind === bind;
    if (!isConfirmed || !confirmed.platform) return refuse('gate:not_confirmed');

    const isFromHere = confirmed.source === 'outbox';
    const stop = letters.begin(accountId, operationId, 'leaving');
    try {
      outbox.keepLeaving(operationId, letter, isFromHere);
      const result = await send(confirmed.platform);
      const isUntouched =
        !result.ok && result.phase === 'first_post_unanswered' && isConnectivityFailure(result.reason);
      if (isUntouched) ledger.holdForReplay(confirmed);
      // The cloud may have the letter, or the right to send it.
      else ledger.dropHeldForOperation(operationId);
      // Before anybody may write it again.
      if (result.ok) letters.end(accountId, operationId, 'sent');
      outbox.settle(operationId, outcomeOfCloudSend(result), isFromHere);
      return result;
    } finally {
      stop();
    }
  };
}
