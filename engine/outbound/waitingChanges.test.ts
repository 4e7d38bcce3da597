/** What becomes of a change when something comes in between: a crash, a broken line, a busy server, another program. */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, describe, test } from 'vitest';
import {
  archive,
  move,
  setStarred,
  setUnread,
  snooze,
  SNOOZED_PREFIX,
  type MailTaskWire,
} from '../../src/engine/tasks.ts';
import { startCommandRelay, type CommandFate, type CommandRelay } from '../../tools/commandRelay.ts';
import { MailTrial, OFFLINE } from '../../tools/mailTrial.ts';
import { until } from '../../tools/until.ts';
import { openMailbox } from '../server/imapClient.ts';
import { openKeyed } from '../store/open.ts';
import { forgetPlaces, openQueueDatabase } from './queueDatabase.ts';

/**
 * One trial serves the tests of this file, so mailboxes made by an earlier test or round may still
 * be there. That is why folders are deleted or created below with their errors ignored.
 */
const trial = new MailTrial();
/**
 * Compared by strict deep equality with what `trial.run` answers, so `error` has to be null and
 * not merely absent.
 */
const done = { ok: true, error: null };
/** The least that a server can offer: it cannot move, expunge single messages or tell the numbers of copies. */
const OLD = 'IMAP4rev1 NAMESPACE';
const SERVERS = [
  { server: 'a server with all extensions', capability: '' },
  { server: 'the oldest of servers', capability: OLD },
];

/**
 * Kept outside the tests so that the next one can close the relay of the one before, and
 * `afterAll` the last.
 */
let relay: CommandRelay | undefined;
afterAll(() => relay?.close());

/**
 * Puts a fresh relay between the engine and the trial's server: the engine is told the relay's
 * port instead of the server's own. A test then steers single commands by setting `decide` on what
 * this returns. A test that restarts the engine has to pass the same port again if it still wants
 * the relay in between.
 */
async function beginWithRelay(capabilities?: string) {
  await relay?.close();
  relay = await startCommandRelay(trial.server);
  await trial.begin({ imap: { port: relay.port } }, capabilities);
  return relay;
}

/**
 * Reads `trial.engine` anew at each call, so after a restart it tells the events of the engine
 * that the trial holds then.
 */
const failures = () => trial.engine.events.filter(({ event }) => event === 'offline_op_failed');

/**
 * Waits until the folders and flags of a subject are exactly as expected. `found` keeps the last
 * answer, so that a timeout ends in an assertion that shows the difference instead of a bare
 * timeout. The quick comparison is of JSON text and so depends on the order of the folders, which
 * the final assertion does not. It also demands that no change has failed so far, so a test that
 * provokes a failure event cannot use it afterwards.
 */
async function untilOnServer(subject: string, expected: Record<string, string>) {
  let found: Record<string, string> = {};
  const isSo = async () => JSON.stringify((found = await trial.onServer(subject))) === JSON.stringify(expected);
  await trial.engine.afterRests('', isSo).catch(() => assert.deepEqual(found, expected, subject));
  assert.deepEqual(failures(), []);
}

describe.each(SERVERS)('on $server', ({ capability }) => {
  test.each(['a crash', 'a broken line'])(
    'an archiving that %s cut off can be followed and undone',
    async (accident) => {
      // The port is kept for the restart below, which must go through the same relay.
      const { port } = await beginWithRelay(capability);
      const [starred, undone] = [await trial.receive('Starred'), await trial.receive('Undone')];
      await trial.look();
      // The pattern takes both commands because a server that cannot move is sent a copy instead.
      // The server carries the command out, but the engine never hears of it, so it cannot know
      // whether the message still lies in the Inbox.
      relay!.decide = (command) => (/^UID (MOVE|COPY)/.test(command) ? 'do, and lose the answer' : undefined);
      // Not awaited, since the line breaks under these calls and the restart may end them without
      // an answer; a rejection is of no interest here.
      for (const id of [starred, undone]) void trial.run(archive(id)).catch(() => {});
      // The accident must come after the server has acted. If the engine were restarted earlier,
      // the archiving might simply not have happened, and there would be nothing to follow.
      await until('one is in the archive', async () => 'Archive' in (await trial.onServer('Starred')));
      relay!.decide = () => undefined;
      // After a crash a new engine knows just what is on the disk, which is why a try is noted
      // there before the command goes out. In the other case the same engine goes on and has to
      // connect again by itself.
      if (accident === 'a crash') await trial.start({ imap: { port } });
      // Both changes start from a place that may be out of date: the star has to find its message
      // in the Archive, and the other message has to come back from there if it got so far.
      assert.deepEqual(await trial.run(setStarred(starred, true)), done);
      assert.deepEqual(await trial.run(move(undone, 'inbox')), done);
      await untilOnServer('Starred', { Archive: '\\Flagged' });
      await untilOnServer('Undone', { INBOX: '' });
      assert.deepEqual([trial.inStore('Starred'), trial.inStore('Undone')], ['["archive"]', '["inbox"]']);
    },
  );
});

