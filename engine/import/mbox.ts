/** Takes an mbox file apart while it is read: it may be larger than the memory. */

/** Sender, day, month and time: quoted mail and letters that begin a line with "From" have no such line. */
const DATED_LINE =
  /^From .*\b(?:Sun|Mon|Tue|Wed|Thu|Fri|Sat),? +(?:\d+ +)?(?:Jan|Feb|Mar|Apr|May|Jun|Jul|Aug|Sep|Oct|Nov|Dec)\b.*\b\d{1,2}:\d{2}/;
/** Some programs write nothing but an address. Then a header must follow and an empty line come before. */
const BARE_LINE = /^From \S+\s*$/;
const HEADER_LINE = /^[\w-]+:/;

export const LINE_FEED = 0x0a;
export const RETURN = 0x0d;
const EMPTY_LINES = [Buffer.from('\r\n\r\n'), Buffer.from('\n\n')];
const BOUNDARY = Buffer.from('\nFrom ');
/** Enough to see the line after a boundary whole. */
const LOOK_AHEAD_BYTES = 4096;
/** Before a boundary, to see whether its line follows an empty one. */
const LOOK_BACK_BYTES = 2;

export interface MboxEntry {
  /** The line before the message, with the time of its delivery. */
  fromLine: string;
  /** Null for one that is larger than any message. */
  source: Buffer | null;
  /** Where the next entry begins in the file. */
  endsAt: number;
}

export async function* readMbox(chunks: AsyncIterable<Buffer>, largestBytes: number): AsyncGenerator<MboxEntry> {
  let pieces: Buffer[] = [];
  let entryBytes = 0;
  let taken = 0;
  let text: Buffer = Buffer.alloc(0);

  const take = (piece: Buffer) => {
    taken += piece.length;
    entryBytes += piece.length;
    if (entryBytes <= largestBytes) pieces.push(piece);
  };
  const finish = (): MboxEntry => {
    const entry = Buffer.concat(pieces);
    const lineEnd = entry.indexOf(LINE_FEED) + 1 || entry.length;
    const source = entryBytes <= largestBytes ? entry.subarray(lineEnd) : null;
    pieces = [];
    entryBytes = 0;
    return { fromLine: entry.toString('latin1', 0, lineEnd).trim(), source, endsAt: taken };
  };
  function* search(limit: number): Generator<MboxEntry> {
    let start = 0;
    let at = text.indexOf(BOUNDARY, LOOK_BACK_BYTES);
    for (; at >= 0 && at < limit; at = text.indexOf(BOUNDARY, at + 1)) {
      if (!isBoundary(text, at)) continue;
      take(text.subarray(start, at + 1));
      yield finish();
      start = at + 1;
    }
    const end = Math.max(start, limit - LOOK_BACK_BYTES);
    take(text.subarray(start, end));
    text = text.subarray(end);
  }

  for await (const chunk of chunks) {
    text = text.length === 0 ? chunk : Buffer.concat([text, chunk]);
    if (text.length > LOOK_AHEAD_BYTES) yield* search(text.length - LOOK_AHEAD_BYTES);
  }
  yield* search(text.length + LOOK_BACK_BYTES);
  if (entryBytes > 0) yield finish();
}

function isBoundary(text: Buffer, lineFeedAt: number): boolean {
  const [line = '', next = ''] = text.toString('latin1', lineFeedAt + 1, lineFeedAt + LOOK_AHEAD_BYTES).split('\n', 2);
  if (DATED_LINE.test(line)) return true;
  const before = text[lineFeedAt - 1] === RETURN ? text[lineFeedAt - 2] : text[lineFeedAt - 1];
  return before === LINE_FEED && BARE_LINE.test(line) && HEADER_LINE.test(next);
}

/** The message as it was before it was put into the file: with its own lines, and without the empty one after it. */
export function unquote(source: Buffer): Buffer {
  const endBytes = EMPTY_LINES.find((end) => source.subarray(-end.length).equals(end))?.length ?? 0;
  const message = source.subarray(0, source.length - endBytes / 2);
  if (!message.includes('\n>')) return message;
  return Buffer.from(message.toString('latin1').replace(/^>(>*From )/gm, '$1'), 'latin1');
}
