/**
 * Address and password of a user who wants to be remembered, encrypted. Nobody but the silent sign-in reads the password;
 * the address fills the form.
 */
import { existsSync } from 'node:fs';
import * as z from 'zod';
import { filledText } from '../channels/schemas.ts';
import { createEncryptedRecord, type EncryptedRecord } from '../secrets/encryptedRecord.ts';
import type { SessionCipher } from '../secrets/sessionStore.ts';

const CREDENTIAL = z.object({
  email: filledText,
  password: filledText,
  /** Whom the cloud knows by it, as its tokens name them. */
  subject: filledText.optional().catch(undefined),
});
export type RememberedCredential = z.output<typeof CREDENTIAL>;

export const parseRememberedCredential = (value: unknown): RememberedCredential | null =>
  CREDENTIAL.safeParse(value).data ?? null;

export class RememberedCredentialStore {
  readonly filePath: string;
  readonly #record: EncryptedRecord<RememberedCredential>;

  constructor(dir: string, cipher: SessionCipher) {
    const fileName = 'tavren-mail-remembered-signin.enc';
    this.#record = createEncryptedRecord({ dir, fileName, cipher, parse: parseRememberedCredential });
    this.filePath = this.#record.filePath;
  }

  get(): RememberedCredential | null {
    return this.#record.read();
  }

  /** False when nothing is remembered now: an earlier user's password must not sign in in this one's place. */
  set(credential: unknown): boolean {
    try {
      if (this.#record.write(credential)) return true;
    } catch (error) {
      console.warn(
        `[tavren-mail][sign-in] nothing is remembered (${(error as NodeJS.ErrnoException).code ?? 'keychain'})`,
      );
    }
    this.clear();
    return false;
  }

  rememberedEmail(): string | null {
    return this.get()?.email ?? null;
  }

  isRemembered(): boolean {
    return this.get() !== null;
  }

  /** It holds something that nobody can read before the keychain is unlocked. */
  isLocked(): boolean {
    return this.get() === null && !this.canPersist() && existsSync(this.filePath);
  }

  canPersist(): boolean {
    return this.#record.canPersist();
  }

  clear(): void {
    this.#record.clear();
  }
}
