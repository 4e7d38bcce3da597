/*
 * Drives the "send later" channels from end to end, with real letters, ledger and sending code
 * around a fake engine and a fake question box. The setUp function wires these together and
 * records each command, box and schedule notice, and the tests then call the channel handlers as a
 * page would. The usual path is to confirm a letter, take the token from the answer and schedule
 * with it; rescheduling first fetches the letter from the engine. The state object is shared with
 * the fakes, so a test can stop the engine or change the user's answer halfway through. Each setUp
 * starts from fresh state.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { IPC } from '../../../bridge/channels.ts';
import type { ConfirmIntentResponse } from '../../../bridge/sending.ts';
import type { ClientCommand, Command } from '../../engine/commands.ts';
import type { EngineEvent } from '../../engine/events.ts';
import type { Channels } from '../channels/channels.ts';
import type { EngineSupervisor } from '../engine/supervisor.ts';
import { createFakeWindow } from '../../runtime/fakeDesktop.ts';
import { createLetters } from '../letters/letters.ts';
import { ConfirmedSendLedger } from './confirmedSendLedger.ts';
import { formatDate } from '../../pim/headers.ts';
import { sha256Hex } from './digests.ts';
import { SCHEDULED_SEND_GRACE_MS } from './scheduledSends.ts';
import { createSending } from './sending.ts';

/**
 * An hour ahead, so that the time is still to come when it is confirmed. A time long past, such as
 * 1000 below, is refused as a bad request.
 */
const LATER = Date.now() + 60 * 60 * 1000;
const LATEST = LATER + 60_000;
/**
 * Has a display name and a Bcc, so the tests can see that the engine is given bare addresses and
 * that the blind copy is among them.
 */
const MESSAGE = 'To: Bo <bo@x.example>\r\nBcc: cy@x.example\r\nSubject: Boats\r\n\r\nText\r\n';
const LETTER = { accountId: 'acc:a', draftId: 'd' };
/**
 * A waiting send as the engine reports it. Tests spread it and change one field to get a send that
 * must be turned down.
 */
const JOB = {
  account_id: 'acc:a',
  draft_id: 'd',
  op_id: 1,
  subject: 'Boats',
  recipients: ['bo@x.example'],
  state: 'scheduled',
  send_at_ms: LATER,
  rfc822: MESSAGE,
};

const NO_FILES = { sizeOf: () => undefined, base64Of: async () => undefined };
/**
 * An object is merged into the default success; an Error is thrown in place of an answer.
 */
type Answer = object | Error;

/** An engine that agrees to everything, unless `answers` say otherwise. */
function setUp(answers: Partial<Record<ClientCommand['command'], Answer>> = {}) {
  const commands: ClientCommand[] = [];
  const boxes: string[] = [];
  const told: string[] = [];
  // Read anew on each call, so changing it affects the next request. Response 1 picks the second
  // button, which is the one that agrees; 0 cancels.
  const state = { phase: 'running' as ReturnType<EngineSupervisor['status']>['phase'], response: 1 };
  const handlers = new Map<string, (event: unknown, ...args: unknown[]) => unknown>();
  // Raised before use, so the first request of each setup has id 1.
  let lastId = 0;
  const letters = createLetters({ windows: () => [], wasHandedOver: () => undefined });
  // A schedule is noted with its account and draft, other outcomes by their name alone. An empty
  // list therefore means that the letters reported nothing.
  letters.follow((accountId, draftId, how) => told.push(how === 'scheduled' ? `${accountId} ${draftId}` : how));
  const sending = createSending({
    supervisor: {
      nextRequestId: () => ++lastId,
      status: () => ({ phase: state.phase }) as ReturnType<EngineSupervisor['status']>,
      async sendCommand(command): Promise<EngineEvent> {
        // Recorded before the answer is chosen, so a command whose answer is an Error counts as
        // well.
        commands.push(command);
        const answer = answers[command.command];
        if (answer instanceof Error) throw answer;
        const { request_id } = command as { request_id: number };
        // The given answer is spread last and can override each default: { ok: false } makes a
        // refusal, { request_id: 77 } an answer to some other request.
        return { event: 'task_result', request_id, ok: true, error: null, ...answer };
      },
    },
    hasAccount: (accountId) => accountId === 'acc:a',
    describeAccount: (accountId) => accountId,
    async showBox({ buttons, detail = '' }) {
      boxes.push(`${buttons[1]}: ${detail}`);
      return { response: state.response, checkboxChecked: false };
    },
    fillStagedFiles: async (text) => text,
    stagedFiles: NO_FILES,
    untilPause: async () => {},
    findSession: async () => {},
    // A scheduled native letter must not go through the cloud; if it does, the test fails.
    sendThroughCloud: async () => assert.fail(),
    outbox: { keepLeaving() {}, noteTouched() {}, settle() {} },
    letters,
    ledger: new ConfirmedSendLedger(),
    readJournal: async () => ({ ok: false, reason: 'no_local_store', error: '' }),
    completeRequest: (request) => ({ ok: true, request }),
  });
  sending.registerChannels({
    handle: (name: string, handler: never) => handlers.set(name, handler),
  } as never as Channels);
  // Handlers get an event whose sender is a fake window's contents, as a call from a page would
  // have.
  const ask = async (channel: string, ...args: unknown[]) =>
    handlers.get(channel)!({ sender: createFakeWindow().window.contents }, ...args);
  return {
    commands,
    boxes,
    told,
    state,
    ask,
    names: () => commands.map(({ command }) => command),
    // Gives the token after a yes and the reason otherwise. Passing an empty object leaves out
    // sendAt and so asks for consent to send at once.
    confirm: async (change: object = { sendAt: LATER }) => {
      const request = { rail: 'native', source: 'composer', operationId: 'op', ...LETTER, rfc822: MESSAGE, ...change };
      const answer = (await ask(IPC.confirmIntent, request)) as ConfirmIntentResponse;
      return answer.ok ? answer.token : answer.reason;
    },
    schedule: (intentToken: string, change: object = {}) =>
      ask(IPC.scheduleSend, { operationId: 'op', ...LETTER, sendAt: LATER, intentToken, ...change }),
    reschedule: (sendAt = LATEST) => ask(IPC.scheduledSendReschedule, { ...LETTER, sendAt }),
  };
}

