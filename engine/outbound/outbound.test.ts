/*
 * Drives a mail engine through one shared trial and compares what it answers with what the mail
 * server, the local store and the send journal then hold. A test begins the trial, puts mail or
 * drafts in place, runs tasks, and asks the server directly so that the engine's own word is not
 * the only evidence. State that may lag behind the answer is polled for, while state that must
 * hold at once is asserted without waiting. Some tests also kill or restart the engine, block
 * writes to its queue, or put another SMTP server in its way.
 */
import assert from 'node:assert/strict';
import { createHash, randomUUID } from 'node:crypto';
import { readFileSync, rmSync } from 'node:fs';
import type { AddressInfo, Socket } from 'node:net';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { SMTPServer } from 'smtp-server';
import { test } from 'vitest';
import type { EventOf } from '../../src/engine/events.ts';
import { failureKind } from '../../src/engine/failures.ts';
import {
  archive,
  type MailTaskWire,
  move,
  REFUSED_FOR_GOOD,
  setStarred,
  setUnread,
  snooze,
} from '../../src/engine/tasks.ts';
import { MailTrial, OFFLINE } from '../../tools/mailTrial.ts';
import { until } from '../../tools/until.ts';
import { ofServerDown, timedOut, toServerFailure } from '../server/failures.ts';
import { openKeyed } from '../store/open.ts';

/**
 * All tests share this one, which works because vitest runs the tests of a file one after another.
 * Made concurrent, they would begin it anew under each other.
 */
const trial = new MailTrial();

/**
 * SQLite gives the comparison back as 1 or 0, so `is_settled` is matched against numbers. Rows
 * come in no promised order, so a test that leaves more than one would need an ORDER BY.
 */
const journal = () =>
  trial.readStore<object>(
    `SELECT draft_id, filing_state, retained_blob_ref IS NULL AS is_settled FROM send_submission`,
  );

/**
 * The same id and body must give the same bytes each time, since hashes and comparisons below are
 * made from a fresh call and not from what was saved. The subject equals the draft id, so a draft
 * can be looked up by it, and the Bcc line is there to be missed on the wire.
 */
const draftText = (draftId: string, body = 'Text') =>
  `From: Alice <alice@localhost>\r\nTo: bob@two.test\r\nBcc: secret@three.test\r\nSubject: ${draftId}\r\n` +
  `Message-ID: <tavren-draft-id.${draftId}@localhost>\r\n\r\n${body}\r\n`;

const saveTask = (draftId: string, body?: string): MailTaskWire => ({
  op: 'save_draft',
  draft_id: draftId,
  rfc822: draftText(draftId, body),
});

/**
 * The hash is of the text as built here, not of the saved draft, so passing another body than the
 * saved one makes a confirmation that does not fit. Each call draws a new UUID, so two calls for
 * one draft are two separate intents.
 */
const sendTask = (draftId: string, body?: string): MailTaskWire => ({
  op: 'send_draft',
  draft_id: draftId,
  intent: `${randomUUID()};sha256=${createHash('sha256').update(draftText(draftId, body)).digest('hex')}`,
});

const done = { ok: true, error: null };

