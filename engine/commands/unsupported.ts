/** Answers what no part of the engine does. */
import { awaitedRequestId, type ClientCommand } from '../../src/engine/commands.ts';
import type { EventOf } from '../../src/engine/events.ts';
import { taskResult } from '../taskResult.ts';

/**
 * A command for which nobody awaits an answer gives undefined, and the engine then sends nothing.
 * Others are told which command is unsupported.
 */
export function answerUnsupported(command: ClientCommand): EventOf<'task_result'> | undefined {
  const requestId = awaitedRequestId(command);
  return requestId === undefined ? undefined : taskResult(requestId, `unsupported: ${command.command}`);
}
