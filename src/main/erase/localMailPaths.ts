/** All files and folders that hold mail beside the user's letters. Anything else in their folder stays. */
import { readdirSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { SCREENSHOTS_FOLDER } from '../diag/screenshots.ts';
import { ATTACHMENT_CACHE_FOLDER } from '../attachments/attachmentCache.ts';
import { QUEUE_FILE } from '../../engine/storeFiles.ts';

const IMPORT_CHECKPOINTS_FOLDER = 'import-checkpoints';

/**
 * SQLite may leave a write-ahead log and its index beside a database, and the log can hold mail
 * too.
 */
const withLogs = (path: string) => ['', '-wal', '-shm'].map((suffix) => path + suffix);

/** `vectorPath` is the file of the search by meaning, where there is one. */
export function localMailPaths(storePath: string, vectorPath?: string): string[] {
  const folder = dirname(storePath);
  const queuePath = join(folder, QUEUE_FILE);
  // The store and the queue must come first, because their names are taken by position below.
  const databases = [storePath, queuePath, ...(vectorPath === undefined ? [] : [vectorPath])];
  const bases = databases.map((path) => basename(path));
  const [store, queue] = bases as [string, string];
  // "mail.db.pre-v12" leaves ".pre-v12" for the store. A name that starts otherwise leaves an
  // empty string, which fits no pattern.
  const rest = (name: string, start: string) => (name.startsWith(start) ? name.slice(start.length) : '');
  const isRecoveryFile = (name: string) =>
    /^(?:\.pre-v|\.corrupt-)\d/.test(rest(name, store)) ||
    /^\.unusable-\d/.test(rest(name, queue)) ||
    bases.some((base) => name === `${base}.encmig-new` || name === `${base}.encmig-plain`);
  // Throws when the folder cannot be read. The erase calls this inside a step, so that ends as a
  // failed erase with its reason.
  const recovery = readdirSync(folder, { withFileTypes: true }).filter(
    (one) => one.isFile() && isRecoveryFile(one.name),
  );
  // Paths are named whether they exist or not; the erase skips the absent ones.
  return [
    ...databases.flatMap(withLogs),
    ...[
      IMPORT_CHECKPOINTS_FOLDER,
      ATTACHMENT_CACHE_FOLDER,
      SCREENSHOTS_FOLDER,
      ...recovery.map(({ name }) => name),
    ].map((name) => join(folder, name)),
  ];
}
