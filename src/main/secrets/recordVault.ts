/**
 * Keeps secrets as named records in one encrypted file. A file that cannot be read back in full is left exactly as it
 * is, and every change refused: once its cause is mended, all its records are there again.
 */
import { mkdirSync, readFileSync, renameSync, rmSync } from 'node:fs';
import { join, resolve } from 'node:path';
import * as z from 'zod';
import type { Keychain } from '../../runtime/desktop.ts';
import { table } from '../channels/schemas.ts';
import { writeFileAtomicallySync } from '../files/atomicWrite.ts';
import { isAbsentError, isWritable, type StoreRead, type UnreadableCode } from './storeRead.ts';

export const ENVELOPE_VERSION = 1;
export const BACKUP_SUFFIX = '.bak';
export const TEMP_SUFFIX = '.tmp';

const ENVELOPE = z.object({ v: z.unknown().optional(), payload: z.string() });
const RECORDS = z.record(z.string(), z.unknown());

export type EnvelopeCipher = Pick<Keychain, 'isEncryptionAvailable' | 'encryptString' | 'decryptString'>;

export type RecordMap<Value> = ReadonlyMap<string, Value>;

export interface VaultNouns {
  /** Of the file: "the existing <envelope> file". */
  envelope: string;
  /** With its article: "an account". */
  bodyPhrase: string;
  records: string;
  /** Ends a refusal: what is safe and what the user can do. */
  advice: string;
}

export interface VaultOptions<Value> {
  dir: string;
  fileName: string;
  cipher: EnvelopeCipher;
  /** Names the member of the encrypted text that holds the records. */
  bodyKey: string;
  nouns: VaultNouns;
  /** Judges one stored record under its key; nothing drops it. */
  parseRecord(key: string, raw: unknown): Value | null;
  envelopeVersion?: number;
}

/** `error` names no stored value. */
export type VaultWriteOutcome = { ok: true } | { ok: false; error: string };

/** "locked" may pass with the keychain's return. "lost" does not: the keychain is there. */
export type Unreadable = 'locked' | 'lost';

export class EncryptedRecordVault<Value> {
  readonly filePath: string;
  /** The file as it was before the last addition. */
  readonly backupPath: string;
  readonly tempPath: string;
  readonly #options: VaultOptions<Value>;
  readonly #version: number;

  constructor(options: VaultOptions<Value>) {
    this.#options = options;
    this.#version = options.envelopeVersion ?? ENVELOPE_VERSION;
    this.filePath = resolve(join(options.dir, options.fileName));
    this.backupPath = this.filePath + BACKUP_SUFFIX;
    this.tempPath = this.filePath + TEMP_SUFFIX;
  }

  readState(): StoreRead<RecordMap<Value>> {
    const read = this.#readStored();
    return read.status === 'ok' ? this.#parseRecords(read.value) : { ...read, value: new Map() };
  }

