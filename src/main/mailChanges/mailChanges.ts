/** Hands the changes that pages make to messages to the mail engine. What became of each follows as an event. */
import { IPC } from '../../../bridge/channels.ts';
import { gateExecuteTask, type ExecuteTaskAck, type ExecuteTaskCommand } from '../../../bridge/gates.ts';
import type { AccountId } from '../../engine/accounts.ts';
import type { EngineEvent } from '../../engine/events.ts';
import type { Channels } from '../channels/channels.ts';

export interface MailChangesPorts {
  port: { sendCommand(command: ExecuteTaskCommand): Promise<unknown> };
  hasAccount(accountId: AccountId): boolean;
  publish(event: EngineEvent): void;
}

type Rejection = Extract<ExecuteTaskAck, { accepted: false }>['rejection'];
const refuse = (code: Rejection['code'], message: string): ExecuteTaskAck => ({
  accepted: false,
  rejection: { code, message },
});

export function createExecuteTaskHandler({ port, hasAccount, publish }: MailChangesPorts) {
  return (input: unknown): ExecuteTaskAck => {
    const decision = gateExecuteTask(input);
    if (!decision.forward) return decision.ack;
    const { command } = decision;
    const { request_id, account_id, task } = command;
    if (!hasAccount(account_id)) {
      const message = `account '${account_id}' is not a writable engine account (read-only platform account?)`;
      return refuse('unknown_account', message);
    }
    // A draft's files would have to be checked first, and nothing writes drafts or folders yet.
    if (!('message_id' in task)) return refuse('malformed_task', `${task.op} is not available yet`);
    port.sendCommand(command).catch((error: unknown) => {
      // The engine will never answer, and the page waits for this number.
      const reason = error instanceof Error ? error.message : String(error);
      publish({ event: 'task_result', request_id, ok: false, error: `dispatch_failed: ${reason}` });
    });
    return { accepted: true, requestId: request_id };
  };
}

export function registerMailChangesChannel(channels: Channels, ports: MailChangesPorts): void {
  const execute = createExecuteTaskHandler(ports);
  channels.handle(IPC.executeTask, (_event, command) => execute(command));
}
