/**
 * The one file that holds the sign-in to the cloud: the token of a password sign-in, or what the approval on a phone gave.
 * There is one sign-in at a time, and both ways of signing in see the same.
 */
import { existsSync } from 'node:fs';
import * as z from 'zod';
import { createEncryptedRecord, type EncryptedRecord } from '../secrets/encryptedRecord.ts';
import type { SessionCipher } from '../secrets/sessionStore.ts';

const token = z.string().min(1);
const deviceIdHash = z.string().regex(/^[\da-f]{64}$/);

const DEVICE_GRANT = z.object({ accessToken: token, refreshToken: token, deviceIdHash, deviceSeed: token });
/** Half a grant is none. */
const PASSWORD_SESSION = z
  .object({
    accessToken: token,
    refreshToken: z.undefined().optional(),
    deviceIdHash: z.undefined().optional(),
    deviceSeed: z.undefined().optional(),
  })
  .transform(({ accessToken }) => ({ accessToken }));
const TOKEN_SESSION = z.union([DEVICE_GRANT, PASSWORD_SESSION]);

export type DeviceGrant = z.output<typeof DEVICE_GRANT>;
export type TavrenTokenSession = z.output<typeof TOKEN_SESSION>;

export const isDeviceIdHash = (value: unknown): value is string => deviceIdHash.safeParse(value).success;

export const parseTokenSession = (value: unknown): TavrenTokenSession | null =>
  TOKEN_SESSION.safeParse(value).data ?? null;

export class TavrenSessionStore {
  readonly filePath: string;
  readonly #record: EncryptedRecord<TavrenTokenSession>;
  /** Renewed, but not on the disk yet. */
  #unsaved: TavrenTokenSession | null = null;

  constructor(dir: string, cipher: SessionCipher) {
    const fileName = 'tavren-mail-auth-session.enc';
    this.#record = createEncryptedRecord({ dir, fileName, cipher, parse: parseTokenSession });
    this.filePath = this.#record.filePath;
  }

  get(): TavrenTokenSession | null {
    return this.#unsaved ?? this.#record.read();
  }

  deviceGrant(): DeviceGrant | null {
    const session = this.get();
    return session && 'refreshToken' in session ? session : null;
  }

  accessToken(): string | null {
    return this.get()?.accessToken ?? null;
  }

  /** It holds something that nobody can read before the keychain is unlocked. */
  isLocked(): boolean {
    return this.get() === null && !this.canPersist() && existsSync(this.filePath);
  }

  canPersist(): boolean {
    return this.#record.canPersist();
  }

  /** False when it was not stored; what was there before then stays. */
  set(session: unknown): boolean {
    try {
      if (!this.#record.write(session)) return false;
    } catch (error) {
      console.warn(
        `[tavren-mail][sign-in] the session can't be saved (${(error as NodeJS.ErrnoException).code ?? 'keychain'})`,
      );
      return false;
    }
    this.#unsaved = null;
    return true;
  }

  setAccessToken(jwt: string): boolean {
    return this.set({ accessToken: jwt });
  }

  /**
   * For a grant that has just taken the place of the stored one, which the cloud will never accept again. False when it is
   * only in memory so far: then no start may find the used-up one, since presenting it ends the whole sign-in.
   */
  replaceGrant(grant: DeviceGrant): boolean {
    if (this.set(grant)) return true;
    this.#unsaved = grant;
    try {
      this.#record.clear();
    } catch {
      // A disk that takes no change at all: while this process runs, memory comes first.
    }
    return false;
  }

  /** True when nothing waits any more. */
  saveUnsaved(): boolean {
    return this.#unsaved === null || this.set(this.#unsaved);
  }

  clear(): void {
    this.#unsaved = null;
    this.#record.clear();
  }
}

/** The same file as a password sign-in may use it: it never sees or removes what a phone approved. */
export const passwordSessionIn = (store: TavrenSessionStore) => ({
  get: (): string | null => (store.deviceGrant() ? null : store.accessToken()),
  set(jwt: string | null): boolean {
    if (jwt !== null) return store.setAccessToken(jwt);
    if (!store.deviceGrant()) store.clear();
    return true;
  },
});
