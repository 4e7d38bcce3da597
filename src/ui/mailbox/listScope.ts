/** Which mail the list shows: one folder, a folder of several mailboxes, or a view across folders. */
import type { ThreadView } from '../../data/threadLists.ts';
import type { AccountId } from '../../engine/accounts.ts';
import type { UnifiedFolderItem } from './folders/folderModel.ts';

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
