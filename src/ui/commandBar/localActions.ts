/** Turns a short request about the selected message, such as "archive this", into a change of the user's own mailbox. */
import type { ExecuteTaskCommand } from '../../../bridge/gates.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { executeTaskCommand } from '../../engine/tasks.ts';
import type { CommandSink } from '../mailTasks.ts';
import { MAIL_ACTIONS, type ActionDetails, type MailActionId } from '../mailbox/triage/mailActions.ts';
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

interface LocalRequest {
  /** The mailbox's own action that it stands for. */
  action: MailActionId;
  details?: ActionDetails;
  title: string;
  /** Whole words that ask for it. The first action that is asked for is the one. */
  words: RegExp;
}

export const LOCAL_ACTIONS: Readonly<Record<LocalMailActionKind, LocalRequest>> = {
  unstar: {
    action: 'star',
    details: { isStarred: false },
    title: 'Remove the star',
    words: /\bunstar\b|\bremove\b.*\bstar\b/i,
  },
  star: { action: 'star', details: { isStarred: true }, title: 'Star this message', words: /\bstar\b/i },
  trash: { action: 'delete', title: 'Delete this message', words: /\b(delete|bin|trash)\b/i },
  archive: { action: 'archive', title: 'Archive this message', words: /\barchive\b/i },
  markUnread: { action: 'mark-unread', title: 'Mark this message unread', words: /\bunread\b/i },
  markRead: { action: 'mark-read', title: 'Mark this message read', words: /\bmark\b.*\bread\b/i },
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

/** For the one message: nothing is known of it, nor of where it lies. */
export function localActionToMailTask({ kind, target: { messageId } }: LocalMailAction): ExecuteTaskCommand['task'] {
  const { action, details } = LOCAL_ACTIONS[kind];
  const change = MAIL_ACTIONS[action].change?.({ ...details, listFolder: null, areStarred: () => false });
  const [task] = change?.tasksFor({ messageId, labels: [], unread: false, starred: false, date: '' }) ?? [];
  return task!;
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
