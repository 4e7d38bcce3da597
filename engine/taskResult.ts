import type { EventOf } from '../src/engine/events.ts';

/** The answer to a command that has no event of its own: yes, or why not. */
export const taskResult = (requestId: number | undefined, error: string | null = null): EventOf<'task_result'> => ({
  event: 'task_result',
  request_id: requestId ?? 0,
  ok: error === null,
  error,
});
