/** Letters for the cloud, from the question to the outbox, with all parts of the main process that have a hand in them. */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'vitest';
import { IPC } from '../../../bridge/channels.ts';
import type { PlatformSendResult } from '../../../bridge/cloud.ts';
import type { OutboxEnqueueResult, OutboxItem } from '../../../bridge/outbox.ts';
import type { ConfirmIntentResponse } from '../../../bridge/sending.ts';
import { MAX_ATTACHMENT_BYTES, stagedFileMark } from '../../shared/compose/stagedFiles.ts';
import { until } from '../../../tools/until.ts';
import type { Channels } from '../channels/channels.ts';
import type { CloudAnswer, CloudRequest } from '../auth/cloudRequests.ts';
import { toJson } from '../auth/flowingText.ts';
import { createPlatformApiClient } from '../auth/platformApiClient.ts';
import { createMailSend } from '../cloudMail/mailSend.ts';
import { testSeal } from '../drafts/sampleDraft.ts';
import { createStagedFiles } from '../drafts/stagedFiles.ts';
import { createFakeWindow } from '../../runtime/fakeDesktop.ts';
import type { LetterState } from '../letters/letterRules.ts';
import { createLetters } from '../letters/letters.ts';
import { createOutbox } from '../outbox/outbox.ts';
import { buildPersistentStore } from '../settings/persistentStore.ts';
import { ConfirmedSendLedger } from './confirmedSendLedger.ts';
import { createSending } from './sending.ts';

const BOX = 'platform:7';
/**
 * The body of a request as the cloud sees it. `confirm_token` is absent from the first request for
 * a letter and present in the second.
 */
interface Letter {
  idempotency_key: string;
  confirm_token?: object;
  subject: string;
  html?: string;
  attachments?: { filename: string; base64: string }[];
}

/** What becomes of a request. A number is the status of an answer to which nothing was done. */
type Line = 'whole' | 'cut before' | 'cut after' | 'silent' | number;

/** A cloud that sends one letter for each key, after a confirmation. */
function createPost() {
  // `lines` is a script: each request takes its first entry, and an empty script means 'whole'.
  // `arrived` holds what was really sent, and `keys` remembers the idempotency keys so that a
  // repeat is not sent again.
  const post = { lines: [] as Line[], arrived: [] as Letter[], keys: new Set<string>() };
  const answered = (status: number, body?: unknown): CloudAnswer => {
    const headers = new Headers(status === 429 ? { 'retry-after': '1200' } : {});
    return { isAnswered: true, status, headers, body };
  };
  async function ask({ body = {} }: CloudRequest): Promise<CloudAnswer> {
    const line = post.lines.shift() ?? 'whole';
    // This promise never settles, so the caller stays in the middle of its request, as when the
    // program dies there.
    if (line === 'silent') return new Promise(() => {});
    // Returns before the body is read, so nothing is recorded. 'cut after' gives the very same
    // answer once the letter is recorded, and the caller cannot tell the two apart.
    if (line === 'cut before') return { isAnswered: false, cause: 'ECONNRESET' };
    if (typeof line === 'number') return answered(line);
    const letter = JSON.parse(await new Blob([toJson(body)]).text()) as Letter;
    const { idempotency_key: key, confirm_token: token } = letter;
    // The check must come before the key is added, or no letter would ever arrive. A repeated key
    // still gets a 200 below, but no second entry here.
    if (token && !post.keys.has(key)) post.arrived.push(letter);
    if (token) post.keys.add(key);
    if (line === 'cut after') return { isAnswered: false, cause: 'ECONNRESET' };
    // Sending takes two requests: the first is answered with 428 and a token, and the second
    // brings the token back and gets 200.
    return token ? answered(200, { provider_message_id: key }) : answered(428, { confirm_token: { key } });
  }
  // The client is added to `post` itself and not to a copy. A test that assigns `post.lines`
  // therefore changes what `ask` reads at the next request.
  return Object.assign(post, {
    api: createPlatformApiClient({ ask, getJwt: () => 'jwt', isSignedOut: () => true, env: {}, log: () => {} }),
  });
}

