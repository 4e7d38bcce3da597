/** The inboxes that are read through the cloud, because this computer keeps no copy of them. */
import { fieldsOf } from '../../../../bridge/values.ts';
import { compareNewestFirst } from '../../../data/live/listRules.ts';
import type { AccountId } from '../../../engine/accounts.ts';
import { cloudFailureKind } from '../../../engine/failures.ts';
import type { ThreadHeader } from '../../../engine/mail.ts';
import { classifyErrorMessage } from '../../accountStatus/errorClasses.ts';
import { createStore } from '../../createStore.ts';
import { CLASSIC_PAGE_SIZE, type AccountLoadStatus, type ReadFailureKind } from '../accountLoad.ts';

export interface PlatformPageRequest {
  accountId: AccountId;
  limit: number;
  offset: number;
  search?: string;
}

export interface PlatformInboxPorts {
  /** Its answer comes from afar and is looked at here. */
  listThreads(request: PlatformPageRequest): Promise<unknown>;
  /** With the reason of a failure. */
  reportResult(reason?: string): void;
}

export interface PlatformMailbox {
  headers: readonly ThreadHeader[];
  status: AccountLoadStatus;
  failureKind?: ReadFailureKind;
  hasMore: boolean;
}

export interface PlatformInboxState {
  mailboxes: Readonly<Record<AccountId, PlatformMailbox>>;
  isLoadingMore: boolean;
}

type Page = { headers: ThreadHeader[]; hasMore: boolean } | { failureKind: ReadFailureKind };

/** A full page is probably not the last one, unless the mailbox says how much it holds. */
export function pageHasMore(rows: number, limit: number, total: unknown, loaded: number): boolean {
  return rows > 0 && (typeof total === 'number' ? loaded < total : rows >= limit);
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

export function createPlatformInbox(
  { listThreads, reportResult }: PlatformInboxPorts,
  accountIds: readonly AccountId[],
  searchText: string,
) {
  const search = searchText.trim();
  const waiting: PlatformMailbox = { headers: [], status: 'loading', hasMore: false };
  const { snapshot, subscribe, set } = createStore<PlatformInboxState>({
    mailboxes: Object.fromEntries(accountIds.map((accountId) => [accountId, waiting])),
    isLoadingMore: false,
  });
  const change = (accountId: AccountId, next: Partial<PlatformMailbox>) => {
    const { mailboxes, isLoadingMore } = snapshot();
    set({ isLoadingMore, mailboxes: { ...mailboxes, [accountId]: { ...mailboxes[accountId]!, ...next } } });
  };

  async function readPage(accountId: AccountId, offset: number): Promise<Page> {
    const limit = CLASSIC_PAGE_SIZE;
    try {
      const answer = fieldsOf(await listThreads({ accountId, limit, offset, ...(search && { search }) }));
      if (answer['unavailable']) {
        const reason = String(answer['reason']);
        reportResult(reason);
        return { failureKind: cloudFailureKind(reason) === 'offline' ? 'network' : 'unavailable' };
      }
      const isReadable = Array.isArray(answer['headers']);
      if (!isReadable && offset === 0) return { failureKind: 'unknown' };
      if (!answer['isLocal']) reportResult();
      const headers = isReadable ? (answer['headers'] as ThreadHeader[]) : [];
      return { headers, hasMore: pageHasMore(headers.length, limit, answer['total'], offset + headers.length) };
    } catch (error) {
      const words = error instanceof Error ? error.message : String(error);
      const failureKind = FAILURE_KINDS[classifyErrorMessage(words) ?? ''] ?? 'unknown';
      if (failureKind === 'network') reportResult('network:');
      return { failureKind };
    }
  }

  async function readFirst(accountId: AccountId): Promise<void> {
    const page = await readPage(accountId, 0);
    if ('failureKind' in page) return change(accountId, { status: 'error', failureKind: page.failureKind });
    const { headers, hasMore } = page;
    // Older pages that are here already stay behind the new first one.
    const last = headers.at(-1);
    const older = hasMore && last ? snapshot().mailboxes[accountId]!.headers : [];
    const behind = older.filter((header) => compareNewestFirst(header, last!) > 0);
    change(accountId, {
      headers: appendHeadersNewestFirst(headers, behind),
      status: headers.length > 0 ? 'loaded' : 'empty',
      hasMore,
    });
  }

  async function readNext(accountId: AccountId): Promise<void> {
    const { headers } = snapshot().mailboxes[accountId]!;
    const page = await readPage(accountId, headers.length);
    if ('failureKind' in page) return change(accountId, { hasMore: false });
    const held = snapshot().mailboxes[accountId]!.headers;
    change(accountId, { headers: appendHeadersNewestFirst(held, page.headers), hasMore: page.hasMore });
  }

  return {
    snapshot,
    subscribe,
    refresh: (): void => accountIds.forEach((accountId) => void readFirst(accountId)),
    async loadMore(): Promise<void> {
      const due = accountIds.filter((accountId) => snapshot().mailboxes[accountId]!.hasMore);
      if (snapshot().isLoadingMore || due.length === 0) return;
      set({ ...snapshot(), isLoadingMore: true });
      await Promise.all(due.map(readNext));
      set({ ...snapshot(), isLoadingMore: false });
    },
  };
}
