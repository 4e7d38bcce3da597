/** While all mail is erased, no command reaches the engine that could hand a message to a mail server. */
import type { ClientCommand } from '../../engine/commands.ts';
import type { EngineCommandPort } from '../engine/ports.ts';
import { eraseSendBarrierHeld } from '../letters/eraseSendBarrier.ts';

const REFUSAL = 'pre_transport: local mail is being erased; the send was refused';

const guarded = new WeakSet<object>();

export function isEngineSendCommand(command: ClientCommand): boolean {
  switch (command.command) {
    case 'execute_task':
      return command.task.op === 'send_draft';
    case 'schedule_send':
      return true;
    case 'resolve_send_submission':
      return command.action === 'resend';
    default:
      return false;
  }
}

/** For all who hold this port. Once is enough. */
export function guardEnginePortForErase(port: Pick<EngineCommandPort, 'sendCommand'>): void {
  if (guarded.has(port)) return;
  guarded.add(port);
  const send = port.sendCommand.bind(port);
  port.sendCommand = async (command) => {
    if (!eraseSendBarrierHeld() || !isEngineSendCommand(command)) return send(command);
    const { request_id: id } = command as { request_id?: unknown };
    return { event: 'task_result', request_id: typeof id === 'number' ? id : -1, ok: false, error: REFUSAL };
  };
}
