/** Finds out what can't be done before anybody is asked for it. */
import { fieldsOf, isFilledText } from '../../../bridge/values.ts';
import type { FolderTreeNode } from '../../data/threadLists.ts';
import { isPlatformShapedAccountId, type AccountId } from '../../engine/accounts.ts';
import { isWellKnownRole } from '../../engine/mail.ts';
import { SNOOZED_PREFIX } from '../../engine/tasks.ts';
import type { ToolAnswer, ToolArguments } from '../auth/toolRequest.ts';
import { foldersNamed, isInBin, isLabelRemoved, NEVER_BATCH_ROLES, placeName, placeOf } from './batchGrants.ts';
import { noSuchFolder } from './calledFolders.ts';
import { resolveCreatedFolder, resolveFolderKey, resolveNewFolderName, resolveScopedAccountId } from './engineStore.ts';
import type { MailImapStore } from './mailTool.ts';
import { readSettingsPatch } from './settingsPatch.ts';
import { DEFERRED_P4, MESSAGE_TOOLS } from './toolClasses.ts';
import { failed, failureIn, type Failed } from './toolFailure.ts';

const INSTEAD = 'mail_quarantine sets a message aside';
const IN_CLOUD = 'agents only read a mailbox in the Tavren cloud';

const MOVING_TOOLS: ReadonlySet<string> = new Set(['mail_archive', 'mail_move', 'mail_label', 'mail_quarantine']);

/** Whatever else stands there would be taken for a no. */
const SWITCHES = ['unread', 'read', 'flagged', 'starred', 'remove'];

/**
 * Gives refusals one form, such as "mail_move: account_id required — nothing was done", so the
 * agent knows that the mailbox is unchanged.
 */
const nothingDone = (tool: string, why: string): Failed => failed(`${tool}: ${why} — nothing was done`);

export interface MessageTarget {
  ok: true;
  /** With the account to which the message belongs. */
  args: ToolArguments;
  /**
   * What getMessage answered, on which the checks were made.
   */
  answer: ToolAnswer;
}

/** The one message that a call is about, as the store has it. A conversation may have grown since the agent has read it. */
export async function targetOf(
  tool: string,
  args: ToolArguments,
  store: MailImapStore,
): Promise<MessageTarget | Failed> {
  const { message_id: messageId, account_id: named } = args;
  if (!isFilledText(messageId)) return nothingDone(tool, 'message_id required (a conversation alone is not enough)');
  // The cloud is ruled out before the store is asked for the message.
  const scoped = resolveScopedAccountId(args);
  if (scoped && isPlatformShapedAccountId(scoped)) return nothingDone(tool, IN_CLOUD);
  // A blank account_id counts as none. The store then looks without an account, and the owner it
  // reports is used.
  const accountId = isFilledText(named) ? named.trim() : undefined;
  const answer = await store.getMessage({ message_id: messageId, ...(accountId && { account_id: accountId }) });
  const failure = failureIn(answer);
  if (failure) return nothingDone(tool, failure.error);
  const { account_id: owner, labels } = fieldsOf(answer['message']);
  if (!isFilledText(owner)) return nothingDone(tool, 'that message is not on this computer');
  // Refused even though the message exists: the agent has a wrong idea of where it is, and the
  // call would go to the wrong mailbox.
  if (accountId && accountId !== owner) return nothingDone(tool, 'that message belongs to another account');
  // Somebody may be writing it, and would go on with another copy.
  const isDraft = Array.isArray(labels) && labels.includes('drafts');
  if (isDraft && MOVING_TOOLS.has(tool)) return nothingDone(tool, 'that message is a draft, and stays in Drafts');
  // When no account was named, the owner is filled in, so that what follows works on the account
  // where the message was found.
  return { ok: true, args: accountId ? args : { ...args, account_id: owner }, answer };
}

/** The folders in which a call would change something depend on what they are for. */
export const needsFolders = (tool: string): boolean =>
  ['mail_move', 'mail_label', 'mail_create_folder', 'mail_rename_folder', 'mail_delete_folder'].includes(tool);

