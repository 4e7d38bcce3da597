/** The token by which the push relay sees once that a mailbox is the user's own. */
import type { AccountConfig, AccountId } from '../../engine/accounts.ts';
import type { OAuthTokensWire } from '../../engine/commands.ts';

export type ProviderTokenResult = { ok: true; token: string } | { ok: false; reason: string };

export interface ProviderTokenPorts {
  /** For a mailbox that is linked in the cloud. */
  brokered(accountId: AccountId): Promise<ProviderTokenResult>;
  /** Of a mailbox that signs in on this computer. */
  storedStandalone(accountId: AccountId): Pick<OAuthTokensWire, 'access_token' | 'expires_at'> | null;
  now(): number;
}

/** The relay may need a while until it asks the provider. */
const PROVIDER_TOKEN_MIN_REMAINING_MS = 5 * 60_000;

export async function providerAccessTokenFor(
  { account_id: accountId, oauth }: AccountConfig,
  { brokered, storedStandalone, now }: ProviderTokenPorts,
): Promise<ProviderTokenResult> {
  if (!oauth) return { ok: false, reason: 'not an OAuth account' };
  if (oauth.mode === 'platform_brokered') return brokered(accountId);
  const stored = storedStandalone(accountId);
  if (!stored?.access_token.trim()) return { ok: false, reason: 'no stored sign-in' };
  // The engine renews it when it needs it, and a later look finds the new one.
  const isFresh = Date.parse(stored.expires_at) - now() >= PROVIDER_TOKEN_MIN_REMAINING_MS;
  return isFresh ? { ok: true, token: stored.access_token } : { ok: false, reason: 'mail sign-in token is refreshing' };
}
