/** Ties the lists of one or more mailboxes to a view's life. */
import { useEffect, useMemo, useRef, useSyncExternalStore } from 'react';
import { orderOf, passesFilter } from '../../../data/live/listRules.ts';
import type { ThreadListScope, ThreadQueryOptions } from '../../../data/threadLists.ts';
import type { AccountId } from '../../../engine/accounts.ts';
import type { ThreadHeader } from '../../../engine/mail.ts';
import { getBridge } from '../../bridge/bridge.ts';
import { aggregateLoadStatus, type AccountLoadStatus, type AccountLoadStatuses } from '../accountLoad.ts';
import { createFeedShelf, type FeedShelf } from './feedShelf.ts';
import { createJointFeed } from './jointFeed.ts';
import { createMergedFeeds } from './mergedFeeds.ts';
import { createThreadFeed } from './threadFeed.ts';
import { createTwoEndedFeeds, type TwoEndedFeeds } from './twoEndedFeeds.ts';

export interface ListQuery extends Pick<ThreadQueryOptions, 'filter' | 'sort'> {
  /** Of each mailbox. */
  vipEmails?: Readonly<Record<AccountId, readonly string[]>>;
}

export interface ListWindow {
  /** The row after the last one in view; of a list from its end, counted from there. */
  visibleEnd?: number;
  /** Another number reads the list again. */
  reloadNonce?: number;
  query?: ListQuery;
}

export interface FeedsRequest extends ListWindow {
  scopes: readonly ThreadListScope[];
}

/** Which end of a long list the rows reach that are here. */
export interface ListEnds extends Pick<TwoEndedFeeds, 'goTo'> {
  isFromEnd: boolean;
}

export interface Feeds {
  headers: readonly ThreadHeader[];
  status: AccountLoadStatus;
  statusByAccount: AccountLoadStatuses;
  hasMore: boolean;
  ends: ListEnds;
  refresh(): void;
}

/** What is in the list, whatever its order. Addresses matter only where they narrow it. */
export const narrowingOf = (
  { filter, vipEmails = {} }: ListQuery,
  accountIds: readonly AccountId[],
): ThreadQueryOptions => ({
  ...(filter && { filter }),
  ...(filter === 'vip' && { vipEmails: accountIds.flatMap((accountId) => vipEmails[accountId] ?? []) }),
});

/** What the mailboxes' store is asked for. */
const queryOf = (query: ListQuery, accountIds: readonly AccountId[]): ThreadQueryOptions => ({
  ...narrowingOf(query, accountIds),
  ...(query.sort && { sort: query.sort }),
});

export const passesQuery = (query: ListQuery, header: ThreadHeader): boolean =>
  !query.filter || passesFilter(narrowingOf(query, [header.account_id]), header);

export function useFeeds({ scopes, query = {}, visibleEnd = 0, reloadNonce = 0 }: FeedsRequest): Feeds {
  // The same lists in a new array are the same lists.
  const key = JSON.stringify(scopes.map((scope) => ({ scope, options: queryOf(query, scope.accountIds) })));
  const { sort } = query;
  const { live } = getBridge();
  const shelf = shelfOf(live);
  const openFrom = (fromEnd: boolean) => {
    const wanted = JSON.parse(key) as WantedList[];
    if (fromEnd) for (const { options } of wanted) options.fromEnd = true;
    const open = ({ scope, options }: WantedList) => createThreadFeed(live, scope, options);
    const openEach = () =>
      createMergedFeeds(
        new Map(wanted.map((list) => [list.scope.accountIds[0]!, open(list)])),
        orderOf(sort, wanted[0]?.scope, fromEnd),
      );
    const joint = jointListOf(wanted);
    return joint ? createJointFeed(open(joint), joint.scope.accountIds, openEach) : openEach();
  };
  const feeds = shelf.get(key, () => createTwoEndedFeeds(openFrom));
  const { headers, hasMore, isFromEnd, ...known } = useSyncExternalStore(feeds.subscribe, feeds.snapshot);

  useEffect(() => shelf.open(key, feeds), [shelf, key, feeds]);
  // What was in view of the list before says nothing of this one.
  const end = Math.min(visibleEnd, headers.length);
  // oxlint-disable-next-line react/exhaustive-effect-dependencies -- from its other end it is another list
  useEffect(() => feeds.showUpTo(end), [feeds, end, isFromEnd]);
  useReload(feeds.reload, reloadNonce);

  // What one read gives of several mailboxes stands under the first of them.
  const statusByAccount = Object.fromEntries(
    scopes.flatMap(({ accountIds }) => accountIds.map((id) => [id, known.statusByAccount[accountIds[0]!]!])),
  );
  return {
    headers,
    status: aggregateLoadStatus(Object.keys(statusByAccount), statusByAccount),
    statusByAccount,
    hasMore,
    ends: useMemo(() => ({ isFromEnd, goTo: feeds.goTo }), [isFromEnd, feeds]),
    refresh: feeds.reload,
  };
}

const shelves = new WeakMap<object, FeedShelf>();

/** One for each bridge, whose lists they are. */
function shelfOf(live: object): FeedShelf {
  const shelf = shelves.get(live) ?? createFeedShelf();
  shelves.set(live, shelf);
  return shelf;
}

interface WantedList {
  scope: ThreadListScope;
  options: ThreadQueryOptions;
}

/** The one list that holds them all, if the store has it. */
function jointListOf(wanted: readonly WantedList[]): WantedList | undefined {
  const [first, ...others] = wanted;
  if (first?.scope.kind !== 'folder' || others.length === 0) return undefined;
  const kindOf = ({ scope, options }: WantedList) => JSON.stringify([scope.kind === 'folder' && scope.folder, options]);
  if (others.some((list) => kindOf(list) !== kindOf(first))) return undefined;
  return { ...first, scope: { ...first.scope, accountIds: wanted.flatMap(({ scope }) => scope.accountIds) } };
}

/** Not for the number that it begins with: that is the first read. */
export function useReload(reload: () => void, nonce: number): void {
  const readFor = useRef(nonce);
  useEffect(() => {
    if (readFor.current === nonce) return;
    readFor.current = nonce;
    reload();
  }, [reload, nonce]);
}
