/*
 * Tests the way of a mailed file from the engine's answer to an opened copy, a saved file or
 * content for a page. The engine is a stub that gives one prepared answer, while copies, cache and
 * downloads lie in a real temporary folder that each test gets anew. Functions that stand for the
 * user record what they were asked and say no unless a test replaces them. Later tests follow the
 * copies after opening: what is swept, what is kept because it was changed, and what the cache
 * holds.
 */
import assert from 'node:assert/strict';
import {
  appendFileSync,
  lchownSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, test } from 'vitest';
import type { EngineEvent } from '../../engine/events.ts';
import { STILL_ON_ITS_WAY } from '../../engine/notices.ts';
import { createFakeDesktop } from '../../runtime/fakeDesktop.ts';
import { describeAttachmentDownloadOutcome } from '../../shared/attachmentOutcome.ts';
import { MemoryStore } from '../settings/persistentStore.ts';
import { putCachedAttachment, readThroughAttachmentCache, type CachePlace } from './attachmentCache.ts';
import { createChangedCopies } from './changedCopies.ts';
import {
  fetchEngineAttachmentContent,
  openEngineAttachment,
  parseEngineFetchAttachmentContentRequest,
  type EngineOpenPorts,
} from './engineAttachments.ts';
import { engineFetchRaw, fetchAttachmentFromEngine } from './engineFetch.ts';
import { createMessageFiles, type MessageFilesPorts } from './messageFiles.ts';
import { saveBytesToDownloadsDir, sweepOpenedAttachments } from './openedFiles.ts';

let folder: string;
let cache: CachePlace;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'attachments-'));
  // Every byte turned round: enough to show that nothing lies on the disk as it is.
  const turn = (bytes: Uint8Array) => bytes.map((byte) => byte ^ 0xff);
  // Turning the bits twice restores them, so one function both seals and opens.
  cache = { userData: folder, seal: { seal: turn, open: turn } };
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

const PDF = Buffer.from('%PDF-1.7');
/**
 * The name tries to climb out of the folder; the tests expect only its last part to survive.
 */
const REQUEST = { accountId: 'a', messageId: 'm', attachmentId: '2', filename: '../report.pdf' };

/**
 * A stub of the engine's port. The given fields come last, so a test can replace even the kind of
 * event.
 */
const answering = (answer: Partial<EngineEvent> & object) => ({
  sendCommand: async () => ({ event: 'attachment_result', request_id: 1, ...answer }) as EngineEvent,
});
const delivering = (bytes: Buffer) =>
  answering({ ok: true, data_base64: bytes.toString('base64'), size_bytes: bytes.length });

/**
 * Everything that opening needs, with lists of the paths opened and the questions asked. Fields in
 * more replace the defaults, and a replaced question no longer adds to the asked list.
 */
function ports(bytes: Buffer, more: Partial<EngineOpenPorts> = {}) {
  const opened: string[] = [];
  const asked: string[] = [];
  const all: EngineOpenPorts = {
    port: delivering(bytes),
    nextId: () => 1,
    tempDir: folder,
    // An empty string is the answer for a success, as with Electron's shell.
    openPath: async (path) => (opened.push(path), ''),
    warnDangerous: async (label) => (asked.push(label), 'cancel'),
    confirmOpen: async (label) => (asked.push(label), false),
    // Saved files land in the test's folder itself, beside the folder of copies.
    saveToDownloads: (filename, data) => saveBytesToDownloadsDir(folder, filename, data),
    ...more,
  };
  return { all, opened, asked };
}

test('a harmless file opens as a copy that is the user’s alone', async () => {
  const { all, opened } = ports(PDF);
  assert.deepEqual(await openEngineAttachment(all, REQUEST), { ok: true, opened: true, filename: 'report.pdf' });
  // The copy has something of its own before the name, so opening the same file twice doesn't
  // clash.
  assert.match(opened[0]!, /tavren-mail-open.[^/\\]+-report\.pdf$/);
  // The mask leaves only the permission bits: reading and writing for the owner, nothing for
  // others.
  assert.deepEqual([readFileSync(opened[0]!), statSync(opened[0]!).mode & 0o777], [PDF, 0o600]);
});

test('a file that is long on its way opens, and is shown, once it has arrived', async () => {
  // Each call counts for itself. The first two commands hear that the file is still on its way,
  // and the third gets it, so both readers below have to ask again.
  const late = () => {
    let asked = 0;
    const onItsWay = answering({ ok: false, error: STILL_ON_ITS_WAY });
    return { sendCommand: () => (++asked < 3 ? onItsWay : delivering(PDF)).sendCommand() };
  };
  const { all, opened } = ports(PDF, { port: late() });
  assert.deepEqual([(await openEngineAttachment(all, REQUEST)).ok, opened.length], [true, 1]);
  assert.equal((await fetchEngineAttachmentContent({ port: late(), nextId: () => 1 }, REQUEST)).ok, true);
});

