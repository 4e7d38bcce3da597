/** The minidumps that crashes leave on the user's own disk. */
import { lstat, readdir } from 'node:fs/promises';
import { join } from 'node:path';

export interface CrashDump {
  path: string;
  size: number;
  mtimeMs: number;
}

export const resolveCrashDumpsDir = (userData: string): string => join(userData, 'crashes');

/** The crash reporter's own queue folders; nothing deeper is looked at. */
const DUMP_FOLDERS = ['.', 'pending', 'completed'];

const isAbsent = (error: unknown) => (error as NodeJS.ErrnoException).code === 'ENOENT';

/**
 * A folder that does not exist yet gives an empty list. Every other failure is passed on, so that
 * it is not taken for an absence of dumps.
 */
async function dumpNamesIn(folder: string): Promise<string[]> {
  try {
    // lstat does not follow links, so a link to a folder is refused as well.
    if (!(await lstat(folder)).isDirectory()) throw new Error('crash dump path is not a directory');
    return (await readdir(folder)).filter((name) => name.endsWith('.dmp'));
  } catch (error) {
    if (isAbsent(error)) return [];
    throw error;
  }
}

/**
 * Lists folder by folder, not by age. One unreadable folder rejects the whole list.
 */
export async function listCrashDumps(dir: string): Promise<CrashDump[]> {
  const dumps: CrashDump[] = [];
  for (const folder of DUMP_FOLDERS) {
    for (const name of await dumpNamesIn(join(dir, folder))) {
      const path = join(dir, folder, name);
      const stats = await lstat(path);
      // Leaves out folders and links whose names end in .dmp.
      if (stats.isFile()) dumps.push({ path, size: stats.size, mtimeMs: stats.mtimeMs });
    }
  }
  return dumps;
}
