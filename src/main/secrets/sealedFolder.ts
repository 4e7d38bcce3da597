/** A folder of records about mail. Each lies sealed in a file of its own, and is on the disk when its writer goes on. */
import { mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { writeFileAtomicallySync } from '../files/atomicWrite.ts';
import { isLetterFile } from '../files/letterFiles.ts';
import type { Seal } from './storeKey.ts';
import { isAbsentError } from './storeRead.ts';

export type SealedFolder = ReturnType<typeof createSealedFolder>;

/** Names come from its users and are digests or random ids. */
export function createSealedFolder(folder: string, seal: Seal) {
  return {
    write(name: string, record: unknown): void {
      mkdirSync(folder, { recursive: true, mode: 0o700 });
      writeFileAtomicallySync(join(folder, name), seal.seal(Buffer.from(JSON.stringify(record))), { mode: 0o600 });
    },
    /** Undefined when it is not there; throws for one that cannot be opened. */
    read(name: string): unknown {
      let sealed: Buffer;
      try {
        sealed = readFileSync(join(folder, name));
      } catch (error) {
        if (isAbsentError(error)) return undefined;
        throw error;
      }
      return JSON.parse(Buffer.from(seal.open(sealed)).toString());
    },
    remove: (name: string): void => rmSync(join(folder, name), { force: true }),
    /** Also what a crash left half written. */
    names(): string[] {
      try {
        return readdirSync(folder).filter(isLetterFile);
      } catch (error) {
        if (isAbsentError(error)) return [];
        throw error;
      }
    },
  };
}
