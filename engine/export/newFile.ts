/**
 * Writes a large file that appears under its name only when it is whole, and takes the place of an earlier one only then.
 * Until that moment it lies beside it under a name of ours, which is noted: what a crash leaves behind holds somebody's
 * mail, and goes at the next start.
 */
import { randomBytes } from 'node:crypto';
import { existsSync } from 'node:fs';
import { open, rename, unlink } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { Database } from 'better-sqlite3-multiple-ciphers';
import { placeOf } from './place.ts';

/** A disk that gets everything at the end says nothing for a long time. */
const SETTLE_EVERY_BYTES = 64 * 1024 * 1024;

export type NewFile = Awaited<ReturnType<ReturnType<typeof createNewFiles>['begin']>>;

/** The notes are kept in the first database, and no file ever takes the place of any of them. */
export function createNewFiles(database: Database, ...others: Database[]) {
  const ownPaths = [database, ...others].map(({ name }) => name);
  const note = database.prepare('INSERT INTO unfinished_file (path) VALUES (?)');
  const forget = database.prepare('DELETE FROM unfinished_file WHERE path = ?');
  const noted = database.prepare('SELECT path FROM unfinished_file').pluck();

  async function remove(path: string): Promise<void> {
    try {
      await unlink(path);
    } catch (error) {
      // A disk that was taken out may come back.
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT' || !existsSync(dirname(path))) return;
    }
    forget.run(path);
  }

  return {
    async begin(path: string) {
      const target = placeOf(path, ownPaths);
      const unfinished = join(dirname(target), `.tavren-mail-${randomBytes(6).toString('hex')}.part`);
      note.run(unfinished);
      const file = await open(unfinished, 'wx', 0o600).catch((error: unknown) => {
        forget.run(unfinished);
        throw error;
      });
      let unsettledBytes = 0;
      return {
        async write(pieces: Buffer[]): Promise<void> {
          const sizeBytes = pieces.reduce((sum, { length }) => sum + length, 0);
          const { bytesWritten } = await file.writev(pieces);
          // A disk that is nearly full takes a part, and says so when it is asked for the rest.
          if (bytesWritten < sizeBytes) await file.writeFile(Buffer.concat(pieces).subarray(bytesWritten));
          unsettledBytes += sizeBytes;
          if (unsettledBytes < SETTLE_EVERY_BYTES) return;
          unsettledBytes = 0;
          await file.datasync();
        },
        /** Whatever `mayAppear` throws at the last moment keeps it from appearing. */
        async finish(mayAppear: () => void): Promise<void> {
          await file.sync();
          await file.close();
          mayAppear();
          await rename(unfinished, target);
          forget.run(unfinished);
        },
        async discard(): Promise<void> {
          await file.close().catch(() => {});
          await remove(unfinished);
        },
      };
    },

    /** What an engine of before has not finished. */
    async removeLeftovers(): Promise<void> {
      for (const path of noted.all() as string[]) await remove(path);
    },
  };
}
