/*
 * Drives a running engine against a scripted outgoing server to check how a send with an unknown
 * outcome is settled. Before each test one letter goes to a server that takes it and hangs up, so
 * each test starts with an uncertain send and one letter already in `outgoing.taken`. The tests
 * then answer through `resolve` with 'delivered' or 'resend', and compare the journal rows with
 * the number of letters the server took. `outgoing` and `ways` are replaced before each test,
 * while `trial` is shared by all of them.
 */
import assert from 'node:assert/strict';
import { createHash, randomUUID } from 'node:crypto';
import { afterEach, beforeEach, test } from 'vitest';
import type { SendResolution } from '../../src/engine/accounts.ts';
import type { EventOf } from '../../src/engine/events.ts';
import { MailTrial } from '../../tools/mailTrial.ts';
import { startOutgoingServer, type LetterFate, type OutgoingServer } from '../../tools/outgoingServer.ts';
import { until } from '../../tools/until.ts';

const trial = new MailTrial();
let outgoing: OutgoingServer;
let ways: { smtp: { port: number; security: 'tls' } };

const digestOf = (text: string) => createHash('sha256').update(text).digest('hex');
/**
 * Only the body varies, so two letters share their Message-ID and differ in digest. The encoded
 * name and the comma inside quotes make the preview decode the header properly instead of
 * splitting it at commas.
 */
const letter = (body: string) =>
  `From: =?utf-8?q?Al=C3=AFce?= <alice@localhost>\r\nTo: "Lee, Bob" <bob@two.test>, cy@two.test\r\n` +
  `Bcc: di@two.test\r\nSubject: Doubt\r\nMessage-ID: <tavren-draft-id.doubt@localhost>\r\n\r\n${body}\r\n`;

async function ask(command: 'preview_send_submission'): Promise<EventOf<'resend_preview'> | EventOf<'task_result'>> {
  const about = { account_id: trial.accountId, draft_id: 'doubt' };
  return (await trial.engine.ask({ command, ...about })) as EventOf<'resend_preview'>;
}

/**
 * Gives null when the engine agreed, else its refusal. Without an intent the key is absent from
 * the command.
 */
async function resolve(action: SendResolution, intent?: string): Promise<string | null> {
  const about = { account_id: trial.accountId, draft_id: 'doubt', action, ...(intent && { intent }) };
  const answer = await trial.engine.ask({ command: 'resolve_send_submission', ...about });
  return (answer as EventOf<'task_result'>).error;
}

/**
 * The random part makes each confirmation new, because the engine accepts one only once. A test
 * that wants to repeat a confirmation has to keep the string.
 */
const intentFor = (text: string) => `${randomUUID()};sha256=${digestOf(text)}`;
const sendAgain = () => resolve('resend', intentFor(letter('Text')));

/** What the journal says of the letter, and of the latest try to send it again. */
const journal = () =>
  trial.readStore(
    `SELECT filing_state, retained_blob_ref IS NOT NULL AS is_retained, (SELECT json_extract(job_json, '$.failure_reason')
       FROM engine_resend_job WHERE source_draft_id = send_submission.draft_id ORDER BY job_id DESC) AS failure
     FROM send_submission`,
  );
const unconfirmed = { filing_state: 'unfiled', is_retained: 0 };
/**
 * `failure` is null both when no resend was noted and when the latest one succeeded.
 */
const filed = { filing_state: 'filed', is_retained: 0, failure: null };

/** Sends a letter of which nobody knows whether it arrived. */
beforeEach(async () => {
  // The server has to run first, because its port goes into the ways that the engine begins with.
  outgoing = await startOutgoingServer(trial.server);
  ways = { smtp: { port: outgoing.port, security: 'tls' } };
  await trial.begin(ways);
  await trial.look();
  outgoing.fate = 'take and hang up';
  await trial.run({ op: 'save_draft', draft_id: 'doubt', rfc822: letter('Text') });
  const sent = await trial.run({ op: 'send_draft', draft_id: 'doubt', intent: intentFor(letter('Text')) });
  assert.match(sent.error!, /^post_transport_uncertain: /);
  outgoing.fate = 'take';
});
afterEach(() => outgoing.close());

