/*
 * Runs the real ComposerSendController against a fake bridge and checks the states it returns, the
 * words a user would read and the order of the bridge calls. A test fills `consents` and
 * `outcomes` with the answers to come; the fake takes them from the front and falls back to a yes
 * or a success when a queue is empty. Questions, withdrawals, sends and removals are written to
 * `calls` as short phrases, while letters left for a later try land in `queued`. These variables
 * are shared by the whole module and emptied before each test, so an answer must be queued before
 * the step that uses it.
 */
import assert from 'node:assert/strict';
import { afterEach, beforeEach, test, vi } from 'vitest';
import type { EnqueueOutboxInput } from '../../../../bridge/outbox.ts';
import type { ConfirmIntentResponse, SendDraftResult, SendRefusal } from '../../../../bridge/sending.ts';
import { describeRejection } from '../../../shared/sending/sendWords.ts';
import type { AttachmentRef, ComposerDraft } from '../draft.ts';
import { chipOf } from '../model/recipients.ts';
import { seedDraft } from '../model/seedDraft.ts';
import { markSendCompleted, resetSendCompletionRegistry } from '../model/sendCompletion.ts';
import { ComposerSendController, type SendControllerDeps } from './sendController.ts';
import type { SendGateState } from './sendGate.ts';

const file = (sizeBytes: number): AttachmentRef => ({
  id: 'f',
  name: 'plan.pdf',
  mime: 'application/pdf',
  sizeBytes,
  sha256: 'a'.repeat(64),
});
/**
 * Builds a new object each time with the same content, so two calls with equal arguments make the
 * same letter. That lets a held consent fit a draft that is not the same object.
 */
const letter = (subject = 'Boats', more: Partial<ComposerDraft> = {}): ComposerDraft => ({
  ...seedDraft('one', { kind: 'new' }, 'ann@home.example'),
  to: [chipOf('bo@x.example', 'bo@x.example')],
  subject,
  ...more,
});
/**
 * Without a time the key is left out altogether, and the controller then takes the consent as one
 * that doesn't expire.
 */
const granted = (token: string, expiresAt?: number): ConfirmIntentResponse => ({
  ok: true,
  token,
  ...(expiresAt && { expiresAt }),
});
const refusal = (rejectedReason: SendRefusal, engineMessage?: string): SendDraftResult => ({
  ok: false,
  rejectedReason,
  ...(engineMessage && { engineMessage }),
});
const SENT: SendDraftResult = { ok: true, queuedTaskId: 'task' };

/** What goes over the bridge, and what waits for a later try. */
let calls: string[];
let queued: EnqueueOutboxInput[];
/**
 * An Error in this queue or the next is thrown instead of returned, which stands for a bridge call
 * that fails.
 */
let consents: (ConfirmIntentResponse | Error)[];
let outcomes: (SendDraftResult | Error)[];
let outbox: object[];
/**
 * The controller's clock for the expiry of a consent. It moves only when a test sets it, and has
 * nothing to do with the timers.
 */
let now: number;

beforeEach(() => {
  [calls, queued, consents, outcomes, outbox, now] = [[], [], [], [], [], 0];
});
// The registry lives outside the controllers, so a mark left by one test would make a later one
// refuse a letter with the same id.
afterEach(resetSendCompletionRegistry);

function next<Answer>(answers: (Answer | Error)[], usual: Answer): Answer {
  const answer = answers.shift() ?? usual;
  if (answer instanceof Error) throw answer;
  return answer;
}

