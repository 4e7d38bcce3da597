/*
 * Puts files into fresh temporary folders on the real disk and takes them back out through filled
 * messages, picture addresses and counts of the folder. What is staged is known afterwards by its
 * digest alone, and a mark built from that digest leads back to the bytes. A second instance over
 * the same folder plays a restart: the sealed files are still there, but the lines kept in memory
 * and the counts of takers begin empty.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { appendFileSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'vitest';
import { MAX_ATTACHMENT_BYTES, stagedFileMark } from '../../shared/compose/stagedFiles.ts';
import { STAGED_FILES_FOLDER } from '../secrets/encryptedMail.ts';
import { testSeal } from './sampleDraft.ts';
import { createStagedFiles } from './stagedFiles.ts';

const newFolder = () => mkdtempSync(join(tmpdir(), 'staged-'));
const filesIn = (userData: string) => createStagedFiles({ userData, seal: testSeal });
const inFolder = (userData: string) => readdirSync(join(userData, STAGED_FILES_FOLDER)).length;
/**
 * The mark has to be all that the part holds, since a mark within other words is left as it
 * stands.
 */
const partWith = (sha256: string) => `Content-Transfer-Encoding: base64\r\n\r\n${stagedFileMark(sha256)}\r\n`;
/**
 * Latin-1 keeps the first character as the single byte 0x89; as UTF-8 it would become two, and the
 * bytes would no longer begin like a PNG.
 */
const PNG = Buffer.from('\u0089PNG\r\n\u001a\n picture', 'latin1');

async function stage(files: ReturnType<typeof filesIn>, bytes: Uint8Array, mime = 'text/plain'): Promise<string> {
  const staged = await files.stage('a.txt', mime, bytes);
  assert.ok(staged.ok);
  return staged.file.sha256;
}

test('a file stands in the message as its Base64, also after a restart, and one that is missing stops the message', async () => {
  const userData = newFolder();
  const files = filesIn(userData);
  // More than is encoded at once, and no whole number of lines.
  const large = Buffer.from(Array.from({ length: 1_000_001 }, (_, index) => index % 251));
  const [first, second] = [await stage(files, large), await stage(files, Buffer.from('a short text'))];
  const text = `--b\r\n${partWith(first)}--b\r\n${partWith(second)}--b--`;
  // The first reader still has the lines in memory, while the second must open the sealed pieces
  // and check their digest.
  for (const reader of [files, filesIn(userData)]) {
    const [, head, body = '', tail] = /^(--b\r\n.*?\r\n\r\n)([\w+/=\r\n]+?)\r\n(--b[^]*)$/.exec(
      String(await reader.fill(text)),
    )!;
    assert.deepEqual(
      [head, tail],
      [text.slice(0, head!.length), `--b\r\nContent-Transfer-Encoding: base64\r\n\r\nYSBzaG9ydCB0ZXh0\r\n--b--`],
    );
    assert.ok(Buffer.from(body, 'base64').equals(large));
    // Pieces of 57 × 2048 bytes end on whole lines, so their joints must not show. The 1,000,001
    // bytes leave 50 for the last line, which has 68 characters.
    assert.ok(body.split('\r\n').every((line, index, lines) => line.length === 76 || index === lines.length - 1));
  }
  assert.equal(await files.fill(partWith('f'.repeat(64))), null);
  // Only a mark that is a whole part stands for a file.
  assert.equal(String(await files.fill(`see ${stagedFileMark(first)}`)), `see ${stagedFileMark(first)}`);
  for (const name of readdirSync(join(userData, STAGED_FILES_FOLDER))) {
    assert.ok(!readFileSync(join(userData, STAGED_FILES_FOLDER, name)).includes('a short text'), name);
  }
  // Only a new instance notices the damage, because `files` would still answer from memory.
  writeFileSync(join(userData, STAGED_FILES_FOLDER, first), 'damaged');
  assert.equal(await filesIn(userData).fill(text), null);
});

