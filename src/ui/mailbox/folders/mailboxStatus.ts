/** What can be said of whole mailboxes while one list of them is open. */
import type { FolderTreeItem } from '../../../data/live/folderNavigation.ts';
import type { AccountId } from '../../../engine/accounts.ts';
import type { AccountLoadStatuses } from '../accountLoad.ts';
import type { FolderTrees } from './folderModel.ts';

const holdsMail = (folders: readonly FolderTreeItem[]): boolean =>
  folders.some(({ total, countUnknown, children }) => total > 0 || countUnknown === true || holdsMail(children));

/** The open list knows only of itself. Where it has nothing, the rest of its mailbox may be full, or lie out of sight. */
export function statusOfMailboxes(
  ofList: AccountLoadStatuses,
  { byAccount, statusByAccount }: Pick<FolderTrees, 'byAccount' | 'statusByAccount'>,
): AccountLoadStatuses {
  const isEmpty = (accountId: AccountId) =>
    ['loaded', 'empty'].includes(statusByAccount[accountId] ?? 'loading') && !holdsMail(byAccount[accountId] ?? []);
  return Object.fromEntries(
    Object.entries(ofList).map(([accountId, status]) => [
      accountId,
      status === 'empty' && !isEmpty(accountId) ? 'loaded' : status,
    ]),
  );
}
