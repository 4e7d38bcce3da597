/** Where files of messages lie on the disk: copies that other programs have open, and what the user saves. */
import { randomBytes } from 'node:crypto';
import { existsSync, lstatSync, mkdirSync, mkdtempSync, readdirSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import type { ChangedCopies } from './changedCopies.ts';
import { sanitizeOpenBasename } from './fileNames.ts';
import { isCopyNamed, sweepCopies } from './givenCopies.ts';
import { isTaken, writeNewAttachment, type NewFileResult, type SafeWriteOptions } from './safeWrite.ts';

const OPEN_FOLDER = 'tavren-mail-open';

const uniqueTag = () =>
  `${Date.now().toString(36)}-${randomBytes(4).readUInt32BE().toString(36).padStart(6, '0').slice(-6)}`;
const TAG = /^[\da-z]+-[\da-z]{6}-/;

/**
 * All users of a computer may share its temporary folder, and any name there may be somebody else's. Throws when something
 * else than a folder lies in the way; nothing may be written through it.
 */
function ownFolders(tempDir: string): string[] {
  if (!existsSync(tempDir)) return [];
  const names = readdirSync(tempDir).filter((name) => `${name}-`.startsWith(`${OPEN_FOLDER}-`));
  const places = names.map((name) => join(tempDir, name));
  return places.filter((place) => {
    const found = lstatSync(place, { throwIfNoEntry: false });
    if (!found || found.uid !== (process.getuid?.() ?? found.uid)) return false;
    if (!found.isDirectory()) throw new Error('attachment temp path is not a directory');
    return true;
  });
}

function makeFolder(tempDir: string): string {
  const folder = join(tempDir, OPEN_FOLDER);
  try {
    mkdirSync(tempDir, { recursive: true });
    mkdirSync(folder, { mode: 0o700 });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') return mkdtempSync(`${folder}-`);
    // The write that follows fails and says so.
  }
  return folder;
}

/** Undefined when there is no safe place. */
export function pathForOpenedCopy(tempDir: string, filename: string): string | undefined {
  try {
    const folder = ownFolders(tempDir)[0] ?? makeFolder(tempDir);
    return join(folder, `${uniqueTag()}-${filename}`);
  } catch {
    return undefined;
  }
}

/** Throws, with nothing deleted, when a folder is not what this program made. Whatever was changed goes to `keep`. */
export function sweepOpenedAttachments(tempDir: string, keep: ChangedCopies['keep']): number {
  const keepByName = (path: string) => {
    const name = basename(path);
    const [tag] = TAG.exec(name) ?? [];
    // Others may name a file of their own in the same way.
    keep(path, tag && isCopyNamed(dirname(path), tag) ? name.slice(tag.length) : name);
  };
  return ownFolders(tempDir).reduce((removed, folder) => removed + sweepCopies(folder, keepByName), 0);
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
