/**
 * The minidumps that crashes of the browser's processes leave on the user's own disk. They hold pieces of memory, and so of
 * mail: few are kept, and not for long.
 */
import { lstat, readdir, rename, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';

export interface CrashDump {
  path: string;
  size: number;
  mtimeMs: number;
}

export const CRASH_MAX_AGE_MS = 30 * 24 * 60 * 60_000;
export const CRASH_MAX_COUNT = 10;
export const CRASH_MAX_BYTES = 50 * 1024 * 1024;

export const resolveCrashDumpsDir = (userData: string): string => join(userData, 'crashes');

/** Where the browser leaves finished dumps: on Windows in 'reports', elsewhere in the others. Nothing deeper is looked at. */
const QUEUE_FOLDERS = ['pending', 'completed', 'reports'];
/** Here it writes them. What lies here for longer was cut off. */
const UNFINISHED_FOLDER = 'new';

export const FINISHED_DUMPS_FOLDER = process.platform === 'win32' ? 'reports' : 'pending';

const isAbsent = (error: unknown) => (error as NodeJS.ErrnoException).code === 'ENOENT';

async function dumpNamesIn(folder: string): Promise<string[]> {
  try {
    // Also true of a link: what lies behind one is not ours to show or to delete.
    if (!(await lstat(folder)).isDirectory()) throw new Error('crash dump path is not a directory');
    return (await readdir(folder)).filter((name) => name.endsWith('.dmp'));
  } catch (error) {
    if (isAbsent(error)) return [];
    throw error;
  }
}

async function listIn(dir: string, folders: readonly string[]): Promise<CrashDump[]> {
  // Whoever looks behind a linked folder has already left the profile.
  await dumpNamesIn(dir);
  const dumps = new Map<string, CrashDump>();
  for (const folder of folders) {
    for (const name of await dumpNamesIn(join(dir, folder))) {
      const path = join(dir, folder, name);
      const stats = await lstat(path).catch((error: unknown) => {
        // Gone since the folder was read: it was sent or cleared.
        if (!isAbsent(error)) throw error;
      });
      if (stats?.isFile()) dumps.set(name, { path, size: stats.size, mtimeMs: stats.mtimeMs });
    }
  }
  return [...dumps.values()];
}

/** The queue comes first: a dump that is set aside meanwhile is then seen in its new place. */
export const listCrashDumps = (dir: string): Promise<CrashDump[]> => listIn(dir, [...QUEUE_FOLDERS, '.']);

export async function removeDumps(dumps: readonly CrashDump[]): Promise<void> {
  for (const { path } of dumps) {
    await rm(path, { force: true });
    // What the browser has noted about it.
    await rm(path.replace(/\.dmp$/, '.meta'), { force: true });
  }
}

/** Deletes what is too old, too much or too large, the oldest first. Answers how many went. */
export async function pruneCrashDumps(dir: string, now = Date.now()): Promise<number> {
  const dumps = await listCrashDumps(dir);
  let keptCount = 0;
  let keptBytes = 0;
  const surplus = dumps
    .sort((one, other) => other.mtimeMs - one.mtimeMs)
    .filter(({ size, mtimeMs }) => {
      const isTooOld = now - mtimeMs > CRASH_MAX_AGE_MS;
      if (isTooOld || keptCount >= CRASH_MAX_COUNT || keptBytes + size > CRASH_MAX_BYTES) return true;
      keptCount += 1;
      keptBytes += size;
      return false;
    });
  await removeDumps(surplus);
  return surplus.length;
}

/** Deletes every dump and answers how many there were. Rejects, with nothing deleted, where a link takes a folder's place. */
export async function clearCrashDumps(dir: string): Promise<number> {
  const [dumps, cutOff] = [await listCrashDumps(dir), await listIn(dir, [UNFINISHED_FOLDER])];
  await removeDumps([...dumps, ...cutOff]);
  return dumps.length;
}

/** Those that nobody has sent yet or set aside. */
export const listQueuedDumps = (dir: string): Promise<CrashDump[]> => listIn(dir, QUEUE_FOLDERS);

/** False when it has been sent or cleared meanwhile. */
export async function moveIfThere(path: string, target: string): Promise<boolean> {
  try {
    await rename(path, target);
    return true;
  } catch (error) {
    if (isAbsent(error)) return false;
    throw error;
  }
}

/** Takes a dump out of the queue: it is kept like the others, and not sent. Answers its new path, or null if it is gone. */
export async function setDumpAside(dir: string, { path }: CrashDump): Promise<string | null> {
  const aside = join(dir, basename(path));
  return (await moveIfThere(path, aside)) ? aside : null;
}
