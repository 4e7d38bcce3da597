/**
 * Encrypts short strings with a random key that the operating system's keychain holds. The key is fetched once at
 * the start, away from the main thread: a locked keychain may ask the user first.
 */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { chmodSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { Keychain } from '../desktop.ts';

const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;
const VERSION = 1;
/** A locked keychain asks the user, who may be away. */
const UNLOCK_WAIT_MS = 60_000;

export interface KeychainOptions {
  platform: NodeJS.Platform;
  env: NodeJS.ProcessEnv;
  /** Under which the key stands in the keychain. */
  service: string;
  /** A file in place of the keychain, for try-out and tests. */
  keyFile?: string | undefined;
}

/** The key's place in the operating system's keychain. */
export interface KeyEntry {
  read(): Promise<Uint8Array | null>;
  write(key: Buffer): Promise<void>;
}

type Backend = ReturnType<Keychain['backend']>;

const BACKENDS: Partial<Record<NodeJS.Platform, Backend>> = {
  darwin: 'keychain',
  win32: 'dpapi',
  linux: 'secret_service',
};

function readKeyFile(file: string): Buffer {
  try {
    const key = readFileSync(file);
    if (key.length === KEY_BYTES) return key;
    throw new Error(`${file} holds no key`);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
  }
  const key = randomBytes(KEY_BYTES);
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
  writeFileSync(file, key, { mode: 0o600, flag: 'wx' });
  chmodSync(file, 0o600);
  return key;
}

async function systemEntry(service: string): Promise<KeyEntry> {
  const { AsyncEntry } = await import('@napi-rs/keyring');
  // Unnamed, the Linux store falls back silently to one that forgets everything at the next reboot.
  const entry = new AsyncEntry(service, 'master-key', { linux: { store: 'secret-service' } });
  return {
    read: async () => {
      const secret = await entry.getSecret();
      return secret && Uint8Array.from(secret);
    },
    write: (key) => entry.setSecret(key),
  };
}

async function fetchKey(entry: KeyEntry): Promise<Buffer> {
  const known = await entry.read();
  if (known?.length === KEY_BYTES) return Buffer.from(known);
  // Overwriting a damaged entry would make everything unreadable for good.
  if (known) throw new Error('The keychain holds a damaged key');
  await entry.write(randomBytes(KEY_BYTES));
  // Read back: a store that keeps nothing must not count as one.
  const kept = await entry.read();
  if (kept?.length !== KEY_BYTES) throw new Error('The keychain did not keep the key');
  return Buffer.from(kept);
}

export async function openKeychain(
  { platform, env, service, keyFile }: KeychainOptions,
  openEntry: (service: string) => Promise<KeyEntry> = systemEntry,
): Promise<Keychain> {
  if (keyFile) return createKeychain('key_file', readKeyFile(keyFile));
  const backend = BACKENDS[platform];
  // Without a message bus there is no keyring to ask, and asking would try to start one.
  const hasBus = platform !== 'linux' || Boolean(env['DBUS_SESSION_BUS_ADDRESS'] || env['XDG_RUNTIME_DIR']);
  if (!backend || !hasBus) return createKeychain('unavailable');
  try {
    return createKeychain(backend, await fetchKey(await openEntry(service)));
  } catch {
    return createKeychain('unavailable');
  }
}

/** Resolves once the keychain is there or has kept everybody waiting for long enough. One that comes later is taken too. */
export async function takeKeychain(
  opening: Promise<Keychain>,
  take: (keychain: Keychain) => void,
  waitMs = UNLOCK_WAIT_MS,
): Promise<void> {
  await Promise.race([opening.then(take), wait(waitMs, undefined, { ref: false })]);
}

export function createKeychain(backend: Backend, key?: Buffer): Keychain {
  const usable = () => {
    if (!key) throw new Error('No keychain is available to encrypt with');
    return key;
  };
  return {
    backend: () => backend,
    isEncryptionAvailable: () => key !== undefined,
    encryptString(text) {
      const nonce = randomBytes(NONCE_BYTES);
      const cipher = createCipheriv('aes-256-gcm', usable(), nonce);
      const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
      return Buffer.concat([Buffer.of(VERSION), nonce, cipher.getAuthTag(), body]);
    },
    decryptString(encrypted) {
      const bodyAt = 1 + NONCE_BYTES + TAG_BYTES;
      if (encrypted[0] !== VERSION || encrypted.length < bodyAt) throw new Error('This is no encrypted string');
      const nonce = encrypted.subarray(1, 1 + NONCE_BYTES);
      const decipher = createDecipheriv('aes-256-gcm', usable(), nonce, { authTagLength: TAG_BYTES });
      decipher.setAuthTag(encrypted.subarray(1 + NONCE_BYTES, bodyAt));
      return Buffer.concat([decipher.update(encrypted.subarray(bodyAt)), decipher.final()]).toString('utf8');
    },
  };
}
