/** Letters that leave later, and letters of which nobody knows whether they arrived. */
import type { Outbound } from '../outbound/outbound.ts';
import { taskResult } from '../taskResult.ts';
import type { CommandHandlers } from '../types.ts';

/**
 * Verdicts become task results in which null means success and a text says why not. The two lists
 * of parts come from the same outbound that carries out tasks.
 */
export function createSendHandlers({ schedules, resends }: Pick<Outbound, 'schedules' | 'resends'>): CommandHandlers {
  return {
    async schedule_send(command) {
      // The whole command is handed on, not just its ids.
      const verdict = await schedules.schedule(command);
      return taskResult(command.request_id, verdict.ok ? null : verdict.error);
    },
    get_scheduled_send: ({ request_id, account_id, draft_id }) => ({
      event: 'scheduled_send',
      request_id,
      send: schedules.get(account_id, draft_id),
    }),
    list_scheduled_sends: ({ request_id }) => ({ event: 'scheduled_sends', request_id, sends: schedules.list() }),
    async cancel_scheduled_send({ request_id, account_id, draft_id }) {
      const verdict = await schedules.cancel(account_id, draft_id);
      return taskResult(request_id, verdict.ok ? null : verdict.error);
    },

    preview_send_submission({ request_id, account_id, draft_id }) {
      // A text here is the reason why there is no preview, and goes out as a failed task; anything
      // else is the preview itself.
      const preview = resends.preview(account_id, draft_id);
      return typeof preview === 'string'
        ? taskResult(request_id, preview)
        : { event: 'resend_preview', request_id, preview };
    },
    async resolve_send_submission(command) {
      // The engine sets no time limit for this answer, so it may take longer than others.
      const verdict = await resends.resolve(command);
      return taskResult(command.request_id, verdict.ok ? null : verdict.error);
    },
  };
}