test('carries out every change on the server', async () => {
  await trial.begin();
  const id = await trial.receive('Lunch');
  // The rows build on one another and cannot be reordered: each tells where the same message is,
  // and with which flags, once its task is done. A folder not named must not hold it. Archiving,
  // for example, takes it out of INBOX but leaves the copy in Work, and removing that label then
  // leaves Archive alone.
  const steps: [MailTaskWire, server: Record<string, string>, store: string][] = [
    [setUnread(id, false), { INBOX: '\\Seen' }, '["inbox"]'],
    [setStarred(id, true), { INBOX: '\\Flagged \\Seen' }, '["inbox"]'],
    [{ op: 'create_folder', name: 'Work' }, { INBOX: '\\Flagged \\Seen' }, '["inbox"]'],
    [
      { op: 'add_label', message_id: id, label: { custom: 'Work' } },
      { INBOX: '\\Flagged \\Seen', Work: '\\Flagged \\Seen' },
      '["inbox",{"custom":"Work"}]',
    ],
    [archive(id), { Archive: '\\Flagged \\Seen', Work: '\\Flagged \\Seen' }, '[{"custom":"Work"},"archive"]'],
    [{ op: 'remove_label', message_id: id, label: { custom: 'Work' } }, { Archive: '\\Flagged \\Seen' }, '["archive"]'],
    [setStarred(id, false), { Archive: '\\Seen' }, '["archive"]'],
    [move(id, 'spam'), { Junk: '$Junk \\Seen' }, '["spam"]'],
    [{ op: 'remove_label', message_id: id, label: 'spam' }, { Junk: '$NotJunk \\Seen' }, '["spam"]'],
    [move(id, 'inbox'), { INBOX: '$NotJunk \\Seen' }, '["inbox"]'],
    [{ op: 'create_folder', name: 'Inner', parent: 'Work' }, { INBOX: '$NotJunk \\Seen' }, '["inbox"]'],
    [move(id, { custom: 'Work/Inner' }), { 'Work/Inner': '$NotJunk \\Seen' }, '[{"custom":"Work/Inner"}]'],
    [
      { op: 'rename_folder', key: 'Work', new_name: 'Play' },
      { 'Play/Inner': '$NotJunk \\Seen' },
      '[{"custom":"Play/Inner"}]',
    ],
    [{ op: 'delete_folder', key: 'Play/Inner' }, { Trash: '$NotJunk \\Seen' }, '["trash"]'],
    [{ op: 'delete_folder', key: 'Play' }, { Trash: '$NotJunk \\Seen' }, '["trash"]'],
    [{ op: 'empty_trash' }, {}, ''],
  ];
  // Received before the steps run, so that a change reaching further than its own message, such as
  // emptying the trash, would show on this one.
  const other = await trial.receive('Untouched');
  for (const [task, server, store] of steps) {
    assert.deepEqual(await trial.run(task), done, JSON.stringify(task));
    assert.deepEqual(await trial.onServer('Lunch'), server, JSON.stringify(task));
    // The server is asked once, straight after the answer, but the store may take a while to
    // follow, so it is polled.
    await until(`${JSON.stringify(task)} shows`, () => trial.inStore('Lunch') === store);
  }
  // Covers the old and the new name of the renamed folder, with its inner one.
  assert.equal(
    (await trial.imap.list()).some(({ path }) => /^(Work|Play)/.test(path)),
    false,
  );
  assert.deepEqual(await trial.onServer('Untouched'), { INBOX: '' });

  // Built-in folders may be neither deleted nor renamed, and a message id that is not known is
  // turned down too.
  for (const refused of [
    { op: 'delete_folder', key: 'Trash' },
    { op: 'rename_folder', key: 'INBOX', new_name: 'Box' },
    { op: 'set_focused_override', sender_address: 'a@b.test', focused: true },
    archive('nothing'),
  ] satisfies MailTaskWire[]) {
    assert.equal((await trial.run(refused)).ok, false, refused.op);
  }

  // The 1.5 seconds have to outlast the next assertion, which wants the message gone from its
  // labels at once, and then run out during the wait after the start.
  await trial.run(snooze(other, new Date(Date.now() + 1500)));
  assert.equal(trial.inStore('Untouched'), '[]');
  await trial.start();
  await until('the snoozed message is back', () => trial.inStore('Untouched') === '["inbox"]');
});

const crashes = [
  { name: 'a crash', lose: () => {} },
  {
    name: 'the loss of the store',
    // The side files go with the main one, as a leftover log would belong to a database that is
    // gone. `force` passes over those that do not exist. The queue is a file of its own and stays,
    // so the waiting changes can outlive the store.
    lose: () =>
      ['', '-wal', '-shm'].forEach((part) => rmSync(join(trial.folder, `mail.sqlite${part}`), { force: true })),
  },
];

