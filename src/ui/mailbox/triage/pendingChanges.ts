/** What the user has changed and the lists do not say yet. It lies over their rows and is never mixed into them. */
import { createStore } from '../../createStore.ts';
import type { ThreadRowVM } from '../../message/viewModels.ts';
import type { BulkProgressView } from './bulkActions.ts';
import type { TriageAction, TriageFlag } from './triageActions.ts';

/** How a conversation stood when it was changed. What has come since is shown as it is. */
interface Stamp {
  iso: string;
  messageCount: number;
}

export interface HiddenThread extends Stamp {
  /** The list that it was taken out of. In others it may be seen. */
  listKey: string;
}

export interface OverlayEntry extends Stamp {
  value: boolean;
}

export interface PendingChanges {
  hidden: ReadonlyMap<string, HiddenThread>;
  starred: ReadonlyMap<string, OverlayEntry>;
  unread: ReadonlyMap<string, OverlayEntry>;
  /** The latest action on many conversations: while it runs, and after it for as long as failures are to be read. */
  bulk: BulkProgressView | null;
}

const LAYERS = ['hidden', 'starred', 'unread'] as const;

const NONE: PendingChanges = { hidden: new Map(), starred: new Map(), unread: new Map(), bulk: null };

const isNewer = (row: Stamp, then: Stamp): boolean => row.iso > then.iso || row.messageCount > then.messageCount;

/** What lay over the rows last time, so that the same changes give the same array, whatever else has changed. */
const shownBefore = new WeakMap<readonly ThreadRowVM[], Pick<PendingChanges, (typeof LAYERS)[number]> & Shown>();
interface Shown {
  listKey: string;
  shown: readonly ThreadRowVM[];
}
const changedRows = new WeakMap<ThreadRowVM, ThreadRowVM>();

/** The rows as the user has left them. A row that did not change stays the same object, and so does the list. */
export function applyPendingChanges(
  rows: readonly ThreadRowVM[],
  changes: PendingChanges,
  listKey: string,
): readonly ThreadRowVM[] {
  if (LAYERS.every((layer) => changes[layer].size === 0)) return rows;
  const before = shownBefore.get(rows);
  if (before?.listKey === listKey && LAYERS.every((layer) => before[layer] === changes[layer])) return before.shown;
  const { hidden, starred, unread } = changes;
  const next = rows.flatMap((row) => {
    const gone = hidden.get(row.threadId);
    return gone?.listKey === listKey && !isNewer(row, gone) ? [] : withPendingFlags(row, changes);
  });
  const isSame = (list: readonly ThreadRowVM[]) =>
    list.length === next.length && next.every((row, index) => row === list[index]);
  const shown = [before?.shown, rows].find((list) => list && isSame(list)) ?? next;
  shownBefore.set(rows, { hidden, starred, unread, listKey, shown });
  return shown;
}

/** Whether it is starred and unread as the user has left it. */
export function withPendingFlags(row: ThreadRowVM, changes: PendingChanges): ThreadRowVM {
  const valueOf = (flag: TriageFlag) => {
    const entry = changes[flag].get(row.threadId);
    return entry && !isNewer(row, entry) ? entry.value : row[flag];
  };
  const [starred, unread] = [valueOf('starred'), valueOf('unread')];
  if (starred === row.starred && unread === row.unread) return row;
  const known = changedRows.get(row);
  if (known?.starred === starred && known.unread === unread) return known;
  const changed = { ...row, starred, unread };
  changedRows.set(row, changed);
  return changed;
}

export interface ChangedThread {
  threadId: string;
  /** Absent when no list has loaded it. */
  row: ThreadRowVM | undefined;
}

/** By then every list says what the engine has done. */
const TOLD_MS = 1000;
/** What the cloud has done, the engine and the next read of its list find out by themselves. */
const FOUND_OUT_MS = 2 * 60_000;

