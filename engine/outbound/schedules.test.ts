/*
 * Checks scheduled sending from outside: letters are handed to a running engine with a time, and
 * the tests watch its list of jobs, its notices and what a scripted outgoing server took. Time is
 * steered through a small module, loaded into each engine process, that adds an offset from a file
 * to `Date.now`. `aheadMs` mirrors that offset, so times given to the engine are worked out with
 * `hoursAhead`. Before each test the offset returns to zero and a new server and a new trial
 * begin. Many tests restart or kill the engine to show what survives on disk.
 */
import assert from 'node:assert/strict';
import { createHash, randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterAll, afterEach, beforeAll, beforeEach, test } from 'vitest';
import type { EventOf } from '../../src/engine/events.ts';
import { archive, DRAFT_IS_SCHEDULED, REFUSED_FOR_GOOD, type MailTaskWire } from '../../src/engine/tasks.ts';
import { MailTrial } from '../../tools/mailTrial.ts';
import { startOutgoingServer, type LetterFate, type OutgoingServer } from '../../tools/outgoingServer.ts';
import { until } from '../../tools/until.ts';

const HOUR_MS = 3_600_000;
/**
 * No mail server is expected on this port, so each try ends with a refused connection.
 */
const NOWHERE = { smtp: { port: 1 } };

const trial = new MailTrial();
let outgoing: OutgoingServer;
let ways: { smtp: { port: number; security: 'tls' } };

// The engine reads its clock from a file, so that the tests can set it.
const clock = mkdtempSync(join(tmpdir(), 'clock-'));
const setClock = (aheadMs: number) => writeFileSync(join(clock, 'ahead'), String(aheadMs));
let aheadMs = 0;
/**
 * The test process keeps the real clock, so the offset is added to get the engine's idea of now.
 * After a jump of two hours, `hoursAhead(1)` is three real hours away.
 */
const hoursAhead = (hours: number) => Date.now() + aheadMs + hours * HOUR_MS;

beforeAll(() => {
  writeFileSync(
    join(clock, 'clock.mjs'),
    `import { readFileSync } from 'node:fs';
     const real = Date.now;
     Date.now = () => real() + Number(readFileSync(${JSON.stringify(join(clock, 'ahead'))}, 'utf8'));`,
  );
  // Processes started from here on inherit this. A file URL is used because it encodes spaces,
  // which would split the option, and because `--import` does not take a Windows drive path.
  process.env['NODE_OPTIONS'] = `--import=${pathToFileURL(join(clock, 'clock.mjs')).href}`;
});
afterAll(() => {
  // Assigning undefined would store the text "undefined", so the variable is deleted.
  delete process.env['NODE_OPTIONS'];
  rmSync(clock, { recursive: true });
});
beforeEach(async () => {
  // Undoes the jumps of the test before: with 24 hours on the clock this adds -24 and writes 0. It
  // also creates the offset file, which must exist before an engine first asks for the time.
  jump(-aheadMs);
  outgoing = await startOutgoingServer(trial.server);
  ways = { smtp: { port: outgoing.port, security: 'tls' } };
  await trial.begin(ways);
  await trial.look();
});
afterEach(() => outgoing.close());

/**
 * Moves the engine's wall clock by an amount relative to where it stands. A running engine notices
 * at its next call of `Date.now`, because the file is read each time, while its steady clock does
 * not move.
 */
function jump(ms: number): void {
  aheadMs += ms;
  setClock(aheadMs);
}

/**
 * The subject is the draft id, which is how the tests recognise a letter on the server and in
 * `outgoing.taken`.
 */
const letter = (draftId: string, body = 'Text') =>
  `From: Alice <alice@localhost>\r\nTo: bob@two.test\r\nSubject: ${draftId}\r\n` +
  `Message-ID: <tavren-draft-id.${draftId}@localhost>\r\n\r\n${body}\r\n`;
const save = (draftId: string, body?: string): MailTaskWire => ({
  op: 'save_draft',
  draft_id: draftId,
  rfc822: letter(draftId, body),
});
const intentFor = (text: string) => `${randomUUID()};sha256=${createHash('sha256').update(text).digest('hex')}`;
const sendNow = (draftId: string): MailTaskWire => ({
  op: 'send_draft',
  draft_id: draftId,
  intent: intentFor(letter(draftId)),
});