/** Why a mailbox can't be changed as a call wants it. `folders` is empty where nobody can tell them. */
export async function obstacleTo(
  tool: string,
  args: ToolArguments,
  folders: readonly FolderTreeNode[],
  store: MailImapStore,
  hasCategories: (accountId: AccountId) => boolean = () => true,
): Promise<Failed | undefined> {
  // The question about an event looks into the calendar itself.
  if (DEFERRED_P4.has(tool)) return undefined;
  // From here the checks go from cheap to costly: first the arguments, then the list of accounts,
  // then what the single tool needs. The first obstacle ends the search.
  const accountId = resolveScopedAccountId(args);
  if (!accountId) return nothingDone(tool, 'account_id required');
  // Settings are the exception: they may be set for an account in the cloud too.
  if (tool !== 'settings_set' && isPlatformShapedAccountId(accountId)) return nothingDone(tool, IN_CLOUD);
  // For a message, targetOf is what ties it to an account, so the list of accounts is not read for
  // these tools.
  const missing = MESSAGE_TOOLS.has(tool) ? undefined : await missingAccount(accountId, store);
  if (missing) return nothingDone(tool, missing);
  // Null counts as left out. The text "false" or the number 0 is unclear, and is refused for
  // message tools instead of being read as some yes or no.
  const unclear = SWITCHES.find((name) => !['undefined', 'boolean'].includes(typeof (args[name] ?? undefined)));
  if (unclear && MESSAGE_TOOLS.has(tool)) return nothingDone(tool, `${unclear} must be true or false`);
  switch (tool) {
    case 'settings_set': {
      const read = readSettingsPatch(args);
      if (!read.ok) return failed(read.error);
      const { enabled, internal_html, external_html } = read.patch.out_of_office ?? {};
      // Asked only when the reply is being switched on; one text, internal or external, is enough.
      // Switching it off needs none.
      if (enabled && !isFilledText(internal_html) && !isFilledText(external_html)) {
        return nothingDone(tool, 'out_of_office needs a text, or people get an empty letter');
      }
      // A provider without one, and a sign-in that doesn't allow it, say so here already.
      const reply = read.patch.out_of_office && (await store.getReply?.({ account_id: accountId }));
      // Without a change to the reply, or without getReply in the store, nothing was asked and
      // this is no obstacle.
      const failure = reply && failureIn(reply);
      return failure && nothingDone(tool, failure.error);
    }
    case 'mail_move':
    case 'mail_label':
      return placeObstacle(tool, args, folders, hasCategories(accountId));
    case 'mail_create_folder':
      return createObstacle(tool, args, folders);
    case 'mail_rename_folder':
      return renameObstacle(tool, args, folders);
    case 'mail_delete_folder':
      // An unknown folder yields undefined here, which equals no parent, so folderObstacle below
      // gets to say that it doesn't exist.
      if (folders.some(({ parent }) => parent !== null && parent === folderOf(args, folders)?.scope_key)) {
        return nothingDone(tool, 'this folder holds other folders');
      }
      // The store is asked for mail only after folderObstacle has found nothing, so a system
      // folder is refused without that read.
      return folderObstacle(tool, args, folders) ?? mailObstacle(tool, accountId, folderOf(args, folders), store);
    default:
      return undefined;
  }
}

/** What is kept for an account that isn't there, nobody ever finds. */
export async function missingAccount(accountId: AccountId, store: MailImapStore): Promise<string | undefined> {
  const { accounts, error } = await store.listAccounts();
  if (isFilledText(error)) return error;
  // If the answer holds no list, nobody can tell, and the account counts as present.
  const isHere = !Array.isArray(accounts) || accounts.some((account) => fieldsOf(account)['account_id'] === accountId);
  return isHere ? undefined : 'there is no such account on this computer';
}

/**
 * Agents may name a folder by its key or by its role. The first match in the order of the list
 * wins.
 */
const folderOf = (args: ToolArguments, folders: readonly FolderTreeNode[]) => {
  const key = resolveFolderKey(args);
  return folders.find(({ scope_key, role }) => scope_key === key || role === key);
};

function folderObstacle(tool: string, args: ToolArguments, folders: readonly FolderTreeNode[]): Failed | undefined {
  if (!resolveFolderKey(args)) return nothingDone(tool, 'key required');
  const folder = folderOf(args, folders);
  // An empty list means that the folders are unknown, not that there are none, so it is no reason
  // to refuse.
  if (!folder) return folders.length > 0 ? nothingDone(tool, noSuchFolder(folders)) : undefined;
  return isWellKnownRole(folder.role) ? nothingDone(tool, 'system folders stay as they are') : undefined;
}

function createObstacle(tool: string, args: ToolArguments, folders: readonly FolderTreeNode[]): Failed | undefined {
  // Without a parent the folder is to lie at the top, which null stands for.
  const { name, parent = null } = resolveCreatedFolder(args);
  return name ? newFolderObstacle(tool, folders, name, parent) : nothingDone(tool, 'folder name required');
}

