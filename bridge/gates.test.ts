/*
 * Runs the three gates of gates.ts on plain objects, with no bridge or engine around them. The
 * send gate gets a few requests by hand; the other two get one valid command per allowed name,
 * then a table of commands that must be refused. The loops read the allowlists themselves, so a
 * name added there is tried here at once, and a settings command that needs more than its envelope
 * also needs an entry in FIELDS. Table rows start from a valid command and spoil parts of it.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import {
  EXECUTABLE_TASK_OPS,
  gateExecuteTask,
  gateMailboxSettings,
  MAILBOX_SETTINGS_COMMANDS,
  preloadSendGate,
} from './gates.ts';

test('the send gate wants a token, an operation and a draft, and leaves the rest to the main process', () => {
  const request = { operationId: 'o', accountId: 'a', draftId: 'd', intentToken: 't' };
  const missing = { forward: false, result: { ok: false, rejectedReason: 'missing' } };
  // An empty accountId still goes forward, since the gate looks at the token, the operation and
  // the draft only.
  assert.deepEqual(preloadSendGate({ ...request, accountId: '' }), { forward: true });
  const incomplete = [
    null,
    undefined,
    { ...request, operationId: '' },
    { ...request, draftId: '' },
    { ...request, intentToken: '' },
  ];
  for (const refused of incomplete) assert.deepEqual(preloadSendGate(refused), missing);
});

/**
 * Valid as it stands; the rows below spread it and override what they need.
 */
const TASK = { command: 'execute_task', request_id: 1, account_id: 'acc:a', task: { op: 'archive', message_id: 'm' } };

/**
 * Where a row has several faults, the message shows which check comes first: a bare `{ command:
 * 'execute_task' }` also lacks an account and a task, yet the answer names request_id.
 */
const refusedTasks: [command: unknown, code: string, message: RegExp][] = [
  [undefined, 'not_execute_task', /execute_task commands only/],
  ['execute_task', 'not_execute_task', /only/],
  [{ ...TASK, command: 'search' }, 'not_execute_task', /only/],
  [{ command: 'execute_task' }, 'malformed_task', /request_id/],
  [{ ...TASK, request_id: NaN }, 'malformed_task', /request_id/],
  [{ ...TASK, account_id: '' }, 'malformed_task', /account_id/],
  [{ ...TASK, task: null }, 'malformed_task', /string op/],
  [{ ...TASK, task: { op: 7 } }, 'malformed_task', /string op/],
  [{ ...TASK, task: { op: 'send_draft', draft_id: 'd', intent: 't' } }, 'send_draft_forbidden', /tavren:send-draft/],
  [{ ...TASK, task: { op: 'add_label', as: 'color' } }, 'malformed_task', /a folder or a category/],
  [{ ...TASK, task: { op: 'set_focused_override' } }, 'malformed_task', /'set_focused_override'/],
];

test('the task gate lets the twelve tasks through unchanged and nothing else', () => {
  for (const op of EXECUTABLE_TASK_OPS) {
    const command = { ...TASK, task: { op, message_id: 'm' } };
    const decision = gateExecuteTask(command);
    // On success this yields the command, and strict equality on objects compares identity, so a
    // gate that forwarded a copy would fail here.
    assert.equal(decision.forward && decision.command, command);
  }
  for (const [command, code, message] of refusedTasks) {
    const decision = gateExecuteTask(command);
    // Both conditions also narrow the union types, without which `decision.ack.rejection` would
    // not compile.
    assert.ok(!decision.forward && !decision.ack.accepted);
    assert.equal(decision.ack.rejection.code, code);
    assert.match(decision.ack.rejection.message, message);
  }
});

/**
 * The least each command needs beside request_id and account_id. Names without an entry, such as
 * list_rules, spread undefined, which adds nothing.
 */
const FIELDS: Record<string, object> = {
  set_settings: { patch: {} },
  create_rule: { rule: {} },
  update_rule: { rule: {}, rule_id: 'r' },
  delete_rule: { rule_id: 'r' },
  upsert_local_rule: { rule: {} },
  delete_local_rule: { rule_id: 7 },
  reorder_local_rules: { rule_ids: [3, 1, 2] },
  set_signature: { identity: 'a@b.example', html: '' },
};
/**
 * The overrides come last, so a row can replace a default: `{ rule_id: 1.5 }` takes the place of
 * the 7 for delete_local_rule.
 */
const settingsCommand = (command: string, fields: object = {}) => ({
  command,
  request_id: 1,
  account_id: 'acc:a',
  ...FIELDS[command],
  ...fields,
});

/**
 * Messages are compared word for word. Rows with two bad fields pin the order of the checks:
 * update_rule with a null rule and an empty rule_id must complain of the rule, and set_signature
 * with both fields wrong must name the identity.
 */
const refusedSettings: [command: unknown, code: string, message: string][] = [
  [null, 'not_mailbox_settings', 'tavren:live:mailbox-settings carries mailbox-settings commands only'],
  [
    settingsCommand('send_draft'),
    'not_mailbox_settings',
    "command 'send_draft' is not a mailbox-settings command (fail-closed allowlist)",
  ],
  ...['7', NaN, Infinity].map((request_id): [unknown, string, string] => [
    settingsCommand('list_rules', { request_id }),
    'malformed_command',
    'list_rules requires a numeric request_id',
  ]),
  ...(
    [
      ['get_settings', { account_id: '' }, 'a non-empty account_id'],
      ['set_settings', { patch: 'x' }, 'a patch object'],
      ['update_rule', { rule: null, rule_id: '' }, 'a rule object'],
      ['update_rule', { rule_id: 7 }, 'a non-empty rule_id'],
      ['delete_local_rule', { rule_id: 1.5 }, 'an integer rule_id'],
      ['delete_local_rule', { rule_id: '7' }, 'an integer rule_id'],
      ['reorder_local_rules', { rule_ids: [1, '2'] }, 'an integer rule_ids array'],
      ['reorder_local_rules', { rule_ids: '1' }, 'an integer rule_ids array'],
      ['set_signature', { identity: '', html: 7 }, 'a non-empty identity'],
      ['set_signature', { html: null }, 'a string html'],
    ] as const
  ).map(([command, fields, requirement]): [unknown, string, string] => [
    settingsCommand(command, fields),
    'malformed_command',
    `${command} requires ${requirement}`,
  ]),
];

test('the settings gate lets the thirteen commands through unchanged and nothing else', () => {
  for (const name of MAILBOX_SETTINGS_COMMANDS) {
    const command = settingsCommand(name);
    const decision = gateMailboxSettings(command);
    assert.equal(decision.forward && decision.command, command);
  }
  for (const [command, code, message] of refusedSettings) {
    // The whole decision is compared, so an extra key beside the rejection would fail too.
    assert.deepEqual(gateMailboxSettings(command), {
      forward: false,
      result: { ok: false, rejection: { code, message } },
    });
  }
});
