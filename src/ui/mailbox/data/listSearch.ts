/** The search in the list: what is loaded answers with the key press, the whole mailbox a moment later. */
import { useEffect, useMemo, useSyncExternalStore } from 'react';
import type { SubscribeEngineEvents } from '../../../data/live/dataSource.ts';
import { folderPredicate, isThrownAway, orderOf } from '../../../data/live/listRules.ts';
import type { LiveHybridSearchResult, SearchRequest } from '../../../data/readerPort.ts';
import { filterHeadersByQuery } from '../../../data/search/matchThreads.ts';
import { parseSearchQuery } from '../../../data/search/searchQuery.ts';
import type { AccountId } from '../../../engine/accounts.ts';
import type { EventOf } from '../../../engine/events.ts';
import type { ThreadHeader } from '../../../engine/mail.ts';
import { getBridge } from '../../bridge/bridge.ts';
import { createStore } from '../../createStore.ts';
import { isReadInCloud } from '../accountLoad.ts';
import type { ListScopeSelection } from '../listScope.ts';
import type { CloudSearch } from './mailList.ts';
import type { ThreadRowVM } from '../../message/viewModels.ts';
import {
  MOST_FOUND,
  SEARCH_UNAVAILABLE,
  searchRequestOf,
  searchScopeLine,
  searchScopeOf,
  type ClassicSearchScope,
} from './searchScope.ts';
import { useStableRows } from './stableRows.ts';
import { passesQuery, type ListQuery } from './useFeeds.ts';

export const SEARCH_AFTER_MS = 250;
/** A first synchronisation has news all the time. */
export const NEWS_AFTER_MS = 1500;

export interface SearchAnswer {
  term: string;
  scopeKey: string;
  headers: readonly ThreadHeader[];
  /** Those of them that are no longer where they were found, and may be taken back. */
  gone: ReadonlySet<string>;
  /** Those that had been thrown away when they were found. */
  binned: ReadonlySet<string>;
  warning: string | null;
}

export interface SearchState {
  answer: SearchAnswer | null;
  /** It could not be looked for. */
  failedTerm: string | null;
}

export interface ListSearchPorts {
  search(request: SearchRequest): Promise<LiveHybridSearchResult>;
  onEngineEvent: SubscribeEngineEvents;
}

export const scopeKeyOf = (scope: ClassicSearchScope | null): string => JSON.stringify(scope);

export function createListSearch({ search, onEngineEvent }: ListSearchPorts) {
  const { snapshot, subscribe, set } = createStore<SearchState>({ answer: null, failedTerm: null });

  return {
    snapshot,
    subscribe,
    clear(): void {
      const { answer, failedTerm } = snapshot();
      if (answer || failedTerm !== null) set({ answer: null, failedTerm: null });
    },
    /** Ends with the function that it returns: what comes later is not heard. */
    run(term: string, scope: ClassicSearchScope): () => void {
      let isWanted = true;
      const scopeKey = scopeKeyOf(scope);
      const request = searchRequestOf(scope, term);
      const near = { ...request, localOnly: true };
      /** With what came since. The server may have been asked before. */
      let latest: readonly ThreadHeader[] = [];
      const show = ({ headers, serverWarning }: LiveHybridSearchResult) => {
        if (!isWanted) return;
        const before = new Map(snapshot().answer?.headers.map((header) => [header.thread_id, header]));
        const kept = union(headers, latest).map((header) => keepSame(before.get(header.thread_id), header));
        const binned = new Set(kept.filter(isThrownAway).map(({ thread_id }) => thread_id));
        set({
          answer: { term, scopeKey, headers: kept, gone: new Set(), binned, warning: serverWarning ?? null },
          failedTerm: null,
        });
      };
      const ask = async () => {
        // Only a search through one whole mailbox also asks its server, which may take long.
        const isInTwoSteps = !request.folder && !request.accountIds;
        const whole = isInTwoSteps ? search(near).then(show) : undefined;
        const [here, all] = await Promise.allSettled([whole, search(request)]);
        if (all.status === 'fulfilled') show(all.value);
        else if (isWanted && !(isInTwoSteps && here.status === 'fulfilled')) set({ answer: null, failedTerm: term });
      };
      const timer = setTimeout(() => void ask(), SEARCH_AFTER_MS);

      const takeIn = async () => {
        news = undefined;
        // Where it fails, the next news asks again.
        const found = await search(near).catch(() => undefined);
        if (!isWanted || !found) return;
        latest = found.headers;
        const { answer, failedTerm } = snapshot();
        if (answer?.term !== term || answer.scopeKey !== scopeKey) return;
        const headers = union(answer.headers, latest);
        const added = headers.slice(answer.headers.length);
        if (added.length === 0) return;
        const binned = new Set([...answer.binned, ...added.filter(isThrownAway).map(({ thread_id }) => thread_id)]);
        set({ answer: { ...answer, headers, binned }, failedTerm });
      };
      let news: ReturnType<typeof setTimeout> | undefined;
      const stopHearing = onEngineEvent((event) => {
        const isNews = event.event === 'delta' && event.added.length + event.updated.length > 0;
        if (isNews && scope.accountIds.includes(event.account_id))
          news ??= setTimeout(() => void takeIn(), NEWS_AFTER_MS);
      });
      return () => {
        isWanted = false;
        clearTimeout(timer);
        clearTimeout(news);
        stopHearing();
      };
    },
    /** What was found follows the engine's changes until the function that it returns is called. */
    follow: () =>
      onEngineEvent((event) => {
        const { answer, failedTerm } = snapshot();
        if (event.event === 'mail_erased' && answer) set({ answer: { ...answer, headers: [] }, failedTerm });
        if (event.event !== 'delta' || !answer) return;
        const next = followDelta(answer, event);
        if (next !== answer) set({ answer: next, failedTerm });
      }),
  };
}