/**
 * The intent covers the default letter whatever `rfc822` is, so passing another text produces a
 * confirmation that does not match. Unless told otherwise, a letter may still leave up to six
 * hours late.
 */
async function schedule(
  draftId: string,
  sendAtMs: number,
  { expiresMs = sendAtMs + 6 * HOUR_MS, rfc822 = letter(draftId) } = {},
) {
  const answer = await trial.engine.ask({
    command: 'schedule_send',
    account_id: trial.accountId,
    draft_id: draftId,
    rfc822,
    intent: intentFor(letter(draftId)),
    send_at_ms: sendAtMs,
    confirm_expires_ms: expiresMs,
    subject: draftId,
    recipients: ['bob@two.test'],
  });
  return (answer as EventOf<'task_result'>).error;
}

async function cancel(draftId: string) {
  const command = { command: 'cancel_scheduled_send', account_id: trial.accountId, draft_id: draftId } as const;
  return ((await trial.engine.ask(command)) as EventOf<'task_result'>).error;
}

const jobs = async () =>
  ((await trial.engine.ask({ command: 'list_scheduled_sends' })) as EventOf<'scheduled_sends'>).sends;
const states = async () => Object.fromEntries((await jobs()).map(({ draft_id, state }) => [draft_id, state]));
/**
 * An empty string means either that the job has no error or that there is no such job.
 */
const errorOf = async (draftId: string) => (await jobs()).find(({ draft_id }) => draft_id === draftId)?.error ?? '';
const notices = () => trial.engine.events.flatMap((event) => (event.event === 'error' ? [event.message] : []));

/** The engine looks at its letters at once. */
const lookNow = () => trial.engine.ask({ command: 'reconnect', account_id: trial.accountId });

test('a letter stays as it was confirmed until its time, leaves once after a crash, and is filed', async () => {
  await trial.run(save('later', 'An earlier text'));
  assert.equal(
    await schedule('later', Date.now(), { rfc822: letter('later', 'Another text') }),
    'This is not the message that was confirmed.',
  );
  // The confirmed text replaces the earlier draft, and from here on the draft is locked.
  assert.equal(await schedule('later', hoursAhead(1)), null);
  const id = await trial.idOf('later');
  for (const [task, refusal] of [
    [save('later', 'New'), DRAFT_IS_SCHEDULED],
    [sendNow('later'), REFUSED_FOR_GOOD + DRAFT_IS_SCHEDULED],
    [{ op: 'discard_draft', draft_id: 'later' }, DRAFT_IS_SCHEDULED],
    [archive(id), DRAFT_IS_SCHEDULED],
  ] satisfies [MailTaskWire, string][]) {
    assert.equal((await trial.run(task)).error, refusal, task.op);
  }
  // Kept to show that another time changes the same job: its `op_id` must still be there below.
  const [first] = await jobs();

  // Another time for the same letter.
  const sendAtMs = Math.floor(hoursAhead(0.5));
  assert.equal(await schedule('later', sendAtMs), null);
  const about = { account_id: trial.accountId, draft_id: 'later', op_id: first!.op_id, subject: 'later' };
  const job = { ...about, recipients: ['bob@two.test'], state: 'scheduled', send_at_ms: sendAtMs, rfc822: '' };
  assert.deepEqual(await jobs(), [job]);
  const whole = await trial.engine.ask({
    command: 'get_scheduled_send',
    account_id: trial.accountId,
    draft_id: 'later',
  });
  assert.deepEqual((whole as EventOf<'scheduled_send'>).send, { ...job, rfc822: letter('later') });
  assert.equal(trial.inStore('later'), '["drafts"]');

  await trial.engine.stop('SIGKILL');
  await trial.start(ways);
  await trial.look();
  // The time is still half an hour off, so a restart after a crash must not send anything early.
  assert.deepEqual(outgoing.taken, []);
  await trial.engine.pass(HOUR_MS / 2);
  await until('it is sent', () => outgoing.taken.length > 0);
  await until('it is in its place', async () => (await trial.onServer('later'))['Sent'] === '\\Seen');
  await until('the list is empty', async () => (await jobs()).length === 0);
  assert.deepEqual([outgoing.taken, await trial.onServer('later')], [['later'], { Sent: '\\Seen' }]);
  assert.equal(await cancel('later'), 'There is no scheduled send for this message.');
});

