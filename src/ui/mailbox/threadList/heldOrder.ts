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

const NONE: Rows = [];

export interface UserWishes {
  /** On their way back because the user wants them there. */
  takenBack: ReadonlySet<string>;
  /** What they have put away. */
  hidden: { has(threadId: string): boolean };
}

/**
 * With what was taken back among the rows that it belongs to: as they stood before, if it was there. Some of them may have had
 * news and be elsewhere by now, so it stands where the fewest are on the wrong side of it.
 */
function withReturned(shown: Rows, now: Rows, takenBack: UserWishes['takenBack'], before: Rows): Rows {
  const known = new Set(shown.map(({ threadId }) => threadId));
  const returned = now.filter(({ threadId }) => takenBack.has(threadId) && !known.has(threadId));
  if (returned.length === 0) return shown;
  const orders = [before, now].map((rows) => {
    const places = new Map(rows.map(({ threadId }, place) => [threadId, place]));
    return { places, ofShown: shown.map(({ threadId }) => places.get(threadId)) };
  });
  const behind = Map.groupBy(returned, ({ threadId }) => {
    const { places, ofShown } = orders.find((order) => order.places.has(threadId))!;
    return countBefore(places.get(threadId)!, ofShown);
  });
  return [...(behind.get(0) ?? []), ...shown.flatMap((row, index) => [row, ...(behind.get(index + 1) ?? [])])];
}

function countBefore(place: number, placesOfOthers: readonly (number | undefined)[]): number {
  let count = 0;
  let wrong = 0;
  let fewestWrong = 0;
  for (const [index, other] of placesOfOthers.entries()) {
    if (other !== undefined) wrong += other < place ? -1 : 1;
    if (wrong < fewestWrong) [count, fewestWrong] = [index + 1, wrong];
  }
  return count;
}

/**
 * The rows as they are now, in the places of those shown. Further ones follow at the end, where they move none. `before` has
 * those that were shown when this began.
 */
export function inPlacesOf(shown: Rows, now: Rows, { takenBack, hidden }: UserWishes, before: Rows = []): Rows {
  const places = withReturned(shown, now, takenBack, before);
  const current = new Map(now.map((row) => [row.threadId, row]));
  const known = new Set(places.map(({ threadId }) => threadId));
  const lastKnown = now.findLastIndex(({ threadId }) => known.has(threadId));
  // Nothing that was there is left: this is another list.
  if (lastKnown < 0) return now;
  const stays = places.filter(({ threadId }) => current.has(threadId) || !hidden.has(threadId));
  const held = [...stays.map((row) => current.get(row.threadId) ?? row), ...now.slice(lastKnown + 1)];
  return held.length === now.length && held.every((row, place) => row === now[place]) ? now : held;
}

export type HeldOrder = ReturnType<typeof createHeldOrder>;

export function createHeldOrder(now: () => number = () => performance.now()) {
  /** Counts how often what had to wait may be taken in. */
  const turns = createStore(0);
  let shown: { rows: Rows; listKey: string } = { rows: [], listKey: '' };
  /** As they were when nothing was held. */
  let free: Rows = [];
  /** What the user has put away since. On a busy computer the list says so after all else has forgotten it. */
  const putAway = new Set<string>();
  let latestTakenBack: UserWishes['takenBack'] = new Set();
  /** Taken back, and perhaps not shown again yet. */
  let returning = new Set<string>();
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

  function notePutAway({ takenBack, hidden }: UserWishes): void {
    if (takenBack !== latestTakenBack) returning = new Set(takenBack);
    latestTakenBack = takenBack;
    for (const threadId of returning) {
      if (hidden.has(threadId)) continue;
      returning.delete(threadId);
      putAway.delete(threadId);
    }
    for (const { threadId } of shown.rows) {
      if (hidden.has(threadId) && !returning.has(threadId)) putAway.add(threadId);
    }
  }

  return {
    turns,
    point: () => hold(POINTER_RESTS_MS),
    press: () => hold(KEYS_REST_MS),
    letGo,
    take(rows: Rows, listKey: string, wishes: UserWishes): Rows {
      // Whoever chose another list, order or filter sees that at once.
      if (listKey !== shown.listKey) heldUntilMs = -Infinity;
      const isHeld = now() < heldUntilMs;
      if (!isHeld) putAway.clear();
      notePutAway(wishes);
      const next = isHeld ? inPlacesOf(shown.rows, rows, { ...wishes, hidden: putAway }, free) : rows;
      if (!isHeld) free = rows;
      isWaiting = next !== rows;
      shown = { rows: next, listKey };
      return next;
    },
  };
}

/** `waiting` has the unread conversations that have no place yet. */
export function useHeldOrder(rows: Rows, listKey: string, { takenBack, hidden }: UserWishes) {
  const [order] = useState(createHeldOrder);
  const turn = useSyncExternalStore(order.turns.subscribe, order.turns.snapshot);
  // At another turn it is as good as another list: it comes as it is.
  const shownKey = `${listKey} ${turn}`;
  const held = useMemo(
    () => order.take(rows, shownKey, { takenBack, hidden }),
    [order, rows, shownKey, takenBack, hidden],
  );
  const waiting = useMemo(() => {
    if (held === rows) return NONE;
    const places = new Set(held.map(({ threadId }) => threadId));
    return rows.filter(({ threadId, unread }) => unread && !places.has(threadId));
  }, [held, rows]);
  return { order, rows: held, waiting };
}