const keepSame = (before: ThreadHeader | undefined, header: ThreadHeader): ThreadHeader =>
  before && JSON.stringify(before) === JSON.stringify(header) ? before : header;

/** The same answer where nothing in it changed. */
function followDelta(answer: SearchAnswer, { account_id, added, updated, removed }: EventOf<'delta'>): SearchAnswer {
  const changed = new Map([...added, ...updated].map((header) => [header.thread_id, header]));
  const removedIds = new Set(removed);
  const isTouched = (header: ThreadHeader) =>
    header.account_id === account_id && (changed.has(header.thread_id) || removedIds.has(header.thread_id));
  if (!answer.headers.some(isTouched)) return answer;
  const isInFolder = folderPredicate((JSON.parse(answer.scopeKey) as ClassicSearchScope).folder) ?? (() => true);
  const gone = new Set(answer.gone);
  const headers = answer.headers.map((header) => {
    if (!isTouched(header)) return header;
    const { thread_id: threadId } = header;
    const next = changed.get(threadId);
    if (next && isInFolder(next) && (answer.binned.has(threadId) || !isThrownAway(next))) gone.delete(threadId);
    else gone.add(threadId);
    return next ?? header;
  });
  return { ...answer, headers, gone };
}

export interface ListSearchRequest {
  term: string;
  selection: ListScopeSelection | null;
  accountIds: readonly AccountId[];
  activeAccountId: AccountId | null;
  /** The list's own, which answer until the whole search does, and where it can't. */
  loaded: readonly ThreadHeader[];
  /** The search of those that are in the cloud, which is the list's own. */
  cloudSearch?: CloudSearch | undefined;
  query?: ListQuery;
  now: number;
}

export interface ListSearch {
  /** Null without a search. */
  rows: readonly ThreadRowVM[] | null;
  /** False while only what is loaded was looked through. */
  isComplete: boolean;
  /** No more is to come: also where only what is loaded can be looked through. */
  isOver: boolean;
  warning: string | null;
  /** Also from others than the list's own. */
  isFromAllFolders: boolean;
  /** Where it was looked; null without a search. */
  scopeLine: string | null;
}

const NO_HEADERS: readonly ThreadHeader[] = [];

export function useListSearch(request: ListSearchRequest): ListSearch {
  const { selection, loaded, cloudSearch, query, now } = request;
  const term = request.term.trim();
  const scopeKey = scopeKeyOf(searchScopeOf(selection, request.accountIds, request.activeAccountId));
  const scope = useMemo(() => JSON.parse(scopeKey) as ClassicSearchScope | null, [scopeKey]);
  const search = useMemo(() => createListSearch(getBridge().live), []);
  const { answer, failedTerm } = useSyncExternalStore(search.subscribe, search.snapshot);
  useEffect(() => search.follow(), [search]);
  useEffect(() => (term && scope ? search.run(term, scope) : search.clear()), [search, term, scope]);

  const known = useMemo(
    () => (answer?.scopeKey === scopeKey ? answer.headers.filter((header) => !answer.gone.has(header.thread_id)) : []),
    [answer, scopeKey],
  );
  const isComplete = answer?.scopeKey === scopeKey && answer.term === term;
  const isFoundInCloud = cloudSearch?.term === term;
  const narrowing = JSON.stringify(query ?? {});
  const headers = useMemo(() => {
    if (!term) return NO_HEADERS;
    const wanted = JSON.parse(narrowing) as ListQuery;
    const matching = (headers: readonly ThreadHeader[]) => filterHeadersByQuery(headers, parseSearchQuery(term));
    const found = isComplete ? known : matching(union(known, loaded));
    const inCloud = loaded.filter(({ account_id }) => isReadInCloud(account_id));
    const all = union(found, isFoundInCloud ? inCloud : matching(inCloud));
    return all.filter((header) => passesQuery(wanted, header)).sort(orderOf(wanted.sort));
  }, [term, isComplete, known, loaded, isFoundInCloud, narrowing]);
  const rows = useStableRows(headers, now);

  if (!term)
    return { rows: null, isComplete: false, isOver: false, warning: null, isFromAllFolders: false, scopeLine: null };
  const hasFailed = failedTerm === term;
  const scopeLine = searchScopeLine(scope, selection, cloudSearch?.mailboxes);
  const isCut = isComplete && answer.headers.length >= MOST_FOUND;
  return {
    rows,
    isComplete,
    isOver: (isComplete || hasFailed || scope === null) && (!cloudSearch || (isFoundInCloud && cloudSearch.isOver)),
    warning: isComplete ? answer.warning : null,
    isFromAllFolders: !hasFailed && scope?.folder === null,
    scopeLine: hasFailed ? SEARCH_UNAVAILABLE : isCut ? `${scopeLine}: the newest ${known.length}` : scopeLine,
  };
}

function union(found: readonly ThreadHeader[], others: readonly ThreadHeader[]): readonly ThreadHeader[] {
  const ids = new Set(found.map(({ thread_id }) => thread_id));
  return [...found, ...others.filter(({ thread_id }) => !ids.has(thread_id))];
}
