/** Keeps the assistant's session with the cloud service between launches, encrypted. */
import { type ConnectorSession, parseSession } from '../../connector/session.ts';
import { createEncryptedRecord, type EncryptedRecord } from './encryptedRecord.ts';
import type { EnvelopeCipher } from './recordVault.ts';

export type SessionCipher = EnvelopeCipher;

export class SessionStore {
  readonly filePath: string;
  readonly #record: EncryptedRecord<ConnectorSession>;
  readonly #now: () => number;

  constructor(dir: string, cipher: SessionCipher, now: () => number = Date.now) {
    this.#record = createEncryptedRecord({ dir, fileName: 'tavren-mail-session.enc', cipher, parse: parseSession });
    this.#now = now;
    this.filePath = this.#record.filePath;
  }

  get(): ConnectorSession | null {
    const session = this.#record.read();
    return session && Date.parse(session.expiresAt) > this.#now() ? session : null;
  }

  /** False when nothing was stored; a file system that fails throws. */
  set(session: unknown): boolean {
    return this.#record.write(session);
  }

  clear(): void {
    this.#record.clear();
  }
}
