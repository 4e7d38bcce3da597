/*
 * Runs the whole sending path, from a page's question to the tasks that reach the engine, against
 * a fake engine, a fake dialog and a fake window, with the real letters, ledger and sending code
 * in between. Each test calls setUp for its own world, asks for a yes through the confirm channel,
 * hands the token to the send channel, and then compares the answer with the recorded tasks and
 * dialogs. The order matters: a token is good for one send, and what a failed send leaves behind
 * shows only in the next confirmation. The last test needs none of this and checks only how error
 * texts are classified.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { IPC } from '../../../bridge/channels.ts';
import type { ConfirmIntentResponse, SendDraftResult } from '../../../bridge/sending.ts';
import type { EngineEvent } from '../../engine/events.ts';
import { DRAFT_IS_SCHEDULED, type MailTaskWire, REFUSED_FOR_GOOD, TOUCHED_ELSEWHERE } from '../../engine/tasks.ts';
import { createFakeWindow } from '../../runtime/fakeDesktop.ts';
import { stagedFileMark } from '../../shared/compose/stagedFiles.ts';
import type { Channels } from '../channels/channels.ts';
import { EngineDied } from '../engine/requests.ts';
import type { EngineSupervisor } from '../engine/supervisor.ts';
import { createLetters } from '../letters/letters.ts';
import { ConfirmedSendLedger } from './confirmedSendLedger.ts';
import { sha256Hex } from './digests.ts';
import { classifyEngineSendError, ENGINE_STOPPED_BEFORE } from './sendDraft.ts';
import { createSending } from './sending.ts';

type EngineStatus = ReturnType<EngineSupervisor['status']>;
/**
 * A string is the engine's error, null or undefined is a yes, and a rejected promise stands for an
 * engine that gives no answer at all.
 */
type Execute = (task: MailTaskWire) => Promise<string | null | undefined>;