test('a doubtful file opens only after a yes, a dangerous one never', async () => {
  // Four bytes are enough, as the name decides here: the label in the answer is archive.
  const zip = ports(Buffer.from('PK\u0003\u0004'));
  const pack = { ...REQUEST, filename: 'pack.zip' };
  assert.deepEqual(await openEngineAttachment(zip.all, pack), {
    ok: false,
    reason: 'canceled',
    typeLabel: 'archive',
    filename: 'pack.zip',
  });
  const agreed = ports(Buffer.from('PK\u0003\u0004'), { confirmOpen: async () => true });
  assert.equal((await openEngineAttachment(agreed.all, pack)).ok, true);

  // Two endings, of which the last counts: it must be taken for a program and not for a PDF.
  const program = { ...REQUEST, filename: 'invoice.pdf.exe' };
  const refused = ports(Buffer.from('MZ'));
  const answer = await openEngineAttachment(refused.all, program);
  assert.equal(
    describeAttachmentDownloadOutcome(answer).message,
    'invoice.pdf.exe is a Windows executable and was not opened. Tavren Mail will not launch this file type.',
  );
  const saved = ports(Buffer.from('MZ'), { warnDangerous: async () => 'save' });
  // Saved twice under one name, to show that the second doesn't overwrite the first.
  for (let time = 0; time < 2; time++) {
    assert.deepEqual(await openEngineAttachment(saved.all, program), {
      ok: true,
      opened: false,
      filename: 'invoice.pdf.exe',
    });
  }
  assert.equal(readdirSync(folder).filter((name) => name.endsWith('.exe')).length, 2);
  // Even the answer to save opens nothing. The archive that was agreed to isn't in this list.
  assert.deepEqual([zip.opened, refused.opened, saved.opened], [[], [], []]);
});

test('nothing is written through a link that lies where the copies go', async () => {
  mkdirSync(join(folder, 'elsewhere'));
  // The link belongs to the same user, unlike those of another user further down, and it has to
  // stop the writing instead of being passed over.
  symlinkSync(join(folder, 'elsewhere'), join(folder, 'tavren-mail-open'));
  const { all } = ports(PDF);
  const answer = await openEngineAttachment(all, REQUEST);
  assert.equal(!answer.ok && answer.reason, 'write_failed');
  // The callback fails the test with another message, so the pattern also proves that no file
  // behind the link was handed on.
  assert.throws(() => sweepOpenedAttachments(folder, assert.fail), /not a directory/);
  assert.deepEqual(readdirSync(join(folder, 'elsewhere')), []);
});

test('copies go with the mail that they came with, and what somebody changed stays until the end', async () => {
  // Built with only the parts that this test reaches. The box and the keeping of changed copies
  // fail the test if they are called, so forgetting must neither ask nor move anything.
  const files = createMessageFiles({
    desktop: {
      paths: { ...createFakeDesktop({ userData: folder }).desktop.paths, temp: folder },
      shell: { openPath: async () => '' } as unknown as MessageFilesPorts['desktop']['shell'],
    },
    engine: {
      supervisor: { ...delivering(PDF), nextRequestId: () => 1 },
      storeKey: { sealFor: () => cache.seal },
    } as unknown as MessageFilesPorts['engine'],
    isReadable: () => true,
    cloudFiles: { has: () => false } as unknown as MessageFilesPorts['cloudFiles'],
    changedCopies: { keep: assert.fail },
    showBox: assert.fail,
  });
  const copies = join(folder, 'tavren-mail-open');
  // The part after the last hyphen drops what stands before each name. The list of copies,
  // .tavren-mail-copies, therefore shows up as 'copies'.
  const left = () => new Set(readdirSync(copies).map((name) => name.split('-').at(-1)));
  await files.open({ ...REQUEST, filename: 'a.pdf' });
  await files.open({ ...REQUEST, filename: 'changed.pdf' });
  await files.open({ ...REQUEST, accountId: 'b', filename: 'b.pdf' });
  const changed = readdirSync(copies).find((name) => name.endsWith('changed.pdf'))!;
  // Any change after opening makes the copy the user's own work, which forgetting must leave
  // alone.
  appendFileSync(join(copies, changed), ' and a remark');
  // Takes the unchanged copy of this account only; b.pdf belongs to the other one.
  files.forget('a');
  assert.deepEqual(left(), new Set(['copies', 'b.pdf', 'changed.pdf']));
  files.forget();
  assert.deepEqual(left(), new Set(['copies', 'changed.pdf']));
  // The names of removed copies leave the list as well. The name changed.pdf doesn't match, as a d
  // stands before its dot.
  assert.doesNotMatch(readFileSync(join(copies, '.tavren-mail-copies'), 'utf8'), /[ab]\.pdf/);
});

