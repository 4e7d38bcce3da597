/*
 * Runs the confirm handler with a real nonce store, ledger and serializer, and replaces only what
 * surrounds them: the dialogs, the staged files, the account names and the clock. A test builds a
 * request for one rail, passes it to `confirm`, then compares the answer with the prompts that
 * were recorded and with what the gate and the ledger hold. The tests cover the wording of the
 * prompt, the refusals, who may ask, the order of questions, withdrawal and the replay of a held
 * consent. Each call of `setUp` builds its own state, so nothing carries over between tests.
 */
import assert from 'node:assert/strict';
import { test, vi } from 'vitest';
import type { SendConfirmPrompt } from '../../shared/sending/dialogText.ts';
import { stagedFileMark } from '../../shared/compose/stagedFiles.ts';
import { ConfirmDialogSerializer } from './confirmDialogSerializer.ts';
import { ConfirmedSendLedger } from './confirmedSendLedger.ts';
import { createConfirmIntentHandler, type ConfirmIntentDeps } from './confirmIntent.ts';
import { sha256Hex } from './digests.ts';
import { IntentNonceStore } from './intentNonceStore.ts';

/**
 * A fixed start for the clock, so that deadlines and send times are compared with a known moment
 * and not with the real time.
 */
const NOW = Date.UTC(2030, 0, 7, 12);
const HOUR_MS = 60 * 60 * 1000;

/**
 * Builds a handler whose gate, ledger and time checks read one shared clock; a test moves time by
 * changing `clock.now`. Overrides are spread last, so one that replaces `confirm` also replaces
 * the recorder, and `asked` then stays empty. Without `allowAssistantSource` the handler treats
 * requests as coming from a page.
 */
function setUp(overrides: Partial<ConfirmIntentDeps> = {}) {
  const clock = { now: NOW };
  const now = () => clock.now;
  const gate = new IntentNonceStore(undefined, now);
  const ledger = new ConfirmedSendLedger(now);
  const asked: SendConfirmPrompt[] = [];
  const notices: SendConfirmPrompt[] = [];
  const audit: string[] = [];
  const confirm = createConfirmIntentHandler({
    gate,
    ledger,
    serializer: new ConfirmDialogSerializer(),
    describeAccount: () => 'ann@one.test',
    fillStagedFiles: async (text) => text,
    stagedFiles: { sizeOf: () => 4, base64Of: async () => undefined },
    // Answers yes at once, so a test that is not about the dialog gets its token without further
    // steps.
    async confirm(prompt) {
      asked.push(prompt);
      return true;
    },
    inform: async (prompt) => void notices.push(prompt),
    now,
    audit: (line) => audit.push(line),
    ...overrides,
  });
  return { confirm, clock, gate, ledger, asked, notices, audit };
}

/**
 * `rest` stands between the subject and the line break that ends the head. Extra headers must
 * therefore end with a line break of their own, while a `rest` that begins with one closes the
 * head and puts what follows into the body.
 */
const letter = (to = 'bob@two.test', rest = '') => `To: ${to}\r\nSubject: Hi\r\n${rest}\r\nText\r\n`;
const native = (change: object = {}) => ({
  rail: 'native',
  source: 'composer',
  operationId: 'op',
  accountId: 'acc:a',
  draftId: 'd',
  fromIdentity: '',
  rfc822: letter(),
  ...change,
});
const platform = (send: object) => ({ rail: 'platform', source: 'composer', operationId: 'op', send });
/**
 * The source has to be `calendar` here: the handler admits that source only with this rail, and
 * this rail only with that source.
 */
const calendar = (op: string) => ({
  rail: 'calendar_write',
  source: 'calendar',
  operationId: 'op',
  accountId: 'acc:a',
  op,
  eventId: 'e',
  response: 'accept',
});
/**
 * This rail needs a deadline and an operation ID of the accepted form, so both are valid by
 * default and a test can spoil one at a time.
 */
