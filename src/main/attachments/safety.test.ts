/*
 * Runs the cleaning of names, the decision whether a file may be opened, and the writing to disk
 * against fixed cases. Tables of names, contents and outcomes drive the first two, which take a
 * name and a few bytes and write nothing. The later tests work on real files: each makes its own
 * folder under the system's temporary one and removes it at the end, so they share nothing on
 * disk. Failing disks, rights and marks come in through the options of the writing functions,
 * which lets one system play another.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'vitest';
import { sanitizeAttachmentFilename, sanitizeOpenBasename } from './fileNames.ts';
import { planAttachmentOpen } from './safety.ts';
import { isTaken, writeAttachmentSafely, writeNewAttachment, type SafeWriteOptions } from './safeWrite.ts';

/**
 * The long names show the limits. 200 letters and ".pdf" are cut to 176 + 4 = 180 characters, so a
 * short ending survives, while one of 20 letters is cut off with the rest. 字 takes three bytes in
 * UTF-8: 75 of them and ".pdf" make 229 bytes, so a limit on bytes bites long before 180
 * characters. In the ".bat" row 175 + 4 characters and a space fill the 180; the space goes too,
 * and the name now ends in ".bat".
 */
const names: [raw: string, kept: string][] = [
  ['../../etc/passwd.pdf', 'passwd.pdf'],
  ['C:\\Users\\x\\report.pdf', 'report.pdf'],
  ['photo\u202egpj.exe', 'photogpj.exe'],
  ['a\u2215b／c.txt', 'c.txt'],
  ['aux', '_aux'],
  ['\uff0ezshrc', '_.zshrc'],
  ['LPT1.log', '_LPT1.log'],
  ['what?: "this".txt. ', 'what__ _this_.txt'],
  [`${'x'.repeat(200)}.pdf`, `${'x'.repeat(176)}.pdf`],
  [`${'x'.repeat(200)}.${'y'.repeat(20)}`, 'x'.repeat(180)],
  ['../..', 'attachment-1_1_regular'],
  ['nul.tar.gz', '_nul.tar.gz'],
  [`${'x'.repeat(175)}.bat ${'y'.repeat(99)}`, `${'x'.repeat(175)}.bat`],
  [`${'字'.repeat(200)}.pdf`, `${'字'.repeat(75)}.pdf`],
];
test('whatever a sender calls a file becomes one harmless name', () => {
  // The fallback is cleaned as well: "../.." leaves nothing to use, and the slash and colon of the
  // fallback become underscores.
  assert.deepEqual(
    names.map(([raw]) => sanitizeOpenBasename(raw, 'attachment-1/1:regular')),
    names.map(([, kept]) => kept),
  );
});

test('names for other programs keep different files apart', () => {
  const plain = (name: string) => sanitizeAttachmentFilename(name, 'x', { asciiOnly: true });
  const resume = plain('résumé.pdf');
  // Dropping the accents alone would give "resume.pdf" for two different names; the eight digits
  // keep them apart.
  assert.match(resume, /^resume-[\da-f]{8}\.pdf$/);
  // Both encoded forms must be decoded before the digits are made, or one name would get three
  // results.
  assert.deepEqual([plain("utf-8''r%C3%A9sum%C3%A9.pdf"), plain('=?utf-8?B?csOpc3Vtw6kucGRm?=')], [resume, resume]);
  assert.notEqual(plain('日本語'), plain('中文字'));
  assert.equal(sanitizeAttachmentFilename('résumé.pdf'), 'résumé.pdf');
  // The slashes appear only on decoding and still must not survive. A name that is plain ASCII by
  // then gets no digits.
  assert.equal(plain("utf-8''..%2F..%2Fetc"), '.._.._etc');
});

/**
 * Each text is just long enough to show its signature, with one character for each byte; "words"
 * has none.
 */
const bytes = {
  program: 'MZ',
  linux: '\u007fELF',
  script: '#!/bin/sh',
  zip: 'PK\u0003\u0004',
  pdf: '%PDF-1.7',
  png: '\u0089PNG\r\n\u001a\n',
  words: 'hello',
};
/**
 * Pairs worth keeping: "x.exe.txt" is held back by an ending in the middle though its label names
 * the last one, while ".com" counts only at the end. "pack.tar.gz" with plain words is no
 * mismatch, because bytes without a signature contradict no name.
 */