test.each(SERVERS)('on $server waiting marks follow their message, and a waiting move its folder', async (one) => {
  await trial.begin({}, one.capability);
  // The keys are the names of the folders, and of the messages in them; the values are what
  // happens to each folder or message while the engine is offline.
  const meanwhile: Record<string, () => Promise<unknown>> = {
    Left: async () => {},
    // What the user has done since then, on another device, is newer.
    Filed: () => trial.moveElsewhere('Filed', 'Filed', 'Trash'),
    // It already lies where the waiting archiving would put it, so that change has nothing left to
    // do, yet the star that follows must still find it.
    Archived: () => trial.moveElsewhere('Archived', 'Archived', 'Archive'),
    Renamed: () => trial.imap.mailboxRename('Renamed', 'Renamed anew'),
  };
  const ids: string[] = [];
  for (const name of Object.keys(meanwhile)) {
    // The test runs once for each server, and the round before leaves `Renamed anew` and the
    // others behind. In the first round there may be nothing to delete, hence the ignored error.
    for (const path of [name, `${name} anew`]) await trial.imap.mailboxDelete(path).catch(() => {});
    await trial.imap.mailboxCreate(name);
    // Each folder gets two messages, one of them without a Message-ID, because a message must be
    // found again even if it has none. For `Left` the subjects are `Left` and `Left with an id`.
    for (const fields of ['', `Message-ID: <${name}@two.test>\r\n`]) {
      const subject = `${name}${fields && ' with an id'}`;
      await trial.imap.append(name, `From: Bob <bob@two.test>\r\nSubject: ${subject}\r\n${fields}\r\nHello\r\n`);
      ids.push(await trial.idOf(subject));
    }
  }
  await trial.start(OFFLINE);
  for (const id of ids) {
    // The order matters: a mark, then a move, then another mark. When the archiving is completed,
    // the star that still waits gets the new place of the message; with the old one it would look
    // in a folder that the message has left.
    for (const task of [setUnread(id, false), archive(id), setStarred(id, true)]) {
      assert.deepEqual(await trial.run(task), done);
    }
  }
  // All of this happens while the engine is offline, so it finds out only after the next start.
  for (const act of Object.values(meanwhile)) await act();
  await trial.start();
  for (const name of Object.keys(meanwhile)) {
    // The move to the Trash on the other device is newer than the archiving made here and wins.
    // The two marks do not contradict it and are still expected on the message, wherever it has
    // gone.
    const folder = name === 'Filed' ? 'Trash' : 'Archive';
    for (const subject of [name, `${name} with an id`]) {
      await untilOnServer(subject, { [folder]: '\\Flagged \\Seen' });
      await until('the store agrees', () => trial.inStore(subject) === `["${folder.toLowerCase()}"]`);
    }
  }
});

test.each(SERVERS)('on $server what waited undoes nothing that another device has done since', async (one) => {
  await trial.begin({}, one.capability);
  for (const path of ['Work', 'Play']) await trial.imap.mailboxCreate(path).catch(() => {});
  const play = { custom: 'Play' };
  // `to` is the folder into which another device moves the message from the Inbox while `tasks`
  // wait here. Each case expects the message to end there alone and without flags. Some tasks
  // would cancel each other out, such as archiving and taking it back: followed blindly, the
  // second would pull the message into the Inbox again.
  const cases: { does: string; tasks: (id: string) => MailTaskWire[]; to: string }[] = [
    { does: 'Deleted', tasks: (id) => [move(id, 'trash')], to: 'Work' },
    { does: 'Spam', tasks: (id) => [move(id, 'spam')], to: 'Work' },
    { does: 'Moved', tasks: (id) => [move(id, play, 'inbox')], to: 'Trash' },
    { does: 'Passed on', tasks: (id) => [move(id, play), move(id, 'trash')], to: 'Work' },
    { does: 'Taken back', tasks: (id) => [archive(id), move(id, 'inbox', 'archive')], to: 'Trash' },
    { does: 'Undone and binned', tasks: (id) => [move(id, 'trash', 'inbox'), move(id, 'inbox', 'trash')], to: 'Trash' },
    { does: 'Undone and archived', tasks: (id) => [archive(id), move(id, 'inbox', 'archive')], to: 'Archive' },
    { does: 'Labelled', tasks: (id) => [{ op: 'add_label', message_id: id, label: play }], to: 'Trash' },
  ];
  const ids = new Map<string, string>();
  for (const { does } of cases) ids.set(does, await trial.receive(does));
  // The counterpart to the cases: nobody else touches this message, so its three moves must all be
  // carried out, one from where the other left it. Its own earlier moves must not be mistaken for
  // the doing of another device.
  const own = await trial.receive('Own');
  await trial.look();
  await trial.start(OFFLINE);
  for (const { does, tasks } of cases) {
    for (const task of tasks(ids.get(does)!)) assert.deepEqual(await trial.run(task), done);
  }
  for (const task of [move(own, play), archive(own), move(own, 'trash')]) assert.deepEqual(await trial.run(task), done);
  for (const { does, to } of cases) await trial.moveElsewhere(does, 'INBOX', to);
  await trial.start();
  await untilOnServer('Own', { Trash: '' });
  // Folders of the user's own are stored as an object and the known ones as a plain word: `Work`
  // gives `[{"custom":"Work"}]`, `Trash` gives `["trash"]`.
  const label = (path: string) => (path === 'Work' ? '[{"custom":"Work"}]' : `["${path.toLowerCase()}"]`);
  for (const { does, to } of cases) await until(`${does} shows there`, () => trial.inStore(does) === label(to));
  // The server is asked after the store has caught up with every case, and `untilOnServer` also
  // makes sure that the dropped moves were not reported as failures.
  for (const { does, to } of cases) await untilOnServer(does, { [to]: '' });
});

