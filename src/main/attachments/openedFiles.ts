/** Where files of messages lie on the disk: copies that other programs have open, and what the user saves. */
import { randomBytes } from 'node:crypto';
import { lstatSync, mkdirSync, type Stats } from 'node:fs';
import { basename, join } from 'node:path';
import type { ChangedCopies } from './changedCopies.ts';
import { sanitizeOpenBasename } from './fileNames.ts';
import { sweepCopies } from './givenCopies.ts';
import { isTaken, writeNewAttachment, type NewFileResult, type SafeWriteOptions } from './safeWrite.ts';

const OPEN_FOLDER = 'tavren-mail-open';

const uniqueTag = () =>
  `${Date.now().toString(36)}-${randomBytes(4).readUInt32BE().toString(36).padStart(6, '0').slice(-6)}`;
const TAG = /^[\da-z]+-[\da-z]{6}-/;

/** All users of a computer may share its temporary folder, and the first to come has the plain name. */
function openFolders(tempDir: string): string[] {
  const uid = process.getuid?.();
  const own = uid === undefined ? [] : [`${OPEN_FOLDER}-${uid}`];
  return [OPEN_FOLDER, ...own].map((name) => join(tempDir, name));
}

const isOwn = ({ uid }: Stats) => uid === (process.getuid?.() ?? uid);

/** Undefined when something else than a folder lies there; nothing may be written through it. */
export function pathForOpenedCopy(tempDir: string, filename: string): string | undefined {
  for (const folder of openFolders(tempDir)) {
    let found: Stats | undefined;
    try {
      mkdirSync(folder, { recursive: true, mode: 0o700 });
      found = lstatSync(folder);
    } catch {
      // The write that follows fails and says so.
    }
    if (found && !found.isDirectory()) return undefined;
    if (!found || isOwn(found)) return join(folder, `${uniqueTag()}-${filename}`);
  }
  return undefined;
}

/** Throws, with nothing deleted, when the folder is not what this program made. Whatever was changed goes to `keep`. */
export function sweepOpenedAttachments(tempDir: string, keep: ChangedCopies['keep']): number {
  const keepByName = (path: string) => keep(path, basename(path).replace(TAG, ''));
  let removed = 0;
  for (const folder of openFolders(tempDir)) {
    const found = lstatSync(folder, { throwIfNoEntry: false });
    if (found && !found.isDirectory()) throw new Error('attachment temp path is not a directory');
    if (found && isOwn(found)) removed += sweepCopies(folder, keepByName);
  }
  return removed;
}

/** No file that is there is ever replaced. */
export function uniqueDownloadPath(folder: string, filename: string): string {
  const dot = filename.lastIndexOf('.');
  const [stem, extension] = dot > 0 ? [filename.slice(0, dot), filename.slice(dot)] : [filename, ''];
  let path = join(folder, filename);
  for (let moment = Date.now(); isTaken(path); moment++) {
    path = join(folder, `${stem}-${moment.toString(36)}${extension}`);
  }
  return path;
}

export function saveBytesToDownloadsDir(
  folder: string,
  filename: string,
  bytes: Uint8Array,
  options: SafeWriteOptions = {},
): Promise<NewFileResult> {
  const name = sanitizeOpenBasename(filename);
  return writeNewAttachment(() => uniqueDownloadPath(folder, name), bytes, options);
}
