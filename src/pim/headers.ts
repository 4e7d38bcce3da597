/** Writes header text as it travels: in ASCII, and in lines that every mail server takes. */
import { asciiDomain } from '../shared/compose/recipientAddress.ts';

const PREFERRED_LINE = 78;
const LONGEST_LINE = 998;
/** An encoded word has 75 characters, its frame included. */
const LONGEST_PAYLOAD = 63;

/** A line break in a header would begin another one. */
export const stripHeaderInjection = (value: string): string => value.replace(/\p{Cc}/gu, '');

const PLAIN_TYPE = /^[a-z\d][\w!#$&^.+-]{0,126}\/[a-z\d][\w!#$&^.+-]{0,126}$/i;
/** Readers look for further parts in these, and would find Base64. */
const OF_PARTS = /^(?:multipart|message)\//i;

export const partType = (mime: string): string =>
  PLAIN_TYPE.test(mime) && !OF_PARTS.test(mime) ? mime : 'application/octet-stream';

/** Also for text that looks encoded: whoever reads it would decode it. */
export const needsEncodedWord = (text: string): boolean => /[^ -~]|=\?/.test(text);

export const encodeHeaderWord = (text: string): string => (needsEncodedWord(text) ? encodedWords(text) : text);

/** No server takes a line of more than 998 characters, and a word cannot be folded. */
export const encodeSubject = (subject: string): string =>
  /\S{900}/.test(subject) ? encodedWords(subject) : encodeHeaderWord(subject);

/** Of these, a quoted form writes one character each, and three for any other byte. They may stand in a name, too. */
const STANDS_FOR_ITSELF = /[A-Za-z\d!*+\-/ ]/;

const inQuotedForm = (bytes: readonly number[]) =>
  bytes
    .map((byte) => {
      const character = String.fromCharCode(byte);
      if (STANDS_FOR_ITSELF.test(character)) return character === ' ' ? '_' : character;
      return `=${byte.toString(16).toUpperCase().padStart(2, '0')}`;
    })
    .join('');

const inBase64 = (bytes: readonly number[]) => btoa(String.fromCharCode(...bytes));

/** No character is ever split between two words. */
export function encodedWords(text: string): string {
  const encoder = new TextEncoder();
  const characters = Array.from(text, (character) => {
    const bytes = [...encoder.encode(character)];
    return { bytes, quotedLength: STANDS_FOR_ITSELF.test(character) ? 1 : bytes.length * 3 };
  });
  const sumOf = (sizes: number[]) => sizes.reduce((sum, size) => sum + size, 0);
  const byteCount = sumOf(characters.map(({ bytes }) => bytes.length));
  // The shorter one: text that is mostly ASCII stays readable.
  const isQuoted = sumOf(characters.map(({ quotedLength }) => quotedLength)) < (byteCount * 4) / 3;
  const room = isQuoted ? LONGEST_PAYLOAD : Math.floor(LONGEST_PAYLOAD / 4) * 3;
  const pieces: number[][] = [];
  let left = 0;
  for (const { bytes, quotedLength } of characters) {
    const size = isQuoted ? quotedLength : bytes.length;
    if (size > left || pieces.length === 0) {
      pieces.push([]);
      left = room;
    }
    pieces.at(-1)!.push(...bytes);
    left -= size;
  }
  return pieces
    .map((bytes) => (isQuoted ? `=?UTF-8?Q?${inQuotedForm(bytes)}?=` : `=?UTF-8?B?${inBase64(bytes)}?=`))
    .join(' ');
}

/** An encoded word, a quoted text, a comma with its spaces, spaces, or anything else up to the next of these. */
const FOLD_SPANS = /=\?[^]*?\?=|"(?:\\[^]|[^"\\])*"?|, *| +|[^", ](?:(?!=\?)[^", ])*/g;

/** Where else the reader would find a space that was never there. */
const TEXT_SPANS = /=\?[^]*?\?=| +|[^ ](?:(?!=\?)[^ ])*/g;
const TEXTS = new Set(['Subject']);

/** Never breaks within an encoded word or a quoted text. The last line has no line end. */
export function foldHeader(name: string, value: string): string {
  const prefix = `${name}: `;
  if (prefix.length + value.length <= PREFERRED_LINE) return prefix + value;
  const lines: string[] = [];
  let line = prefix;
  const isText = TEXTS.has(name);
  const hasText = () => line !== prefix && line.trim() !== '';
  /** All spaces of a text stay: they begin its next line. */
  const endLine = (space = isText ? / *$/.exec(line)![0] : ' ') => {
    lines.push(line.replace(/ +$/, ''));
    line = space || ' ';
  };
  for (const [span] of value.matchAll(isText ? TEXT_SPANS : FOLD_SPANS)) {
    const length = line.length + span.length;
    const isComma = span.startsWith(',');
    if (isComma || span.startsWith(' ')) {
      if (hasText() && (line.length > PREFERRED_LINE || length > LONGEST_LINE)) {
        // Without its comma, one address would run into the next.
        if (isComma) line += ',';
        endLine(isText ? span : ' ');
      } else {
        line += span;
        if (isComma && line.length >= PREFERRED_LINE) endLine();
      }
      continue;
    }
    if (hasText() && length > (line.endsWith(' ') ? PREFERRED_LINE : LONGEST_LINE)) endLine();
    line += span;
  }
  if (line.trim() || lines.length === 0) lines.push(line.replace(/ +$/, ''));
  return lines.filter((one) => one.trim()).join('\r\n');
}

/** Of an address alone, or of one behind a name. */
export function domainFromAddress(sender: string): string {
  const inBrackets = /<([^>]*)>/.exec(sender)?.[1] ?? sender;
  const address = inBrackets.trim();
  const at = address.lastIndexOf('@');
  const domain = at > 0 ? address.slice(at + 1).split(/[>\s]/)[0]! : '';
  return asciiDomain(domain) || 'localhost';
}

export const generateMessageId = (fromAddress: string): string =>
  `<${crypto.randomUUID()}@${domainFromAddress(fromAddress)}>`;

const WEEKDAYS = ['Sun', 'Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat'];
const MONTHS = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec'];
const twoDigits = (number: number) => String(number).padStart(2, '0');

/** In local time, with its distance from UTC. */
export function formatDate(date: Date): string {
  const time = [date.getHours(), date.getMinutes(), date.getSeconds()].map(twoDigits).join(':');
  const minutesEast = -date.getTimezoneOffset();
  const distance = Math.abs(minutesEast);
  const zone = `${minutesEast < 0 ? '-' : '+'}${twoDigits(Math.floor(distance / 60))}${twoDigits(distance % 60)}`;
  const day = `${twoDigits(date.getDate())} ${MONTHS[date.getMonth()]} ${date.getFullYear()}`;
  return `${WEEKDAYS[date.getDay()]}, ${day} ${time} ${zone}`;
}