/**
 * The error key is left out when there is none, because the strict deepEqual tells a missing key
 * from one that holds undefined.
 */
const refused = (rejectedReason: string, error?: string) => ({
  ok: false,
  rejectedReason,
  ...(error !== undefined && { error }),
});

test('the engine gets the confirmed letter for the confirmed time, once', async () => {
  const { confirm, schedule, commands, told } = setUp();
  // The letter comes with a Date of 1970 on purpose: what is confirmed and handed over must carry
  // the scheduled time instead, and the hash in the intent must be that of the redated text.
  const token = await confirm({ sendAt: LATER, rfc822: `Date: Thu, 01 Jan 1970 00:00:00 +0000\r\n${MESSAGE}` });
  const dated = `Date: ${formatDate(new Date(LATER))}\r\n${MESSAGE}`;
  const confirmExpiresAt = LATER + SCHEDULED_SEND_GRACE_MS;
  assert.deepEqual(await schedule(token), { ok: true, sendAt: LATER, confirmExpiresAt });
  const expected: Command<'schedule_send'> = {
    command: 'schedule_send',
    request_id: 1,
    account_id: 'acc:a',
    draft_id: 'd',
    rfc822: dated,
    intent: `${token};sha256=${sha256Hex(dated)}`,
    send_at_ms: LATER,
    confirm_expires_ms: confirmExpiresAt,
    subject: 'Boats',
    recipients: ['bo@x.example', 'cy@x.example'],
  };
  assert.deepEqual(commands, [expected]);
  // The elements are evaluated in order, so the command count is taken after the second attempt
  // with the same token. It is still 1: the repeat was refused before it reached the engine.
  assert.deepEqual([await schedule(token), commands.length, told], [refused('not_confirmed'), 1, ['acc:a d']]);
});

test('a yes to one time is none to another, nor to sending at once, and is used up by the attempt', async () => {
  const { confirm, schedule, ask, commands, state } = setUp();
  const token = await confirm();
  // The wrong time fails the bind and still uses up the token, so the next line is refused
  // although it names the right time.
  assert.deepEqual(await schedule(token, { sendAt: LATEST }), refused('bind_mismatch'));
  assert.deepEqual(await schedule(token), refused('not_confirmed'));
  // Consent to send at once does not work for later, and the sendDraft call below shows the
  // reverse.
  assert.deepEqual(await schedule(await confirm({})), refused('not_confirmed'));
  const send = { operationId: 'op', ...LETTER, intentToken: await confirm() };
  assert.deepEqual(await ask(IPC.sendDraft, send), refused('not_confirmed'));
  // The time matches, so the gate has no objection; it is the check of the letter against the
  // named draft that refuses.
  assert.deepEqual(await schedule(await confirm(), { draftId: 'e' }), refused('payload_mismatch'));
  assert.deepEqual(await ask(IPC.scheduleSend, undefined), refused('missing'));
  // With no running engine the request is turned away before the token is touched. The same token
  // then works once the phase is 'running' again.
  state.phase = 'starting';
  const kept = await confirm();
  assert.deepEqual(await schedule(kept), refused('engine_unavailable'));
  assert.equal(commands.length, 0);
  state.phase = 'running';
  assert.ok(((await schedule(kept)) as { ok: boolean }).ok);
});

