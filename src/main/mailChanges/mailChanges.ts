/**
 * Hands the changes that pages make to mail to the mail engine: to messages, drafts and folders, and never a send. What
 * became of each follows as an event.
 */
import { IPC } from '../../../bridge/channels.ts';
import { gateExecuteTask, type ExecuteTaskAck, type ExecuteTaskCommand } from '../../../bridge/gates.ts';
import type { AccountId } from '../../engine/accounts.ts';
import type { EngineEvent } from '../../engine/events.ts';
import type { Channels } from '../channels/channels.ts';
import { assertSaveDraftAttachmentIntegrity } from './savedAttachments.ts';

export interface ExecuteTaskPorts {
  port: { sendCommand(command: ExecuteTaskCommand): Promise<unknown> };
  hasAccount(accountId: AccountId): boolean;
  /** Whether a draft is being sent, with the content that the user has confirmed. */
  isDraftLocked?(accountId: AccountId, draftId: string): boolean;
  publishDispatchFailure(event: EngineEvent): void;
}

type Rejection = Extract<ExecuteTaskAck, { accepted: false }>['rejection'];
const refuse = (code: Rejection['code'], message: string): ExecuteTaskAck => ({
  accepted: false,
  rejection: { code, message },
});

export function createExecuteTaskHandler(ports: ExecuteTaskPorts) {
  const { port, hasAccount, isDraftLocked, publishDispatchFailure } = ports;
  return (input: unknown): ExecuteTaskAck => {
    const decision = gateExecuteTask(input);
    if (!decision.forward) return decision.ack;
    const { command } = decision;
    const { request_id, account_id, task } = command;
    if (!hasAccount(account_id)) {
      const message = `account '${account_id}' is not a writable engine account (read-only platform account?)`;
      return refuse('unknown_account', message);
    }
    if (task.op === 'save_draft' && isDraftLocked?.(account_id, task.draft_id)) {
      const message = `draft '${task.draft_id}' is being sent with its confirmed content; save refused`;
      return refuse('send_draft_forbidden', message);
    }
    port.sendCommand(command).catch((error: unknown) => {
      // The engine will never answer, and the page waits for this number.
      const reason = error instanceof Error ? error.message : String(error);
      publishDispatchFailure({ event: 'task_result', request_id, ok: false, error: `dispatch_failed: ${reason}` });
    });
    return { accepted: true, requestId: request_id };
  };
}

export interface MailChangesPorts extends ExecuteTaskPorts {
  isEngineRunning(): boolean;
}

export function createMailChanges({ isEngineRunning, ...ports }: MailChangesPorts) {
  const execute = createExecuteTaskHandler(ports);
  /** Checking a large draft takes a while, and no later version, nor its removal, may overtake it. */
  let lastDraftChange: Promise<unknown> = Promise.resolve();

  async function saveChecked(command: ExecuteTaskCommand): Promise<ExecuteTaskAck> {
    const checked = await assertSaveDraftAttachmentIntegrity(command);
    return checked.ok ? execute(checked.command) : { accepted: false, rejection: checked.rejection };
  }

  return (input: unknown): ExecuteTaskAck | Promise<ExecuteTaskAck> => {
    const decision = gateExecuteTask(input);
    if (!decision.forward) return decision.ack;
    if (!isEngineRunning()) return refuse('malformed_task', 'no live engine running');
    const { command } = decision;
    if (command.task.op !== 'save_draft' && command.task.op !== 'discard_draft') return execute(command);
    const change = lastDraftChange.then(() => saveChecked(command));
    lastDraftChange = change.catch(() => {});
    return change;
  };
}

export function registerMailChangesChannel(channels: Channels, ports: MailChangesPorts): void {
  const change = createMailChanges(ports);
  channels.handle(IPC.executeTask, (_event, command) => change(command));
}
