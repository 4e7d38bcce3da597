/** Answers `execute_task` and the list of changes that failed while nobody was looking. */
import { createOutbound } from '../outbound/outbound.ts';
import { textOf, type Verdict } from '../outbound/verdict.ts';
import type { CommandFamily, Engine } from '../types.ts';

export function createOutboundFamily(engine: Engine): CommandFamily {
  const outbound = createOutbound(engine);
  const toResult = (request_id: number, verdict: Verdict) => ({
    event: 'task_result' as const,
    request_id,
    ok: verdict.ok,
    error: verdict.ok ? null : verdict.error,
  });
  return {
    handlers: {
      async execute_task({ request_id, account_id, task }) {
        try {
          return toResult(request_id, await outbound.execute(account_id, task, request_id));
        } catch (error) {
          return toResult(request_id, { ok: false, error: textOf(error) });
        }
      },
      list_offline_ops: ({ request_id }) => ({ event: 'offline_ops', request_id, ops: outbound.failures() }),
      dismiss_offline_op({ request_id, account_id, op_id }) {
        const isKnown = outbound.dismissFailure(account_id, op_id);
        return toResult(
          request_id,
          isKnown ? { ok: true } : { ok: false, error: `dismiss offline op: unknown op ${op_id}` },
        );
      },
    },
    stop: () => outbound.stop(),
  };
}
