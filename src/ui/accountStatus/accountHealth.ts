/**
 * Turns what the engine says of an account's synchronisation into what its user should know. The engine names the
 * reason of a failure once and then only says that it tries again, so a fault that needs the user is held until a
 * synchronisation has ended well.
 */
import type { AccountId } from '../../engine/accounts.ts';
import type { SyncState } from '../../engine/events.ts';
import { failureKind, plainWords, pushObstacle } from '../../engine/failures.ts';
import { classifySyncFreshness } from '../../shared/syncAge.ts';
import { classifyErrorMessage, tlsHeadline } from './errorClasses.ts';

export type AccountHealthKind =
  | 'connected'
  | 'syncing'
  /** It says that it synchronises, but nothing has arrived for long. */
  | 'stalled'
  /** The time of the last synchronisation is known from an earlier run; this run has not heard of the account yet. */
  | 'unconfirmed'
  | 'auth_expired'
  | 'tls_error'
  | 'offline'
  | 'throttled'
  | 'config_error'
  /** Mail arrives, but some folders were left out. */
  | 'folders_degraded';

export interface AccountPushHealth {
  state: 'active' | 'renewing' | 'unavailable';
  message: string;
}

export interface AccountHealth {
  accountId: AccountId;
  kind: AccountHealthKind;
  message: string;
  /** The engine's own words, where an error is the cause. */
  rawReason: string | null;
  lastSyncedAt: number | null;
  updatedAt: number;
  retryHint: string | null;
  /** From 0 to 1, while a synchronisation tells how far it is. */
  progress?: number;
  push?: AccountPushHealth;
  /** Since the account was added, no synchronisation has come to its end: some folders may not have been read. */
  isFirstSync?: true;
}

/** Carried from one report of an account to the next. At most one of the reasons is held. */
export interface AccountHealthSticky {
  stickyAuthReason: string | null;
  stickyTlsReason: string | null;
  lastSyncedAt: number | null;
}

export interface ClassifyResult {
  health: Omit<AccountHealth, 'accountId' | 'updatedAt'>;
  sticky: AccountHealthSticky;
}

export const EMPTY_STICKY: AccountHealthSticky = { stickyAuthReason: null, stickyTlsReason: null, lastSyncedAt: null };

const MESSAGES = {
  auth_expired: 'The session expired. Sign in again to get new mail.',
  throttled: 'The provider is limiting sync. It continues by itself.',
  offline: 'Offline — mail may be stale',
  stalled: 'Nothing has arrived for a while.',
  config_error: 'This mailbox can’t be synchronised right now.',
};

const BROKEN_KINDS: ReadonlySet<AccountHealthKind> = new Set([
  'auth_expired',
  'tls_error',
  'offline',
  'throttled',
  'config_error',
  'folders_degraded',
]);

function sentenceOf(reason: string): string {
  const words = plainWords(reason);
  return `${words.charAt(0).toUpperCase()}${words.slice(1)}`.replace(/\.?$/, '.');
}

export const isBrokenHealth = ({ kind }: Pick<AccountHealth, 'kind'>): boolean => BROKEN_KINDS.has(kind);

export function classifySyncState(state: SyncState, prior: AccountHealthSticky, now: number): ClassifyResult {
  const report = (
    kind: AccountHealthKind,
    message: string,
    { sticky = prior, ...rest }: Partial<ClassifyResult['health']> & { sticky?: AccountHealthSticky } = {},
  ): ClassifyResult => ({
    health: { kind, message, rawReason: null, lastSyncedAt: sticky.lastSyncedAt, retryHint: null, ...rest },
    sticky,
  });

  switch (state.state) {
    case 'idle': {
      const sticky = { ...EMPTY_STICKY, lastSyncedAt: now };
      if (!state.message) return report('connected', 'Connected', { sticky });
      return report('folders_degraded', 'New mail arrives, but some folders could not be read.', {
        sticky,
        rawReason: state.message,
      });
    }
    case 'error': {
      const rawReason = state.message ?? '';
      const kind = classifyErrorMessage(rawReason);
      if (kind === 'tls_error') {
        const sticky = { ...prior, stickyTlsReason: rawReason, stickyAuthReason: null };
        return report(kind, tlsHeadline(rawReason), { sticky, rawReason });
      }
      if (kind === 'auth_expired') {
        const sticky = { ...prior, stickyAuthReason: rawReason, stickyTlsReason: null };
        return report(kind, MESSAGES[kind], { sticky, rawReason });
      }
      // Nobody limits anything there: a server is busy, or what signs in can't be read.
      const message = failureKind(rawReason) === 'busy' ? sentenceOf(rawReason) : MESSAGES[kind];
      return report(kind, message, { rawReason });
    }
  }

  const { stickyTlsReason, stickyAuthReason } = prior;
  if (stickyTlsReason !== null) {
    return report('tls_error', tlsHeadline(stickyTlsReason), { rawReason: stickyTlsReason });
  }
  if (stickyAuthReason !== null) {
    return report('auth_expired', MESSAGES.auth_expired, { rawReason: stickyAuthReason });
  }
  if (state.state === 'offline') return report('offline', MESSAGES.offline);
  if (state.state === 'connecting') return report('syncing', 'Connecting…');

  const progress = typeof state.progress === 'number' ? { progress: state.progress } : {};
  const hasStored = (state.progress ?? 0) > 0;
  const sticky = hasStored ? { ...prior, lastSyncedAt: now } : prior;
  const isStalled = classifySyncFreshness(sticky.lastSyncedAt, now) === 'stale';
  return isStalled
    ? report('stalled', MESSAGES.stalled, { sticky, ...progress })
    : report('syncing', 'Syncing…', { sticky, ...progress });
}

export const toAccountHealth = (
  accountId: AccountId,
  { health }: Pick<ClassifyResult, 'health'>,
  now: number,
): AccountHealth => ({ ...health, accountId, updatedAt: now });

/** What can be said of an account before this run has heard of it. Without a stored time that is nothing. */
export function healthSeededFromStore(
  accountId: AccountId,
  lastSyncedAtMs: number | null | undefined,
  now: number,
): { health: AccountHealth; sticky: AccountHealthSticky } | null {
  if (typeof lastSyncedAtMs !== 'number' || !Number.isFinite(lastSyncedAtMs) || lastSyncedAtMs < 0) return null;
  const isStale = classifySyncFreshness(lastSyncedAtMs, now) === 'stale';
  const sticky = { ...EMPTY_STICKY, lastSyncedAt: lastSyncedAtMs };
  const health = {
    accountId,
    kind: isStale ? ('stalled' as const) : ('unconfirmed' as const),
    message: isStale ? MESSAGES.stalled : 'Not connected yet',
    rawReason: null,
    lastSyncedAt: lastSyncedAtMs,
    updatedAt: now,
    retryHint: null,
  };
  return { health, sticky };
}

export function pushStateLabel({ state, message }: AccountPushHealth): string {
  if (state === 'active') return 'Push active';
  if (state === 'renewing') return 'Push renewing';
  const reason = pushObstacle(message);
  return reason ? `Push off: ${reason}` : 'Push off';
}

export interface LabelledAccount {
  accountId: AccountId;
  email?: string;
  displayName?: string;
}

export const accountLabel = ({ email, displayName, accountId }: LabelledAccount): string =>
  email || displayName || accountId;
