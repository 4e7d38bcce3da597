/** Puts the folders of several mailboxes together: one row for each role, and each mailbox's own folders below. */
import { WELL_KNOWN, type FolderTreeItem } from '../../../data/live/folderNavigation.ts';
import type { AccountId } from '../../../engine/accounts.ts';
import { areGoogleLabels } from '../../../engine/mail.ts';
import { canMoveHere } from '../../accounts/reconsent.ts';
import { knownAccount } from '../../accountsHub/accountsHub.ts';
import { deviceNoun } from '../../deviceNoun.ts';
import type {
  AccountDot,
  AccountFolderSource,
  FolderSection,
  UnifiedFolderItem,
  UnifiedFolders,
} from './folderModel.ts';

/** No folder is called this, as none has a line break in its name. */
export const MORE_LABELS_KEY = '\n more labels';

/** Two mailboxes may each have a folder of the same name. */
export const accountScopedKey = (accountId: AccountId, key: string): string => `${accountId}::${key}`;

export const systemRoleLabel = (role: string): string => WELL_KNOWN.get(role) ?? role;

export const platformFoldersNotOnDevice = (): string =>
  `Folders for this mailbox aren't on ${deviceNoun()} yet — switch it to on-device in Settings › Accounts`;

/** Some mailboxes can never be switched. */
export const staysInCloud = (accountId: AccountId): boolean => {
  const account = knownAccount(accountId);
  return account !== undefined && !canMoveHere(account);
};

/** Why a mailbox in the cloud has none. */
export const whyNoFolders = (accountId: AccountId): string =>
  staysInCloud(accountId) ? 'The Tavren cloud shows only the Inbox of this mailbox' : platformFoldersNotOnDevice();

const GMAIL_SYSTEM_LABELS = new Set(['INBOX', 'SENT', 'DRAFT', 'ARCHIVE', 'ALL', 'SPAM', 'TRASH']);

/** Whether these are labels. A server may write all its folders in capitals, but calls none "DRAFT". */
export function isGmailFolderTree(items: readonly FolderTreeItem[]): boolean {
  const folders = systemKeysOf(items);
  if (areGoogleLabels(folders)) return true;
  const keys = folders.map(({ path }) => path);
  return keys.includes('DRAFT') && keys.every((key) => GMAIL_SYSTEM_LABELS.has(key));
}

/** Google's users can hide All Mail from mail programs. What has no label lies there alone. */
export const hidesAllMail = (items: readonly FolderTreeItem[]): boolean =>
  areGoogleLabels(systemKeysOf(items)) && !systemFoldersOf(items).has('archive');

const systemKeysOf = (items: readonly FolderTreeItem[]) =>
  Array.from(systemFoldersOf(items).values(), ({ key, role }) => ({ path: key, key: role }));

const PLAIN_LETTERS: Record<string, string> = { ł: 'l', ø: 'o', đ: 'd', ı: 'i', ß: 'ss', æ: 'ae', œ: 'oe' };

/** Without case and accents: many leave them out where they only look for a name. */
export const folded = (name: string): string =>
  name
    .toLowerCase()
    .normalize('NFD')
    .replace(/[\u0300-\u036f]/g, '')
    .replace(/[łøđıßæœ]/g, (letter) => PLAIN_LETTERS[letter]!);

/** Whether the letters of the needle occur in this order, with others between them or not. */
export function fuzzyMatch(needle: string, haystack: string): boolean {
  const wanted = Array.from(folded(needle.trim()));
  let found = 0;
  for (const letter of folded(haystack)) if (letter === wanted[found]) found++;
  return found === wanted.length;
}

export function unifyFolderTrees(sources: readonly AccountFolderSource[]): UnifiedFolders {
  const holders = sources.map((source) => ({ dot: dotOf(source), folders: systemFoldersOf(source.items) }));
  const system = [...WELL_KNOWN.keys()].flatMap((role) => {
    const held = holders.flatMap(({ dot, folders }) => {
      const folder = folders.get(role);
      return folder ? [{ dot, folder }] : [];
    });
    return held.length === 0 ? [] : [systemRow(role, held)];
  });
  const all = sources.map(buildCustomSection);
  return {
    system,
    sections: all.filter(({ items }) => items.length > 0),
    customCount: all.reduce((sum, { folderCount }) => sum + folderCount, 0),
    accounts: sources.map(({ accountId, failed, items }, index) => {
      const gmail = isGmailFolderTree(items);
      return { accountId, failed, customCount: all[index]!.folderCount, gmail, noun: gmail ? 'label' : 'folder' };
    }),
  };
}

const dotOf = ({ accountId, color, label }: AccountFolderSource): AccountDot => ({ accountId, color, label });

/** They may lie anywhere: many servers keep all folders below the Inbox. */
function systemFoldersOf(
  items: readonly FolderTreeItem[],
  found = new Map<string, FolderTreeItem>(),
): Map<string, FolderTreeItem> {
  for (const item of items) {
    if (item.wellKnown && !found.has(item.role)) found.set(item.role, item);
    systemFoldersOf(item.children, found);
  }
  return found;
}

