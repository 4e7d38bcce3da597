/** Merges what several sources say of the same accounts into one row an account. */
import type { AccountRow } from '../../../bridge/accounts.ts';
import { type AccountId, isPlatformShapedAccountId } from '../../engine/accounts.ts';

export type InventorySource = NonNullable<AccountRow['provenance']>[number];

export interface InventoryGroup {
  source: InventorySource;
  rows: readonly AccountRow[];
}

/** In the order in which the accounts were first seen. */
export function unionInventoryRows(groups: readonly InventoryGroup[]): AccountRow[] {
  const merged = new Map<AccountId, AccountRow>();
  for (const { source, rows } of groups) {
    for (const untagged of rows) {
      const row: AccountRow = { ...untagged, provenance: [source] };
      const held = merged.get(row.account_id);
      merged.set(row.account_id, held ? mergeUnionPair(held, row) : row);
    }
  }
  return [...merged.values()];
}

/** `held` was seen first. The row that says more wins where both speak. */
export function mergeUnionPair(held: AccountRow, newcomer: AccountRow): AccountRow {
  const [richer, poorer] = richness(newcomer) > richness(held) ? [newcomer, held] : [held, newcomer];
  const times = [held, newcomer]
    .map((row) => row.last_synced_at_ms)
    .filter((time) => Number.isFinite(time)) as number[];
  const capabilities = richer.capabilities ?? poorer.capabilities;
  const { stale: _, capabilities: __, ...fields } = { ...poorer, ...richer };
  // The engine lists a mailbox of the cloud without saying so. No other id becomes one because the cloud claims it.
  const isPlatform =
    isPlatformShapedAccountId(held.account_id) && [held, newcomer].some(({ source }) => source === 'platform');
  return {
    ...fields,
    provenance: [...new Set([...(held.provenance ?? []), ...(newcomer.provenance ?? [])])],
    source: isPlatform ? 'platform' : 'local',
    ...(times.length > 0 ? { last_synced_at_ms: Math.max(...times) } : {}),
    ...(capabilities === undefined ? {} : { capabilities }),
    ...(held.stale || newcomer.stale ? { stale: true } : {}),
  };
}

const isSaid = (value: unknown) => value !== undefined && value !== null && value !== '';

/** How much a row says of its account; who only tags it says nothing. */
const richness = (row: AccountRow) =>
  Object.entries(row).filter(([name, value]) => !TAGS.has(name) && isSaid(value)).length;
const TAGS = new Set(['provenance', 'source']);