test('copies are swept away, and what somebody changed or unpacked there stays', async () => {
  const { all, opened } = ports(PDF);
  // Three copies of one file: two stay as they were, and the middle one is changed below.
  for (let time = 0; time < 3; time++) await openEngineAttachment(all, REQUEST);
  const copies = join(folder, 'tavren-mail-open');
  appendFileSync(opened[1]!, ' and a remark');
  // A file that the program never put there, as an editor would leave when saving under a new
  // name.
  writeFileSync(join(copies, 'budget-second-draft.odt'), 'new');
  mkdirSync(join(copies, 'unpacked'));
  const downloads = join(folder, 'downloads');
  mkdirSync(downloads);
  // Takes the name that the changed copy would get, so the copy has to step aside.
  writeFileSync(join(downloads, 'report.pdf'), 'of the user');

  const { desktop, boxes } = createFakeDesktop({ userData: folder });
  const settings = new MemoryStore();
  const changed = createChangedCopies({ desktop, settings });
  // At first they can't be moved.
  Object.assign(desktop.paths, { downloads: join(folder, 'gone') });
  // The two unchanged copies go and are counted. The changed ones stay where they are, because the
  // downloads folder doesn't exist yet.
  assert.equal(sweepOpenedAttachments(folder, changed.keep), 2);
  Object.assign(desktop.paths, { downloads });
  // Nothing is left to delete, and moving a changed file doesn't count. This sweep finds again
  // what the first couldn't move.
  assert.equal(sweepOpenedAttachments(folder, changed.keep), 0);
  // The folder stays where it is; only files are moved to the downloads.
  assert.deepEqual(
    readdirSync(copies).filter((name) => !name.startsWith('.')),
    ['unpacked'],
  );
  const kept = readdirSync(downloads).map((name) => readFileSync(join(downloads, name), 'utf8'));
  assert.deepEqual(kept.sort(), ['%PDF-1.7 and a remark', 'new', 'of the user']);

  // Each call stands for a start of the program that shares only the settings. The first tells the
  // user, and the second has nothing more to say.
  await createChangedCopies({ desktop, settings }).tell();
  await createChangedCopies({ desktop, settings }).tell();
  assert.equal(boxes.length, 1);
  const told = boxes[0]!.detail!.split('\n').sort();
  // Two files and not four: the places noted in the first sweep were replaced when the move
  // succeeded.
  assert.equal(told.length, 2);
  assert.equal(told[0], join(downloads, 'budget-second-draft.odt'));
  // The user's own report.pdf kept its name, so the copy got an addition before the ending.
  assert.match(told[1]!, /downloads\/report-[^/]+\.pdf$/);
});

/**
 * Each lays something under a name that the program would like to use for its folder of copies.
 */
const foreignThings: Record<string, (place: string) => void> = {
  'a folder': mkdirSync,
  'a file': (place) => writeFileSync(place, ''),
  'a link': (place) => symlinkSync('/etc', place),
};
for (const [what, lay] of Object.entries(foreignThings)) {
  // Only root may give a file to another user, so elsewhere these tests are skipped.
  test.runIf(process.getuid?.() === 0)(`${what} of another user of the computer is no obstacle`, async () => {
    // Both names are taken, so the copies have to find yet another place.
    const names = ['tavren-mail-open', 'tavren-mail-open-0'];
    for (const place of names.map((name) => join(folder, name))) {
      lay(place);
      // Changes the owner of the link itself; the plain call would follow it to /etc.
      lchownSync(place, 4711, 4711);
    }
    const { all, opened } = ports(PDF);
    for (let time = 0; time < 2; time++) assert.equal((await openEngineAttachment(all, REQUEST)).ok, true);
    // The second opening must return to the same folder, or a sweep couldn't find all the copies.
    assert.equal(dirname(opened[0]!), dirname(opened[1]!));
    assert.equal(sweepOpenedAttachments(folder, assert.fail), 2);
    // The folder that was used goes with its copies, and what belongs to the other user is
    // untouched.
    assert.deepEqual([existsSync(opened[0]!), readdirSync(folder)], [false, names]);
  });
}

/**
 * Each answer of the engine with the reason expected for it. A port that rejects has to give a
 * reason too, and not an exception.
 */
