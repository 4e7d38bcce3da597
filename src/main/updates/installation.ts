/**
 * The folder where the program is installed. Each version lies there whole, in a folder that bears its name; the file
 * `current` names the one that starts, and the launcher beside it obeys. So an update changes one line of one file, and
 * a program that still runs keeps its files.
 */
import { accessSync, constants, existsSync, readFileSync } from 'node:fs';
import { readdir, rename, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { flushFolder, writeFileAtomically } from '../files/atomicWrite.ts';
import { compareVersions, isVersion } from './versions.ts';

export const CURRENT_FILE = 'current';
export const LAUNCHER = 'tavren-mail';
const NEXT_FOLDER = 'next';
const NEXT_CURRENT_FILE = 'current.next';

const LEFT_BY_CRASH = new Set([NEXT_FOLDER, NEXT_CURRENT_FILE]);

export type Installation = ReturnType<typeof findInstallation>;

/** `programFolder` is that of the running main program: `VERSION/app/main`. */
export function findInstallation(programFolder: string) {
  const ownFolder = join(programFolder, '..', '..');
  const root = join(ownFolder, '..');
  const own = basename(ownFolder);

  /** The version that the next start gets; undefined where the program is not installed like this. */
  function current(): string | undefined {
    try {
      const named = readFileSync(join(root, CURRENT_FILE), 'utf8').trim();
      return isVersion(named) && existsSync(join(root, named, LAUNCHER)) ? named : undefined;
    } catch {
      return undefined;
    }
  }

  function canWrite(): boolean {
    try {
      accessSync(root, constants.W_OK | constants.X_OK);
      return true;
    } catch {
      return false;
    }
  }

  /** Than the running version, and than one that has taken its place meanwhile. */
  function isNewer(version: string): boolean {
    const installed = current();
    return installed !== undefined && [installed, own].every((other) => compareVersions(version, other) > 0);
  }

  return {
    /** Where a new version is made ready. */
    nextFolder: join(root, NEXT_FOLDER),
    isInstalled: () => isVersion(own) && current() !== undefined,
    canWrite,
    isNewer,
    /** Another version has taken the place of the running one, whose files are still there. */
    isReplaced: () => isVersion(own) && (current() ?? own) !== own,

    /** From now on the next folder's version starts. */
    async putInPlace(version: string): Promise<void> {
      if (!isNewer(version)) throw new Error(`${version} is not newer than what is installed`);
      // A crash may have left it here without ever naming it.
      await rm(join(root, version), { recursive: true, force: true });
      await rename(join(root, NEXT_FOLDER), join(root, version));
      await flushFolder(root);
      const temporaryPath = join(root, NEXT_CURRENT_FILE);
      await writeFileAtomically(join(root, CURRENT_FILE), `${version}\n`, { mode: 0o644, temporaryPath });
    },

    /** Removes earlier versions and what a crash left of later ones. Only the version that starts may do so. */
    async sweep(): Promise<void> {
      if (current() !== own) return;
      const isLeft = (name: string) => (isVersion(name) && name !== own) || LEFT_BY_CRASH.has(name);
      const left = (await readdir(root)).filter(isLeft);
      for (const name of left) await rm(join(root, name), { recursive: true, force: true });
    },
  };
}