/** One run of the program; the next one begins with what is left on the disk. */
function start(userData: string, post: ReturnType<typeof createPost>) {
  // The callbacks below read `isSignedIn` anew at each call, so a test can sign out and in again
  // during a run. `questions` counts how often the user was asked.
  const state = { isSignedIn: true, questions: [] as string[], forgotten: [] as string[] };
  const letters = createLetters({ windows: () => [], wasHandedOver: () => false });
  // The ledger is given no folder, so a yes from one run is unknown to the next, while the outbox
  // and the staged files find their data again under `userData`.
  const ledger = new ConfirmedSendLedger();
  const stagedFiles = createStagedFiles({ userData, seal: testSeal });
  const outbox = createOutbox({
    userData,
    settings: buildPersistentStore(userData),
    seal: testSeal,
    letters,
    isInTrash: () => false,
    cloudOwner: () => 'ann',
    isOfCloudOwner: () => false,
    cloudAddressOf: () => undefined,
    cloudMailboxAt: () => undefined,
    moveDrafts: () => assert.fail(),
    cloudObstacle: () => (state.isSignedIn ? undefined : 'no_jwt'),
    fillStagedFiles: stagedFiles.fill,
    forgetDraft: (draftId) => state.forgotten.push(draftId),
    dropConsent: (id) => ledger.dropHeldForOperation(id),
  });
  // The engine's commands and its journal fail the test when they are touched, which proves that
  // these letters go by way of the cloud alone.
  const sending = createSending({
    supervisor: { status: () => assert.fail(), nextRequestId: () => 0, sendCommand: () => assert.fail() },
    hasAccount: () => false,
    describeAccount: () => 'ann@one.test',
    async showBox({ detail = '' }) {
      state.questions.push(detail);
      // The user agrees to everything: response 1 is the button that lets the letter go, as `send`
      // asserts right after asking.
      return { response: 1, checkboxChecked: false };
    },
    fillStagedFiles: stagedFiles.fill,
    stagedFiles,
    untilPause: async () => {},
    findSession: async () => {},
    sendThroughCloud: createMailSend(post.api, () => true),
    outbox,
    letters,
    ledger,
    readJournal: () => assert.fail(),
    completeRequest: outbox.completeRequest,
  });
  const handlers = new Map<string, (event: unknown, request?: unknown) => unknown>();
  // Handlers are kept by channel name and called directly, so the tests enter the main process at
  // the same point as a page would.
  const channels = { handle: (name: string, handler: never) => void handlers.set(name, handler) } as never as Channels;
  outbox.registerChannels(channels);
  sending.registerChannels(channels);
  const { contents } = createFakeWindow().window;
  const ask = async <Answer>(channel: string, request?: unknown) =>
    (await handlers.get(channel)!({ sender: contents }, request)) as Answer;
  const confirm = (operationId: string, send: object, source = 'composer') =>
    ask<ConfirmIntentResponse>(IPC.confirmIntent, { source, operationId, rail: 'platform', send });

  return {
    state,
    letters,
    outbox,
    stagedFiles,
    ledger,
    confirm,
    ask,
    /** As a composer does. */
    async send(operationId: string, letter: object): Promise<PlatformSendResult> {
      // The token is bound to what was confirmed, so the same letter has to be passed in both
      // calls.
      const yes = await confirm(operationId, letter);
      assert.ok(yes.ok, JSON.stringify(yes));
      return ask(IPC.platformSend, { ...letter, operationId, intentToken: yes.token });
    },
    /** As the Outbox does, whose lists have no texts. */
    async sendAgain(operationId: string): Promise<PlatformSendResult | ConfirmIntentResponse> {
      // The request carries only the operation's id; the words must come from the outbox through
      // `completeRequest`. A refusal is returned and not asserted, because tests look at its
      // reason.
      const yes = await confirm(operationId, {}, 'outbox');
      return yes.ok ? ask(IPC.platformSend, { source: 'outbox', operationId, intentToken: yes.token }) : yes;
    },
    waiting: async () =>
      Object.fromEntries((await ask<OutboxItem[]>(IPC.outboxList)).map(({ id, status }) => [id, status])),
  };
}

const newFolder = () => mkdtempSync(join(tmpdir(), 'cloud-sends-'));
const letterOf = (subject: string, more: object = {}) => ({
  accountId: BOX,
  to: ['bo@two.test'],
  cc: [],
  bcc: [],
  subject,
  html: '<p>Dear Bo</p>',
  attachments: [],
  ...more,
});