const domain = (change: object = {}) => ({
  rail: 'resend',
  source: 'assistant',
  operationId: 'send-id-1',
  deadline: NOW + HOUR_MS,
  send: { from: 'ann@one.test', to: 'bob@two.test', subject: 'Hi', text: 'x' },
  ...change,
});
const people = (count: number) => Array.from({ length: count }, (_, index) => `p${index}@two.test`);

// The quoted name contains a comma, yet two recipients must be counted, not three. Both parts
// carry the mark, but the inline image with a Content-ID is not listed, which leaves one
// attachment of 4 bytes, the size `sizeOf` reports.
test('what the user confirms is what the message says, with its files in place', async () => {
  const file = Buffer.from('four').toString('base64');
  const part = (disposition: string, text: string) => `--b\r\nContent-Disposition: ${disposition}\r\n\r\n${text}\r\n`;
  const message = (text: string) =>
    letter(
      '"Lee, Bob" <bob@two.test>, cy@two.test',
      `\r\n${part('inline\r\nContent-Type: image/png\r\nContent-ID: <shown>', text)}${part('attachment; filename=a.txt', text)}--b--\r\n`,
    );
  const mark = stagedFileMark('a'.repeat(64));
  const { confirm, asked, ledger } = setUp({
    fillStagedFiles: async (text) => text.replaceAll(mark, file),
  });
  const first = await confirm(native({ rfc822: message(mark), fromIdentity: 'team@one.test' }));
  assert.ok(first.ok);
  assert.deepEqual(asked[0]?.detail.split('\n').slice(0, 5), [
    'From: team@one.test',
    'Send as: team@one.test',
    'To (2): bob@two.test (Lee, Bob), cy@two.test',
    'Subject: Hi',
    'Attachments (1, 4 B): a.txt',
  ]);
  // The ledger must hold the message with the file contents in place of the marks, and the digest
  // must be of that filled text, since this is what will leave.
  assert.deepEqual(ledger.take(first.token)?.native, {
    accountId: 'acc:a',
    draftId: 'd',
    fromIdentity: 'team@one.test',
    rfc822: message(file),
    sha256: sha256Hex(message(file)),
  });
  // With neither a From header nor an identity, the sender falls back to `describeAccount`, and
  // the "Send as" line is left out.
  await confirm(native({ rfc822: letter('di@two.test') }));
  assert.match(asked[1]!.detail, /^From: ann@one\.test\nTo: di@two\.test\nSubject: Hi\n\nChoose Send/);
});

/**
 * A fourth element means that the user is also told, through `inform`; without it only the caller
 * learns the reason. Several rows sit just past a limit: `sendAt: NOW` is already too late, 26
 * recipients are one too many, and 333 characters plus the 9 of the domain part make 342, above
 * the 320 allowed.
 */
const refusals: [name: string, request: unknown, reason: string, notice?: RegExp][] = [
  ['no object', 'native', 'bad_request'],
  ['no rail', { source: 'composer' }, 'bad_request'],
  ['an unknown rail', native({ rail: 'fax' }), 'unsupported_rail'],
  ['an unknown source', native({ source: 'stranger' }), 'bad_request'],
  ['a page that claims to be the assistant', native({ source: 'assistant' }), 'bad_request'],
  ['a page that sends from a domain', domain({ source: 'composer' }), 'bad_request'],
  ['no operation', native({ operationId: '' }), 'bad_request'],
  ['no draft', native({ draftId: 7 }), 'bad_request'],
  ['a time in the past', native({ sendAt: NOW }), 'bad_request'],
  ['a time where none can be kept', { ...calendar('delete'), sendAt: NOW + 1000 }, 'bad_request'],
  [
    'unreadable recipients',
    native({ rfc822: letter('Friends: bob@two.test;') }),
    'unreadable_recipients',
    /not be read/,
  ],
  [
    'a recipient too long to be shown',
    native({ rfc822: letter(`${'x'.repeat(333)}@two.test`) }),
    'unreadable_recipients',
    /./,
  ],
  [
    'too many in one list',
    native({ rfc822: letter(people(26).join()) }),
    'too_many_recipients',
    /more recipients than/,
  ],
  ['too many through the cloud', platform({ accountId: 'platform:7', to: people(26) }), 'too_many_recipients', /./],
  ['a cloud message to nobody', platform({ accountId: 'platform:7' }), 'bad_request'],
  ['a cloud message with a damaged file', platform({ attachments: [7] }), 'attachments_rejected:["Unnamed file"]'],
  ['an unknown change to a calendar', calendar('withdraw'), 'bad_request'],
];

