/** What other parts of the main process hold of the engine: exactly the operations they need, failing where none runs. */
import type { AccountConfig } from '../../engine/accounts.ts';
import type { ClientCommand } from '../../engine/commands.ts';
import type { EngineEvent, EventOf, ProbeLeg } from '../../engine/events.ts';
import type { EngineEventListener } from './eventFeed.ts';

/** The supervisor, as everybody else sees it. */
export interface EngineCommandPort {
  /** Resolves with the event that answers the command, whatever it says; rejects when none can come. */
  sendCommand(command: ClientCommand): Promise<EngineEvent>;
  onEvent(listener: EngineEventListener): () => void;
  nextRequestId(): number;
}

/** Looks for the engine at each call, because it may come later than whoever sends. */
export function createCommandSender(
  engine: () => Pick<EngineCommandPort, 'sendCommand'> | undefined,
): EngineCommandPort['sendCommand'] {
  return async (command) => {
    const port = engine();
    if (!port) throw new Error('no live engine running');
    return port.sendCommand(command);
  };
}

export const unexpectedAnswer = (event: EngineEvent) => `unexpected engine response '${event.event}'`;

export interface AccountsTaskResult {
  ok: boolean;
  error: string | null;
  /** What each server said to a test. Without them, outgoing mail counts as not verified. */
  legs?: ProbeLeg[];
}

/** Each rejects when the engine could not be asked. */
export interface AccountsEnginePort {
  addAccount(config: AccountConfig): Promise<AccountsTaskResult>;
  testAccount(config: AccountConfig): Promise<AccountsTaskResult>;
  removeAccount(accountId: string): Promise<AccountsTaskResult>;
}

export function buildAccountsEnginePort(
  port: Pick<EngineCommandPort, 'sendCommand'>,
  nextId: () => number,
): AccountsEnginePort {
  const verdict = (answer: EngineEvent): AccountsTaskResult =>
    answer.event === 'task_result'
      ? { ok: answer.ok, error: answer.error }
      : { ok: false, error: unexpectedAnswer(answer) };
  return {
    async addAccount(config) {
      return verdict(await port.sendCommand({ command: 'add_account', request_id: nextId(), config }));
    },
    async testAccount(config) {
      const answer = await port.sendCommand({ command: 'test_account', request_id: nextId(), config });
      if (answer.event !== 'account_probe_result') return verdict(answer);
      return { ok: answer.ok, error: answer.error ?? null, legs: answer.legs };
    },
    async removeAccount(accountId) {
      return verdict(
        await port.sendCommand({ command: 'remove_account', request_id: nextId(), account_id: accountId }),
      );
    },
  };
}

export function formatLocalRuleError({ account_id, rule_id, message_id, error }: EventOf<'local_rule_error'>): string {
  const rule = rule_id == null ? 'rules' : `rule ${rule_id}`;
  const message = message_id == null ? '' : ` on message ${message_id}`;
  return `[tavren-mail][rules] ${rule}${message} failed for account ${account_id}: ${error}`;
}

export function attachLocalRuleErrorLog(
  source: Pick<EngineCommandPort, 'onEvent'>,
  log: (line: string) => void,
): () => void {
  return source.onEvent((event) => {
    if (event.event !== 'local_rule_error') return;
    try {
      log(formatLocalRuleError(event));
    } catch {
      // A full disk must not keep the event from the windows.
    }
  });
}
