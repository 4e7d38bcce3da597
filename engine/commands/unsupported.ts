/** What mail servers of the plain kind cannot do, and what waits for a part of the engine that is not there yet. */
import { awaitedRequestId } from '../../src/engine/commands.ts';
import type { EventOf } from '../../src/engine/events.ts';
import type { ClientCommand, CommandFamily } from '../types.ts';

const refuse = (requestId: number, error: string): EventOf<'task_result'> => ({
  event: 'task_result',
  request_id: requestId,
  ok: false,
  error,
});

export function answerUnsupported(command: ClientCommand): EventOf<'task_result'> | undefined {
  const requestId = awaitedRequestId(command);
  return requestId === undefined ? undefined : refuse(requestId, `unsupported: ${command.command}`);
}

export function createProviderRulesFamily(): CommandFamily {
  const noRules = ({ request_id }: { request_id: number }) =>
    refuse(request_id, 'unsupported by this provider: server rules are not supported by this provider');
  return { handlers: { list_rules: noRules, create_rule: noRules, update_rule: noRules, delete_rule: noRules } };
}
