/** Events as they come over bad lines: in pieces that end anywhere. */
import type { Answer } from './routes.ts';

export const event = (name: string, data: unknown) => `event: ${name}\ndata: ${JSON.stringify(data)}\n\n`;
export const HEARTBEAT = ': still here\n\n';

const SHORTEST_PIECE = 7;
const MOST_PIECES = 2000;

async function* torn(texts: AsyncIterable<string>) {
  for await (const text of texts) {
    const length = Math.max(SHORTEST_PIECE, Math.ceil(text.length / MOST_PIECES));
    for (let at = 0; at < text.length; at += length) {
      yield text.slice(at, at + length);
      // Else several of them leave as one.
      await new Promise(setImmediate);
    }
  }
}

export const eventStream = (texts: AsyncIterable<string>): Answer => ({
  status: 200,
  headers: { 'content-type': 'text/event-stream; charset=utf-8' },
  body: torn(texts),
});
