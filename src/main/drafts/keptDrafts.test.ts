/*
 * Checks what the store of kept drafts promises across kills, damage, time and restarts, and what
 * the snapshot parser lets in. The store tests work on real files in a fresh temporary folder,
 * sealed with the test seal. A restart is played by creating a second keeper on the same folder,
 * which knows nothing but what is on the disk. The parser test needs no folder and compares plain
 * values.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { mkdtempSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { test } from 'vitest';
import { parseComposerSnapshot } from '../../shared/compose/draftSnapshot.ts';
import { KEPT_DRAFTS_FOLDER } from '../secrets/encryptedMail.ts';
import { createKeptDrafts, type KeptDraftsPorts } from './keptDrafts.ts';
import { draftOf, fileOf, testSeal } from './sampleDraft.ts';

const newFolder = () => mkdtempSync(join(tmpdir(), 'kept-drafts-'));
/**
 * The ports passed in override the defaults, so a test names only what it is about, such as a
 * fixed clock or a journal of sent letters.
 */
const keeperIn = (userData: string, ports: Partial<KeptDraftsPorts> = {}) =>
  createKeptDrafts({ userData, seal: testSeal, now: Date.now, wasHandedOver: () => false, ...ports });
/**
 * Gives undefined when listing fails, which no expected array equals. The order is that of the
 * list, so comparisons check the sorting too.
 */
const subjects = async (kept: ReturnType<typeof keeperIn>) => {
  const answer = await kept.list();
  return answer.ok ? answer.drafts.map(({ subject }) => subject) : undefined;
};

test('after a kill at any moment the last version is there of which its writer heard', async () => {
  for (const lifeMs of [5, 25, 60]) {
    const userData = newFolder();
    // Runs in a process of its own, as a kill can't be played within the test. The body of 300,000
    // characters makes a write take time. Only every third revision is awaited and then printed,
    // so the ones between overlap, and a printed number means that this revision was confirmed as
    // kept.
    const script = `
      import { createKeptDrafts } from ${JSON.stringify(new URL('./keptDrafts.ts', import.meta.url).href)};
      import { draftOf, testSeal } from ${JSON.stringify(new URL('./sampleDraft.ts', import.meta.url).href)};
      const kept = createKeptDrafts({ userData: process.argv[1], seal: testSeal, now: Date.now, wasHandedOver: () => false });
      const bodyHtml = 'word '.repeat(60_000);
      for (let revision = 1; ; revision++) {
        const last = kept.keep(draftOf('d-1', { revision, bodyHtml }));
        if (revision % 3 > 0) continue;
        await last;
        process.stdout.write(revision + '\\n');
      }`;
    const writer = spawn(process.execPath, ['--input-type=module', '-e', script, userData], { stdio: 'pipe' });
    let heard = 0;
    for await (const line of createInterface(writer.stdout)) {
      // The clock starts at the first confirmed revision, not at the spawn, so that a slow start
      // of the process does not use up its life. Reading goes on to the end of the output, which
      // includes lines printed just before the kill.
      if (heard === 0) setTimeout(() => writer.kill('SIGKILL'), lifeMs);
      heard = Number(line);
    }
    const answer = await keeperIn(userData).list();
    assert.ok(heard > 0 && answer.ok && answer.unreadable === 0 && answer.drafts.length === 1);
    // The disk may be ahead of the last number heard but never behind it: after hearing 6,
    // revision 7 is fine and 5 is a loss.
    assert.ok(answer.drafts[0]!.revision >= heard, `${answer.drafts[0]!.revision} after ${heard}`);
    await keeperIn(userData).removeHalfWritten();
    assert.equal(readdirSync(join(userData, KEPT_DRAFTS_FOLDER)).length, 1);
  }
});

