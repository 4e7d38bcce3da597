import assert from 'node:assert/strict';
import { setImmediate as turn } from 'node:timers/promises';
import { test } from 'vitest';
import { IPC } from '../../../bridge/channels.ts';
import type { EngineEvent } from '../../engine/events.ts';
import { createFailureLog } from '../../engine/failureLog.ts';
import type { ChannelEvent, ChannelHandler } from '../../runtime/desktop.ts';
import { createToldFailures } from './toldFailures.ts';

const MINUTE = 60_000;

function open() {
  const lines: string[] = [];
  const clock = { nowMs: 0 };
  const told = createToldFailures(
    createFailureLog(
      (line) => lines.push(line),
      () => clock.nowMs,
    ),
  );
  const handlers = new Map<string, ChannelHandler>();
  const registrar = { handle: (channel: string, handler: ChannelHandler) => void handlers.set(channel, handler) };
  told.watch(registrar);
  const ask = async (channel: string, answer: unknown, request?: unknown) => {
    registrar.handle(channel, async () => {
      if (answer instanceof Error) throw answer;
      return answer;
    });
    const asked = (handlers.get(channel)!({} as ChannelEvent, request) as Promise<unknown>).catch((error) => error);
    assert.equal(await asked, answer);
    await turn();
  };
  return { lines, clock, ask, hear: (event: object) => told.hear(event as EngineEvent) };
}

const SECRET = 'anna@secret.example at mail.secret.example says "Harbour plans"';
const refusedSend = (rejectedReason: string, engineMessage: string) => ({ ok: false, rejectedReason, engineMessage });

const ANSWERS: [what: string, channel: string, answer: unknown, line: string | undefined][] = [
  [
    'a letter that its server refused',
    IPC.sendDraft,
    refusedSend('provider_refused', `554 5.7.1 ${SECRET}`),
    '[send-draft][not-sent][refused][554]',
  ],
  [
    'one that could wait',
    IPC.sendDraft,
    refusedSend('pre_transport', `pre_transport: offline: ${SECRET}`),
    '[send-draft][not-sent][offline]',
  ],
  [
    'one that no server was asked about',
    IPC.sendDraft,
    { ok: false, rejectedReason: 'engine_unavailable' },
    '[send-draft][not-sent][engine-unavailable]',
  ],
  [
    'one that may have left',
    IPC.sendDraft,
    refusedSend('post_transport_uncertain', `post_transport_uncertain: ${SECRET}`),
    '[send-draft][may-have-left]',
  ],
  [
    'one that the cloud refused',
    IPC.platformSend,
    { ok: false, reason: 'send_disabled', phase: 'server_answered', detail: SECRET },
    '[cloud-send][not-sent][send-disabled][503]',
  ],
  [
    'one that the cloud may have sent',
    IPC.platformSend,
    { ok: false, reason: 'post_transport_uncertain:http_502', phase: 'confirm_leg' },
    '[cloud-send][may-have-left][broken][502]',
  ],
  [
    'one from an own domain',
    IPC.domainSendCompose,
    { ok: false, error: `Resend refused the request (HTTP 422 validation_error: ${SECRET})` },
    '[domain-send-compose][refused][422]',
  ],
  [
    'one that may have left from there',
    IPC.domainSendCompose,
    { ok: false, error: `Resend gave no clear answer: ${SECRET}`, outcome: 'unknown' },
    '[domain-send-compose][may-have-left]',
  ],
  [
    'a password that no server took',
    IPC.accountsAdd,
    { ok: false, error: `Incoming mail (IMAP): auth — ${SECRET}` },
    '[accounts-add][imap-auth]',
  ],
  ['words of which nothing is known', IPC.accountsRemove, { ok: false, error: SECRET }, '[accounts-remove][other]'],
  [
    'a rule that the provider refused',
    IPC.mailboxSettings,
    { ok: true, event: { event: 'rule_result', ok: false, error: `rate limited: Gmail HTTP 429: ${SECRET}` } },
    '[create-rule][throttled][429]',
  ],
  ['a read that broke off', IPC.listThreads, new Error(`database is locked: ${SECRET}`), '[list-threads][not-written]'],
  ['a choice of the user', IPC.confirmIntent, { ok: false, reason: 'user_cancelled' }, undefined],
  ['a success', IPC.sendDraft, { ok: true, queuedTaskId: 'x' }, undefined],
];

for (const [what, channel, answer, line] of ANSWERS) {
  test(`in the log: ${what}`, async () => {
    const { ask, lines } = open();
    await ask(channel, answer, { command: 'create_rule' });
    assert.deepEqual(lines, line === undefined ? [] : [line]);
  });
}

test('what the engine answers later stands under what was asked for, and what it meets by itself under its mailbox', async () => {
  const { ask, hear, lines } = open();
  await ask(IPC.executeTask, { accepted: true, requestId: 7 }, { request_id: 7, task: { op: 'create_folder' } });
  await ask(IPC.accountsStartImport, { accepted: true, requestId: 8 });
  const failed = { event: 'task_result', ok: false, error: `refused: ${SECRET}` };
  for (const request_id of [7, 8, 9]) hear({ ...failed, request_id });
  const withoutPush = { event: 'push_status', state: 'unavailable', message: `push unavailable (${SECRET})` };
  for (const account_id of ['acc:one', 'acc:two']) hear({ ...withoutPush, account_id });
  hear({ event: 'calendar_sync_status', calendar_account_id: 'cal', state: 'error', error_class: 'auth', status: 401 });
  hear({
    event: 'send_warnings',
    account_id: 'acc:one',
    warnings: [`message WAS SENT; bookkeeping failed: ${SECRET}`],
  });
  hear({ event: 'offline_op_failed', account_id: 'acc:one', kind: 'archive', error: `not_found: ${SECRET}` });
  assert.deepEqual(lines, [
    '[create-folder][refused]',
    '[accounts-start-import][refused]',
    '[push-1][other]',
    '[push-2][other]',
    '[calendars-3][auth][401]',
    '[send][sent-but-not-filed]',
    '[change-given-up-1][archive][not-found]',
  ]);
});

test('a row of equal failures is one line, and its end another', () => {
  const { clock, hear, lines } = open();
  const say = (atMinute: number, error_class?: string) => {
    clock.nowMs = atMinute * MINUTE;
    hear({
      event: 'calendar_sync_status',
      calendar_account_id: 'cal',
      state: error_class ? 'error' : 'ok',
      error_class,
    });
  };
  say(0, 'network');
  // It comes back for a moment only.
  say(0.5);
  for (let minute = 1; minute < 300; minute += 60) say(minute, 'network');
  say(300, 'auth');
  say(301, 'network');
  say(310);
  say(311);
  say(312, 'network');
  // Mended at once, and for good.
  say(312.5);
  say(340, 'network');
  assert.deepEqual(lines, [
    '[calendars-1][network]',
    '[calendars-1][auth]',
    '[calendars-1][works-again]',
    '[calendars-1][network]',
    '[calendars-1][network]',
  ]);
});