test('a letter that arrived is filed, and a text that was written since under its name stays', async () => {
  await trial.run({ op: 'save_draft', draft_id: 'doubt', rfc822: letter('Written since') });
  assert.equal(await resolve('delivered'), null);
  await until('it is in Sent', async () => (await trial.onServer('Doubt'))['Sent'] === '\\Seen');
  assert.equal(trial.inStore('Doubt').includes('drafts'), true);
  // Filing on the server and the journal's own record are separate steps, so the kept bytes may
  // still be there for a moment after the letter shows up in Sent.
  await until('the journal agrees', () => journal().length === 1 && !(journal()[0] as typeof filed).is_retained);
  assert.deepEqual([journal(), outgoing.taken.length], [[filed], 1]);
  assert.match((await resolve('delivered'))!, /has taken this message/);
});

test('what leaves again is what was sent first and is confirmed once more, whatever became of the draft', async () => {
  await trial.run({ op: 'save_draft', draft_id: 'doubt', rfc822: letter('Written since') });
  await trial.start(ways);
  const answer = await ask('preview_send_submission');
  assert.deepEqual('preview' in answer && answer.preview, {
    digest: digestOf(letter('Text')),
    message_id_header: '<tavren-draft-id.doubt@localhost>',
    from: ['alice@localhost (Alïce)'],
    to: ['bob@two.test (Lee, Bob)', 'cy@two.test'],
    cc: [],
    bcc: ['di@two.test'],
    subject: 'Doubt',
  });
  // The first round has no confirmation and the second confirms the newer draft, whose digest is
  // not that of the kept bytes. Neither may reach the server, which the count of 2 below proves:
  // the first send and one resend.
  for (const intent of [undefined, intentFor(letter('Written since'))]) {
    assert.match((await resolve('resend', intent))!, /Nothing was sent/);
  }
  const intent = intentFor(letter('Text'));
  // Both requests carry the same intent, but the second is turned away because the letter is under
  // way, before its intent is looked at.
  const answers = await Promise.all([resolve('resend', intent), resolve('resend', intent)]);
  assert.deepEqual([answers, outgoing.taken.length], [[null, 'This message is being sent now.'], 2]);
  await until('it is in Sent', async () => (await trial.onServer('Doubt'))['Sent'] === '\\Seen');
});

/**
 * `taken` includes the letter from the hook: a refused resend leaves it at 1, a swallowed one
 * makes it 2.
 */
const failures: { name: string; fate: LetterFate; isKilled?: boolean; failure: RegExp; taken: number }[] = [
  {
    name: 'the server refuses it',
    fate: { refusal: '5.7.1 spam' },
    failure: /not sent again: .*5.7.1 spam$/,
    taken: 1,
  },
  { name: 'there is no answer again', fate: 'take and hang up', failure: /may have this message twice/, taken: 2 },
  { name: 'the engine dies', fate: 'take in silence', isKilled: true, failure: /may have it once more/, taken: 2 },
];

test.for(failures)(
  'the question stays open, with the reason, when $name',
  async ({ fate, isKilled, failure, taken }) => {
    outgoing.fate = fate;
    const answer = sendAgain();
    if (isKilled) {
      // The engine is killed before it answers, so a rejection of this promise is expected and
      // must not count as unhandled.
      answer.catch(() => {});
      await until('the server has it', () => outgoing.taken.length === 2);
    } else assert.match((await answer)!, failure);
    // The kill comes in all three cases, so the reason read afterwards must have been on disk
    // already.
    await trial.engine.stop('SIGKILL');
    await trial.start(ways);
    const [{ failure: reason, ...row }] = journal() as [{ failure: string }];
    assert.match(reason, failure);
    assert.deepEqual([row, outgoing.taken.length], [unconfirmed, taken]);

    outgoing.fate = 'take';
    assert.equal(await sendAgain(), null);
    await until('it is filed', () => (journal()[0] as typeof filed).filing_state === 'filed');
    // The last try adds one letter, for example 1 + 1 after a refusal, and its null replaces the
    // earlier reason because the journal query reads the newest job.
    assert.deepEqual([outgoing.taken.length, (journal()[0] as typeof filed).failure], [taken + 1, null]);
  },
);