/** A mail engine that answers with what `execute` says: an error, or nothing for a yes. */
function setUp(execute: Execute = async () => null) {
  // Filled before the outcome is known, so a task that fails or is never answered is listed too,
  // in the order of arrival.
  const frames: MailTaskWire[] = [];
  const boxes: { detail?: string; deadlineMs?: number | undefined; isUnexpected?: boolean | undefined }[] = [];
  const { window, emitFromPage } = createFakeWindow();
  const ended: string[] = [];
  const touched: string[] = [];
  // Switches that a test may flip midway: the fakes below read them at each call, so a change
  // after setUp still takes effect.
  const engine = {
    phase: 'running' as EngineStatus['phase'],
    response: 1,
    hasRecord: false,
    isDialogOpen: false,
    pause: undefined as Promise<void> | undefined,
    whileAsked: undefined as (() => Promise<void>) | undefined,
  };
  const handlers = new Map<string, (event: unknown, request: unknown) => unknown>();
  // The first id handed out is 1. A plain send takes two, one for the save and one for the
  // sending, and the second ends up in queuedTaskId.
  let lastId = 0;
  const letters = createLetters({ windows: () => [], wasHandedOver: () => engine.hasRecord });
  // Ends one draft ahead of time, so that tests can name 'discarded' wherever they need a letter
  // that is already over.
  letters.end('acc:a', 'discarded', 'discarded');
  const sending = createSending({
    supervisor: {
      nextRequestId: () => ++lastId,
      status: () => ({ phase: engine.phase }) as EngineStatus,
      async sendCommand(command): Promise<EngineEvent> {
        assert.ok(command.command === 'execute_task' && command.account_id === 'acc:a');
        frames.push(command.task);
        // Folds undefined into null, so an execute that returns nothing counts as a yes. A
        // rejection passes through as if sendCommand itself had failed.
        const error = (await execute(command.task)) ?? null;
        return { event: 'task_result', request_id: command.request_id, ok: error === null, error };
      },
    },
    // The one account that can send. Both 'acc:b' and 'platform:7' fail here, and only the shape
    // of the id decides which refusal they get.
    hasAccount: (accountId) => accountId === 'acc:a',
    describeAccount: (accountId) => accountId,
    async showBox({ detail, buttons, defaultId, cancelId, signal, isUnexpected }, deadlineMs) {
      // Holds for each question that is shown: Cancel comes first and is both the default and the
      // answer to a closed dialog, so a stray Enter sends nothing.
      assert.deepEqual([buttons[0], defaultId, cancelId], ['Cancel', 0, 0]);
      boxes.push({ detail, deadlineMs, isUnexpected });
      // Runs while the dialog counts as open, and before the signal is read, so a test can end the
      // page here and see the question withdrawn.
      await engine.whileAsked?.();
      if (signal?.aborted) return { response: cancelId, checkboxChecked: false };
      // The attempt is already in boxes at this point, though no user saw it; isUnasked is what
      // turns the answer into 'busy'.
      if (engine.isDialogOpen) return { response: cancelId, checkboxChecked: false, isUnasked: true };
      return { response: engine.response, checkboxChecked: false };
    },
    untilPause: async () => engine.pause,
    fillStagedFiles: async (text) => text,
    stagedFiles: NO_FILES,
    findSession: async () => {},
    // No letter in these tests may take the way through the cloud; one that did would fail its
    // test at once.
    sendThroughCloud: async () => assert.fail(),
    outbox: { keepLeaving() {}, noteTouched: (_, draftId) => void touched.push(draftId), settle() {} },
    letters: {
      ...letters,
      // Records the end without passing it on to the real letters, so a draft that was sent can be
      // sent again within one test. The assertion pins the order in sendDraft: end comes first,
      // and only then does stop() free the draft.
      end(accountId, draftId) {
        // There is no moment in which it could be written again.
        assert.ok(letters.isLeaving(accountId, draftId));
        ended.push(`${accountId} ${draftId}`);
      },
    },
    ledger: new ConfirmedSendLedger(),
    readJournal: async () => ({ ok: false, reason: 'no_local_store', error: '' }),
    // Hands the request back as it came, so the tests give the full text themselves, even for
    // letters of the outbox.
    completeRequest: (request) => ({ ok: true, request }),
  });
  const channels = { handle: (channel: string, handler: never) => void handlers.set(channel, handler) };
  sending.registerChannels(channels as Channels);
  const ask = <Answer>(channel: string, request: unknown) =>
    handlers.get(channel)!({ sender: window.contents }, request) as Promise<Answer>;
  // Gives the token on a yes and the reason on a no, both as plain strings, so a test can compare
  // either directly. Its operationId 'op' has to match the one in send, or the token is refused.
  const confirm = async (draftId = 'd', change: object = {}) => {
    const request = { rail: 'native', source: 'composer', operationId: 'op', accountId: 'acc:a', draftId };
    const answer = await ask<ConfirmIntentResponse>(IPC.confirmIntent, {
      ...request,
      rfc822: text(draftId),
      ...change,
    });
    return answer.ok ? answer.token : answer.reason;
  };
  const send = (intentToken: string, change: object = {}) =>
    ask<SendDraftResult>(IPC.sendDraft, {
      operationId: 'op',
      accountId: 'acc:a',
      draftId: 'd',
      intentToken,
      ...change,
    });
  return { emitFromPage, letters, engine, frames, boxes, ended, touched, confirm, send, forAgents: sending.forAgents };
}

/**
 * Declared after setUp, which uses it, and that works because setUp runs only inside tests, once
 * the module has been evaluated.
 */
const NO_FILES = { sizeOf: () => undefined, base64Of: async () => undefined };

/**
 * The subject carries the draft's id, so the texts and hashes of two drafts differ and a mix-up
 * would show.
 */
const text = (draftId: string) => `To: bob@two.test\r\nSubject: ${draftId}\r\n\r\nText\r\n`;
/**
 * Leaves the key out when there is no message, because strict deepEqual tells a missing key from
 * one that is undefined.
 */
const refused = (rejectedReason: string, engineMessage?: string) =>
  engineMessage === undefined ? { ok: false, rejectedReason } : { ok: false, rejectedReason, engineMessage };