const controller = (deps: Partial<SendControllerDeps> = {}) =>
  new ComposerSendController({
    accountId: () => 'ann',
    isPlatformSend: () => false,
    // The subject serves as the whole message. A new subject therefore makes another letter, and
    // shows in `calls` which one was asked about.
    project: ({ subject }) => subject,
    projectForCloud: ({ bodyHtml }) => ({ html: bodyHtml, attachments: [] }),
    onPlatformSendFailure: (item) => queued.push(item),
    now: () => now,
    bridge: {
      async confirmIntent(request) {
        // A question carries the rail of its letter; a withdrawal has just the operation and the
        // token.
        if (!('rail' in request)) {
          calls.push(`withdraw ${request.token}`);
          return { ok: false, reason: 'withdrawn' };
        }
        calls.push(`ask ${'rfc822' in request ? request.rfc822 : request.rail}`);
        return next(consents, granted('yes'));
      },
      async sendDraft({ intentToken }) {
        calls.push(`send ${intentToken}`);
        return next(outcomes, SENT);
      },
      live: {
        async platformSend(request) {
          // The cloud takes its answers from the same queue as sendDraft, so a test must queue
          // them in the order of the sends, whatever the rail.
          calls.push(`cloud ${(request as { intentToken: string }).intentToken}`);
          return next(outcomes as never[], { ok: true, providerMessageId: 'm' });
        },
        // Gives the request back in its answer, so the time that the controller reports is the one
        // it sent.
        scheduleSend: async (request) => next(outcomes as never[], { ok: true, ...(request as object) }),
        outboxEnqueue: async () => ({ items: [] }),
        outboxList: async () => outbox,
        outboxRemove: async (id) => void calls.push(`remove ${id}`),
      },
    },
    ...deps,
  });

/**
 * Each call has a controller of its own, so no state or held consent passes from one send to the
 * next. The review has to be opened first, or confirm returns at once.
 */
async function send(draft = letter(), deps?: Partial<SendControllerDeps>): Promise<SendGateState> {
  const sending = controller(deps);
  sending.reviewAndSend(draft);
  return sending.confirm(draft);
}

/**
 * A state that is not a rejection yields its phase, so a letter sent by mistake fails the match
 * with 'sent' in the message.
 */
const textOf = (state: SendGateState) =>
  state.phase === 'rejected' ? describeRejection(state.reason, 'idle') : state.phase;

test('only an open review asks, a Cancel sends nothing, and one yes sends once', async () => {
  const sending = controller();
  assert.equal((await sending.confirm(letter())).phase, 'composing');
  sending.reviewAndSend(letter());
  assert.deepEqual(calls, []);
  consents = [{ ok: false, reason: 'user_cancelled' }];
  assert.equal((await sending.confirm(letter())).phase, 'previewing');
  // Not awaited on purpose: confirm marks the review as asking before its first wait, and the
  // second click has to meet that mark.
  const first = sending.confirm(letter());
  const second = await sending.confirm(letter());
  assert.ok(second.phase === 'previewing' && second.isAsking);
  assert.deepEqual(await first, { phase: 'sent', taskId: 'task' });
  assert.equal((await sending.confirm(letter())).phase, 'sent');
  assert.deepEqual(calls, ['ask Boats', 'ask Boats', 'send yes']);
});

/**
 * The first file is 20,971,520 bytes by itself. The next case has two of 15,000,000, which come to
 * 30,000,000 together. The subject is empty because nothing gets as far as a question.
 */
const unasked: [name: string, draft: ComposerDraft, text: RegExp][] = [
  [
    'a file that no letter can carry',
    letter('', { attachments: [file(20 * 1024 * 1024)] }),
    /plan\.pdf.*over the size limit/,
  ],
  ['files that are too much together', letter('', { attachments: [file(15e6), file(15e6)] }), /Nothing was sent/],
  ['a letter that the Outbox has sent', letter('', { draftId: 'sent' }), /already sent from the Outbox/],
];

for (const [name, draft, text] of unasked) {
  test(`nobody is asked about ${name}`, async () => {
    // Set for every case, but it concerns just the draft whose id is 'sent'; the other two are
    // stopped by their files.
    markSendCompleted('sent');
    assert.match(textOf(await send(draft)), text);
    assert.deepEqual(calls, []);
  });
}

