/** What this device remembers of its lists: their order and filter, and whom and what it pins, mutes and points out. */
import { useEffect, useMemo, useSyncExternalStore } from 'react';
import type { ThreadListSort } from '../../../data/threadLists.ts';
import type { AccountId } from '../../../engine/accounts.ts';
import type { AccountSummary } from '../../accountsHub/accountRecord.ts';
import { getBridge } from '../../bridge/bridge.ts';
import { createStore } from '../../createStore.ts';
import { clearAccount, copyAccount, pageStorage } from '../../storedList.ts';
import type { ListQuery } from '../data/useFeeds.ts';
import { readFolderSort, writeFolderSort } from '../triage/folderSort.ts';
import type { DeviceMark } from '../triage/mailActions.ts';
import type { MarkedThread } from '../triage/triage.ts';
import type { ThreadRowVM } from '../../message/viewModels.ts';
import {
  hoistPinnedRows,
  readMutedThreads,
  readPinnedThreads,
  toggleMutedThread,
  togglePinnedThread,
  writeMutedThreads,
  writePinnedThreads,
} from '../viewPrefs/threadPrefs.ts';
import { normalizeVipEmail, readVipSenders, toggleVipSender, writeVipSenders } from '../viewPrefs/vipSenders.ts';
import { readFolderListFilter, writeFolderListFilter, type FolderListFilter } from './listFilters.ts';

/** Without a folder, a pin is that of the list's. */
export type IsMarked = (thread: MarkedThread, mark: DeviceMark, folderKey?: string) => boolean;

export interface ListPrefs {
  sort: ThreadListSort;
  filter: FolderListFilter;
  /** What the list is to be read with. */
  query: ListQuery;
  isMarked: IsMarked;
  /** The same rows where none of them is pinned. */
  pinnedFirst(rows: readonly ThreadRowVM[]): readonly ThreadRowVM[];
  setSort(sort: ThreadListSort): void;
  setFilter(filter: FolderListFilter): void;
}

/** Under which a list of several mailboxes keeps its order and filter. */
const ALL_ACCOUNTS = 'all';

/** Holds what was read or chosen for as long as the window stands, also where nothing can be stored. */
function createMemory(onChange: () => void) {
  // Each call makes a map of its own, so one memory holds one kind of value and shares only
  // onChange with the others.
  return <Value>(
    read: (accountId: AccountId, folderKey: string) => Value,
    write: (accountId: AccountId, folderKey: string, value: Value) => void,
  ) => {
    const held = new Map<string, Value>();
    // The pair is encoded as JSON so that no character within an id or folder key can make two
    // pairs collide, and so that forget can take the account out again.
    const keyOf = (accountId: AccountId, folderKey: string) => JSON.stringify([accountId, folderKey]);
    return {
      of(accountId: AccountId, folderKey = ''): Value {
        const key = keyOf(accountId, folderKey);
        // Storage is read once for each pair. After that the same value, and for an array the same
        // reference, is handed out until change or forget replaces it. Asking has rather than
        // testing the value lets a held empty value count as held.
        const value = held.has(key) ? held.get(key)! : read(accountId, folderKey);
        held.set(key, value);
        return value;
      },
      change(accountId: AccountId, folderKey: string, next: (value: Value) => Value): void {
        // It goes through this, so change has to be called on its memory and not passed around
        // alone.
        const value = next(this.of(accountId, folderKey));
        // The new value is held before onChange runs, so whoever is notified and reads again gets
        // it and not the one before.
        held.set(keyOf(accountId, folderKey), value);
        write(accountId, folderKey, value);
        onChange();
      },
      forget(accountId: AccountId): void {
        // Takes out the account's entries of all folders. Nobody is told of it: the caller has to
        // set a new state once it has finished.
        for (const key of held.keys()) if ((JSON.parse(key) as string[])[0] === accountId) held.delete(key);
      },
    };
  };
}

