/** Decides what a list says of itself. Only a mailbox that was read may be called empty. */
import type { AccountId } from '../../../engine/accounts.ts';
import { healthOf, knownHealth, type AccountStatusesInput } from '../../accountStatus/bannerModel.ts';
import { isBrokenHealth, type AccountHealth } from '../../accountStatus/accountHealth.ts';
import type { AccountSummary } from '../../accountsHub/accountRecord.ts';
import type { Inventory } from '../../graphics/visualState.ts';
import { isPlatformAccountId, isReadInCloud, type AccountLoadStatuses, type ReadFailureKind } from '../accountLoad.ts';
import type { FolderListFilter } from './listFilters.ts';

export interface ListFacts {
  /** The mailboxes in scope. */
  accounts: readonly Pick<AccountSummary, 'accountId' | 'displayName'>[];
  inventory: Inventory;
  statusByAccount: AccountLoadStatuses;
  failureKindByAccount?: Readonly<Record<AccountId, ReadFailureKind>>;
  /** Of the mailboxes that were never synchronised: what keeps them from it, if anything does. */
  unsynced?: Readonly<Record<AccountId, string | null>>;
  /** Of the mailboxes whose first synchronisation goes on: what keeps it from its end, if anything does. */
  fetching?: Readonly<Record<AccountId, string | null>>;
  /** False when the cloud session is known to have lapsed. */
  isSessionUsable?: boolean;
  notice?: string | null;
  folder: { label: string; role: string };
  filter?: FolderListFilter;
  /** Why what the filter looks for may be missing. */
  filterNotice?: string | undefined;
  /** The user turned to this one mailbox among several. */
  isAccountChosen?: boolean;
  search?: { term: string; isOver: boolean } | null;
}

export interface UnreadMailbox {
  accountId: AccountId;
  name: string;
  kind: ReadFailureKind;
}

/** What a list without rows says. */
export type ListCondition =
  | { kind: 'loading' | 'searching' | 'no_accounts' | 'cloud_unreachable' }
  | { kind: 'notice'; text: string }
  | { kind: 'read_failed'; failed: readonly UnreadMailbox[]; isAll: boolean }
  | { kind: 'syncing'; trouble: string | null }
  /** Its turn in the first synchronisation has not come, or nobody knows that it has. */
  | { kind: 'unfetched'; trouble: string | null }
  | { kind: 'search_empty'; term: string }
  | { kind: 'filter_empty'; filter: FolderListFilter }
  | { kind: 'account_filtered_empty' }
  | { kind: 'folder_empty'; folder: ListFacts['folder'] };

const isUnsynced = ({ unsynced = {} }: ListFacts, accountId: AccountId) => Object.hasOwn(unsynced, accountId);

/** A mailbox that never had any mail here has nothing that could not be read. */
export function unreadMailboxes(facts: ListFacts): UnreadMailbox[] {
  const { accounts, statusByAccount, failureKindByAccount = {} } = facts;
  return accounts.flatMap(({ accountId, displayName }) =>
    statusByAccount[accountId] === 'error' && !isUnsynced(facts, accountId)
      ? [{ accountId, name: displayName, kind: failureKindByAccount[accountId] ?? 'unknown' }]
      : [],
  );
}

export function conditionOfList(facts: ListFacts): ListCondition {
  const { accounts, inventory, statusByAccount, unsynced = {}, fetching = {}, folder, search } = facts;
  if (inventory === 'zero') return { kind: 'no_accounts' };
  const failed = unreadMailboxes(facts);
  if (search && !search.isOver) return { kind: 'searching' };
  // What was not read was not searched either.
  if (search && failed.length === 0) return { kind: 'search_empty', term: search.term };
  if (facts.notice) return { kind: 'notice', text: facts.notice };

  const waiting = accounts.filter(({ accountId }) => isUnsynced(facts, accountId));
  if (accounts.length === 0 || waiting.length === accounts.length) {
    if (facts.isSessionUsable === false) return { kind: 'cloud_unreachable' };
    return { kind: 'syncing', trouble: waiting.map(({ accountId }) => unsynced[accountId]).find(Boolean) ?? null };
  }
  if (accounts.some(({ accountId }) => (statusByAccount[accountId] ?? 'loading') === 'loading')) {
    return { kind: 'loading' };
  }
  if (failed.length > 0) {
    const isSignedOut = failed.every(({ kind }) => kind === 'signed_out');
    return isSignedOut
      ? { kind: 'cloud_unreachable' }
      : { kind: 'read_failed', failed, isAll: failed.length === accounts.length };
  }
  if (waiting.length > 0) return { kind: 'syncing', trouble: unsynced[waiting[0]!.accountId] ?? null };
  const unfinished = accounts.find(({ accountId }) => Object.hasOwn(fetching, accountId));
  if (unfinished) return { kind: 'unfetched', trouble: fetching[unfinished.accountId] ?? null };
  if (facts.filter && facts.filter !== 'all') return { kind: 'filter_empty', filter: facts.filter };
  if (facts.isAccountChosen && folder.role === 'inbox') return { kind: 'account_filtered_empty' };
  return { kind: 'folder_empty', folder };
}

/** In a folder or view of several mailboxes. Of those that lie in the cloud alone nobody can list more than the Inbox. */
export function listedMailboxes<Mailbox extends Pick<AccountSummary, 'accountId'>>(
  inScope: readonly Mailbox[],
  statusByAccount: AccountLoadStatuses,
): { listed: Mailbox[]; leftOut: Mailbox[] } {
  const isInCloud = ({ accountId }: Mailbox) => isReadInCloud(accountId);
  return {
    // Not every mailbox has each of the folders.
    listed: inScope.filter((mailbox) => Object.hasOwn(statusByAccount, mailbox.accountId) && !isInCloud(mailbox)),
    leftOut: inScope.filter(isInCloud),
  };
}

const troubleOf = (health: AccountHealth | undefined) => (health && isBrokenHealth(health) ? health.message : null);

/** The mailboxes of which nothing has ever arrived here, and why not, where something is in the way. */
export function unsyncedMailboxes(
  accounts: readonly AccountSummary[],
  statuses: AccountStatusesInput,
  now: number,
): Record<AccountId, string | null> {
  const waiting = accounts.flatMap((account) => {
    const health = knownHealth(account, statuses, now);
    if (isPlatformAccountId(account.accountId) || health?.lastSyncedAt != null) return [];
    return [[account.accountId, troubleOf(health)] as const];
  });
  return Object.fromEntries(waiting);
}

/** The mailboxes of which a folder may still be missing, told alike. */
export function fetchedMailboxes(
  accounts: readonly AccountSummary[],
  statuses: AccountStatusesInput,
): Record<AccountId, string | null> {
  const fetched = accounts.flatMap(({ accountId }) => {
    const health = healthOf(statuses, accountId);
    return health?.isFirstSync ? [[accountId, troubleOf(health)] as const] : [];
  });
  return Object.fromEntries(fetched);
}
