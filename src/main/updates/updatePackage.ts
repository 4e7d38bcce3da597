/** Unpacks a package, which holds files and folders and nothing else. */
import { createHash } from 'node:crypto';
import { mkdir, open } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { entries } from 'tar';
import { flushFolder } from '../files/atomicWrite.ts';
import { fingerprint, isRunnable, type PackedFile } from './fingerprint.ts';
import { UpdateFailure } from './updateFailure.ts';

/** No part leads out of the folder, on any system. */
function isInnerPath(path: string): boolean {
  return path.split('/').every((part) => part !== '' && part !== '.' && part !== '..' && !/[\\:\0]/.test(part));
}

/** The folder must not exist. Answers its fingerprint, taken from the package and not from the disk. */
export async function unpackPackage(bytes: Uint8Array, folder: string): Promise<string> {
  const files: PackedFile[] = [];
  const folders = new Set([folder]);
  await mkdir(folder, { mode: 0o755 });
  for await (const entry of entries(bytes, { strict: true })) {
    const path = entry.path.replace(/\/$/, '');
    if (!isInnerPath(path)) throw new UpdateFailure('the package has a file that belongs elsewhere');
    if (entry.type === 'Directory') continue;
    if (entry.type !== 'File') throw new UpdateFailure('the package holds something else than files');
    const isProgram = isRunnable(entry.mode ?? 0);
    const target = join(folder, ...path.split('/'));
    await mkdir(dirname(target), { recursive: true, mode: 0o755 });
    for (let parent = dirname(target); parent !== folder; parent = dirname(parent)) folders.add(parent);
    const hash = createHash('sha256');
    const file = await open(target, 'wx', isProgram ? 0o755 : 0o644);
    try {
      for await (const chunk of entry.body) {
        hash.update(chunk);
        await file.writeFile(chunk);
      }
      await file.sync();
    } finally {
      await file.close();
    }
    files.push({ path, isProgram, sha256: hash.digest('hex') });
  }
  for (const one of folders) await flushFolder(one);
  return fingerprint(files);
}