test('question, digest and wire have the true files, and nothing else than what was confirmed leaves', async () => {
  const post = createPost();
  const { state, stagedFiles, confirm, ask, send } = start(newFolder(), post);
  // The phrase has 20 bytes, so the file has 200,000. Divided by 1024 that is 195.3, the 195 KB
  // which the question must show.
  const content = Buffer.from('plans of the harbour'.repeat(10_000));
  const staged = await stagedFiles.stage('plans.txt', 'text/plain', content);
  assert.ok(staged.ok);
  const mark = stagedFileMark(staged.file.sha256);
  const attachments = [{ filename: 'plans.txt', mimeType: 'text/plain', base64: mark }];
  // The mark stands here twice, once as plain words and once as the source of a picture. Only the
  // second may be replaced by the file, since a writer's own text must arrive as it was.
  const html = `<p>${mark} <img src="data:image/png;base64,${mark}"></p>`;
  const letter = letterOf('Harbour', { html, attachments });
  assert.equal((await send('one', letter)).ok, true);
  const base64 = content.toString('base64');
  assert.match(state.questions[0]!, /^Attachments \(1, 195 KB\): plans\.txt$/m);
  assert.equal(post.arrived[0]!.attachments![0]!.base64, base64);
  assert.equal(post.arrived[0]!.html, `<p>${mark} <img src="data:image/png;base64,${base64}"></p>`);

  const yes = await confirm('two', letter);
  assert.ok(yes.ok);
  const refused = async (change: object, intentToken: string) => {
    const answer = await ask<PlatformSendResult>(IPC.platformSend, {
      ...letter,
      ...change,
      operationId: 'two',
      intentToken,
    });
    return !answer.ok && answer.reason;
  };
  // The order of these three matters. A malformed attachment is refused before the token is looked
  // at, so the token survives it; the mismatch after that uses it up, and then even the unchanged
  // letter finds it unknown.
  assert.match(String(await refused({ attachments: [{ filename: 'x' }] }, yes.token)), /^attachments_rejected:/);
  assert.equal(await refused({ attachments: [] }, yes.token), 'gate:bind_mismatch');
  assert.equal(await refused({}, yes.token), 'gate:unknown');
  // Nothing was staged under the first digest. The second file is exactly as large as the limit,
  // so it can be staged once, but a letter that names it twice comes to double the limit.
  const [gone, large] = [stagedFileMark('0'.repeat(64)), Buffer.alloc(MAX_ATTACHMENT_BYTES)];
  const withFile = (base64: string) => letterOf('x', { attachments: [{ filename: 'a', base64 }] });
  assert.deepEqual(await confirm('three', withFile(gone)), { ok: false, reason: 'file_missing' });
  const two = await stagedFiles.stage('a', 'text/plain', large);
  assert.ok(two.ok);
  const twice = { filename: 'a', base64: stagedFileMark(two.file.sha256) };
  const tooMuch = await confirm('three', letterOf('x', { attachments: [twice, twice] }));
  assert.match(tooMuch.ok ? '' : tooMuch.reason, /^attachments_rejected:/);
  assert.equal(post.arrived.length, 1);
});

test('an outage keeps a letter under its yes, through a sign-out, and a changed one does not leave in its old words', async () => {
  const post = createPost();
  const { state, outbox, ledger, letters, send, sendAgain, waiting } = start(newFolder(), post);
  for (const name of ['one', 'two']) {
    // The very first request is lost, so no token was ever issued and the letter cannot have left.
    // That is why it is queued and its yes is kept.
    post.lines = ['cut before'];
    const answer = await send(name, letterOf(name));
    assert.ok(!answer.ok && answer.phase === 'first_post_unanswered');
  }
  assert.deepEqual([await waiting(), ledger.heldSize()], [{ one: 'queued', two: 'queued' }, 2]);
  state.isSignedIn = false;
  assert.deepEqual(await sendAgain('one'), { ok: false, reason: 'no_jwt' });
  state.isSignedIn = true;
  // One millisecond ahead makes this version later than the queued one, even if both fall within
  // the same tick of the clock.
  outbox.noteVersion(BOX, 'two', Date.now() + 1);
  assert.deepEqual(await sendAgain('two'), { ok: false, reason: 'draft_changed' });
  assert.equal((await sendAgain('one')).ok, true);
  // Still two questions, one for each letter: the refusal while signed out did not use up the yes,
  // and 'one' left under it without being asked about again.
  assert.deepEqual([state.questions.length, letters.stateOf(BOX, 'one')], [2, 'sent']);
  assert.deepEqual(await waiting(), { two: 'held' });
  const again = await send('two', letterOf('other words'));
  assert.equal(again.ok, true);
  assert.deepEqual(
    post.arrived.map(({ subject }) => subject),
    ['one', 'other words'],
  );
});