test.for(refusals)('refuses %s without a question', async ([, request, reason, notice]) => {
  const { confirm, asked, notices, gate, ledger } = setUp();
  assert.deepEqual(await confirm(request), { ok: false, reason });
  // A refusal must leave no token in the gate and no entry in the ledger.
  assert.deepEqual([asked.length, notices.length, gate.size(), ledger.size()], [0, notice ? 1 : 0, 0, 0]);
  if (notice) assert.match(notices[0]!.message, notice);
});

// The limit counts for each list by itself: 25 in each of three lists makes 75 recipients, and
// that is still accepted.
test('each list may have as many recipients as can be shown', async () => {
  const rfc822 = letter(people(25).join(), `Cc: ${people(25).join()}\r\nBcc: ${people(25).join()}\r\n`);
  assert.ok((await setUp().confirm(native({ rfc822 }))).ok);
});

test('only the main process itself may ask for the assistant and for the user’s own domain', async () => {
  const { confirm, asked, ledger } = setUp({ allowAssistantSource: true });
  assert.ok((await confirm(native({ source: 'assistant' }))).ok);
  const sent = await confirm(domain());
  assert.ok(sent.ok);
  assert.deepEqual(ledger.take(sent.token)?.resend?.to, ['bob@two.test']);
  assert.match(asked[0]!.message, /assistant/);
  assert.match(asked[1]!.detail, /^From: ann@one\.test — domain send through your Resend account\n/);
  assert.ok((await confirm(domain({ send: { ...domain().send, reply_to: 'eve@far.test' } }))).ok);
  assert.match(asked[2]!.detail, /^Answers go to: eve@far\.test$/m);
  // Each change breaks one condition of the domain rail: the deadline is absent, the operation ID
  // does not fit the pattern, or the fields cannot be parsed.
  for (const change of [{ deadline: undefined }, { operationId: 'short' }, { send: {} }]) {
    assert.deepEqual(await confirm(domain(change)), { ok: false, reason: 'bad_request' });
  }
});

// The last column is the audit. A missing file leaves no line, because the request is refused
// while it is read, before any decision is recorded.
test.for<[name: string, overrides: Partial<ConfirmIntentDeps>, reason: string, audit: string[]]>([
  ['a no', { confirm: async () => false }, 'user_cancelled', ['decision=cancel rail=native to=1 cc=0 bcc=0']],
  [
    'a dialog that fails',
    { confirm: () => Promise.reject(new Error()) },
    'dialog_failed',
    ['decision=dialog_failed rail=native to=1 cc=0 bcc=0'],
  ],
  ['a file that is gone', { fillStagedFiles: async () => null }, 'file_missing', []],
])('%s mints nothing', async ([, overrides, reason, lines]) => {
  const { confirm, gate, ledger, audit } = setUp(overrides);
  assert.deepEqual(await confirm(native()), { ok: false, reason });
  assert.deepEqual([gate.size(), ledger.size(), audit], [0, 0, lines]);
});

test('asks one question at a time', async () => {
  const answers: ((isYes: boolean) => void)[] = [];
  const { confirm } = setUp({ confirm: () => new Promise((answer) => answers.push(answer)) });
  const first = confirm(native());
  // The handler reads the request asynchronously before it asks, so the test has to wait until the
  // first dialog is really open.
  await vi.waitFor(() => assert.equal(answers.length, 1));
  // Both requests have the same operation ID, so the second is turned away at once and does not
  // queue. After the first is answered the ID is free again, and `next` gets a dialog.
  assert.deepEqual(await confirm(native()), { ok: false, reason: 'busy' });
  answers[0]!(true);
  assert.ok((await first).ok);
  const next = confirm(native());
  await vi.waitFor(() => assert.equal(answers.length, 2));
  answers[1]!(false);
  assert.equal((await next).ok, false);
});

