/** Where a search in the list looks, and how that is said. */
import type { SearchRequest } from '../../../data/readerPort.ts';
import type { AccountId } from '../../../engine/accounts.ts';
import { isReadInCloud } from '../accountLoad.ts';
import { isMergedRoleItem } from '../folders/folderModel.ts';
import type { ListScopeSelection } from '../listScope.ts';

export interface ClassicSearchScope {
  accountIds: readonly AccountId[];
  /** Null for all folders. */
  folder: string | null;
}

const isHeldHere = (accountId: AccountId) => accountId.trim() !== '' && !isReadInCloud(accountId);

/** Null where only what is loaded can be looked through. */
export function searchScopeOf(
  selection: ListScopeSelection | null,
  accountIds: readonly AccountId[],
  activeAccountId: AccountId | null,
): ClassicSearchScope | null {
  if (selection?.view) return null;
  const scope = (ids: readonly (AccountId | null)[], folder: string | null) => {
    const held = ids.filter((id) => id !== null).filter(isHeldHere);
    return held.length > 0 ? { accountIds: held, folder } : null;
  };
  if (!selection) return scope(accountIds, null);
  const { item, accountId } = selection;
  if (!isMergedRoleItem(item)) return scope([accountId ?? activeAccountId], item.role);
  const folders = new Set(item.mergedReads.map(({ folder }) => folder));
  const reads = item.mergedReads.map((read) => read.accountId);
  return folders.size === 1 ? scope(reads, item.mergedReads[0]!.folder) : null;
}

/** The newest ones. */
export const MOST_FOUND = 100;

export const searchRequestOf = ({ accountIds, folder }: ClassicSearchScope, query: string): SearchRequest => ({
  accountId: accountIds[0]!,
  query,
  limit: MOST_FOUND,
  ...(accountIds.length > 1 && { accountIds: [...accountIds] }),
  ...(folder !== null && { folder }),
});

/** Of mailboxes in the cloud the Inbox is searched. */
export function searchScopeLine(
  scope: ClassicSearchScope | null,
  selection: ListScopeSelection | null,
  cloudMailboxes = 0,
): string {
  const inCloud = cloudMailboxes > 0 && `${cloudMailboxes === 1 ? 'one Inbox' : `${cloudMailboxes} Inboxes`} in Tavren`;
  if (!scope) return inCloud ? `Searching ${inCloud}` : 'Filtering the messages loaded in this view';
  const { length } = scope.accountIds;
  const where = `${length > 1 ? ` in ${length} mailboxes` : ''}${inCloud ? `, and ${inCloud}` : ''}`;
  return selection ? `Searching all of ${selection.item.label}${where}` : `Searching all synced mail${where}`;
}

export const SEARCH_UNAVAILABLE = 'Full-mailbox search unavailable — filtering this view only';
