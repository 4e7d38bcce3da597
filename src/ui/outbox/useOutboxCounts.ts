/** How many letters wait, for places that show a number. A number that nobody could read is never zero. */
import { useEffect, useState, useSyncExternalStore } from 'react';
import { splitOutboxCounts } from '../../shared/sending/outboxCounts.ts';
import { getBridge } from '../bridge/bridge.ts';
import { createPolled } from '../createPolled.ts';

const READ_EVERY_MS = 15_000;

export interface OutboxCountState {
  /** Null until the outbox could be read. */
  count: number | null;
  failed: number | null;
  uncertain: number | null;
  /** The last look failed: these are the numbers of an earlier one. */
  stale: boolean;
}

const UNREAD: OutboxCountState = { count: null, failed: null, uncertain: null, stale: false };

function createCounts() {
  let last = UNREAD;
  return createPolled(async () => {
    const items = await getBridge()
      .live.outboxList()
      .catch(() => null);
    if (!items) return (last = { ...last, stale: true });
    const { waiting, failed, uncertain } = splitOutboxCounts(items);
    return (last = { count: waiting, failed, uncertain, stale: false });
  }, READ_EVERY_MS);
}

/** Another `refreshKey` has it look at once. */
export function useOutboxCountState(refreshKey = 0): OutboxCountState {
  const [counts] = useState(createCounts);
  useEffect(() => {
    if (refreshKey > 0) void counts.look();
  }, [counts, refreshKey]);
  return useSyncExternalStore(counts.subscribe, counts.snapshot) ?? UNREAD;
}

export const useOutboxCount = (refreshKey = 0): number => useOutboxCountState(refreshKey).count ?? 0;