function renameObstacle(tool: string, args: ToolArguments, folders: readonly FolderTreeNode[]): Failed | undefined {
  const name = resolveNewFolderName(args);
  if (!name) return nothingDone(tool, 'new_name required');
  // A renamed folder stays under its parent, so the new name is compared with the folders beside
  // it. The folder itself is among them, so its present name counts as taken.
  const parent = folderOf(args, folders)?.parent ?? null;
  return folderObstacle(tool, args, folders) ?? newFolderObstacle(tool, folders, name, parent);
}

async function mailObstacle(
  tool: string,
  accountId: AccountId,
  folder: FolderTreeNode | undefined,
  store: MailImapStore,
): Promise<Failed | undefined> {
  if (!folder) return undefined;
  // One conversation is enough to show that the folder isn't empty.
  const { threads } = await store.listThreads({ account_id: accountId, folder: { custom: folder.role }, limit: 1 });
  const isEmpty = !Array.isArray(threads) || threads.length === 0;
  return isEmpty ? undefined : nothingDone(tool, 'agents delete only empty folders, and this one holds mail');
}

function placeObstacle(
  tool: string,
  args: ToolArguments,
  folders: readonly FolderTreeNode[],
  hasCategories: boolean,
): Failed | undefined {
  const place = placeOf(tool, args);
  const name = placeName(place);
  if (!name) return nothingDone(tool, `${tool === 'mail_move' ? 'to' : 'label'} required`);
  // Taking a label off puts the message nowhere, so the refusals for snoozing, Trash, Spam and
  // Drafts hold only for moving and adding.
  if (tool === 'mail_move' || !isLabelRemoved(args)) {
    if (name.startsWith(SNOOZED_PREFIX)) return nothingDone(tool, `agents snooze nothing; ${INSTEAD}`);
    // Catches " Trash " as well as "trash". The folders that the place names are checked too,
    // because a key or a name can lead into the bin without looking like its role.
    const role = name.trim().toLowerCase();
    const named = foldersNamed(place, folders);
    if (NEVER_BATCH_ROLES.has(role) || named.some((folder) => isInBin(folder, folders))) {
      return nothingDone(tool, `agents move nothing to Trash or Spam; ${INSTEAD}`);
    }
    // There it would be taken for a draft, which no agent gets out again.
    if (role === 'drafts' || named.some((folder) => folder.role === 'drafts')) {
      return nothingDone(tool, 'agents move nothing to Drafts');
    }
  }
  // A category needs no folder of its name. Where the account has no categories, the label has to
  // be an existing folder, just as the target of a move does.
  const isCategory = tool === 'mail_label' && hasCategories && typeof place !== 'string';
  if (isCategory || isWellKnownRole(name) || folders.length === 0) return undefined;
  const folder = folders.find(({ scope_key, role }) => [scope_key, role].includes(name));
  if (!folder) return nothingDone(tool, noSuchFolder(folders));
  // Only an explicit 0 refuses; a folder that doesn't say whether it can hold mail passes.
  return folder.selectable === 0 ? nothingDone(tool, 'this folder holds only other folders') : undefined;
}

function newFolderObstacle(
  tool: string,
  folders: readonly FolderTreeNode[],
  name: string,
  parent: string | null,
): Failed | undefined {
  if (folders.length === 0) return undefined;
  // Only the exact key counts for a parent, not its role or the name it is shown by.
  if (parent !== null && !folders.some(({ scope_key }) => scope_key === parent)) {
    return nothingDone(tool, 'there is no such parent folder; name it by its key');
  }
  // Reads the separator off a nested folder: with the parent "INBOX" and the key "INBOX.Lists",
  // the character at position 5 is ".". Where no key begins with its parent's, "/" is assumed.
  const inner = folders.find((folder) => folder.parent !== null && folder.scope_key.startsWith(folder.parent));
  const separator = inner ? inner.scope_key.charAt(inner.parent!.length) : '/';
  // A separator in the name would make a nested folder out of it. Control characters, line breaks
  // among them, are refused too.
  if (name.includes(separator) || /[\p{Cc}\p{Zl}\p{Zp}]/u.test(name)) {
    return nothingDone(tool, 'this cannot be the name of a folder');
  }
  // Looks only under the same parent, so "2024" may exist below both "Work" and "Home". The new
  // name is trimmed first, and case makes a difference.
  const isTaken = folders.some((folder) => folder.parent === parent && folder.display_name === name.trim());
  return isTaken ? nothingDone(tool, 'a folder with this name exists already') : undefined;
}
