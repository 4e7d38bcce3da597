/** Finds out what can't be done before anybody is asked for it. */
import { fieldsOf, isFilledText } from '../../../bridge/values.ts';
import type { FolderTreeNode } from '../../data/threadLists.ts';
import { isPlatformShapedAccountId } from '../../engine/accounts.ts';
import { isWellKnownRole } from '../../engine/mail.ts';
import { SNOOZED_PREFIX } from '../../engine/tasks.ts';
import { foldersNamed, isLabelRemoved, NEVER_BATCH_ROLES, placeName, placeOf } from './batchGrants.ts';
import type { MailImapStore, ToolAnswer, ToolArguments } from './mailTool.ts';
import { failed, type Failed, hasFailed } from './toolFailure.ts';

const INSTEAD = 'mail_quarantine sets a message aside';

const nothingDone = (tool: string, why: string): Failed => failed(`${tool}: ${why} — nothing was done`);

export interface MessageTarget {
  ok: true;
  /** With the account to which the message belongs. */
  args: ToolArguments;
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
  const accountId = isFilledText(named) ? named.trim() : undefined;
  const answer = await store.getMessage({ message_id: messageId, ...(accountId && { account_id: accountId }) });
  if (hasFailed(answer)) return nothingDone(tool, answer.error);
  const { account_id: owner } = fieldsOf(answer['message']);
  if (!isFilledText(owner)) return nothingDone(tool, 'that message is not on this computer');
  if (accountId && accountId !== owner) return nothingDone(tool, 'that message belongs to another account');
  return { ok: true, args: accountId ? args : { ...args, account_id: owner }, answer };
}

/** Why mail can't be changed as a call wants it. `folders` are null where nobody can tell them. */
export function obstacleTo(
  tool: string,
  args: ToolArguments,
  folders: readonly FolderTreeNode[] | null,
): Failed | undefined {
  const accountId = args['account_id'];
  if (tool.startsWith('mail_') && isFilledText(accountId) && isPlatformShapedAccountId(accountId.trim())) {
    return nothingDone(tool, 'agents can’t change a mailbox in the Tavren cloud');
  }
  const { rrule } = fieldsOf(args['event'] ?? args);
  if (tool.startsWith('cal_') && isFilledText(rrule)) {
    return nothingDone(tool, 'repeating events can’t be written from here');
  }
  return tool === 'mail_move' || tool === 'mail_label' ? placeObstacle(tool, args, folders ?? []) : undefined;
}

function placeObstacle(tool: string, args: ToolArguments, folders: readonly FolderTreeNode[]): Failed | undefined {
  const place = placeOf(tool, args);
  const name = placeName(place);
  if (!name) return nothingDone(tool, `${tool === 'mail_move' ? 'to' : 'label'} required`);
  if (tool === 'mail_label' && isLabelRemoved(args)) return undefined;
  if (name.startsWith(SNOOZED_PREFIX)) return nothingDone(tool, `agents snooze nothing; ${INSTEAD}`);
  // Some servers empty the folders within a bin along with it.
  const isInBin = ({ role, parent }: FolderTreeNode): boolean =>
    NEVER_BATCH_ROLES.has(role) || folders.some((folder) => folder.scope_key === parent && isInBin(folder));
  if (NEVER_BATCH_ROLES.has(name.trim().toLowerCase()) || foldersNamed(place, folders).some(isInBin)) {
    return nothingDone(tool, `agents move nothing to Trash or Spam; ${INSTEAD}`);
  }
  // What is no folder may still be a category.
  const isFolder = isWellKnownRole(name) || folders.some((folder) => [folder.scope_key, folder.role].includes(name));
  return tool === 'mail_label' || isFolder || folders.length === 0
    ? undefined
    : nothingDone(tool, 'there is no such folder');
}
