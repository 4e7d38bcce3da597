/** Which conversations a list shows, how it narrows and orders them, and what is counted beside it. */
import type { AccountId } from '../engine/accounts.ts';
import { GOOGLE_TABS, type GoogleTab } from '../engine/mail.ts';

export const INBOX_FOLDER_KEY = 'inbox';
export { GOOGLE_IMPORTANT as GMAIL_IMPORTANT_LABEL } from '../engine/mail.ts';

export const GMAIL_CATEGORY_IDS = GOOGLE_TABS;
export type GmailCategoryId = GoogleTab;

export type ThreadView = 'important' | 'all' | 'starred' | 'snoozed' | `category:${GmailCategoryId}`;

const CATEGORY_VIEWS = GMAIL_CATEGORY_IDS.map((id) => `category:${id}` as const);
const VIEWS: readonly ThreadView[] = ['important', 'all', 'starred', 'snoozed', ...CATEGORY_VIEWS];
/** Counting any other view would look at every conversation of the account. */
export const COUNTED_VIEWS: readonly ThreadView[] = ['important', ...CATEGORY_VIEWS];

const FILTERS = ['unread', 'flagged', 'has-attachment', 'vip'] as const;
export type ThreadListFilter = (typeof FILTERS)[number];

const SORTS = ['date', 'sender', 'subject', 'unread-first'] as const;
export type ThreadListSort = (typeof SORTS)[number];

const isOneOf =
  <Value>(values: readonly Value[]) =>
  (value: unknown): value is Value =>
    (values as readonly unknown[]).includes(value);

export const isThreadView = isOneOf(VIEWS);
export const isThreadListFilter = isOneOf(FILTERS);
export const isThreadListSort = isOneOf(SORTS);

export type ThreadListScope =
  | { kind: 'folder'; accountIds: AccountId[]; folder: string }
  | { kind: 'view'; accountIds: AccountId[]; view: ThreadView };

export interface ThreadQueryOptions {
  filter?: ThreadListFilter;
  /** Newest first without one. */
  sort?: ThreadListSort;
  /** The other way round: pages begin with the last row. */
  fromEnd?: true;
  /** Whose mail the filter "vip" shows. */
  vipEmails?: string[];
  /** What the view "snoozed" shows: only the engine knows it. */
  snoozedMessageIds?: string[];
}

export const MAX_SCOPE_ACCOUNTS = 64;
export const MAX_LISTED_KEYS = 5000;

export class SnoozedViewUnavailableError extends Error {
  override readonly name = 'SnoozedViewUnavailableError';

  constructor() {
    super('Snoozed view needs the engine snooze list, and there is none');
  }
}

export interface FolderCounts {
  folder: string;
  total: number;
  unread: number;
}

export interface AccountFolderCounts extends FolderCounts {
  account_id: AccountId;
}

export interface ViewCounts {
  view: ThreadView;
  total: number;
  unread: number;
}

/** What the engine last found out about an account's folders. */
export interface FolderDiscoveryMeta {
  /** Null until an attempt succeeded. */
  discoveredAtMs: number | null;
  systemCount: number;
  labelCount: number;
  attemptedAtMs: number;
  /** A word such as "network"; null after a success. */
  lastErrorClass: string | null;
}

export interface FolderTreeNode {
  /** The folder's key at the provider. */
  scope_key: string;
  /** Under which its conversations are listed and counted. */
  role: string;
  display_name: string;
  /** The parent's `scope_key`. */
  parent: string | null;
  /** 0 for a container that cannot be opened. */
  selectable: number;
  sort_order: number;
}

const FIRST_HIDDEN_SORT_ORDER = 100_000;

/** The provider leaves it out of its own folder list. Mail can still be moved there. */
export function isHiddenFolderNode({ sort_order }: Pick<FolderTreeNode, 'sort_order'>): boolean {
  return sort_order >= FIRST_HIDDEN_SORT_ORDER;
}