/** Another state after each change, so that whoever read from it reads again. */
export function createListMemory() {
  // The callback names set and kept before they exist. That works because it runs only after a
  // change, when both have been assigned. The copy is shallow: its memories are the same objects,
  // and only the outer identity tells subscribers that something is different.
  const keep = createMemory(() => set({ ...kept }));
  const kept = {
    sorts: keep<ThreadListSort>(readFolderSort, writeFolderSort),
    filters: keep<FolderListFilter>(readFolderListFilter, writeFolderListFilter),
    pins: keep<string[]>(readPinnedThreads, writePinnedThreads),
    mutes: keep<string[]>(
      (accountId) => readMutedThreads(accountId),
      (accountId, _folder, ids) => writeMutedThreads(accountId, ids),
    ),
    vips: keep<string[]>(
      (accountId) => readVipSenders(accountId),
      (accountId, _folder, emails) => writeVipSenders(accountId, emails),
    ),
  };
  const { snapshot, subscribe, set } = createStore(kept);

  /** Pins are those of a folder. */
  function isMarked({ accountId, threadId, fromEmail }: MarkedThread, mark: DeviceMark, folderKey: string): boolean {
    if (mark === 'pinned') return kept.pins.of(accountId, folderKey).includes(threadId);
    // Mutes and VIPs belong to the whole account, so they are read without a folder, which gives
    // the key ''. The toggles below pass '' themselves and so meet the same entry.
    if (mark === 'muted') return kept.mutes.of(accountId).includes(threadId);
    return kept.vips.of(accountId).includes(normalizeVipEmail(fromEmail));
  }
  // Flips the mark whatever it is now. Only turn calls it, after checking that the thread is not
  // yet as wanted.
  function toggle({ accountId, threadId, fromEmail }: MarkedThread, mark: DeviceMark, folderKey: string): void {
    if (mark === 'pinned') kept.pins.change(accountId, folderKey, (pinned) => togglePinnedThread(pinned, threadId));
    else if (mark === 'muted') kept.mutes.change(accountId, '', (muted) => toggleMutedThread(muted, threadId));
    else kept.vips.change(accountId, '', (vips) => toggleVipSender(vips, fromEmail ?? ''));
  }
  /** Those that it changes. One after the other: two may be of the same sender. */
  const turn = (threads: readonly MarkedThread[], mark: DeviceMark, isOn: boolean, folderKey: string) =>
    threads.filter((thread) => {
      // Looked up anew for each thread, after the toggles before it. With two threads of one
      // sender to be made VIP, the first adds the address, and the second finds it there and is
      // left out. Without this check the second would take the address away again.
      if (isMarked(thread, mark, folderKey) === isOn) return false;
      toggle(thread, mark, folderKey);
      return true;
    });

  return {
    snapshot,
    subscribe,
    isMarked,
    /** Gives the way back, for those that were not so before. */
    mark(threads: readonly MarkedThread[], mark: DeviceMark, isOn: boolean, folderKey: string): () => void {
      const changed = turn(threads, mark, isOn, folderKey);
      // The way back goes through the same check, so a thread whose mark was meanwhile turned back
      // by hand is skipped rather than flipped once more.
      return () => void turn(changed, mark, !isOn, folderKey);
    },
    // The order matters: the stored values are copied before forgetAccount clears their source.
    // What was held for the new id is dropped, so the next read takes what was copied. Subscribers
    // hear of both accounts by the one state that forgetAccount sets at the end.
    moveAccount(from: AccountId, to: AccountId): void {
      copyAccount(from, to, pageStorage());
      for (const memory of Object.values(kept)) memory.forget(to);
      this.forgetAccount(from);
    },
    forgetAccount(accountId: AccountId): void {
      clearAccount(accountId, pageStorage());
      // Lists of several mailboxes keep their order and filter under 'all', so those entries
      // outlive the account.
      for (const memory of Object.values(kept)) memory.forget(accountId);
      set({ ...kept });
    },
  };
}

let shared: ReturnType<typeof createListMemory> | undefined;
/**
 * Made on the first call and then shared, so a mark set in one place reaches every hook that reads
 * from here.
 */
export const memoryOfPage = () => (shared ??= createListMemory());

/** The main process notifies by them, whatever list is open, and cannot read what a page stores. */
export function useToldMarks(accounts: readonly Pick<AccountSummary, 'accountId'>[]): void {
  const { subscribe, snapshot } = memoryOfPage();
  const memory = useSyncExternalStore(subscribe, snapshot);
  // A string is compared by its content, so a new array with the same accounts does not run the
  // effect again.
  const accountsKey = JSON.stringify(accounts.map(({ accountId }) => accountId));
  useEffect(() => {
    for (const accountId of JSON.parse(accountsKey) as AccountId[]) {
      // The effect depends on the state as a whole, so a new sort or pin also sends the mutes and
      // VIPs of each account again.
      getBridge().mail.syncViewPrefs(accountId, memory.mutes.of(accountId), memory.vips.of(accountId));
    }
  }, [memory, accountsKey]);
}

export function useListPrefs(accountIds: readonly AccountId[], folderKey: string): ListPrefs {
  const { subscribe, snapshot, isMarked } = memoryOfPage();
  const memory = useSyncExternalStore(subscribe, snapshot);
  const accountsKey = JSON.stringify(accountIds);

  // The memories are changed in place, so memory has to be among the dependencies: its new
  // identity after a change is what makes this object be built again.
  return useMemo(() => {
    const ids = JSON.parse(accountsKey) as AccountId[];
    // One mailbox keeps its own order and filter; several, or none, share those under 'all'. So
    // ['acc:a'] reads under 'acc:a', while ['acc:a', 'acc:b'] reads under 'all' and leaves the
    // choice for 'acc:a' as it was.
    const owner = ids.length === 1 ? ids[0]! : ALL_ACCOUNTS;
    const sort = memory.sorts.of(owner, folderKey);
    const filter = memory.filters.of(owner, folderKey);
    const vipEmails = Object.fromEntries(ids.map((id) => [id, memory.vips.of(id)]));
    // The query leaves out what is the default: sort 'date' with filter 'unread' gives only the
    // filter and vipEmails.
    return {
      sort,
      filter,
      query: { ...(sort !== 'date' && { sort }), ...(filter !== 'all' && { filter }), vipEmails },
      isMarked: (thread, mark, inFolder = folderKey) => isMarked(thread, mark, inFolder),
      pinnedFirst(rows) {
        // Pins are kept by mailbox even where the list joins several, so they are gathered from
        // each one under this folder.
        const pinned = new Set(ids.flatMap((id) => memory.pins.of(id, folderKey)));
        // Only pins that have a row here count, in the order of the rows and not in that of
        // pinning.
        const listed = rows.flatMap(({ threadId }) => (pinned.has(threadId) ? [threadId] : []));
        return listed.length > 0 ? hoistPinnedRows(rows, listed) : rows;
      },
      setSort: (next) => memory.sorts.change(owner, folderKey, () => next),
      setFilter: (next) => memory.filters.change(owner, folderKey, () => next),
    };
  }, [memory, accountsKey, folderKey, isMarked]);
}
