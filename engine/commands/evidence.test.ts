/** What was sent and what came, proven from a real mailbox in which other programs work too. */
import assert from 'node:assert/strict';
import { createHash, randomUUID } from 'node:crypto';
import { test } from 'vitest';
import type { Evidence, EvidenceQuery, MessageTimeline } from '../../src/engine/evidence.ts';
import type { EventOf } from '../../src/engine/events.ts';
import { MailTrial, OFFLINE } from '../../tools/mailTrial.ts';
import { startOutgoingServer } from '../../tools/outgoingServer.ts';
import { until } from '../../tools/until.ts';

/**
 * One trial serves all the tests, and each of them calls `begin` before it uses it. The helpers
 * read `trial.accountId` and `trial.engine` only when called, so they follow whatever the running
 * test has set up.
 */
const trial = new MailTrial();
const HOUR = 3_600_000;

async function evidence(query: Partial<EvidenceQuery>): Promise<Evidence> {
  // The clock is read once, so the default window is exactly the hour that ends now. The query is
  // spread last and may replace the kind and either end.
  const now = Date.now();
  const answer = await trial.engine.ask({
    command: 'query_evidence',
    account_id: trial.accountId,
    query: { kind: 'sent', since_ms: now - HOUR, until_ms: now, ...query },
  });
  // On failure the whole answer is printed, and on success the type is narrowed for the line
  // below.
  assert.ok(answer.event === 'evidence_results' && answer.ok, JSON.stringify(answer));
  return answer.evidence!;
}

const verdict = async (query: Partial<EvidenceQuery>) => (await evidence(query)).never_sent;

async function timeline(message_id: string): Promise<MessageTimeline> {
  const ask = { command: 'get_message_timeline', account_id: trial.accountId, message_id } as const;
  return ((await trial.engine.ask(ask)) as EventOf<'message_timeline_result'>).timeline!;
}

/** Answers its Message-ID. */
async function send(draftId: string, to: string): Promise<string> {
  // The draft's name gives both the Message-ID and the subject: `invoice` becomes
  // `<invoice@localhost>` and "Your invoice", by which the tests find it again.
  const letterId = `<${draftId}@localhost>`;
  const rfc822 = `From: alice@localhost\r\nTo: ${to}\r\nSubject: Your ${draftId}\r\nDate: ${new Date().toUTCString()}\r\nMessage-ID: ${letterId}\r\n\r\nText\r\n`;
  await trial.run({ op: 'save_draft', draft_id: draftId, rfc822 });
  // The digest is taken of the very text that was saved as the draft, since the intent names the
  // letter by it. Changing the text between the two commands would break that tie.
  const digest = createHash('sha256').update(rfc822).digest('hex');
  const sent = await trial.run({ op: 'send_draft', draft_id: draftId, intent: `${randomUUID()};sha256=${digest}` });
  assert.equal(sent.ok, true, sent.error ?? '');
  return letterId;
}

/**
 * Builds a delivery report in three parts. The second names the recipient and the action, the
 * third the Message-ID of the letter concerned, which is what ties the notice to it. The notice's
 * own subject is the action, so that `idOf('failed')` finds it.
 */
const bounceOf = (letterId: string, recipient: string, action: string) =>
  `From: MAILER-DAEMON@localhost\nTo: alice@localhost\nSubject: ${action}\nMessage-ID: <${randomUUID()}@localhost>\n` +
  `Content-Type: multipart/report; report-type=delivery-status; boundary=b\n\n--b\n\nSorry\n--b\n` +
  `Content-Type: message/delivery-status\n\nReporting-MTA: dns; localhost\n\n` +
  `Final-Recipient: rfc822; ${recipient}\nAction: ${action}\nStatus: 5.1.1\n\n--b\n` +
  `Content-Type: text/rfc822-headers\n\nSubject: whatever\nMessage-ID: ${letterId}\n\n--b--\n`;

