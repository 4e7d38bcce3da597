/** Tells whether a folder still is what was unpacked there. */
import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { lstat, readdir, stat } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';

const RUNNABLE = 0o111;

export const isRunnable = (mode: number): boolean => (mode & RUNNABLE) !== 0;

export interface PackedFile {
  /** With "/", whatever the system writes. */
  path: string;
  isProgram: boolean;
  sha256: string;
}

/** The same for two folders only when the same files lie in both. */
export function fingerprint(files: PackedFile[]): string {
  const lines = files.map(({ path, isProgram, sha256 }) => JSON.stringify([path, isProgram, sha256])).sort();
  return createHash('sha256').update(lines.join('\n')).digest('hex');
}

async function digestOf(path: string): Promise<string> {
  const hash = createHash('sha256');
  for await (const chunk of createReadStream(path, { highWaterMark: 1 << 20 })) hash.update(chunk as Buffer);
  return hash.digest('hex');
}

/** Undefined for a folder that holds something else than files, or is not there. */
export async function fingerprintOfFolder(folder: string): Promise<string | undefined> {
  const files: PackedFile[] = [];
  try {
    // What a link leads to could still change when it has been put in place.
    if (!(await lstat(folder)).isDirectory()) return undefined;
    for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
      if (entry.isDirectory()) continue;
      if (!entry.isFile()) return undefined;
      const path = join(entry.parentPath, entry.name);
      const isProgram = isRunnable((await stat(path)).mode);
      files.push({ path: relative(folder, path).split(sep).join('/'), isProgram, sha256: await digestOf(path) });
    }
  } catch {
    return undefined;
  }
  return fingerprint(files);
}
