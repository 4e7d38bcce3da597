/** The files and texts within a message, decoded to the bytes that they had before they were put into it. */

/** A part that holds no others, as it stands in the message. */
export interface LeafPart {
  header: MessageHeader;
  encoding: string;
  body: string;
}

/** Field names in lower case. */
export type MessageHeader = ReadonlyMap<string, string>;

const MAX_DEPTH = 16;
/** Decoded at once. Whoever reads a large file piece by piece can let others go on in between. */
const PIECE_CHARS = 1024 * 1024;

export const leafPartBytes = (rfc822: string): Uint8Array[] =>
  findLeafParts(rfc822).map((leaf) => Buffer.concat([...decodedPieces(leaf)]));

export function splitEntity(entity: string): { header: MessageHeader; body: string } {
  const blankLine = /(?:^|\n)\r?\n/.exec(entity);
  return {
    header: readHeader(blankLine ? entity.slice(0, blankLine.index) : entity),
    body: blankLine ? entity.slice(blankLine.index + blankLine[0].length) : '',
  };
}

export function findLeafParts(entity: string, depth = 0): LeafPart[] {
  const { header, body } = splitEntity(entity);
  const type = header.get('content-type') ?? '';
  const boundary = /^multipart\//i.test(type) ? parameterOf(type, 'boundary') : undefined;
  if (boundary && depth <= MAX_DEPTH) {
    return splitAt(boundary, body).flatMap((part) => findLeafParts(part, depth + 1));
  }
  return [{ header, encoding: header.get('content-transfer-encoding')?.toLowerCase() ?? '', body }];
}

/** Of a field that stands there twice, the first counts. */
function readHeader(head: string): Map<string, string> {
  const fields = new Map<string, string>();
  for (const line of head.replace(/\r?\n[ \t]+/g, ' ').split('\n')) {
    const colon = line.indexOf(':');
    const name = line.slice(0, Math.max(colon, 0)).trim().toLowerCase();
    if (colon > 0 && !fields.has(name)) fields.set(name, line.slice(colon + 1).trim());
  }
  return fields;
}

export function parameterOf(value: string, wanted: string): string | undefined {
  // All parameters are read, because a quoted one before it may hold anything.
  for (const [, name, quoted, plain] of value.matchAll(/;\s*([^\s=;]+)\s*=\s*(?:"((?:[^"\\]|\\.)*)"|([^\s;]*))/g)) {
    if (name!.toLowerCase() === wanted) return quoted?.replace(/\\(.)/g, '$1') ?? plain;
  }
  return undefined;
}

/** Only what a further delimiter ends is a part. Its lines end as mail's do. */
function splitAt(boundary: string, body: string): string[] {
  if (/(?<!\r)\n/.test(body)) return splitAt(boundary, body.replace(/\r?\n/g, '\r\n'));
  const text = boundary.replace(/[^\w]/g, '\\$&');
  const parts: string[] = [];
  let start: number | undefined;
  for (const delimiter of body.matchAll(new RegExp(`(?:^|\\r?\\n)--${text}(--)?[^\\S\\n]*(?=\\n|$)`, 'g'))) {
    if (start !== undefined) parts.push(body.slice(start, Math.max(start, delimiter.index)));
    if (delimiter[1]) break;
    start = delimiter.index + delimiter[0].length + 1;
  }
  return parts;
}

export function* decodedPieces({ encoding, body }: LeafPart): Generator<Buffer> {
  if (encoding === 'base64') return yield* decodeBase64(body);
  let start = 0;
  while (start < body.length) {
    const end = encoding === 'quoted-printable' ? body.indexOf('\n', start + PIECE_CHARS) + 1 : start + PIECE_CHARS;
    const piece = body.slice(start, end || undefined);
    yield Buffer.from(encoding === 'quoted-printable' ? decodeQuotedPrintable(piece) : piece, 'latin1');
    start += piece.length;
  }
}

function* decodeBase64(body: string): Generator<Buffer> {
  let rest = '';
  for (let start = 0; start < body.length; start += PIECE_CHARS) {
    const text = rest + body.slice(start, start + PIECE_CHARS).replace(/\s+/g, '');
    // What follows the padding is not part of the file.
    if (text.includes('=')) return yield Buffer.from(text, 'base64');
    // Four characters make three bytes.
    const whole = text.length - (text.length % 4);
    rest = text.slice(whole);
    yield Buffer.from(text.slice(0, whole), 'base64');
  }
  yield Buffer.from(rest, 'base64');
}

const decodeQuotedPrintable = (text: string) =>
  text
    .replace(/=\r?\n/g, '')
    .replace(/=([\dA-Fa-f]{2})/g, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)));
