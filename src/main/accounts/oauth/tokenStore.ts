/** Keeps what each sign-in with a provider gave, encrypted. It goes to the engine alone. */
import * as z from 'zod';
import { isFilledText } from '../../../../bridge/values.ts';
import type { AccountId } from '../../../engine/accounts.ts';
import type { OAuthTokensWire } from '../../../engine/commands.ts';
import { filledText, listOf, perhaps, present } from '../../channels/schemas.ts';
import type { EnvelopeCipher, VaultWriteOutcome } from '../../secrets/recordVault.ts';
import { refuseSecret, SecretRecords } from '../../secrets/secretRecords.ts';

/**
 * Checks token bundles against a schema and keeps the valid ones by account id in an encrypted
 * file, through the vault of the base class. The same parser judges what put is given and is
 * handed to the base class as its parseRecord. An invalid bundle never reaches keep.
 */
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

/**
 * A failed parse does not throw: its data is undefined, which becomes null. Fields that the schema
 * does not name are dropped, an unusable refresh token is left out, and an empty scope list counts
 * as no scopes, but a missing access token or expiry makes the whole bundle null.
 */
export const parseTokensWire = (raw: unknown): OAuthTokensWire | null =>
  (TOKENS.safeParse(raw).data as OAuthTokensWire | undefined) ?? null;

export type PutOutcome = VaultWriteOutcome;

export class StandaloneTokenStore extends SecretRecords<OAuthTokensWire> {
  constructor(dir: string, cipher: EnvelopeCipher) {
    const options = {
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
      parseRecord: (_accountId: AccountId, raw: unknown) => parseTokensWire(raw),
    };
    super(options, 'OS encryption is unavailable — refusing to store tokens in plaintext');
  }

  put(accountId: AccountId, tokens: unknown): PutOutcome {
    if (!isFilledText(accountId)) return refuseSecret('account_id is required');
    const bundle = parseTokensWire(tokens);
    // The bundle is refused before anything is written, so a malformed renewal leaves the tokens
    // stored earlier in place. What is kept is the parsed copy, not the object that came in.
    return bundle ? this.keep(accountId, bundle) : refuseSecret('invalid token bundle');
  }

  /** Throws unless all of the file could be read: null then means that the account surely has none. */
  getVerified(accountId: AccountId): OAuthTokensWire | null {
    return this.vault.verifiedEntries().get(accountId) ?? null;
  }

  /**
   * Goes through entries() rather than verifiedEntries(), so an account missing here is no proof
   * that it has no tokens; for that use getVerified.
   */
  read(): { accounts: ReadonlyMap<AccountId, OAuthTokensWire> } {
    return { accounts: this.vault.entries() };
  }
}
