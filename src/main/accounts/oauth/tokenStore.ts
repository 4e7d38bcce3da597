/** Keeps what each sign-in with a provider gave, encrypted. It goes to the engine alone. */
import * as z from 'zod';
import { isFilledText } from '../../../../bridge/values.ts';
import type { AccountId } from '../../../engine/accounts.ts';
import type { OAuthTokensWire } from '../../../engine/commands.ts';
import { filledText, listOf, perhaps, present } from '../../schemas.ts';
import { writeFailure } from '../../secrets/writeFailure.ts';
import { EncryptedRecordVault, type EnvelopeCipher, type VaultWriteOutcome } from '../../secrets/recordVault.ts';

const TOKENS = z
  .object({
    access_token: filledText,
    expires_at: filledText,
    refresh_token: perhaps(filledText),
    scopes: listOf(z.string().min(1)).transform((scopes) => (scopes.length > 0 ? scopes : undefined)),
    // Both or neither: half an identity at Microsoft names nobody.
    subject_tenant_id: filledText.optional(),
    subject_object_id: filledText.optional(),
  })
  .refine((tokens) => (tokens.subject_tenant_id === undefined) === (tokens.subject_object_id === undefined))
  .transform(present);

export const parseTokensWire = (raw: unknown): OAuthTokensWire | null =>
  (TOKENS.safeParse(raw).data as OAuthTokensWire | undefined) ?? null;

export type PutOutcome = VaultWriteOutcome;

const refuse = (error: string) => ({ ok: false as const, error });
const NO_ENCRYPTION = 'OS encryption is unavailable — refusing to store tokens in plaintext';

export class StandaloneTokenStore {
  readonly #vault: EncryptedRecordVault<OAuthTokensWire>;
  readonly #cipher: EnvelopeCipher;

  constructor(dir: string, cipher: EnvelopeCipher) {
    this.#cipher = cipher;
    this.#vault = new EncryptedRecordVault({
      dir,
      fileName: 'tavren-mail-standalone-tokens.enc',
      cipher,
      bodyKey: 'accounts',
      nouns: {
        envelope: 'token',
        bodyPhrase: 'a token',
        records: 'token bundles',
        advice: 'Stored sign-ins have NOT been changed — writing now would replace them.',
      },
      parseRecord: (_accountId, raw) => parseTokensWire(raw),
    });
  }

  get filePath(): string {
    return this.#vault.filePath;
  }

  /** No refusal holds a token. */
  put(accountId: AccountId, tokens: unknown): PutOutcome {
    if (!isFilledText(accountId)) return refuse('account_id is required');
    const bundle = parseTokensWire(tokens);
    if (!bundle) return refuse('invalid token bundle');
    if (!this.#cipher.isEncryptionAvailable()) return refuse(NO_ENCRYPTION);
    try {
      return this.#vault.upsert(accountId, bundle);
    } catch (error) {
      return refuse(writeFailure(error));
    }
  }

  /** Why nothing can be kept now; null when something can. */
  writeRefusal(): string | null {
    if (!this.#cipher.isEncryptionAvailable()) return NO_ENCRYPTION;
    return this.#vault.writeRefusal(this.#vault.readState());
  }

  /** Also where the file cannot be read: then there is none. */
  get(accountId: AccountId): OAuthTokensWire | null {
    return this.#vault.entries().get(accountId) ?? null;
  }

  /** Throws unless all of the file could be read: null then means that the account surely has none. */
  getVerified(accountId: AccountId): OAuthTokensWire | null {
    return this.#vault.verifiedEntries().get(accountId) ?? null;
  }

  has(accountId: AccountId): boolean {
    return this.get(accountId) !== null;
  }

  remove(accountId: AccountId): boolean {
    return this.#vault.removeEntry(accountId);
  }

  clear(): void {
    this.#vault.purge();
  }

  read(): { accounts: ReadonlyMap<AccountId, OAuthTokensWire> } {
    return { accounts: this.#vault.entries() };
  }
}
