/**
 * Finds out what lies at the path of one of the engine's two databases, the store or the queue beside it, and makes a
 * usable one of it. No file that the right key would open is ever deleted or put aside; a damaged one makes room once
 * everything that only it holds has been saved.
 */
import {
  closeSync,
  copyFileSync,
  existsSync,
  fstatSync,
  fsyncSync,
  openSync,
  readdirSync,
  readSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
  writeSync,
} from 'node:fs';
import { basename, dirname, join } from 'node:path';
// oxlint-disable-next-line import/default -- its types hide the default export
import Database from 'better-sqlite3-multiple-ciphers';
import { SCHEMA_VERSION, SURVIVORS_SUFFIX } from '../../src/engine/storeFiles.ts';
import { bringUpToDate, latestLayout, layoutOf, type Layout } from './layout.ts';
import { applyKey, openKeyed, type KeyedDatabase } from './open.ts';
import { isLostToEveryKey } from './pages.ts';
import { salvage } from './salvage.ts';
import { STORE_LAYOUT } from './schema.ts';

export type StoreRefusal = 'key_refused' | 'too_new' | 'unavailable';

export class StoreRefused extends Error {
  override readonly name = 'StoreRefused';
  readonly reason: StoreRefusal;

  constructor(reason: StoreRefusal, message: string) {
    super(message);
    this.reason = reason;
  }
}

export interface FileKind {
  layout: Layout;
  /** Follows the name of a damaged file, with a number behind it. Whoever erases all mail finds it by that. */
  asideSuffix: '.corrupt-' | '.unusable-';
  /** Tables with rows that nobody else has. */
  irreplaceable: string[];
}

export interface OpenedFile {
  db: KeyedDatabase;
  /** The file of before was damaged and was put aside. Told once, whatever happened in between. */
  isReplacement: boolean;
  /** All that only it held has been saved. */
  isSaved: boolean;
}

const PLAIN_HEADER = Buffer.from('SQLite format 3\0');
const SIDE_FILES = ['', '-wal', '-shm'];
/** What a new file is called while it is made. */
const UNFINISHED_SUFFIX = '.encmig-new';
/** Time enough to ask somebody for help. */
const KEPT_ASIDE_MS = 30 * 86_400_000;
/** 100 MB. */
const QUICKLY_WRITTEN_PAGES = 25_000;
/** A replacement carries one of these as its `application_id` until it has been told. */
const SAVED = 1;
const PARTLY_SAVED = 2;

const STORE: FileKind = {
  layout: STORE_LAYOUT,
  asideSuffix: '.corrupt-',
  // Mail comes again from the server; what the user typed does not.
  irreplaceable: ['account_settings', 'send_submission', 'engine_resend_job', 'contact', 'contact_address'],
};

export function openStore(path: string, keyHex: string): OpenedFile {
  const opened = openFile(path, keyHex, STORE);
  const { db } = opened;
  // A power cut may take the last changes but never a part of one, and the server still has them.
  db.pragma('synchronous = NORMAL');
  // Only for the case that the thread which does this cannot.
  db.pragma('wal_autocheckpoint = 64000');
  db.pragma('journal_size_limit = 16000000');
  db.pragma('cache_size = -24000');
  // Freed pages are not written once more to clear them: those of removed mail leave the file.
  db.pragma('secure_delete = FAST');
  shrinkEarlierFile(db);
  return opened;
}

/**
 * A file of version 0.1 cannot give its room back in small pieces. It is written anew, after which it can, once more
 * than half of it is empty and the rest takes no longer than a moment.
 */
function shrinkEarlierFile(db: KeyedDatabase): void {
  const [kind, pages, free] = ['auto_vacuum', 'page_count', 'freelist_count'].map(
    (name) => db.pragma(name, { simple: true }) as number,
  );
  if (kind !== 0 || free! < pages! / 2 || pages! - free! > QUICKLY_WRITTEN_PAGES) return;
  try {
    db.pragma('auto_vacuum = INCREMENTAL');
    db.exec('VACUUM');
  } catch (error) {
    // Too full a disk, or a reader in the way: a later start finds it better.
    if (isDamage(error)) throw error;
  }
}

