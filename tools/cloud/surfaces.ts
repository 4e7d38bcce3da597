/**
 * The lines on which computers wait for the assistant's questions:
 *
 *     const result = await cloud.surfaces.ask('mail_list_threads', { account_id });
 *     cloud.surfaces.ask('mail_archive', { account_id, message_id }, { id: 'r-1' });   // with what else it says
 *     cloud.surfaces.behaviour.conduct = 'silent';                                     // no heartbeat any more
 *
 * A question goes out on each line that is open, once there is one, and settles with what comes back for it.
 */
import { randomUUID } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import { event, eventStream, HEARTBEAT } from './events.ts';
import { refusal, type Routes } from './routes.ts';
import type { createSignIn } from './signIn.ts';

export interface ToolResult {
  request_id: string;
  correlation_id: string;
  tool_use_id: string;
  tool: string;
  success: boolean;
  output: string;
  error?: string;
}

const HEARTBEAT_MS = 1000;
const LIFETIME_MS = 60_000;

export function createSurfaces({ surfaceTokens }: Pick<ReturnType<typeof createSignIn>, 'surfaceTokens'>) {
  const lines = new Set<{ say(text: string): void }>();
  const asked = new Map<string, (result: ToolResult) => void>();
  /** What was asked before anybody listened. */
  let unheard = '';
  const behaviour = { conduct: 'well' as 'well' | 'silent' };
  const results: ToolResult[] = [];

  async function* questions(): AsyncGenerator<string> {
    let waiting = HEARTBEAT + unheard;
    unheard = '';
    let wake = () => {};
    const line = { say: (text: string) => ((waiting += text), wake()) };
    lines.add(line);
    try {
      for (;;) {
        const text = waiting || (behaviour.conduct === 'well' ? HEARTBEAT : '');
        waiting = '';
        yield text;
        if (!waiting) await Promise.race([sleep(HEARTBEAT_MS), new Promise<void>((done) => (wake = done))]);
      }
    } finally {
      lines.delete(line);
    }
  }

  function say(text: string): void {
    if (lines.size === 0) unheard += text;
    for (const line of lines) line.say(text);
  }

  const openRoutes: Routes = {
    'GET /api/v1/surfaces/stream': ({ bearer }) =>
      surfaceTokens.has(bearer) ? eventStream(questions()) : refusal(401, 'unauthorized'),
    'POST /api/v1/surfaces/tool-result'({ bearer, body }) {
      const result = body as ToolResult;
      if (!surfaceTokens.has(bearer)) return refusal(401, 'unauthorized');
      if (!result.request_id) return refusal(400, 'invalid_request');
      results.push(result);
      asked.get(result.request_id)?.(result);
      return { status: 204 };
    },
  };

  return {
    behaviour,
    openRoutes,
    /** In the order in which they came. */
    results,
    lineCount: () => lines.size,
    say,
    ask(tool: string, args: object, more: { id?: string; surface?: string; expires_at?: string } = {}) {
      const id = more.id ?? randomUUID();
      const expires_at = new Date(Date.now() + LIFETIME_MS).toISOString();
      const ids = { id, correlation_id: `c-${id}`, tool_use_id: `u-${id}`, conversation_id: 'conversation-1' };
      const answer = new Promise<ToolResult>((resolve) => asked.set(id, resolve));
      say(event('surface_tool_request', { ...ids, tool, surface: 'mail', args, expires_at, ...more }));
      return answer;
    },
  };
}
