/**
 * Reads what the cloud's token says of itself, for display and timers. Nothing is verified here: whether the token is good,
 * the cloud decides at every call.
 */
import { fieldsOf } from '../../../bridge/values.ts';
import { type ConnectorSession, type Entitlement, parseSession } from '../../connector/session.ts';

const DEFAULT_ENTITLEMENTS: readonly Entitlement[] = ['tavren'];
/** The cloud's own, for a token that does not tell. */
export const DEFAULT_ACCESS_TOKEN_TTL_SECONDS = 900;

function claimsOf(jwt: unknown): Record<string, unknown> {
  const segments = typeof jwt === 'string' ? jwt.split('.') : [];
  if (segments.length !== 3) return {};
  try {
    return fieldsOf(JSON.parse(Buffer.from(segments[1] ?? '', 'base64url').toString()));
  } catch {
    return {};
  }
}

/** In milliseconds since 1970; null when the token does not tell. */
export function expiryOf(jwt: string): number | null {
  const { exp } = claimsOf(jwt);
  const expiry = typeof exp === 'number' ? new Date(exp * 1000).getTime() : Number.NaN;
  return Number.isNaN(expiry) ? null : expiry;
}

export const isOver = (jwt: string, now = Date.now()): boolean => (expiryOf(jwt) ?? Infinity) <= now;

/** Whose it is; null when the token does not tell. */
export function subjectOf(jwt: string): string | null {
  const { sub } = claimsOf(jwt);
  return typeof sub === 'string' && sub ? sub : null;
}

/** Null for what is no token, or one that has expired. */
export function sessionFromJwt(jwt: string, now: () => number = Date.now): ConnectorSession | null {
  const expiry = expiryOf(jwt);
  if (expiry === null || expiry <= now()) return null;
  const { entitlements } = claimsOf(jwt);
  const session = parseSession({
    token: jwt,
    entitlements: Array.isArray(entitlements) ? entitlements : [],
    expiresAt: new Date(expiry).toISOString(),
  });
  return session && session.entitlements.length === 0
    ? { ...session, entitlements: [...DEFAULT_ENTITLEMENTS] }
    : session;
}

export function ttlSecondsFromJwt(jwt: string, now: () => number): number {
  const expiry = expiryOf(jwt) ?? 0;
  const leftMs = expiry - now();
  if (leftMs <= 0) return DEFAULT_ACCESS_TOKEN_TTL_SECONDS;
  const { iat } = claimsOf(jwt);
  const wholeLifeMs = typeof iat === 'number' ? expiry - iat * 1000 : 0;
  // By a clock that is behind, it would seem to last longer than it ever does.
  return Math.floor((wholeLifeMs > 0 ? Math.min(leftMs, wholeLifeMs) : leftMs) / 1000);
}
