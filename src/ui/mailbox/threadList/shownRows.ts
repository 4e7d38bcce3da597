/**
 * The rows of the open list as they are shown: held in the places where they were seen, and with what the user has changed
 * since. Whoever else works with the list is told of them.
 */
import { useEffect, useLayoutEffect, useMemo, useState, useSyncExternalStore } from 'react';
import type { MailList } from '../data/mailList.ts';
import { keepEqual } from '../folders/keepEqual.ts';
import type { Mailbox } from '../mailbox.ts';
import { applyPendingChanges } from '../triage/pendingChanges.ts';
import type { ThreadRowVM } from '../../message/viewModels.ts';
import { createArrivals } from './arrivals.ts';
import { useHeldOrder } from './heldOrder.ts';
import type { ListPrefs } from './listPrefs.ts';
import { extentOf } from './listStanding.ts';

export interface ReadRows {
  listKey: string;
  mail: MailList;
  /** Null without a search. */
  found: readonly ThreadRowVM[] | null;
  prefs: ListPrefs;
}

export function useShownRows({ triage, list, listed }: Mailbox, { listKey, mail, found, prefs }: ReadRows) {
  const changes = useSyncExternalStore(triage.subscribe, triage.snapshot);
  const takenBack = useSyncExternalStore(list.subscribe, () => list.snapshot().takenBack);
  const returns = useSyncExternalStore(list.subscribe, () => list.snapshot().returns);
  const heldKey = [listKey, returns, prefs.sort, prefs.filter, mail.ends?.isFromEnd === true].join();
  const wishes = { takenBack, hidden: changes.hidden };
  const { order, rows: stored, waiting } = useHeldOrder(found ?? mail.rows, heldKey, wishes);
  const [arrivals] = useState(createArrivals);
  const newCount = useSyncExternalStore(arrivals.count.subscribe, arrivals.count.snapshot);
  const rows = useMemo(
    () => prefs.pinnedFirst(applyPendingChanges(stored, changes, listKey)),
    [prefs, stored, changes, listKey],
  );
  const { statusByAccount } = mail;
  useLayoutEffect(() => {
    const before = listed.snapshot();
    const next = { rows: stored, shown: rows, statusByAccount: keepEqual(before.statusByAccount, statusByAccount) };
    // Opening a conversation draws the list anew, and must not draw the sidebar too.
    const isSame = (Object.keys(next) as (keyof typeof next)[]).every((part) => next[part] === before[part]);
    if (!isSame) listed.set(next);
  }, [listed, stored, rows, statusByAccount]);
  const extent = extentOf(mail);
  useEffect(
    () => (extent === 'nothing' ? undefined : triage.retire(stored, extent === 'part')),
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- another list may have read the same rows
    [triage, stored, extent, listKey],
  );
  return {
    rows,
    /** As the store has them. */
    stored,
    order,
    arrivals,
    waiting,
    /** Unread conversations that came out of sight. None is new among what was looked for. */
    newCount: found ? 0 : newCount,
  };
}
