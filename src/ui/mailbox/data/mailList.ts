/**
 * The one way to read a list, whatever is open: an Inbox, a folder or a view, of one mailbox or of several. The store of
 * this computer has them all but the Inboxes of mailboxes in the cloud, which are read there.
 */
import { useCallback, useEffect, useMemo, useState } from 'react';
import { useDataSource, useMockFallbackAllowed } from '../../../data/live/DataSourceProvider.tsx';
import { orderOf } from '../../../data/live/listRules.ts';
import { INBOX_FOLDER_KEY, type ThreadListScope, type ThreadView } from '../../../data/threadLists.ts';
import type { AccountId } from '../../../engine/accounts.ts';
import type { ThreadHeader } from '../../../engine/mail.ts';
import { getBridge } from '../../bridge/bridge.ts';
import type { ThreadRowVM } from '../../message/viewModels.ts';
import {
  aggregateLoadStatus,
  CLASSIC_PAGE_SIZE,
  isPlatformAccountId,
  isReadInCloud,
  type AccountLoadStatus,
  type AccountLoadStatuses,
  type ReadFailureKind,
} from '../accountLoad.ts';
import { isMergedRoleItem, type MergedFolderRead } from '../folders/folderModel.ts';
import { whyNoFolders } from '../folders/unifiedFolders.ts';
import type { ListScopeSelection } from '../listScope.ts';
import { demonstrationHeaders, isInDemonstrationBrief } from './demonstrationMail.ts';
import { publishPlatformInbox } from './inboxPager.ts';
import { mergeHeadersByRecency } from './mergedFeeds.ts';
import { createRowKeeper } from './rowKeeper.ts';
import { withWakeTimes } from './snoozedRows.ts';
import { useStableRows } from './stableRows.ts';
import { useThreadCount } from './threadCount.ts';
import { passesQuery, useFeeds, useReload, type ListEnds, type ListQuery, type ListWindow } from './useFeeds.ts';
import { usePlatformInbox } from './usePlatformInbox.ts';

/** Lists of the store, shown as one. */
interface ListedMail {
  scopes: readonly ThreadListScope[];
  /** Whose Inbox it is. Those of them that lie in the cloud have no scope. */
  inboxOf?: readonly AccountId[];
}

interface ListOptions extends ListWindow {
  now?: number | undefined;
  activeAccountId?: AccountId | null | undefined;
  /** What is looked for in the cloud's mailboxes, which are searched there. */
  searchText?: string | undefined;
}

export interface CloudSearch {
  /** Follows what is typed a moment later. */
  term: string;
  isOver: boolean;
  mailboxes: number;
}

export interface MailList {
  /** In the order in which they are shown. */
  rows: readonly ThreadRowVM[];
  /** What the rows were made of; the same array while nothing changes. */
  headers: readonly ThreadHeader[];
  /** The few above the list; only demonstration mail has any. */
  brief: readonly ThreadRowVM[];
  status: AccountLoadStatus;
  statusByAccount: AccountLoadStatuses;
  failureKindByAccount: Readonly<Record<AccountId, ReadFailureKind>>;
  /** The mailboxes whose older mail could not be read, and why. That is tried again. */
  restFailureByAccount: Readonly<Record<AccountId, ReadFailureKind>>;
  notice: string | null;
  /** Null when nobody could count. */
  total: number | null;
  hasMore: boolean;
  /** Absent while some of it comes from the cloud, which tells its newest mail alone. */
  ends?: ListEnds | undefined;
  /** Absent without mailboxes that are searched in the cloud. */
  cloudSearch?: CloudSearch | undefined;
  /** Of the cloud's mailboxes. What is on this computer comes as far as someone looks. */
  loadMore(): Promise<void>;
  /** Reads on where that has failed. */
  retryRest(): Promise<void>;
}

/** Of the cloud's mailboxes so many are read before they come into view. */
const ROWS_AHEAD = CLASSIC_PAGE_SIZE / 2;

const NOTHING: readonly never[] = [];
const NO_MAIL: ListedMail = { scopes: NOTHING };
const NO_QUERY: ListQuery = {};

const inOneFolder = ({ accountId, folder }: MergedFolderRead): ThreadListScope => ({
  kind: 'folder',
  accountIds: [accountId],
  folder,
});

function inboxList(accountIds: readonly AccountId[]): ListedMail {
  const onComputer = accountIds.filter((id) => !isReadInCloud(id)).sort((a, b) => (a < b ? -1 : 1));
  return {
    scopes: onComputer.map((accountId) => inOneFolder({ accountId, folder: INBOX_FOLDER_KEY })),
    inboxOf: accountIds,
  };
}

