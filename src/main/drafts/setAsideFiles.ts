/**
 * Takes the files out of a message before it is parsed: a parser looks at every line, and the Base64 of a large file
 * would hold the whole program for a second. What stands in a file's place leads back to it.
 */
import { randomUUID } from 'node:crypto';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { Attachment } from 'postal-mime';
import { createPace } from '../pace/pace.ts';

/** No program writes so much about one part. */
const LONGEST_HEADER = 64 * 1024;
const INDEX_DIGITS = 6;
/** Then others get their turn. */
const LONGEST_TURN_MS = 10;
const PIECE_BYTES = 256 * 1024;

const fieldOf = (header: string, name: string) =>
  new RegExp(`^${name}:(?:\\r?\\n[ \\t]|[ \\t])*([^\\s;]+)`, 'im').exec(header)?.[1]?.toLowerCase();

function isFile(header: string): boolean {
  if (fieldOf(header, 'content-transfer-encoding') !== 'base64') return false;
  const type = fieldOf(header, 'content-type') ?? 'text/plain';
  if (type.startsWith('multipart/')) return false;
  return !['text/plain', 'text/html'].includes(type) || fieldOf(header, 'content-disposition') === 'attachment';
}

/** Of what was looked for once, nothing is looked for again before that place. */
function createFinder(source: Buffer, wanted: string) {
  let found = -1;
  return (from: number) => {
    if (found < from) {
      const next = source.indexOf(wanted, from);
      found = next < 0 ? Infinity : next;
    }
    return found;
  };
}

/** Piece by piece: four characters make three bytes, wherever the lines break. */
async function decode(body: Buffer): Promise<Uint8Array> {
  const bytes = Buffer.allocUnsafe(Math.ceil((body.length * 3) / 4));
  let length = 0;
  let rest = '';
  for (let at = 0; at < body.length; at += PIECE_BYTES) {
    const text = rest + body.toString('latin1', at, at + PIECE_BYTES).replace(/\s+/g, '');
    // What follows the padding is not part of the file.
    const isLast = text.includes('=') || at + PIECE_BYTES >= body.length;
    const whole = isLast ? text.length : text.length - (text.length % 4);
    rest = text.slice(whole);
    length += bytes.write(text.slice(0, whole), length, 'base64');
    if (isLast) break;
    await nextTurn();
  }
  return bytes.subarray(0, length);
}

export async function setAsideFiles(source: Buffer) {
  const name = randomUUID();
  const markOf = (index: number) => btoa(name + String(index).padStart(INDEX_DIGITS, '0'));
  const bodies: Buffer[] = [];
  const kept: Buffer[] = [];
  let keptTo = 0;
  // A message may have either kind of line end.
  const blankLine = createFinder(source, '\n\r\n');
  const bareBlankLine = createFinder(source, '\n\n');
  const pace = createPace(LONGEST_TURN_MS);
  for (let headerAt = 0; headerAt < source.length;) {
    if (pace.isSpent()) await pace.rest();
    const bodyAt = Math.min(blankLine(headerAt) + 3, bareBlankLine(headerAt) + 2, source.length);
    // Base64 has no hyphen, so the next line that begins with two of them ends a file.
    const delimiter = source.indexOf('\n--', bodyAt - 1);
    const end = delimiter < 0 ? source.length : delimiter;
    if (bodyAt < end && bodyAt - headerAt < LONGEST_HEADER && isFile(source.toString('latin1', headerAt, bodyAt))) {
      kept.push(source.subarray(keptTo, bodyAt), Buffer.from(markOf(bodies.length)));
      keptTo = source[end - 1] === 0x0d ? end - 1 : end;
      bodies.push(source.subarray(bodyAt, keptTo));
    }
    const lineEnd = delimiter < 0 ? -1 : source.indexOf('\n', delimiter + 1);
    headerAt = lineEnd < 0 ? source.length : lineEnd + 1;
  }
  kept.push(source.subarray(keptTo));

  const mark = new RegExp(`${btoa(name)}[\\w+/]{8}`, 'g');
  /** What only looked like a file, in a text or in a message within this one. */
  const restored = (text: string) =>
    text.replace(mark, (found) => bodies[Number(atob(found).slice(-INDEX_DIGITS))]!.toString('latin1'));

  return {
    skeleton: Buffer.concat(kept),
    restored,
    /** The bytes of a file as its sender had them. */
    async contentOf({ content }: Pick<Attachment, 'content'>): Promise<Uint8Array> {
      const bytes = Buffer.from(content as ArrayBuffer);
      const text = bytes.toString('latin1');
      if (text.startsWith(name)) return decode(bodies[Number(text.slice(name.length).trim())]!);
      return text.includes(btoa(name)) ? Buffer.from(restored(text), 'latin1') : bytes;
    },
  };
}
