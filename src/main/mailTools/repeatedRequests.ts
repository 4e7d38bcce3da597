/** Whoever asks twice, because an old and a new connection overlap, gets one answer to both, and it is done once. */
import type { MailToolRequest, MailToolResult } from '../auth/toolRequest.ts';
import { sha256Hex } from '../sending/digests.ts';

/** Far more than a connection that begins anew has under way. */
const MOST_KEPT = 100;

/** An answer longer than `mostChars` is not kept: it is read anew. */
export function createRepeatedRequests(mostChars: number) {
  const answers = new Map<string, Promise<MailToolResult>>();
  const kept: string[] = [];

  return function once(request: MailToolRequest, run: () => Promise<MailToolResult>): Promise<MailToolResult> {
    const { id, tool_use_id, tool, args } = request;
    if (!id) return run();
    const key = sha256Hex(JSON.stringify([id, tool_use_id, tool, args]));
    const earlier = answers.get(key);
    if (earlier) return earlier;
    const answer = run().then((result) => {
      if (result.output.length > mostChars) answers.delete(key);
      else kept.push(key);
      if (kept.length > MOST_KEPT) answers.delete(kept.shift()!);
      return result;
    });
    answers.set(key, answer);
    return answer;
  };
}
