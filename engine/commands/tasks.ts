/** Answers `execute_task`, its sister for agents and the list of changes that failed while nobody was looking. */
import { readOnlyHere } from '../outbound/onlyHere.ts';
import { createOutbound } from '../outbound/outbound.ts';
import { taskResult } from '../taskResult.ts';
import type { CommandFamily, Engine } from '../types.ts';
import { createSendHandlers } from './sends.ts';

/**
 * One outbound serves the handlers and is ended by stop, so what they have begun and what is
 * stopped are the same work.
 */
export function createOutboundFamily(engine: Engine): CommandFamily {
  const outbound = createOutbound(engine);
  return {
    handlers: {
      ...createSendHandlers(outbound),
      async execute_task({ request_id, account_id, task }) {
        // The request id goes along with the task, and the verdict comes back as a task result:
        // null for success, otherwise the reason.
        const verdict = await outbound.execute(account_id, task, request_id);
        return taskResult(request_id, verdict.ok ? null : verdict.error);
      },
      async execute_automated_task({ request_id, account_id, task }) {
        // The last argument is the sole difference from execute_task: it marks the task as
        // automated.
        const verdict = await outbound.execute(account_id, task, request_id, true);
        return taskResult(request_id, verdict.ok ? null : verdict.error);
      },
      list_offline_ops: ({ request_id }) => ({ event: 'offline_ops', request_id, ops: outbound.failures() }),
      dismiss_offline_op({ request_id, account_id, op_id }) {
        // False means that no such failure is noted for this account, and the answer names the id.
        const isKnown = outbound.dismissFailure(account_id, op_id);
        return taskResult(request_id, isKnown ? null : `dismiss offline op: unknown op ${op_id}`);
      },
      // Read straight from the queue, without going through outbound.
      list_only_here: ({ request_id, person }) => ({
        event: 'only_here',
        request_id,
        ...readOnlyHere(engine.queue, person),
      }),
    },
    stop: () => outbound.stop(),
  };
}
