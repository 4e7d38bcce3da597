/*
 * Checks how engine answers, and the lack of any, turn into results for accounts, offline changes
 * and the log of local rules. Most tests are tables: a canned answer goes in through a fake
 * sendCommand, and the whole result is compared strictly. The rule log instead runs on a
 * supervisor with fake engines, whose events pass through the real subscription.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { AccountConfig } from '../../engine/accounts.ts';
import type { EngineEvent, EventOf, ProbeLeg } from '../../engine/events.ts';
import { superviseFakes } from './fakeEngine.ts';
import { dismissOfflineOp, listOfflineOps, buildOfflineOpsEnginePort } from './offlineOps.ts';
import { attachLocalRuleErrorLog, buildAccountsEnginePort, createCommandSender } from './ports.ts';

const verdict = (ok: boolean, error: string | null): EngineEvent => ({
  event: 'task_result',
  request_id: 1,
  ok,
  error,
});
const accounts: EngineEvent = { event: 'accounts', request_id: 1, accounts: [] };
/**
 * The const assertion keeps 'tls' a literal type; as a plain string it could fail to fit the
 * account's server type.
 */
const server = { host: 'mail.example', port: 993, security: 'tls', username: 'ann', password: 'secret' } as const;
const config: AccountConfig = {
  account_id: 'acc:ann@mail.example',
  email: 'ann@mail.example',
  display_name: null,
  imap: server,
  smtp: server,
};

test('an account test tells what each server said, and fails on any answer to something else', async () => {
  const legs: ProbeLeg[] = [
    { leg: 'incoming', status: 'ok' },
    { leg: 'outgoing', status: 'failed' },
  ];
  // The first answer has no error field, which must come out as null. The second has no legs, and
  // the strict comparison would also refuse a key legs set to undefined. The third answers
  // something else and so fails by name.
  const cases: [answer: EngineEvent, result: unknown][] = [
    [
      { event: 'account_probe_result', request_id: 1, ok: false, legs },
      { ok: false, error: null, legs },
    ],
    [verdict(true, null), { ok: true, error: null }],
    [accounts, { ok: false, error: "unexpected engine response 'accounts'" }],
  ];
  for (const [answer, result] of cases) {
    const port = buildAccountsEnginePort({ sendCommand: async () => answer }, () => 1);
    assert.deepEqual(await port.testAccount(config), result);
  }
});

test('without an engine nothing is taken for sent', async () => {
  const send = createCommandSender(() => undefined);
  // The sender is async, so a missing engine shows as a rejection and not as a throw at the call.
  await assert.rejects(send({ command: 'network_changed' }), /no live engine running/);
  assert.deepEqual(await listOfflineOps(undefined), {
    ok: false,
    reason: 'no_engine',
    error: 'no local mail engine',
  });
  // The account and number are valid on purpose: they are checked before the port, and a bad one
  // would give a different error.
  assert.deepEqual(await dismissOfflineOp(undefined, 'acc-1', 7), { ok: false, error: 'engine unavailable' });
});

test('a failed local rule leaves one line in the log', () => {
  const { supervisor, latest, heard, listen } = superviseFakes();
  supervisor.start();
  const lines: string[] = [];
  // Keeps the line first and then throws, so the test sees both what was logged and that a failing
  // log does no harm.
  attachLocalRuleErrorLog(supervisor, (line) => {
    lines.push(line);
    throw new Error('the disk is full');
  });
  listen();
  const failed = (change: Partial<EventOf<'local_rule_error'>>) =>
    latest().say({
      event: 'local_rule_error',
      account_id: 'acc-1',
      rule_id: null,
      message_id: null,
      error: 'ledger unreadable',
      ...change,
    });
  failed({ rule_id: 7, message_id: 'm-9', error: 'move failed' });
  // With rule_id and message_id both null, the line speaks of 'rules' and leaves out the message
  // part.
  failed({});
  latest().say({ event: 'contacts_changed', account_id: 'acc-1' });
  // Two rule failures and one contacts_changed make three: the throwing log kept none of them from
  // the other listener. The last one adds no line, as only local_rule_error is logged.
  assert.equal(heard.length, 3);
  assert.deepEqual(lines, [
    '[tavren-mail][rules] rule 7 on message m-9 failed for account acc-1: move failed',
    '[tavren-mail][rules] rules failed for account acc-1: ledger unreadable',
  ]);
});

