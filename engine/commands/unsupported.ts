/** What mail servers of the plain kind cannot do, and what waits for a part of the engine that is not there yet. */
import { awaitedRequestId, type ClientCommand } from '../../src/engine/commands.ts';
import type { EventOf } from '../../src/engine/events.ts';
import type { CommandFamily } from '../types.ts';
import { taskResult } from './taskResult.ts';

export function answerUnsupported(command: ClientCommand): EventOf<'task_result'> | undefined {
  const requestId = awaitedRequestId(command);
  return requestId === undefined ? undefined : taskResult(requestId, `unsupported: ${command.command}`);
}

export function createProviderRulesFamily(): CommandFamily {
  const noRules = ({ request_id }: { request_id: number }) =>
    taskResult(request_id, 'unsupported by this provider: server rules are not supported by this provider');
  return { handlers: { list_rules: noRules, create_rule: noRules, update_rule: noRules, delete_rule: noRules } };
}
