/** Turns a short request about the selected message, such as "archive this", into a change of the user's own mailbox. */
import type { ExecuteTaskCommand } from '../../../bridge/gates.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { archive, executeTaskCommand, move, setStarred, setUnread } from '../../engine/tasks.ts';
import type { IconName } from '../graphics/names.ts';
import type { CommandSink } from '../mailTasks.ts';
import { REVERSIBLE, type CommandReversibility } from './commands.ts';

export type LocalMailActionKind = 'archive' | 'trash' | 'star' | 'unstar' | 'markRead' | 'markUnread';

export interface LocalActionTarget {
  messageId: string;
  subject?: string;
}

export type LocalActionReversibility = CommandReversibility;

export interface LocalMailAction {
  kind: LocalMailActionKind;
  target: LocalActionTarget;
  reversibility: LocalActionReversibility;
}

export interface LocalActionExecutorDeps {
  sink?: CommandSink;
  accountId(): AccountId | null | undefined;
  confirm(): boolean | Promise<boolean>;
  nextRequestId(): number;
}

export type LocalActionOutcome = {
  status: 'dispatched' | 'cancelled' | 'unrecognised' | 'no_target' | 'no_account' | 'no_engine';
};

interface LocalActionText {
  title: string;
  icon: IconName;
  /** Whole words that ask for it. The first action that is asked for is the one. */
  words: RegExp;
}

export const LOCAL_ACTIONS: Readonly<Record<LocalMailActionKind, LocalActionText>> = {
  unstar: { title: 'Remove the star', icon: 'star', words: /\bunstar\b|\bremove\b.*\bstar\b/i },
  star: { title: 'Star this message', icon: 'star', words: /\bstar\b/i },
  trash: { title: 'Delete this message', icon: 'delete', words: /\b(delete|bin|trash)\b/i },
  archive: { title: 'Archive this message', icon: 'archive', words: /\barchive\b/i },
  markUnread: { title: 'Mark this message unread', icon: 'mark-unread', words: /\bunread\b/i },
  markRead: { title: 'Mark this message read', icon: 'mark-read', words: /\bmark\b.*\bread\b/i },
};

export function interpretLocalMailAction(
  text: string,
  target: LocalActionTarget | null | undefined,
): LocalMailAction | null {
  // Replies are written in the composer, and whoever types an operator is searching.
  if (!target || /\breply\b|\w:/i.test(text)) return null;
  const kinds = Object.keys(LOCAL_ACTIONS) as LocalMailActionKind[];
  const kind = kinds.find((kind) => LOCAL_ACTIONS[kind].words.test(text));
  return kind ? { kind, target, reversibility: REVERSIBLE } : null;
}

export function localActionToMailTask({ kind, target: { messageId } }: LocalMailAction): ExecuteTaskCommand['task'] {
  switch (kind) {
    case 'archive':
      return archive(messageId);
    case 'trash':
      return move(messageId, 'trash');
    case 'star':
    case 'unstar':
      return setStarred(messageId, kind === 'star');
    case 'markRead':
    case 'markUnread':
      return setUnread(messageId, kind === 'markUnread');
  }
}

/** Rejects when the sink does. */
export async function executeLocalMailAction(
  { sink, accountId, confirm, nextRequestId }: LocalActionExecutorDeps,
  action: LocalMailAction | null,
): Promise<LocalActionOutcome> {
  if (!action) return { status: 'unrecognised' };
  if (!action.target?.messageId) return { status: 'no_target' };
  const account = accountId();
  if (!account) return { status: 'no_account' };
  if (!sink) return { status: 'no_engine' };
  if (!(await confirm())) return { status: 'cancelled' };
  await sink(executeTaskCommand(account, nextRequestId(), localActionToMailTask(action)));
  return { status: 'dispatched' };
}
