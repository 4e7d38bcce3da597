/**
 * Reads the folders of each mailbox, and reads them again after the engine has worked on it: it finds folders while it
 * synchronises and says nothing of them. A read that fails keeps the folders that were there, and is told.
 */
import { useEffect, useMemo, useState, useSyncExternalStore } from 'react';
import { buildFolderTree, type FolderTreeItem } from '../../../data/live/folderNavigation.ts';
import type { FolderCounts, FolderTreeNode } from '../../../data/threadLists.ts';
import type { AccountId } from '../../../engine/accounts.ts';
import type { EngineEvent } from '../../../engine/events.ts';
import { getBridge } from '../../bridge/bridge.ts';
import { createStore } from '../../createStore.ts';
import { isPlatformAccountId, type AccountLoadStatus } from '../accountLoad.ts';
import { accountIdsOf, isAboutOneOf, keyOfAccountIds } from './accountSet.ts';
import type { FolderTrees } from './folderModel.ts';
import { keepEqual } from './keepEqual.ts';
import { whyNoFolders } from './unifiedFolders.ts';

/** The engine's events come in bursts; a read in each pause between them is enough. */
export const FOLDER_TREE_REFRESH_DEBOUNCE_MS = 250;
/** A first synchronisation knows no pauses, and its folders should not wait for its end. */
const LONGEST_WAIT_MS = 2000;

export interface FolderTreesBridge {
  foldersForAccount(accountId: AccountId): Promise<FolderTreeNode[]>;
  folderCountsForAccount(accountId: AccountId): Promise<FolderCounts[]>;
  onEngineEvent(callback: (event: EngineEvent) => void): () => void;
}

interface AccountTree {
  items: readonly FolderTreeItem[];
  status: AccountLoadStatus;
  haveCountsFailed: boolean;
}

type AccountTrees = Readonly<Record<AccountId, AccountTree>>;

const NO_FOLDERS: readonly FolderTreeItem[] = [];

async function readTree(bridge: FolderTreesBridge, accountId: AccountId): Promise<AccountTree> {
  const [nodes, counts] = await Promise.all([
    bridge.foldersForAccount(accountId),
    // Counts that nobody knows are no reason to hide the folders.
    bridge.folderCountsForAccount(accountId).catch(() => null),
  ]);
  const items = buildFolderTree(nodes, counts);
  // A mailbox in the cloud has folders, if only there. What was here of them has gone with its mail.
  const isElsewhere = nodes.length === 0 && isPlatformAccountId(accountId);
  const status = isElsewhere ? 'error' : items.length > 0 ? 'loaded' : 'empty';
  return { items, haveCountsFailed: counts === null && !isElsewhere, status };
}

export function createFolderTrees(bridge: FolderTreesBridge) {
  const { snapshot, subscribe, set } = createStore<AccountTrees>({});
  const latestReads = new Map<AccountId, symbol>();
  const waiting = new Map<AccountId, { timer: ReturnType<typeof setTimeout>; sinceMs: number }>();

  async function read(accountId: AccountId): Promise<void> {
    const turn = Symbol(accountId);
    latestReads.set(accountId, turn);
    const found = await readTree(bridge, accountId).catch(() => null);
    // A later read knows better, and a mailbox that has left the window is not to return.
    if (latestReads.get(accountId) !== turn) return;
    const known = snapshot()[accountId];
    const next = found ?? { items: NO_FOLDERS, haveCountsFailed: false, ...known, status: 'error' as const };
    set(keepEqual(snapshot(), { ...snapshot(), [accountId]: next }));
  }

  function readSoon(accountId: AccountId): void {
    const before = waiting.get(accountId);
    clearTimeout(before?.timer);
    const sinceMs = before?.sinceMs ?? Date.now();
    const delayMs = Math.min(FOLDER_TREE_REFRESH_DEBOUNCE_MS, Math.max(0, sinceMs + LONGEST_WAIT_MS - Date.now()));
    const timer = setTimeout(() => {
      waiting.delete(accountId);
      void read(accountId);
    }, delayMs);
    waiting.set(accountId, { timer, sinceMs });
  }

  return {
    snapshot,
    subscribe,
    read,
    /** Reads these mailboxes and no others, until the function that it returns is called. */
    follow(accountIds: readonly AccountId[]): () => void {
      const isFollowed = (accountId: AccountId) => accountIds.includes(accountId);
      for (const accountId of latestReads.keys()) if (!isFollowed(accountId)) latestReads.delete(accountId);
      set(keepEqual(snapshot(), Object.fromEntries(Object.entries(snapshot()).filter(([id]) => isFollowed(id)))));
      for (const accountId of accountIds) if (!latestReads.has(accountId)) void read(accountId);
      const stop = bridge.onEngineEvent((event) => {
        for (const accountId of accountIds) if (isAboutOneOf([accountId], event)) readSoon(accountId);
      });
      return () => {
        stop();
        for (const [accountId, { timer }] of waiting) {
          clearTimeout(timer);
          // What it would have read is still to be read, should the mailbox stay.
          latestReads.delete(accountId);
        }
        waiting.clear();
      };
    },
  };
}

/** Of all together: whatever can be shown is there as soon as one has it. */
function statusOfAll(accountIds: readonly AccountId[], trees: AccountTrees): AccountLoadStatus {
  if (accountIds.length === 0) return 'idle';
  const all = accountIds.map((accountId) => trees[accountId]);
  if (all.some((tree) => tree && tree.items.length > 0)) return 'loaded';
  if (all.includes(undefined)) return 'loading';
  return all.every((tree) => tree?.status === 'empty') ? 'empty' : 'error';
}

export function useFolderTreesForAccounts(accountIds: readonly AccountId[]): FolderTrees {
  const [trees] = useState(() => createFolderTrees(getBridge().live));
  const key = keyOfAccountIds(accountIds);
  useEffect(() => trees.follow(accountIdsOf(key)), [trees, key]);
  const known = useSyncExternalStore(trees.subscribe, trees.snapshot);

  return useMemo(() => {
    const ids = accountIdsOf(key);
    const forEach = <Value>(valueOf: (tree: AccountTree | undefined) => Value) =>
      Object.fromEntries(ids.map((accountId) => [accountId, valueOf(known[accountId])]));
    return {
      byAccount: forEach((tree) => tree?.items ?? NO_FOLDERS),
      status: statusOfAll(ids, known),
      statusByAccount: forEach((tree) => tree?.status ?? 'loading'),
      countsFailedAccountIds: ids.filter((accountId) => known[accountId]?.haveCountsFailed),
      refresh(accountId) {
        for (const id of accountId === undefined ? ids : [accountId]) void trees.read(id);
      },
    };
  }, [trees, key, known]);
}

export interface FolderTree {
  items: readonly FolderTreeItem[];
  status: AccountLoadStatus;
  /** Why there is nothing to see, where it is no failure. */
  notice: string | null;
}

export function useFolderTree(accountId: AccountId): FolderTree {
  const { byAccount, statusByAccount } = useFolderTreesForAccounts([accountId]);
  const status = statusByAccount[accountId] ?? 'idle';
  const items = byAccount[accountId] ?? NO_FOLDERS;
  const isElsewhere = status === 'error' && items.length === 0 && isPlatformAccountId(accountId);
  return { items, status, notice: isElsewhere ? whyNoFolders(accountId) : null };
}