const plans: [name: string, content: keyof typeof bytes, action: string, label: string][] = [
  ['photo\u202egpj.exe', 'program', 'save-only', 'Windows executable'],
  ['invoice.pdf.exe', 'program', 'save-only', 'Windows executable'],
  ['invoice.pdf', 'program', 'save-only', 'type mismatch (Windows executable named .pdf)'],
  ['photo.jpg', 'zip', 'save-only', 'type mismatch (archive named .jpg)'],
  ['notes.txt', 'script', 'save-only', 'type mismatch (shell script named .txt)'],
  ['notes', 'linux', 'save-only', 'Linux executable'],
  ['x.exe.txt', 'words', 'save-only', '.txt file'],
  ['macro.docm', 'zip', 'confirm', 'Office document with macros'],
  ['booking.com', 'words', 'save-only', 'Windows executable'],
  ['Invoice Booking.com.pdf', 'pdf', 'open', 'PDF'],
  ['job.application.pdf', 'pdf', 'open', 'PDF'],
  ['Report.pages', 'zip', 'confirm', 'document'],
  ['novel.epub', 'zip', 'confirm', 'document'],
  ['sums.xlsb', 'zip', 'confirm', 'Office document with macros'],
  ['letter.docx', 'zip', 'confirm', 'Office document'],
  ['pack.tar.gz', 'words', 'confirm', 'archive'],
  ['data.unknown', 'words', 'confirm', '.unknown file'],
  ['no-name', 'words', 'confirm', 'unknown type'],
  ['no-name', 'pdf', 'open', 'PDF'],
  ['Photo.PNG', 'png', 'open', 'PNG image'],
  ['notes.txt', 'words', 'open', '.txt file'],
  ['invite.ics', 'words', 'open', '.ics file'],
];
for (const [name, content, action, label] of plans) {
  test(`${name} with ${content} in it: ${action}`, () => {
    // With UTF-8 the first character of the PNG signature would become two bytes, and the
    // signature would not be found.
    const plan = planAttachmentOpen(name, Buffer.from(bytes[content], 'latin1'));
    assert.deepEqual([plan.action, plan.classification.typeLabel], [action, label]);
  });
}

test('what starts something is only saved, whatever it is called', () => {
  const extensions =
    'command sh app pkg dmg jar js scr exe bat vbs ps1 url webloc terminal inetloc fileloc iso img vhd settingcontent-ms chm msc mpkg scpt lnk';
  // Collects the endings that break the rule, so that one failure names them all. The bare ".xyz
  // file" label counts as a break too: the user should read what kind of thing it is.
  const open = extensions.split(' ').filter((extension) => {
    const { action, classification } = planAttachmentOpen(`run.${extension}`, Buffer.from('x'));
    return action !== 'save-only' || classification.typeLabel === `.${extension} file`;
  });
  assert.deepEqual(open, []);
  // For these only the action matters; several have no label of their own.
  const rarer =
    'py pyw jnlp appx appinstaller msixbundle mobileconfig library-ms search-ms appimage diagcab ksh rb applescript application ws shs inf pl prefpane tool oxt';
  for (const extension of rarer.split(' ')) {
    assert.equal(planAttachmentOpen(`run.${extension}`, Buffer.from('x')).action, 'save-only', extension);
  }
});

/**
 * An error from `assert.fail` carries none of the codes for a full disk or missing rights, so a
 * failing `writeFile` comes out as the general "write_failed". On Linux the answer of
 * `quarantineFile` is ignored, as no mark is needed there.
 */
const writes: [name: string, options: SafeWriteOptions, outcome: string][] = [
  ['a file that is marked', { platform: 'darwin', run: async () => {} }, 'ok'],
  [
    'a file that cannot be marked',
    { platform: 'darwin', run: () => Promise.reject(new Error('x')) },
    'quarantine_failed',
  ],
  ['the same on Windows', { platform: 'win32', writeStream: () => assert.fail() }, 'quarantine_failed'],
  ['a system without marks', { platform: 'linux', quarantineFile: () => false }, 'ok'],
  ['a file that others could read', { chmodFile: () => assert.fail() }, 'chmod_failed'],
  ['a full disk', { writeFile: () => assert.fail() }, 'write_failed'],
];
for (const [name, options, outcome] of writes) {
  test(`${name}: ${outcome}`, async () => {
    const folder = mkdtempSync(join(tmpdir(), 'safe-write-'));
    const path = join(folder, 'x');
    try {
      const written = await writeAttachmentSafely(path, Buffer.from('abc'), options);
      assert.equal(written.ok ? 'ok' : written.reason, outcome);
      // After a failure nothing may lie under the wanted name, not even a part.
      assert.equal(existsSync(path), written.ok);
      if (!written.ok) return;
      assert.deepEqual([readFileSync(path, 'utf8'), statSync(path).mode & 0o777], ['abc', 0o600]);
      // The second write renames a new file over this one, so the wider rights must vanish with
      // the old file.
      chmodSync(path, 0o644);
      await writeAttachmentSafely(path, Buffer.from('d'), options);
      assert.equal(statSync(path).mode & 0o777, 0o600);
    } finally {
      rmSync(folder, { recursive: true, force: true });
    }
  });
}

