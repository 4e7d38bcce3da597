/** Erases all vectors at once, also those that nobody can read. */
import { rm } from 'node:fs/promises';
import { shredFile } from '../files/shredFile.ts';
import { dbFileState } from '../secrets/storeKey.ts';
import { VECTOR_PARKED_SUFFIX, VECTOR_STAGING_SUFFIX } from './vectorMigration.ts';

const SIDE_FILES = ['', '-wal', '-shm', '-journal'];

/** Nobody may have the file open. Rejects when something of it stays. */
export async function eraseVectorFile(path: string): Promise<void> {
  for (const one of [path, path + VECTOR_PARKED_SUFFIX, path + VECTOR_STAGING_SUFFIX]) {
    const isInTheClear = dbFileState(one) === 'plaintext';
    for (const side of SIDE_FILES) {
      if (isInTheClear) shredFile(one + side);
      else await rm(one + side, { force: true });
    }
  }
}