// Both cases share one course: queue changes offline, kill the engine, lose something or nothing,
// alter the server meanwhile, then connect and see what was carried out.
test.for(crashes)('changes made offline show at once, survive $name and are made in order', async ({ lose }) => {
  await trial.begin();
  const [kept, gone] = [await trial.receive('Kept'), await trial.receive('Gone')];
  await trial.start(OFFLINE);
  // The two moves of one message show the order: made as given they end in Archive, the other way
  // round in Trash.
  for (const task of [move(kept, 'trash'), move(kept, 'archive'), setUnread(kept, false), setStarred(gone, true)]) {
    assert.deepEqual(await trial.run(task), done);
  }
  // It would stand among the others for as long as there is no connection.
  assert.equal((await trial.run({ op: 'move', message_id: kept } as MailTaskWire)).ok, false);
  await trial.run(saveTask('offline-draft'));
  // No polling here, since offline changes must show as soon as they are answered. The next line
  // makes sure that the server has not heard of them yet.
  assert.deepEqual([trial.inStore('Kept'), trial.inStore('offline-draft')], ['["archive"]', '["drafts"]']);
  assert.deepEqual(await trial.onServer('Kept'), { INBOX: '' });
  // SIGKILL cannot be caught, so the engine gets no chance to write anything down on its way out.
  await trial.engine.stop('SIGKILL');

  lose();
  // With the message gone from the server before the engine is back, the queued star has nothing
  // to land on and must end as a failure.
  await trial.inMailbox('INBOX', async () => {
    const uids = (await trial.imap.search({ subject: 'Gone' }, { uid: true })) || [];
    await trial.imap.messageDelete(uids.join(), { uid: true });
  });
  await trial.start();
  await trial.engine.afterRests(
    'the changes are on the server',
    async () => (await trial.onServer('Kept')).Archive === '\\Seen',
  );
  await trial.engine.afterRests(
    'the draft is on the server',
    async () => (await trial.onServer('offline-draft')).Drafts,
  );
  await until('the failure is announced', () => trial.engine.events.some(({ event }) => event === 'offline_op_failed'));

  const list = async () => ((await trial.engine.ask({ command: 'list_offline_ops' })) as EventOf<'offline_ops'>).ops;
  const [failure] = await list();
  assert.deepEqual([failure?.kind, failure?.message_id, failure?.status], ['set_starred', gone, 'failed']);
  const dismiss = { command: 'dismiss_offline_op' as const, op_id: failure!.op_id };
  // A failure can be dismissed only under its own account. The try with another one comes first,
  // as after a success there would be nothing left to refuse.
  assert.equal(((await trial.engine.ask({ ...dismiss, account_id: 'acc:other' })) as EventOf<'task_result'>).ok, false);
  assert.equal(
    ((await trial.engine.ask({ ...dismiss, account_id: trial.accountId })) as EventOf<'task_result'>).ok,
    true,
  );
  // Empty also means that the changes that went through are no longer listed.
  assert.deepEqual(await list(), []);
  assert.deepEqual(await trial.onServer('Kept'), { Archive: '\\Seen' });
  await until('the store agrees', () => trial.inStore('Kept') === '["archive"]');
});

test('a send is told as it went though the disk takes no word of it, and written down once there is room', async () => {
  await trial.begin();
  await trial.look();
  await trial.run(saveTask('letter'));
  const change = (sql: string) => {
    const queue = openKeyed(join(trial.folder, 'tavren-mail-opqueue.sqlite'), 'ab'.repeat(32));
    queue.exec(sql);
    queue.close();
  };
  // Inserts still pass, so a submission can be entered, but each later UPDATE of its row is
  // aborted and leaves the row as it was.
  change(`CREATE TRIGGER is_full BEFORE UPDATE ON submission BEGIN SELECT RAISE(ABORT, 'no room'); END`);
  assert.deepEqual(await trial.run(sendTask('letter')), done);
  // The letter is out and settled, yet not known to be filed. The second send below must be
  // refused in just this state.
  assert.deepEqual(journal(), [{ draft_id: 'letter', filing_state: 'unfiled', is_settled: 1 }]);
  assert.equal((await trial.run(sendTask('letter'))).ok, false);
  change('DROP TRIGGER is_full');
  await trial.engine.afterRests('it is in Sent alone', async () => {
    const places = await trial.onServer('letter');
    return Object.keys(places).join() === 'Sent';
  });
  // Two sends were asked for, one with the queue blocked, and one letter arrived.
  assert.equal(trial.server.sent.length, 1);
});

