/**
 * What comes by itself (new mail, a conversation that another program has filed, one that an answer takes to the top) moves no
 * row while somebody works in the list. It takes its new order once the pointer has left it, or it was left alone for a while.
 */
import { useMemo, useState, useSyncExternalStore } from 'react';
import { createStore } from '../../createStore.ts';
import type { ThreadRowVM } from '../../message/viewModels.ts';

type Rows = readonly ThreadRowVM[];

/** Whoever points at a row reads it first, and clicks then. */
const POINTER_RESTS_MS = 5000;
/** Keys find their row by themselves. Only who counts the steps to one needs it where it was. */
const KEYS_REST_MS = 1500;

export interface UserWishes {
  /** On their way back because the user wants them there. */
  takenBack: ReadonlySet<string>;
  /** What they have put away. */
  hidden: { has(threadId: string): boolean };
}

/** With what was taken back above the rows that it is above now. */
function withReturned(before: Rows, now: Rows, takenBack: UserWishes['takenBack']): Rows {
  if (takenBack.size === 0) return before;
  const known = new Set(before.map(({ threadId }) => threadId));
  const above = Map.groupBy(
    now.filter(({ threadId }) => takenBack.has(threadId) && !known.has(threadId)),
    (row) => now.slice(now.indexOf(row)).find(({ threadId }) => known.has(threadId))?.threadId,
  );
  return [...before.flatMap((row) => [...(above.get(row.threadId) ?? []), row]), ...(above.get(undefined) ?? [])];
}

/** The rows as they are now, in the places of before. Further ones follow at the end, where they move none. */
export function inPlacesOf(shown: Rows, now: Rows, { takenBack, hidden }: UserWishes): Rows {
  const before = withReturned(shown, now, takenBack);
  const current = new Map(now.map((row) => [row.threadId, row]));
  const known = new Set(before.map(({ threadId }) => threadId));
  const lastKnown = now.findLastIndex(({ threadId }) => known.has(threadId));
  // Nothing that was there is left: this is another list.
  if (lastKnown < 0) return now;
  const stays = before.filter(({ threadId }) => current.has(threadId) || !hidden.has(threadId));
  const held = [...stays.map((row) => current.get(row.threadId) ?? row), ...now.slice(lastKnown + 1)];
  return held.length === now.length && held.every((row, place) => row === now[place]) ? now : held;
}

export type HeldOrder = ReturnType<typeof createHeldOrder>;

export function createHeldOrder(now: () => number = () => performance.now()) {
  /** Counts how often what had to wait may be taken in. */
  const turns = createStore(0);
  let shown: { rows: Rows; listKey: string } = { rows: [], listKey: '' };
  let isWaiting = false;
  let heldUntilMs = -Infinity;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function letGo(): void {
    heldUntilMs = -Infinity;
    clearTimeout(timer);
    timer = undefined;
    if (isWaiting) turns.set(turns.snapshot() + 1);
  }

  function look(): void {
    const leftMs = heldUntilMs - now();
    if (leftMs > 0) timer = setTimeout(look, leftMs);
    else letGo();
  }

  const hold = (forMs: number) => {
    heldUntilMs = Math.max(heldUntilMs, now() + forMs);
    timer ??= setTimeout(look, forMs);
  };

  return {
    turns,
    point: () => hold(POINTER_RESTS_MS),
    press: () => hold(KEYS_REST_MS),
    letGo,
    take(rows: Rows, listKey: string, wishes: UserWishes): Rows {
      // Whoever chose another list, order or filter sees that at once.
      if (listKey !== shown.listKey) heldUntilMs = -Infinity;
      const next = now() < heldUntilMs ? inPlacesOf(shown.rows, rows, wishes) : rows;
      isWaiting = next !== rows;
      shown = { rows: next, listKey };
      return next;
    },
  };
}

/** `newCount` unread conversations wait for their place. */
export function useHeldOrder(rows: Rows, listKey: string, { takenBack, hidden }: UserWishes) {
  const [order] = useState(createHeldOrder);
  const turn = useSyncExternalStore(order.turns.subscribe, order.turns.snapshot);
  // At another turn it is as good as another list: it comes as it is.
  const shownKey = `${listKey} ${turn}`;
  const held = useMemo(
    () => order.take(rows, shownKey, { takenBack, hidden }),
    [order, rows, shownKey, takenBack, hidden],
  );
  const newCount = useMemo(() => {
    if (held === rows) return 0;
    const places = new Set(held.map(({ threadId }) => threadId));
    return rows.filter(({ threadId, unread }) => unread && !places.has(threadId)).length;
  }, [held, rows]);
  return { order, rows: held, newCount };
}
