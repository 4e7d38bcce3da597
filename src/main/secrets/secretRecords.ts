/** Secrets that are looked up by name. Every outcome is a value, and none holds a secret. */
import {
  EncryptedRecordVault,
  type EnvelopeCipher,
  type Unreadable,
  type VaultOptions,
  type VaultWriteOutcome,
} from './recordVault.ts';
import { writeFailure } from './writeFailure.ts';

export const refuseSecret = (error: string) => ({ ok: false as const, error });

export class SecretRecords<Value> {
  protected readonly vault: EncryptedRecordVault<Value>;
  readonly #cipher: EnvelopeCipher;
  readonly #noEncryption: string;

  /** `noEncryption` is the refusal of a system that cannot encrypt. */
  constructor(options: VaultOptions<Value>, noEncryption: string) {
    this.vault = new EncryptedRecordVault(options);
    this.#cipher = options.cipher;
    this.#noEncryption = noEncryption;
  }

  get filePath(): string {
    return this.vault.filePath;
  }

  /** Why nothing can be kept now; null when something can. */
  writeRefusal(): string | null {
    if (!this.#cipher.isEncryptionAvailable()) return this.#noEncryption;
    return this.vault.writeRefusal(this.vault.readState());
  }

  protected keep(key: string, record: Value): VaultWriteOutcome {
    if (!this.#cipher.isEncryptionAvailable()) return refuseSecret(this.#noEncryption);
    try {
      return this.vault.upsert(key, record);
    } catch (error) {
      return refuseSecret(writeFailure(error));
    }
  }

  /** Also where the file cannot be read: then there is none. */
  get(key: string): Value | null {
    return this.vault.entries().get(key) ?? null;
  }

  has(key: string): boolean {
    return this.get(key) !== null;
  }

  remove(key: string): boolean {
    return this.vault.removeEntry(key);
  }

  unreadable(): Unreadable | null {
    return this.vault.unreadable();
  }

  setAside(): void {
    this.vault.setAside();
  }

  clear(): void {
    this.vault.purge();
  }
}