/** A view may span several mailboxes. */
interface SpannedView {
  view?: ThreadView | undefined;
  accountIds?: readonly AccountId[] | undefined;
}

function folderOrView(
  accountId: AccountId,
  folder: string | null,
  { view, accountIds: spanned = NOTHING }: SpannedView = {},
): ListedMail {
  const accountIds = spanned.length > 0 ? [...spanned] : [accountId];
  if (view) return { scopes: [{ kind: 'view', accountIds, view }] };
  return folder === null ? NO_MAIL : { scopes: [{ kind: 'folder', accountIds, folder }] };
}

function useList({ scopes: wanted, inboxOf }: ListedMail, options: ListOptions): MailList {
  const { query = NO_QUERY, visibleEnd = 0, reloadNonce = 0, now, activeAccountId, searchText } = options;
  const isMissing = useMissingCopy(wanted, reloadNonce);
  const scopes = isMissing === false ? wanted : NOTHING;
  const stored = useFeeds({ scopes, query, visibleEnd, reloadNonce });
  const cloud = usePlatformInbox(inboxOf ?? NOTHING, searchText);
  useReload(cloud.refresh, reloadNonce);

  const statusByAccount: AccountLoadStatuses =
    isMissing === false
      ? { ...stored.statusByAccount, ...cloud.statusByAccount }
      : { [wanted[0]!.accountIds[0]!]: isMissing ? 'error' : 'loading' };
  const hasNoReader = stored.status === 'idle' || stored.status === 'error';
  const mayDemonstrate = useMockFallbackAllowed();
  const isDemonstration = mayDemonstrate && inboxOf !== undefined && hasNoReader && !cloud.active;

  const hasStored = scopes.length > 0;
  const read = useMemo(() => {
    if (isDemonstration) return demonstrationHeaders();
    if (!cloud.active) return stored.headers;
    const passing = cloud.headers.filter((header) => passesQuery(query, header));
    if (!hasStored) return query.sort ? passing.sort(orderOf(query.sort)) : passing;
    return mergeHeadersByRecency(
      new Map([
        ['local', stored.headers],
        ['cloud', passing],
      ]),
      orderOf(query.sort),
    );
  }, [isDemonstration, hasStored, stored.headers, cloud.active, cloud.headers, query]);

  const [keeper] = useState(createRowKeeper);
  // The cloud’s rows follow what is typed a moment later, and none of those before may stay among what is found.
  const listKey = JSON.stringify([inboxOf ?? wanted, query, cloud.search]);
  const waitsFor = Object.keys(statusByAccount)
    .filter((id) => statusByAccount[id] === 'loading')
    .join();
  const headers = useMemo(
    () => keeper.take(read, listKey, waitsFor.split(','), orderOf(query.sort)),
    [keeper, read, listKey, waitsFor, query.sort],
  );

  // While a folder is open, nothing is read here; what was published stands.
  const ownCloudId =
    isPlatformAccountId(activeAccountId) && inboxOf?.includes(activeAccountId) ? activeAccountId : null;
  useEffect(() => {
    if (ownCloudId === null) return;
    publishPlatformInbox(
      ownCloudId,
      cloud.headers.filter(({ account_id }) => account_id === ownCloudId),
    );
  }, [ownCloudId, cloud.headers]);

  // The quieter one of two mailboxes may lack letters far above the last row of the other.
  const { loadMore, hasMore: hasMoreInCloud, knownUntil } = cloud;
  const soonInView = headers[visibleEnd + ROWS_AHEAD];
  const isSorted = query.sort !== undefined && query.sort !== 'date';
  const mayLack = knownUntil !== null && (!soonInView || (!isSorted && soonInView.last_message_at < knownUntil));
  useEffect(() => {
    if (mayLack) void loadMore();
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- one page may not reach far enough
  }, [mayLack, loadMore, cloud.headers]);

  const stableRows = useStableRows(headers, now, isDemonstration ? isInDemonstrationBrief : undefined);
  const isSnoozed = wanted[0]?.kind === 'view' && wanted[0].view === 'snoozed';
  const rows = useMemo(
    () => (isSnoozed ? withWakeTimes(stableRows, headers, now) : stableRows),
    [isSnoozed, stableRows, headers, now],
  );
  return {
    rows,
    headers,
    brief: useMemo(() => (isDemonstration ? rows.filter(({ inBrief }) => inBrief) : NOTHING), [isDemonstration, rows]),
    status: isDemonstration ? 'loaded' : aggregateLoadStatus(Object.keys(statusByAccount), statusByAccount),
    statusByAccount,
    failureKindByAccount: cloud.failureKindByAccount,
    restFailureByAccount: cloud.restFailureByAccount,
    notice: isMissing ? whyNoFolders(wanted[0]!.accountIds[0]!) : null,
    total: useThreadCount(cloud.active ? null : countedScope(scopes), query, headers, reloadNonce),
    hasMore: stored.hasMore || hasMoreInCloud,
    ends: cloud.active ? undefined : stored.ends,
    cloudSearch: cloud.active
      ? {
          term: cloud.search,
          isOver: cloud.status !== 'loading',
          mailboxes: Object.keys(cloud.statusByAccount).length,
        }
      : undefined,
    loadMore,
    retryRest: cloud.retryRest,
  };
}

