/** Finds the folder that an agent calls as its user does: "Acme" where the mailbox has "Clients/Acme". */
import { isRecord } from '../../../bridge/values.ts';
import type { FolderTreeNode } from '../../data/threadLists.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { isWellKnownRole, roleOfFolderKey } from '../../engine/mail.ts';
import type { ToolArguments } from '../auth/toolRequest.ts';
import { isInBin, placeName } from './batchGrants.ts';
import { resolveScopedAccountId } from './engineStore.ts';
import { failed, type Failed } from './toolFailure.ts';

/** The arguments that name a folder: where mail goes, and what becomes of the folder itself. */
const PLACES: Record<string, string> = { mail_move: 'to', mail_label: 'label' };
const KEYS: Record<string, string[]> = {
  mail_create_folder: ['parent', 'parent_folder'],
  mail_rename_folder: ['key', 'folder_key', 'scope_key'],
  mail_delete_folder: ['key', 'folder_key', 'scope_key'],
};

const MOST_NAMED = 100;

export type CalledFolder = { ok: true; folder: FolderTreeNode | undefined } | Failed;

/** Undefined where no folder is called so. A key names its folder, whatever else is called by the same name. */
export function folderCalled(name: string, folders: readonly FolderTreeNode[]): CalledFolder {
  const known = folders.find(({ scope_key, role }) => [scope_key, role].includes(name));
  if (known || !name.trim()) return { ok: true, folder: known };
  const plain = (text: string) => text.normalize('NFKC').trim().toLowerCase();
  const exact = folders.filter(({ display_name }) => display_name === name);
  const called = exact.length > 0 ? exact : folders.filter(({ display_name }) => plain(display_name) === plain(name));
  // Other programs delete a folder by moving it into the bin.
  const kept = called.filter((folder) => !isInBin(folder, folders));
  const [folder, ...others] = kept.length > 0 ? kept : called;
  if (others.length === 0) return { ok: true, folder };
  const keys = [folder!, ...others].map(({ scope_key }) => JSON.stringify(scope_key)).join(', ');
  return failed(`several folders are called ${JSON.stringify(name)}; name the one by its key: ${keys}`);
}

/** Nothing lists the folders for an agent, so whoever names one that isn't there hears what the others are called. */
export function noSuchFolder(folders: readonly FolderTreeNode[]): string {
  const isOffered = (folder: FolderTreeNode) =>
    folder.selectable === 1 && !isWellKnownRole(folder.role) && !isInBin(folder, folders);
  const names = [...new Set(folders.filter(isOffered).map(({ display_name }) => JSON.stringify(display_name)))];
  const rest = names.length > MOST_NAMED ? ` and ${names.length - MOST_NAMED} more` : '';
  return `there is no such folder${names.length > 0 ? `; there are ${names.slice(0, MOST_NAMED).join(', ')}${rest}` : ''}`;
}

/** The arguments with the keys of the folders that they name. What no folder is called stays, and is judged later. */
export function withFolderKeys(
  tool: string,
  args: ToolArguments,
  folders: readonly FolderTreeNode[],
  hasCategories: (accountId: AccountId) => boolean = () => true,
): { ok: true; args: ToolArguments } | Failed {
  const place = PLACES[tool];
  const names = place ? [place] : (KEYS[tool] ?? []);
  const accountId = resolveScopedAccountId(args);
  const found: ToolArguments = {};
  for (const name of names) {
    const value = args[name];
    const text = placeName(value);
    const isCategory = tool === 'mail_label' && isRecord(value) && !!accountId && hasCategories(accountId);
    if (!text || isWellKnownRole(text) || isCategory) continue;
    const called = folderCalled(text, folders);
    if (!called.ok) return failed(`${tool}: ${called.error} — nothing was done`);
    const { folder } = called;
    if (folder && folder.scope_key !== text && folder.role !== text) {
      found[name] = place ? roleOfFolderKey(folder.role) : folder.scope_key;
    }
  }
  return { ok: true, args: { ...args, ...found } };
}