test('a change reaches its message in a folder that another program has just renamed or made anew', async () => {
  await trial.begin();
  // Each act gets `put`, which appends the same message again; the renaming has no need of it.
  const meanwhile: Record<string, (put: () => Promise<unknown>) => Promise<unknown>> = {
    Renamed: () => trial.imap.mailboxRename('Renamed', 'Renamed anew'),
    // The folder has its old name and the same message by its Message-ID, but it is a new mailbox
    // to IMAP: the numbers that the engine has noted for the old one no longer stand for anything
    // in it.
    Anew: async (put) => {
      await trial.imap.mailboxDelete('Anew');
      await trial.imap.mailboxCreate('Anew');
      await put();
    },
  };
  for (const [name, act] of Object.entries(meanwhile)) {
    for (const path of [name, `${name} anew`]) await trial.imap.mailboxDelete(path).catch(() => {});
    await trial.imap.mailboxCreate(name);
    const text = `From: Bob <bob@two.test>\r\nSubject: ${name}\r\nMessage-ID: <${name}@two.test>\r\n\r\nHello\r\n`;
    const put = () => trial.imap.append(name, text);
    await put();
    const id = await trial.idOf(name);
    // A first change while all is still in order, so that the engine has worked with the folder
    // before it is changed under it.
    assert.deepEqual(await trial.run(setUnread(id, false)), done);
    await act(put);
    assert.deepEqual(await trial.run(setStarred(id, true)), done);
    // The folder is called differently in the two cases, so the flags of all folders are joined
    // and searched instead of naming one.
    await trial.engine.afterRests('it has its star', async () =>
      Object.values(await trial.onServer(name))
        .join()
        .includes('Flagged'),
    );
    assert.deepEqual(failures(), []);
  }
});

test('what shows offline is what the server has afterwards', async () => {
  await trial.begin();
  await trial.imap.mailboxCreate('Label').catch(() => {});
  const label = { custom: 'Label' };
  // An hour ahead, so that the snoozed message does not wake up while the test runs.
  const wakeAt = new Date(Date.now() + 3_600_000);
  // Each plan is a chain whose steps depend on one another, made entirely offline. What the store
  // shows after the last step is a forecast, and the server has to arrive at the same result by
  // carrying out the steps.
  const plans: Record<string, (id: string) => MailTaskWire[]> = {
    Labelled: (id) => [{ op: 'add_label', message_id: id, label }],
    'Labelled and archived': (id) => [{ op: 'add_label', message_id: id, label }, archive(id)],
    'Label taken away': (id) => [move(id, label), { op: 'remove_label', message_id: id, label }],
    'To spam and back': (id) => [
      move(id, 'spam'),
      { op: 'remove_label', message_id: id, label: 'spam' },
      move(id, 'inbox'),
    ],
    'Thrown away unread': (id) => [setUnread(id, false), move(id, 'trash'), setUnread(id, true)],
    'Snoozed, taken back and archived': (id) => [
      snooze(id, wakeAt),
      move(id, 'inbox', { custom: `${SNOOZED_PREFIX}${wakeAt.toISOString()}` }),
      archive(id),
    ],
  };
  const ids = new Map<string, string>();
  for (const subject of Object.keys(plans)) ids.set(subject, await trial.receive(subject));
  await trial.look();
  await trial.start(OFFLINE);
  for (const [subject, plan] of Object.entries(plans)) {
    for (const task of plan(ids.get(subject)!)) assert.deepEqual(await trial.run(task), done);
  }
  const shown = () => Object.keys(plans).map((subject) => [subject, trial.inStore(subject)]);
  // Taken before the engine may reach the server. The same list is read again at the end, after a
  // fresh look at the server, and must not differ.
  const offline = shown();
  await trial.start();
  await untilOnServer('Labelled', { INBOX: '', Label: '' });
  await untilOnServer('Labelled and archived', { Archive: '', Label: '' });
  // Its only folder was taken away, so it goes to the Archive and does not vanish.
  await untilOnServer('Label taken away', { Archive: '' });
  // Back in the Inbox, it carries a keyword from having been taken out of spam; the other plans
  // leave no such trace.
  await untilOnServer('To spam and back', { INBOX: '$NotJunk' });
  // No `\Seen` here: the message was read before it was thrown away and marked unread after that,
  // and the last mark counts although the move lies between the two.
  await untilOnServer('Thrown away unread', { Trash: '' });
  await untilOnServer('Snoozed, taken back and archived', { Archive: '' });
  await trial.look();
  assert.deepEqual(shown(), offline);
});

