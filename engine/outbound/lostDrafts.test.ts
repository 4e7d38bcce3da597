/** What becomes of the drafts on this computer when their file is damaged, or when somebody deletes them elsewhere. */
import assert from 'node:assert/strict';
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import PostalMime from 'postal-mime';
import { test } from 'vitest';
import { OFFLINE_QUEUE_UNUSABLE } from '../../src/engine/notices.ts';
import { move } from '../../src/engine/tasks.ts';
import { MailTrial, OFFLINE } from '../../tools/mailTrial.ts';
import { until } from '../../tools/until.ts';
import { openKeyed } from '../store/open.ts';

const trial = new MailTrial();
const KEY = 'ab'.repeat(32);
/**
 * Has to equal the page size of the queue file, because page numbers are turned into byte offsets
 * with it.
 */
const PAGE_BYTES = 4096;
const queuePath = () => join(trial.folder, 'tavren-mail-opqueue.sqlite');

/**
 * Opens a connection of its own and answers the first column of each row. It is closed even when
 * the query throws, so no handle is left on a file that a test then overwrites or removes.
 */
function readQueue<Value>(sql: string): Value[] {
  const db = openKeyed(queuePath(), KEY);
  try {
    return db.prepare<[], Value>(sql).pluck().all();
  } finally {
    db.close();
  }
}

/**
 * The name serves as draft id, as subject and within the Message-ID, the header from which
 * `restoreLostDrafts` seeks the id of a lost draft.
 */
async function save(name: string, text = 'Hello'): Promise<void> {
  const head = `From: me@x.test\r\nSubject: ${name}\r\nMessage-ID: <tavren-draft-id.${name}@x.test>\r\n\r\n`;
  assert.deepEqual(await trial.run({ op: 'save_draft', draft_id: name, rfc822: head + text }), {
    ok: true,
    error: null,
  });
}

/** The drafts on the server, as "subject text". */
const inDrafts = () =>
  trial.inMailbox('Drafts', async () => {
    // A failed fetch counts as no letters, so a caller that polls goes on waiting instead of
    // failing.
    const rows = await trial.imap.fetchAll('1:*', { source: true }).catch(() => []);
    const letters = await Promise.all(rows.map(({ source }) => PostalMime.parse(source!)));
    return letters.map(({ subject, text }) => `${subject} ${text?.trim()}`);
  });

const untilLossIsTold = () =>
  until('it is told', () =>
    trial.engine.events.some((one) => one.event === 'error' && one.message.startsWith(OFFLINE_QUEUE_UNUSABLE)),
  );

test('a damaged page amid waiting drafts takes none of them along, and is told', async () => {
  await trial.begin();
  await trial.look();
  await trial.start(OFFLINE);
  const names = Array.from({ length: 12 }, (_, index) => `Draft-${index}`);
  // For "Draft-0" this is 17 characters times 80, less the trimmed space: 1359. Twelve such texts
  // exceed 16,000 bytes and so need several pages, which the search for a third leaf page relies
  // on. The trim matches the one in `inDrafts`.
  const textOf = (name: string) => `This is ${name}. `.repeat(80).trim();
  for (const name of names) await save(name, textOf(name));
  await trial.engine.stop();

  // Skips two leaf pages of the table and takes the third, so that the damage lies amid the drafts
  // and not in the file's header.
  const [page] = readQueue<number>(
    `SELECT pageno FROM dbstat WHERE name = 'draft' AND pagetype = 'leaf' LIMIT 1 OFFSET 2`,
  );
  const bytes = readFileSync(queuePath());
  // Pages count from 1, so page 5 ends at byte 20480 and bytes 19580 to 19679 are overwritten.
  // SQLite fills a page with row content from its end, so this is where drafts lie.
  bytes.fill(7, page! * PAGE_BYTES - 900, page! * PAGE_BYTES - 800);
  writeFileSync(queuePath(), bytes);

  // Whoever meets the damage ends the engine, and its next start mends what it can.
  await trial.start().catch(() => {});
  // The start may succeed and the damage be met only later, so the end is awaited separately
  // before the next engine opens the same files.
  await trial.engine.ended;
  await trial.start();
  await untilLossIsTold();
  assert.ok(existsSync(`${queuePath()}.unusable-1`));
  await trial.engine.afterRests('all are on the server', async () => (await inDrafts()).length === names.length);
  // Both sides are sorted, because the order of the uploads does not matter. Comparing whole texts
  // also shows that none was shortened or given a note about missing files.
  assert.deepEqual((await inDrafts()).sort(), names.map((name) => `${name} ${textOf(name)}`).sort());
});

test('a file that lost all it held, or is not there any more, is told, and drafts come back as their folder shows them', async () => {
  await trial.begin();
  await trial.look();
  const lose = { emptied: () => writeFileSync(queuePath(), ''), removed: () => rmSync(queuePath()) };
  for (const [name, act] of Object.entries(lose)) {
    await trial.start(OFFLINE);
    // Saved while offline, so the server has no copy that could bring the draft back after the
    // queue file is lost.
    await save(name);
    await trial.engine.stop();
    act();
    await trial.start();
    await untilLossIsTold();
    // Looks for this one draft and not for a count, since the draft of the first round is still in
    // the folder during the second.
    await trial.engine.afterRests('it is on the server', async () => (await inDrafts()).includes(`${name} Hello`));
  }
});

test('a draft that was deleted, here or elsewhere, leaves no text behind, and comes back when it is saved again', async () => {
  await trial.begin();
  const names = ['Kept', 'Trashed', 'Deleted'];
  for (const name of names) await save(name);
  await trial.engine.afterRests(
    'the server has them',
    async () => (await inDrafts()).length === names.length && trial.knowsUploads(),
  );
  await trial.look();
  assert.equal((await trial.run(move(await trial.idOf('Trashed'), 'trash'))).ok, true);
  // Deletes straight on the server and past the engine, as another mail program would.
  await trial.inMailbox('Drafts', async () => {
    const uids = await trial.imap.search({ subject: 'Deleted' }, { uid: true });
    await trial.imap.messageDelete((uids || []).join(), { uid: true });
  });
  await trial.look();
  // Asks for rows that still hold text, not for rows as such: a deleted draft may keep its row as
  // long as its `rfc822` is null.
  const held = () => readQueue('SELECT draft_id FROM draft WHERE rfc822 IS NOT NULL').join();
  await until('only one is left here', () => held() === 'Kept');
  // The exact comparison also fails if a draft is told as gone twice, or if the kept one is told
  // at all.
  const told = trial.engine.events.flatMap((event) => (event.event === 'draft_gone' ? event.draft_id : []));
  assert.deepEqual(told.sort(), ['Deleted', 'Trashed']);
  await save('Deleted');
  await trial.engine.afterRests('it is there again', async () => (await inDrafts()).includes('Deleted Hello'));
});
