/** Tells pictures made of points from everything else. A drawing can hold a script, so it is none of them. */

const startsWith = (text: string) => (beginning: string) => beginning.startsWith(text);

/** Of the first bytes, each as one character. */
const SIGNATURES: [mime: string, matches: (beginning: string) => boolean][] = [
  ['image/png', startsWith('\u0089PNG\r\n\u001a\n')],
  ['image/jpeg', startsWith('\u00ff\u00d8\u00ff')],
  ['image/gif', (beginning) => /^GIF8[79]a/.test(beginning)],
  ['image/webp', (beginning) => /^RIFF[^]{4}WEBP/.test(beginning)],
  ['image/avif', (beginning) => /^[^]{4}ftypavi[fs]/.test(beginning)],
  ['image/bmp', startsWith('BM')],
  ['image/x-icon', startsWith('\u0000\u0000\u0001\u0000')],
  ['image/tiff', (beginning) => startsWith('II*\u0000')(beginning) || startsWith('MM\u0000*')(beginning)],
];

export const RASTER_TYPES: readonly string[] = SIGNATURES.map(([mime]) => mime);

export function sniffRasterMime(bytes: Uint8Array): string | null {
  const beginning = String.fromCharCode(...bytes.subarray(0, 16));
  return SIGNATURES.find(([, matches]) => matches(beginning))?.[0] ?? null;
}

const OTHER_NAMES: Record<string, string> = {
  'image/jpg': 'image/jpeg',
  'image/pjpeg': 'image/jpeg',
  'image/x-png': 'image/png',
  'image/vnd.microsoft.icon': 'image/x-icon',
  'image/x-ms-bmp': 'image/bmp',
};

const bareType = (contentType: string) => contentType.split(';')[0]!.trim().toLowerCase();

export function safeImageMime(contentType: string): string | null {
  const type = bareType(contentType);
  const mime = OTHER_NAMES[type] ?? type;
  return RASTER_TYPES.includes(mime) ? mime : null;
}

/** Such a body is judged by its bytes. */
export const isUntypedBinary = (contentType: string | null): boolean =>
  ['', 'application/octet-stream', 'binary/octet-stream'].includes(bareType(contentType ?? ''));
