/** Which mail the list shows: one folder, a folder of several mailboxes, or a view across folders. */
import type { FolderTreeItem } from '../../data/live/folderNavigation.ts';
import type { ThreadView } from '../../data/threadLists.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { roleOfFolderKey, type FolderRole } from '../../engine/mail.ts';
import type { AccountLoadStatuses } from './accountLoad.ts';
import { isMergedRoleItem, type AccountFolderSource, type UnifiedFolderItem } from './folders/folderModel.ts';
import { findFolder } from './folders/sidebarModel.ts';
import { accountScopedKey, unifyFolderTrees } from './folders/unifiedFolders.ts';

export interface ViewScope {
  /** "view::" and the view. */
  key: string;
  view: ThreadView;
  accountIds: AccountId[];
  label: string;
}

/** Without one, the list shows the Inbox of the mailboxes in scope. */
export interface ListScopeSelection {
  item: UnifiedFolderItem;
  /** Null where the row stands for several mailboxes. */
  accountId: AccountId | null;
  view?: ViewScope;
}

/** A view has no folder behind it, so nothing can be done to its row but open it. */
function itemOfView({ key, accountIds, label }: ViewScope): UnifiedFolderItem {
  return {
    key,
    role: key,
    label,
    total: 0,
    unread: 0,
    wellKnown: false,
    system: true,
    selectable: true,
    depth: 0,
    children: [],
    dots: [],
    accountId: accountIds.length === 1 ? accountIds[0]! : null,
    opensMergedList: accountIds.length > 1,
    mergedReads: [],
    sourceKey: '',
  };
}

export function viewListScope(view: ViewScope, dataAccountId: AccountId | null): ListScopeSelection {
  const accountIds = view.accountIds.filter((accountId) => accountId.trim() !== '');
  const spanned = accountIds.length > 0 ? accountIds : dataAccountId ? [dataAccountId] : [];
  const scope = { key: view.key, view: view.view, label: view.label, accountIds: spanned };
  return { item: itemOfView(scope), accountId: spanned.length === 1 ? spanned[0]! : null, view: scope };
}

/** What the list shows after the user has turned to one mailbox. */
export function narrowListScope(
  selection: ListScopeSelection | null,
  accountId: AccountId,
  sources: readonly AccountFolderSource[],
): ListScopeSelection | null {
  if (!selection) return null;
  const { item, view } = selection;
  if (view) {
    if (view.accountIds.length < 2) return selection;
    return view.accountIds.includes(accountId) ? viewListScope({ ...view, accountIds: [accountId] }, accountId) : null;
  }
  if (!isMergedRoleItem(item)) return selection;
  if (item.role === 'inbox') return null;
  const own = unifyFolderTrees(sources.filter((source) => source.accountId === accountId)).system;
  const row = own.find(({ role }) => role === item.role);
  return row ? { item: row, accountId } : null;
}

/** Back among all mailboxes, what names a single one is left. */
export const widenListScope = (selection: ListScopeSelection | null): ListScopeSelection | null =>
  selection && selection.accountId === null ? selection : null;

const holds = (items: readonly FolderTreeItem[], key: string): boolean =>
  items.some((item) => item.key === key || holds(item.children, key));

/**
 * Leaves a folder that its mailbox no longer has. Only a tree that was read proves that: neither one that is on its way
 * nor one that could not be read.
 */
export function reconcileListScope(
  selection: ListScopeSelection | null,
  sources: readonly AccountFolderSource[],
  statuses: AccountLoadStatuses,
): ListScopeSelection | null {
  if (!selection || selection.view || selection.accountId === null || isMergedRoleItem(selection.item)) {
    return selection;
  }
  const status = statuses[selection.accountId];
  const source = sources.find(({ accountId }) => accountId === selection.accountId);
  if (!source || source.failed || (status !== 'loaded' && status !== 'empty')) return selection;
  return holds(source.items, selection.item.sourceKey) ? selection : null;
}

export interface FolderRename {
  accountId: AccountId;
  /** Its key until then. */
  key: string;
  name: string;
}

/** The same folder under its new name, once its mailbox has it. */
export function renamedListScope(
  { item, accountId }: ListScopeSelection,
  rename: FolderRename | undefined,
  sources: readonly AccountFolderSource[],
): ListScopeSelection | null {
  const { sourceKey, label } = item;
  if (accountId === null || rename?.accountId !== accountId || rename.key !== sourceKey) return null;
  if (!sourceKey.endsWith(label)) return null;
  const key = accountScopedKey(accountId, sourceKey.slice(0, sourceKey.length - label.length) + rename.name);
  const renamed = findFolder(
    unifyFolderTrees(sources).sections.flatMap(({ items }) => items),
    key,
  );
  return renamed ? { item: renamed, accountId } : null;
}

/** The folder that mail leaves when it leaves the list. Null in a view, where it may lie anywhere. */
export function folderOfScope(selection: ListScopeSelection | null): FolderRole | null {
  if (!selection) return 'inbox';
  return selection.view ? null : roleOfFolderKey(selection.item.role);
}

export function listHeading(
  selection: ListScopeSelection | null,
  accountFilter: AccountId | null,
  accounts: readonly { accountId: AccountId; displayName: string }[],
  isFromAllFolders = false,
): string {
  const folder = isFromAllFolders ? 'Search results' : (selection?.item.label ?? 'Inbox');
  if (accounts.length < 2) return folder;
  const named = selection?.view ? accountFilter : (selection?.accountId ?? accountFilter);
  const account = accounts.find(({ accountId }) => accountId === named);
  // The line above the results says in how many mailboxes they were looked for.
  if (isFromAllFolders && !account) return folder;
  return `${folder} — ${account?.displayName ?? 'All accounts'}`;
}

/** Under which a list's order, filter and pins are kept. */
export const folderKeyOfScope = (selection: ListScopeSelection | null): string => selection?.item.role ?? 'inbox';

/** Tells one list from another. */
export const keyOfScope = (selection: ListScopeSelection | null, accountFilter: AccountId | null): string =>
  JSON.stringify([accountFilter, selection?.accountId ?? null, selection?.item.key ?? null]);
