/** Turns a short request about the selected message, such as "archive this", into a change of the user's own mailbox. */
import type { ExecuteTaskCommand } from '../../../bridge/gates.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { executeTaskCommand } from '../../engine/tasks.ts';
import type { CommandSink } from '../mailTasks.ts';
import {
  MAIL_ACTION_IDS,
  MAIL_ACTIONS,
  type ActionRequest,
  type ActionRequestId,
  type MailActionId,
} from '../mailbox/triage/mailActions.ts';
import { REVERSIBLE, type CommandReversibility } from './commands.ts';

export type LocalMailActionKind = ActionRequestId;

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

interface LocalRequest extends ActionRequest {
  /** The mailbox's own action that it stands for. */
  action: MailActionId;
}

const requestsOf = (action: MailActionId): [string, LocalRequest][] =>
  Object.entries(MAIL_ACTIONS[action].requests ?? {}).map(([kind, request]) => [kind, { ...request, action }]);

/** "Delete this unread message" and "star this PIN" ask for what is done to the mail. */
const placeOf = ({ isAlsoDescription, action }: LocalRequest) =>
  isAlsoDescription ? 2 : MAIL_ACTIONS[action].change ? 0 : 1;

/** The first one that is asked for is the one. "Archive" and "trash" may be where it lies, so they come after a star. */
export const LOCAL_ACTIONS = Object.fromEntries(
  MAIL_ACTION_IDS.toReversed()
    .flatMap(requestsOf)
    .toSorted(([, one], [, other]) => placeOf(one) - placeOf(other)),
) as Readonly<Record<LocalMailActionKind, LocalRequest>>;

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

/**
 * For the one message: nothing is known of it, nor of where it lies. Undefined for what this device only remembers, of which
 * no mail server hears.
 */
export function localActionToMailTask({
  kind,
  target: { messageId },
}: LocalMailAction): ExecuteTaskCommand['task'] | undefined {
  const { action, details } = LOCAL_ACTIONS[kind];
  const change = MAIL_ACTIONS[action].change?.({ isOn: true, ...details, listFolder: null });
  return change?.tasksFor({ messageId, labels: [], unread: false, starred: false, date: '' })[0];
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
  const task = localActionToMailTask(action);
  if (!task) return { status: 'unrecognised' };
  if (!(await confirm())) return { status: 'cancelled' };
  await sink(executeTaskCommand(account, nextRequestId(), task));
  return { status: 'dispatched' };
}