const refusals: [name: string, port: ReturnType<typeof answering>, reason: string][] = [
  ['a refusal', answering({ ok: false, error: 'not_found' }), 'not_found'],
  ['no data', answering({ ok: true, data_base64: '' }), 'empty_data'],
  ['something else than data', answering({ ok: true, data_base64: '<html>' }), 'invalid_base64'],
  ['more than allowed', delivering(Buffer.alloc(11)), 'too_large'],
  ['another answer', answering({ event: 'error', message: 'x' }), 'unexpected_event:error'],
  ['no engine', { sendCommand: () => Promise.reject(new Error('engine exited')) }, 'engine exited'],
];
for (const [name, port, reason] of refusals) {
  test(`the engine answers with ${name}`, async () => {
    // The limit is ten bytes, so the eleven of the table are one too many, while the other cases
    // fail for their own reasons.
    const request = { ...REQUEST, maxBytes: 10 };
    assert.deepEqual(await fetchAttachmentFromEngine(port, () => 1, request), { ok: false, reason });
  });
}

test('a page gets a file’s content, and of an invitation no more than a text', async () => {
  // One byte more than a million: well within the 25 million that the request allows, but too much
  // for an invitation.
  const large = Buffer.alloc(1_000_001, 'x');
  const read = (bytes: Buffer, request: object) =>
    fetchEngineAttachmentContent(
      { port: delivering(bytes), nextId: () => 1, cache },
      parseEngineFetchAttachmentContentRequest({ ...REQUEST, maxBytes: 25_000_000, ...request }),
    );
  assert.deepEqual(await read(PDF, { filename: 'a/b.pdf' }), {
    ok: true,
    contentBase64: PDF.toString('base64'),
    sizeBytes: PDF.length,
    mime: 'application/pdf',
    filename: 'a_b.pdf',
  });
  // The cache goes by account, message and attachment, so the large file takes another id than the
  // PDF.
  assert.equal((await read(large, { attachmentId: '3' })).ok, true);
  // The same bytes are refused under a calendar name, so the smaller limit depends on the kind of
  // file and overrides the one asked for.
  assert.deepEqual(await read(large, { attachmentId: '3', filename: 'x.ics' }), { ok: false, reason: 'too_large' });
});

test('files are kept sealed within their budget, and a damaged cache keeps none from the user', async () => {
  const key = (attachmentId: string) => ({ accountId: 'a', messageId: 'm', attachmentId });
  const meta = { filename: 'harbour-plans.txt', mime: 'text/plain' };
  // Filled with its own id, so that the content later tells which file came back. The time is
  // given, which fixes the order of eviction.
  const put = (id: string, size: number, now: number) =>
    putCachedAttachment(cache, key(id), Buffer.alloc(size, id), meta, 100, now);
  assert.deepEqual(put('1', 40, 1), { ok: true, bytes: 40, evicted: 0 });
  assert.deepEqual(put('2', 40, 2), { ok: true, bytes: 40, evicted: 0 });
  // 40 and 40 and 50 make 130 of 100 allowed, so file 1, the oldest, goes and 90 remain.
  assert.deepEqual(put('3', 50, 3), { ok: true, bytes: 50, evicted: 1 });
  // Larger than the whole budget: it is refused, and files 2 and 3 stay.
  assert.deepEqual(put('4', 101, 4), { ok: false, reason: 'exceeds_budget' });

  let asked = 0;
  const fetch = async () => (asked++, { ok: true, bytes: Buffer.from('fresh'), ...meta } as const);
  const read = async (id: string) => {
    const answer = await readThroughAttachmentCache(cache, key(id), 100, fetch);
    return answer.ok && Buffer.from(answer.bytes).toString().slice(0, 5);
  };
  // File 2 comes from the cache with its own filling, and the server wasn't asked.
  assert.deepEqual([await read('2'), asked], ['22222', 0]);
  const [account] = readdirSync(join(folder, 'attachment-cache'));
  const manifest = join(folder, 'attachment-cache', account!, 'manifest.json');
  // The names of files are private too, so the manifest must not show them in plain text.
  assert.ok(!readFileSync(manifest).includes('harbour-plans'), manifest);
  writeFileSync(manifest, 'damaged');
  // The first reading empties the damaged cache and fetches anew; the second finds what that
  // stored, so the server is asked once.
  assert.deepEqual([await read('2'), await read('2'), asked], ['fresh', 'fresh', 1]);
  assert.ok(existsSync(manifest));
});

test('a message is handed over as it travelled, or the reason why not', async () => {
  const raw = (answer: object) =>
    engineFetchRaw(answering({ event: 'raw_message_result', ...answer } as never), () => 1, 'a', 'm');
  // Bytes that are no valid UTF-8 would be changed by a detour through text.
  const bytes = Buffer.from([0, 255, 10]);
  assert.deepEqual(await raw({ ok: true, data_base64: bytes.toString('base64') }), { ok: true, bytes });
  assert.deepEqual(await raw({ ok: false, error: 'message not found' }), { ok: false, reason: 'message not found' });
  assert.deepEqual(await raw({ ok: true, data_base64: '' }), { ok: false, reason: 'empty_raw' });
});
