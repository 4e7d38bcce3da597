/** What this device remembers of its lists: their order and filter, and whom and what it pins, mutes and points out. */
import { useEffect, useMemo, useSyncExternalStore } from 'react';
import type { ThreadListSort } from '../../../data/threadLists.ts';
import type { AccountId } from '../../../engine/accounts.ts';
import { getBridge } from '../../bridge/bridge.ts';
import { createStore } from '../../createStore.ts';
import { clearAccount, pageStorage } from '../../storedList.ts';
import type { ListQuery } from '../data/useFeeds.ts';
import { readFolderSort, writeFolderSort } from '../triage/folderSort.ts';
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

type RowOwner = Pick<ThreadRowVM, 'threadId' | 'accountId'>;

/** Whom and what the rows of a list are marked for. */
export interface RowMarks {
  isPinned(row: RowOwner): boolean;
  isMuted(row: RowOwner): boolean;
  isVip(row: Pick<ThreadRowVM, 'accountId' | 'fromEmail'>): boolean;
}

export interface ListPrefs {
  sort: ThreadListSort;
  filter: FolderListFilter;
  /** What the list is to be read with. */
  query: ListQuery;
  marks: RowMarks;
  /** The same rows where none of them is pinned. */
  pinnedFirst(rows: readonly ThreadRowVM[]): readonly ThreadRowVM[];
  setSort(sort: ThreadListSort): void;
  setFilter(filter: FolderListFilter): void;
  togglePin(row: RowOwner): void;
  toggleMute(row: RowOwner): void;
  toggleVip(row: Pick<ThreadRowVM, 'accountId' | 'fromEmail'>): void;
}

/** Under which a list of several mailboxes keeps its order and filter. */
const ALL_ACCOUNTS = 'all';

/** Holds what was read or chosen for as long as the window stands, also where nothing can be stored. */
function createMemory(onChange: () => void) {
  return <Value>(
    read: (accountId: AccountId, folderKey: string) => Value,
    write: (accountId: AccountId, folderKey: string, value: Value) => void,
  ) => {
    const held = new Map<string, Value>();
    const keyOf = (accountId: AccountId, folderKey: string) => JSON.stringify([accountId, folderKey]);
    return {
      of(accountId: AccountId, folderKey = ''): Value {
        const key = keyOf(accountId, folderKey);
        const value = held.has(key) ? held.get(key)! : read(accountId, folderKey);
        held.set(key, value);
        return value;
      },
      change(accountId: AccountId, folderKey: string, next: (value: Value) => Value): void {
        const value = next(this.of(accountId, folderKey));
        held.set(keyOf(accountId, folderKey), value);
        write(accountId, folderKey, value);
        onChange();
      },
      forget(accountId: AccountId): void {
        for (const key of held.keys()) if ((JSON.parse(key) as string[])[0] === accountId) held.delete(key);
      },
    };
  };
}

/** Another state after each change, so that whoever read from it reads again. */
export function createListMemory() {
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
  return {
    snapshot,
    subscribe,
    forgetAccount(accountId: AccountId): void {
      clearAccount(accountId, pageStorage());
      for (const memory of Object.values(kept)) memory.forget(accountId);
      set({ ...kept });
    },
  };
}

let shared: ReturnType<typeof createListMemory> | undefined;
export const memoryOfPage = () => (shared ??= createListMemory());

export function useListPrefs(accountIds: readonly AccountId[], folderKey: string): ListPrefs {
  const { subscribe, snapshot } = memoryOfPage();
  const memory = useSyncExternalStore(subscribe, snapshot);
  const accountsKey = JSON.stringify(accountIds);

  // The main process notifies by them, and cannot read what a page stores.
  useEffect(() => {
    for (const accountId of JSON.parse(accountsKey) as AccountId[]) {
      getBridge().mail.syncViewPrefs(accountId, memory.mutes.of(accountId), memory.vips.of(accountId));
    }
  }, [memory, accountsKey]);

  return useMemo(() => {
    const ids = JSON.parse(accountsKey) as AccountId[];
    const owner = ids.length === 1 ? ids[0]! : ALL_ACCOUNTS;
    const sort = memory.sorts.of(owner, folderKey);
    const filter = memory.filters.of(owner, folderKey);
    const vipEmails = Object.fromEntries(ids.map((id) => [id, memory.vips.of(id)]));
    return {
      sort,
      filter,
      query: { ...(sort !== 'date' && { sort }), ...(filter !== 'all' && { filter }), vipEmails },
      marks: {
        isPinned: ({ accountId, threadId }) => memory.pins.of(accountId, folderKey).includes(threadId),
        isMuted: ({ accountId, threadId }) => memory.mutes.of(accountId).includes(threadId),
        isVip: ({ accountId, fromEmail }) => memory.vips.of(accountId).includes(normalizeVipEmail(fromEmail)),
      },
      pinnedFirst(rows) {
        const pinned = new Set(ids.flatMap((id) => memory.pins.of(id, folderKey)));
        const listed = rows.flatMap(({ threadId }) => (pinned.has(threadId) ? [threadId] : []));
        return listed.length > 0 ? hoistPinnedRows(rows, listed) : rows;
      },
      setSort: (next) => memory.sorts.change(owner, folderKey, () => next),
      setFilter: (next) => memory.filters.change(owner, folderKey, () => next),
      togglePin: ({ accountId, threadId }) =>
        memory.pins.change(accountId, folderKey, (pinned) => togglePinnedThread(pinned, threadId)),
      toggleMute: ({ accountId, threadId }) =>
        memory.mutes.change(accountId, '', (muted) => toggleMutedThread(muted, threadId)),
      toggleVip: ({ accountId, fromEmail }) =>
        memory.vips.change(accountId, '', (vips) => toggleVipSender(vips, fromEmail ?? '')),
    };
  }, [memory, accountsKey, folderKey]);
}