test('what was sent is found by its recipient, and only what surely was not is called so', async () => {
  await trial.begin();
  await trial.look();
  const letterId = await send('invoice', 'Bob <bob+bills@two.test>');
  await until('it is filed', async () => (await trial.onServer('Your invoice'))['Sent'] !== undefined);
  // Case doesn't matter, `bob` also finds `bob+bills`, and a part of the subject is enough.
  const found = await evidence({ recipient: 'BOB@two.test', subject: 'invoice' });
  assert.deepEqual(
    [found.messages.map(({ subject }) => subject), found.submissions.map(({ phase, matches }) => [phase, matches])],
    [['Your invoice'], [['accepted', true]]],
  );
  assert.deepEqual(found.never_sent?.proven, false);
  // Up to this moment: the folder is looked at once more.
  const none = { proven: true, blockers: [] };
  // Three near misses: another name, another tag and another domain. An address without a tag
  // finds a tagged one, but a different tag doesn't.
  for (const recipient of ['carol@two.test', 'bob+other@two.test', 'bob@other.test']) {
    assert.deepEqual(await verdict({ recipient }), none, recipient);
  }
  assert.deepEqual(await verdict({ recipient: 'bob@two.test', subject: 'reminder' }), none);

  // Another program sends too, and files elsewhere.
  const other = `From: alice@localhost\r\nTo: carol@two.test\r\nSubject: Elsewhere\r\n\r\nText\r\n`;
  // Carol was proven never written to above. This copy in Archive, from the account's own address,
  // is enough to take that proof away.
  await trial.inMailbox('INBOX', () => trial.imap.append('Archive', other, ['\\Seen']));
  await trial.idOf('Elsewhere');
  assert.deepEqual(await verdict({ recipient: 'carol@two.test' }), {
    proven: false,
    blockers: ['a matching letter of this sender lies in another folder than Sent'],
  });
  // A letter of which no copy is left, as one from a phone whose owner has deleted it.
  await trial.server.deliver('alice', bounceOf('<gone@localhost>', 'dan@two.test', 'failed'));
  // The notice has to be in the store before the question, or the verdict would still be the one
  // without it.
  await trial.idOf('failed');
  assert.deepEqual(await verdict({ recipient: 'dan@two.test' }), {
    proven: false,
    blockers: ['a notice says that a letter to this recipient came back'],
  });

  // This question looks at the Sent folder once more, and the time of that look is the boundary
  // for the two verdicts below.
  const lookedAt = (await evidence({})).freshness!.last_synced_ms!;
  // Offline, no further look is possible, so a window that ends now reaches past the last one.
  await trial.start(OFFLINE);
  const blockers = ['the Sent folder was last synced before the end of the window'];
  assert.deepEqual(await verdict({ recipient: 'eve@two.test' }), { proven: false, blockers });
  // Ending one millisecond before the last look makes the same question provable again, without a
  // connection.
  assert.deepEqual(await verdict({ recipient: 'eve@two.test', until_ms: lookedAt - 1 }), none);

  // The copy is gone, and with it what would tell whose the record is.
  await trial.start();
  // With the Sent copy deleted, the send record has neither a kept letter nor a copy to tell its
  // recipients.
  await trial.inMailbox('Sent', () => trial.imap.messageDelete({ header: { 'message-id': letterId } }));
  await until('it is gone here too', async () => {
    await trial.look();
    return trial.inStore('Your invoice') === '';
  });
  const { submissions, never_sent } = await evidence({ recipient: 'eve@two.test' });
  // A record that can't be compared has `matches` null and blocks the proof for everybody, even
  // for Eve, to whom nothing was sent.
  assert.deepEqual([submissions[0]?.matches, never_sent?.proven], [null, false]);
});

test('a letter whose arrival nobody confirmed is neither sent for sure nor surely not', async ({ onTestFinished }) => {
  const outgoing = await startOutgoingServer(trial.server);
  onTestFinished(() => outgoing.close());
  // The server takes the letter but hangs up, so the send rejects as uncertain instead of
  // succeeding or plainly failing.
  outgoing.fate = 'take and hang up';
  await trial.begin({ smtp: { port: outgoing.port, security: 'tls' } });
  await trial.look();
  await assert.rejects(send('doubt', 'bob@two.test'), /post_transport_uncertain/);
  const { messages, submissions, never_sent } = await evidence({ recipient: 'bob@two.test' });
  // No Sent copy exists, yet the record matches Bob because the letter was retained with it. That
  // alone blocks the proof.
  assert.deepEqual(
    [messages, submissions.map(({ phase, attribution, matches }) => [phase, attribution, matches]), never_sent],
    [[], [['unconfirmed', 'retained_send_copy', true]], { proven: false, blockers: ['a send record matches'] }],
  );
});