test('a message whose other copy lies in the Trash stays when its folder is taken off', async () => {
  await trial.begin();
  await trial.imap.mailboxCreate('Label').catch(() => {});
  const id = await trial.receive('Kept');
  const label = { custom: 'Label' };
  assert.deepEqual(await trial.run({ op: 'add_label', message_id: id, label }), done);
  // Now one copy is in the Trash and one in `Label`. A copy in the Trash is no reason to let the
  // last other one go: when the label is taken off, that copy has to move to the Archive.
  await trial.moveElsewhere('Kept', 'INBOX', 'Trash');
  await trial.look();
  assert.deepEqual(await trial.run({ op: 'remove_label', message_id: id, label }), done);
  assert.deepEqual(await trial.onServer('Kept'), { Archive: '', Trash: '' });
  assert.equal(trial.inStore('Kept'), '["archive","trash"]');
});

test('a change reaches every copy of a message that was delivered twice', async () => {
  await trial.begin();
  const fields = 'Message-ID: <twice@two.test>\n';
  // Both deliveries have the same Message-ID and count as one message, so the id of the first
  // stands for both copies. `onServer` joins the flags of copies in one folder with a plus sign,
  // which is why one folder shows `\Seen` twice below.
  const id = await trial.receive('Twice', fields);
  await trial.receive('Twice', fields);
  await trial.look();
  assert.deepEqual(await trial.run(setUnread(id, false)), done);
  assert.deepEqual(await trial.onServer('Twice'), { INBOX: '\\Seen + \\Seen' });
  assert.deepEqual(await trial.run(archive(id)), done);
  assert.deepEqual(await trial.onServer('Twice'), { Archive: '\\Seen + \\Seen' });
});

test('a busy server gets a change a little later over the same line; one that refuses leaves all as it was', async () => {
  const relay = await beginWithRelay();
  const [later, refused] = [await trial.receive('Later'), await trial.receive('Refused')];
  await trial.look();
  // Makes a `decide` that refuses changes with the given text and lets everything else through, so
  // that the engine can still log in, look and select folders.
  const answerAll =
    (refusal: string) =>
    (command: string): CommandFate =>
      /^UID (STORE|MOVE)/.test(command) ? { refusal } : undefined;
  // This refusal is final: the user is told at once, without the code in brackets, and the store
  // goes back to what it showed before.
  relay.decide = answerAll('[CANNOT] Not in this house');
  assert.equal((await trial.run(setStarred(refused, true))).error, 'provider rejected the request: Not in this house');
  assert.equal((await trial.run(archive(refused))).ok, false);
  assert.equal(trial.inStore('Refused'), '["inbox"]');

  // This one is temporary: the change is accepted and shown in the store although the server still
  // has the message in the Inbox. It stays in the queue and is tried again.
  relay.decide = answerAll('[INUSE] Somebody is at it');
  assert.deepEqual(await trial.run(archive(later)), done);
  assert.deepEqual([trial.inStore('Later'), await trial.onServer('Later')], ['["archive"]', { INBOX: '' }]);
  // Counted from here on. A busy server is no reason to drop the connection, so the later try has
  // to arrive without a new login. The same function also stops the refusals.
  let logins = 0;
  relay.decide = (command) => {
    if (/^(LOGIN|AUTHENTICATE)/.test(command)) logins++;
    return undefined;
  };
  await untilOnServer('Later', { Archive: '' });
  assert.equal(logins, 0);
});

