/** Whether a conversation may be dropped on a folder. What is not known for sure is refused. */
import type { AccountId } from '../../../engine/accounts.ts';
import { isWellKnownRole, type FolderRole } from '../../../engine/mail.ts';
import type { UnifiedFolderItem } from '../folders/folderModel.ts';
import { folderRolesEqual } from './threadTargets.ts';

/** Under which a dragged conversation carries its id; of several, one a line. */
export const THREAD_DRAG_MIME = 'application/x-tavren-thread';

export type ThreadDropTarget = Pick<UnifiedFolderItem, 'selectable' | 'role' | 'wellKnown'>;

export type ThreadDropRefusal =
  | 'read-only'
  | 'foreign-payload'
  | 'missing-thread'
  | 'not-selectable'
  | 'cross-account'
  | 'same-folder';

export type ThreadDropDecision =
  | { ok: true; threadId: string; to: FolderRole }
  | { ok: false; reason: ThreadDropRefusal };

export interface ThreadDrop {
  /** Null when what is dragged is no conversation. */
  threadId: string | null | undefined;
  target: ThreadDropTarget;
  /** The folder that the list shows; null in a view. */
  currentFolder: FolderRole | null;
  readOnly: boolean | undefined;
  sourceAccountId?: AccountId | null | undefined;
  /** Absent where the folder stands for every mailbox. */
  targetAccountId?: AccountId | undefined;
}

export const folderRoleFromDropTarget = ({ role, wellKnown }: ThreadDropTarget): FolderRole =>
  wellKnown && isWellKnownRole(role) ? role : { custom: role };

export function crossAccountDropRefusal(
  sourceAccountId: AccountId | null | undefined,
  targetAccountId: AccountId,
): 'cross-account' | undefined {
  return sourceAccountId && sourceAccountId === targetAccountId ? undefined : 'cross-account';
}

export function decideThreadDrop(drop: ThreadDrop): ThreadDropDecision {
  const { threadId, target, currentFolder, readOnly, sourceAccountId, targetAccountId } = drop;
  const refuse = (reason: ThreadDropRefusal): ThreadDropDecision => ({ ok: false, reason });
  if (readOnly !== false) return refuse('read-only');
  if (threadId == null) return refuse('foreign-payload');
  if (threadId === '') return refuse('missing-thread');
  if (!target.selectable) return refuse('not-selectable');
  const refusal = targetAccountId !== undefined && crossAccountDropRefusal(sourceAccountId, targetAccountId);
  if (refusal) return refuse(refusal);
  const to = folderRoleFromDropTarget(target);
  if (currentFolder !== null && folderRolesEqual(to, currentFolder)) return refuse('same-folder');
  return { ok: true, threadId, to };
}

const REFUSALS: Record<ThreadDropRefusal, string> = {
  'read-only': 'This mailbox is read-only, so its mail stays where it is.',
  'foreign-payload': 'Only conversations can be dropped on a folder.',
  'missing-thread': 'This conversation is no longer there.',
  'not-selectable': 'This folder holds only other folders.',
  'cross-account': 'Drag between mailboxes isn’t supported yet.',
  'same-folder': 'It is already in this folder.',
};

export const describeThreadDropRefusal = (reason: ThreadDropRefusal): string => REFUSALS[reason];
