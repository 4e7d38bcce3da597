/** Has the engine put the mail of one account under the id of another. */
import { setTimeout as wait } from 'node:timers/promises';
import type { AccountId } from '../../../engine/accounts.ts';
import { failureText } from '../../../shared/failureText.ts';
import type { EngineCommandPort } from '../../engine/ports.ts';

const LONGEST_REKEY_MS = 120_000;

export type StepResult = { ok: true } | { ok: false; reason: string };

export type EngineRekey = (from: AccountId, to: AccountId) => Promise<StepResult>;

/**
 * Turns each ending, be it an answer, a timeout or a throw, into a StepResult, so callers need no
 * catch. A timeout ends only the waiting: the command is not withdrawn.
 */
export function createEngineRekey(
  engine: Pick<EngineCommandPort, 'sendCommand' | 'nextRequestId'>,
  timeoutMs = LONGEST_REKEY_MS,
): EngineRekey {
  return async (from, to) => {
    // Lets the finally block clear the timer once the race is decided.
    const answered = new AbortController();
    try {
      const answer = await Promise.race([
        engine.sendCommand({
          command: 'rekey_account',
          request_id: engine.nextRequestId(),
          from_account_id: from,
          to_account_id: to,
        }),
        wait(timeoutMs, null, { ref: false, signal: answered.signal }),
      ]);
      // The timer yields null, so an empty answer means that it won.
      if (!answer) return { ok: false, reason: 'rekey_timeout' };
      if (answer.event !== 'task_result') return { ok: false, reason: `rekey_unexpected_${answer.event}` };
      return answer.ok ? { ok: true } : { ok: false, reason: failureText(answer.error, 'rekey_refused') };
    } catch (error) {
      return { ok: false, reason: `rekey_failed: ${failureText(error, 'unknown error')}` };
    } finally {
      // Aborting makes a pending wait reject, which is harmless because the race has already
      // settled and handles that rejection.
      answered.abort();
    }
  };
}