test.each([
  { server: 'a busy server', capability: '', refusal: '[INUSE] Somebody is at it' },
  { server: 'a full mailbox on an old server', capability: 'IMAP4rev1 NAMESPACE UIDPLUS', refusal: '[OVERQUOTA] Full' },
])('on $server the Trash is emptied of what the user sees in it, and of nothing else', async (one) => {
  const relay = await beginWithRelay(one.capability);
  const ids = new Map<string, string>();
  for (const subject of ['Rescued', 'Rubbish', 'Late', 'Kept', 'To myself']) {
    ids.set(subject, await trial.receive(subject));
  }
  // The number is the position in the Inbox: `To myself` was received fifth. Reordering the
  // subjects above would copy another message into Sent.
  await trial.inMailbox('INBOX', () => trial.imap.messageCopy('5', 'Sent'));
  await trial.look();
  const put = async (subject: string, folder: 'inbox' | 'trash') =>
    assert.deepEqual(await trial.run(move(ids.get(subject)!, folder)), done);
  await put('Rescued', 'trash');
  await put('Rubbish', 'trash');
  // From here on the store and the server drift apart. `Rescued` shows in the Inbox but still lies
  // in the Trash on the server; `Late` and `To myself` show in the Trash but still lie in the
  // Inbox.
  relay.decide = (command) => (/^UID (MOVE|COPY)/.test(command) ? { refusal: one.refusal } : undefined);
  await put('Rescued', 'inbox');
  await put('Late', 'trash');
  await put('To myself', 'trash');
  // What counts is what the user sees. `Late` has to go although it never reached the Trash on the
  // server, `Rescued` has to stay although it lies there, and of `To myself` the sent copy
  // remains.
  assert.deepEqual(await trial.run({ op: 'empty_trash' }), done);
  const shown = () => [...ids.keys()].map(trial.inStore.bind(trial));
  assert.deepEqual(shown(), ['["inbox"]', '', '', '["inbox"]', '["sent"]']);
  relay.decide = () => undefined;
  await untilOnServer('Rescued', { INBOX: '' });
  for (const subject of ['Rubbish', 'Late']) await untilOnServer(subject, {});
  await untilOnServer('Kept', { INBOX: '' });
  await untilOnServer('To myself', { Sent: '' });
  // Once more at the end, since the waiting moves have now been carried out and could have brought
  // something back.
  assert.deepEqual(shown(), ['["inbox"]', '', '', '["inbox"]', '["sent"]']);
});

test('an older version of a draft leaves the server, also when the line breaks between its mark and its end', async () => {
  const relay = await beginWithRelay();
  const inDrafts = () =>
    trial.inMailbox('Drafts', async () => {
      const rows = await trial.imap.fetchAll('1:*', { source: true }).catch(() => []);
      // Takes the last word of the source as the version of the draft, so a text ending in `old`
      // gives `old`.
      return rows.map(({ source }) => /\w+\s*$/.exec(String(source))![0].trim());
    });
  const write = async (text: string, expected: string[]) => {
    const head = 'Subject: Draft\r\nMessage-ID: <tavren-draft-id.d@one.test>\r\n\r\n';
    assert.deepEqual(await trial.run({ op: 'save_draft', draft_id: 'd', rfc822: head + text }), done);
    await trial.engine.afterRests(
      `there is ${expected.join()}`,
      async () => (await inDrafts()).join() === expected.join(),
    );
  };
  await write('old', ['old']);
  // Replacing a draft means adding the new version, marking the old one as deleted and expunging
  // it. Losing the last command leaves the old one marked but still there, so both versions are
  // found.
  relay.decide = (command) => (command.startsWith('UID EXPUNGE') ? 'lose' : undefined);
  await write('new', ['old', 'new']);
  await trial.engine.afterRests('the old one is marked', () =>
    trial.inMailbox('Drafts', async () => ((await trial.imap.search({ deleted: true })) || []).length > 0),
  );
  relay.decide = () => undefined;
  // The text is the same as before. What has to change is that the older version, marked already,
  // is now removed, and that the new one is not added a second time.
  await write('new', ['new']);
});

test('what another program has made of a message shows when a waiting change to it fails', async () => {
  const relay = await beginWithRelay();
  const id = await trial.receive('Phone');
  await trial.look();
  await trial.start(OFFLINE);
  assert.deepEqual(await trial.run(setStarred(id, true)), done);
  // Another program marks the message as read and then archives it, while the star still waits
  // here.
  await trial.inMailbox('INBOX', () => trial.imap.messageFlagsAdd('1:*', ['\\Seen']));
  await trial.moveElsewhere('Phone', 'INBOX', 'Archive');
  // The refusal is final, so the star fails for good, wherever the message is found.
  relay.decide = (command) => (command.startsWith('UID STORE') ? { refusal: '[CANNOT] No stars here' } : undefined);
  await trial.start({ imap: { port: relay.port } });
  await until('the failure is told', () => failures().length === 1);
  const read = () => trial.readStore(`SELECT is_read, is_starred, labels_json FROM message WHERE subject = 'Phone'`);
  await until('the store agrees', () => trial.inStore('Phone') === '["archive"]');
  // The star that was shown offline is gone again, while the read mark and the folder are those of
  // the other program. Returning to the state before the star would have lost both.
  assert.deepEqual(read(), [{ is_read: 1, is_starred: 0, labels_json: '["archive"]' }]);
});