export const unreadInInboxes = (sources: readonly AccountFolderSource[]): number =>
  sources.reduce((sum, { items }) => sum + (systemFoldersOf(items).get('inbox')?.unread ?? 0), 0);

interface HeldFolder {
  dot: AccountDot;
  folder: FolderTreeItem;
}

function systemRow(role: string, held: readonly HeldFolder[]): UnifiedFolderItem {
  const label = systemRoleLabel(role);
  const children = held.map(({ dot, folder }): UnifiedFolderItem => ({
    ...folder,
    key: accountScopedKey(dot.accountId, folder.key),
    label,
    selectable: true,
    depth: 1,
    children: [],
    dots: [dot],
    accountId: dot.accountId,
    opensMergedList: false,
    mergedReads: [],
    sourceKey: folder.key,
  }));
  const key = `system::${role}`;
  const [only] = children;
  if (only && children.length === 1) return { ...only, key, depth: 0 };
  return {
    key,
    role,
    label,
    total: sumOf(children, 'total'),
    unread: sumOf(children, 'unread'),
    ...(children.some(({ countUnknown }) => countUnknown) && { countUnknown: true }),
    wellKnown: true,
    system: true,
    selectable: false,
    depth: 0,
    children,
    dots: held.map(({ dot }) => dot),
    accountId: null,
    opensMergedList: true,
    mergedReads: held.map(({ dot }) => ({ accountId: dot.accountId, folder: role })),
    sourceKey: '',
  };
}

const sumOf = (items: readonly UnifiedFolderItem[], count: 'total' | 'unread') =>
  items.reduce((sum, item) => sum + item[count], 0);

type NodeClass = 'system' | 'hidden' | 'visible';

function classOf({ wellKnown, hidden }: FolderTreeItem): NodeClass {
  if (wellKnown) return 'system';
  return hidden ? 'hidden' : 'visible';
}

/**
 * Lists every folder that is not a system folder once. One that cannot stay below its parent, because that is drawn
 * elsewhere or is of the other kind, becomes a root and tells its path.
 */
export function buildCustomSection(source: AccountFolderSource): FolderSection {
  const { accountId } = source;
  const common = { dots: [dotOf(source)], accountId, opensMergedList: false, mergedReads: [] };
  const roots = { visible: [] as UnifiedFolderItem[], hidden: [] as UnifiedFolderItem[] };

  function place(node: FolderTreeItem, ancestry: readonly string[]): void {
    const kind = classOf(node);
    if (kind === 'system') {
      for (const child of node.children) place(child, [...ancestry, node.label]);
      return;
    }
    const root = build(node, kind === 'hidden' ? 1 : 0, ancestry);
    if (root) roots[kind].push(ancestry.length > 0 ? { ...root, pathPrefix: ancestry.join(' / ') } : root);
  }

  function build(node: FolderTreeItem, depth: number, ancestry: readonly string[]): UnifiedFolderItem | undefined {
    const path = [...ancestry, node.label];
    const children: UnifiedFolderItem[] = [];
    for (const child of node.children) {
      if (classOf(child) !== classOf(node)) place(child, path);
      else {
        const built = build(child, depth + 1, path);
        if (built) children.push(built);
      }
    }
    if (!node.selectable && children.length === 0) return undefined;
    const key = accountScopedKey(accountId, node.key);
    return { ...node, ...common, key, depth, sourceKey: node.key, children };
  }

  for (const item of source.items) place(item, []);
  const folders = [...openable(roots.visible), ...openable(roots.hidden)];
  const items = inOrder(roots.visible);
  if (roots.hidden.length > 0) items.push({ ...common, ...moreLabels(accountId), children: inOrder(roots.hidden) });
  return { accountId, items, folderCount: folders.length, hasUnread: folders.some(({ unread }) => unread > 0) };
}

const openable = (items: readonly UnifiedFolderItem[]): UnifiedFolderItem[] =>
  items.flatMap((item) => [...(item.selectable ? [item] : []), ...openable(item.children)]);

const byPath = new Intl.Collator().compare;

const pathOf = ({ pathPrefix, label }: Pick<UnifiedFolderItem, 'pathPrefix' | 'label'>): string =>
  pathPrefix === undefined ? label : `${pathPrefix} / ${label}`;

function inOrder(roots: readonly UnifiedFolderItem[]): UnifiedFolderItem[] {
  return roots
    .map((item) => ({ item, path: pathOf(item).toLowerCase() }))
    .sort((one, other) => byPath(one.path, other.path) || (one.item.key < other.item.key ? -1 : 1))
    .map(({ item }) => item);
}

const moreLabels = (accountId: AccountId) => ({
  key: accountScopedKey(accountId, MORE_LABELS_KEY),
  role: '',
  label: 'More labels',
  total: 0,
  unread: 0,
  wellKnown: false,
  system: true,
  selectable: false,
  depth: 0,
  collapsedByDefault: true as const,
  sourceKey: '',
  group: 'more-labels' as const,
});
