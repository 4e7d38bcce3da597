/** Makes one harmless file name of whatever a sender called a file. */
import { createHash } from 'node:crypto';

const MOST_CHARS = 180;
/** File systems count bytes, up to 255, and a copy's name gets more in front or behind. */
const MOST_BYTES = 230;
const LONGEST_KEPT_EXTENSION = 12;
const WIN_RESERVED = /^(?:CON|PRN|AUX|NUL|COM[1-9]|LPT[1-9])$/i;
/** They turn the reading direction round, so that "exe.jpg" can stand where "gpj.exe" is written. */
const BIDI_RE = /[\u{61c}\u{200e}\u{200f}\u{202a}-\u{202e}\u{2066}-\u{2069}]/gu;

/** A name that begins with its only dot has no extension. */
function splitName(name: string): [stem: string, extension: string] {
  const dot = name.lastIndexOf('.');
  return dot > 0 ? [name.slice(0, dot), name.slice(dot)] : [name, ''];
}

/** Windows looks no further than the first dot. */
const withoutReserved = (name: string) => (WIN_RESERVED.test(name.split('.')[0]!.trimEnd()) ? `_${name}` : name);

/** In a home folder, a name that begins with a dot can be that of a file whose commands run at the next login. */
const withoutLeadingDot = (name: string) => (name.startsWith('.') ? `_${name}` : name);

/** Windows leaves them out, so that "run.bat " is a program. */
const withoutLooseEnd = (name: string) => name.replace(/[.\s]+$/, '');

function capped(name: string): string {
  const [, extension] = splitName(name);
  const kept = extension.length <= LONGEST_KEPT_EXTENSION ? extension : '';
  const fits = (text: string) => text.length <= MOST_CHARS && Buffer.byteLength(text) <= MOST_BYTES;
  if (fits(name)) return name;
  let stem = name.slice(0, MOST_CHARS - kept.length);
  while (!fits(stem + kept) || /[\u{d800}-\u{dbff}]$/u.test(stem)) stem = stem.slice(0, -1);
  return withoutLooseEnd(stem + kept);
}