test('several letters are asked about one after the other, unless nobody needs the answer any more', async () => {
  const answers: ((isYes: boolean) => void)[] = [];
  const gone = new Set<string>();
  const { confirm } = setUp({
    confirm: () => new Promise((answer) => answers.push(answer)),
    hasEnded: (_accountId, draftId) => gone.has(draftId),
  });
  const ask = (id: string, isWanted?: () => boolean) => confirm(native({ operationId: id, draftId: id }), isWanted);
  // The IDs differ, so these queue up. The third callback is true when the request is made and
  // false once the first dialog has opened, which shows that `isWanted` is consulted when the turn
  // comes.
  const asked = [ask('one'), ask('discarded'), ask('of-a-closed-window', () => answers.length === 0), ask('two')];
  await vi.waitFor(() => assert.equal(answers.length, 1));
  // Has to come before the first answer, because that answer lets the next in line check
  // `hasEnded`.
  gone.add('discarded');
  answers[0]!(false);
  // Four requests lead to two dialogs: the two in the middle are dropped without one, so the
  // second answer belongs to `two`.
  await vi.waitFor(() => assert.equal(answers.length, 2));
  answers[1]!(true);
  const reasons = (await Promise.all(asked)).map((answer) => answer.ok || answer.reason);
  assert.deepEqual(reasons, ['user_cancelled', 'withdrawn', 'withdrawn', true]);
});

test('a withdrawn confirmation is worth nothing', async () => {
  const { confirm, gate, ledger } = setUp();
  const sent = await confirm(native());
  assert.ok(sent.ok);
  // A successful withdrawal also answers with `ok: false`; the reason tells it from a failure.
  assert.deepEqual(await confirm({ op: 'withdraw', token: sent.token }), { ok: false, reason: 'withdrawn' });
  assert.deepEqual(
    [ledger.take(sent.token), gate.validate(sent.token, 'op', 'send')],
    [null, { ok: false, reason: 'unknown' }],
  );
});

test('a held consent spares the outbox one question about the very same message, for a day from the first hold', async () => {
  const { confirm, clock, ledger, asked } = setUp();
  // Takes the entry out of the ledger, as a send would, and tells from the number of prompts
  // whether the user was asked.
  const ask = async (change: object) => {
    const before = asked.length;
    const answer = await confirm(native(change));
    assert.ok(answer.ok);
    return { isAsked: asked.length > before, entry: ledger.take(answer.token)! };
  };
  const hold = (entry: Parameters<typeof ledger.holdForReplay>[0]) => assert.ok(ledger.holdForReplay(entry));
  const outbox = { source: 'outbox' };
  hold((await ask({})).entry);
  // A held consent is used only for the outbox, so the composer asks again. The next two requests
  // come from the outbox but differ in recipient or send time, so their binds do not match. None
  // of the three uses up the held consent.
  assert.equal((await ask({})).isAsked, true);
  assert.equal((await ask({ ...outbox, rfc822: letter('cy@two.test') })).isAsked, true);
  assert.equal((await ask({ ...outbox, sendAt: NOW + HOUR_MS })).isAsked, true);
  clock.now += 23 * HOUR_MS;
  const replay = await ask(outbox);
  assert.deepEqual([replay.isAsked, replay.entry.native?.rfc822], [false, letter()]);
  // Holding the replayed entry again keeps its first `heldUntil`. At 23 + 2 = 25 hours the day is
  // over; had it started anew, the consent would have lasted until hour 47.
  hold(replay.entry);
  clock.now += 2 * HOUR_MS;
  assert.deepEqual([ledger.heldSize(), (await ask(outbox)).isAsked], [0, true]);
});