test('keeps the latest of each letter, sealed and for its owner alone; damaged ones are counted and stay', async () => {
  const userData = newFolder();
  const folder = join(userData, KEPT_DRAFTS_FOLDER);
  const kept = keeperIn(userData);
  assert.deepEqual(await kept.list(), { ok: true, drafts: [], unreadable: 0 });
  // Four versions of one letter are handed over without waiting in between, and the last one
  // handed over must win. The other letter is dated a second back and therefore expected second.
  const versions = ['one', 'two', 'three', 'four'].map((subject) => kept.keep(draftOf('d-1', { subject })));
  await Promise.all([...versions, kept.keep(draftOf('a:b+c', { subject: 'other', savedAt: Date.now() - 1000 }))]);
  assert.deepEqual(await subjects(kept), ['four', 'other']);
  for (const name of readdirSync(folder)) {
    assert.equal(statSync(join(folder, name)).mode & 0o777, 0o600);
    assert.ok(!readFileSync(join(folder, name)).includes('juergen@x.example'), name);
  }

  const [first = ''] = readdirSync(folder);
  const sealed = readFileSync(join(folder, first));
  // A single flipped bit must make the file unreadable. Which of the two letters it hits depends
  // on the folder's order, so only the counts are checked, and that both files are still there.
  sealed[20]! ^= 1;
  writeFileSync(join(folder, first), sealed);
  const answer = await kept.list();
  assert.deepEqual(answer.ok && [answer.drafts.length, answer.unreadable], [1, 1]);
  assert.equal(readdirSync(folder).length, 2);
});

test('a letter that its mailbox has goes after a month, and one that lies nowhere else stays', async () => {
  const day = 24 * 60 * 60 * 1000;
  const nowMs = 100 * day;
  const kept = keeperIn(newFolder(), { now: () => nowMs });
  const keep = (subject: string, savedDaysAgo: number, serverSavedAt: number) =>
    kept.keep(draftOf(subject, { subject, savedAt: nowMs - savedDaysAgo * day, serverSavedAt }));
  await keep('old', 31, nowMs - 31 * day);
  // Written 32 days ago but in its mailbox for one day only, it stays: the age of the text alone
  // does not remove a letter. The next one has no time in a mailbox at all and stays after 90
  // days.
  await keep('saved', 32, nowMs - day);
  await keep('unsaved', 90, 0);
  assert.deepEqual(await subjects(kept), ['saved', 'unsaved']);
});

test('a letter that may have been sent when the program died is not offered as unsent', async () => {
  const userData = newFolder();
  const before = keeperIn(userData);
  for (const id of ['sent', 'not sent', 'undecided', 'never tried']) {
    // The length of the name sets the age in seconds, 4, 8, 9 and 11, which fixes the order of the
    // list.
    await before.keep(draftOf(id.replace(' ', '-'), { subject: id, savedAt: Date.now() - id.length * 1000 }));
    if (id !== 'never tried') await before.markSending(id.replace(' ', '-'));
  }
  // Only a letter that was marked as sending and is known as handed over disappears. An unknown
  // outcome keeps the letter, and so does a missing mark, even where the journal says true.
  const journal: Record<string, boolean | undefined> = { sent: true, 'not-sent': false, 'never-tried': true };
  const after = keeperIn(userData, { wasHandedOver: (_accountId, draftId) => journal[draftId] });
  await after.removeHalfWritten();
  assert.deepEqual(await subjects(after), ['not sent', 'undecided', 'never tried']);
});

const whole = draftOf('d-1', {
  attachments: [fileOf('a'.repeat(64)), fileOf('')],
  inlineParts: [{ cid: 'x', mime: 'image/png', sizeBytes: 1, sha256: 'b'.repeat(64) }],
  references: ['<1@x>'],
});
/**
 * Each entry spoils one thing in an otherwise valid letter, except the first, which is no record
 * at all. A bad file among good ones refuses the whole letter instead of being dropped from it.
 */
const REFUSED: [what: string, draft: unknown][] = [
  ['no record', 'draft'],
  ['an id that is a path', { ...whole, draftId: '../etc/passwd' }],
  ['no mailbox', { ...whole, accountId: ' ' }],
  ['a recipient that is no text', { ...whole, to: ['a@x.example', 7] }],
  ['one bad file among good ones', { ...whole, attachments: [...whole.attachments, { ...fileOf('c'.repeat(63)) }] }],
  ['a time that is none', { ...whole, savedAt: Number.NaN }],
  ['more than any letter', { ...whole, bodyHtml: 'x'.repeat(17 * 1024 * 1024) }],
];

test('a letter is taken whole or not at all', () => {
  // Blanks around the mailbox id are trimmed and a field that is not known is left out; neither is
  // a reason to refuse.
  assert.deepEqual(parseComposerSnapshot({ ...whole, accountId: ' acc:a ', html: 'unknown' }), whole);
  for (const [what, draft] of REFUSED) assert.equal(parseComposerSnapshot(draft), null, what);
});
