/** What of the sidebar stands open. It stays so across launches. */
import { createStore } from '../../createStore.ts';
import { pageStorage, readList, readText, toggled, writeList, writeText, type ListStorage } from '../../storedList.ts';

/**
 * Each list is stored under a key of its own, so a toggle rewrites just the one that it changes.
 * With another key, what was stored before would no longer be found.
 */
const ACCOUNTS_OPEN_STORAGE_KEY = 'tavren.classic.sidebar.accountsOpen';
const MORE_OPEN_STORAGE_KEY = 'tavren.classic.sidebar.moreOpen';
const FOLDERS_TURNED_STORAGE_KEY = 'tavren.classic.sidebar.foldersTurned';
const MOST_KEPT = 1000;

export interface Disclosures {
  isMoreOpen: boolean;
  openAccountIds: readonly string[];
  /** Folders that the user has opened or shut against their first state. */
  turnedKeys: readonly string[];
}

/**
 * Storage is read here alone, once. After that the store is what counts, and each change goes to
 * both.
 */
export function createDisclosures(storage: ListStorage | undefined = pageStorage()) {
  // Nothing but '1' counts as open, so a missing entry leaves it shut.
  const { snapshot, subscribe, set } = createStore<Disclosures>({
    isMoreOpen: readText(MORE_OPEN_STORAGE_KEY, storage) === '1',
    openAccountIds: readList(ACCOUNTS_OPEN_STORAGE_KEY, storage),
    turnedKeys: readList(FOLDERS_TURNED_STORAGE_KEY, storage),
  });
  return {
    snapshot,
    subscribe,
    toggleMore(): void {
      const isMoreOpen = !snapshot().isMoreOpen;
      writeText(MORE_OPEN_STORAGE_KEY, isMoreOpen ? '1' : '0', storage);
      set({ ...snapshot(), isMoreOpen });
    },
    toggleAccount(accountId: string): void {
      const openAccountIds = toggled(snapshot().openAccountIds, accountId, MOST_KEPT);
      writeList(ACCOUNTS_OPEN_STORAGE_KEY, openAccountIds, storage);
      set({ ...snapshot(), openAccountIds });
    },
    // A key in this list doesn't say whether the folder is open: that takes its first state as
    // well.
    toggleFolder(key: string): void {
      const turnedKeys = toggled(snapshot().turnedKeys, key, MOST_KEPT);
      writeList(FOLDERS_TURNED_STORAGE_KEY, turnedKeys, storage);
      set({ ...snapshot(), turnedKeys });
    },
    forgetAccount(accountId: string): void {
      const openAccountIds = snapshot().openAccountIds.filter((id) => id !== accountId);
      // The colons belong to the match: forgetting 'a' drops 'a::Clients' but keeps 'ab::Clients'.
      const turnedKeys = snapshot().turnedKeys.filter((key) => !key.startsWith(`${accountId}::`));
      writeList(ACCOUNTS_OPEN_STORAGE_KEY, openAccountIds, storage);
      writeList(FOLDERS_TURNED_STORAGE_KEY, turnedKeys, storage);
      set({ ...snapshot(), openAccountIds, turnedKeys });
    },
  };
}
