/** What can be done to a row of the sidebar beyond opening it. */
import type { AccountId } from '../../../engine/accounts.ts';
import type { MenuEntry } from '../../design/Menu.tsx';
import type { AccountFolderOverview, UnifiedFolderItem } from './folderModel.ts';
import type { FolderQuestion } from './FolderDialogs.tsx';

export interface FolderMenuPorts {
  ask(question: FolderQuestion): void;
  isReadOnly(accountId: AccountId): boolean;
  togglePin(key: string): void;
}

export function folderMenu(
  folder: UnifiedFolderItem,
  { noun, isPinned }: Pick<AccountFolderOverview, 'noun'> & { isPinned: boolean },
  { ask, isReadOnly, togglePin }: FolderMenuPorts,
): MenuEntry[] {
  const { accountId } = folder;
  // System folders, and rows that belong to no single mailbox, get an empty menu. Below this line
  // the account is known, which the questions need.
  if (folder.system || accountId === null) return [];
  // A folder that cannot be selected gets no pin, but can still be renamed, deleted or given
  // folders inside.
  const pin: MenuEntry[] = folder.selectable
    ? [{ label: isPinned ? 'Unpin' : 'Pin to the top', icon: 'pin', onSelect: () => togglePin(folder.key) }]
    : [];
  // Only pinning is left in a read-only mailbox, since the other entries all change its folders.
  if (isReadOnly(accountId)) return pin;
  return [
    ...pin,
    {
      label: `New ${noun} inside…`,
      icon: 'folder-add',
      onSelect: () => ask({ ask: 'create', accountId, noun, parent: folder }),
    },
    { label: 'Rename…', icon: 'edit', onSelect: () => ask({ ask: 'rename', accountId, noun, folder }) },
    { kind: 'separator' },
    {
      label: 'Delete…',
      icon: 'delete',
      isDanger: true,
      onSelect: () => ask({ ask: 'delete', accountId, noun, folder }),
    },
  ];
}

/** One entry for each mailbox that takes new folders. */
export function newFolderMenu(
  accounts: readonly (AccountFolderOverview & { label: string })[],
  { ask, isReadOnly }: Pick<FolderMenuPorts, 'ask' | 'isReadOnly'>,
): MenuEntry[] {
  // The label goes by the number of mailboxes before the read-only ones are left out. With two
  // mailboxes, one of them read-only, the single entry still names the mailbox it would create the
  // folder in.
  return accounts
    .filter(({ accountId }) => !isReadOnly(accountId))
    .map(({ accountId, noun, label }): MenuEntry => ({
      label: accounts.length > 1 ? `New ${noun} in ${label}…` : `New ${noun}…`,
      icon: 'folder-add',
      onSelect: () => ask({ ask: 'create', accountId, noun }),
    }));
}
