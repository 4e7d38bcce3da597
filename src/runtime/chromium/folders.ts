/** Reads folders for the runtime's own file dialog. */
import { readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, join, parse, relative } from 'node:path';
import type { FolderEntry, FolderView } from './dialogPages.ts';
import { userFolder } from './userFolders.ts';

/**
 * Applied after sorting, so a larger folder loses the end of the chosen order and not whatever the
 * disk listed last.
 */
const MOST_ENTRIES = 5000;

/**
 * Counts in steps of 1000 and shows one decimal below 10 of a unit: 1500 bytes give power 1 and
 * "1.5 KB", 25000 give "25 KB". Zero is raised to 1 for the logarithm alone, so an empty file
 * reads "0 B".
 */
export function formatSize(bytes: number): string {
  const units = ['B', 'KB', 'MB', 'GB', 'TB'];
  const power = Math.min(units.length - 1, Math.floor(Math.log(Math.max(bytes, 1)) / Math.log(1000)));
  const size = bytes / 1000 ** power;
  return `${size < 10 && power > 0 ? size.toFixed(1) : Math.round(size)} ${units[power]}`;
}

export function usualPlaces() {
  const home = homedir();
  // A folder that resolves to the home folder itself has an empty relative path and is dropped, as
  // Home is listed already.
  const inside = (['Desktop', 'Documents', 'Downloads', 'Pictures'] as const)
    .map((name) => ({ name, path: userFolder(name) }))
    .filter(({ path }) => relative(home, path) !== '');
  return [{ name: 'Home', path: home }, ...inside, { name: 'Computer', path: parse(home).root }];
}

function crumbsOf(path: string) {
  const crumbs = [];
  // Climbs until `dirname` returns its own argument, which happens at the root. The root has an
  // empty `basename` and so gets the name Computer. Only the deepest five stay: /a/b/c/d/e makes
  // six crumbs and loses Computer.
  for (let at = path; ; at = dirname(at)) {
    crumbs.unshift({ name: basename(at) || 'Computer', path: at });
    if (dirname(at) === at) break;
  }
  return crumbs.slice(-5);
}

async function describe(folder: string, name: string, date: Intl.DateTimeFormat): Promise<FolderEntry | undefined> {
  const path = join(folder, name);
  try {
    // `stat` follows links, so a link to a folder counts as a folder.
    const facts = await stat(path);
    const isFolder = facts.isDirectory();
    return {
      name,
      path,
      isFolder,
      sizeText: isFolder ? '' : formatSize(facts.size),
      changedText: date.format(facts.mtime),
      changedMs: facts.mtimeMs,
    };
  } catch {
    return undefined; // a link to nothing, or gone in between
  }
}

/** Whoever looks for a file mostly wants one that has just come, and whoever saves one looks for a place by its name. */
export async function readFolder(path: string, isNewestFirst: boolean): Promise<FolderView> {
  const view = { path, crumbs: crumbsOf(path) };
  // The first of them costs a program that is starting 20 ms.
  const names = new Intl.Collator('en', { numeric: true, sensitivity: 'base' });
  const date = new Intl.DateTimeFormat('en', { dateStyle: 'medium' });
  try {
    const visible = (await readdir(path)).filter((name) => !name.startsWith('.'));
    const described = await Promise.all(visible.map((name) => describe(path, name, date)));
    const entries = described.filter((entry) => entry !== undefined);
    // A difference of 0 is falsy and passes the decision on to the names, where numeric collation
    // puts "file 2" before "file 10".
    entries.sort(
      (a, b) =>
        (isNewestFirst ? b.changedMs - a.changedMs : Number(b.isFolder) - Number(a.isFolder)) ||
        names.compare(a.name, b.name),
    );
    return { ...view, entries: entries.slice(0, MOST_ENTRIES), failure: '' };
  } catch (error) {
    // A folder that can't be read still resolves to a view with its crumbs, so the dialog has a
    // way back up.
    const isForbidden = ['EACCES', 'EPERM'].includes((error as NodeJS.ErrnoException).code ?? '');
    return {
      ...view,
      entries: [],
      failure: isForbidden ? 'You may not open this folder' : 'This folder cannot be read',
    };
  }
}