test.each([
  { server: 'a server with all extensions', capability: '' },
  { server: 'one that does not tell what has gone', capability: 'IMAP4rev1 NAMESPACE UIDPLUS MOVE' },
  { server: 'the oldest of servers', capability: OLD },
])('on $server what another program moves on lies there alone, so that nothing copies it', async ({ capability }) => {
  await trial.begin({}, capability);
  const [back, on] = [await trial.receive('Back'), await trial.receive('On')];
  await trial.look();
  assert.deepEqual(await trial.run(archive(back)), done);
  // The engine has seen `Back` in the Archive before it is moved away again. There is no such look
  // after `On` goes to spam, so that place is known from the engine's own move.
  await trial.look();
  assert.deepEqual(await trial.run(move(on, 'spam')), done);
  await trial.moveElsewhere('Back', 'Archive', 'INBOX');
  await trial.moveElsewhere('On', 'Junk', 'INBOX');
  for (const subject of ['Back', 'On']) {
    // A single look need not be enough to notice that the message has left its former folder, so
    // it is repeated until the store names the Inbox alone.
    await trial.engine.afterRests('it lies in the Inbox alone', async () => {
      await trial.look();
      return trial.inStore(subject) === '["inbox"]';
    });
  }
});

test('emptying the Trash spares what the user sees elsewhere, though the server still has it there', async () => {
  const relay = await beginWithRelay();
  // `Rescued` was received between `Old` and `New`, so the messages to be deleted lie on both
  // sides of one that must be spared.
  const names = ['Old', 'Rescued', 'New', 'Snoozed'];
  const ids: string[] = [];
  for (const name of names) ids.push(await trial.receive(name));
  await trial.look();
  for (const id of ids) assert.deepEqual(await trial.run(move(id, 'trash')), done);
  // The four are in the Trash on the server by now. Refusing the moves keeps `Rescued` there while
  // the store already shows it in the Inbox.
  relay.decide = (command) => (command.startsWith('UID MOVE') ? { refusal: '[INUSE] Somebody is at it' } : undefined);
  assert.deepEqual(await trial.run(move(ids[1]!, 'inbox')), done);
  assert.deepEqual(await trial.run(snooze(ids[3]!, new Date(Date.now() + 3_600_000))), done);
  assert.deepEqual(await trial.run({ op: 'empty_trash' }), done);
  // An empty string means that the store has no such message any more, `[]` that it is there
  // without a folder, as the snoozed one is.
  const left = ['', '["inbox"]', '', '[]'];
  assert.deepEqual(names.map(trial.inStore, trial), left);
  relay.decide = () => undefined;
  await untilOnServer('Rescued', { INBOX: '' });
  // Snoozing does not take the message out of the Trash on the server, so nothing but the store
  // tells that it must be spared.
  await untilOnServer('Snoozed', { Trash: '' });
  assert.deepEqual([await trial.onServer('Old'), await trial.onServer('New')], [{}, {}]);
  assert.deepEqual(names.map(trial.inStore, trial), left);
});

test.each(SERVERS)('on $server what comes into the Trash after the user had it emptied stays in it', async (one) => {
  const relay = await beginWithRelay(one.capability);
  const names = ['Old', 'Starred', 'Late', 'Back again', 'Phone'];
  const ids = new Map<string, string>();
  for (const name of names) ids.set(name, await trial.receive(name));
  // Answers the promise without checking it, because most of the later calls are started while the
  // server is held up and are awaited together at the end.
  const put = (name: string, folder: 'inbox' | 'trash') => trial.run(move(ids.get(name)!, folder));
  for (const name of ['Old', 'Back again']) assert.deepEqual(await put(name, 'trash'), done);
  await trial.look();
  const conditions = { subject_contains: ['Ruled'] };
  const rule = { name: '', enabled: true, position: 0, conditions, actions: { move_to_folder: 'Trash' } };
  await trial.engine.ask({ command: 'upsert_local_rule', account_id: trial.accountId, rule });
  // `goOn` is replaced by the function that settles the promise, so the test can let the held
  // command go at a moment of its choice.
  let goOn = () => {};
  const held = new Promise<void>((resolve) => (goOn = resolve));
  let isHeld = false;
  // Holds up the first flag change and lets later ones pass. `isHeld` serves both purposes: it
  // prevents a second hold and tells the test that the server is now occupied.
  relay.decide = (command) => {
    if (!command.startsWith('UID STORE') || isHeld) return undefined;
    isHeld = true;
    return { comesAfter: held };
  };
  const changes = [trial.run(setStarred(ids.get('Starred')!, true))];
  await until('the server is busy', () => isHeld);
  // The emptying has to wait behind the star. `Late` is thrown away after the emptying was asked
  // for but before it is carried out, so it must not be caught by it.
  changes.push(trial.run({ op: 'empty_trash' }), put('Late', 'trash'));
  // It lay in the Trash when the emptying was asked for, but was taken out and thrown away anew
  // after that. The later arrival counts, so it stays.
  changes.push(put('Back again', 'inbox'), put('Back again', 'trash'));
  await trial.moveElsewhere('Phone', 'INBOX', 'Trash');
  await trial.server.deliver('alice', 'From: Bob <bob@two.test>\nSubject: Ruled\n\nHello\n');
  void trial.look();
  for (const name of ['Late', 'Ruled']) await until(`${name} shows there`, () => trial.inStore(name) === '["trash"]');
  goOn();
  // Five answers: the star, the emptying, `Late`, and the two moves of `Back again`.
  assert.deepEqual(await Promise.all(changes), [done, done, done, done, done]);
  for (const name of ['Late', 'Back again', 'Phone', 'Ruled']) {
    await untilOnServer(name, { Trash: '' });
    await until(`${name} shows there`, () => trial.inStore(name) === '["trash"]');
  }
  // Of all the messages, this one alone was in the Trash at the time of the request and stayed
  // there.
  assert.deepEqual([await trial.onServer('Old'), trial.inStore('Old')], [{}, '']);
});

