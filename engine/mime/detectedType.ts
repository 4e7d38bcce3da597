/** The media type that a file's first bytes tell, and whether its sender has claimed another. */
import { sniffMagic, type SniffedKind } from '../../src/shared/fileSignatures.ts';

/** Beside the usual name stand the words in all others for the same, and for what is one inside. */
const TYPES: Record<SniffedKind, readonly [type: string, others: RegExp]> = {
  shebang: ['text/x-shellscript', /^text\/|script|python|perl|ruby|x-sh/],
  pe: ['application/vnd.microsoft.portable-executable', /executable|msdownload|x-ms|dos|exe/],
  elf: ['application/x-executable', /executable|elf|sharedlib|object/],
  'mach-o': ['application/x-mach-binary', /executable|mach/],
  pdf: ['application/pdf', /pdf|illustrator/],
  png: ['image/png', /png/],
  jpeg: ['image/jpeg', /jpe?g/],
  gif: ['image/gif', /gif/],
  webp: ['image/webp', /webp/],
  zip: [
    'application/zip',
    /zip|openxmlformats|opendocument|macroenabled|epub|java-archive|iwork|apple\.(?:pages|numbers|keynote)|xps|visio|kmz|android/,
  ],
  rar: ['application/vnd.rar', /rar/],
  '7z': ['application/x-7z-compressed', /7z/],
};

/** With these a sender claims nothing. */
const UNSPECIFIC = /^(?:application\/(?:octet-stream|x-download|force-download|binary|unknown)|binary\/octet-stream)?$/;

export function detectType(bytes: Uint8Array, declared: string): { detected: string | null; isMismatch: boolean } {
  const kind = sniffMagic(bytes);
  if (!kind) return { detected: null, isMismatch: false };
  const [detected, others] = TYPES[kind];
  const claimed = declared.trim().toLowerCase();
  return { detected, isMismatch: !UNSPECIFIC.test(claimed) && claimed !== detected && !others.test(claimed) };
}
