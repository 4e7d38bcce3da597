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
  /** The rows come from the store, with the engine's names. */
  isLocal: boolean;
}

export interface PlatformInboxState {
  mailboxes: Readonly<Record<AccountId, PlatformMailbox>>;
  isLoadingMore: boolean;
}

type Page = Pick<PlatformMailbox, 'hasMore' | 'nextOffset' | 'isLocal'> & { headers: ThreadHeader[] };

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

/** What came or went before the next page has moved that as well. */
function withHeaders(mailbox: PlatformMailbox, headers: readonly ThreadHeader[]): PlatformMailbox {
  const nextOffset = Math.max(0, mailbox.nextOffset + headers.length - mailbox.headers.length);
  return { ...mailbox, headers, nextOffset, status: statusOf(headers, mailbox.hasMore) };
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

/** The cloud may look for these letter by letter. */
const MORE_THAN_WORDS = /[:"]|(?:^| )(?:-|OR )/;

const UNREAD: PlatformMailbox = { headers: [], status: 'loading', hasMore: false, nextOffset: 0, isLocal: false };

export function createPlatformInbox(
  { listThreads, reportResult }: PlatformInboxPorts,
  accountIds: readonly AccountId[],
  searchText: string,
  known: KnownInboxes = new Map(),
  recent: RecentReads = new Map(),
) {
  const search = searchText.trim();
  const atFirst = (accountId: AccountId): PlatformMailbox => {
    const before = known.get(accountId) ?? UNREAD;
    return search ? { ...UNREAD, headers: filterHeadersByQuery(before.headers, parseSearchQuery(search)) } : before;
  };
  const { snapshot, subscribe, set } = createStore<PlatformInboxState>({
    mailboxes: Object.fromEntries(accountIds.map((accountId) => [accountId, atFirst(accountId)])),
    isLoadingMore: false,
  });
  /** Of each mailbox the answer to the latest question counts. */
  const asked = new Map<AccountId, Promise<void>>();
  let viewers = 0;
  const mailboxOf = (accountId: AccountId) => snapshot().mailboxes[accountId]!;
  const change = (accountId: AccountId, next: Partial<PlatformMailbox>) => {
    const { mailboxes, isLoadingMore } = snapshot();
    const mailbox = { ...mailboxes[accountId]!, ...next };
    if (!search) known.set(accountId, mailbox);
    set({ isLoadingMore, mailboxes: { ...mailboxes, [accountId]: mailbox } });
  };

  async function readPage(accountId: AccountId, offset: number, limit = CLASSIC_PAGE_SIZE): FirstPage {
    try {
      const answer = fieldsOf(await listThreads({ accountId, limit, offset, ...(search && { search }) }));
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
      if (typeof nextOffset === 'number' && nextOffset > offset) return { headers, isLocal, hasMore: true, nextOffset };
      return { headers, isLocal, hasMore: pageHasMore(headers.length, limit, total, end), nextOffset: end };
    } catch (error) {
      const words = error instanceof Error ? error.message : String(error);
      const failureKind = FAILURE_KINDS[classifyErrorMessage(words) ?? ''] ?? 'unknown';
      if (failureKind === 'network') reportResult('network:');
      return { failureKind };
    }
  }

  function takeFirst(accountId: AccountId, page: Awaited<ReturnType<typeof readPage>>): void {
    if ('failureKind' in page) return change(accountId, { status: 'error', failureKind: page.failureKind });
    if (MORE_THAN_WORDS.test(search)) {
      // What is known to match stays found.
      const isSameSource = known.get(accountId)?.isLocal === page.isLocal;
      const matching = atFirst(accountId).headers.filter(({ thread_id }) => isSameSource && !isArchived(thread_id));
      const headers = appendHeadersNewestFirst(page.headers, matching);
      return change(accountId, { ...page, headers, status: statusOf(headers, page.hasMore) });
    }
    const held = mailboxOf(accountId);
    const last = page.headers.at(-1);
    // Older pages that are here already stay behind the new first one. The store has other names for them.
    const isContinued = page.hasMore && held.status !== 'loading' && page.isLocal === held.isLocal && last;
    const isBehind = (header: ThreadHeader) =>
      isContinued && compareNewestFirst(header, last) > 0 && !isArchived(header.thread_id);
    const behind = held.headers.filter(isBehind);
    if (behind.length === 0) return change(accountId, { ...page, status: statusOf(page.headers, page.hasMore) });
    change(accountId, withHeaders({ ...held, hasMore: true }, appendHeadersNewestFirst(page.headers, behind)));
  }

  function readPageAnew(accountId: AccountId): FirstPage {
    const isAwaited = !search && mailboxOf(accountId).headers.length === 0;
    const page = readPage(accountId, 0, isAwaited ? FIRST_ROWS : CLASSIC_PAGE_SIZE);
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

  async function readNext(accountId: AccountId): Promise<void> {
    const { nextOffset, isLocal } = mailboxOf(accountId);
    const page = await readPage(accountId, nextOffset);
    if ('failureKind' in page) return change(accountId, { hasMore: false });
    const held = mailboxOf(accountId);
    // Meanwhile the engine has taken the mailbox over, or has given it up.
    if (page.isLocal !== isLocal || held.isLocal !== isLocal) return readFirst(accountId);
    const headers = appendHeadersNewestFirst(held.headers, page.headers);
    change(accountId, { ...page, headers, status: statusOf(headers, page.hasMore) });
    if (page.hasMore && headers === held.headers && viewers > 0) return readNext(accountId);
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
      };
    },
    async loadMore(): Promise<void> {
      const due = accountIds.filter((accountId) => mailboxOf(accountId).hasMore);
      if (snapshot().isLoadingMore || due.length === 0) return;
      set({ ...snapshot(), isLoadingMore: true });
      await Promise.all(due.map(readNext));
      set({ ...snapshot(), isLoadingMore: false });
    },
  };
}
