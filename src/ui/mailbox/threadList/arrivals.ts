/**
 * Counts what is new in the open list and out of sight: what has come above the rows in view, until somebody has had it before
 * them, and what still waits for its place.
 */
import { createStore } from '../../createStore.ts';
import type { ThreadRowVM } from '../../message/viewModels.ts';

type Rows = readonly ThreadRowVM[];

export interface RowsInView {
  first: number;
  last: number;
}

export type Arrivals = ReturnType<typeof createArrivals>;

export function createArrivals() {
  const count = createStore(0);
  /** The last news of each conversation that is new to nobody. */
  const met = new Map<string, string>();
  let shown = { rows: [] as Rows, listKey: '', first: 0, last: -1 };
  let aboveCount = 0;
  /** Of when the newest was that the list began with. What a first sync still fetches is older, and no news. */
  let sinceIso: string | undefined;
  const isNews = ({ iso }: ThreadRowVM) => sinceIso === undefined || iso >= sinceIso;

  function countAbove(rows: Rows, listKey: string, { first, last }: RowsInView): number {
    const before = shown;
    shown = { rows, listKey, first, last };
    if (listKey !== before.listKey) {
      met.clear();
      sinceIso = undefined;
    }
    sinceIso ??= rows
      .map(({ iso }) => iso)
      .toSorted()
      .at(-1);
    const isChanged = rows !== before.rows || listKey !== before.listKey;
    if (!isChanged && first === before.first && last === before.last) return aboveCount;
    const meet = ({ threadId, iso }: ThreadRowVM) => void met.set(threadId, iso);
    // What follows below is not new once somebody has scrolled past it.
    if (isChanged) rows.slice(first).forEach((row) => met.has(row.threadId) || meet(row));
    // At the top, nothing is out of sight that is new.
    (first === 0 ? rows : rows.slice(first, last + 1)).forEach(meet);
    if (!isChanged && aboveCount === 0) return 0;
    const isNew = (row: ThreadRowVM) => row.unread && met.get(row.threadId) !== row.iso && isNews(row);
    return rows.slice(0, first).filter(isNew).length;
  }

  return {
    count,
    /** In one go, so that what waited and comes above now is new only once. */
    look(rows: Rows, listKey: string, inView: RowsInView, waiting: Rows = []): void {
      aboveCount = countAbove(rows, listKey, inView);
      count.set(aboveCount + waiting.filter(isNews).length);
    },
  };
}
