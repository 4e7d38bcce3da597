/** The Inbox of the mailboxes in scope: those of this computer and those of the cloud in one list. */
import { useEffect, useMemo } from 'react';
import { useDataSource, useMockFallbackAllowed } from '../../../data/live/DataSourceProvider.tsx';
import { orderOf } from '../../../data/live/listRules.ts';
import type { AccountId } from '../../../engine/accounts.ts';
import type { ThreadHeader } from '../../../engine/mail.ts';
import {
  aggregateLoadStatus,
  CLASSIC_PAGE_SIZE,
  isPlatformAccountId,
  type AccountLoadStatus,
  type AccountLoadStatuses,
  type ReadFailureKind,
} from '../accountLoad.ts';
import type { ThreadRowVM } from '../../message/viewModels.ts';
import { demonstrationHeaders, isInDemonstrationBrief } from './demonstrationMail.ts';
import { publishPlatformInbox } from './inboxPager.ts';
import { useUnifiedLocalInbox } from './localInbox.ts';
import { mergeHeadersByRecency } from './mergedFeeds.ts';
import { useStableRows } from './stableRows.ts';
import { passesQuery, useReload, type ListEnds, type ListQuery, type ListWindow } from './useFeeds.ts';
import { usePlatformInbox } from './usePlatformInbox.ts';

export interface ClassicRows {
  all: readonly ThreadRowVM[];
  headers: readonly ThreadHeader[];
  /** The few that stand out above the list. Real mail has none. */
  brief: readonly ThreadRowVM[];
  status: AccountLoadStatus;
  statusByAccount: AccountLoadStatuses;
  failureKindByAccount: Readonly<Record<AccountId, ReadFailureKind>>;
  hasMore: boolean;
  /** Absent while some of it comes from the cloud, which tells its newest mail alone. */
  ends: ListEnds | undefined;
  /**
   * Asks the cloud alone, although `hasMore` also counts the mail of this computer.
   */
  loadMore(): Promise<void>;
}

/**
 * One object for all renders; a new one each time would have the headers worked out again.
 */
const NO_QUERY: ListQuery = {};

export function useClassicRows(
  activeAccountId?: AccountId | null,
  scopeAccountIds?: readonly AccountId[],
  searchText = '',
  { now, ...window }: ListWindow & { now?: number } = {},
): ClassicRows {
  const sourceAccountId = useDataSource()?.accountId;
  const mayDemonstrate = useMockFallbackAllowed();
  // A given scope comes first, then the active account, then that of the data source. With none of
  // them the scope is empty.
  const alone = activeAccountId ?? sourceAccountId;
  const accountIds = scopeAccountIds ?? (alone === undefined ? [] : [alone]);
  const local = useUnifiedLocalInbox(accountIds, undefined, window);
  const cloud = usePlatformInbox(accountIds, searchText);

  const hasNoReader = local.status === 'idle' || local.status === 'error';
  // Demonstration mail stands in only where it is allowed, no local reader delivers and no cloud
  // mailbox takes part.
  const isDemonstration = mayDemonstrate && hasNoReader && !cloud.active;
  const { query = NO_QUERY, visibleEnd = 0, reloadNonce = 0 } = window;
  useReload(cloud.refresh, reloadNonce);
  // The local reader was given the query with the window, so only the cloud's headers are filtered
  // here. `filter` makes a new array, which is why sorting it in place leaves the cloud's own list
  // as it was. Cloud mail alone keeps its order unless a sort is asked for; a merged list needs
  // one order for both sides.
  const headers = useMemo(() => {
    if (isDemonstration) return demonstrationHeaders();
    if (!cloud.active) return local.headers;
    const passing = cloud.headers.filter((header) => passesQuery(query, header));
    if (!local.active) return query.sort ? passing.sort(orderOf(query.sort)) : passing;
    return mergeHeadersByRecency(
      new Map([
        ['local', local.headers],
        ['cloud', passing],
      ]),
      orderOf(query.sort),
    );
  }, [isDemonstration, local.active, local.headers, cloud.active, cloud.headers, query]);

  // While a folder is open, nothing is read here; what was published stands.
  const ownCloudId =
    isPlatformAccountId(activeAccountId) && accountIds.includes(activeAccountId) ? activeAccountId : null;
  // The scope may hold several cloud mailboxes, so only the headers of the open one are published
  // under its id.
  useEffect(() => {
    if (ownCloudId === null) return;
    publishPlatformInbox(
      ownCloudId,
      cloud.headers.filter(({ account_id }) => account_id === ownCloudId),
    );
  }, [ownCloudId, cloud.headers]);

  // True once less than a page is left below the visible end. If a page were 50 rows, a list of
  // 120 would be near its end from row 71 on, as 71 + 50 is more than 120. A list shorter than a
  // page is near its end from the start.
  const isNearEnd = visibleEnd + CLASSIC_PAGE_SIZE > headers.length;
  const { loadMore, hasMore: hasMoreInCloud } = cloud;
  // After a page has come, both flags may still be true, for instance when the query let few of
  // its headers pass. The grown length of the list then starts the next request.
  useEffect(() => {
    if (hasMoreInCloud && isNearEnd) void loadMore();
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- one page may not reach far enough
  }, [hasMoreInCloud, isNearEnd, loadMore, headers.length]);

  const all = useStableRows(headers, now, isDemonstration ? isInDemonstrationBrief : undefined);
  // Where both sides name an account, the cloud's status wins.
  const statusByAccount = { ...local.statusByAccount, ...cloud.statusByAccount };
  return {
    all,
    headers,
    brief: useMemo(() => all.filter(({ inBrief }) => inBrief), [all]),
    status: isDemonstration ? 'loaded' : aggregateLoadStatus(accountIds, statusByAccount),
    statusByAccount,
    failureKindByAccount: cloud.failureKindByAccount,
    hasMore: local.hasMore || cloud.hasMore,
    ends: cloud.active ? undefined : local.ends,
    loadMore: cloud.loadMore,
  };
}