test.for<[name: string, answer: Answer, result: object]>([
  ['a refusal', { ok: false, error: 'it is being sent' }, refused('engine_refused', 'it is being sent')],
  ['a lost answer', new Error('timed out'), refused('outcome_unknown')],
  ['a strange answer', { event: 'accounts' }, refused('outcome_unknown')],
])('%s of the engine never looks like a schedule, and frees the draft', async ([, answer, result]) => {
  const { confirm, schedule, told } = setUp({ schedule_send: answer });
  // The second round shows that the draft was released: had the first attempt left it marked as
  // leaving, the result would be another one.
  for (let times = 0; times < 2; times++) assert.deepEqual(await schedule(await confirm()), result);
  assert.deepEqual(told, []);
});

test('a new time is asked about with the letter that the engine has', async () => {
  const { reschedule, boxes, commands, names, state } = setUp({
    get_scheduled_send: { event: 'scheduled_send', send: JOB },
  });
  assert.ok(((await reschedule()) as { ok: boolean }).ok);
  // The box must show the new time as well as the subject of the engine's letter. The class [^]
  // also matches line breaks, which a dot does not.
  assert.match(boxes[0]!, new RegExp(`^Schedule: .*${new Date(LATEST).toISOString()}[^]*Subject: Boats`));
  // The first command fetched the letter, the second schedules it with its text unchanged and the
  // new time.
  const { rfc822, send_at_ms } = commands[1] as Command<'schedule_send'>;
  assert.deepEqual([rfc822, send_at_ms], [MESSAGE, LATEST]);
  state.response = 0;
  assert.deepEqual(await reschedule(), refused('user_cancelled'));
  assert.deepEqual(await reschedule(1000), refused('not_confirmed', 'bad_request'));
  // Of the three tries, only the one that was agreed to led to a schedule command.
  assert.equal(names().filter((name) => name === 'schedule_send').length, 1);
});

// In each case the stored send is missing, unreadable or not the waiting one that was named, so
// the attempt must end before a box opens.
test.for<[name: string, answer: Answer, error: RegExp]>([
  ['that is being sent', { event: 'scheduled_send', send: { ...JOB, state: 'sending' } }, /still waiting for its time/],
  ['of another draft', { event: 'scheduled_send', send: { ...JOB, draft_id: 'e' } }, /still waiting/],
  ['that is not there', { event: 'scheduled_send', send: null }, /no scheduled send/],
  ['that nobody can read', new Error('the engine is gone'), /the engine is gone/],
])('nobody is asked about a new time for a letter %s', async ([, answer, error]) => {
  const { reschedule, boxes } = setUp({ get_scheduled_send: answer });
  const result = (await reschedule()) as { ok: boolean; error: string };
  assert.match(result.error, error);
  assert.deepEqual([result.ok, boxes], [false, []]);
});

test('a list that failed is no empty one, and lists carry no letters', async () => {
  const listOf = async (answer: Answer) => setUp({ list_scheduled_sends: answer }).ask(IPC.scheduledSendsList);
  // Takes the text off the job, which leaves exactly what a page may get from the list.
  const { rfc822: _, ...shown } = JOB;
  const failed = (error: string) => ({ ok: false, reason: 'read_failed', error });
  assert.deepEqual(await listOf({ event: 'scheduled_sends', sends: [JOB] }), { ok: true, sends: [shown] });
  assert.deepEqual(await listOf({ event: 'error', message: 'locked' }), failed('locked'));
  assert.deepEqual(await listOf({ event: 'accounts' }), failed("unexpected engine response 'accounts'"));
  // An error whose message is blank gives no usable text, so the fixed wording is used.
  assert.deepEqual(await listOf(new Error(' ')), failed('list_scheduled_sends failed'));
  const { ask, state } = setUp();
  state.phase = 'stopped';
  assert.deepEqual(await ask(IPC.scheduledSendsList), {
    ok: false,
    reason: 'no_engine',
    error: 'no local mail engine',
  });
});

test('a cancelled schedule is the engine’s word', async () => {
  // Each call makes its own setup, so request ids start at 1 again and 77 cannot be the right one.
  const cancel = async (answer: Answer, accountId = 'acc:a') =>
    setUp({ cancel_scheduled_send: answer }).ask(IPC.scheduledSendCancel, accountId, 'd');
  const failed = (error: string) => ({ ok: false, error });
  assert.deepEqual(await cancel({}), { ok: true });
  assert.deepEqual(await cancel({ ok: false, error: 'it is leaving' }), failed('it is leaving'));
  assert.deepEqual(await cancel({ ok: false, error: ' ' }), failed('cancel failed'));
  assert.deepEqual(await cancel({ request_id: 77 }), failed("unexpected engine response 'task_result'"));
  assert.deepEqual(await cancel({}, ''), failed('missing account or draft'));
});
