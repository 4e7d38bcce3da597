/** The folders of one mailbox, for sections that let the user choose among them. */
import { useEffect, useState } from 'react';
import { buildFolderTree, type FolderTreeItem } from '../../data/live/folderNavigation.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { getBridge } from '../bridge/bridge.ts';

/** Undefined while unknown. */
export function useFolderTree(accountId: AccountId | undefined): FolderTreeItem[] | 'unreadable' | undefined {
  // The account is kept beside its folders, so that the answer for one mailbox is not taken for
  // that of the next while the next is still being read.
  const [read, setRead] = useState<{ accountId: AccountId; folders: FolderTreeItem[] | 'unreadable' }>();
  useEffect(() => {
    if (accountId === undefined) return undefined;
    let isWanted = true;
    const keep = (folders: FolderTreeItem[] | 'unreadable') => isWanted && setRead({ accountId, folders });
    getBridge()
      .live.foldersForAccount(accountId)
      .then(
        (nodes) => keep(buildFolderTree(nodes, null)),
        () => keep('unreadable'),
      );
    // Runs on unmount and before another account is asked for; an answer that arrives later finds
    // `isWanted` false and is dropped instead of replacing the newer one.
    return () => {
      isWanted = false;
    };
  }, [accountId]);
  return read?.accountId === accountId ? read?.folders : undefined;
}