test('when the question cannot be asked, nothing is sent and the reason is told', async () => {
  consents = [
    { ok: false, reason: 'too_many_recipients' },
    { ok: false, reason: 'unreadable_recipients' },
    { ok: false, reason: 'busy' },
    new Error('gone'),
  ];
  const texts = [];
  // Ends because each send uses up one answer. Even 'busy' is not asked again here, since these
  // sends are not marked as unexpected.
  while (consents.length > 0) texts.push(textOf(await send()));
  assert.match(texts[0]!, /more recipients than Tavren Mail can show/);
  assert.match(texts[1]!, /unable to read this message’s recipients/);
  assert.match(texts[2]!, /could not show the send confirmation/);
  // A question that throws is turned into 'dialog_failed', which is told in the same words as
  // 'busy'.
  assert.equal(texts[3], texts[2]);
  assert.ok(texts.every((text) => text.includes('nothing was sent')));
  assert.ok(calls.every((call) => call.startsWith('ask')));
});

const UNCERTAIN = /cannot confirm this sent — check Sent before retrying/;
/**
 * `waits` says whether the letter is handed on for a later try. An uncertain one must not be, as
 * it may have left already and would go out twice.
 */
const failures: [outcome: SendDraftResult | Error, text: RegExp, waits: boolean, isUncertain?: true][] = [
  [refusal('engine_unavailable'), /engine was not running, so nothing was sent/, true],
  [
    refusal('pre_transport', 'pre_transport: refused'),
    /not reach the mail server, so nothing was sent\. Refused/,
    true,
  ],
  [refusal('pre_transport', 'it could not be recorded durably'), /^The send record on this computer/, true],
  [refusal('pre_transport', 'pre_transport: auth_required: no'), /refused the login.*Check this mailbox/, false],
  [refusal('post_transport_uncertain', '[send-uncertain]  line\n lost'), /retrying\. Line lost\.$/, false, true],
  [refusal('post_send_bookkeeping'), UNCERTAIN, false, true],
  [refusal('provider_refused', '550 No such user'), /refused this message for good.*550 No such user/, false],
  [refusal('send_in_progress'), /already being sent/, false],
  [refusal('payload_mismatch'), /not authorised/, false],
  [new Error('the bridge is gone'), UNCERTAIN, false, true],
];

for (const [outcome, text, waits, isUncertain = false] of failures) {
  // An Error has no enumerable fields and would be named '{}' by JSON.stringify.
  const name = outcome instanceof Error ? 'no answer' : JSON.stringify(outcome);
  test(`what is told and what may be tried again by itself: ${name}`, async () => {
    outcomes = [outcome];
    const state = await send();
    assert.match(textOf(state), text);
    assert.equal(state.phase === 'rejected' && state.reason.fate === 'uncertain', isUncertain);
    assert.deepEqual(
      queued.map(({ id, rfc822 }) => [id, rfc822]),
      waits ? [['one', 'Boats']] : [],
    );
  });
}

test('the cloud sends from the chosen address, and only a lost connection leaves the letter waiting under its key', async () => {
  const deps = { isPlatformSend: () => true };
  const refused = (reason: string) => ({ ok: false, reason }) as never;
  // Three answers for four sends: the last finds the queue empty and gets the usual success with
  // the id 'm'.
  outcomes = [refused('send_disabled'), refused('network:fetch_failed'), refused('post_transport_uncertain')];
  assert.match(textOf(await send(letter(), deps)), /isn’t enabled/);
  assert.match(textOf(await send(letter(), deps)), /Couldn’t reach Tavren/);
  assert.match(textOf(await send(letter(), deps)), UNCERTAIN);
  // One entry from three failures: the lost connection. The chosen address travels as `from` to
  // the cloud, but waits as `fromIdentity`.
  assert.deepEqual(
    queued.map(({ id, fromIdentity, to }) => [id, fromIdentity, to]),
    [['one', 'ann@home.example', ['bo@x.example']]],
  );
  assert.deepEqual(await send(letter(), deps), { phase: 'sent', taskId: 'm' });
  assert.ok(calls.every((call) => /^(?:ask platform|cloud yes)$/.test(call)));
});

