/**
 * Has the engine change mail, and tells what became of it. A change is safe once the engine has taken it: its server may
 * get it later, and a refusal that comes then is told as an event of its own.
 */
import type { ExecuteTaskAck, ExecuteTaskCommand } from '../../bridge/gates.ts';
import type { AccountId } from '../engine/accounts.ts';
import type { EngineEvent } from '../engine/events.ts';
import { executeTaskCommand } from '../engine/tasks.ts';
import { nextRequestId } from './bridge/requestIds.ts';

export type TaskOutcome = { ok: true } | { ok: false; error: string };

/** Carries one command to the engine. */
export type CommandSink = (command: ExecuteTaskCommand) => Promise<ExecuteTaskAck>;

export interface MailTasksPorts {
  onCommand: CommandSink;
  onEngineEvent(callback: (event: EngineEvent) => void): () => void;
}

export type MailTasks = ReturnType<typeof createMailTasks>;

const textOf = (error: unknown) => (error instanceof Error ? error.message : String(error));

export function createMailTasks({ onCommand, onEngineEvent }: MailTasksPorts) {
  const awaited = new Map<number, (outcome: TaskOutcome) => void>();
  const settle = (requestId: number, outcome: TaskOutcome) => {
    awaited.get(requestId)?.(outcome);
    awaited.delete(requestId);
  };

  return {
    /** Until the function that it returns is called. */
    follow: () =>
      onEngineEvent((event) => {
        if (event.event !== 'task_result') return;
        settle(event.request_id, event.ok ? { ok: true } : { ok: false, error: event.error ?? '' });
      }),

    /** The command leaves at once. */
    run(accountId: AccountId, task: ExecuteTaskCommand['task']): Promise<TaskOutcome> {
      const command = executeTaskCommand(accountId, nextRequestId(), task);
      const requestId = command.request_id;
      const { promise, resolve } = Promise.withResolvers<TaskOutcome>();
      awaited.set(requestId, resolve);
      onCommand(command).then(
        (ack) => {
          if (!ack.accepted) settle(requestId, { ok: false, error: ack.rejection.message });
        },
        (error: unknown) => settle(requestId, { ok: false, error: textOf(error) }),
      );
      return promise;
    },
  };
}
