/** Tells what a file is by its first bytes, and whether that fits the type that its name stands for. */
import { createHash } from 'node:crypto';

const startsWith =
  (text: string, at = 0) =>
  (head: string) =>
    head.startsWith(text, at);

/** The head of a file with a character for each byte; the first that matches counts. */
const SIGNATURES: [mime: string, matches: (head: string) => boolean][] = [
  ['application/pdf', startsWith('%PDF-')],
  ['image/png', startsWith('\u0089PNG\r\n\u001a\n')],
  ['image/jpeg', startsWith('\u00ff\u00d8\u00ff')],
  ['image/gif', (head) => startsWith('GIF87a')(head) || startsWith('GIF89a')(head)],
  ['image/webp', (head) => startsWith('RIFF')(head) && startsWith('WEBP', 8)(head)],
  ['image/tiff', (head) => startsWith('II*\0')(head) || startsWith('MM\0*')(head)],
  ['image/bmp', (head) => startsWith('BM')(head) && startsWith('\0\0\0\0', 6)(head)],
  ['application/zip', (head) => startsWith('PK\u0003\u0004')(head) || startsWith('PK\u0005\u0006')(head)],
  ['application/gzip', startsWith('\u001f\u008b')],
  ['application/x-7z-compressed', startsWith("7z\u00bc\u00af'\u001c")],
  ['application/vnd.rar', startsWith('Rar!\u001a\u0007')],
  ['application/x-ole-storage', startsWith('\u00d0\u00cf\u0011\u00e0\u00a1\u00b1\u001a\u00e1')],
  ['application/rtf', startsWith('{\\rtf')],
  ['text/calendar', startsWith('BEGIN:VCALENDAR')],
  ['audio/mpeg', startsWith('ID3')],
  ['video/mp4', (head) => head.length >= 12 && startsWith('ftyp', 4)(head)],
];
const LONGEST_SIGNATURE = 16;

export function detectMime(bytes: Uint8Array): string | undefined {
  const head = Buffer.from(bytes.subarray(0, LONGEST_SIGNATURE)).toString('latin1');
  return SIGNATURES.find(([, matches]) => matches(head))?.[0];
}

const FAMILIES: Record<string, string[]> = {
  pdf: ['application/pdf'],
  png: ['image/png'],
  jpeg: ['image/jpeg', 'image/jpg', 'image/pjpeg'],
  gif: ['image/gif'],
  webp: ['image/webp'],
  tiff: ['image/tiff'],
  bmp: ['image/bmp', 'image/x-ms-bmp'],
  zip: ['application/zip', 'application/x-zip-compressed', 'application/epub+zip', 'application/java-archive'],
  gzip: ['application/gzip', 'application/x-gzip'],
  '7z': ['application/x-7z-compressed'],
  rar: ['application/vnd.rar', 'application/x-rar-compressed'],
  ole: [
    'application/msword',
    'application/vnd.ms-excel',
    'application/vnd.ms-powerpoint',
    'application/vnd.ms-outlook',
    'application/x-msi',
    'application/x-ole-storage',
  ],
  rtf: ['application/rtf', 'text/rtf'],
  calendar: ['text/calendar'],
  mp3: ['audio/mpeg', 'audio/mp3'],
  mp4: ['video/mp4', 'audio/mp4', 'video/quicktime'],
  text: ['text/plain', 'text/html', 'text/csv'],
};
const FAMILY_OF = new Map(Object.entries(FAMILIES).flatMap(([name, types]) => types.map((type) => [type, name])));
const ZIPPED_DOCUMENT = /^application\/vnd\.(openxmlformats-officedocument|oasis\.opendocument)\./;

/** Types under which the same bytes may travel. */
export function family(mime: string): string | undefined {
  const type = mime.split(';', 1)[0]!.trim().toLowerCase();
  return ZIPPED_DOCUMENT.test(type) ? 'zip' : FAMILY_OF.get(type);
}

export interface StagedIntegrity {
  /** Of exactly these bytes, in hexadecimal digits. */
  sha256: string;
  detectedMime: string | undefined;
  typeMismatch: boolean;
}

/** Bytes or names of no known family say nothing against each other: a text has no signature, for example. */
export function stagedIntegrity(bytes: Uint8Array, declaredMime: string): StagedIntegrity {
  const detectedMime = detectMime(bytes);
  const detected = detectedMime && family(detectedMime);
  const declared = family(declaredMime);
  return {
    sha256: createHash('sha256').update(bytes).digest('hex'),
    detectedMime,
    typeMismatch: detected !== undefined && declared !== undefined && detected !== declared,
  };
}
