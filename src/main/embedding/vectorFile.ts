/** The file beside the mail store that holds a vector for each message, encrypted with the same key. */
import { existsSync } from 'node:fs';
// oxlint-disable-next-line import/default -- its types hide the default export
import Database from 'better-sqlite3-multiple-ciphers';
import type { StoreKeyring } from '../../data/store/storeConnection.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { failureText } from '../../shared/failureText.ts';
import { createPrivate, encryptVectorFileInPlace } from './vectorMigration.ts';
import { createVectorPace } from './vectorPace.ts';
import { VECTOR_TABLE_DDL } from './vectorTables.ts';

const ROWS_AT_ONCE = 50;

/** The one way in which a connection to the file is opened. Without a keyring the file is plain SQLite. */
export function openVectorDb(
  path: string,
  keyring: StoreKeyring | undefined,
  mustExist: boolean,
  busyTimeoutMs = 5000,
): Database.Database {
  if (keyring) encryptVectorFileInPlace(path, keyring);
  if (!mustExist) createPrivate(path);
  const db = new Database(path, { fileMustExist: true, timeout: busyTimeoutMs });
  try {
    keyring?.applyTo(db);
    return db;
  } catch (error) {
    db.close();
    throw error;
  }
}

/** Erases the vectors of an account, and how far its mail has been gone through. Others are answered in between. */
export async function deleteAccountRows(db: Database.Database, accountId: AccountId): Promise<number> {
  const pace = createVectorPace();
  async function deleteFrom(table: string): Promise<number> {
    const next = db.prepare(
      `DELETE FROM ${table} WHERE rowid IN (SELECT rowid FROM ${table} WHERE account_id = ? LIMIT ${ROWS_AT_ONCE})`,
    );
    let deleted = 0;
    for (let { changes } = next.run(accountId); changes > 0; { changes } = next.run(accountId)) {
      deleted += changes;
      if (pace.isSpent()) await pace.rest();
    }
    return deleted;
  }
  const erased = await deleteFrom('message_embedding');
  await deleteFrom('met_message');
  await deleteFrom('account_progress');
  if (erased > 0) emptyLog(db);
  return erased;
}

/** Erased vectors must not linger there. */
export function emptyLog(db: Database.Database): void {
  try {
    const [checkpoint] = db.pragma('wal_checkpoint(TRUNCATE)') as { busy: number }[];
    if (checkpoint!.busy !== 0) throw new Error('another connection reads the log');
  } catch (error) {
    const reason = failureText(error, 'no reason was given');
    console.warn(`[tavren-mail] embedding prune: WAL checkpoint after erase failed — ${reason}`);
  }
}

/** For a file that nobody here has open. */
export async function pruneAccountEmbeddingsAtPath(
  path: string,
  accountId: AccountId,
  keyring: StoreKeyring | undefined,
): Promise<number> {
  // Brings back a file that a crash has left under its other name, and throws away a damaged one.
  if (keyring) encryptVectorFileInPlace(path, keyring);
  if (!existsSync(path)) return 0;
  const db = openVectorDb(path, keyring, true);
  try {
    db.pragma('secure_delete = ON');
    if (!db.prepare(`SELECT 1 FROM sqlite_schema WHERE name = 'message_embedding'`).get()) return 0;
    db.exec(VECTOR_TABLE_DDL);
    return await deleteAccountRows(db, accountId);
  } finally {
    db.close();
  }
}