test.each(SERVERS)('on $server a letter whose way to the Trash was cut off is deleted with the others', async (one) => {
  const relay = await beginWithRelay(one.capability);
  // In the first round the server has moved the letter, in the second it has not, and the engine
  // cannot tell the two apart. The fate is also the subject, which keeps the rounds distinct.
  for (const fate of ['do, and lose the answer', 'lose'] as const) {
    const id = await trial.receive(fate);
    await trial.look();
    // The line stays bad for this one.
    relay.decide = (command) => (/^UID (MOVE|COPY)/.test(command) ? fate : undefined);
    assert.deepEqual(await trial.run(move(id, 'trash')), done);
    assert.equal(trial.inStore(fate), '["trash"]');
    // The relay still cuts off moves and copies, so the letter has to be found and deleted where
    // it lies, be it the Trash or the Inbox.
    assert.deepEqual(await trial.run({ op: 'empty_trash' }), done);
    assert.deepEqual([await trial.onServer(fate), trial.inStore(fate)], [{}, '']);
    relay.decide = () => undefined;
    await trial.look();
    // With a sound line again, nothing that waited may bring the letter back or be reported as
    // failed.
    assert.deepEqual([await trial.onServer(fate), trial.inStore(fate), failures()], [{}, '', []]);
  }
});