  #readStored(): StoreRead<Record<string, unknown>> {
    const { cipher, bodyKey, nouns } = this.#options;
    let text: string;
    try {
      text = readFileSync(this.filePath, 'utf8');
    } catch (error) {
      if (isAbsentError(error)) return { status: 'absent', value: {} };
      const { code = 'unknown error' } = error as NodeJS.ErrnoException;
      return unreadable('io', `it could not be opened (${code})`);
    }
    const json = parseJson(text);
    if (json === undefined) return unreadable('not-json', 'it is not valid JSON');
    const envelope = ENVELOPE.safeParse(json).data;
    if (!envelope) return unreadable('bad-envelope', `it is not a recognised ${nouns.envelope} envelope`);
    const { v: version, payload } = envelope;
    if (version !== this.#version) {
      const found = JSON.stringify(version);
      return unreadable(
        'wrong-version',
        `it is envelope version ${found} and this build reads version ${this.#version}`,
      );
    }
    let bodyText: string;
    try {
      bodyText = cipher.decryptString(Buffer.from(payload, 'base64'));
    } catch {
      const reason = 'it could not be decrypted — the operating-system encryption key for this store is not available';
      return unreadable('undecryptable', reason);
    }
    const body = parseJson(bodyText);
    if (body === undefined) return unreadable('bad-body', 'its decrypted contents are not valid JSON');
    const stored = RECORDS.safeParse(table.parse(body)[bodyKey]).data;
    if (!stored) return unreadable('bad-body', `its decrypted contents are not ${nouns.bodyPhrase} map`);
    return { status: 'ok', value: stored };
  }

  /** Whatever could be read, for those who only read. */
  entries(): RecordMap<Value> {
    return this.readState().value;
  }

  /** Throws unless all records could be read, for whoever must tell a missing record from a failed read. */
  verifiedEntries(): RecordMap<Value> {
    const read = this.readState();
    if (!isWritable(read)) throw new Error(`stored vault read failed: ${read.code}`);
    return read.value;
  }

  /** Why the file may not be changed now. */
  writeRefusal(read: StoreRead<unknown>): string | null {
    if (isWritable(read)) return null;
    const { envelope, advice } = this.#options.nouns;
    return `refusing to write: the existing ${envelope} file at ${this.filePath} exists but ${read.reason}. ${advice}`;
  }

  /** The caller has seen to it that encryption is available; a file system or a keychain that fails throws. */
  upsert(key: string, record: Value): VaultWriteOutcome {
    const read = this.readState();
    const refusal = this.writeRefusal(read);
    if (refusal !== null) return { ok: false, error: refusal };
    this.replace(new Map(read.value).set(key, record), { preserving: read.status === 'ok' });
    return { ok: true };
  }

  /** True when a record has gone, with every copy of it. */
  removeEntry(key: string): boolean {
    const read = this.readState();
    if (!isWritable(read) || !read.value.has(key)) return false;
    if (read.value.size === 1) {
      this.purge();
      return true;
    }
    if (!this.#options.cipher.isEncryptionAvailable()) return false;
    const remaining = new Map(read.value);
    remaining.delete(key);
    this.replace(remaining, { preserving: false });
    rmSync(this.backupPath, { force: true });
    return true;
  }

  /** Null when all records can be read. */
  unreadable(): Unreadable | null {
    if (isWritable(this.readState())) return null;
    return this.#options.cipher.isEncryptionAvailable() ? 'lost' : 'locked';
  }

  /** Makes room for new records. The records that can be read go on, and what can't is kept beside them. */
  setAside(): void {
    const { value } = this.readState();
    const aside = `${this.filePath}.unreadable-${Date.now()}`;
    if (value.size === 0) return renameSync(this.filePath, aside);
    const unread = Object.entries(this.#readStored().value).filter(([key]) => !value.has(key));
    this.#write(aside, this.#seal(Object.fromEntries(unread)));
    this.replace(value, { preserving: false });
  }

  purge(): void {
    for (const path of [this.filePath, this.backupPath, this.tempPath]) rmSync(path, { force: true });
  }

  #parseRecords(stored: Record<string, unknown>): StoreRead<RecordMap<Value>> {
    const records = new Map<string, Value>();
    const raw = Object.entries(stored);
    for (const [key, value] of raw) {
      const record = this.#options.parseRecord(key, value);
      if (record !== null) records.set(key, record);
    }
    const dropped = raw.length - records.size;
    if (dropped === 0) return { status: 'ok', value: records };
    const reason = `${dropped} of ${raw.length} stored ${this.#options.nouns.records} could not be read back`;
    return { status: 'degraded', code: 'records-dropped', reason, value: records };
  }

  /** Whatever was there, readable or not, is gone. The caller has seen to it that encryption is available. */
  replace(records: RecordMap<Value>, { preserving }: { preserving: boolean }): void {
    // Before anything is touched: a keychain that fails leaves no trace.
    const envelope = this.#seal(Object.fromEntries(records));
    mkdirSync(this.#options.dir, { recursive: true });
    if (preserving) this.#write(this.backupPath, readFileSync(this.filePath));
    this.#write(this.filePath, envelope);
  }

  #seal(records: Record<string, unknown>): string {
    const { cipher, bodyKey } = this.#options;
    const payload = cipher.encryptString(JSON.stringify({ [bodyKey]: records })).toString('base64');
    return JSON.stringify({ v: this.#version, payload });
  }

  #write(path: string, data: string | Uint8Array): void {
    writeFileAtomicallySync(path, data, { mode: 0o600, temporaryPath: this.tempPath });
  }
}

function unreadable(code: UnreadableCode, reason: string) {
  return { status: 'unreadable' as const, code, reason, value: {} };
}

/** Undefined for what is no JSON, which no JSON text means. */
function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
