/** The inboxes that are read through the cloud. One that the engine has just taken over may come from the store already. */
import type { PlatformTriageRequest } from '../../../../bridge/cloud.ts';
import { fieldsOf } from '../../../../bridge/values.ts';
import { compareNewestFirst } from '../../../data/live/listRules.ts';
import type { AccountId } from '../../../engine/accounts.ts';
import { cloudFailureKind } from '../../../engine/failures.ts';
import { filterHeadersByQuery } from '../../../data/search/matchThreads.ts';
import { parseSearchQuery } from '../../../data/search/searchQuery.ts';
import type { ThreadHeader } from '../../../engine/mail.ts';
import { classifyErrorMessage } from '../../accountStatus/errorClasses.ts';
import { createStore } from '../../createStore.ts';
import { CLASSIC_PAGE_SIZE, type AccountLoadStatus, type ReadFailureKind } from '../accountLoad.ts';
import { isArchived, noteListed } from './inboxNews.ts';

export interface PlatformPageRequest {
  accountId: AccountId;
  limit: number;
  offset: number;
  knownUntil?: string;
  search?: string;
}

export interface PlatformInboxPorts {
  /** Its answer comes from afar and is looked at here. */
  listThreads(request: PlatformPageRequest): Promise<unknown>;
  /** What the cloud said, with the reason of a failure. */
  reportResult(reason?: string): void;
}

export interface PlatformMailbox {
  headers: readonly ThreadHeader[];
  status: AccountLoadStatus;
  failureKind?: ReadFailureKind;
  hasMore: boolean;
  /** Where the next page begins: the cloud counts what it leaves out as well. */
  nextOffset: number;
  /** The date down to which the rows are as the cloud lists them. Those behind it are from an earlier look. */
  knownUntil: string | undefined;
  /** Why the last try to read on failed. It is tried again. */
  restFailure?: ReadFailureKind | undefined;
  /** The rows come from the store, with the engine's names. */
  isLocal: boolean;
}

export interface PlatformInboxState {
  mailboxes: Readonly<Record<AccountId, PlatformMailbox>>;
  isLoadingMore: boolean;
}

type Place = Pick<PlatformMailbox, 'nextOffset' | 'knownUntil'>;
type Page = Place & Pick<PlatformMailbox, 'hasMore' | 'isLocal' | 'restFailure'> & { headers: ThreadHeader[] };

/** A full page is probably not the last one, unless the mailbox holds no more. */
export function pageHasMore(rows: number, limit: number, total: unknown, loaded: number): boolean {
  return rows >= limit && (typeof total !== 'number' || loaded < total);
}

export function appendHeadersNewestFirst(
  held: readonly ThreadHeader[],
  page: readonly ThreadHeader[],
): readonly ThreadHeader[] {
  const ids = new Set(held.map(({ thread_id }) => thread_id));
  const added = page.filter(({ thread_id }) => !ids.has(thread_id));
  return added.length > 0 ? [...held, ...added].sort(compareNewestFirst) : held;
}

const FAILURE_KINDS: Partial<Record<string, ReadFailureKind>> = { auth_expired: 'signed_out', offline: 'network' };

function kindOfReason(reason: string | undefined): ReadFailureKind {
  if (reason === undefined || reason === 'store_unreadable') return 'unavailable';
  if (reason === 'no_jwt' || reason === 'http_401') return 'signed_out';
  if (reason === 'http_403') return 'access_ended';
  return cloudFailureKind(reason) === 'offline' ? 'network' : 'cloud_fault';
}

/** The cloud may have to leaf through much of another mailbox before it finds something of this one. */
const statusOf = ({ length }: readonly ThreadHeader[], hasMore: boolean): AccountLoadStatus =>
  length > 0 ? 'loaded' : hasMore ? 'loading' : 'empty';

/** What was last read of each Inbox, for whoever comes back to it. */
export type KnownInboxes = Map<AccountId, PlatformMailbox>;

type FirstPage = Promise<Page | { failureKind: ReadFailureKind }>;
/** First pages that are being read, or have just been. */
export type RecentReads = Map<AccountId, FirstPage>;
const JUST_NOW_MS = 2000;

/** What fills the tallest window. The rest of an Inbox that nobody has seen yet comes behind it. */
const FIRST_ROWS = 50;

/** Between tries to read on, longer each time. */
const FIRST_PAUSE_MS = 4000;
const LONGEST_PAUSE_MS = 60_000;

const BEGINNING: Place = { nextOffset: 0, knownUntil: undefined };

