/** What the lists of cloud mailboxes tell the rest of the page: how to load more of them, and what they hold. */
import { useSyncExternalStore } from 'react';
import type { AccountId } from '../../../engine/accounts.ts';
import type { ThreadHeader } from '../../../engine/mail.ts';
import { createStore } from '../../createStore.ts';

export interface InboxPager {
  loaded: number;
  hasMore: boolean;
  loadingMore: boolean;
  loadMore(): Promise<void>;
}

const pagers = createStore<Readonly<Record<string, InboxPager | null>>>({});
const inboxes = createStore<Readonly<Record<AccountId, readonly ThreadHeader[]>>>({});
const NONE: readonly ThreadHeader[] = [];

export function publishInboxPager(key: string, pager: InboxPager | null): void {
  if ((pagers.snapshot()[key] ?? null) !== pager) pagers.set({ ...pagers.snapshot(), [key]: pager });
}

export const useInboxPager = (key: string): InboxPager | null =>
  useSyncExternalStore(pagers.subscribe, () => pagers.snapshot()[key] ?? null);

/** So that the command bar can search them. */
export const publishPlatformInbox = (accountId: AccountId, headers: readonly ThreadHeader[]): void =>
  inboxes.set({ ...inboxes.snapshot(), [accountId]: headers });

/** Those of exactly this account. */
export const usePlatformHeaders = (accountId: AccountId | null): readonly ThreadHeader[] =>
  useSyncExternalStore(inboxes.subscribe, () => (accountId === null ? NONE : (inboxes.snapshot()[accountId] ?? NONE)));
