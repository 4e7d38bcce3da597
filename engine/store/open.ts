/** Opens an encrypted database of the engine, in the format that the official SQLCipher 4 tools read. */
import { createHmac } from 'node:crypto';
// oxlint-disable-next-line import/default -- its types hide the default export
import Database from 'better-sqlite3-multiple-ciphers';

export const BUSY_TIMEOUT_MS = 10_000;

export type KeyedDatabase = Database.Database;

/**
 * The first 16 bytes of the file. Any value will do for the cipher, because the key is random; this one tells later
 * whether a file that does not open was made with the same key and is damaged, or belongs to another key.
 */
export function keyMark(keyHex: string): Buffer {
  return createHmac('sha256', Buffer.from(keyHex, 'hex')).update('tavren mail store').digest().subarray(0, 16);
}

export function openKeyed(path: string, keyHex: string): KeyedDatabase {
  const db = new Database(path, { timeout: BUSY_TIMEOUT_MS });
  try {
    applyKey(db, keyHex, 'key');
    db.pragma('journal_mode=WAL');
    return db;
  } catch (error) {
    db.close();
    throw error;
  }
}

/** With "rekey" a plain database becomes an encrypted one. */
export function applyKey(db: KeyedDatabase, keyHex: string, how: 'key' | 'rekey'): void {
  if (!/^[0-9a-f]{64}$/i.test(keyHex)) throw new Error('the store key is not 64 hexadecimal digits');
  db.pragma(`cipher='sqlcipher'`);
  db.pragma('legacy=4');
  // SQLite's temporary files are not encrypted, and large changes would leave whole messages in them.
  db.pragma('temp_store=MEMORY');
  db.pragma(`${how}="x'${keyHex}${keyMark(keyHex).toString('hex')}'"`);
  // A new file can give its room back later. Afterwards it is too late to say so.
  if (db.pragma('page_count', { simple: true }) === 0) db.pragma('auto_vacuum = INCREMENTAL');
}
