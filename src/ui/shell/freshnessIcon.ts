/** The icon beside an account's freshness. Only a mailbox known to be up to date gets the tick. */
import type { AccountHealthKind } from '../accountStatus/accountHealth.ts';
import type { ShellFreshness } from '../accountStatus/freshness.ts';
import type { IconName } from '../graphics/names.ts';

const ICON_OF_KIND: Record<AccountHealthKind, IconName> = {
  connected: 'sync-unconfirmed',
  syncing: 'sync-active',
  stalled: 'sync-stalled',
  unconfirmed: 'sync-unconfirmed',
  auth_expired: 'auth-expired',
  tls_error: 'unlock',
  offline: 'offline',
  throttled: 'snooze',
  config_error: 'status-danger',
  folders_degraded: 'status-warning',
};

export function freshnessIcon({ freshness, healthKind }: Omit<ShellFreshness, 'label'>): IconName {
  if (healthKind === null) return 'sync-unknown';
  if (healthKind === 'connected' && freshness === 'fresh') return 'sync-ok';
  return healthKind === 'connected' && freshness === 'stale' ? 'sync-stalled' : ICON_OF_KIND[healthKind];
}