test('a Trash that nobody could see here yet is not emptied, and the user hears of it', async () => {
  const relay = await beginWithRelay();
  await trial.receive('Unseen');
  await trial.engine.stop();
  // SQLite keeps recent writes in the two side files, so they go along with the database. The
  // engine is stopped first and then starts without any knowledge of the mail.
  for (const end of ['', '-wal', '-shm']) rmSync(join(trial.folder, `mail.sqlite${end}`), { force: true });
  await trial.moveElsewhere('Unseen', 'INBOX', 'Trash');
  // The name may come with or without a quotation mark. As the Trash cannot be opened during the
  // first look, its content is unknown here, although the server would answer normally by the time
  // the emptying is asked for.
  relay.decide = (command) => (/^(SELECT|EXAMINE) "?Trash/.test(command) ? { refusal: '[INUSE] Busy' } : undefined);
  await trial.start({ imap: { port: relay.port } });
  await trial.look().catch(() => {});
  relay.decide = () => undefined;
  assert.match(
    String((await trial.run({ op: 'empty_trash' })).error),
    /^refused: not everything was deleted: .* not on this device yet/,
  );
  assert.deepEqual(await trial.onServer('Unseen'), { Trash: '' });
});

test('emptying the Trash spares what was thrown away here and filed on another device since', async () => {
  const relay = await beginWithRelay();
  await trial.imap.mailboxCreate('Work').catch(() => {});
  const ids = [await trial.receive('Filed'), await trial.receive('To myself')];
  // `To myself` was received second, hence the number.
  await trial.inMailbox('INBOX', () => trial.imap.messageCopy('2', 'Sent'));
  await trial.look();
  relay.decide = (command) => (command.startsWith('UID MOVE') ? { refusal: '[INUSE] Somebody is at it' } : undefined);
  for (const id of ids) assert.deepEqual(await trial.run(move(id, 'trash')), done);
  // This has to come before the next move: once `Filed` has left the Inbox, the other message
  // would no longer be number 2.
  await trial.inMailbox('INBOX', () => trial.imap.messageDelete('2'));
  await trial.moveElsewhere('Filed', 'INBOX', 'Work');
  await trial.look();
  // Neither message lies where the waiting moves expect it, so the emptying is answered with a
  // failure and touches neither the filed message nor the sent one.
  assert.equal((await trial.run({ op: 'empty_trash' })).ok, false);
  relay.decide = () => undefined;
  await trial.engine.afterRests('it shows there', () => trial.inStore('Filed') === '[{"custom":"Work"}]');
  await trial.engine.afterRests('it is still sent', () => trial.inStore('To myself') === '["sent"]');
  assert.deepEqual([await trial.onServer('Filed'), await trial.onServer('To myself')], [{ Work: '' }, { Sent: '' }]);
});

test('a draft whose deletion was cut off in the middle leaves nothing on the server', async () => {
  const relay = await beginWithRelay();
  const rfc822 = 'From: alice@localhost\r\nMessage-ID: <tavren-draft-id.cut@localhost>\r\n\r\nHello\r\n';
  assert.deepEqual(await trial.run({ op: 'save_draft', draft_id: 'cut', rfc822 }), done);
  // The number of messages in a mailbox includes those that are marked as deleted but not
  // expunged, so a deletion that stopped halfway still counts as one.
  const count = async () => {
    const status = await trial.imap.status('Drafts', { messages: true });
    return status && status.messages;
  };
  await trial.engine.afterRests('it is there', async () => (await count()) === 1);
  let cuts = 0;
  // `cuts` goes up with each expunge that is seen, and just the first is lost: 0 at the first, 1
  // at the second, which passes.
  relay.decide = (command) => (command.startsWith('UID EXPUNGE') && cuts++ === 0 ? 'lose' : undefined);
  assert.deepEqual(await trial.run({ op: 'discard_draft', draft_id: 'cut' }), done);
  await trial.engine.afterRests('it is gone', async () => (await count()) === 0);
  // One lost try and one that worked: the deletion was taken up again and, once done, not
  // repeated.
  assert.equal(cuts, 2);
});

test('another login has other mail under the same numbers, and nothing is done to it', async () => {
  await trial.begin();
  const old = await trial.receive('Old note');
  const rfc822 = 'From: me@x.test\r\nSubject: Draft\r\nMessage-ID: <tavren-draft-id.d@x.test>\r\n\r\nHello\r\n';
  assert.deepEqual(await trial.run({ op: 'save_draft', draft_id: 'd', rfc822 }), done);
  await trial.engine.afterRests('the draft is there', async () => 'Drafts' in (await trial.onServer('Draft')));
  await trial.look();
  // Read from the first login's Inbox so that the other mailbox can be given the same numbering.
  const { uidValidity, uidNext } = await trial.inMailbox('INBOX', async () => openMailbox(trial.imap));

  const inbox = join(trial.server.folder, 'mail', 'bob');
  mkdirSync(inbox);
  // The next number is set one lower than in the first Inbox. If that one stands at 2, `Old note`
  // has number 1, and the first letter delivered to the other login gets 1 as well, under the same
  // UIDVALIDITY. The numbers alone cannot show that it is another message.
  writeFileSync(join(inbox, 'dovecot-uidlist'), `3 V${uidValidity} N${uidNext - 1} G${'0b'.repeat(16)}\n`);
  // Files made by root would not belong to the user under whom the server's folder is kept, so
  // they are given the same owner. `getuid` does not exist on every platform.
  if (process.getuid?.() === 0) spawnSync('chown', ['-R', `--reference=${trial.server.folder}`, inbox]);
  await trial.server.deliver('bob', 'From: Eve <eve@x.test>\nSubject: New note\n\nHello\n');

  await trial.engine.stop();
  // As an earlier version leaves it.
  const store = openKeyed(join(trial.folder, 'mail.sqlite'), 'ab'.repeat(32));
  store.exec('DELETE FROM served_by');
  store.close();
  await trial.start(OFFLINE);
  // This waits with the number of `Old note`. Carried out after the change of login, it would
  // archive `New note`.
  assert.deepEqual(await trial.run(archive(old)), done);
  await trial.setWays({ imap: { username: 'bob', password: 'pw2' } });
  // The change has to fail, since its message does not exist under the new login; the draft, of
  // which the text is kept here, is put on the new server instead.
  await trial.engine.afterRests('the change has failed', () => failures().length === 1);
  await trial.engine.afterRests('the draft is there too', () => trial.inStore('Draft') === '["drafts"]');
  assert.deepEqual(['Old note', 'New note'].map(trial.inStore, trial), ['', '["inbox"]']);
  assert.ok(trial.engine.events.some((event) => event.event === 'sync_status' && event.state.starts_over));
  // The trial's own connection still belongs to the first login, and `onServer` would go on
  // looking into that mailbox.
  trial.imap.close();
  trial.imap = await trial.signIn('bob', 'pw2');
  await trial.engine.afterRests('the server has the draft', async () => 'Drafts' in (await trial.onServer('Draft')));
  assert.deepEqual(await trial.onServer('New note'), { INBOX: '' });
});

test('a crash while a former server is forgotten leaves no draft twice on the next one', () => {
  const folder = mkdtempSync(join(tmpdir(), 'queue-'));
  const { db } = openQueueDatabase(join(folder, 'queue.sqlite'), 'ab'.repeat(32));
  try {
    // Both checksums are the same, which is the state of a draft whose present text has been
    // uploaded.
    db.exec(
      `INSERT INTO draft (account_id, draft_id, rfc822, sha256, uploaded_sha256) VALUES ('a', 'd', 'x', 's', 's')`,
    );
    // The second call stands for the repetition after a crash. It has to leave a single row for
    // the draft, with the time of the later call, 2, and not add another.
    for (const nowMs of [1, 2]) forgetPlaces(db, 'a', nowMs);
    // It is looked for before it is put there.
    assert.deepEqual(db.prepare('SELECT draft_id, sha256, lost_ms FROM upload').raw().all(), [['d', 's', 2]]);
  } finally {
    // Closed before the folder is removed, also when the assertion fails.
    db.close();
    rmSync(folder, { recursive: true });
  }
});
