/** Turns an account's folders and their counts into what a sidebar draws. Odd rows are absorbed, never thrown. */
import type { WellKnownRole } from '../../engine/mail.ts';
import { isHiddenFolderNode, type FolderCounts, type FolderTreeNode } from '../threadLists.ts';

/** In the order in which they are shown. */
export const WELL_KNOWN = new Map<string, string>([
  ['inbox', 'Inbox'],
  ['sent', 'Sent'],
  ['drafts', 'Drafts'],
  ['archive', 'Archive'],
  ['all', 'All Mail'],
  ['spam', 'Spam'],
  ['trash', 'Trash'],
] satisfies [WellKnownRole, string][]);
const CANONICAL_ORDER = [...WELL_KNOWN.keys()];

export const isWellKnownRole = (role: string): role is WellKnownRole => WELL_KNOWN.has(role);

export interface FolderNavItem {
  /** What a list request names as its folder. */
  key: string;
  label: string;
  total: number;
  unread: number;
  wellKnown: boolean;
}

export interface FolderTreeItem {
  /** The folder's key at its provider. */
  key: string;
  /** Under which its conversations are listed and counted. */
  role: string;
  label: string;
  total: number;
  unread: number;
  /** The counts could not be read. */
  countUnknown?: true;
  wellKnown: boolean;
  /** Can be neither renamed nor deleted. */
  system: boolean;
  /** False for a container that cannot be opened. */
  selectable: boolean;
  /** The provider leaves it out of its own list. */
  hidden?: true;
  depth: number;
  children: FolderTreeItem[];
}

export interface BuildFolderTreeOptions {
  /** Leaves out containers without anything to open. */
  pruneEmptyContainers?: boolean;
}

const byLabel = new Intl.Collator().compare;

function compareFolders(one: { role: string; label: string }, other: { role: string; label: string }): number {
  const [a, b] = [one, other].map(({ role }) => CANONICAL_ORDER.indexOf(role)) as [number, number];
  if (a >= 0 && b >= 0) return a - b;
  if (a >= 0 || b >= 0) return a >= 0 ? -1 : 1;
  return byLabel(one.label.toLowerCase(), other.label.toLowerCase());
}

const safeCount = (count: unknown) => (Number.isFinite(count) ? Math.max(0, Math.floor(count as number)) : 0);
const trimmed = (key: unknown) => (typeof key === 'string' ? key.trim() : '');

/** Rows of one folder are summed. */
function sumByFolder(counts: readonly FolderCounts[]): Map<string, { total: number; unread: number }> {
  const sums = new Map<string, { total: number; unread: number }>();
  for (const { folder, total, unread } of counts) {
    const key = trimmed(folder);
    if (key === '') continue;
    const sum = sums.get(key) ?? { total: 0, unread: 0 };
    sums.set(key, { total: sum.total + safeCount(total), unread: sum.unread + safeCount(unread) });
  }
  return sums;
}

export function buildFolderNav(
  counts: readonly FolderCounts[],
  { includeEmptyCustom = false }: { includeEmptyCustom?: boolean } = {},
): FolderNavItem[] {
  return Array.from(sumByFolder(counts), ([key, sum]): FolderNavItem => {
    const label = WELL_KNOWN.get(key) ?? key;
    return { key, label, ...sum, wellKnown: isWellKnownRole(key) };
  })
    .filter(({ wellKnown, total }) => wellKnown || total > 0 || includeEmptyCustom)
    .sort((one, other) => compareFolders({ ...one, role: one.key }, { ...other, role: other.key }));
}

export function buildFolderTree(
  nodes: readonly FolderTreeNode[],
  counts: readonly FolderCounts[] | null,
  { pruneEmptyContainers = true }: BuildFolderTreeOptions = {},
): FolderTreeItem[] {
  const byKey = new Map(
    nodes.filter(({ scope_key }) => trimmed(scope_key) !== '').map((node) => [node.scope_key, node]),
  );
  const roots = rootsOf(byKey);
  const childrenOf = Map.groupBy(byKey.values(), (node) => (roots.has(node) ? null : node.parent));
  const sums = sumByFolder(counts ?? []);

  const toItem = (node: FolderTreeNode, depth: number): FolderTreeItem => {
    const { scope_key: key, role, display_name } = node;
    const wellKnown = isWellKnownRole(role);
    return {
      key,
      role,
      label: WELL_KNOWN.get(role) ?? display_name,
      ...(sums.get(role) ?? { total: 0, unread: 0 }),
      ...(counts === null && { countUnknown: true }),
      wellKnown,
      system: wellKnown,
      selectable: node.selectable !== 0,
      ...(isHiddenFolderNode(node) && { hidden: true }),
      depth,
      children: build(key, depth + 1),
    };
  };
  const build = (parent: string | null, depth: number): FolderTreeItem[] =>
    (childrenOf.get(parent) ?? [])
      .map((node) => toItem(node, depth))
      .filter(({ selectable, children }) => selectable || children.length > 0 || !pruneEmptyContainers)
      .sort((one, other) => compareFolders(one, other) || (one.key < other.key ? -1 : 1));
  return build(null, 0);
}

/** Folders that name each other as parent hang on no root, so one of them becomes it. */
function rootsOf(byKey: ReadonlyMap<string, FolderTreeNode>): Set<FolderTreeNode> {
  const roots = new Set<FolderTreeNode>();
  const settled = new Set<FolderTreeNode>();
  for (const node of byKey.values()) {
    const path = new Set<FolderTreeNode>();
    let top = node;
    while (!settled.has(top) && !path.has(top)) {
      path.add(top);
      top = byKey.get(top.parent ?? '') ?? top;
    }
    if (!settled.has(top)) roots.add(top);
    for (const one of path) settled.add(one);
  }
  return roots;
}

/** The rows to draw, from top to bottom. */
export function flattenVisibleTree(
  roots: readonly FolderTreeItem[],
  expandedKeys: ReadonlySet<string>,
): FolderTreeItem[] {
  return roots.flatMap((item) => [
    item,
    ...(expandedKeys.has(item.key) ? flattenVisibleTree(item.children, expandedKeys) : []),
  ]);
}

export function findTreeItem(roots: readonly FolderTreeItem[], key: string): FolderTreeItem | undefined {
  for (const item of roots) {
    const found = item.key === key ? item : findTreeItem(item.children, key);
    if (found) return found;
  }
  return undefined;
}