test('a letter that was discarded under its question does not leave, and no file hides from the question', async () => {
  const { confirm, send, frames, boxes } = setUp();
  const token = await confirm('discarded');
  assert.deepEqual(await send(token, { draftId: 'discarded' }), refused('not_confirmed'));
  assert.deepEqual(frames, []);
  // The first part has a Content-ID and no file name, the second calls itself inline although it
  // names a file. Neither may drop out of the list of attachments.
  const part = (head: string) => `--x\r\nContent-Type: ${head}\r\n\r\n${stagedFileMark('a'.repeat(64))}\r\n`;
  const parts = [
    part('image/png\r\nContent-ID: <in-the-text>'),
    part('application/pdf\r\nContent-Disposition: inline; filename="x.pdf"'),
  ];
  // The quoted name closes a parenthesis and opens another, so shown as it stands it would look
  // like a second recipient. The question must show its parentheses as square brackets instead.
  const rfc822 = `To: "Bob), carl@far.test (Carl" <bob@two.test>\r\nSubject: s\r\n\r\n${parts.join('')}--x--\r\n`;
  await confirm('d', { rfc822 });
  assert.match(boxes.at(-1)!.detail!, /^To: bob@two\.test \(Bob\], carl@far\.test \[Carl\)$/m);
  assert.match(boxes.at(-1)!.detail!, /^Attachments \(1.*\(unnamed file\)$/m);
});

test('a question that nobody has just asked for waits for a pause, and is none where another one is open', async () => {
  const { confirm, engine, boxes } = setUp();
  const pause = Promise.withResolvers<void>();
  engine.pause = pause.promise;
  // Not awaited: this question is held back until the pause, while the one asked for after it is
  // shown first.
  const asked = confirm('d', { isUnexpected: true });
  await confirm('e', { operationId: 'asked for' });
  assert.deepEqual(
    boxes.map(({ isUnexpected }) => isUnexpected),
    [false],
  );
  // Set before the pause ends, so the waiting question reaches showBox, finds another dialog open
  // and comes back as 'busy' rather than as a refusal by the user.
  engine.isDialogOpen = true;
  pause.resolve();
  assert.equal(await asked, 'busy');
  assert.equal(boxes.at(-1)!.isUnexpected, true);
});

test('an agent’s letter leaves once, with a yes that was asked for while nothing else was', async () => {
  const { forAgents, letters, engine, frames, boxes, confirm } = setUp();
  const letter = {
    accountId: 'acc:a',
    draftId: 'd',
    fromIdentity: '',
    rfc822: text('d'),
    deadline: Date.now() + 60_000,
  };
  const ask = async (change: object = {}) => {
    const answer = await forAgents.confirm({ ...letter, ...change }, 'assistant');
    return answer.ok ? answer.token : answer.reason;
  };
  // The operationId is the draft's id, because forAgents.confirm registers its yes under that
  // name.
  const order = (intentToken: string) => ({ operationId: 'd', accountId: 'acc:a', draftId: 'd', intentToken });
  const token = await ask();
  assert.ok((await forAgents.send(order(token))).ok);
  assert.deepEqual(await forAgents.send(order(token)), refused('unknown'));
  assert.deepEqual(
    frames.map(({ op }) => op),
    ['save_draft', 'send_draft'],
  );
  const stopped = await ask();
  // Spends the token without sending, so the send that follows finds it 'unknown', just as after a
  // real send.
  forAgents.refuse(order(stopped));
  assert.deepEqual(await forAgents.send(order(stopped)), refused('unknown'));

  // Nobody is asked for what can't be done, and an agent doesn't wait in line.
  boxes.length = 0;
  assert.equal(await ask({ accountId: 'platform:7' }), 'no_account');
  assert.equal(await ask({ draftId: 'discarded' }), 'taken');
  letters.noteWriting('acc:a', 'by hand');
  assert.equal(await ask({ draftId: 'by hand' }), 'taken');
  assert.deepEqual(boxes, []);
  let whileAsked = '';
  engine.whileAsked = async () => {
    // Cleared first, so that a dialog opened by the inner ask could not start yet another one.
    engine.whileAsked = undefined;
    whileAsked = await ask();
  };
  await confirm();
  // Only the user's own dialog was opened: the agent was turned away before showBox. With
  // isDialogOpen, below, the same 'busy' comes from showBox itself.
  assert.deepEqual([whileAsked, boxes.length], ['busy', 1]);
  engine.isDialogOpen = true;
  assert.equal(await ask(), 'busy');
});

test('a question goes with the page that asked it, and so do those that wait behind it', async () => {
  const { confirm, engine, boxes, emitFromPage } = setUp();
  engine.whileAsked = () => emitFromPage('process-gone');
  const answers = await Promise.all([confirm('one'), confirm('two', { operationId: 'two' })]);
  // The first question was on screen and counts as cancelled; the second was still in line and is
  // withdrawn without a dialog, hence one box for two answers.
  assert.deepEqual([answers, boxes.length], [['user_cancelled', 'withdrawn'], 1]);
  // The same page, loaded again.
  engine.whileAsked = undefined;
  // A token is at least 40 characters long, which tells it from a short reason such as
  // 'user_cancelled'.
  assert.match(await confirm('one'), /.{40}/);
});

test('saves and sends exactly what was confirmed, one message after the other', async () => {
  const { confirm, send, frames, boxes, ended } = setUp();
  const deadline = Date.now() + 60_000;
  const tokens = {
    one: await confirm('one', { deadline }),
    two: await confirm('two', { fromIdentity: 'team@one.test' }),
  };
  // The save took id 1 and the sending id 2, so the task is send/2/one. The second letter takes 3
  // and 4. A confirmation from the composer uses up no id.
  assert.deepEqual(await send(tokens.one, { draftId: 'one' }), { ok: true, queuedTaskId: 'send/2/one' });
  assert.deepEqual(await send(tokens.two, { draftId: 'two' }), { ok: true, queuedTaskId: 'send/4/two' });
  const intent = (draftId: 'one' | 'two') => `${tokens[draftId]};sha256=${sha256Hex(text(draftId))}`;
  assert.deepEqual(frames, [
    { op: 'save_draft', draft_id: 'one', rfc822: text('one') },
    { op: 'send_draft', draft_id: 'one', intent: intent('one') },
    { op: 'save_draft', draft_id: 'two', rfc822: text('two'), from_identity: 'team@one.test' },
    { op: 'send_draft', draft_id: 'two', intent: intent('two') },
  ]);
  assert.deepEqual([ended, boxes[0]!.deadlineMs], [['acc:a one', 'acc:a two'], deadline]);
});

// The third entry changes what is sent, the fourth what was confirmed. With 'acc:b' in the send
// alone, the names differ and the answer is 'payload_mismatch'; with it in both they agree, and
// only then does the lookup of the account give 'no_account'.
test.for<[name: string, reason: string, change: object, confirmation?: object]>([
  ['no token', 'missing', { intentToken: '' }],
  ['a made-up token', 'unknown', { intentToken: 'guess' }],
  ['another operation', 'operation_mismatch', { operationId: 'other' }],
  ['another draft', 'payload_mismatch', { draftId: 'other' }],
  ['another account', 'payload_mismatch', { accountId: 'acc:b' }],
  ['a yes to sending it later', 'not_confirmed', {}, { sendAt: Date.now() + 60_000 }],
  ['an account that is gone', 'no_account', { accountId: 'acc:b' }, { accountId: 'acc:b' }],
  ['an account of the cloud', 'account_cannot_send', { accountId: 'platform:7' }, { accountId: 'platform:7' }],
])('nothing reaches the engine with %s', async ([, reason, change, confirmation = {}]) => {
  const { confirm, send, frames } = setUp();
  const token = await confirm('d', confirmation);
  assert.deepEqual([await send(token, change), frames], [refused(reason), []]);
});

test('a confirmation is good for one send, and a cancelled dialog for none', async () => {
  const { engine, confirm, send, frames } = setUp();
  const token = await confirm();
  assert.ok((await send(token)).ok);
  assert.deepEqual(await send(token), refused('unknown'));
  engine.response = 0;
  assert.equal(await confirm(), 'user_cancelled');
  // The save and the sending of the first letter; neither the second try nor the cancelled dialog
  // added a task.
  assert.equal(frames.length, 2);
});

const saveRefusal = 'provider rejected the request: Graph HTTP 413';
/**
 * An ordinary error, not EngineDied. During the sending it therefore leaves the outcome uncertain,
 * even when the engine has no record of a hand-over.
 */
const broken = () => Promise.reject(new Error('the engine is gone'));

test.for<{
  name: string;
  save?: () => Promise<string | null>;
  send?: () => Promise<string | null>;
  result: SendDraftResult | object;
  /** Whether the outbox may try again without another question. */
  isHeld: boolean;
  /** The engine has written down that it hands the message over. */
  hasRecord?: true;
}>([
  {
    name: 'a save refused for good',
    save: async () => saveRefusal,
    result: refused('provider_refused', saveRefusal),
    isHeld: false,
  },
  {
    name: 'a save that failed',
    // The engine's words are absent from the result because this letter comes from the composer;
    // for an offline save they are passed on only when the letter comes from the outbox.
    save: async () => 'offline: no answer',
    result: refused('pre_transport'),
    isHeld: true,
  },
  {
    name: 'a save of what is to leave later, and would be refused again',
    save: async () => DRAFT_IS_SCHEDULED,
    result: refused('scheduled', DRAFT_IS_SCHEDULED),
    isHeld: false,
  },
  { name: 'a save without an answer', save: broken, result: refused('pre_transport'), isHeld: true },
  {
    name: 'a message that the mail server refused for good',
    // The marker in front is cut off, so only the mail server's own words reach the page.
    send: async () => `${REFUSED_FOR_GOOD}550 no such user`,
    result: refused('provider_refused', '550 no such user'),
    isHeld: false,
  },
  {
    name: 'a mail server that could not be reached',
    send: async () => 'pre_transport: offline',
    result: refused('pre_transport', 'pre_transport: offline'),
    isHeld: true,
  },
  {
    name: 'a lost connection',
    send: async () => 'late [send-uncertain]',
    result: refused('post_transport_uncertain', 'late [send-uncertain]'),
    isHeld: false,
  },
  {
    name: 'an engine that ended before it had begun to send',
    // With hasRecord false this proves that nothing left, so the yes is kept. The same death with
    // a record, further down, must not be tried again, as the message may have gone out twice.
    send: () => Promise.reject(new EngineDied()),
    // Tried without end, a letter that ends the engine would take it away from everything else.
    result: refused('pre_transport', ENGINE_STOPPED_BEFORE),
    isHeld: true,
  },
  {
    name: 'an engine that ended while it was sending',
    send: () => Promise.reject(new EngineDied()),
    result: refused('post_transport_uncertain'),
    isHeld: false,
    hasRecord: true,
  },
  { name: 'a send without an answer', send: broken, result: refused('post_transport_uncertain'), isHeld: false },
])('tells what became of it after $name', async ({ save, send: sendOutcome, result, isHeld, hasRecord = false }) => {
  // Where a row gives no save, the save succeeds, so its send outcome is what gets tested.
  const { confirm, send, frames, boxes, ended, letters, engine } = setUp(async ({ op }) =>
    op === 'save_draft' ? save?.() : sendOutcome?.(),
  );
  engine.hasRecord = hasRecord;
  assert.deepEqual(await send(await confirm()), result);
  assert.deepEqual(
    frames.map(({ op }) => op),
    save ? ['save_draft'] : ['save_draft', 'send_draft'],
  );
  // No failure counts as an end, and the draft is free again because stop() runs in a finally
  // block.
  assert.deepEqual([ended, letters.isLeaving('acc:a', 'd')], [[], false]);
  await confirm('d', { source: 'outbox' });
  // The first box is the question from before the send. If the yes was held, the outbox gets a
  // token without a second box; if not, the user is asked anew.
  assert.equal(boxes.length, isHeld ? 1 : 2);
});

test('a draft that is being sent is sent by nobody else, and the other confirmation stays good', async () => {
  // Keeps the first send waiting inside its save, so the second one arrives while the draft is
  // still leaving.
  const saving = Promise.withResolvers<null>();
  const { letters, confirm, send, frames, ended } = setUp(async ({ op }) =>
    op === 'save_draft' ? saving.promise : null,
  );
  const [first, second] = [await confirm(), await confirm()];
  const sent = send(first);
  // This refusal comes before the token is spent, which is why the same token succeeds once the
  // first send is over.
  assert.deepEqual(await send(second), refused('send_in_progress'));
  assert.deepEqual([frames.length, letters.isLeaving('acc:a', 'd'), letters.isLeaving('acc:a', 'e')], [1, true, false]);
  saving.resolve(null);
  assert.ok((await sent).ok);
  assert.equal(letters.isLeaving('acc:a', 'd'), false);
  assert.ok((await send(second)).ok);
  assert.equal(ended.length, 2);
});

test('without an engine nothing is lost: the outbox may send it later without another question', async () => {
  const { engine, confirm, send, boxes, frames } = setUp();
  engine.phase = 'starting';
  // The token is judged before the engine's absence is reported, so a made-up one is still
  // 'unknown' and puts nothing on hold.
  assert.deepEqual(await send('guess'), refused('unknown'));
  assert.deepEqual(await send(await confirm()), refused('engine_unavailable'));
  engine.phase = 'running';
  assert.ok((await send(await confirm('d', { source: 'outbox' }))).ok);
  // One question for both confirmations, and two tasks, the save and the sending. The held yes
  // also skipped the trial save that a fresh question about an outbox letter begins with, or there
  // would be three.
  assert.deepEqual([boxes.length, frames.length], [1, 2]);
});

test('a letter of the outbox whose draft was touched elsewhere does not leave, and nobody is asked about it', async () => {
  let obstacle: string | null = null;
  const { confirm, send, boxes, frames, touched } = setUp(async () => obstacle);
  // Already sends one task: before anybody is asked about a waiting letter, it is saved on trial,
  // to find out whether anything stands in its way.
  const token = await confirm('d', { source: 'outbox' });
  obstacle = TOUCHED_ELSEWHERE;
  assert.deepEqual(await send(token), refused('draft_touched'));
  assert.equal(await confirm('d', { source: 'outbox' }), 'draft_touched');
  obstacle = 'pre_transport: offline: no answer';
  assert.equal(await confirm('d', { source: 'outbox' }), 'network:offline');
  // One box from the first confirmation. The draft is reported twice, once by the send and once by
  // the trial save of the next confirmation; the offline answer reports nothing.
  assert.deepEqual([boxes.length, touched], [1, ['d', 'd']]);
  assert.ok(frames.every((task) => task.op === 'save_draft' && task.unless_touched));
  // Whoever writes it has it before his eyes.
  obstacle = null;
  assert.ok((await send(await confirm())).ok);
  // The second to last task is the save of this send. Coming from the composer, it may overwrite
  // what another device did.
  assert.ok(!('unless_touched' in frames.at(-2)!));
});

test('reads from the words of an engine whether a message may have left', () => {
  // The traps are in the overlaps: a text that starts with 'pre_transport' is still uncertain if
  // it carries the send-uncertain mark, and a network error is harmless for a failed name lookup
  // but not for a timeout or a reset connection.
  const cases: Record<string, string[]> = {
    pre_transport: [
      'pre-transport: auth',
      'pre_transport: local mail is being erased',
      'network error: getaddrinfo ENOTFOUND',
      'Authentication failed: no',
      'send_draft rejected: missing intent token',
    ],
    post_send_bookkeeping: [
      'post_send_bookkeeping: APPEND to Sent failed',
      'could not APPEND the draft before any transport',
      'no Sent mailbox',
    ],
    post_transport_uncertain: [
      'pre_transport: x [send-uncertain]',
      'network error: SMTP operation timed out',
      'network error: Connection reset by peer',
      "not found: account 'x'",
      'this was already sent: not connected',
      'local store error: send_draft refused before SMTP: x',
      '',
    ],
  };
  for (const [failure, texts] of Object.entries(cases)) {
    for (const error of texts) assert.equal(classifyEngineSendError(error), failure, error);
  }
  // Without any words from the engine the cautious answer holds, so such a letter is not sent
  // again by itself.
  assert.equal(classifyEngineSendError(undefined), 'post_transport_uncertain');
});
