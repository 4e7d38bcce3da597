/**
 * Hands the changes that pages make to mail to the mail engine: to messages, drafts and folders, and never a send. What
 * became of each follows as an event.
 */
import { IPC } from '../../../bridge/channels.ts';
import { gateExecuteTask, type ExecuteTaskAck, type ExecuteTaskCommand } from '../../../bridge/gates.ts';
import { type AccountId, isPlatformShapedAccountId } from '../../engine/accounts.ts';
import type { EngineEvent } from '../../engine/events.ts';
import type { LongText } from '../../engine/longText.ts';
import { failureText } from '../../shared/failureText.ts';
import type { Channels } from '../channels/channels.ts';
import type { Letters } from '../letters/letters.ts';
import { assertSaveDraftAttachmentIntegrity } from './savedAttachments.ts';

export interface ExecuteTaskPorts {
  port: { sendCommand(command: ExecuteTaskCommand): Promise<EngineEvent> };
  hasAccount(accountId: AccountId): boolean;
  letters: Pick<Letters, 'begin' | 'end' | 'refusalOf'>;
  /** Whether code that is not the program's own may press what a user could. */
  isWindowOpenToCode?(): boolean;
  /** Of what the engine will never answer. */
  publishOutcome(event: EngineEvent): void;
}

type Rejection = Extract<ExecuteTaskAck, { accepted: false }>['rejection'];
const refuse = (code: Rejection['code'], message: string): ExecuteTaskAck => ({
  accepted: false,
  rejection: { code, message },
});

const TRASH_STAYS =
  'Nothing was deleted: while diagnostics may run code in this window, the trash is not emptied. Start Tavren Mail without that.';

const refuseDiscard = (draftId: string) =>
  refuse('send_draft_forbidden', `draft '${draftId}' is being sent; it was not discarded`);

export function createExecuteTaskHandler(ports: ExecuteTaskPorts) {
  const { port, hasAccount, letters, isWindowOpenToCode, publishOutcome } = ports;

  async function dispatch(command: ExecuteTaskCommand): Promise<void> {
    const { request_id, account_id, task } = command;
    // A version that is on its way must not bring it back.
    const stop = task.op === 'discard_draft' ? letters.begin(account_id, task.draft_id, 'discarding') : undefined;
    try {
      const answer = await port.sendCommand(command);
      if (task.op === 'discard_draft' && answer.event === 'task_result' && answer.ok) {
        letters.end(account_id, task.draft_id, 'discarded');
      }
    } catch (error) {
      // The engine will never answer, and the page waits for this number.
      publishOutcome({
        event: 'task_result',
        request_id,
        ok: false,
        error: `dispatch_failed: ${failureText(error, 'no answer')}`,
      });
    } finally {
      stop?.();
    }
  }

  return (input: unknown): ExecuteTaskAck => {
    const decision = gateExecuteTask(input);
    if (!decision.forward) return decision.ack;
    const { command } = decision;
    const { request_id, account_id, task } = command;
    if (!hasAccount(account_id)) {
      const message = `account '${account_id}' is not a writable engine account (read-only platform account?)`;
      return refuse('unknown_account', message);
    }
    // All else can be brought back.
    if (task.op === 'empty_trash' && isWindowOpenToCode?.()) return refuse('open_window', TRASH_STAYS);
    if (task.op === 'save_draft') {
      const refusal = letters.refusalOf('save', account_id, task.draft_id);
      const why = refusal === 'being_sent' ? 'is being sent with its confirmed content' : 'was sent or discarded';
      if (refusal) return refuse('send_draft_forbidden', `draft '${task.draft_id}' ${why}; save refused`);
    }
    // Between its save and its send the engine would let go of it, and nobody could say what became of the send.
    if (task.op === 'discard_draft' && letters.refusalOf('discard', account_id, task.draft_id)) {
      return refuseDiscard(task.draft_id);
    }
    void dispatch(command);
    return { accepted: true, requestId: request_id };
  };
}

export interface MailChangesPorts extends ExecuteTaskPorts {
  isEngineRunning(): boolean;
  /** Puts the files of a message in the place of their marks; null when one is not there. */
  fillStagedFiles?(rfc822: string): Promise<string | LongText | null>;
}

export function createMailChanges({ isEngineRunning, fillStagedFiles, ...ports }: MailChangesPorts) {
  const execute = createExecuteTaskHandler(ports);
  /** Checking a large draft takes a while, and no later version, nor its removal, may overtake it. */
  let lastDraftChange: Promise<unknown> = Promise.resolve();

  async function saveChecked(command: ExecuteTaskCommand): Promise<ExecuteTaskAck> {
    const checked = await assertSaveDraftAttachmentIntegrity(command);
    if (!checked.ok) return { accepted: false, rejection: checked.rejection };
    const { task } = checked.command;
    if (task.op !== 'save_draft' || !fillStagedFiles || typeof task.rfc822 !== 'string')
      return execute(checked.command);
    const rfc822 = await fillStagedFiles(task.rfc822);
    if (rfc822 === null) {
      return refuse('malformed_task', 'file_missing: a file of this draft is no longer on this computer; not saved');
    }
    return execute({ ...checked.command, task: { ...task, rfc822 } });
  }

  /** The cloud keeps no drafts: with the letter that lies on this computer all of it is gone. */
  function discardHere(requestId: number, accountId: AccountId, draftId: string): ExecuteTaskAck {
    if (ports.letters.refusalOf('discard', accountId, draftId)) return refuseDiscard(draftId);
    ports.letters.end(accountId, draftId, 'discarded');
    ports.publishOutcome({ event: 'task_result', request_id: requestId, ok: true, error: null });
    return { accepted: true, requestId };
  }

  return (input: unknown): ExecuteTaskAck | Promise<ExecuteTaskAck> => {
    const decision = gateExecuteTask(input);
    if (!decision.forward) return decision.ack;
    const { request_id, account_id, task } = decision.command;
    if (task.op === 'discard_draft' && isPlatformShapedAccountId(account_id))
      return discardHere(request_id, account_id, task.draft_id);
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
