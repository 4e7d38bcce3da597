/** Names for the copies that a drag hands over. Whatever a sender called a file, its copy stays in its folder. */
import { sanitizeExportFilename } from '../attachments/fileNames.ts';

export const DRAG_FALLBACK_FILENAME = 'attachment';
/** Names for export are at most 180 long, and a copy's number comes on top. */
export const DRAG_FILENAME_MAX_LENGTH = 200;
const MOST_PASSES = 4;
const MOST_ID_CHARS = 40;

export const isSafeDragBasename = (name: unknown): name is string =>
  typeof name === 'string' &&
  name.trim() !== '' &&
  name.length <= DRAG_FILENAME_MAX_LENGTH &&
  name !== '.' &&
  !name.includes('..') &&
  !/[/\\\p{Cc}\u{2028}\u{2029}]|^[a-z]:/iu.test(name);

export function sanitizeDragFilename(name: unknown, wantedFallback = DRAG_FALLBACK_FILENAME): string {
  const fallback = isSafeDragBasename(wantedFallback) ? wantedFallback : DRAG_FALLBACK_FILENAME;
  let safe = typeof name === 'string' ? name : '';
  for (let pass = 0; pass < MOST_PASSES; pass++) {
    // Wide dots and slashes are real ones to some file systems.
    const cleaner = sanitizeExportFilename(safe.normalize('NFKC'), fallback);
    if (cleaner === safe) break;
    safe = cleaner;
  }
  return isSafeDragBasename(safe) ? safe : fallback;
}

export function fallbackNameForAttachment(attachmentId: string): string {
  const kept = attachmentId
    .replace(/[^\w.-]/g, '')
    .replace(/\.{2,}/g, '.')
    .replace(/^[.-]+/, '')
    .slice(0, MOST_ID_CHARS);
  const name = `attachment-${kept}`;
  return kept && isSafeDragBasename(name) ? name : DRAG_FALLBACK_FILENAME;
}

export function isContainedInDir(
  dir: string,
  candidate: string,
  resolvePath: (path: string) => string,
  separator = '/',
): boolean {
  if (!dir || !candidate) return false;
  try {
    const folder = resolvePath(dir);
    const path = resolvePath(candidate);
    const inside = folder.endsWith(separator) ? folder : folder + separator;
    return folder !== '' && path !== folder && path.startsWith(inside);
  } catch {
    return false;
  }
}