/** With `isExpected` a file without any content counts as damaged, and not as one that is yet to be written. */
export function openFile(path: string, keyHex: string, kind: FileKind, isExpected = false): OpenedFile {
  try {
    takeInSurvivors(path);
    // A crash came between the two.
    if (!existsSync(path) && existsSync(path + UNFINISHED_SUFFIX)) swapIn(path, kind);
    encryptPlainFile(path, keyHex);
    const isEmptied = isExpected && !statSync(path, { throwIfNoEntry: false })?.size;
    // Its log may still be there.
    if (isEmptied) closeSync(openSync(path, 'a', 0o600));
    let db = isEmptied ? undefined : openUsable(path, keyHex, kind);
    if (!db) {
      buildReplacement(path, keyHex, kind);
      swapIn(path, kind);
      db = openUsable(path, keyHex, kind)!;
    }
    deleteOldAsides(path, kind);
    const told = db.pragma('application_id', { simple: true }) as number;
    if (told !== 0) db.pragma('application_id = 0');
    return { db, isReplacement: told !== 0, isSaved: told !== PARTLY_SAVED };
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

/** Nothing, when the file is damaged or not one of ours. */
function openUsable(path: string, keyHex: string, { layout }: FileKind): KeyedDatabase | undefined {
  let db: KeyedDatabase | undefined;
  try {
    db = openKeyed(path, keyHex);
    const version = storedVersion(db);
    const number = layoutOf(db);
    if (version > SCHEMA_VERSION || number > latestLayout(layout)) {
      throw new StoreRefused('too_new', `schema ${version}.${number}`);
    }
    if (isWhole(db) && bringUpToDate(db, layout)) return db;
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

/** Zero where there is none: the queue has no readers but the engine. */
function storedVersion(db: KeyedDatabase): number {
  if (!db.prepare(`SELECT 1 FROM sqlite_schema WHERE name = 'schema_meta'`).get()) return 0;
  return (db.prepare('SELECT version FROM schema_meta WHERE id = 1').pluck().get() as number | undefined) ?? 0;
}

const suspicion = (path: string) => `${path}.damaged`;

/** The running engine met damage: the next start looks at the whole database before it uses it. */
export function suspectDamage(path: string): void {
  closeSync(openSync(suspicion(path), 'w', 0o600));
}

/** Looks at every page if there is a suspicion, and ends it where it was unfounded. */
function isWhole(db: KeyedDatabase): boolean {
  if (!existsSync(suspicion(db.name))) return true;
  if (db.pragma('quick_check(1)', { simple: true }) !== 'ok') return false;
  rmSync(suspicion(db.name));
  return true;
}

/** The file itself stays as it is meanwhile. One that was not finished is made anew. */
function writeBeside(path: string, keyHex: string, layout: Layout, fill: (db: KeyedDatabase) => void): void {
  const newPath = path + UNFINISHED_SUFFIX;
  rmSync(newPath, { force: true });
  const db = new Database(newPath);
  try {
    applyKey(db, keyHex, 'key');
    db.pragma('journal_mode = OFF');
    bringUpToDate(db, layout);
    db.transaction(() => fill(db))();
  } finally {
    db.close();
  }
}

const buildReplacement = (path: string, keyHex: string, { layout, irreplaceable }: FileKind): void =>
  writeBeside(path, keyHex, layout, (db) => {
    const isSaved = salvage(db, irreplaceable, path, keyHex);
    db.pragma(`application_id = ${isSaved ? SAVED : PARTLY_SAVED}`);
  });

/** Writes a file that takes the place of this one as soon as somebody has deleted it, whatever happens in between. */
export function writeSurvivors(path: string, keyHex: string, layout: Layout, fill: (db: KeyedDatabase) => void): void {
  writeBeside(path, keyHex, layout, fill);
  renameSync(path + UNFINISHED_SUFFIX, path + SURVIVORS_SUFFIX);
}

function takeInSurvivors(path: string): void {
  const survivors = path + SURVIVORS_SUFFIX;
  if (!existsSync(survivors)) return;
  // The erase did not get this far, and the file still holds all of it.
  if (existsSync(path)) return rmSync(survivors);
  // The log of the deleted file would be read into this one.
  for (const side of ['-wal', '-shm']) rmSync(path + side, { force: true });
  renameSync(survivors, path);
}

/** The damaged file goes aside first: where it is missing, its replacement is finished and waits. */
function swapIn(path: string, { asideSuffix }: FileKind): void {
  let number = 1;
  while (existsSync(path + asideSuffix + number)) number++;
  // Its log may still have to follow it.
  if (!existsSync(path) && number > 1) number--;
  for (const side of SIDE_FILES) {
    if (!existsSync(path + side)) continue;
    const aside = path + asideSuffix + number + side;
    renameSync(path + side, aside);
    // From now on its age counts.
    utimesSync(aside, new Date(), new Date());
  }
  rmSync(suspicion(path), { force: true });
  renameSync(path + UNFINISHED_SUFFIX, path);
}

/** What only they held has been saved, so they need not stay for ever. */
function deleteOldAsides(path: string, { asideSuffix }: FileKind): void {
  const folder = dirname(path);
  const asides = readdirSync(folder).filter((name) => name.startsWith(basename(path) + asideSuffix));
  for (const aside of asides.map((name) => join(folder, name))) {
    if (Date.now() - statSync(aside).mtimeMs > KEPT_ASIDE_MS) rmSync(aside);
  }
}

/** Works on a copy and swaps it in, so that a crash at any moment leaves one whole file. */
function encryptPlainFile(path: string, keyHex: string): void {
  const copy = path + UNFINISHED_SUFFIX;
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
