/** The list of one folder or view. */
import { useEffect, useMemo, useState } from 'react';
import type { ThreadListScope, ThreadView } from '../../../data/threadLists.ts';
import type { AccountId } from '../../../engine/accounts.ts';
import type { ThreadHeader } from '../../../engine/mail.ts';
import { getBridge } from '../../bridge/bridge.ts';
import { isPlatformAccountId, type AccountLoadStatus } from '../accountLoad.ts';
import { platformFoldersNotOnDevice } from '../folders/unifiedFolders.ts';
import type { ThreadRowVM } from '../../message/viewModels.ts';
import { withWakeTimes } from './snoozedRows.ts';
import { useStableRows } from './stableRows.ts';
import { useThreadCount } from './threadCount.ts';
import { useFeeds, type ListEnds, type ListWindow } from './useFeeds.ts';

export interface ScopedListOptions extends Omit<ListWindow, 'reloadNonce'> {
  view?: ThreadView | undefined;
  /** A view may span several mailboxes. */
  accountIds?: readonly AccountId[] | undefined;
  now?: number;
}

export interface FolderThreads {
  rows: readonly ThreadRowVM[];
  headers: readonly ThreadHeader[];
  status: AccountLoadStatus;
  notice: string | null;
  hasMore: boolean;
  ends?: ListEnds;
  /** Null when nobody could count. */
  total: number | null;
}

const NOTHING = { rows: [], headers: [], notice: null, hasMore: false, total: null };

export function useFolderThreads(
  accountId: AccountId,
  folder: string | null,
  isActive: boolean,
  reloadNonce = 0,
  { view, accountIds = [accountId], now, query, visibleEnd }: ScopedListOptions = {},
): FolderThreads {
  const spanned = accountIds.length > 0 ? [...accountIds] : [accountId];
  const isElsewhere = useMissingCopy(isActive && spanned.length === 1 ? accountId : null, reloadNonce);
  const scope: ThreadListScope | null = view
    ? { kind: 'view', accountIds: spanned, view }
    : folder === null
      ? null
      : { kind: 'folder', accountIds: spanned, folder };
  const scopes = isActive && scope && isElsewhere === false ? [scope] : [];
  const { headers, status, hasMore, ends } = useFeeds({ scopes, query, visibleEnd, reloadNonce });
  const stableRows = useStableRows(headers, now);
  const rows = useMemo(
    () => (view === 'snoozed' ? withWakeTimes(stableRows, headers, now) : stableRows),
    [view, stableRows, headers, now],
  );
  const total = useThreadCount(scopes[0] ?? null, query, headers, reloadNonce);

  if (!isActive) return { ...NOTHING, status: 'idle' };
  if (isElsewhere) return { ...NOTHING, status: 'error', notice: platformFoldersNotOnDevice() };
  return { rows, headers, status: isElsewhere === null ? 'loading' : status, notice: null, hasMore, ends, total };
}

/** Whether the mailbox lies in the cloud and was never synchronised here. Null until that is known. */
function useMissingCopy(accountId: AccountId | null, reloadNonce: number): boolean | null {
  const cloudId = isPlatformAccountId(accountId) ? accountId : null;
  const [found, setFound] = useState<{ accountId: AccountId; isMissing: boolean } | null>(null);
  useEffect(() => {
    if (cloudId === null) return undefined;
    let isWanted = true;
    const tell = (isMissing: boolean) => isWanted && setFound({ accountId: cloudId, isMissing });
    getBridge()
      .live.foldersForAccount(cloudId)
      .then(
        (folders) => tell(folders.length === 0),
        // The list itself fails then, and says so.
        () => tell(false),
      );
    return () => {
      isWanted = false;
    };
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- whoever reloads the list wants to know it anew
  }, [cloudId, reloadNonce]);
  if (cloudId === null) return false;
  return found?.accountId === cloudId ? found.isMissing : null;
}
