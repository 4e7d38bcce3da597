/**
 * Encrypts a vector file that was written in the clear. A copy is encrypted first and then takes its place, so that a
 * crash at any moment leaves one whole file, and the next opening goes on from there.
 */
import { closeSync, fchmodSync, fsyncSync, lstatSync, openSync, renameSync, rmSync } from 'node:fs';
import { dirname } from 'node:path';
// oxlint-disable-next-line import/default -- its types hide the default export
import Database from 'better-sqlite3-multiple-ciphers';
import type { StoreKeyring } from '../../data/store/storeConnection.ts';
import { flushFolderSync } from '../files/atomicWrite.ts';
import { shredFile } from '../files/shredFile.ts';
import { VECTOR_COLUMNS, VECTOR_TABLE_DDL } from './vectorTables.ts';

/** The encrypted copy while it is written. */
export const VECTOR_STAGING_SUFFIX = '.encmig-new';
/** The file in the clear, from the moment in which it makes room until it is gone. */
export const VECTOR_PARKED_SUFFIX = '.encmig-plain';

const LONGEST_WAIT_MS = 5000;
const SIDE_FILES = ['-wal', '-shm'];

/** "discarded": the file was damaged. Its vectors can be made again. */
export type VectorMigration = 'none' | 'migrated' | 'discarded';

export function encryptVectorFileInPlace(
  path: string,
  keyring: StoreKeyring,
  busyTimeoutMs = LONGEST_WAIT_MS,
): VectorMigration {
  discardLink(path);
  recoverVectorMigration(path, keyring);
  if (keyring.fileState(path) !== 'plaintext') return 'none';
  const isCopied = copyEncrypted(path, keyring, busyTimeoutMs);
  // The copy must not take a log for its own that was written in the clear.
  for (const side of SIDE_FILES) shredFile(path + side);
  if (!isCopied) {
    shredFile(path);
    return 'discarded';
  }
  renameSync(path, path + VECTOR_PARKED_SUFFIX);
  renameSync(path + VECTOR_STAGING_SUFFIX, path);
  // After a power cut the old name may stand for the old file again, which must not have been written over then.
  flushFolderSync(dirname(path));
  shredWithSideFiles(path + VECTOR_PARKED_SUFFIX);
  return 'migrated';
}

/** Makes an empty file where there is none. SQLite gives its side files the same mode. */
export function createPrivate(path: string): void {
  const file = openSync(path, 'a', 0o600);
  try {
    fchmodSync(file, 0o600);
  } finally {
    closeSync(file);
  }
}

/** Behind a link, vectors would stay when the file is erased, and the file may belong to others. */
function discardLink(path: string): void {
  if (lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink()) rmSync(path);
}

/** Finishes or undoes what a crash has interrupted. */
function recoverVectorMigration(path: string, keyring: StoreKeyring): void {
  const parked = path + VECTOR_PARKED_SUFFIX;
  if (keyring.fileState(parked) !== 'absent') {
    const state = keyring.fileState(path);
    if (state === 'plaintext') {
      throw new Error(`unfinished vector-file migration beside a ${state} file; both left untouched`);
    }
    if (state === 'encrypted') {
      assertReadable(path, keyring);
      shredWithSideFiles(parked);
    } else {
      rmSync(path, { force: true });
      renameSync(parked, path);
    }
  }
  discardStaging(path);
}

function assertReadable(path: string, keyring: StoreKeyring): void {
  const db = new Database(path, { readonly: true, fileMustExist: true });
  try {
    keyring.applyTo(db);
    if (db.pragma('quick_check', { simple: true }) !== 'ok') {
      throw new Error('migrated vector file failed quick_check; plaintext original kept');
    }
  } finally {
    db.close();
  }
}

/** Answers whether the file had vectors that could be read. */
function copyEncrypted(path: string, keyring: StoreKeyring, busyTimeoutMs: number): boolean {
  const plain = new Database(path, { fileMustExist: true, timeout: busyTimeoutMs });
  try {
    if (!isSound(plain)) return false;
    if (!plain.prepare(`SELECT 1 FROM sqlite_schema WHERE type = 'table' AND name = 'message_embedding'`).get()) {
      return false;
    }
    writeStaging(plain, path + VECTOR_STAGING_SUFFIX, keyring);
    return true;
  } catch (error) {
    discardStaging(path);
    throw error;
  } finally {
    plain.close();
  }
}

function isSound(plain: Database.Database): boolean {
  try {
    const [checkpoint] = plain.pragma('wal_checkpoint(TRUNCATE)') as { busy: number }[];
    if (checkpoint!.busy !== 0) {
      throw new Error('plaintext vector file is held by another connection; encryption will retry');
    }
    return plain.pragma('quick_check', { simple: true }) === 'ok';
  } catch (error) {
    const { code } = error as { code?: unknown };
    if (code === 'SQLITE_NOTADB' || String(code).startsWith('SQLITE_CORRUPT')) return false;
    throw error;
  }
}

function writeStaging(plain: Database.Database, path: string, keyring: StoreKeyring): void {
  createPrivate(path);
  const staging = new Database(path);
  try {
    keyring.applyTo(staging);
    staging.exec(VECTOR_TABLE_DDL);
    const insert = staging.prepare(`INSERT INTO message_embedding (${VECTOR_COLUMNS}) VALUES (?, ?, ?, ?, ?, ?)`);
    let copied = 0;
    staging.transaction(() => {
      for (const row of plain.prepare(`SELECT ${VECTOR_COLUMNS} FROM message_embedding`).raw().iterate()) {
        insert.run(...(row as unknown[]));
        copied++;
      }
    })();
    const counts = [plain, staging].map((db) => db.prepare('SELECT count(*) FROM message_embedding').pluck().get());
    if (counts.some((count) => count !== copied)) {
      throw new Error('encrypted vector copy lost rows; plaintext untouched');
    }
    if (staging.pragma('integrity_check', { simple: true }) !== 'ok') {
      throw new Error('encrypted vector copy failed integrity_check; plaintext untouched');
    }
  } finally {
    staging.close();
  }
  const file = openSync(path, 'r+');
  try {
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
}

function discardStaging(path: string): void {
  for (const suffix of ['', '-journal', ...SIDE_FILES]) rmSync(path + VECTOR_STAGING_SUFFIX + suffix, { force: true });
}

function shredWithSideFiles(path: string): void {
  for (const suffix of ['', ...SIDE_FILES]) shredFile(path + suffix);
}
