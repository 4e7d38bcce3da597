/*
 * Turns the mailboxes that are read through the cloud into one inbox for a React view. The ids in
 * scope and the rested search text make a key, and a new key makes a new inbox over memory shared
 * by all inboxes of the same bridge. While there is such a mailbox, an effect begins the inbox,
 * then opens it and ties it to news, sign-ins and route changes. Its snapshot is folded into
 * merged headers, statuses and failures, which go to the caller, while the row count and the way
 * to load more are also published as the unified pager.
 */
import { useEffect, useMemo, useState, useSyncExternalStore } from 'react';
import type { AccountId } from '../../../engine/accounts.ts';
import type { ThreadHeader } from '../../../engine/mail.ts';
import { getBridge } from '../../bridge/bridge.ts';
import { reportCloudAnswer } from '../../readThroughSignal.ts';
import { onSignInChange } from '../../tavrenSession/tavrenSession.ts';
import {
  aggregateLoadStatus,
  isReadInCloud,
  type AccountLoadStatus,
  type AccountLoadStatuses,
  type ReadFailureKind,
} from '../accountLoad.ts';
import { useForegroundRefreshNonce } from './foregroundRefresh.ts';
import { followInboxNews } from './inboxNews.ts';
import { publishInboxPager } from './inboxPager.ts';
import { SEARCH_AFTER_MS } from './listSearch.ts';
import { mergeHeadersByRecency } from './mergedFeeds.ts';
import { createPlatformInbox, type KnownInboxes, type PlatformPageRequest, type RecentReads } from './platformInbox.ts';
import { useReload } from './useFeeds.ts';

export interface PlatformInbox {
  /** Some mailbox in scope is read through the cloud. */
  active: boolean;
  /** What they are searched for, a moment after it was typed. */
  search: string;
  headers: readonly ThreadHeader[];
  status: AccountLoadStatus;
  statusByAccount: AccountLoadStatuses;
  /**
   * Holds only mailboxes whose status is an error and whose kind of failure is known, so a missing
   * id does not prove a good read.
   */
  failureKindByAccount: Readonly<Record<AccountId, ReadFailureKind>>;
  /**
   * True as soon as one mailbox has more, also when reading its rest has failed.
   */
  hasMore: boolean;
  /** Among older rows some may be missing that can be read by now. Null where there are none. */
  knownUntil: string | null;
  /** The mailboxes that could not be read to their end, and why. */
  restFailureByAccount: Readonly<Record<AccountId, ReadFailureKind>>;
  refresh(): void;
  loadMore(): Promise<void>;
  retryRest(): Promise<void>;
}

/**
 * Sorts behind texts that begin with a digit, so it wins as the latest end where a mailbox gives
 * no date.
 */
const AFTER_ANY_DATE = '~';

export function usePlatformInbox(scopeAccountIds: readonly AccountId[], searchText = ''): PlatformInbox {
  const search = useRestingText(searchText.trim());
  // The filter makes a copy, so sorting leaves the caller's array alone. Scopes of [b, a] and [a,
  // b] give the same key and keep the same inbox.
  const key = JSON.stringify([scopeAccountIds.filter(isReadInCloud).sort(), search]);
  const { accountIds, inbox } = useMemo(() => {
    // Read back from the key, so that the memo hangs on one string and not on the identity of an
    // array.
    const [accountIds, search] = JSON.parse(key) as [AccountId[], string];
    const { live } = getBridge();
    const ports = {
      listThreads: (request: PlatformPageRequest) => live.platformListThreads(request),
      reportResult: reportCloudAnswer,
    };
    return { accountIds, inbox: createPlatformInbox(ports, accountIds, search, ...knownTo(live)) };
  }, [key]);
  const { mailboxes, isLoadingMore } = useSyncExternalStore(inbox.subscribe, inbox.snapshot);
  const active = accountIds.length > 0;
  const { nonce, refresh } = useForegroundRefreshNonce(active);
  useEffect(() => {
    // Without a cloud mailbox nothing is begun and nobody is listened to.
    if (!active) return undefined;
    inbox.begin();
    const endings = [
      inbox.open(),
      followInboxNews(inbox),
      onSignInChange((isSignedIn) => isSignedIn && inbox.refresh()),
      // From now on it is read from somewhere else.
      getBridge().live.onAccountRoutesChanged(inbox.refresh),
    ];
    return () => endings.forEach((end) => end());
  }, [inbox, active]);
  useReload(inbox.refresh, nonce);

  const known = useMemo(() => {
    const all = Object.entries(mailboxes);
    const failures = all.flatMap(([id, { status, failureKind }]) =>
      status === 'error' && failureKind ? [[id, failureKind] as const] : [],
    );
    const restFailures = all.flatMap(([id, { restFailure }]) => (restFailure ? [[id, restFailure] as const] : []));
    // Each mailbox with more to read tells how far it is known, unless its rest failed. One
    // without rows or without a date counts as the tilde. The latest end is taken: of March and
    // May it is May, and a tilde beats both.
    const ends = all.flatMap(([, { hasMore, restFailure, headers, knownUntil }]) =>
      hasMore && !restFailure ? [(headers.length > 0 && knownUntil) || AFTER_ANY_DATE] : [],
    );
    return {
      knownUntil: ends.sort().at(-1) ?? null,
      restFailureByAccount: Object.fromEntries(restFailures),
      headers: mergeHeadersByRecency(new Map(all.map(([id, { headers }]) => [id, headers]))),
      statusByAccount: Object.fromEntries(all.map(([id, { status }]) => [id, status])),
      failureKindByAccount: Object.fromEntries(failures),
      hasMore: all.some(([, { hasMore }]) => hasMore),
    };
  }, [mailboxes]);

  const loaded = known.headers.length;
  useEffect(() => {
    const { loadMore } = inbox;
    publishInboxPager(
      'unified',
      active ? { loaded, hasMore: known.hasMore, loadingMore: isLoadingMore, loadMore } : null,
    );
  }, [inbox, active, loaded, known.hasMore, isLoadingMore]);
  // Kept apart from the effect above, whose changes would otherwise withdraw the pager for a
  // moment each time. This one clears it only when the view goes.
  useEffect(() => () => publishInboxPager('unified', null), []);

  const status = aggregateLoadStatus(accountIds, known.statusByAccount);
  return { active, search, ...known, status, refresh, loadMore: inbox.loadMore, retryRest: inbox.retryRest };
}

const inboxesOf = new WeakMap<object, [KnownInboxes, RecentReads]>();

/** One for each bridge, whose mailboxes they are. */
function knownTo(live: object): [KnownInboxes, RecentReads] {
  // Inboxes for other scopes or searches on the same bridge get these same two maps. The weak key
  // lets them go together with the bridge.
  const known: [KnownInboxes, RecentReads] = inboxesOf.get(live) ?? [new Map(), new Map()];
  inboxesOf.set(live, known);
  return known;
}

/** Nobody asks the cloud for each letter. An emptied search ends at once. */
function useRestingText(text: string): string {
  const [resting, setResting] = useState(text);
  useEffect(() => {
    // Each keystroke clears the timer before it, so of “in” and “inv” typed quickly only “inv”
    // comes to rest.
    const timer = setTimeout(() => setResting(text), SEARCH_AFTER_MS);
    return () => clearTimeout(timer);
  }, [text]);
  // While text is being typed the former rested text still holds. An empty text wins here without
  // waiting for the timer.
  return text && resting;
}
