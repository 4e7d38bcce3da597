/** Folders with those below them. */
import type { AccountId } from '../../../engine/accounts.ts';
import { markOfFolder } from './countMark.ts';
import { isMergedRoleItem, type UnifiedFolderItem } from './folderModel.ts';
import { findFolder, iconOfFolder } from './sidebarModel.ts';
import { SidebarRow } from './SidebarRow.tsx';

export interface FolderRowsProps {
  items: readonly UnifiedFolderItem[];
  currentKey: string | null;
  /**
   * Keys of folders that are not in their default state, so a key in here can mean open or closed.
   */
  turnedKeys: ReadonlySet<string>;
  /** These rows stand for everything in scope. */
  isMain?: boolean;
  areLabels?: boolean;
  isReadOnly(accountId: AccountId): boolean;
}

/**
 * Open when both sides agree. With collapsedByDefault true, a turned key gives true === true, so
 * the folder is open. Without the flag, a turned key gives true === false, so it is closed, and an
 * unturned one gives false === false, so it is open.
 */
export function isFolderOpen(item: UnifiedFolderItem, turnedKeys: ReadonlySet<string>): boolean {
  return turnedKeys.has(item.key) === (item.collapsedByDefault === true);
}

export function FolderRows(props: FolderRowsProps) {
  const { items, currentKey, turnedKeys, isMain = false, areLabels = false, isReadOnly } = props;
  // A merged row has no mailbox of its own, so one writable mailbox among those it reads is
  // enough.
  const takesThreads = ({ accountId, selectable, mergedReads }: UnifiedFolderItem) =>
    accountId === null ? mergedReads.some((read) => !isReadOnly(read.accountId)) : selectable && !isReadOnly(accountId);
  return (
    <ul>
      {items.map((item) => {
        const isMerged = isMergedRoleItem(item);
        // A merged row gets no toggle and no nested rows, even when it has children.
        const hasRows = item.children.length > 0 && !isMerged;
        const isOpen = hasRows && isFolderOpen(item, turnedKeys);
        // A closed row is marked in place of the current folder hidden below it. Once it opens,
        // the mark passes to the rows inside.
        const holdsCurrent =
          hasRows && !isOpen && currentKey !== null && findFolder(item.children, currentKey) !== undefined;
        return (
          <li key={item.key}>
            <SidebarRow
              rowKey={item.key}
              // Unused folders of other mailboxes have the same place.
              label={item.group === 'more-labels' && !areLabels ? 'More folders' : item.label}
              path={item.pathPrefix}
              icon={iconOfFolder(item, areLabels)}
              depth={item.depth}
              mark={markOfFolder(item, isMain)}
              tooltip={isMerged && item.role === 'inbox' ? 'Inbox — all accounts' : undefined}
              isCurrent={item.key === currentKey || holdsCurrent}
              isOpen={hasRows ? isOpen : undefined}
              canTakeThreads={takesThreads(item)}
              menuLabel={item.system ? undefined : `Actions for ${item.label}`}
            />
            {isOpen && <FolderRows {...props} items={item.children} />}
          </li>
        );
      })}
    </ul>
  );
}
