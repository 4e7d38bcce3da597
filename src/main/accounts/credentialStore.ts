/** Keeps every mailbox with a password, encrypted, so that a new engine can be told of it again. */
import type { AccountConfig, AccountId, AccountSummary } from '../../engine/accounts.ts';
import { trustSummary } from '../../shared/accountTrust.ts';
import {
  EncryptedRecordVault,
  type EnvelopeCipher,
  type Unreadable,
  type VaultWriteOutcome,
} from '../secrets/recordVault.ts';
import { parseAccountConfig, rejectReason } from './accountConfig.ts';

export type AccountCipher = EnvelopeCipher;

export type ParsedAccount = { ok: true; config: AccountConfig } | { ok: false; error: string };

const NO_ENCRYPTION = "your system's keychain is unavailable, so passwords cannot be encrypted";

export class AccountCredentialStore {
  readonly #vault: EncryptedRecordVault<AccountConfig>;
  readonly #cipher: AccountCipher;

  constructor(dir: string, cipher: AccountCipher) {
    this.#cipher = cipher;
    this.#vault = new EncryptedRecordVault({
      dir,
      fileName: 'tavren-mail-accounts.enc',
      cipher,
      bodyKey: 'accounts',
      nouns: {
        envelope: 'credential',
        bodyPhrase: 'an account',
        records: 'accounts',
        advice:
          'Your saved accounts have NOT been changed — writing now would replace them. Move that file aside to start fresh, or restore it on the machine whose keychain wrote it.',
      },
      parseRecord(key, raw) {
        const config = parseAccountConfig(raw);
        return config?.account_id === key ? config : null;
      },
    });
  }

  get filePath(): string {
    return this.#vault.filePath;
  }

  /** Judges a configuration beside the stored one, whose proxy password it keeps where it leaves that blank. */
  parseForProbe(value: unknown): ParsedAccount {
    const { account_id: accountId } = (value ?? {}) as { account_id?: unknown };
    const stored = typeof accountId === 'string' ? this.get(accountId)?.trust : undefined;
    const config = parseAccountConfig(value, stored);
    return config ? { ok: true, config } : { ok: false, error: rejectReason(value, stored) };
  }

  /** Adds an account or replaces the one of the same id. Throws, with nothing changed, when disk or keychain fail. */
  add(value: unknown): VaultWriteOutcome {
    const parsed = this.parseForProbe(value);
    if (!parsed.ok) return parsed;
    const refusal = this.writeRefusal();
    if (refusal !== null) return { ok: false, error: refusal };
    return this.#vault.upsert(parsed.config.account_id, parsed.config);
  }

  /** Why no account can be kept now; null when one can. */
  writeRefusal(): string | null {
    if (!this.#cipher.isEncryptionAvailable()) return `Nothing was stored: ${NO_ENCRYPTION}.`;
    return this.#vault.writeRefusal(this.#vault.readState());
  }

  /** With its passwords: for the engine alone. */
  get(accountId: AccountId): AccountConfig | null {
    return this.#vault.entries().get(accountId) ?? null;
  }

  has(accountId: AccountId): boolean {
    return this.get(accountId) !== null;
  }

  /** Without any secret, in the order in which they were added. */
  list(): AccountSummary[] {
    return Array.from(this.#vault.entries().values(), summaryOf);
  }

  /** Why nothing can be read of the file; null when there is none, or some of it can. */
  unreadableReason(): string | null {
    const read = this.#vault.readState();
    return read.status === 'unreadable' ? read.reason : null;
  }

  /** True when a record has gone. Whether one stayed says `retentionOf`. */
  remove(accountId: AccountId): boolean {
    return this.#vault.removeEntry(accountId);
  }

  /** Why the file may still hold the account; null when it surely holds none. */
  retentionOf(accountId: AccountId): string | null {
    const read = this.#vault.readState();
    return this.#vault.writeRefusal(read) ?? (read.value.has(accountId) ? NO_ENCRYPTION : null);
  }

  unreadable(): Unreadable | null {
    return this.#vault.unreadable();
  }

  setAside(): void {
    this.#vault.setAside();
  }

  clear(): void {
    this.#vault.purge();
  }
}

function summaryOf({ account_id, email, display_name, trust }: AccountConfig): AccountSummary {
  return { account_id, email, display_name, ...(trust ? { trust: trustSummary(trust) } : {}) };
}
