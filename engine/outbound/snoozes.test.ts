/*
 * Runs snoozes through an engine and a mail server, and compares the labels in the local store
 * with the folders on the server. All tests share one `trial` and each calls `begin` first, so
 * they have to run one after another. Store and server are polled with `until`, since changes
 * reach them at different times.
 */
import assert from 'node:assert/strict';
import { isDeepStrictEqual } from 'node:util';
import { test } from 'vitest';
import { move, setStarred, snooze, SNOOZED_PREFIX } from '../../src/engine/tasks.ts';
import { MailTrial, OFFLINE } from '../../tools/mailTrial.ts';
import { until } from '../../tools/until.ts';

const trial = new MailTrial();

test('a snoozed message wakes up in the Inbox and keeps its other folders', async () => {
  await trial.begin();
  await trial.run({ op: 'create_folder', name: 'Work' });
  const id = await trial.receive('Rope');
  await trial.run({ op: 'add_label', message_id: id, label: { custom: 'Work' } });
  // The next check is planned for the smaller of 15,000 ms and the time left, here at most 500 ms,
  // so the wait below stays short.
  await trial.run(snooze(id, new Date(Date.now() + 500)));
  await until('it is awake', () => trial.inStore('Rope') === '["inbox",{"custom":"Work"}]');
  await trial.run(setStarred(id, true));
  assert.deepEqual(await trial.onServer('Rope'), { INBOX: '\\Flagged', Work: '\\Flagged' });
});

test('a conversation of many messages is snoozed, and taken back, without holding up the engine', async () => {
  await trial.begin();
  const count = 800;
  // The common References entry ties all letters into one conversation, though no letter bears
  // that Message-ID itself.
  const letter = (index: number) =>
    `From: bo@two.test\r\nSubject: Log\r\nMessage-ID: <log-${index}@two.test>\r\nReferences: <log@two.test>\r\n\r\n${index}\r\n`;
  for (let index = 0; index < count; index++) await trial.imap.append('INBOX', letter(index));
  const sql = `SELECT message_id FROM message WHERE subject = 'Log' AND labels_json = ?`;
  const shownIn = (labels: string) => trial.readStore<{ message_id: string }>(sql, [labels]);
  void trial.look();
  await until('all are here', () => shownIn('["inbox"]').length === count);
  const ids = shownIn('["inbox"]').map(({ message_id }) => message_id);

  // An hour ahead, so that only the move below can bring the messages back during the test.
  const wakeAt = new Date(Date.now() + 3_600_000);
  // Started together, so that one check can hide many messages at once instead of running for
  // each.
  await Promise.all(ids.map((id) => trial.run(snooze(id, wakeAt))));
  await until('all are hidden', () => shownIn('[]').length === count);
  // Has to equal the key that the engine builds from the wake time, down to the millisecond.
  const key = { custom: SNOOZED_PREFIX + wakeAt.toISOString() };
  await Promise.all(ids.map((id) => trial.run(move(id, 'inbox', key))));
  await until('all are back', () => shownIn('["inbox"]').length === count);
});

test.each(['while it runs', 'before it starts'])(
  'snoozed mail that another device has dealt with %s does not come back',
  async (when) => {
    await trial.begin();
    // The earlier case leaves 'Job anew' behind, which would be in the way of the rename. Deleting
    // a folder that does not exist may fail.
    for (const path of ['Job', 'Job anew']) await trial.imap.mailboxDelete(path).catch(() => {});
    await trial.imap.mailboxCreate('Job');
    // `from` is the folder at the time of snoozing, `to` the one where the letter must end up, and
    // `shows` its labels in the store by then.
    const letters = [
      { subject: 'Binned', from: 'INBOX', to: 'Trash', shows: '["trash"]' },
      { subject: 'Archived', from: 'INBOX', to: 'Archive', shows: '["archive"]' },
      { subject: 'Thrown away from a folder', from: 'Job', to: 'Trash', shows: '["trash"]' },
      { subject: 'Left', from: 'Archive', to: 'INBOX', shows: '["inbox"]' },
      { subject: 'In a renamed folder', from: 'Job', to: 'INBOX', shows: '["inbox"]' },
    ];
    const wakeAt = new Date(Date.now() + 3_600_000);
    for (const { subject, from } of letters) {
      await trial.imap.append(from, `From: Bob <bob@two.test>\r\nSubject: ${subject}\r\n\r\nHello\r\n`);
      await trial.run(snooze(await trial.idOf(subject), wakeAt));
    }
    const dealWith = async () => {
      // Letters bound for INBOX are left alone here; waking has to bring them there. The moves
      // come before the rename because they still name 'Job' as their source.
      for (const { subject, from, to } of letters) if (to !== 'INBOX') await trial.moveElsewhere(subject, from, to);
      await trial.imap.mailboxRename('Job', 'Job anew');
    };
    if (when === 'while it runs') {
      await dealWith();
      await trial.look();
      await trial.engine.afterRests('what was filed shows there', () => trial.inStore('Archived') === '["archive"]');
      // 'Archived' has left the Inbox and so ends its snooze early. 'Left' was not touched and
      // stays hidden until its hour is over.
      assert.equal(trial.inStore('Left'), '[]');
      await trial.engine.pass(3_600_000);
    } else {
      await trial.start(OFFLINE);
      await dealWith();
      await trial.engine.pass(3_600_000);
      // The engine has not heard of the move to Trash, so it wakes the letter in the Inbox for
      // now. After the restart the server's state has to win.
      await until('it is awake', () => trial.inStore('Binned') === '["inbox"]');
      await trial.engine.stop();
      await trial.start();
    }
    for (const { subject, shows } of letters) {
      await until(`${subject} is back where it belongs`, () => trial.inStore(subject) === shows);
    }
    // The store shows a move before the server has done it.
    for (const { subject, to } of letters) {
      // The whole object is compared, so a second copy in another folder fails the test too.
      await until(`${subject} lies in ${to}`, async () =>
        isDeepStrictEqual(await trial.onServer(subject), { [to]: '' }),
      );
    }
    // The letter thrown away from 'Job' was not in the Inbox when snoozed, so waking requests a
    // move for it as well. That must not surface as a failed operation.
    assert.deepEqual(
      trial.engine.events.filter(({ event }) => event === 'offline_op_failed'),
      [],
    );
  },
);
