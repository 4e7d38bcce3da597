/**
 * The assistant, which says what it is told to:
 *
 *     cloud.chat.turns.push(['Let me ', 'look.', { tool: 'search_mail', args: { query: 'ferry' } }], ['At nine.']);
 *     cloud.chat.turns.push(['At ni', { isCut: true }]);
 *
 * A text is said, a tool is asked for at the end of the turn, and any other event goes out as it stands. Without a turn it says
 * what it was told.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { event, eventStream, HEARTBEAT } from './events.ts';
import { refusal, type Routes } from './routes.ts';

export type Said =
  | string
  | { tool: string; args: object }
  | { event: string; data: unknown }
  /** The line ends here, though the answer does not. */
  | { isCut: true }
  /** Thinks for so long, and is heard to. */
  | { pauseMs: number };

interface ChatBody {
  message?: string;
  conversationId?: string;
  local_tool_results?: unknown[];
}

const HEARTBEAT_MS = 100;

export function createChat() {
  const turns: Said[][] = [];
  let lastId = 0;

  async function* say(turn: Said[], conversation_id: string) {
    yield event('thinking', { conversation_id }) + HEARTBEAT;
    let isWaiting = false;
    for (const said of turn) {
      if (typeof said === 'string') yield event('text_delta', { delta: said, iteration: 1 });
      else if ('isCut' in said) return;
      else if ('event' in said) yield event(said.event, said.data);
      else if ('pauseMs' in said) {
        for (const endMs = Date.now() + said.pauseMs; Date.now() < endMs; await sleep(HEARTBEAT_MS)) yield HEARTBEAT;
      } else {
        isWaiting = true;
        const ids = { requestId: `request-${(lastId += 1)}`, toolUseId: `use-${lastId}` };
        yield event('local_tool_request', { ...ids, ...said, conversationId: conversation_id });
      }
    }
    yield event('done', { conversation_id, ...(isWaiting && { awaiting_local_tool: true }) });
  }

  const routes: Routes = {
    'POST /api/v1/assistant/chat/stream'({ body }) {
      const {
        message,
        conversationId = `conversation-${(lastId += 1)}`,
        local_tool_results: results,
      } = body as ChatBody;
      if (!message && !results) return refusal(400, 'invalid_request');
      return eventStream(say(turns.shift() ?? [message ?? ''], conversationId));
    },
  };
  return { turns, routes };
}