export function createPendingChanges(now: () => number = Date.now) {
  const { snapshot, subscribe, set } = createStore(NONE);
  /** Entries whose change the engine has taken. */
  const taken = new WeakSet<Stamp>();
  /** What was read last. */
  let latest: { rows: readonly ThreadRowVM[]; listKey: string } = { rows: [], listKey: '' };

  const stampOf = ({ row }: ChangedThread): Stamp =>
    row
      ? { iso: row.iso, messageCount: row.messageCount }
      : { iso: new Date(now()).toISOString(), messageCount: Infinity };

  return {
    snapshot,
    subscribe,

    show(threads: readonly ChangedThread[], shows: TriageAction['shows'], listKey: string): void {
      if (shows === null || threads.length === 0) return;
      const changes = snapshot();
      if (shows === 'gone') {
        const hidden = new Map(changes.hidden);
        for (const thread of threads) hidden.set(thread.threadId, { listKey, ...stampOf(thread) });
        set({ ...changes, hidden });
        return;
      }
      const flags = new Map(changes[shows.flag]);
      for (const thread of threads) flags.set(thread.threadId, { value: shows.value, ...stampOf(thread) });
      set({ ...changes, [shows.flag]: flags });
    },

    /** Shows them again as the lists have them. */
    drop(threadIds: readonly string[], shows: TriageAction['shows']): void {
      if (shows === null) return;
      const layer = shows === 'gone' ? 'hidden' : shows.flag;
      const changes = snapshot();
      if (!threadIds.some((threadId) => changes[layer].has(threadId))) return;
      const left = new Map<string, Stamp>(changes[layer]);
      for (const threadId of threadIds) left.delete(threadId);
      set({ ...changes, [layer]: left });
    },

    /** The change was made. Whatever is read from now on has it, where the engine itself made it. */
    settle(threadId: string, isInCloud = false): void {
      const made = LAYERS.map((layer) => snapshot()[layer].get(threadId)).filter((entry) => entry !== undefined);
      const take = () => made.forEach((entry) => taken.add(entry));
      if (isInCloud) setTimeout(take, FOUND_OUT_MS);
      else take();
      // Archived at Google, it stays in the list of its label.
      const gone = snapshot().hidden.get(threadId);
      if (!gone) return;
      const letBack = () => {
        const changes = snapshot();
        const isListed = latest.listKey === gone.listKey && latest.rows.some((row) => row.threadId === threadId);
        if (!isListed || changes.hidden.get(threadId) !== gone) return;
        set({ ...changes, hidden: keep(changes.hidden, (other) => other !== threadId) });
      };
      setTimeout(letBack, isInCloud ? FOUND_OUT_MS : TOLD_MS);
    },

    /**
     * Leaves out what the list itself says by now. `rows` are those of a list that has been read, or `isPart` of it: what
     * is missing may then be in the rest.
     */
    retire(rows: readonly ThreadRowVM[], listKey: string, isPart = false): void {
      latest = { rows, listKey };
      const changes = snapshot();
      if (LAYERS.every((layer) => changes[layer].size === 0)) return;
      const listed = new Map(rows.map((row) => [row.threadId, row]));
      const isFlagPending = (flag: TriageFlag) => (threadId: string, entry: OverlayEntry) => {
        const row = listed.get(threadId);
        return row ? !isNewer(row, entry) && row[flag] !== entry.value : !taken.has(entry);
      };
      const hidden = keep(changes.hidden, (threadId, entry) => {
        const row = listed.get(threadId);
        if (entry.listKey !== listKey || (isPart && !row)) return !taken.has(entry);
        return row !== undefined && !isNewer(row, entry);
      });
      const starred = keep(changes.starred, isFlagPending('starred'));
      const unread = keep(changes.unread, isFlagPending('unread'));
      if (hidden === changes.hidden && starred === changes.starred && unread === changes.unread) return;
      set({ ...changes, hidden, starred, unread });
    },

    report: (bulk: BulkProgressView | null): void => {
      if (bulk !== snapshot().bulk) set({ ...snapshot(), bulk });
    },
  };
}

/** The same map when all stay. */
function keep<Entry>(
  entries: ReadonlyMap<string, Entry>,
  isWanted: (threadId: string, entry: Entry) => boolean,
): ReadonlyMap<string, Entry> {
  const kept = new Map([...entries].filter(([threadId, entry]) => isWanted(threadId, entry)));
  return kept.size === entries.size ? entries : kept;
}
