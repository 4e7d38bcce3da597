/**
 * Decide which commands a page may have carried out. The bridge asks before it sends and the main process asks again
 * before anything reaches the engine. What is not exactly as expected is refused; a gate never throws.
 */
import type { AccountId } from '../src/engine/accounts.ts';
import type { Command } from '../src/engine/commands.ts';
import type { EventOf } from '../src/engine/events.ts';
import { LABEL_KINDS, type MailTask } from '../src/engine/tasks.ts';
import type { SendDraftRequest, SendDraftResult } from './sending.ts';
import { isNonEmptyText, isObject, isOneOf } from './values.ts';

/**
 * This list is both the runtime check in taskRejection and the source of the type in
 * ExecuteTaskCommand. A name added here is at once let through for pages.
 */
export const EXECUTABLE_TASK_OPS = [
  'save_draft',
  'discard_draft',
  'set_unread',
  'set_starred',
  'add_label',
  'remove_label',
  'archive',
  'move',
  'empty_trash',
  'create_folder',
  'rename_folder',
  'delete_folder',
] as const;

/**
 * Also types the keys of REQUIRED_FIELDS. That table is partial, so the compiler does not ask for
 * an entry when a name is added here; without one, only request_id and account_id are checked.
 */
export const MAILBOX_SETTINGS_COMMANDS = [
  'get_settings',
  'set_settings',
  'list_rules',
  'create_rule',
  'update_rule',
  'delete_rule',
  'list_local_rules',
  'upsert_local_rule',
  'delete_local_rule',
  'reorder_local_rules',
  'get_out_of_office',
  'apply_out_of_office',
  'set_signature',
] as const;

/** A send is no such task: it cannot be written down here. */
export interface ExecuteTaskCommand {
  command: 'execute_task';
  request_id: number;
  account_id: AccountId;
  task: MailTask<(typeof EXECUTABLE_TASK_OPS)[number]>;
}

export type MailboxSettingsCommand = Command<(typeof MAILBOX_SETTINGS_COMMANDS)[number]>;

export interface Rejection<Code extends string = string> {
  code: Code;
  message: string;
}

/**
 * taskRejection itself gives only the first three of these codes.
 */
type TaskRejection = Rejection<
  'not_execute_task' | 'malformed_task' | 'send_draft_forbidden' | 'unknown_account' | 'open_window'
>;
type SettingsRejection = Rejection<
  'not_mailbox_settings' | 'malformed_command' | 'unknown_account' | 'no_engine' | 'open_window'
>;

/** Accepted means on its way: the outcome follows as a `task_result` event with this id. */
export type ExecuteTaskAck = { accepted: true; requestId: number } | { accepted: false; rejection: TaskRejection };

export type MailboxSettingsReply = EventOf<
  'settings' | 'rules' | 'rule_result' | 'local_rules' | 'out_of_office' | 'task_result'
>;

export type MailboxSettingsResult =
  | { ok: true; event: MailboxSettingsReply }
  | { ok: false; rejection: SettingsRejection };

export type PreloadGateDecision = { forward: true } | { forward: false; result: SendDraftResult };

/**
 * Check `forward` first: it decides whether there is a command to pass on or a ready refusal to
 * answer with.
 */
export type ExecuteTaskGateDecision =
  | { forward: true; command: ExecuteTaskCommand }
  | { forward: false; ack: Extract<ExecuteTaskAck, { accepted: false }> };

export type MailboxSettingsGateDecision =
  | { forward: true; command: MailboxSettingsCommand }
  | { forward: false; result: Extract<MailboxSettingsResult, { ok: false }> };

/** Looks for presence alone; whether the token is worth anything only the main process knows. */
export function preloadSendGate(request: SendDraftRequest | null | undefined): PreloadGateDecision {
  // A null or undefined request yields three undefined values and so counts as incomplete instead
  // of throwing. The accountId is not looked at.
  const isComplete = [request?.intentToken, request?.operationId, request?.draftId].every(isNonEmptyText);
  return isComplete ? { forward: true } : { forward: false, result: { ok: false, rejectedReason: 'missing' } };
}

export function gateExecuteTask(command: unknown): ExecuteTaskGateDecision {
  // The command goes on as the same object. The cast below vouches for the envelope, the op and
  // the label kind only; other task fields, such as message_id, are not checked here.
  const rejection = taskRejection(command);
  return rejection
    ? { forward: false, ack: { accepted: false, rejection } }
    : { forward: true, command: command as ExecuteTaskCommand };
}

/**
 * Returns the first failing check, or undefined when all pass, so the order of the lines decides
 * which code and message the caller gets.
 */