test('sends the confirmed bytes once, keeps hidden recipients hidden and puts everything in order', async () => {
  await trial.begin();
  await trial.look();
  await trial.run(saveTask('letter', 'First'));
  // The first version has to reach the server before the second is saved. Otherwise there would be
  // no older copy whose removal the later check for Sent alone could prove.
  await trial.engine.afterRests(
    'a copy is in Drafts',
    async () => (await trial.onServer('letter')).Drafts === '\\Draft \\Seen',
  );
  await trial.run(saveTask('letter', 'Second'));
  // The saved text is now the second, so a hash of the first no longer fits and the send stops
  // before anything is transmitted. An intent without a hash fares the same.
  assert.match((await trial.run(sendTask('letter', 'First'))).error!, /^pre_transport: /);
  assert.match(
    (await trial.run({ ...sendTask('letter'), intent: 'token' } as MailTaskWire)).error!,
    /^pre_transport: /,
  );

  const send = sendTask('letter', 'Second');
  // Sent side by side with different UUIDs, so it is the draft and not the intent that must keep
  // the second one out.
  const [first, second] = await Promise.all([trial.run(send), trial.run(sendTask('letter', 'Second'))]);
  assert.deepEqual([first, second.ok], [done, false]);
  // Repeating the very intent that succeeded gives an error of another kind, which tells that the
  // letter has already gone.
  assert.match((await trial.run(send)).error!, /^post_send_bookkeeping: /);
  // The hidden recipient belongs in the envelope, or the letter would not reach them. One entry in
  // the list also proves a single delivery.
  assert.deepEqual(
    trial.server.sent.map(({ from, to }) => ({ from, to })),
    [{ from: 'alice@localhost', to: ['bob@two.test', 'secret@three.test'] }],
  );
  const wire = trial.server.sent[0]!.data;
  // Only the end is compared, which leaves room for headers put in front. Apart from the Bcc line
  // the bytes must be those confirmed.
  assert.ok(wire.endsWith(draftText('letter', 'Second').replace('Bcc: secret@three.test\r\n', '')), wire);
  await until('it is in Sent alone', async () => isDeepStrictEqual(await trial.onServer('letter'), { Sent: '\\Seen' }));
  const copy = await trial.inMailbox('Sent', () => trial.imap.fetchOne('*', { source: true }));
  // Unlike the letter on the wire, the copy in Sent keeps the Bcc line, so the sender can still
  // see who got it.
  assert.equal(copy && copy.source?.toString(), draftText('letter', 'Second'));
  await until('it is written down', () => (journal()[0] as { filing_state: string }).filing_state === 'filed');
  assert.deepEqual(journal(), [{ draft_id: 'letter', filing_state: 'filed', is_settled: 1 }]);
  await until('it shows there alone', () => trial.inStore('letter') === '["sent"]');
});

test('a draft that another program has sent is not sent again', async () => {
  await trial.begin();
  // So that the draft shows here, and is one message with what lies in Sent.
  await trial.look();
  await trial.run(saveTask('elsewhere'));
  // Appended past the engine with the same Message-ID as the draft, the way another mail program
  // would leave it.
  await trial.inMailbox('Sent', () => trial.imap.append('Sent', draftText('elsewhere'), ['\\Seen']));
  await until('it is known', async () => {
    await trial.look();
    return trial.readStore(`SELECT 1 FROM message WHERE labels_json LIKE '%"sent"%'`).length;
  });
  assert.match((await trial.run(sendTask('elsewhere'))).error!, /already sent/);
  assert.equal(trial.server.sent.length, 0);
});

test('a draft that is thrown away on its way to the server leaves nothing there', async () => {
  await trial.begin();
  await trial.look();
  await trial.run(saveTask('hasty'));
  // Discarded without waiting for a copy to show in Drafts, so the upload may be at any stage.
  assert.deepEqual(await trial.run({ op: 'discard_draft', draft_id: 'hasty' }), done);
  // Drafts go one after another, so with this one there the first is done with.
  await trial.run(saveTask('next'));
  await trial.engine.afterRests('a copy is in Drafts', async () => (await trial.onServer('next')).Drafts);
  assert.deepEqual([await trial.onServer('hasty'), trial.inStore('hasty')], [{}, '']);
});

