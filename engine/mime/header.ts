/** The header of a message or of one of its parts. */
import { isUtf8 } from 'node:buffer';
import libmime from 'libmime';
import { decodeText } from './charsets.ts';

export interface HeaderField {
  /** In lower case. */
  name: string;
  /** On one line, and with a character for each byte: `fieldText` makes text of it. */
  value: string;
}

export interface Header {
  fields: HeaderField[];
  /** Where the header ends and what it describes begins. */
  bodyAt: number;
}

/** Endless headers name their sender and subject near their beginning. */
const MAX_FIELDS = 5000;
const MAX_FIELD_BYTES = 256 * 1024;
/** Any other line belongs to the text, also where the empty line before it is missing. */
const FIELD = /^(?:>?From |([!-9;-~]*)[ \t]*:)/;

export function readHeader(bytes: Buffer, start: number): Header {
  const fields: HeaderField[] = [];
  let at = start;
  while (at < bytes.length) {
    const next = bytes.indexOf(0x0a, at) + 1 || bytes.length;
    const line = bytes.toString('latin1', at, Math.min(next, at + MAX_FIELD_BYTES)).replace(/(?<![\r\n])[\r\n]+$/, '');
    if (line === '') return { fields, bodyAt: next };
    const last = fields.at(-1);
    if (/^[ \t]/.test(line)) {
      if (last && last.value.length < MAX_FIELD_BYTES) last.value += line;
    } else {
      const field = FIELD.exec(line);
      if (!field) break;
      if (fields.length === MAX_FIELDS) return { fields, bodyAt: afterEmptyLine(bytes, at) };
      if (field[1] !== undefined) fields.push({ name: field[1].toLowerCase(), value: line.slice(field[0].length) });
    }
    at = next;
  }
  return { fields, bodyAt: at };
}

function afterEmptyLine(bytes: Buffer, from: number): number {
  const ends = ['\n\n', '\n\r\n'].map((end) => [bytes.indexOf(end, from), end.length] as const);
  return Math.min(bytes.length, ...ends.filter(([at]) => at >= 0).map(([at, length]) => at + length));
}

/** Of a field that stands there twice, the first counts. */
export function fieldOf(fields: HeaderField[], name: string, charset?: string): string | undefined {
  const value = fields.find((field) => field.name === name)?.value;
  return value === undefined ? undefined : fieldText(value, charset);
}

/** Programs that encode nothing write their header in the character set of the text below it. */
export function fieldText(value: string, charset?: string): string {
  // Not all that JavaScript takes for blank is so in the bytes of other character sets.
  const trimmed = value.replace(/^[ \t]+/, '').replace(/(?<![ \t])[ \t]+$/, '');
  // oxlint-disable-next-line no-control-regex
  if (/^[\0-\u007f]*$/.test(trimmed)) return trimmed;
  const bytes = Buffer.from(trimmed, 'latin1');
  return decodeText(bytes, isUtf8(bytes) ? undefined : charset);
}

/** Also decodes words that broke off: servers and programs cut long subjects anywhere. */
export const decodeWords = (text: string): string =>
  libmime.decodeWords(text.replace(/=\?[\w*-]+\?[bq]\?[^?\s]*\??$/i, (word) => `${word.replace(/\?$/, '')}?=`));