function taskRejection(command: unknown): TaskRejection | undefined {
  const malformed = (message: string): TaskRejection => ({ code: 'malformed_task', message });
  if (!isObject(command) || command['command'] !== 'execute_task') {
    return { code: 'not_execute_task', message: 'tavren:live:execute-task carries execute_task commands only' };
  }
  // Number.isFinite converts nothing: the text '7', NaN and Infinity are refused, while 0 passes.
  if (!Number.isFinite(command['request_id'])) return malformed('execute_task requires a numeric request_id');
  if (!isNonEmptyText(command['account_id'])) return malformed('execute_task requires a non-empty account_id');
  // A task that is null or no object becomes an empty one, so the destructuring cannot throw and
  // the op check below refuses it.
  const { op, as: labelKind } = isObject(command['task']) ? command['task'] : {};
  if (typeof op !== 'string') return malformed('execute_task requires a task with a string op');
  // Must stand before the allowlist check, which would also refuse send_draft but under the
  // general malformed_task code.
  if (op === 'send_draft') {
    return {
      code: 'send_draft_forbidden',
      message:
        'send_draft never rides the generic execute-task channel — sends go exclusively through the nonce-gated tavren:send-draft',
    };
  }
  if (!isOneOf(EXECUTABLE_TASK_OPS, op)) return malformed(`unknown task op '${op}' (fail-closed allowlist)`);
  // Judged for every op, not just the label ones. A task without `as` passes, but an explicit null
  // is refused.
  if (labelKind !== undefined && !isOneOf(LABEL_KINDS, labelKind)) {
    return malformed(`${op} requires a label that is a folder or a category`);
  }
  return undefined;
}

export function gateMailboxSettings(command: unknown): MailboxSettingsGateDecision {
  const rejection = settingsRejection(command);
  return rejection
    ? { forward: false, result: { ok: false, rejection } }
    : { forward: true, command: command as MailboxSettingsCommand };
}

/**
 * The requirement completes the sentence "<command> requires …" in the rejection message.
 */
type FieldCheck = [field: string, isValid: (value: unknown) => boolean, requirement: string];

/** A list passes here: the engine looks at the fields again. */
const RULE: FieldCheck = ['rule', isObject, 'a rule object'];
/**
 * For update_rule and delete_rule, whose ids are text. delete_local_rule has a check of its own,
 * because local rules are numbered with integers.
 */
const RULE_ID: FieldCheck = ['rule_id', isNonEmptyText, 'a non-empty rule_id'];

/** What each command needs beside its account, in the order in which it is asked for. */
const REQUIRED_FIELDS: Partial<Record<MailboxSettingsCommand['command'], FieldCheck[]>> = {
  set_settings: [['patch', isObject, 'a patch object']],
  create_rule: [RULE],
  update_rule: [RULE, RULE_ID],
  delete_rule: [RULE_ID],
  upsert_local_rule: [RULE],
  delete_local_rule: [['rule_id', Number.isInteger, 'an integer rule_id']],
  reorder_local_rules: [
    ['rule_ids', (ids) => Array.isArray(ids) && ids.every(Number.isInteger), 'an integer rule_ids array'],
  ],
  set_signature: [
    ['identity', isNonEmptyText, 'a non-empty identity'],
    // Empty clears the signature.
    ['html', (html) => typeof html === 'string', 'a string html'],
  ],
};

/**
 * Two stages: the name must be on the allowlist, then the fields are checked. A wrong name gives
 * not_mailbox_settings, a wrong field malformed_command.
 */
function settingsRejection(command: unknown): SettingsRejection | undefined {
  if (!isObject(command) || typeof command['command'] !== 'string') {
    return {
      code: 'not_mailbox_settings',
      message: 'tavren:live:mailbox-settings carries mailbox-settings commands only',
    };
  }
  const tag = command['command'];
  if (!isOneOf(MAILBOX_SETTINGS_COMMANDS, tag)) {
    return {
      code: 'not_mailbox_settings',
      message: `command '${tag}' is not a mailbox-settings command (fail-closed allowlist)`,
    };
  }
  // The envelope comes before the command's own fields, so a bad request_id is reported ahead of a
  // bad rule.
  const checks: FieldCheck[] = [
    ['request_id', Number.isFinite, 'a numeric request_id'],
    ['account_id', isNonEmptyText, 'a non-empty account_id'],
    ...(REQUIRED_FIELDS[tag] ?? []),
  ];
  // `find` stops at the first failure, so the message names one field even if several are wrong.
  // For delete_local_rule with rule_id 1.5 the envelope passes, Number.isInteger fails, and the
  // message reads "delete_local_rule requires an integer rule_id". If nothing fails, `failed` is
  // undefined and so is the result.
  const failed = checks.find(([field, isValid]) => !isValid(command[field]));
  return failed && { code: 'malformed_command', message: `${tag} requires ${failed[2]}` };
}
