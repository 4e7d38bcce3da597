/**
 * Finds out what lies at the store's path and makes a usable store of it. No file that the right key would open is
 * ever deleted or put aside; one that no key can open any more makes room for a new store.
 */
import { createHmac, pbkdf2Sync } from 'node:crypto';
import {
  closeSync,
  copyFileSync,
  existsSync,
  fstatSync,
  fsyncSync,
  openSync,
  readSync,
  renameSync,
  rmSync,
  writeSync,
} from 'node:fs';
// oxlint-disable-next-line import/default -- its types hide the default export
import Database from 'better-sqlite3-multiple-ciphers';
import { bringUpToDate, latestLayout, layoutOf } from './layout.ts';
import { applyKey, keyMark, openKeyed, type KeyedDatabase } from './open.ts';
import { SCHEMA_VERSION, STORE_LAYOUT } from './schema.ts';

export type StoreRefusal = 'key_refused' | 'too_new' | 'unavailable';

export class StoreRefused extends Error {
  override readonly name = 'StoreRefused';
  readonly reason: StoreRefusal;

  constructor(reason: StoreRefusal, message: string) {
    super(message);
    this.reason = reason;
  }
}

export interface OpenedStore {
  db: KeyedDatabase;
  /** The store of before could not be used and was put aside. */
  isReplacement: boolean;
}

const PLAIN_HEADER = Buffer.from('SQLite format 3\0');
const PAGE_BYTES = 4096;
const HMAC_BYTES = 64;
const SALT_BYTES = 16;
const SAMPLED_PAGES = 64;
/** Encrypted pages hold nearly every byte value; text, zeros and most damage do not come near. */
const LEAST_BYTE_VALUES = 200;
const SIDE_FILES = ['', '-wal', '-shm'];
/** Mail comes again from the server; this does not. */
const TYPED_BY_THE_USER = ['account_settings', 'send_submission', 'contact', 'contact_address'];

export function openStore(path: string, keyHex: string): OpenedStore {
  try {
    encryptPlainStore(path, keyHex);
    const usable = openUsable(path, keyHex);
    if (usable) return { db: usable, isReplacement: false };
    const aside = putAside(path);
    const db = openUsable(path, keyHex)!;
    rescue(db, TYPED_BY_THE_USER, aside, keyHex);
    return { db, isReplacement: true };
  } catch (error) {
    if (error instanceof StoreRefused) throw error;
    throw new StoreRefused('unavailable', passingCause(error));
  }
}

/** SQLite's own words name no file. Those of the file system do, and stay out of the log. */
function passingCause(error: unknown): string {
  const { code = 'SQLITE_CANTOPEN', message } = error as { code?: string; message: string };
  if (code === 'ENOSPC') return '(full): database or disk is full';
  if (!code.startsWith('SQLITE_')) return `(${code.toLowerCase()}): disk I/O error`;
  const cause = code.split('_')[1]!.toLowerCase();
  return `(${cause}): ${cause === 'cantopen' ? 'unable to open database file' : message}`;
}

/** Nothing, when the store is damaged or not one of ours. */
function openUsable(path: string, keyHex: string): KeyedDatabase | undefined {
  let db: KeyedDatabase | undefined;
  try {
    db = openKeyed(path, keyHex);
    const version = storedVersion(db);
    const layout = layoutOf(db);
    if (version > SCHEMA_VERSION || layout > latestLayout(STORE_LAYOUT)) {
      throw new StoreRefused('too_new', `schema ${version}.${layout}`);
    }
    if (isWhole(db) && bringUpToDate(db, STORE_LAYOUT)) return tuned(db);
    db.close();
    return undefined;
  } catch (error) {
    db?.close();
    if (!isDamage(error)) throw error;
    if (!isLostToEveryKey(path, keyHex)) throw new StoreRefused('key_refused', 'another key');
    return undefined;
  }
}

export function isDamage(error: unknown): boolean {
  const code = String((error as { code?: unknown } | undefined)?.code);
  return code === 'SQLITE_NOTADB' || code.startsWith('SQLITE_CORRUPT');
}

/** Zero before the store is made. */
function storedVersion(db: KeyedDatabase): number {
  if (!db.prepare(`SELECT 1 FROM sqlite_schema WHERE name = 'schema_meta'`).get()) return 0;
  return (db.prepare('SELECT version FROM schema_meta WHERE id = 1').pluck().get() as number | undefined) ?? 0;
}

function tuned(db: KeyedDatabase): KeyedDatabase {
  // A power cut may take the last changes but never a part of one, and the server still has them.
  db.pragma('synchronous = NORMAL');
  // Only for the case that the thread which does this cannot.
  db.pragma('wal_autocheckpoint = 64000');
  db.pragma('journal_size_limit = 16000000');
  db.pragma('cache_size = -24000');
  return db;
}

const suspicion = (path: string) => `${path}.damaged`;

/** The running engine met damage: the next start looks at the whole database before it uses it. */
export function suspectDamage(path: string): void {
  closeSync(openSync(suspicion(path), 'w', 0o600));
}