test('takes plain files that fit, reads nothing else, and tells a wrong name', async () => {
  const folder = newFolder();
  const files = filesIn(folder);
  const at = (name: string, content?: string | Buffer) => {
    if (content !== undefined) writeFileSync(join(folder, name), content);
    return join(folder, name);
  };
  mkdirSync(at('folder'));
  // Opening a pipe to read waits for a writer, and none ever comes here, so it has to be refused
  // without waiting.
  execFileSync('mkfifo', [at('pipe')]);
  const cases: [path: string, outcome: unknown][] = [
    [at('a.pdf', PNG), { detectedMime: 'image/png', typeMismatch: true }],
    [at('b.txt', 'words'), { detectedMime: null, typeMismatch: false }],
    [at('none.txt', ''), 'empty'],
    [at('big.bin', Buffer.alloc(MAX_ATTACHMENT_BYTES + 1)), 'oversize'],
    [at('folder'), 'unreadable'],
    [at('pipe'), 'unreadable'],
    ['/dev/zero', 'unreadable'],
    [at('gone.txt'), 'unreadable'],
  ];
  for (const [path, outcome] of cases) {
    const mime = path.endsWith('.pdf') ? 'application/pdf' : 'text/plain';
    const staged = await files.stagePath(path, 'name', mime);
    const { detectedMime, typeMismatch } = staged.ok ? staged.file : {};
    assert.deepEqual(staged.ok ? { detectedMime, typeMismatch } : staged.reason, outcome, path);
  }

  // It is written to while it is read.
  const growing = at('growing.log', Buffer.alloc(MAX_ATTACHMENT_BYTES - 10));
  // Not awaited, so that the file grows during the read. It starts 10 bytes below the limit, and
  // the first 1000 added bytes take it over.
  const staged = files.stagePath(growing, 'growing.log', 'text/plain');
  for (let i = 0; i < 50; i++) {
    appendFileSync(growing, Buffer.alloc(1000));
    await new Promise(setImmediate);
  }
  const outcome = await staged;
  // Timing decides which outcome it is, but a file above the limit may never be accepted.
  assert.ok(outcome.ok ? outcome.file.sizeBytes <= MAX_ATTACHMENT_BYTES : outcome.reason === 'oversize');
});

test('a plain picture can be shown, anything else cannot', async () => {
  const files = filesIn(newFolder());
  assert.equal(await files.pictureOf(await stage(files, PNG)), `data:image/png;base64,${PNG.toString('base64')}`);
  const drawing = Buffer.from('<svg onload="alert(1)"/>');
  // The bytes decide, not the type that was claimed when it was staged.
  assert.equal(await files.pictureOf(await stage(files, drawing, 'image/png')), null);
  assert.equal(await files.pictureOf('../../etc/passwd'), null);
});

test('files go with the last letter that needs them', async () => {
  const userData = newFolder();
  const files = filesIn(userData);
  const [logo, own, named] = [
    await stage(files, PNG),
    await stage(files, Buffer.from('1')),
    await stage(files, Buffer.from('2')),
  ];
  // Another letter was opened with the same logo, and nothing of it is kept yet.
  await stage(files, PNG);
  // `logo` was taken in twice and `named` is still named, so only `own` goes, from memory as well
  // as from the disk.
  files.drop([logo, own, named], new Set([named]));
  assert.deepEqual([(await files.fill(partWith(logo))) === null, await files.fill(partWith(own))], [false, null]);
  assert.equal(inFolder(userData), 2);

  const next = filesIn(userData);
  const fresh = await stage(next, Buffer.from('3'));
  // With a limit of zero no file is old enough to go, not even `logo`, which nobody names or has
  // taken in since this start.
  await next.sweep(new Set([named]), 0);
  assert.equal(inFolder(userData), 3);
  // Now every file counts as old: `named` stays because it is named, `fresh` because this instance
  // took it in.
  await next.sweep(new Set([named]), Date.now() + 1000);
  assert.deepEqual([inFolder(userData), await next.fill(partWith(logo))], [2, null]);
  assert.ok((await next.fill(partWith(named))) && (await next.fill(partWith(fresh))));
});