test('a server that is down has refused a letter for now, which a missing network has not', async () => {
  // Nothing is expected to listen on port 1, so the connection is refused at once, without a
  // timeout.
  await trial.begin({ smtp: { port: 1 } });
  await trial.run(saveTask('letter'));
  const { error } = await trial.run(sendTask('letter'));
  assert.equal(error, 'pre_transport: temporarily unavailable: 127.0.0.1: connection refused');
  const unheard = toServerFailure(Object.assign(new Error('connect'), { code: 'ENETUNREACH' }), 'mail.test');
  // One row for each failure, one column for each value of the last argument. A timeout counts as
  // `busy` with true and `offline` with false, while an unreachable network is `offline` either
  // way.
  const kinds = [timedOut('mail.test'), unheard].map((failure) =>
    [true, false].map((others) => failureKind(ofServerDown(failure.message, failure, others))),
  );
  assert.deepEqual(kinds, [
    ['busy', 'offline'],
    ['offline', 'offline'],
  ]);
});

test('tells a final refusal from a lost answer, after which nothing is repeated or thrown away', async () => {
  let taken = 0;
  const sockets = new Set<Socket>();
  const smtp = new SMTPServer({
    secure: true,
    key: readFileSync(join(trial.server.folder, 'key.pem')),
    cert: trial.server.certificatePem,
    onAuth: (_login, _session, accept) => accept(null, { user: 'alice' }),
    // The refusal comes at the sender address, before any text is sent, so this letter does not
    // add to `taken`.
    onMailFrom: ({ address }, _session, accept) =>
      accept(address === 'eve@localhost' ? Object.assign(new Error('5.7.1 not you'), { responseCode: 550 }) : null),
    // The stream must be drained or its end would not come. The letter is then counted and all
    // connections cut without calling back, so the client has sent everything and hears no answer.
    onData(stream) {
      stream.resume();
      stream.on('end', () => {
        taken++;
        for (const socket of sockets) socket.destroy();
      });
    },
  });
  // Cut connections may raise errors here, and in Node an `error` event without a listener is
  // thrown.
  smtp.on('error', () => {});
  smtp.server.on('connection', (socket: Socket) => sockets.add(socket));
  // Port 0 lets the system pick a free one, which can be read only once the server listens.
  await new Promise<void>((ready) => smtp.listen(0, '127.0.0.1', ready));
  try {
    await trial.begin({ smtp: { port: (smtp.server.address() as AddressInfo).port, security: 'tls' } });
    const rfc822 = draftText('refused').replace('alice@', 'eve@');
    // `sendTask` would hash the text from alice, so the intent for the changed sender is made by
    // hand.
    const intent = `${randomUUID()};sha256=${createHash('sha256').update(rfc822).digest('hex')}`;
    await trial.run({ op: 'save_draft', draft_id: 'refused', rfc822 });
    const refused = await trial.run({ op: 'send_draft', draft_id: 'refused', intent });
    assert.equal(refused.error, `${REFUSED_FOR_GOOD}550 5.7.1 not you`);
    // A final refusal leaves no entry behind, in contrast to the lost answer below.
    assert.deepEqual(journal(), []);

    await trial.run(saveTask('lost'));
    assert.match((await trial.run(sendTask('lost'))).error!, /^post_transport_uncertain: /);
    // The doubt has to survive a new start: sending again still gets the same error, and `taken`
    // stays at 1.
    await trial.start();
    assert.match((await trial.run(sendTask('lost'))).error!, /^post_transport_uncertain: /);
    // While nobody knows whether the letter arrived, the draft may be the only text left to the
    // user, so it cannot be discarded.
    assert.equal((await trial.run({ op: 'discard_draft', draft_id: 'lost' })).ok, false);
    assert.deepEqual([taken, trial.server.sent.length], [1, 0]);
    assert.deepEqual(journal(), [{ draft_id: 'lost', filing_state: 'unfiled', is_settled: 1 }]);
    await trial.engine.afterRests('the draft is in Drafts', async () => (await trial.onServer('lost')).Drafts);
  } finally {
    // In `finally`, so that a failed assertion does not leave the port open.
    smtp.close();
  }
});
