/**
 * Keeps the assistant's session with the cloud service between launches, encrypted. Whatever is wrong with the file
 * reads as "no session": a new one takes its place.
 */
import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { type ConnectorSession, parseSession } from '../../connector/session.ts';
import { writeFileAtomicallySync } from '../files/atomicWrite.ts';
import type { EnvelopeCipher } from './recordVault.ts';

const FILE_NAME = 'tavren-mail-session.enc';
const ENVELOPE_VERSION = 1;

export type SessionCipher = EnvelopeCipher;

export class SessionStore {
  readonly filePath: string;
  readonly #temporaryPath: string;
  readonly #dir: string;
  readonly #cipher: SessionCipher;
  readonly #now: () => number;

  constructor(dir: string, cipher: SessionCipher, now: () => number = Date.now) {
    this.#dir = dir;
    this.#cipher = cipher;
    this.#now = now;
    this.filePath = resolve(join(dir, FILE_NAME));
    this.#temporaryPath = `${this.filePath}.tmp`;
  }

  get(): ConnectorSession | null {
    try {
      const { v, payload } = JSON.parse(readFileSync(this.filePath, 'utf8')) as Record<string, unknown>;
      if (v !== ENVELOPE_VERSION || typeof payload !== 'string') return null;
      const session = parseSession(JSON.parse(this.#cipher.decryptString(Buffer.from(payload, 'base64'))));
      return session && Date.parse(session.expiresAt) > this.#now() ? session : null;
    } catch {
      return null;
    }
  }

  /** False when nothing was stored; a file system that fails throws. */
  set(session: unknown): boolean {
    const valid = parseSession(session);
    if (!valid || !this.#cipher.isEncryptionAvailable()) return false;
    const payload = this.#cipher.encryptString(JSON.stringify(valid)).toString('base64');
    mkdirSync(this.#dir, { recursive: true });
    const envelope = JSON.stringify({ v: ENVELOPE_VERSION, payload });
    writeFileAtomicallySync(this.filePath, envelope, { mode: 0o600, temporaryPath: this.#temporaryPath });
    return true;
  }

  clear(): void {
    for (const path of [this.filePath, this.#temporaryPath]) rmSync(path, { force: true });
  }
}