test('what is sent by hand no longer waits in the Outbox', async () => {
  // 'one' matches by the operation's id and 'third' by its rail and draft; 'other' matches neither
  // and stays.
  outbox = [{ id: 'one' }, { id: 'other' }, { id: 'third', rail: 'native', draftId: 'one' }];
  await send();
  assert.deepEqual(calls.slice(2), ['remove one', 'remove third']);
});

/**
 * The early consent expires at 10 and is good only before that: at 5 it is spent, at exactly 10 it
 * is withdrawn and asked for anew. In the last case this clock still says 5, but the main process
 * answers 'expired', which leads to one fresh question.
 */
const held: [name: string, subject: string, at: number, outcomes: SendDraftResult[], calls: string[]][] = [
  ['the same letter', 'Boats', 5, [], ['send early']],
  ['a changed letter', 'Oars', 5, [], ['withdraw early', 'ask Oars', 'send late']],
  ['a consent that is too old', 'Boats', 10, [], ['withdraw early', 'ask Boats', 'send late']],
  ['a computer that slept', 'Boats', 5, [refusal('expired')], ['send early', 'ask Boats', 'send late']],
];

for (const [name, subject, at, answers, expected] of held) {
  test(`a consent that was given ahead of time fits only its own letter: ${name}`, async () => {
    // The first answer goes to authorize, the second to whatever question confirm has to put.
    consents = [granted('early', 10), granted('late')];
    const sending = controller();
    sending.reviewAndSend(letter());
    assert.deepEqual(await sending.authorize(letter()), { granted: true });
    outcomes = answers;
    now = at;
    assert.equal((await sending.confirm(letter(subject))).phase, 'sent');
    assert.deepEqual(calls, ['ask Boats', ...expected]);
  });
}

test('a letter whose countdown ends beside another question is asked about after that, and one that is sent by hand says so', async () => {
  // The controller waits 2000 ms before it asks again; fake timers let that pass without a real
  // delay.
  vi.useFakeTimers();
  consents = [{ ok: false, reason: 'busy' }, granted('late'), { ok: false, reason: 'busy' }];
  const sending = controller();
  sending.reviewAndSend(letter());
  // The `true` marks a send that nobody has just pressed for, which is what makes a busy answer
  // lead to another try.
  const leaving = sending.confirm(letter(), true);
  await vi.runAllTimersAsync();
  vi.useRealTimers();
  assert.equal((await leaving).phase, 'sent');
  assert.deepEqual(calls, ['ask Boats', 'ask Boats', 'send late']);
  // A mark on this draft would also end in 'rejected'; with the registry empty, the busy answer is
  // what has to cause it.
  resetSendCompletionRegistry();
  sending.reviewAndSend(letter());
  assert.equal((await sending.confirm(letter())).phase, 'rejected');
});

test('a letter for later is put on the schedule, and no lost answer claims that it was', async () => {
  const sending = controller();
  sending.reviewAndSend(letter(), 99);
  // A review with a time is not for confirm, which hands it back unchanged and asks nothing;
  // `calls` below holds the one question from schedule.
  assert.equal((await sending.confirm(letter())).phase, 'previewing');
  assert.deepEqual(await sending.schedule(letter()), { phase: 'scheduled', sendAt: 99 });
  assert.deepEqual(calls, ['ask Boats']);
  sending.reviewAndSend(letter(), 99);
  // The question is answered with a yes first; it is the request to the mail engine that fails, so
  // nobody knows whether the letter was put on the schedule.
  outcomes = [new Error('the bridge is gone')];
  assert.match(textOf(await sending.schedule(letter())), /answer was lost\. Look at Outbox › Scheduled/);
});
