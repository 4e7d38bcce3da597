/** Where a conversation can be moved: the mailbox's own folders, nested as the mailbox nests them. */
import type { FolderTreeItem } from '../../../data/live/folderNavigation.ts';
import type { FolderRole, WellKnownRole } from '../../../engine/mail.ts';

export type MoveMenuEntry =
  | {
      kind: 'folder';
      key: string;
      label: string;
      /** The whole path of a nested folder. */
      name: string;
      role: FolderRole;
      depth: number;
    }
  /** Stands there only so that its children read as nested. */
  | { kind: 'container'; key: string; label: string; depth: number }
  | { kind: 'separator'; key: string };

export interface MoveTarget {
  label: string;
  role: WellKnownRole;
}

/** For as long as the mailbox's folders are not known. */
export const MOVE_TARGETS: readonly MoveTarget[] = [
  { label: 'Archive', role: 'archive' },
  { label: 'Spam', role: 'spam' },
  { label: 'Trash', role: 'trash' },
  { label: 'Inbox', role: 'inbox' },
];

export const MOVE_SYSTEM_ORDER = ['inbox', 'archive', 'spam', 'trash'] as const satisfies WellKnownRole[];

/** Null where there is nowhere to move to. */
export function buildMoveMenu(folders: readonly FolderTreeItem[] | null | undefined): MoveMenuEntry[] | null {
  if (!folders) return null;
  const system = systemEntries(folders);
  const custom = customEntries(folders, [], 0);
  if (system.length > 0 && custom.length > 0) return [...system, { kind: 'separator', key: 'sep' }, ...custom];
  return system.length + custom.length > 0 ? [...system, ...custom] : null;
}

function systemEntries(folders: readonly FolderTreeItem[]): MoveMenuEntry[] {
  const byRole = new Map<string, FolderTreeItem>();
  const collect = (items: readonly FolderTreeItem[]): void => {
    for (const item of items) {
      if (item.wellKnown && item.selectable && !byRole.has(item.role)) byRole.set(item.role, item);
      collect(item.children);
    }
  };
  collect(folders);
  return MOVE_SYSTEM_ORDER.flatMap((role): MoveMenuEntry[] => {
    // A mailbox that archives by taking mail out of the Inbox keeps it in All Mail.
    const actual = role === 'archive' && !byRole.has(role) ? 'all' : role;
    const folder = byRole.get(actual);
    if (!folder) return [];
    const { key, label } = folder;
    return [{ kind: 'folder', key: `sys:${key}`, label, name: label, role: actual, depth: 0 }];
  });
}

function customEntries(items: readonly FolderTreeItem[], parents: readonly string[], depth: number): MoveMenuEntry[] {
  return items.flatMap(({ key, label, role, wellKnown, selectable, children }): MoveMenuEntry[] => {
    const path = [...parents, label];
    const below = customEntries(children, path, depth + 1);
    if (!wellKnown && selectable) {
      const name = path.join(' / ');
      return [{ kind: 'folder', key: `f:${key}`, label, name, role: { custom: role }, depth }, ...below];
    }
    return below.length > 0 ? [{ kind: 'container', key: `c:${key}`, label, depth }, ...below] : [];
  });
}