const cleaned = (segment: string) =>
  withoutLooseEnd(segment.replace(/[\p{Cc}\u{2028}\u{2029}]/gu, '').replace(/[\\/"<>:|?*]/g, '_')).trim();

/** Never empty and never a path. */
export function sanitizeOpenBasename(rawName: unknown, fallback = 'attachment'): string {
  const name = (typeof rawName === 'string' ? rawName : '')
    .normalize('NFKC')
    .replace(BIDI_RE, '')
    .replaceAll('\\', '/');
  const segments = name.replace(/^[a-z]:/i, '').split('/');
  const last = segments.findLast((segment) => segment !== '' && segment !== '.' && segment !== '..') ?? '';
  return withoutLeadingDot(withoutReserved(capped(cleaned(last) || cleaned(fallback) || 'attachment')));
}

/** What stands behind each dot, in lower case. */
export const extensionTokens = (basename: string): string[] => basename.toLowerCase().split('.').slice(1);
export const lastExtension = (basename: string): string | null => extensionTokens(basename).at(-1) || null;

/** For whatever leaves as a file: the name may come from a letter or a subject. Empty only when `fallback` is. */
export const sanitizeExportFilename = (name: string | null | undefined, fallback?: string): string =>
  withoutLeadingDot(sanitizeChosenFilename(name, fallback));

/** For a name that the user typed: one that begins with a dot is meant so. */
export function sanitizeChosenFilename(name: string | null | undefined, fallback = 'attachment'): string {
  const decoded = decodeMimeName(name ?? '').replace(BIDI_RE, '');
  const segments = decoded
    .trim()
    .replaceAll('\\', '/')
    .replace(/^[a-z]:(?=\/)/i, '')
    .split('/');
  const last = segments.findLast((segment) => !/^\.{0,2}$/.test(segment)) ?? '';
  const singleDots = (text: string) => text.replace(/\.{2,}/g, '.');
  return withoutReserved(capped(cleaned(singleDots(last)) || cleaned(singleDots(fallback))));
}

const joinedWithSlash = (folder: string, name: string) => `${folder.replace(/[\\/]+$/, '')}/${name}`;
const MOST_NUMBERED = 9999;

/** A free place beside what is there: "report (2).pdf". */
export function uniquePathInDir(
  folder: string,
  base: string,
  exists: (path: string) => boolean,
  join: (folder: string, name: string) => string = joinedWithSlash,
): { path: string; filename: string } {
  const name = sanitizeExportFilename(base);
  const [stem, extension] = splitName(name);
  let filename = name;
  for (let number = 2; exists(join(folder, filename)); number++) {
    if (number > MOST_NUMBERED) {
      filename = `${stem}-${Date.now()}${extension}`;
      break;
    }
    filename = `${stem} (${number})${extension}`;
  }
  return { path: join(folder, filename), filename };
}

/** For pages and programs that show or pass on a name. */
export function sanitizeAttachmentFilename(
  name: string,
  fallback = 'attachment',
  { asciiOnly = false }: { asciiOnly?: boolean } = {},
): string {
  const raw = (asciiOnly ? asciiSafeFilename(name) : name.trim()) || fallback;
  const kept = raw
    .replace(/[\\/]/g, '_')
    .replace(/\p{Cc}/gu, '')
    .slice(0, MOST_CHARS);
  return withoutReserved(kept || fallback);
}

/** Different names stay different, though their letters may not. */
export function asciiSafeFilename(rawName: string): string {
  const name = decodeMimeName(rawName.trim()).trim();
  const folded = name
    .normalize('NFKD')
    .replace(/[\u{300}-\u{36f}]/gu, '')
    .replace(/[^\u{20}-\u{7e}]/gu, '_');
  if (folded === name) return folded;
  const tag = createHash('sha256').update(name).digest('hex').slice(0, 8);
  const [stem, extension] = splitName(folded);
  return `${stem}-${tag}${extension}`;
}

/** White space between two encoded words is none of the name. */
const decodeMimeName = (name: string): string =>
  decodeRfc2231Filename(name)
    .replace(/(\?=)\s+(?==\?[^?\s]+\?[bq]\?)/gi, '$1')
    .replace(/=\?[^?\s]+\?[bq]\?[^?]*\?=/gi, decodeOneRfc2047Word);

/** A character set, a language and the name, as in "utf-8'en'report.pdf". "Rock'n'roll.pdf" is only a name. */
const EXTENDED_FORM =
  /^(?:utf-?\d+|us-ascii|iso-[\w-]+|windows-\d+|cp\d+|koi8-\w+|gb[\dk]+|big5|euc-\w+|shift_jis)'[\w-]*'/i;

export function decodeRfc2231Filename(name: string): string {
  const value = name.replace(EXTENDED_FORM, '');
  if (value === name && !/%[\da-f]{2}/i.test(name)) return name;
  try {
    return decodeURIComponent(value.replaceAll('+', ' '));
  } catch {
    return value;
  }
}

export function decodeOneRfc2047Word(word: string): string {
  const [, charset, encoding, text] = /^=\?([^?]+)\?([bq])\?([^?]*)\?=$/i.exec(word) ?? [];
  if (charset === undefined || text === undefined) return word;
  const bytes =
    encoding!.toLowerCase() === 'b'
      ? Buffer.from(text, 'base64')
      : Buffer.from(
          text
            .replaceAll('_', ' ')
            .replace(/=([\da-f]{2})/gi, (_, hex: string) => String.fromCharCode(Number.parseInt(hex, 16))),
          'latin1',
        );
  return bytes.toString(/^utf-?8$/i.test(charset) ? 'utf8' : 'latin1');
}

const MIME_TYPES: Record<string, string> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
  pdf: 'application/pdf',
  ics: 'text/calendar',
};

export const mimeFromFilename = (name: string): string =>
  MIME_TYPES[lastExtension(name) ?? ''] ?? 'application/octet-stream';
