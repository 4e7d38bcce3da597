/** JSON of records that hold whole files, written in turns: in one go it would hold up the main process. */
import type { ServerResponse } from 'node:http';
import { createPace } from './pace.ts';

const PIECE_CHARS = 256 * 1024;
const LONGEST_TURN_MS = 5;

/** The pieces make up what `JSON.stringify` answers. Only the record's own texts are taken apart. */
export async function* jsonInPieces(record: object): AsyncGenerator<string> {
  const pace = createPace(LONGEST_TURN_MS);
  let before = '{';
  for (const [name, value] of Object.entries(record)) {
    const isLong = typeof value === 'string' && value.length > PIECE_CHARS;
    const text = isLong ? '"' : JSON.stringify(value);
    if (text === undefined) continue;
    yield `${before}${JSON.stringify(name)}:${text}`;
    before = ',';
    if (!isLong) continue;
    // To have made such a text, and to take its first piece, each costs a turn.
    await pace.rest();
    for (let at = 0; at < value.length; at += PIECE_CHARS) {
      yield JSON.stringify(value.slice(at, at + PIECE_CHARS)).slice(1, -1);
      if (pace.isSpent()) await pace.rest();
    }
    yield '"';
  }
  yield before === '{' ? '{}' : '}';
}

/** As the whole body of an answer. A short one leaves in one piece. */
export async function endWithJson(response: ServerResponse, record: object): Promise<void> {
  let text = '';
  for await (const piece of jsonInPieces(record)) {
    text += piece;
    if (text.length < PIECE_CHARS) continue;
    response.write(text);
    text = '';
  }
  response.end(text);
}