test('the story of a letter goes from its send to the notice that it came back', async () => {
  await trial.begin();
  await trial.look();
  const letterId = await send('parcel', 'bob@two.test, alice@localhost');
  // A delay is no failure: the timeline below still says `unknown` and has no notice among its
  // events.
  await trial.server.deliver('alice', bounceOf(letterId, 'bob@two.test', 'delayed'));
  await trial.idOf('delayed');
  const id = await trial.idOf('Your parcel');
  await until('it is filed', async () => (await trial.onServer('Your parcel'))['Sent'] !== undefined);
  await trial.look();
  const before = await timeline(id);
  // The kinds are sorted by name here, so this says nothing of their order in the timeline.
  assert.deepEqual(
    [before.delivery, before.events.map(({ kind }) => kind).sort(), before.submission?.draft_id],
    ['unknown', ['sent_copy', 'submitted'], 'parcel'],
  );
  await trial.server.deliver('alice', bounceOf(letterId, 'bob@two.test', 'failed'));
  const notice = await trial.idOf('failed');
  const after = await timeline(id);
  // The notice stands last and refers to its own message, not to the letter that came back.
  assert.deepEqual(
    [after.delivery, after.events.at(-1)?.kind, after.events.at(-1)?.ref_id],
    ['bounced', 'bounce_notice', notice],
  );
  // The message exists, but under another account it must not be found.
  const missing = { command: 'get_message_timeline', account_id: 'acc:other', message_id: id } as const;
  assert.deepEqual(await trial.engine.ask(missing).then((answer) => 'ok' in answer && answer.ok), false);
});

test('what came is found by its sender and by the address that it was meant for', async () => {
  await trial.begin();
  await trial.server.deliver(
    'alice',
    `From: Shop <no-reply@mail.shop.test>\nTo: alice+shop@localhost\nSubject: Sign in\nMessage-ID: <1@shop.test>\n` +
      `Content-Type: text/html\n\n<style>p{color:#123456}</style><p>Your code is <b>4711</b>.</p>\n`,
  );
  await trial.receive('Lunch');
  // The window begins at zero, so neither letter can fall out of it for an old date.
  await until('both are here', async () => (await evidence({ kind: 'received', since_ms: 0 })).messages.length === 2);
  const found = async (query: Partial<EvidenceQuery>) =>
    (await evidence({ kind: 'received', since_ms: 0, ...query })).messages.map(({ subject }) => String(subject)).sort();
  assert.deepEqual(
    {
      own: await found({ recipient: 'alice@localhost' }),
      wide: await found({ recipient: '\uff41lice@localhost' }),
      tag: await found({ recipient: 'alice+shop@localhost' }),
      domain: await found({ sender: 'shop.test' }),
      other: await found({ sender: 'notshop.test' }),
      address: await found({ sender: 'bob@two.test', recipient: 'alice@localhost' }),
      later: await found({ since_ms: Date.now() + 2 * HOUR, until_ms: Date.now() + 3 * HOUR }),
    },
    {
      own: ['Lunch', 'Sign in'],
      wide: ['Lunch', 'Sign in'],
      tag: ['Sign in'],
      domain: ['Sign in'],
      other: [],
      address: ['Lunch'],
      later: [],
    },
  );
  // The default is evaluated only when the list is empty, and then fails the test there.
  const [{ body_text } = assert.fail()] = (await evidence({ kind: 'received', since_ms: 0, sender: 'shop.test' }))
    .messages;
  // The style sheet's digits must not show up in the text, where they could be taken for the code.
  assert.equal(body_text?.trim(), 'Your code is 4711.');

  // Its sender's clock is slow.
  const since_ms = Date.now() - HOUR;
  // Two hours ago, and so one hour before the window begins, though the letter arrives within it.
  const date = new Date(since_ms - HOUR).toUTCString();
  await trial.server.deliver(
    'alice',
    `From: bob@two.test\nTo: alice@localhost\nSubject: Late\nDate: ${date}\n\nText\n`,
  );
  await trial.idOf('Late');
  assert.deepEqual(await found({ since_ms, sender: 'bob@two.test' }), ['Late', 'Lunch']);
  // Now its date lies in the window too, and it must still be listed once, not twice.
  assert.deepEqual(await found({ since_ms: 0, sender: 'bob@two.test' }), ['Late', 'Lunch']);
});
