/** How many letters wait, for places that show a number. A number that nobody could read is never zero. */
import { useEffect, useState, useSyncExternalStore } from 'react';
import { isOutdated, type OutboxItem } from '../../../bridge/outbox.ts';
import { splitOutboxCounts } from '../../shared/sending/outboxCounts.ts';
import { uncertainSends, type UncertainSendItem } from '../../shared/sending/resolveSend.ts';
import { getBridge } from '../bridge/bridge.ts';
import { createPolled } from '../createPolled.ts';
import { onOutboxChanged } from '../composer/send/outboxNews.ts';
import { onSignInChange } from '../tavrenSession/tavrenSession.ts';

const READ_EVERY_MS = 15_000;

export interface OutboxCountState {
  /** Null until the outbox could be read. */
  count: number | null;
  failed: number | null;
  /** Also those that only the record of sends still knows. */
  uncertain: number | null;
  /** Written on after they were confirmed: they don't leave as they were. */
  changed: number | null;
  /** Their writer was asked again, and said no. */
  cancelled: number | null;
  /** The last look failed: these are the numbers of an earlier one. */
  stale: boolean;
}

const UNREAD: OutboxCountState = {
  count: null,
  failed: null,
  uncertain: null,
  changed: null,
  cancelled: null,
  stale: false,
};

export const keyOf = ({ accountId, draftId }: Pick<UncertainSendItem, 'accountId' | 'draftId'>): string =>
  `${accountId}\0${draftId}`;

/** One that stands in the outbox and in the record of sends is one letter, and may have arrived. */
export function countLetters(items: readonly OutboxItem[], unanswered: readonly UncertainSendItem[]) {
  const handedOver = new Set(unanswered.map(keyOf));
  const others = items.filter((item) => !handedOver.has(keyOf(item)));
  const { waiting, failed, uncertain, held } = splitOutboxCounts(others);
  const changed = others.filter(({ status, error }) => status === 'held' && isOutdated(error)).length;
  return { count: waiting, failed, uncertain: uncertain + handedOver.size, changed, cancelled: held - changed };
}

function createCounts() {
  let last = UNREAD;
  let unanswered: UncertainSendItem[] = [];
  return createPolled(async () => {
    const { live } = getBridge();
    const [items, unreadable, journal] = await Promise.all([
      live.outboxList().catch(() => null),
      live.outboxUnreadable().catch(() => 0),
      live.listUnfiledSends().catch(() => null),
    ]);
    if (journal && (journal.ok || journal.reason === 'no_local_store')) unanswered = uncertainSends(journal);
    if (!items) return (last = { ...last, stale: true });
    const counts = countLetters(items, unanswered);
    // A record that nobody can read may be a letter, and nothing of it leaves.
    return (last = { ...counts, failed: counts.failed + unreadable, stale: false });
  }, READ_EVERY_MS);
}

/** Another `refreshKey` has it look at once. */
export function useOutboxCountState(refreshKey = 0): OutboxCountState {
  const [counts] = useState(createCounts);
  useEffect(() => {
    if (refreshKey > 0) void counts.look();
  }, [counts, refreshKey]);
  useEffect(() => onOutboxChanged(() => void counts.look()), [counts]);
  // Letters of the cloud's mailboxes are told to their writer alone.
  useEffect(() => onSignInChange(() => void counts.look()), [counts]);
  useEffect(
    () =>
      getBridge().live.onEngineEvent(({ event }) => {
        if (event === 'mail_erased') void counts.look();
      }),
    [counts],
  );
  return useSyncExternalStore(counts.subscribe, counts.snapshot) ?? UNREAD;
}

export const useOutboxCount = (refreshKey = 0): number => useOutboxCountState(refreshKey).count ?? 0;
