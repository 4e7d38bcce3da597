/** What was read a moment ago or ahead of time, so that the next period is there with the key press that asks for it. */
import type { CloudRead, LocalRead, PeriodBounds } from './calendarReads.ts';

export interface ShelvedPeriod {
  cloud: CloudRead | null;
  local: LocalRead;
}

/** Of all periods together. */
const MOST_RECORDS = 40_000;

const contains = (outer: PeriodBounds, inner: PeriodBounds) => outer.since <= inner.since && outer.until >= inner.until;

export type PeriodShelf = ReturnType<typeof createPeriodShelf>;

export function createPeriodShelf() {
  let shelf: (PeriodBounds & ShelvedPeriod)[] = [];

  /** Also out of a longer period. */
  function find(bounds: PeriodBounds): ShelvedPeriod | undefined {
    const found = shelf.find((kept) => contains(kept, bounds));
    if (!found) return undefined;
    if (contains(bounds, found)) return found;
    // Both are moments in UTC, written alike up to their seconds.
    const [since, until] = [bounds.since.slice(0, 19), bounds.until];
    const records = found.local.records.filter(({ start, end }) => start < until && (end >= since || start >= since));
    return { cloud: found.cloud, local: { records, isWhole: true } };
  }

  return {
    find,
    put({ since, until }: PeriodBounds, { cloud, local }: ShelvedPeriod): void {
      if (!local.isWhole) return;
      const bounds = { since, until };
      let room = MOST_RECORDS;
      shelf = [{ ...bounds, cloud, local }, ...shelf.filter((other) => !contains(bounds, other))].filter(
        (kept) => (room -= kept.local.records.length) >= 0,
      );
    },
    keepOnly({ since, until }: PeriodBounds): void {
      const kept = find({ since, until });
      shelf = kept ? [{ since, until, ...kept }] : [];
    },
    has: (bounds: PeriodBounds): boolean => shelf.some((kept) => contains(kept, bounds)),
    clear(): void {
      shelf = [];
    },
  };
}
