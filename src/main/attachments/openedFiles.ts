/** Where files of messages lie on the disk: copies that other programs have open, and what the user saves. */
import { randomBytes } from 'node:crypto';
import { lstatSync, mkdirSync, readdirSync, rmdirSync, unlinkSync } from 'node:fs';
import { join } from 'node:path';
import { sanitizeOpenBasename } from './fileNames.ts';
import { isTaken, writeNewAttachment, type NewFileResult, type SafeWriteOptions } from './safeWrite.ts';

const OPEN_FOLDER = 'tavren-mail-open';

const uniqueTag = () =>
  `${Date.now().toString(36)}-${randomBytes(4).readUInt32BE().toString(36).padStart(6, '0').slice(-6)}`;

/** Undefined when something else lies there, or another user's folder; nothing may be written through it. */
export function pathForOpenedCopy(tempDir: string, basename: string): string | undefined {
  const folder = join(tempDir, OPEN_FOLDER);
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    const found = lstatSync(folder);
    if (!found.isDirectory() || found.uid !== (process.getuid?.() ?? found.uid)) return undefined;
  } catch {
    // The write that follows fails and says so.
  }
  return join(folder, `${uniqueTag()}-${basename}`);
}

/** Throws, with nothing deleted, when the folder is not what this program made. */
export function sweepOpenedAttachments(tempDir: string): number {
  const folder = join(tempDir, OPEN_FOLDER);
  if (!lstatSync(folder, { throwIfNoEntry: false })) return 0;
  if (!lstatSync(folder).isDirectory()) throw new Error('attachment temp path is not a directory');
  const paths = readdirSync(folder).map((name) => join(folder, name));
  if (!paths.every((path) => lstatSync(path).isFile())) {
    throw new Error('attachment temp folder contains an unsafe entry');
  }
  for (const path of paths) unlinkSync(path);
  rmdirSync(folder);
  return paths.length;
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
