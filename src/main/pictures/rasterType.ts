/** Tells pictures made of points from everything else. A drawing can hold a script, so it is none of them. */

const startsWith =
  (text: string, at = 0) =>
  (bytes: Buffer) =>
    bytes.length >= at + text.length && bytes.toString('latin1', at, at + text.length) === text;

/**
 * Serves twice: the patterns recognise bytes, and the names are the full list of types that
 * `safeImageMime` lets through. A type added here is therefore accepted in both ways.
 */
const SIGNATURES: [mime: string, matches: (bytes: Buffer) => boolean][] = [
  ['image/png', startsWith('\u0089PNG\r\n\u001a\n')],
  ['image/jpeg', startsWith('\u00ff\u00d8\u00ff')],
  ['image/gif', (bytes) => startsWith('GIF87a')(bytes) || startsWith('GIF89a')(bytes)],
  ['image/webp', (bytes) => startsWith('RIFF')(bytes) && startsWith('WEBP', 8)(bytes)],
  [
    'image/avif',
    (bytes) => startsWith('ftyp', 4)(bytes) && (startsWith('avif', 8)(bytes) || startsWith('avis', 8)(bytes)),
  ],
  ['image/bmp', startsWith('BM')],
  ['image/x-icon', startsWith('\u0000\u0000\u0001\u0000')],
  ['image/tiff', (bytes) => startsWith('II*\u0000')(bytes) || startsWith('MM\u0000*')(bytes)],
];

export function sniffRasterMime(bytes: Uint8Array): string | null {
  // Sixteen bytes are enough, as the pattern that reaches furthest ends at byte 12: `WEBP`, four
  // characters from offset 8. A shorter body fails the length check and matches nothing.
  const head = Buffer.from(bytes.subarray(0, 16));
  return SIGNATURES.find(([, matches]) => matches(head))?.[0] ?? null;
}

/**
 * Each value must be a name from `SIGNATURES`, or the spelling would still be refused.
 */
const OTHER_NAMES: Record<string, string> = {
  'image/jpg': 'image/jpeg',
  'image/pjpeg': 'image/jpeg',
  'image/x-png': 'image/png',
  'image/vnd.microsoft.icon': 'image/x-icon',
  'image/x-ms-bmp': 'image/bmp',
};

/**
 * `Image/PNG; charset=binary` becomes `image/png`.
 */
const bareType = (contentType: string) => contentType.split(';')[0]!.trim().toLowerCase();

/**
 * Judges the name alone: `image/jpg` answers `image/jpeg`, and `image/svg+xml` answers null.
 */
export function safeImageMime(contentType: string): string | null {
  const type = bareType(contentType);
  const mime = OTHER_NAMES[type] ?? type;
  return SIGNATURES.some(([known]) => known === mime) ? mime : null;
}

/** Such a body is judged by its bytes. */
export const isUntypedBinary = (contentType: string | null): boolean =>
  ['', 'application/octet-stream', 'binary/octet-stream'].includes(bareType(contentType ?? ''));
