/** One tree of folders for all mailboxes, as the sidebar draws it and the lists are opened from it. */
import type { FolderTreeItem } from '../../../data/live/folderNavigation.ts';
import type { AccountId } from '../../../engine/accounts.ts';
import type { AccountLoadStatus, AccountLoadStatuses } from '../accountLoad.ts';

/** One mailbox's folders, or that they could not be read. */
export interface AccountFolderSource {
  accountId: AccountId;
  label: string;
  color: string;
  items: readonly FolderTreeItem[];
  failed: boolean;
}

export interface AccountDot {
  accountId: AccountId;
  color: string;
  label: string;
}

export interface MergedFolderRead {
  accountId: AccountId;
  /** What a list request names as its folder. */
  folder: string;
}

export interface UnifiedFolderItem extends Omit<FolderTreeItem, 'children'> {
  children: UnifiedFolderItem[];
  /** The folders above it that are not drawn above it. */
  pathPrefix?: string;
  collapsedByDefault?: true;
  group?: 'more-labels';
  dots: AccountDot[];
  /** Null for a row that stands for several mailboxes. */
  accountId: AccountId | null;
  opensMergedList: boolean;
  mergedReads: MergedFolderRead[];
  /** The folder's key at its provider, wherever the row is drawn. Empty where there is no such folder. */
  sourceKey: string;
}

export interface FolderTrees {
  byAccount: Readonly<Record<AccountId, readonly FolderTreeItem[]>>;
  status: AccountLoadStatus;
  statusByAccount: AccountLoadStatuses;
  countsFailedAccountIds: readonly AccountId[];
  /** Reads all of them again, or one. */
  refresh(accountId?: AccountId): void;
}

/** One mailbox's own folders or labels. */
export interface FolderSection {
  accountId: AccountId;
  items: UnifiedFolderItem[];
  /** Those that can be opened, at every depth. */
  folderCount: number;
  hasUnread: boolean;
}

export interface AccountFolderOverview {
  accountId: AccountId;
  failed: boolean;
  customCount: number;
  gmail: boolean;
  noun: 'label' | 'folder';
}

export interface UnifiedFolders {
  system: UnifiedFolderItem[];
  sections: FolderSection[];
  customCount: number;
  accounts: AccountFolderOverview[];
}

/** Whether a row opens the lists of several mailboxes at once. */
export const isMergedRoleItem = ({ opensMergedList, mergedReads }: UnifiedFolderItem): boolean =>
  opensMergedList && mergedReads.length > 1;
