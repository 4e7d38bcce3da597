/** Finds the text of a message among its parts, and the files beside it. */
import libmime from 'libmime';
import { decodeText } from './charsets.ts';
import { htmlText } from './htmlText.ts';
import type { MimePart } from './mimeParts.ts';
import { decodeTransfer, findUuencoded, uudecode } from './transferEncodings.ts';

export interface AttachedFile {
  /** The number of its part; for a file that stands within a text, the text's number and its place there: "1~2". */
  id: string;
  filename: string | null;
  type: string;
  contentId: string | null;
  sizeBytes: number;
}

export interface Body {
  /** Empty where the sender wrote none, as is `text`. */
  html: string;
  text: string;
  files: AttachedFile[];
}

/** The forms in which a sender gives one text. */
interface Forms {
  plain: MimePart[];
  html: MimePart[];
}

/** Of each part, far more than anybody reads. The whole of a longer one can be saved as a file. */
export const MAX_TEXT_BYTES = 8 * 1024 * 1024;

export function readBody(root: MimePart): Body {
  const { texts, files } = sortParts(root);
  const found = files.map(describeFile);
  const all = texts.map(({ plain, html }) => ({
    plain: plain.length > 0 ? plain.map((part) => takeFiles(part, found)).join('\n') : undefined,
    html: html.length > 0 ? html.map(textOf).join('\n') : undefined,
  }));
  const written = all.filter(({ plain, html }) => plain?.trim() || html?.trim());
  const forms = written.length > 0 ? written : all.slice(0, 1);
  // A text that lacks the form which others have is brought into it, so that each form tells everything.
  const isPlain = forms.some(({ plain }) => plain !== undefined);
  const isHtml = forms.some(({ html }) => html !== undefined);
  return {
    html: isHtml ? forms.map(({ html, plain }) => html ?? asHtml(plain!)).join('\n') : '',
    text: isPlain ? forms.map(({ html, plain }) => plain ?? htmlText(html!)).join('\n') : '',
    files: found,
  };
}

/** The parts whose content is shown. */
export const textParts = (root: MimePart): MimePart[] =>
  sortParts(root).texts.flatMap(({ plain, html }) => [...plain, ...html]);

interface SortedParts {
  texts: Forms[];
  files: MimePart[];
}

/** A text with a file's name is a file, unless the message has no other text. */
function sortParts(root: MimePart): SortedParts {
  const usual = sortPartsOf(root, true);
  return usual.texts.length > 0 ? usual : sortPartsOf(root, false);
}

function sortPartsOf(root: MimePart, hasText: boolean): SortedParts {
  const texts: Forms[] = [];
  const files: MimePart[] = [];
  const begin = () => {
    const forms: Forms = { plain: [], html: [] };
    texts.push(forms);
    return forms;
  };
  function visit(part: MimePart, alternatives?: () => Forms) {
    if (part.parts.length > 0) {
      let forms: Forms | undefined;
      const inner = alternatives ?? (part.type === 'multipart/alternative' ? () => (forms ??= begin()) : undefined);
      for (const child of part.parts) visit(child, inner);
      return;
    }
    const isText = part.type.startsWith('text/') && part.type !== 'text/calendar' && part.disposition !== 'attachment';
    const isUsual = part.filename === null && (part.type === 'text/plain' || part.type === 'text/html');
    const isShown = isText && (isUsual || (!hasText && (texts.length === 0 || alternatives !== undefined)));
    if (isShown) (alternatives ?? begin)()[part.type === 'text/html' ? 'html' : 'plain'].push(part);
    // What else is among alternatives, and no file, is one more form of the same text, for programs of its kind.
    const isOtherForm = isText && part.filename === null && alternatives !== undefined;
    const isCut = part.encodedBytes > (part.content ? MAX_TEXT_BYTES : 0);
    if (isShown ? isCut || (part.filename !== null && !alternatives) : !isOtherForm) files.push(part);
  }
  visit(root);
  return { texts, files };
}

function textOf({ content = new Uint8Array(), encoding, type, params }: MimePart): string {
  const encoded = Buffer.from(content.buffer, content.byteOffset, Math.min(content.byteLength, MAX_TEXT_BYTES));
  const { bytes, footer } = decodeTransfer(encoded, encoding);
  const isHtml = type === 'text/html';
  const charset = params['charset'] ?? (isHtml ? charsetWithin(bytes) : undefined);
  const pieces = footer ? [bytes, footer] : [bytes];
  const text = pieces
    .map((piece) => decodeText(piece, charset))
    .join('\n')
    .replace(/^\ufeff/, '')
    .replace(/\r\n?/g, '\n');
  if (isHtml || !/^flowed$/i.test(params['format'] ?? '')) return text;
  return libmime.decodeFlowed(text, /^yes$/i.test(params['delsp'] ?? ''));
}

const charsetWithin = (html: Buffer) =>
  /<meta[^>]+charset\s*=\s*["']?([\w-]+)/i.exec(html.toString('latin1', 0, 2048))?.[1];

/** Adds the files that are written into a text to the others, and answers the rest of it. */
function takeFiles(part: MimePart, files: AttachedFile[]): string {
  const { text, files: within } = findUuencoded(textOf(part));
  within.forEach(({ filename, sizeBytes }, index) => {
    const id = `${part.number}~${index + 1}`;
    const type = libmime.detectMimeType(filename);
    files.push({ id, filename, type, contentId: null, sizeBytes });
  });
  return text;
}

/** The bytes of a file as its sender had them, by its `id`. Nothing when it is not among these parts. */
export function readFile(root: MimePart, id: string): Buffer | undefined {
  const [number, place] = id.split('~') as [string, string?];
  const part = partOf(root, number);
  if (!part?.content) return undefined;
  if (place === undefined) return decodeTransfer(Buffer.from(part.content), part.encoding).bytes;
  const within = findUuencoded(textOf(part)).files[Number(place) - 1];
  return within && uudecode(within.lines);
}

export const partOf = (part: MimePart, number: string): MimePart | undefined =>
  part.parts.length === 0 && part.number === number
    ? part
    : part.parts.map((child) => partOf(child, number)).find((found) => found !== undefined);

const describeFile = (part: MimePart): AttachedFile => ({
  id: part.number,
  filename: part.filename,
  type: part.type,
  contentId: part.contentId,
  sizeBytes: decodedSize(part),
});

function decodedSize({ content, encodedBytes, encoding }: MimePart): number {
  const whole = content && content.length >= encodedBytes ? content : undefined;
  if (encoding !== 'base64') return whole ? decodeTransfer(Buffer.from(whole), encoding).bytes.length : encodedBytes;
  // Without the content, lines of the usual length are assumed.
  const letters = whole ? countLetters(whole) : encodedBytes - 2 * Math.floor(encodedBytes / 78);
  return Math.floor((letters * 3) / 4);
}

function countLetters(content: Uint8Array): number {
  let count = 0;
  for (let at = 0; at < content.length; at++) if (content[at]! > 0x20 && content[at] !== 0x3d) count++;
  return count;
}

const ESCAPES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '\n': '<br>\n' };
const asHtml = (text: string) => `<div>${text.trimEnd().replace(/[&<>\n]/g, (character) => ESCAPES[character]!)}</div>`;
