/**
 * Reads an encrypted database page by page, past SQLite, which gives up at the first damage. Each page carries a code
 * that only the right key can have made, so a sound page proves the key and is known from a damaged one.
 */
import { createDecipheriv, createHmac, pbkdf2Sync } from 'node:crypto';
import { closeSync, existsSync, fstatSync, openSync, readSync } from 'node:fs';
import { keyMark } from './open.ts';

const PAGE_BYTES = 4096;
const SALT_BYTES = 16;
const CODE_BYTES = 64;
const VECTOR_BYTES = 16;
/** What a page can hold beside its initialisation vector and its code. */
export const USABLE_BYTES = PAGE_BYTES - VECTOR_BYTES - CODE_BYTES;

const LOG_HEADER_BYTES = 32;
const FRAME_HEADER_BYTES = 24;
const SAMPLED_PAGES = 64;
/** Encrypted pages hold nearly every byte value; text, zeros and most damage do not come near. */
const LEAST_BYTE_VALUES = 200;

export interface Pages {
  count: number;
  /** The decrypted page, or nothing where it is damaged. */
  read(number: number): Buffer | undefined;
}

/** `work` gets nothing when no page was made with this key. */
export function withPages<Answer>(path: string, keyHex: string, work: (pages: Pages | undefined) => Answer): Answer {
  const file = openSync(path, 'r');
  const log = existsSync(`${path}-wal`) ? openSync(`${path}-wal`, 'r') : undefined;
  try {
    const logged = log === undefined ? new Map<number, number>() : latestCopies(log);
    const count = Math.max(Math.floor(fstatSync(file).size / PAGE_BYTES), ...logged.keys());
    const readRaw = (number: number) => {
      const at = logged.get(number);
      return at === undefined ? readAt(file, (number - 1) * PAGE_BYTES, PAGE_BYTES) : readAt(log!, at, PAGE_BYTES);
    };
    const sample = Array.from({ length: SAMPLED_PAGES }, (_, n) => 1 + Math.floor((n * count) / SAMPLED_PAGES));
    const salts = [readAt(file, 0, SALT_BYTES), keyMark(keyHex)];
    const decrypt = salts
      .map((salt) => createDecryption(keyHex, salt))
      .find((one) => sample.some((number) => one(readRaw(number), number)));
    return work(decrypt && { count, read: (number) => decrypt(readRaw(number), number) });
  } finally {
    closeSync(file);
    if (log !== undefined) closeSync(log);
  }
}

/** A wrong key and a damaged first page look the same to SQLite. */
export function isLostToEveryKey(path: string, keyHex: string): boolean {
  return withPages(path, keyHex, (pages) => {
    if (pages) return true;
    const file = openSync(path, 'r');
    const first = readAt(file, 0, PAGE_BYTES);
    closeSync(file);
    return first.subarray(0, SALT_BYTES).equals(keyMark(keyHex)) || new Set(first).size < LEAST_BYTE_VALUES;
  });
}

function readAt(file: number, at: number, length: number): Buffer {
  const bytes = Buffer.alloc(length);
  readSync(file, bytes, 0, length, at);
  return bytes;
}

function createDecryption(keyHex: string, salt: Buffer) {
  const key = Buffer.from(keyHex, 'hex');
  const codeSalt = salt.map((byte) => byte ^ 0x3a);
  const codeKey = pbkdf2Sync(key, codeSalt, 2, 32, 'sha512');
  return (page: Buffer, number: number): Buffer | undefined => {
    // The salt takes the place of the first bytes, which say the same in every database.
    const start = number === 1 ? SALT_BYTES : 0;
    const pageNumber = Buffer.alloc(4);
    pageNumber.writeUInt32LE(number);
    const code = createHmac('sha512', codeKey)
      .update(page.subarray(start, PAGE_BYTES - CODE_BYTES))
      .update(pageNumber);
    if (!code.digest().equals(page.subarray(PAGE_BYTES - CODE_BYTES))) return undefined;
    const vector = page.subarray(USABLE_BYTES, USABLE_BYTES + VECTOR_BYTES);
    const decipher = createDecipheriv('aes-256-cbc', key, vector).setAutoPadding(false);
    return Buffer.concat([Buffer.alloc(start), decipher.update(page.subarray(start, USABLE_BYTES))]);
  };
}

/** Where in the write-ahead log the latest committed copy of each page lies. */
function latestCopies(log: number): Map<number, number> {
  const copies = new Map<number, number>();
  const uncommitted = new Map<number, number>();
  const salt = readAt(log, 16, 8);
  const { size } = fstatSync(log);
  const frameBytes = FRAME_HEADER_BYTES + PAGE_BYTES;
  for (let at = LOG_HEADER_BYTES; at + frameBytes <= size; at += frameBytes) {
    const header = readAt(log, at, FRAME_HEADER_BYTES);
    // From here on stand remains of before the log began anew.
    if (!header.subarray(8, 16).equals(salt)) break;
    uncommitted.set(header.readUInt32BE(0), at + FRAME_HEADER_BYTES);
    const isCommit = header.readUInt32BE(4) > 0;
    if (!isCommit) continue;
    for (const [number, place] of uncommitted) copies.set(number, place);
    uncommitted.clear();
  }
  return copies;
}
