/** Which folders the sidebar draws where, and which of its rows is where the user is. */
import type { AccountId } from '../../../engine/accounts.ts';
import type { IconName } from '../../graphics/names.ts';
import type { ListScopeSelection } from '../listScope.ts';
import type { AccountFolderSource, UnifiedFolderItem, UnifiedFolders } from './folderModel.ts';
import { accountScopedKey } from './unifiedFolders.ts';

export const INBOX_ROW = 'system::inbox';

/** The way back to the mail stands there even when no folder could be read. */
const UNREAD_INBOX: UnifiedFolderItem = {
  key: INBOX_ROW,
  role: 'inbox',
  label: 'Inbox',
  total: 0,
  unread: 0,
  countUnknown: true,
  wellKnown: true,
  system: true,
  selectable: true,
  depth: 0,
  children: [],
  dots: [],
  accountId: null,
  opensMergedList: false,
  mergedReads: [],
  sourceKey: '',
};

const hasNoTree = ({ failed, items }: AccountFolderSource) => failed && items.length === 0;

/** A mailbox that could not be read may hold anything, so what is summed over all of them is unknown. */
export function mainFolders(
  { system }: UnifiedFolders,
  sources: readonly AccountFolderSource[],
  isLoading: boolean,
): UnifiedFolderItem[] {
  const rows = system
    // The view of the same name shows it for every mailbox.
    .filter(({ role }) => role !== 'all')
    .map((row) => (sources.some(hasNoTree) ? { ...row, countUnknown: true as const } : row));
  if (rows[0]?.role === 'inbox') return rows;
  const { countUnknown: _, ...uncounted } = UNREAD_INBOX;
  return [isLoading ? uncounted : UNREAD_INBOX, ...rows];
}

/** Its own system folders, each opening that mailbox alone. */
export const systemFoldersOf = ({ system }: UnifiedFolders, accountId: AccountId): UnifiedFolderItem[] =>
  system
    .flatMap((row) => (row.children.length > 0 ? row.children : [row]))
    .filter((item) => item.accountId === accountId)
    .map((item) => ({ ...item, key: accountScopedKey(accountId, item.sourceKey), depth: 1 }));

/** The row to light. A system folder that was opened among all mailboxes stands at the top once there is only one. */
export function currentRowKey(selection: ListScopeSelection | null, mailboxCount: number): string {
  if (!selection) return INBOX_ROW;
  const { item, view } = selection;
  if (view) return view.key;
  return item.wellKnown && mailboxCount < 2 ? `system::${item.role}` : item.key;
}

export function findFolder(items: readonly UnifiedFolderItem[], key: string): UnifiedFolderItem | undefined {
  for (const item of items) {
    const found = item.key === key ? item : findFolder(item.children, key);
    if (found) return found;
  }
  return undefined;
}

const ROLE_ICONS: Partial<Record<string, IconName>> = {
  inbox: 'inbox',
  sent: 'sent',
  drafts: 'drafts',
  archive: 'archive',
  all: 'mail-all',
  spam: 'spam',
  trash: 'trash',
};

export function iconOfFolder(
  { role, wellKnown }: Pick<UnifiedFolderItem, 'role' | 'wellKnown'>,
  isLabel = false,
): IconName {
  return (wellKnown && ROLE_ICONS[role]) || (isLabel ? 'label' : 'folder');
}