test.for<[name: string, answer: number, status: string | undefined]>([
  ['a gateway without its server', 502, 'queued'],
  ['an earlier try that is still under way', 409, 'uncertain'],
  ['a mailbox that may not send', 403, undefined],
])('%s leaves the letter where it belongs', async ([, answer, status]) => {
  const post = createPost();
  const { state, ledger, ask, send, waiting } = start(newFolder(), post);
  post.lines = [answer];
  assert.equal((await send('one', letterOf('one'))).ok, false);
  // Here the cloud did answer, so no yes is held, not even for the letter that stays queued. After
  // a 403 the letter does not enter the outbox at all.
  assert.deepEqual([await waiting(), ledger.heldSize()], [status ? { one: status } : {}, 0]);
  await ask(IPC.outboxRemove, 'one');
  // What may have arrived is not offered as unsent afterwards.
  assert.deepEqual([await waiting(), state.forgotten], [{}, status === 'uncertain' ? ['one'] : []]);
});

test('a busy cloud gets the letter when it said, also after its page has handed it over', async () => {
  const post = createPost();
  const { ask, send } = start(newFolder(), post);
  post.lines = [429];
  const letter = letterOf('one');
  const beganMs = Date.now();
  assert.equal((await send('one', letter)).ok, false);
  // The page passes neither the error nor a time, so both must come from what the main process
  // remembers of the 429. The header's 1200 seconds are 1,200,000 ms, counted from before the send
  // so that the lower bound is certain.
  const { items } = await ask<OutboxEnqueueResult>(IPC.outboxEnqueue, { ...letter, id: 'one', idempotencyKey: 'k' });
  const [{ error, nextAttemptAt }] = items as [OutboxItem];
  assert.match(error!, /^http_429\b.*1200$/);
  assert.ok(nextAttemptAt - beganMs >= 1_200_000);
});

test('wherever the line is cut or the program dies, each letter arrives once, and what is in doubt says so', async () => {
  const post = createPost();
  const userData = newFolder();
  const first = start(userData, post);
  // Each entry has the fate of its requests and the state expected afterwards. Losing the first
  // exchange is harmless, as nothing leaves without a token. Once the token has gone out, the
  // letter is in doubt, whether it arrived ('second answer') or not ('second').
  const cuts: Record<string, [Line[], state: LetterState]> = {
    first: [['cut before'], 'in_outbox'],
    'first answer': [['cut after'], 'in_outbox'],
    second: [['whole', 'cut before'], 'uncertain'],
    'second answer': [['whole', 'cut after'], 'uncertain'],
  };
  for (const [name, [lines, state]] of Object.entries(cuts)) {
    post.lines = lines;
    assert.equal((await first.send(name, letterOf(name))).ok, false);
    assert.equal(first.letters.stateOf(BOX, name), state, name);
  }
  post.lines = ['whole', 'silent'];
  void first.send('killed', letterOf('killed'));
  // Both entries must be taken before the next run starts; only then is the request with the token
  // under way. The send is not awaited because it never ends.
  await until('it is on its way', () => post.lines.length === 0);

  const second = start(userData, post);
  // No answer ever came, so the doubt must have been written to disk before the answer was
  // awaited.
  assert.equal(second.letters.stateOf(BOX, 'killed'), 'uncertain');
  const names = [...Object.keys(cuts), 'killed'];
  assert.deepEqual(Object.keys(await second.waiting()).sort(), names.toSorted());
  for (const name of names) {
    // A letter in doubt goes out again only once it is put back to 'queued', here for all five
    // alike.
    await second.ask(IPC.outboxUpdateStatus, { id: name, status: 'queued' });
    assert.equal((await second.sendAgain(name)).ok, true);
  }
  // 'second answer' had already arrived in the first run. It is listed once because the new run
  // sends the same idempotency key, which the cloud recognises.
  assert.deepEqual(post.arrived.map(({ subject }) => subject).sort(), names.toSorted());
  assert.deepEqual(await second.waiting(), {});
});