/** Looks at every page if there is a suspicion, and ends it where it was unfounded. */
export function isWhole(db: KeyedDatabase): boolean {
  if (!existsSync(suspicion(db.name))) return true;
  if (db.pragma('quick_check(1)', { simple: true }) !== 'ok') return false;
  rmSync(suspicion(db.name));
  return true;
}

/**
 * A wrong key and a damaged first page look the same to SQLite. Each page carries a code that only the right key can
 * have made, so a single sound page proves the key and thereby the damage.
 */
function isLostToEveryKey(path: string, keyHex: string): boolean {
  const file = openSync(path, 'r');
  try {
    const pages = Math.floor(fstatSync(file).size / PAGE_BYTES);
    const read = (number: number) => {
      const page = Buffer.alloc(PAGE_BYTES);
      readSync(file, page, 0, PAGE_BYTES, (number - 1) * PAGE_BYTES);
      return page;
    };
    if (pages === 0) return true;
    const first = read(1);
    const salts = [first.subarray(0, SALT_BYTES), keyMark(keyHex)];
    if (salts[0]!.equals(salts[1]!) || new Set(first).size < LEAST_BYTE_VALUES) return true;
    const sampled = Array.from({ length: SAMPLED_PAGES }, (_, n) => 1 + Math.floor((n * pages) / SAMPLED_PAGES));
    return salts.some((salt) => [...new Set(sampled)].some((number) => isGenuine(read(number), number, keyHex, salt)));
  } finally {
    closeSync(file);
  }
}

function isGenuine(page: Buffer, number: number, keyHex: string, salt: Buffer): boolean {
  const hmacSalt = salt.map((byte) => byte ^ 0x3a);
  const hmacKey = pbkdf2Sync(Buffer.from(keyHex, 'hex'), hmacSalt, 2, 32, 'sha512');
  const pageNumber = Buffer.alloc(4);
  pageNumber.writeUInt32LE(number);
  const content = page.subarray(number === 1 ? SALT_BYTES : 0, PAGE_BYTES - HMAC_BYTES);
  const code = createHmac('sha512', hmacKey).update(content).update(pageNumber).digest();
  return code.equals(page.subarray(PAGE_BYTES - HMAC_BYTES));
}

/** Makes room for a new database, and answers where the old one lies now. */
export function putAside(path: string): string {
  let number = 1;
  while (existsSync(`${path}.corrupt-${number}`)) number++;
  const aside = `${path}.corrupt-${number}`;
  for (const side of SIDE_FILES) if (existsSync(path + side)) renameSync(path + side, aside + side);
  rmSync(suspicion(path), { force: true });
  return aside;
}

/** Copies from a database that was put aside what can still be read of it. */
export function rescue(db: KeyedDatabase, tables: string[], aside: string, keyHex: string): void {
  let old: KeyedDatabase | undefined;
  try {
    const source = (old = openKeyed(aside, keyHex));
    db.transaction(() => tables.forEach((table) => copyReadableRows(source, db, table)))();
  } catch {
    // Nothing of it can be read.
  } finally {
    old?.close();
  }
}

function copyReadableRows(from: KeyedDatabase, to: KeyedDatabase, table: string): void {
  try {
    const rows = from.prepare(`SELECT * FROM ${table}`);
    const names = rows.columns().map(({ name }) => name);
    const values = names.map(() => '?');
    const insert = to.prepare(`INSERT OR IGNORE INTO ${table} (${names.join()}) VALUES (${values.join()})`);
    for (const row of rows.raw().iterate()) insert.run(row);
  } catch {
    // From the damage on, the table is lost.
  }
}

/** Works on a copy and swaps it in, so that a crash at any moment leaves one whole store. */
function encryptPlainStore(path: string, keyHex: string): void {
  const copy = `${path}.encrypting`;
  if (existsSync(copy)) shred(copy);
  if (!isPlain(path)) return;
  const plain = new Database(path);
  try {
    plain.pragma('journal_mode = DELETE');
  } finally {
    plain.close();
  }
  copyFileSync(path, copy);
  const db = new Database(copy);
  try {
    applyKey(db, keyHex, 'rekey');
  } finally {
    db.close();
  }
  const remains = openSync(path, 'r+');
  try {
    renameSync(copy, path);
    overwrite(remains);
  } finally {
    closeSync(remains);
  }
}

function isPlain(path: string): boolean {
  if (!existsSync(path)) return false;
  const file = openSync(path, 'r');
  const head = Buffer.alloc(PLAIN_HEADER.length);
  readSync(file, head, 0, head.length, 0);
  closeSync(file);
  return head.equals(PLAIN_HEADER);
}

function shred(path: string): void {
  const file = openSync(path, 'r+');
  overwrite(file);
  closeSync(file);
  rmSync(path);
}

function overwrite(file: number): void {
  const zeros = Buffer.alloc(1024 * 1024);
  const { size } = fstatSync(file);
  for (let at = 0; at < size; at += zeros.length) writeSync(file, zeros, 0, Math.min(zeros.length, size - at), at);
  fsyncSync(file);
}
