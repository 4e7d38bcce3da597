/**
 * Remembers the mailboxes that the user connected by signing in with their provider: who they are, never a token. It is
 * kept in the plain settings, so that they are listed also where no keychain is available.
 */
import * as z from 'zod';
import type { AccountRow } from '../../../bridge/accounts.ts';
import type { AccountId, OAuthProvider } from '../../engine/accounts.ts';
import { perhaps, present, table } from '../channels/schemas.ts';
import type { PersistentStore } from '../settings/persistentStore.ts';
import { isMailboxAddress } from '../../shared/mailboxAddress.ts';

const SETTINGS_KEY = 'accounts.standalone';
export const MAX_FIELD_LEN = 320;

export interface StandaloneAccountRecord {
  accountId: AccountId;
  /** The address that signs in. */
  email: string;
  displayName: string | null;
  provider: OAuthProvider;
  /** A shared or delegated mailbox, opened with that sign-in. */
  mailboxAddress?: string;
}

type Identity = Omit<StandaloneAccountRecord, 'accountId'>;

export class StandaloneAccountStore {
  readonly #settings: PersistentStore;

  constructor(settings: PersistentStore) {
    this.#settings = settings;
  }

  list(): StandaloneAccountRecord[] {
    return Object.entries(this.#stored()).flatMap(([accountId, raw]) => {
      const identity = accountId.trim() ? parseIdentity(raw) : null;
      return identity ? [{ accountId, ...identity }] : [];
    });
  }

  get(accountId: AccountId): StandaloneAccountRecord | null {
    return this.list().find((record) => record.accountId === accountId) ?? null;
  }

  /** Every id that has an entry, also one that this build cannot read. */
  ids(): AccountId[] {
    return Object.keys(this.#stored());
  }

  /** False when the record is none; then nothing was written. */
  put(record: StandaloneAccountRecord): boolean {
    const accountId = cleanText.catch('').parse(record.accountId);
    const identity = parseIdentity(record);
    if (!accountId || !identity) return false;
    this.#settings.set(SETTINGS_KEY, { ...this.#stored(), [accountId]: identity });
    return true;
  }

  remove(accountId: AccountId): boolean {
    const stored = this.#stored();
    if (!Object.hasOwn(stored, accountId)) return false;
    const { [accountId]: _, ...others } = stored;
    this.#settings.set(SETTINGS_KEY, others);
    return true;
  }

  clear(): void {
    this.#settings.set(SETTINGS_KEY, {});
  }

  /** Entries that this build cannot read are kept as they are. */
  #stored(): Record<string, unknown> {
    return table.parse(this.#settings.get(SETTINGS_KEY, {}));
  }
}

const cleanText = z.string().transform((text) => text.trim().slice(0, MAX_FIELD_LEN));

const IDENTITY = z
  .object({
    email: cleanText.refine((address) => address !== ''),
    displayName: cleanText.transform((name) => name || null).catch(null),
    provider: z.enum(['m365', 'google']),
    mailboxAddress: perhaps(cleanText.transform((address) => address.toLowerCase()).refine(isMailboxAddress)),
  })
  .transform(present);

const parseIdentity = (raw: unknown): Identity | null => IDENTITY.safeParse(raw).data ?? null;

export type StandaloneAccountWireSummary = AccountRow & {
  source: 'local';
  oauth_provider: OAuthProvider;
  /** Also for a shared mailbox, which the engine lists under the mailbox's own address. */
  oauth_login_email: string;
};

/** As the account list shows them. */
export function standaloneAccountsAsSummaries(
  records: readonly StandaloneAccountRecord[],
): StandaloneAccountWireSummary[] {
  return records.map(({ accountId, email, displayName, provider, mailboxAddress }) => ({
    account_id: accountId,
    email,
    display_name: displayName,
    source: 'local',
    oauth_provider: provider,
    oauth_login_email: email,
    ...(mailboxAddress ? { mailbox_address: mailboxAddress } : {}),
  }));
}
