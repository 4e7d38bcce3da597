/** What the engine is told of push, and what it was told last, so that it hears nothing twice. */
import type { AccountConfig, AccountId } from '../../engine/accounts.ts';
import type { ClientCommand } from '../../engine/commands.ts';
import { failureText } from '../../shared/failureText.ts';
import type { EngineCommandPort } from '../engine/ports.ts';

/**
 * Spreads over the union, so that each command keeps its own fields. A plain `Omit` on the union
 * would keep only those that all commands share.
 */
type Unnumbered<Any> = Any extends unknown ? Omit<Any, 'request_id'> : never;

export type EngineSide = ReturnType<typeof createEngineSide>;

/** Each answers why it failed, or nothing. */
export function createEngineSide(engine: EngineCommandPort, log: (line: string) => void) {
  /** That the mailbox listens, or why not. */
  const told = new Map<AccountId, { isStarted: true } | { reason: string }>();

  // Turns a refusal, an unexpected reply and a thrown error alike into a text, so callers test one
  // value: undefined means that the engine agreed.
  async function send(command: Unnumbered<ClientCommand>): Promise<string | undefined> {
    try {
      const answer = await engine.sendCommand({ ...command, request_id: engine.nextRequestId() } as ClientCommand);
      if (answer.event !== 'task_result') return `unexpected engine reply ${answer.event}`;
      return answer.ok ? undefined : failureText(answer.error, 'refused');
    } catch (error) {
      return failureText(error, 'refused');
    }
  }

  async function stop(accountId: AccountId, reason: string): Promise<string | undefined> {
    const fault = await send({ command: 'stop_cloud_push', account_id: accountId, reason });
    // Noted only once the engine has accepted it. After a failure the old entry stays, and the
    // next pass tries again.
    if (!fault) told.set(accountId, { reason });
    return fault;
  }

  return {
    stop,

    async start(config: AccountConfig, relayId: string): Promise<string | undefined> {
      const fault = await send({ command: 'start_cloud_push', config, relay_account_id: relayId });
      if (!fault) told.set(config.account_id, { isStarted: true });
      return fault;
    },

    // Leaves no trace in `told`; whether a key is due is for the caller to decide.
    giveCredential: (origin: string, bearer: string) =>
      send({ command: 'set_push_relay_credential', relay_origin: origin, relay_bearer: bearer }),

    tellOf: (accountId: AccountId, event: 'reauthorization_required' | 'subscription_removed') =>
      send({ command: 'cloud_push_lifecycle', account_id: accountId, event }),

    async markUnavailable(accountId: AccountId, reason: string): Promise<void> {
      const latest = told.get(accountId);
      // The same reason twice in a row is sent once, while a new reason, or one after a start,
      // goes through.
      if (latest && 'reason' in latest && latest.reason === reason) return;
      const fault = await stop(accountId, reason);
      if (fault) log(`[push] could not record push state for an account: ${fault}`);
    },

    // False after a stop, after `forget`, and for a mailbox whose start the engine refused.
    isStarted(accountId: AccountId): boolean {
      const latest = told.get(accountId);
      return latest !== undefined && 'isStarted' in latest;
    },

    /** The engine knows nothing of the mailbox any more. */
    forget: (accountId: AccountId): void => void told.delete(accountId),
  };
}