/** The cloud may look for these letter by letter. */
const MORE_THAN_WORDS = /[:"]|(?:^| )(?:-|OR )/;

const UNREAD: PlatformMailbox = { ...BEGINNING, headers: [], status: 'loading', hasMore: false, isLocal: false };

export function createPlatformInbox(
  { listThreads, reportResult }: PlatformInboxPorts,
  accountIds: readonly AccountId[],
  searchText: string,
  known: KnownInboxes = new Map(),
  recent: RecentReads = new Map(),
) {
  const search = searchText.trim();
  const atFirst = (accountId: AccountId): PlatformMailbox => {
    const before = { ...(known.get(accountId) ?? UNREAD), restFailure: undefined };
    return search ? { ...UNREAD, headers: filterHeadersByQuery(before.headers, parseSearchQuery(search)) } : before;
  };
  const { snapshot, subscribe, set } = createStore<PlatformInboxState>({
    mailboxes: Object.fromEntries(accountIds.map((accountId) => [accountId, atFirst(accountId)])),
    isLoadingMore: false,
  });
  /** Of each mailbox the answer to the latest question counts. */
  const asked = new Map<AccountId, Promise<void>>();
  /** The mailboxes of which a later page is being read. */
  const readingOn = new Set<AccountId>();
  /** Of mailboxes that could not be read on: how often in a row, and when that is tried again. */
  const pauses = new Map<AccountId, { failures: number; timer: ReturnType<typeof setTimeout> }>();
  let viewers = 0;
  const mailboxOf = (accountId: AccountId) => snapshot().mailboxes[accountId]!;
  const change = (accountId: AccountId, next: Partial<PlatformMailbox>) => {
    const { mailboxes } = snapshot();
    const mailbox = { ...mailboxes[accountId]!, ...next };
    if (!search) known.set(accountId, mailbox);
    set({ isLoadingMore: readingOn.size > 0, mailboxes: { ...mailboxes, [accountId]: mailbox } });
  };

  async function readPage(accountId: AccountId, from: Place, limit = CLASSIC_PAGE_SIZE): FirstPage {
    const { nextOffset: offset, knownUntil } = from;
    try {
      const place = { offset, ...(knownUntil !== undefined && { knownUntil }) };
      const answer = fieldsOf(await listThreads({ accountId, limit, ...place, ...(search && { search }) }));
      const isLocal = answer['isLocal'] === true;
      if (answer['unavailable']) {
        const reason = typeof answer['reason'] === 'string' ? answer['reason'] : undefined;
        if (!isLocal && reason) reportResult(reason);
        return { failureKind: kindOfReason(reason) };
      }
      const isReadable = Array.isArray(answer['headers']);
      if (!isReadable && offset === 0) return { failureKind: 'unknown' };
      if (!isLocal) reportResult();
      const headers = isReadable ? (answer['headers'] as ThreadHeader[]) : [];
      noteListed(headers.map(({ thread_id }) => thread_id));
      const { nextOffset, total } = answer;
      const end = offset + headers.length;
      const isContinued = typeof nextOffset === 'number';
      return {
        headers,
        isLocal,
        hasMore: isContinued || pageHasMore(headers.length, limit, total, end),
        nextOffset: isContinued ? nextOffset : end,
        // The store holds no others' mail between.
        knownUntil:
          typeof answer['knownUntil'] === 'string'
            ? answer['knownUntil']
            : (headers.at(-1)?.last_message_at ?? knownUntil),
      };
    } catch (error) {
      const words = error instanceof Error ? error.message : String(error);
      const failureKind = FAILURE_KINDS[classifyErrorMessage(words) ?? ''] ?? 'unknown';
      if (failureKind === 'network') reportResult('network:');
      return { failureKind };
    }
  }

  /**
   * Between where it begins and where it ends, a page has all that there is. What else was listed there has left, and what
   * lies behind it stays until it is read again.
   */
  function take(accountId: AccountId, page: Page, from: string | undefined, held: readonly ThreadHeader[]): void {
    const { hasMore, knownUntil: end } = page;
    const isOutside = ({ last_message_at: at }: ThreadHeader) =>
      (from !== undefined && at >= from) || (hasMore && (end === undefined || at <= end));
    const isStill = ({ thread_id }: ThreadHeader) => !isArchived(thread_id);
    let headers = appendHeadersNewestFirst(page.headers, held.filter(isOutside).filter(isStill));
    if (MORE_THAN_WORDS.test(search) && known.get(accountId)?.isLocal === page.isLocal) {
      // What is known to match stays found.
      headers = appendHeadersNewestFirst(headers, atFirst(accountId).headers.filter(isStill));
    }
    if (!hasMore) endPause(accountId);
    const ending = !hasMore && { restFailure: undefined };
    change(accountId, { ...page, ...ending, headers, status: statusOf(headers, hasMore) });
  }

  function takeFirst(accountId: AccountId, page: Awaited<ReturnType<typeof readPage>>): void {
    if ('failureKind' in page) return change(accountId, { status: 'error', failureKind: page.failureKind });
    const held = mailboxOf(accountId);
    // The store has other names for them, and a search begins with a guess.
    const isSame = page.isLocal === held.isLocal && held.status !== 'loading';
    take(accountId, page, undefined, isSame ? held.headers : []);
  }

  function readPageAnew(accountId: AccountId): FirstPage {
    const isAwaited = !search && mailboxOf(accountId).headers.length === 0;
    const page = readPage(accountId, BEGINNING, isAwaited ? FIRST_ROWS : CLASSIC_PAGE_SIZE);
    if (search) return page;
    recent.set(accountId, page);
    const forget = () => recent.get(accountId) === page && recent.delete(accountId);
    void page.then(() => setTimeout(forget, JUST_NOW_MS));
    return page;
  }

  /** Settles when the latest question is answered. */
  function readFirst(accountId: AccountId, read = readPageAnew): Promise<void> {
    const reading: Promise<void> = read(accountId).then((page) => {
      const latest = asked.get(accountId);
      if (latest !== reading) return latest;
      asked.delete(accountId);
      return takeFirst(accountId, page);
    });
    asked.set(accountId, reading);
    return reading;
  }

  async function readOn(accountId: AccountId): Promise<void> {
    const before = mailboxOf(accountId);
    if (readingOn.has(accountId) || !before.hasMore) return;
    readingOn.add(accountId);
    change(accountId, {});
    const page = await readPage(accountId, before);
    // Whoever hears of the page may want the next one at once.
    readingOn.delete(accountId);
    if ('failureKind' in page) return pause(accountId, page.failureKind);
    endPause(accountId);
    const held = mailboxOf(accountId);
    // Meanwhile the engine has taken the mailbox over, or has given it up.
    if (page.isLocal !== before.isLocal || held.isLocal !== before.isLocal) {
      change(accountId, { restFailure: undefined });
      return readFirst(accountId);
    }
    // A new first page came meanwhile, and something else may follow it.
    const isSamePlace = held.nextOffset === before.nextOffset && held.knownUntil === before.knownUntil;
    if (!isSamePlace) return change(accountId, { restFailure: undefined });
    take(accountId, { ...page, restFailure: undefined }, before.knownUntil, held.headers);
    if (page.hasMore && page.headers.length === 0 && viewers > 0) return readOn(accountId);
  }

  function pause(accountId: AccountId, failureKind: ReadFailureKind): void {
    const failures = (pauses.get(accountId)?.failures ?? 0) + 1;
    endPause(accountId);
    // Whoever comes back to the list begins anew.
    if (viewers === 0) return change(accountId, {});
    const pauseMs = Math.min(FIRST_PAUSE_MS * 2 ** (failures - 1), LONGEST_PAUSE_MS);
    pauses.set(accountId, { failures, timer: setTimeout(() => void readOn(accountId), pauseMs) });
    const isUnread = mailboxOf(accountId).headers.length === 0;
    change(accountId, { restFailure: failureKind, ...(isUnread && { status: 'error', failureKind }) });
  }

  function endPause(accountId: AccountId): void {
    clearTimeout(pauses.get(accountId)?.timer);
    pauses.delete(accountId);
  }

  const refresh = (): void => accountIds.forEach((accountId) => void readFirst(accountId));

  return {
    snapshot,
    subscribe,
    refresh,
    /** Each mailbox that comes or goes makes another list, for which the others need not be read again. */
    begin(): void {
      const read = (accountId: AccountId) => (search ? undefined : recent.get(accountId)) ?? readPageAnew(accountId);
      for (const accountId of accountIds) void readFirst(accountId, read);
    },
    /** False where it can't be read. What is not listed here needs no reading. */
    async readAgain(accountId: AccountId): Promise<boolean> {
      if (!accountIds.includes(accountId)) return true;
      await readFirst(accountId);
      return mailboxOf(accountId).status !== 'error';
    },
    /** Of a star the cloud tells nothing by itself. */
    done({ accountId, threadId, action }: PlatformTriageRequest): void {
      if (!accountIds.includes(accountId) || (action !== 'star' && action !== 'unstar')) return;
      const starred = action === 'star';
      const marked = ({ headers }: PlatformMailbox) =>
        headers.map((header) => (header.thread_id === threadId ? { ...header, starred } : header));
      // A search takes up from there what it knows.
      const before = known.get(accountId);
      if (before) known.set(accountId, { ...before, headers: marked(before) });
      change(accountId, { headers: marked(mailboxOf(accountId)) });
    },
    /** Until the function that it returns is called, somebody waits for its rows. */
    open(): () => void {
      viewers++;
      return () => {
        viewers--;
        if (viewers > 0) return;
        for (const accountId of pauses.keys()) {
          endPause(accountId);
          change(accountId, { restFailure: undefined });
        }
      };
    },
    /** Of those that could not be read on, in their time. */
    async loadMore(): Promise<void> {
      await Promise.all(accountIds.filter((accountId) => !pauses.has(accountId)).map(readOn));
    },
    /** Somebody does not want to wait for that. */
    async retryRest(): Promise<void> {
      await Promise.all([...pauses.keys()].map(readOn));
    },
  };
}
