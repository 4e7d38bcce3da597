/**
 * Keeps the one key under which all mail on this computer is encrypted. The operating system's keychain guards it; it
 * leaves this module only as the engine's first frame and as the key of a database connection.
 */
import { createCipheriv, createDecipheriv, hkdfSync, randomBytes as systemRandomBytes } from 'node:crypto';
import { closeSync, openSync, readdirSync, readFileSync, readSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { type DbFileState, type StoreKeyring, type KeyableConnection } from '../../data/store/storeConnection.ts';
import { encodeJsonFrame } from '../../engine/frames.ts';
import { type StoreKeyFailure, storeKeyUnavailableMessage } from '../../engine/notices.ts';
import type { Keychain } from '../../runtime/desktop.ts';
import { writeFileAtomicallySync } from '../files/atomicWrite.ts';
import { isLetterFile } from '../files/letterFiles.ts';

export const STORE_KEY_BYTES = 32;
export const STORE_KEY_FILE = 'tavren-mail-store-key.enc';
export const STORE_KEY_ENVELOPE_VERSION = 1;
const ENVELOPE_ALGORITHM = 'safeStorage';

/** How an unencrypted SQLite file begins. */
export const SQLITE_PLAINTEXT_MAGIC = Buffer.from('SQLite format 3\0');

export type StoreKeyCipher = Keychain;

export interface StoreKeyFiles {
  /** Undefined when there is no such file; every other failure throws. */
  read(path: string): string | undefined;
  /** In one step: a reader finds the old content or the new. */
  replace(path: string, text: string, mode: number): void;
  remove(path: string): void;
  /** The first bytes of a file and its size, 0 for whatever is no regular file; undefined when nothing is there. */
  head(path: string): { bytes: Uint8Array; sizeBytes: number } | undefined;
  /** Whether anything of ours lies in the folder. */
  holdsAny(folder: string): boolean;
}

export interface StoreKeyCustodianOptions {
  /** The application's user data. */
  dir: string;
  cipher: StoreKeyCipher;
  /** Every database that the key encrypts. While one of them is encrypted, no new key is made. */
  protectedFiles: string[];
  /** Folders of files that are sealed with a key of `sealFor` and cannot be had again. The same goes for them. */
  sealedFolders?: string[];
  randomBytes?: (count: number) => Buffer;
  fs?: StoreKeyFiles;
}

export type StoreKeyLoadResult = { ok: true } | { ok: false; failure: StoreKeyFailure; message: string };

/** What the supervisor needs of the key. */
export interface StoreKeySource {
  load(): StoreKeyLoadResult;
  /** A buffer of the caller's own, to be cleared after its write. */
  bootstrapFrame(): Uint8Array;
}

/** `open` throws for whatever the same key has not sealed. */
export interface Seal {
  seal(bytes: Uint8Array): Uint8Array;
  open(sealed: Uint8Array): Uint8Array;
}

const SEAL_CIPHER = 'aes-256-gcm';
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

export class StoreKeyUnavailableError extends Error {
  override readonly name = 'StoreKeyUnavailableError';
  readonly failure: StoreKeyFailure;

  constructor(failure: StoreKeyFailure) {
    super(storeKeyUnavailableMessage(failure));
    this.failure = failure;
  }
}

export class StoreKeyCustodian implements StoreKeySource, StoreKeyring {
  readonly #cipher: StoreKeyCipher;
  readonly #protectedFiles: string[];
  readonly #sealedFolders: string[];
  readonly #envelopePath: string;
  readonly #randomBytes: (count: number) => Buffer;
  readonly #files: StoreKeyFiles;
  #key: Buffer | undefined;
  #failure: StoreKeyFailure = 'keychain-unavailable';

  constructor(options: StoreKeyCustodianOptions) {
    const { dir, cipher, protectedFiles, sealedFolders = [], randomBytes = systemRandomBytes, fs = disk } = options;
    this.#cipher = cipher;
    this.#protectedFiles = protectedFiles;
    this.#sealedFolders = sealedFolders;
    this.#envelopePath = join(dir, STORE_KEY_FILE);
    this.#randomBytes = randomBytes;
    this.#files = fs;
  }

  /** A failure is not remembered: the user may have unlocked the keychain before the next call. */
  load(): StoreKeyLoadResult {
    const failure = this.#key ? undefined : this.#findOrMint();
    if (!failure) return { ok: true };
    this.#failure = failure;
    return { ok: false, failure, message: storeKeyUnavailableMessage(failure) };
  }

  bootstrapFrame(): Uint8Array {
    return encodeJsonFrame({ store_key: this.#heldKey().toString('hex') });
  }

  /** Must be the first thing that happens on the connection. A wrong key throws "file is not a database". */
  applyTo(connection: KeyableConnection): void {
    const key = this.#heldKey();
    // Other builds of SQLite ignore pragmas that they don't know, and would go on to write mail in the clear.
    if (connection.pragma(`cipher='sqlcipher'`, { simple: true }) !== 'sqlcipher') {
      throw new Error('this database driver has no SQLCipher support');
    }
    connection.pragma('legacy=4');
    // SQLite's temporary files are not encrypted.
    connection.pragma('temp_store=MEMORY');
    connection.pragma(`key="x'${key.toString('hex')}'"`);
    connection.prepare('SELECT count(*) FROM sqlite_schema').get();
  }

  fileState(path: string): DbFileState {
    return dbFileState(path, this.#files);
  }

  /** Encrypts small files that hold mail too. `purpose` gives each kind a key of its own. */
  sealFor(purpose: string): Seal {
    const key = () => Buffer.from(hkdfSync('sha256', this.#heldKey(), '', purpose, STORE_KEY_BYTES));
    return {
      seal: (bytes) => {
        const nonce = systemRandomBytes(NONCE_BYTES);
        const cipher = createCipheriv(SEAL_CIPHER, key(), nonce);
        const sealed = [cipher.update(bytes), cipher.final()];
        return Buffer.concat([nonce, cipher.getAuthTag(), ...sealed]);
      },
      open: (sealed) => {
        const textAt = NONCE_BYTES + TAG_BYTES;
        const decipher = createDecipheriv(SEAL_CIPHER, key(), sealed.subarray(0, NONCE_BYTES));
        decipher.setAuthTag(sealed.subarray(NONCE_BYTES, textAt));
        return Buffer.concat([decipher.update(sealed.subarray(textAt)), decipher.final()]);
      },
    };
  }

  #heldKey(): Buffer {
    if (!this.#key) throw new StoreKeyUnavailableError(this.#failure);
    return this.#key;
  }

  #findOrMint(): StoreKeyFailure | undefined {
    if (!this.#cipher.isEncryptionAvailable()) return 'keychain-unavailable';
    if (this.#cipher.backend() === 'basic_text') return 'insecure-keychain';
    const stored = this.#readEnvelope();
    if (typeof stored !== 'string') {
      this.#key = stored;
      return undefined;
    }
    // A new key would lock the user out of the mail that the old one encrypted.
    const isKeyInUse =
      this.#protectedFiles.some((path) => this.fileState(path) === 'encrypted') ||
      this.#sealedFolders.some((folder) => this.#files.holdsAny(folder));
    return isKeyInUse ? stored : this.#mint();
  }

  #readEnvelope(): Buffer | 'key-missing' | 'key-unreadable' {
    try {
      const text = this.#files.read(this.#envelopePath);
      if (text === undefined) return 'key-missing';
      const { v, alg, key } = JSON.parse(text) as Record<string, unknown>;
      if (v !== STORE_KEY_ENVELOPE_VERSION || alg !== ENVELOPE_ALGORITHM || typeof key !== 'string') {
        return 'key-unreadable';
      }
      const hex = this.#cipher.decryptString(Buffer.from(key, 'base64'));
      return /^[0-9a-f]{64}$/.test(hex) ? Buffer.from(hex, 'hex') : 'key-unreadable';
    } catch {
      return 'key-unreadable';
    }
  }

  #mint(): StoreKeyFailure | undefined {
    const key = this.#randomBytes(STORE_KEY_BYTES);
    let encrypted: Buffer;
    try {
      encrypted = this.#cipher.encryptString(key.toString('hex'));
    } catch {
      return 'keychain-unavailable';
    }
    const envelope = { v: STORE_KEY_ENVELOPE_VERSION, alg: ENVELOPE_ALGORITHM, key: encrypted.toString('base64') };
    try {
      this.#files.replace(this.#envelopePath, JSON.stringify(envelope), 0o600);
      const readBack = this.#readEnvelope();
      if (typeof readBack !== 'string' && readBack.equals(key)) {
        this.#key = key;
        return undefined;
      }
      // The next load would take it for a good one.
      this.#files.remove(this.#envelopePath);
    } catch {
      // The disk is full or the folder cannot be written.
    }
    return 'key-write-failed';
  }
}

export function dbFileState(path: string, files: Pick<StoreKeyFiles, 'head'> = disk): DbFileState {
  let head: ReturnType<StoreKeyFiles['head']>;
  try {
    head = files.head(path);
  } catch {
    // Nobody can say that a file which cannot be read holds no mail.
    return 'encrypted';
  }
  if (!head) return 'absent';
  if (head.sizeBytes === 0) return 'empty';
  return SQLITE_PLAINTEXT_MAGIC.equals(head.bytes) ? 'plaintext' : 'encrypted';
}

function unlessAbsent<Value>(read: () => Value): Value | undefined {
  try {
    return read();
  } catch (error) {
    if (['ENOENT', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code ?? '')) return undefined;
    throw error;
  }
}

const disk: StoreKeyFiles = {
  read: (path) => unlessAbsent(() => readFileSync(path, 'utf8')),
  replace: (path, text, mode) => writeFileAtomicallySync(path, text, { mode }),
  remove: (path) => rmSync(path, { force: true }),
  holdsAny: (folder) => (unlessAbsent(() => readdirSync(folder)) ?? []).some(isLetterFile),
  head: (path) =>
    unlessAbsent(() => {
      const stats = statSync(path);
      if (!stats.isFile()) return { bytes: new Uint8Array(), sizeBytes: 0 };
      const file = openSync(path, 'r');
      try {
        const bytes = new Uint8Array(SQLITE_PLAINTEXT_MAGIC.length);
        return { bytes: bytes.subarray(0, readSync(file, bytes)), sizeBytes: stats.size };
      } finally {
        closeSync(file);
      }
    }),
};
