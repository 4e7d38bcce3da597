/**
 * Replaces a file in one step. Whoever reads it, also after a power cut, finds the old content or the new, never a
 * part. Everything that keeps a secret or a user's work writes through here.
 */
import { randomBytes } from 'node:crypto';
import {
  closeSync,
  fchmodSync,
  fsyncSync,
  globSync,
  mkdirSync,
  openSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { open, rename, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';

export interface AtomicWriteOptions {
  /** Set whatever the process mask says, also when the file replaces one with a wider mode. */
  mode: number;
  /** A name of the caller's, for whoever must find again what a crash left half written. */
  temporaryPath?: string;
}

/** In the target's own folder, because a rename cannot cross file systems. */
const temporaryNameFor = (path: string) =>
  join(dirname(path), `.${basename(path)}.${randomBytes(6).toString('hex')}.tmp`);

/** Folders cannot be opened for flushing on Windows, where renames are journalled. */
const canFlushFolders = process.platform !== 'win32';

/** Some network file systems refuse to flush a folder; the rename itself has succeeded by then. */
function ignoreUnsupportedFlush(error: unknown): void {
  if (!['EINVAL', 'ENOTSUP', 'ENOSYS'].includes((error as NodeJS.ErrnoException).code ?? '')) throw error;
}

export async function writeFileAtomically(
  path: string,
  /** A large file can be made piece by piece while it is written. */
  data: string | Uint8Array | AsyncIterable<Uint8Array>,
  { mode, temporaryPath }: AtomicWriteOptions,
): Promise<void> {
  const temporary = temporaryPath ?? temporaryNameFor(path);
  try {
    if (temporaryPath) await rm(temporaryPath, { force: true });
    const file = await open(temporary, 'wx', mode);
    try {
      await file.writeFile(data);
      await file.chmod(mode);
      await file.sync();
    } finally {
      await file.close();
    }
    await rename(temporary, path);
  } catch (error) {
    await rm(temporary, { force: true });
    throw error;
  }
  await flushFolder(dirname(path));
}

/** After this a power cut undoes none of the names that were given or changed in the folder. */
export async function flushFolder(path: string): Promise<void> {
  if (!canFlushFolders) return;
  const folder = await open(path, 'r');
  try {
    await folder.sync().catch(ignoreUnsupportedFlush);
  } finally {
    await folder.close();
  }
}

/** For callers whose own answer is synchronous, such as the settings file. */
export function writeFileAtomicallySync(path: string, data: string | Uint8Array, options: AtomicWriteOptions): void {
  replaceFileSync(path, data, options);
  flushFolderSync(dirname(path));
}

/**
 * For a small file that holds an encrypted secret; makes its folder too. Throws only when the earlier content is still
 * in place: the new one counts from the rename on, whatever becomes of the last flush.
 */
export function writeSecretFileAtomic(dir: string, file: string, data: string): void {
  mkdirSync(dir, { recursive: true });
  const temporaryPath = `${file}.${randomBytes(6).toString('hex')}.tmp`;
  replaceFileSync(file, data, { mode: 0o600, temporaryPath });
  try {
    flushFolderSync(dir);
  } catch {
    // Not every file system lets a folder be flushed.
  }
}

/** Also what a crash may have left half written of it. */
export function removeSecretFile(file: string): void {
  rmSync(file, { force: true });
  for (const remainder of globSync(`${basename(file)}.*.tmp`, { cwd: dirname(file) })) {
    rmSync(join(dirname(file), remainder), { force: true });
  }
}

function replaceFileSync(path: string, data: string | Uint8Array, { mode, temporaryPath }: AtomicWriteOptions): void {
  const temporary = temporaryPath ?? temporaryNameFor(path);
  try {
    if (temporaryPath) rmSync(temporaryPath, { force: true });
    const file = openSync(temporary, 'wx', mode);
    try {
      writeFileSync(file, data);
      fchmodSync(file, mode);
      fsyncSync(file);
    } finally {
      closeSync(file);
    }
    renameSync(temporary, path);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}

export function flushFolderSync(path: string): void {
  if (!canFlushFolders) return;
  const folder = openSync(path, 'r');
  try {
    fsyncSync(folder);
  } catch (error) {
    ignoreUnsupportedFlush(error);
  } finally {
    closeSync(folder);
  }
}