test('nothing is left that could send a letter whose schedule was cancelled, and its draft is free again', async () => {
  // A server that takes the connection and says nothing: the try has begun.
  const silent = await startSilentServer();
  await trial.start({ smtp: { port: silent.port, security: 'tls' } });
  // One letter has an hour left and the other is due at once, so cancelling is tested both before
  // and during a try.
  for (const name of ['early', 'trying'])
    assert.equal(await schedule(name, hoursAhead(name === 'early' ? 1 : 0)), null);
  // Without this wait the cancel could come before the try has begun, and aborting it would go
  // untested.
  await until('it is tried', () => silent.connections() > 0);
  for (const name of ['early', 'trying']) assert.equal(await cancel(name), null);
  assert.deepEqual(await jobs(), []);
  assert.equal((await trial.run(save('trying', 'New'))).ok, true);
  silent.close();

  // The cancelled time of 'early' is now past. If its job had survived, the new engine would find
  // it due or expired.
  jump(2 * HOUR_MS);
  await trial.start(ways);
  assert.deepEqual(await trial.run(sendNow('early')), { ok: true, error: null });
  assert.deepEqual(outgoing.taken, ['early']);
});

/**
 * No letter has been sent before these cases, so `taken` counts from 0.
 */
const ends: { name: string; fate: LetterFate; isKilled?: boolean; state: string; error?: RegExp; taken: number }[] = [
  { name: 'the line breaks before the answer', fate: 'take and hang up', state: 'uncertain', taken: 1 },
  { name: 'the engine dies before the answer', fate: 'take in silence', isKilled: true, state: 'uncertain', taken: 1 },
  {
    name: 'the server refuses it',
    fate: { refusal: '5.7.1 spam' },
    state: 'not_sent',
    error: /refused.* 5.7.1 spam$/,
    taken: 0,
  },
];

test.for(ends)('a letter is not sent again when $name', async ({ fate, isKilled, state, error, taken }) => {
  outgoing.fate = fate;
  assert.equal(await schedule('once', Date.now()), null);
  // The silent server keeps the try open, which is the moment when a cancel has to be refused,
  // because the server already has the letter.
  if (isKilled) {
    await until('the server has it', () => outgoing.taken.length === 1);
    assert.deepEqual(await states(), { once: 'sending' });
    assert.match((await cancel('once'))!, /being sent now/);
  } else await until('the outcome is known', async () => (await states())['once'] === state);
  await trial.engine.stop('SIGKILL');
  // The server would now take anything, so a repeated send could not go unseen.
  outgoing.fate = 'take';
  await trial.start(ways);
  await lookNow();
  await trial.look();
  assert.deepEqual([await states(), outgoing.taken.length], [{ once: state }, taken]);
  assert.match(await errorOf('once'), error ?? /^$/);

  // It can be taken off the list; only a letter that did not leave may be sent by hand.
  assert.equal(await cancel('once'), null);
  // The list is read first, then the draft is sent by hand. That works only after the refusal; an
  // uncertain letter stays blocked by its journal record even when it is off the list.
  assert.deepEqual([await jobs(), (await trial.run(sendNow('once'))).ok], [[], taken === 0]);
  // It is one in each case: either the first try arrived, or it did not and the sending by hand
  // did.
  assert.equal(outgoing.taken.length, 1);
});

test('without a connection letters wait, and each leaves once as soon as there is one', async () => {
  await trial.start(NOWHERE);
  const names = ['one', 'two', 'three'];
  for (const name of names) assert.equal(await schedule(name, Date.now()), null);
  // Letters of one account are tried one after another, so each has to be waited for.
  for (const name of names) await until('it was tried', async () => (await errorOf(name)).includes('refused'));
  assert.deepEqual(await states(), { one: 'scheduled', two: 'scheduled', three: 'scheduled' });
  // Pauses between tries live in memory, so the new engine starts without them and sends at once.
  await trial.start(ways);
  await until('all are sent', async () => (await jobs()).length === 0);
  // Jobs are taken by time and then by their order of entry, one at a time, which gives this
  // order.
  assert.deepEqual(outgoing.taken, names);
});

