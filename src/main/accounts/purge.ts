/**
 * Destroys what this device keeps of a sign-in with a provider, then asks the provider to forget it too. The local
 * copies go first, so that no network can keep them alive.
 */
import { isFilledText } from '../../../bridge/values.ts';
import type { AccountId, OAuthProvider } from '../../engine/accounts.ts';
import { failureText } from '../../shared/failureText.ts';

const GOOGLE_REVOCATION_URL = 'https://oauth2.googleapis.com/revoke';

export type RevokeOutcome =
  | {
      attempted: false;
      reason: 'not_standalone' | 'no_refresh_token' | 'store_unreadable' | 'unsupported_provider';
    }
  | { attempted: true; ok: true }
  | { attempted: true; ok: false; error: string };

export interface PurgeResult {
  vaultRemoved: boolean;
  identityRemoved: boolean;
  revoke: RevokeOutcome;
  /** Every local step that failed. */
  localErrors: string[];
}

export type RevokeRequest = (
  url: string,
  request: { method: 'POST'; headers: Record<string, string>; body: string },
) => Promise<{ status: number }>;

export interface PurgePorts {
  tokens?: {
    /** Throws when the store cannot be read: nobody knows then whether a token is left. */
    get(accountId: AccountId): { refresh_token?: unknown } | null;
    remove(accountId: AccountId): boolean;
  };
  identities?: {
    get(accountId: AccountId): { provider: OAuthProvider } | null;
    remove(accountId: AccountId): boolean;
  };
  request?: RevokeRequest;
  log?: (line: string) => void;
}

export interface AccountArtifactPurger {
  purge(accountId: AccountId): Promise<PurgeResult>;
}

/** Then a caller must not report a clean removal. A grant that was not revoked is the provider's to hold. */
export const purgeLeftArtifactsBehind = ({ localErrors }: PurgeResult) => localErrors.length > 0;

export async function purgeAccountArtifacts(
  accountId: unknown,
  { tokens, identities, request, log }: PurgePorts,
): Promise<PurgeResult> {
  const localErrors: string[] = [];
  if (!isFilledText(accountId)) {
    const revoke = { attempted: false, reason: 'not_standalone' } as const;
    return { vaultRemoved: false, identityRemoved: false, revoke, localErrors: ['accountId is required'] };
  }
  /** Undefined when the step failed. */
  const attempt = <Value>(step: string, work: () => Value): Value | undefined => {
    try {
      return work();
    } catch (error) {
      localErrors.push(`${step} failed: ${failureText(error, 'unknown error')}`);
      return undefined;
    }
  };

  const identity = attempt('identity read', () => identities?.get(accountId) ?? null);
  const bundle = attempt('token read', () => tokens?.get(accountId) ?? null);
  const vaultRemoved = attempt('token purge', () => tokens?.remove(accountId)) === true;
  const identityRemoved = attempt('identity purge', () => identities?.remove(accountId)) === true;

  const revoke = await revokeWhatWasThere(identity, bundle, request);
  log?.(logLine(accountId, { vaultRemoved, identityRemoved, revoke, localErrors }));
  return { vaultRemoved, identityRemoved, revoke, localErrors };
}

async function revokeWhatWasThere(
  identity: { provider: OAuthProvider } | null | undefined,
  bundle: { refresh_token?: unknown } | null | undefined,
  request: RevokeRequest | undefined,
): Promise<RevokeOutcome> {
  if (identity === undefined || (identity && bundle === undefined)) {
    return { attempted: false, reason: 'store_unreadable' };
  }
  if (!identity) return { attempted: false, reason: 'not_standalone' };
  const token = bundle?.refresh_token;
  if (!isFilledText(token)) return { attempted: false, reason: 'no_refresh_token' };
  return revokeProviderGrant(identity.provider, token, request);
}

export async function revokeProviderGrant(
  provider: OAuthProvider,
  refreshToken: string,
  request: RevokeRequest | undefined,
): Promise<RevokeOutcome> {
  // Microsoft can only end every session of the user in every application.
  if (provider !== 'google') return { attempted: false, reason: 'unsupported_provider' };
  if (!request) return { attempted: true, ok: false, error: 'no transport wired for revoke' };
  try {
    // In the body: addresses end up in logs.
    const { status } = await request(GOOGLE_REVOCATION_URL, {
      method: 'POST',
      headers: { 'content-type': 'application/x-www-form-urlencoded' },
      body: `token=${encodeURIComponent(refreshToken)}`,
    });
    const isRevoked = status >= 200 && status <= 299;
    return isRevoked
      ? { attempted: true, ok: true }
      : { attempted: true, ok: false, error: `revoke responded ${status}` };
  } catch (error) {
    return { attempted: true, ok: false, error: failureText(error, 'revoke request failed') };
  }
}

function logLine(accountId: AccountId, { vaultRemoved, identityRemoved, revoke, localErrors }: PurgeResult): string {
  const errors = localErrors.length > 0 ? ` LOCAL PURGE ERRORS: ${localErrors.join('; ')}` : '';
  return `[tavren-mail][accounts-purge] ${accountId}: vault=${vaultRemoved} identity=${identityRemoved} ${noteOf(revoke)}${errors}`;
}

function noteOf(revoke: RevokeOutcome): string {
  if (!revoke.attempted) return `revoke skipped (${revoke.reason})`;
  if (revoke.ok) return 'grant revoked';
  return `REVOKE FAILED (${revoke.error}) — the provider grant may still be live`;
}
