/** How old an account's mail is, in the few words that fit beside its name. */
import { localTimeFormat } from '../../shared/localTime.ts';
import { classifySyncFreshness, type SyncFreshness } from '../../shared/syncAge.ts';
import { isBrokenHealth, type AccountHealth, type AccountHealthKind } from './accountHealth.ts';

const SECOND = 1000;
const MINUTE = 60 * SECOND;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

export const FIRST_SYNC_IN_PROGRESS_LABEL = 'First sync in progress…';

/**
 * The Record type makes a new kind of health fail to compile until it has a label. freshnessLabel
 * reads it only for broken kinds and words the others itself.
 */
export const ACCOUNT_HEALTH_KIND_LABEL: Record<AccountHealthKind, string> = {
  connected: 'Connected',
  syncing: 'Syncing…',
  stalled: 'Sync stalled',
  unconfirmed: 'Not connected yet',
  auth_expired: 'Session expired',
  tls_error: 'Connection not secure',
  offline: 'Offline',
  throttled: 'Limited',
  config_error: 'Needs attention',
  folders_degraded: 'Some folders skipped',
};

export interface ShellFreshness {
  /**
   * 'unknown' means that there is no health to judge, unlike an account that is known but has no
   * time yet.
   */
  freshness: SyncFreshness | 'unknown';
  label: string;
  healthKind: AccountHealthKind | null;
}

/**
 * Keeps out NaN and infinities as well as null, since either would end up as text in a label. Zero
 * is a valid time.
 */
const isTime = (time: number | null | undefined): time is number => typeof time === 'number' && Number.isFinite(time);

export function formatCompactAge(at: number, now: number): string {
  // A clock that was set back gives no negative age.
  const age = Math.max(0, now - at);
  // Each step rounds down to whole units: 90 seconds give 1m, and 23 hours 59 minutes give 23h.
  // Days are the largest unit, so the number before d can grow without limit.
  if (age < MINUTE) return `${Math.floor(age / SECOND)}s`;
  if (age < HOUR) return `${Math.floor(age / MINUTE)}m`;
  return age < DAY ? `${Math.floor(age / HOUR)}h` : `${Math.floor(age / DAY)}d`;
}

export function formatLastSynced(lastSyncedAt: number | null | undefined, now: number): string | null {
  // Null leaves the wording to the caller, who knows whether a first synchronisation is running.
  if (!isTime(lastSyncedAt)) return null;
  const age = Math.max(0, now - lastSyncedAt);
  if (age < MINUTE) return 'Just now';
  if (age < HOUR) return `${Math.floor(age / MINUTE)} min ago`;
  // 25 hours round down to one day and read "1 day ago"; 49 hours read "2 days ago".
  const [count, unit] = age < DAY ? [Math.floor(age / HOUR), 'hour'] : [Math.floor(age / DAY), 'day'];
  return `${count} ${unit}${count === 1 ? '' : 's'} ago`;
}

const CLOCK = { hour: '2-digit', minute: '2-digit' } as const;
const clockTime = localTimeFormat(CLOCK);
const dayAndTime = localTimeFormat({ day: 'numeric', month: 'short', ...CLOCK });

export interface SyncLineInput {
  /** From the list of accounts, as it was when that was read. */
  lastSyncedAtMs?: number | null;
  health?: Pick<AccountHealth, 'kind' | 'lastSyncedAt'>;
  now: number;
  device: string;
}

/** When mail last arrived, by whoever knows it best. */
export function formatSyncLine({ lastSyncedAtMs, health, now, device }: SyncLineInput): string {
  // The list may have been read before the latest report came in, or hold a time that health
  // lacks, so both are gathered and the later one wins.
  const known = [lastSyncedAtMs, health?.lastSyncedAt].filter(isTime);
  // Math.max of nothing is -Infinity, hence the check of the length first.
  const label = known.length > 0 ? formatLastSynced(Math.max(...known), now) : null;
  if (label !== null) return label === 'Just now' ? 'Synced just now' : `Synced ${label}`;
  return health?.kind === 'syncing' ? FIRST_SYNC_IN_PROGRESS_LABEL : `Never synced on ${device}`;
}

function formatSince(at: number, now: number): string {
  const time = new Date(at);
  // Compares calendar days in local time, not a span of 24 hours: ten to midnight, seen at ten
  // past, is twenty minutes old and still gets its date.
  const isToday = time.toDateString() === new Date(now).toDateString();
  return (isToday ? clockTime : dayAndTime).format(time);
}

export function classifyShellFreshness(health: AccountHealth | null | undefined, now: number): ShellFreshness {
  if (!health) return { freshness: 'unknown', label: 'Sync unknown', healthKind: null };
  const freshness = classifySyncFreshness(health.lastSyncedAt, now);
  return { freshness, label: freshnessLabel(health, freshness, now), healthKind: health.kind };
}

function freshnessLabel(health: AccountHealth, freshness: SyncFreshness, now: number): string {
  const { kind, lastSyncedAt } = health;
  // Even an age of zero gives the text 0s, so testing age for truth below asks only whether a time
  // is known.
  const age = isTime(lastSyncedAt) ? formatCompactAge(lastSyncedAt, now) : null;
  // Broken kinds come first, so a fault is named even when the mail is fresh or has never arrived.
  if (isBrokenHealth(health)) {
    const label = ACCOUNT_HEALTH_KIND_LABEL[kind];
    return age ? `${label} · ${age}` : label;
  }
  // Has to precede the check for a missing time, or a first synchronisation would read "Not synced
  // yet" while it runs.
  if (kind === 'syncing') return age ? 'Syncing…' : FIRST_SYNC_IN_PROGRESS_LABEL;
  // From here on lastSyncedAt is a number and age is set, which the labels below rely on.
  if (!isTime(lastSyncedAt)) return 'Not synced yet';
  // This and the stalled case stand before the check for staleness, because each has its own
  // wording whatever the age.
  if (kind === 'unconfirmed') return `Last synced ${age} ago`;
  if (kind === 'stalled') return `Sync stalled since ${formatSince(lastSyncedAt, now)}`;
  if (freshness === 'stale') return `Not synced for ${age}`;
  // Uses the plain difference, so a time that lies ahead of now is negative and also reads "Synced
  // just now".
  return now - lastSyncedAt < MINUTE ? 'Synced just now' : `Synced ${age} ago`;
}
