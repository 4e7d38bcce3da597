/** Takes a message apart. Nothing is copied or decoded here, so a large file in it costs nothing. */
import libmime from 'libmime';
import { decodeWords, fieldOf, readHeader, type HeaderField } from './header.ts';

export interface MimePart {
  /** As IMAP numbers it ("2", "1.3"), so that it can be fetched alone. Empty where the whole message holds parts. */
  number: string;
  /** In lower case, as are the names of the parameters. */
  type: string;
  params: Record<string, string>;
  disposition: string;
  filename: string | null;
  contentId: string | null;
  encoding: string;
  parts: MimePart[];
  /** As it was sent, still encoded. Missing where it was left on the server. */
  content?: Uint8Array;
  encodedBytes: number;
}

const MAX_PARTS = 5000;
const MAX_DEPTH = 50;
const MAX_DELIMITER_CHARS = 500;
/** Where to look for the first delimiter of a message that does not use the one it names. */
const PREAMBLE_BYTES = 4096;

export function splitParts(source: Buffer): { fields: HeaderField[]; root: MimePart } {
  // The last line of a message may lack its end.
  const bytes = source.at(-1) === 0x0a ? source : Buffer.concat([source, Buffer.from('\n')]);
  /** The parts that hold others, outermost first. */
  const open: { part: MimePart; bodyAt: number; delimiter: string }[] = [];
  let leaf: { part: MimePart; bodyAt: number } | undefined;

  function begin(number: string, fields: HeaderField[], bodyAt: number, usualType: string, root?: MimePart): MimePart {
    const part = describe(number, fields, usualType, root && charsetOf(root));
    const isMultipart = part.type.startsWith('multipart') && open.length < MAX_DEPTH;
    const named = part.params['boundary']?.trimEnd();
    const delimiter = !isMultipart ? undefined : root ? named : findDelimiter(bytes, bodyAt, named);
    if (delimiter) open.push({ part, bodyAt, delimiter });
    else leaf = { part, bodyAt };
    return part;
  }

  /** Ends what lies within the first `depth` open parts. */
  function end(depth: number, at: number) {
    if (leaf) fill(leaf.part, bytes.subarray(leaf.bodyAt, Math.max(leaf.bodyAt, at)));
    leaf = undefined;
    for (const { part, bodyAt } of open.splice(depth)) {
      if (part.parts.length === 0) fill(part, bytes.subarray(bodyAt, Math.max(bodyAt, at)));
    }
  }

  const { fields, bodyAt } = readHeader(bytes, 0);
  const root = begin('', fields, bodyAt, 'text/plain');
  let count = 0;
  let at = open.length > 0 ? bytes.indexOf('\n--', Math.max(0, bodyAt - 1)) : -1;
  while (at >= 0 && count < MAX_PARTS) {
    const line = bytes.toString('latin1', at + 3, at + 3 + MAX_DELIMITER_CHARS).split('\n', 1)[0]!;
    const text = line.trimEnd();
    const depth = open.findIndex(({ delimiter }) => text === delimiter || text === `${delimiter}--`);
    let next = at + 1;
    if (depth >= 0) {
      // The line break before a delimiter belongs to it.
      end(depth + 1, bytes[at - 1] === 0x0d ? at - 1 : at);
      const { part, delimiter } = open[depth]!;
      if (text === delimiter) {
        const header = readHeader(bytes, at + 3 + line.length + 1);
        const number = `${part.number && `${part.number}.`}${part.parts.length + 1}`;
        const usualType = part.type === 'multipart/digest' ? 'message/rfc822' : 'text/plain';
        part.parts.push(begin(number, header.fields, header.bodyAt, usualType, root));
        next = header.bodyAt - 1;
        count++;
      }
    }
    at = bytes.indexOf('\n--', next);
  }
  end(0, bytes.length);
  return { fields, root };
}

/** What was to hold parts and has none is text: otherwise nobody would see it. */
function fill(part: MimePart, content: Uint8Array): void {
  if (part.type.startsWith('multipart')) part.type = 'text/plain';
  part.number ||= '1';
  part.content = content;
  part.encodedBytes = content.length;
}

/** The character set that a message names first. */
export const charsetOf = ({ params, parts }: MimePart): string | undefined =>
  params['charset'] ?? parts.map(charsetOf).find((charset) => charset !== undefined);

function describe(number: string, fields: HeaderField[], usualType: string, charset: string | undefined): MimePart {
  const read = (name: string) =>
    libmime.parseHeaderValue(fieldOf(fields, name, charset) ?? '', { stripComments: true });
  const [type, disposition] = [read('content-type'), read('content-disposition')];
  const filename = disposition.params['filename'] ?? type.params['name'];
  return {
    number,
    type: typeOf(type.value, usualType),
    params: type.params,
    disposition: firstWord(disposition.value),
    filename: filename === undefined ? null : decodeWords(filename),
    contentId: fieldOf(fields, 'content-id') ?? null,
    encoding: firstWord(fieldOf(fields, 'content-transfer-encoding') ?? ''),
    parts: [],
    encodedBytes: 0,
  };
}

const firstWord = (value: string) => /^\s*([^\s;()]*)/.exec(value)![1]!.toLowerCase();

/** Old programs write "text" or nothing at all. */
export function typeOf(value: string, usualType: string): string {
  const type = firstWord(value);
  if (type === '') return usualType;
  if (type.includes('/') || type === 'multipart') return type;
  return type === 'html' ? 'text/html' : 'text/plain';
}

/** The one that the message names, or the one that it uses. */
function findDelimiter(bytes: Buffer, bodyAt: number, named: string | undefined): string | undefined {
  if (named && bytes.indexOf(`--${named}`, bodyAt, 'latin1') >= 0) return named;
  const start = bytes.toString('latin1', bodyAt, bodyAt + PREAMBLE_BYTES);
  return /^--(\S.*?)\s*\n(?=content-[a-z-]+:)/im.exec(start)?.[1];
}
