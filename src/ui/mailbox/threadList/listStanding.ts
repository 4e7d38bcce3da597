/** What is true of the open list beside its rows: what it has to say of itself, what was found, and whose mail it lacks. */
import type { AccountId } from '../../../engine/accounts.ts';
import type { AccountSummary } from '../../accountsHub/accountRecord.ts';
import type { AccountStatuses } from '../../accountsHub/healthLedger.ts';
import { inventoryOf } from '../../graphics/visualState.ts';
import { isReadInCloud } from '../accountLoad.ts';
import type { ListSearch } from '../data/listSearch.ts';
import type { MailList } from '../data/mailList.ts';
import type { FolderTrees } from '../folders/folderModel.ts';
import { hidesAllMail } from '../folders/unifiedFolders.ts';
import type { ListScopeSelection } from '../listScope.ts';
import { fetchedMailboxes, listedMailboxes, unreadMailboxes, unsyncedMailboxes } from './listCondition.ts';
import type { FolderListFilter } from './listFilters.ts';

export interface ListInView {
  /** All of them. */
  accounts: readonly AccountSummary[];
  /** Those in scope. */
  accountIds: readonly AccountId[];
  accountFilter: AccountId | null;
  accountStatuses: AccountStatuses;
  knownAccountCount: number | undefined;
  sessionUsable: boolean | undefined;
  trees: Pick<FolderTrees, 'byAccount'>;
  selection: ListScopeSelection | null;
  filter: FolderListFilter;
  term: string;
  mail: Pick<MailList, 'statusByAccount' | 'failureKindByAccount' | 'notice' | 'hasMore'>;
  search: Pick<ListSearch, 'isOver'> &
    Partial<Pick<ListSearch, 'isFromAllFolders'>> & { rows: readonly unknown[] | null };
  /** How many are shown. */
  rowCount: number;
  now: number;
}

export type Names = readonly Pick<AccountSummary, 'displayName'>[];

/** What the Tavren cloud keeps from a list. */
export type MissingMail = { kind: 'mailboxes'; mailboxes: Names } | { kind: 'stars'; text: string };

export const namesOf = (mailboxes: Names) =>
  new Intl.ListFormat('en').format(mailboxes.map(({ displayName }) => displayName));

/** The cloud shows their Inboxes alone. */
export const leftOutNotice = (mailboxes: Names): string =>
  `The Tavren cloud shows only the Inbox of ${namesOf(mailboxes)}.`;

/** Folders of several mailboxes go without some of them, and an Inbox without some stars. */
function missingMail({ selection, filter, mail }: ListInView, inScope: readonly AccountSummary[]): MissingMail | null {
  if (selection) {
    const { leftOut } = listedMailboxes(inScope, mail.statusByAccount);
    return selection.accountId === null && leftOut.length > 0 ? { kind: 'mailboxes', mailboxes: leftOut } : null;
  }
  const starless = inScope.filter(({ accountId }) => isReadInCloud(accountId));
  if (filter !== 'flagged' || starless.length === 0) return null;
  const text = `The Tavren cloud tells no stars of ${namesOf(starless)}. Only what you star here is listed.`;
  return { kind: 'stars', text };
}

/** Whose older mail is at Google alone, in a list that would have it. */
function mailboxesWithoutAllMail({ trees, selection, search }: ListInView, listed: readonly AccountSummary[]): Names {
  const isArchive = selection?.view?.view === 'all' || selection?.item.role.toLowerCase() === 'archive';
  if (!(search.rows ? search.isFromAllFolders : isArchive)) return [];
  return listed.filter(({ accountId }) => hidesAllMail(trees.byAccount[accountId] ?? []));
}

function mailboxesOf({ accounts, selection, mail }: ListInView, inScope: readonly AccountSummary[]) {
  if (!selection) return inScope;
  const { accountId: ownerId } = selection;
  if (ownerId === null) return listedMailboxes(inScope, mail.statusByAccount).listed;
  return accounts.filter(({ accountId }) => accountId === ownerId);
}

export function standingOfList(list: ListInView) {
  const { accounts, accountIds, accountStatuses, selection, filter, mail, search, rowCount, now } = list;
  const inScope = accounts.filter(({ accountId }) => accountIds.includes(accountId));
  const missing = missingMail(list, inScope);
  const isNothingLeft = missing?.kind === 'mailboxes' && missing.mailboxes.length === inScope.length;
  const fetching = fetchedMailboxes(inScope, accountStatuses);
  const facts = {
    accounts: mailboxesOf(list, inScope),
    inventory: inventoryOf(accounts.length, list.knownAccountCount ?? 'unknown'),
    statusByAccount: mail.statusByAccount,
    failureKindByAccount: mail.failureKindByAccount,
    unsynced: unsyncedMailboxes(inScope, accountStatuses, now),
    fetching,
    ...(list.sessionUsable !== undefined && { isSessionUsable: list.sessionUsable }),
    notice: mail.notice ?? (isNothingLeft ? leftOutNotice(missing.mailboxes) : null),
    folder: { label: selection?.item.label ?? 'Inbox', role: selection?.item.role ?? 'inbox' },
    filter,
    filterNotice: missing?.kind === 'stars' ? missing.text : undefined,
    isAccountChosen: list.accountFilter !== null && accounts.length > 1,
    search: search.rows && { term: list.term.trim(), isOver: search.isOver },
  };
  // Of a mailbox that could not be read the list tells, and nobody knows what is in it.
  const isFound = search.rows !== null && search.isOver && (rowCount > 0 || unreadMailboxes(facts).length === 0);
  // A list without rows tells it in their place, and a search says itself where it looked.
  const isToldAtFoot = missing?.kind === 'stars' ? rowCount > 0 : !isNothingLeft && !search.rows;
  return {
    facts,
    /** Null without a search, and until it is over. */
    foundCount: isFound ? rowCount : null,
    isMoreToCome: Object.values(fetching).includes(null) && !mail.hasMore && !search.rows && filter === 'all',
    missingAtFoot: isToldAtFoot ? missing : null,
    withoutAllMail: mailboxesWithoutAllMail(list, facts.accounts),
  };
}

/** How much of the list is known. What is missing in a part may be in the rest. */
export function extentOf({
  status,
  statusByAccount,
  ends,
  hasMore,
}: Pick<MailList, 'status' | 'statusByAccount' | 'ends' | 'hasMore'>): 'nothing' | 'part' | 'all' {
  const isRead = [status, ...Object.values(statusByAccount)].some((one) => one === 'loaded' || one === 'empty');
  if (!isRead) return 'nothing';
  // A mailbox in the cloud may never answer, and has nothing to do with what was changed in the others.
  return (ends?.isFromEnd === true && hasMore) || status === 'loading' ? 'part' : 'all';
}