test('a file has its name only when it is whole, and what was never finished goes with a later one', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'safe-write-'));
  const path = join(folder, 'x');
  const left: string[] = [];
  // Called when the bytes are written but not yet renamed, which makes it the moment to see what
  // the folder holds.
  const quarantineFile = () => {
    left.push(...readdirSync(folder));
    return true;
  };
  await writeAttachmentSafely(path, Buffer.from('abc'), { quarantineFile });
  const [unfinished] = left;
  assert.deepEqual([left.length, readdirSync(folder)], [1, ['x']]);

  // Somebody may be writing the first one just now; the third is not ours.
  const [young, old, strange] = [unfinished!, `.tavren-mail-${crypto.randomUUID()}.part`, '.x.part'];
  // The first name is free again since its file was renamed to "x".
  for (const name of [young, old, strange]) writeFileSync(join(folder, name), 'half');
  // One second after the start of 1970, so far beyond the hour after which a leftover is removed.
  for (const name of [old, strange]) utimesSync(join(folder, name), 1, 1);
  // Each write first clears old leftovers from its own folder.
  await writeAttachmentSafely(path, Buffer.from('d'));
  assert.deepEqual(readdirSync(folder).sort(), [young, strange, 'x'].sort());
  rmSync(folder, { recursive: true });
});

test('files that are written at the same time each find a place of their own', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'safe-write-'));
  const findPlace = () =>
    join(
      folder,
      ['a', 'b', 'c'].find((name) => !isTaken(join(folder, name)))!,
    );
  // All three are told "a" at first, since none has its name before the first wait. Only the
  // second question, asked when a file is whole, spreads them over a, b and c.
  const written = await Promise.all(['1', '2', '3'].map((text) => writeNewAttachment(findPlace, Buffer.from(text))));
  assert.deepEqual(new Set(written.map((one) => one.ok && one.path)).size, 3);
  assert.deepEqual(readdirSync(folder), ['a', 'b', 'c']);
  rmSync(folder, { recursive: true });
});

test.skipIf(process.platform === 'win32')('saving over a link writes its file, and what is no file stays', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'safe-write-'));
  const at = (name: string) => join(folder, name);
  writeFileSync(at('file'), 'old');
  mkdirSync(at('folder'));
  execFileSync('mkfifo', [at('pipe')]);
  // "again" takes two steps to reach "file", "nowhere" points to a file still to be made in a
  // folder that exists, and "round" points to itself, so that only the limit on links ends the
  // search.
  const links = { link: 'file', again: 'link', nowhere: 'folder/new', round: 'round', piped: 'pipe' };
  for (const [name, target] of Object.entries(links)) symlinkSync(target, at(name));
  const outcomes = [];
  for (const name of ['again', 'nowhere', 'round', 'piped', 'pipe', 'folder']) {
    const written = await writeAttachmentSafely(at(name), Buffer.from(name));
    outcomes.push(written.ok ? 'ok' : written.reason);
  }
  assert.deepEqual(outcomes, ['ok', 'ok', 'not_a_file', 'not_a_file', 'not_a_file', 'not_a_file']);
  assert.deepEqual([readFileSync(at('file'), 'utf8'), readFileSync(at('folder/new'), 'utf8')], ['again', 'nowhere']);
  // Writing must replace the target and not the link, and a refused pipe must still be a pipe.
  assert.ok(Object.keys(links).every((name) => lstatSync(at(name)).isSymbolicLink()) && lstatSync(at('pipe')).isFIFO());
  rmSync(folder, { recursive: true });
});