test('a refused login is tried once for all letters that are due, and again with another password', async () => {
  outgoing.refusesLogins = true;
  const names = ['one', 'two', 'three'];
  for (const name of names) assert.equal(await schedule(name, Date.now()), null);
  await until('it was tried', async () => (await errorOf('one')) !== '');
  // Another look must not lead to a second login while the pause after the refusal lasts. Repeated
  // wrong passwords can lock an account.
  await lookNow();
  await trial.look();
  // Each letter shows the reason though one login was tried, because the refusal is remembered for
  // the mailbox and not for a letter.
  for (const name of names) assert.match(await errorOf(name), /refused the login: check this mailbox in Accounts/);
  assert.match(notices().at(-1) ?? '', /refused the login/);
  assert.equal(outgoing.logins, 1);

  outgoing.refusesLogins = false;
  // The refusal belongs to the session it happened in. New ways bring a new session, so the pause
  // no longer applies.
  await trial.setWays(ways);
  await until('all are sent', async () => (await jobs()).length === 0);
  assert.deepEqual(outgoing.taken, names);
  // The pattern allows one sentence after the key: the earlier notice about the login must be
  // gone.
  assert.match(notices().at(-1) ?? '', /^\S+ The scheduled message .* has been sent now\.$/);
});

test('what was due while the program was closed leaves at the next start if that is soon, and else asks', async () => {
  assert.equal(await schedule('soon', hoursAhead(1)), null);
  // Two hours later both letters are an hour late. 'soon' may leave until hour 7, but 'stale' ran
  // out at hour 1.5.
  assert.equal(await schedule('stale', hoursAhead(1), { expiresMs: hoursAhead(1.5) }), null);
  // The engine has to be stopped before the jump. A running one would compare its clocks and treat
  // this as a changed clock instead of a closed program.
  await trial.engine.stop();
  jump(2 * HOUR_MS);
  await trial.start(ways);
  await until('one is sent', () => outgoing.taken.length > 0);
  await until('both are settled', async () => (await jobs()).length === 1);
  assert.deepEqual([outgoing.taken, await states()], [['soon'], { stale: 'not_sent' }]);
  assert.match(await errorOf('stale'), /closed .* asleep/);
  // The two outcomes come close together, and a new notice replaces the old one, so the last must
  // carry both sentences.
  await until('both are told', () => /not sent\..*closed has been sent now\.$/.test(notices().at(-1) ?? ''));
  // Only a letter that still waits locks its draft. Discarding this one also takes its job off the
  // list.
  assert.equal((await trial.run({ op: 'discard_draft', draft_id: 'stale' })).ok, true);
  assert.deepEqual(await jobs(), []);
});

test('no letter leaves because somebody sets the clock', async () => {
  assert.equal(await schedule('tomorrow', hoursAhead(23)), null);
  // The space makes this no valid draft id; the same request with a hyphen is accepted below.
  assert.equal(await schedule('next week', hoursAhead(150)), 'This is no complete request to send a message later.');
  assert.equal(await schedule('next-week', hoursAhead(150)), null);
  // The steady clock stands still during this jump, so by the engine's reckoning 'tomorrow' is
  // still about 23 hours away, far more than the five minutes allowed for corrections. 'next-week'
  // is not due even by the new time, with 126 hours left, so it keeps waiting.
  jump(24 * HOUR_MS);
  await lookNow();
  await until('it is stopped', async () => (await states())['tomorrow'] === 'not_sent');
  assert.match(await errorOf('tomorrow'), /clock was changed/);
  assert.deepEqual([(await states())['next-week'], outgoing.taken], ['scheduled', []]);
});

test('scheduled letters go with their account', async () => {
  assert.equal(await schedule('moving', hoursAhead(1)), null);
  const newId = 'acc:new@localhost';
  // The job has to follow the account to its new id and stay scheduled; removing the account then
  // removes it too.
  await trial.engine.ask({ command: 'rekey_account', from_account_id: trial.accountId, to_account_id: newId });
  assert.deepEqual(
    (await jobs()).map(({ account_id, state }) => [account_id, state]),
    [[newId, 'scheduled']],
  );
  await trial.engine.ask({ command: 'remove_account', account_id: newId });
  assert.deepEqual(await jobs(), []);
});

async function startSilentServer() {
  let count = 0;
  const server = createServer((socket) => {
    count++;
    // A cancelled try may reset the connection, and a socket error without a listener would be
    // thrown in the test process.
    socket.on('error', () => {});
  });
  // Port 0 lets the system choose a free port, which can be read only once the server listens.
  await new Promise<void>((ready) => server.listen(0, '127.0.0.1', ready));
  return {
    port: (server.address() as AddressInfo).port,
    connections: () => count,
    // This stops new connections; one that is open lasts until its other end closes it.
    close: () => server.close(),
  };
}
