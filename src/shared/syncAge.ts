/** When an account counts as behind. Windows and main process judge by the same rule. */

/** The engine looks at an account every few minutes, and at a slow one every twenty. */
export const STALE_AFTER_MS = 30 * 60_000;

export type SyncFreshness = 'never' | 'fresh' | 'stale';

export function classifySyncFreshness(lastSyncedAt: number | null | undefined, now: number): SyncFreshness {
  if (typeof lastSyncedAt !== 'number' || !Number.isFinite(lastSyncedAt)) return 'never';
  return now - lastSyncedAt >= STALE_AFTER_MS ? 'stale' : 'fresh';
}