/** The store counts several mailboxes at once. What lies in the cloud it cannot count. */
function countedScope([first, ...others]: readonly ThreadListScope[]): ThreadListScope | null {
  if (!first || others.length === 0) return first ?? null;
  const accountIds = [first, ...others].flatMap((scope) => scope.accountIds);
  return accountIds.some(isReadInCloud) ? null : { ...first, accountIds };
}

/**
 * Whether the list is of one mailbox alone that lies in the cloud and was never synchronised here. Null until that is
 * known.
 */
function useMissingCopy(scopes: readonly ThreadListScope[], reloadNonce: number): boolean | null {
  const [accountId, ...others] = scopes.flatMap((scope) => scope.accountIds);
  const cloudId = others.length === 0 && isReadInCloud(accountId) ? accountId : null;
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

export interface MailListRequest extends Omit<ListOptions, 'reloadNonce'> {
  /** The mailboxes in scope. */
  accountIds: readonly AccountId[];
  /** Null for the Inbox. */
  selection: ListScopeSelection | null;
}

/** What the user has chosen to see. */
export function useMailList({ accountIds, selection, ...options }: MailListRequest): MailList & { reload(): void } {
  const [reloadNonce, setReloadNonce] = useState(0);
  const reload = useCallback(() => setReloadNonce((before) => before + 1), []);
  const listed = selection ? listedIn(selection, options.activeAccountId ?? '') : inboxList(accountIds);
  return { ...useList(listed, { ...options, reloadNonce }), reload };
}

function listedIn({ item, accountId, view }: ListScopeSelection, activeAccountId: AccountId): ListedMail {
  if (isMergedRoleItem(item)) return { scopes: item.mergedReads.map(inOneFolder) };
  return folderOrView(accountId ?? activeAccountId, item.role, view);
}

/** The Inboxes of the mailboxes in scope; without any named, that of the page's live source. */
export function useClassicRows(
  activeAccountId?: AccountId | null,
  scopeAccountIds?: readonly AccountId[],
  searchText?: string,
  options?: ListWindow & { now?: number },
): Omit<MailList, 'rows'> & { all: MailList['rows'] } {
  const source = useDataSource(!activeAccountId && !scopeAccountIds);
  const alone = activeAccountId ?? source?.accountId;
  const listed = inboxList(scopeAccountIds ?? (alone === undefined ? [] : [alone]));
  const { rows: all, ...list } = useList(listed, { ...options, activeAccountId, searchText });
  return { all, ...list };
}

/** Those of this computer alone. `skipAccountId` is served already. */
export function useUnifiedLocalInbox(scopeAccountIds: readonly AccountId[], skipAccountId?: AccountId) {
  const { scopes } = inboxList(scopeAccountIds.filter((accountId) => accountId !== skipAccountId));
  const feeds = useFeeds({ scopes });
  const usedReader = Object.values(feeds.statusByAccount).some((status) => status === 'loaded' || status === 'empty');
  return { ...feeds, active: scopes.length > 0, usedReader };
}

export interface ScopedListOptions extends Omit<ListWindow, 'reloadNonce'>, SpannedView {
  now?: number;
}

/** One folder or one view. */
export function useFolderThreads(
  accountId: AccountId,
  folder: string | null,
  isActive: boolean,
  reloadNonce = 0,
  options: ScopedListOptions = {},
): MailList {
  return useList(isActive ? folderOrView(accountId, folder, options) : NO_MAIL, { ...options, reloadNonce });
}

/** The lists of one role, such as "Sent", of several mailboxes as one. */
export function useMergedRoleThreads(
  reads: readonly MergedFolderRead[],
  isActive: boolean,
  reloadNonce = 0,
  options: Omit<ScopedListOptions, keyof SpannedView> = {},
): MailList & { failedAccountIds: readonly AccountId[] } {
  const list = useList(isActive ? { scopes: reads.map(inOneFolder) } : NO_MAIL, { ...options, reloadNonce });
  const isFailed = (accountId: AccountId) => list.statusByAccount[accountId] === 'error';
  return { ...list, failedAccountIds: reads.map(({ accountId }) => accountId).filter(isFailed) };
}
