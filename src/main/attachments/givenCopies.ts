/**
 * Copies of files that other programs get. What they leave as it was goes again; what somebody changed there, or put beside
 * it, is the user's work. So each folder of copies has a list of how they were.
 */
import { appendFileSync, lstatSync, readdirSync, readFileSync, rmdirSync, rmSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { isUnfinished } from './safeWrite.ts';

const LIST = '.tavren-mail-copies';

/** Called as soon as it is whole, before anybody gets it. */
export function noteCopy(path: string): void {
  try {
    appendFileSync(join(dirname(path), LIST), `${describe(path)}\n`, { mode: 0o600 });
  } catch {
    // Without a line it counts as changed, and nothing is lost.
  }
}

function describe(path: string): string {
  const { size, mtimeMs } = lstatSync(path);
  return JSON.stringify([basename(path), size, mtimeMs]);
}

function readList(folder: string): Set<string> {
  try {
    return new Set(readFileSync(join(folder, LIST), 'utf8').split('\n'));
  } catch {
    return new Set();
  }
}

/** Whether a copy in this folder had a name that begins so, in letters that need no escape. */
export const isCopyNamed = (folder: string, start: string): boolean =>
  [...readList(folder)].some((line) => line.startsWith(`["${start}`));

/** One that was changed stays. Of the others not even the name is left. */
export function removeCopy(path: string): void {
  const folder = dirname(path);
  const list = readList(folder);
  if (!list.delete(describe(path))) return;
  rmSync(path);
  writeFileSync(join(folder, LIST), [...list].join('\n'), { mode: 0o600 });
}

/**
 * Removes the copies that are as they were, and hands every other file to `keep`. Folders, links and hidden files are
 * nobody's copies: they stay, and the folder with them. Answers how many copies were removed.
 */
export function sweepCopies(folder: string, keep: (path: string) => void): number {
  const list = readList(folder);
  let removed = 0;
  for (const entry of readdirSync(folder, { withFileTypes: true })) {
    const path = join(folder, entry.name);
    if (!entry.isFile()) continue;
    if (isUnfinished(entry.name)) rmSync(path);
    else if (entry.name.startsWith('.')) continue;
    else if (list.has(describe(path))) {
      rmSync(path);
      removed += 1;
    } else keep(path);
  }
  const isEmpty = readdirSync(folder).every((name) => name === LIST);
  if (isEmpty) {
    rmSync(join(folder, LIST), { force: true });
    rmdirSync(folder);
  }
  return removed;
}