/**
 * Stands in for the engine with one fixed answer. An Error is thrown inside the async function, so
 * it arrives as a rejection, like a send that failed.
 */
function offlineOpsWith(answer: EngineEvent | Error) {
  const sent: unknown[] = [];
  const port = buildOfflineOpsEnginePort({
    available: () => true,
    nextRequestId: () => 1,
    async sendCommand(command) {
      // Recorded before the throw, so a command whose sending fails still counts as sent in the
      // table below.
      sent.push(command);
      if (answer instanceof Error) throw answer;
      return answer;
    },
  });
  return { port, sent };
}

const op = { op_id: 7, account_id: 'acc-1', kind: 'archive', message_id: 'm', status: 'failed', error: 're-consent' };
const notReady = new Error('engine stdin unavailable — child not ready');
const unreadable = (error: string) => ({ ok: false, reason: 'read_failed', error });

test('an unread list of failed changes never looks like an empty one', async () => {
  // Only the first row may give ok true. The second lacks its list, which the type forbids, hence
  // the cast; the last has an empty message and gets the fallback text.
  const cases: [answer: EngineEvent | Error, result: unknown][] = [
    [
      { event: 'offline_ops', request_id: 1, ops: [op] },
      { ok: true, ops: [op] },
    ],
    [
      { event: 'offline_ops', request_id: 1 } as EngineEvent,
      unreadable('engine offline_ops reply carried no ops list'),
    ],
    [{ event: 'error', message: 'queue unreadable' }, unreadable('queue unreadable')],
    [verdict(false, 'x'), unreadable("unexpected engine response 'task_result'")],
    [notReady, unreadable(notReady.message)],
    [new Error(''), unreadable('engine list_offline_ops dispatch failed')],
  ];
  for (const [answer, result] of cases) assert.deepEqual(await listOfflineOps(offlineOpsWith(answer).port), result);
});

test('a failed change is dismissed by its account and number, and a refusal keeps its words', async () => {
  const refusal = 'dismiss offline op: unknown op 404';
  // The first three rows fail on their input, so their approving answer is never asked for. An
  // undefined result stands for success. ' acc-1 ' must reach the engine trimmed, and the blank
  // refusal ' ' must be replaced by words.
  const cases = [
    { input: [' ', 7], answer: verdict(true, null), result: 'missing account', isSent: false },
    { input: ['acc-1', undefined], answer: verdict(true, null), result: 'missing op id', isSent: false },
    { input: ['acc-1', 1.5], answer: verdict(true, null), result: 'missing op id', isSent: false },
    { input: [' acc-1 ', 7], answer: verdict(true, null), result: undefined, isSent: true },
    { input: ['acc-1', 7], answer: verdict(false, refusal), result: refusal, isSent: true },
    { input: ['acc-1', 7], answer: verdict(false, ' '), result: 'dismiss failed', isSent: true },
    { input: ['acc-1', 7], answer: notReady, result: notReady.message, isSent: true },
  ];
  for (const { input, answer, result, isSent } of cases) {
    const { port, sent } = offlineOpsWith(answer);
    const dismissed = await dismissOfflineOp(port, input[0], input[1]);
    assert.deepEqual(dismissed, result === undefined ? { ok: true } : { ok: false, error: result });
    const command = { command: 'dismiss_offline_op', request_id: 1, account_id: 'acc-1', op_id: 7 };
    // Compares the whole list, so a second command or one sent for bad input would fail too.
    assert.deepEqual(sent, isSent ? [command] : []);
  }
});
