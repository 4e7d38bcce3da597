/** A server that was repaired: it was brought back from a copy, or has lost count of its changes. */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'vitest';
import { move } from '../../src/engine/tasks.ts';
import { MailTrial } from '../../tools/mailTrial.ts';
import { until } from '../../tools/until.ts';

const trial = new MailTrial();
const mailbox = () => join(trial.server.folder, 'mail', 'alice');
/**
 * The target goes first: cp -a into a folder that exists would put the copy inside it, as
 * alice/copy, and leave the newer mail in place.
 */
const copyFolder = (from: string, to: string) => {
  rmSync(to, { recursive: true, force: true });
  assert.equal(spawnSync('cp', ['-a', from, to]).status, 0);
};

/** Nobody stays connected meanwhile. */
async function whileAway(work: () => unknown) {
  // The server is down while the work runs, so files are copied or removed at rest and read afresh
  // at the next start.
  trial.imap.close();
  await trial.server.stop();
  await trial.engine.ask({ command: 'reconnect', account_id: trial.accountId });
  await work();
  await trial.server.start();
  trial.imap = await trial.signIn();
}

/**
 * A zero stands before the second, so it must be a single digit. The subject also makes the
 * Message-ID and so has no spaces.
 */
const deliver = (subject: string, second: number) =>
  trial.server.deliver(
    'alice',
    `From: Bob <bob@two.test>\nTo: alice@localhost\nSubject: ${subject}\nMessage-ID: <${subject}@two.test>\n` +
      `Date: Mon, 5 Jan 2026 12:00:0${second} +0000\n\nHello\n`,
  );

const inInbox = () =>
  trial
    .readStore<{ subject: string }>(`SELECT subject FROM message WHERE labels_json = '["inbox"]' ORDER BY subject`)
    .map(({ subject }) => subject)
    .join();

/**
 * The copy is taken between Old and Lost and knows nothing of Lost. Once it is back, the server
 * gives the number of Lost a second time, to New.
 */
async function beginWithCopy() {
  await trial.begin();
  await deliver('Old', 1);
  await trial.idOf('Old');
  const copy = join(trial.folder, 'copy');
  await whileAway(() => copyFolder(mailbox(), copy));
  await deliver('Lost', 2);
  const lost = await trial.idOf('Lost');
  return { lost, bringBack: () => copyFolder(copy, mailbox()) };
}

/**
 * Only the index files go, and with them the count of changes. The mail and dovecot-uidlist stay,
 * so Lost keeps its number and is still expected.
 */
const loseCount = () => {
  for (const name of readdirSync(mailbox())) if (name.startsWith('dovecot.index')) rmSync(join(mailbox(), name));
};

test.each([
  { repair: 'was brought back from a copy', has: 'New,Old' },
  { repair: 'has lost count of its changes', has: 'Lost,New,Old' },
])('new mail shows from a server that $repair', async ({ has }) => {
  const { bringBack } = await beginWithCopy();
  await whileAway(has.includes('Lost') ? loseCount : bringBack);
  await deliver('New', 3);
  // A timeout is swallowed so that the assertion below can show what the inbox holds instead.
  await trial.engine.afterRests('the new message shows', () => inInbox() === has).catch(() => {});
  assert.equal(inInbox(), has);
});

test('what waited for a server that was brought back from a copy happens to no other message', async () => {
  const { lost, bringBack } = await beginWithCopy();
  await whileAway(async () => {
    assert.deepEqual(await trial.run(move(lost, 'trash')), { ok: true, error: null });
    bringBack();
    // At port 1 the engine finds no server, so the move of Lost is still waiting when New arrives.
    await trial.start({ imap: { port: 1 } });
  });
  await deliver('New', 3);
  await trial.setWays({});
  await until('the new message shows', () => inInbox() === 'New,Old').catch(() => {});
  await trial.look();
  assert.deepEqual([await trial.onServer('New'), inInbox()], [{ INBOX: '' }, 'New,Old']);
});

test.each([
  { numbers: 'gives its latest numbers once more', isRenumbered: false },
  { numbers: 'has numbered its mail anew', isRenumbered: true },
])('a draft that was lost by a server which $numbers is there again', async ({ isRenumbered }) => {
  const { bringBack } = await beginWithCopy();
  const rfc822 = 'Message-ID: <tavren-draft-id.one@localhost>\r\nSubject: Long letter\r\n\r\nHello\r\n';
  assert.equal((await trial.run({ op: 'save_draft', draft_id: 'one', rfc822 })).ok, true);
  const isThere = async () => 'Drafts' in (await trial.onServer('Long letter'));
  await trial.engine.afterRests('the draft is on the server', isThere);
  await trial.look();
  await whileAway(() => {
    bringBack();
    // Without its folder, Drafts is made anew with another UIDVALIDITY, and numbers from before
    // mean nothing there.
    if (isRenumbered) rmSync(join(mailbox(), '.Drafts'), { recursive: true });
  });
  // Other drafts take the next numbers, so the lost draft's old number can now belong to one of
  // these.
  await trial.imap.append('Drafts', 'Subject: From the phone\r\n\r\nHello\r\n', ['\\Draft']);
  await trial.imap.append('Drafts', 'Subject: Another\r\n\r\nHello\r\n', ['\\Draft']);
  await trial.look();
  await trial.engine.afterRests('the draft is there again', isThere);
  assert.equal(trial.inStore('Long letter'), '["drafts"]');
});
