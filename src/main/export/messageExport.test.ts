import assert from 'node:assert/strict';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, test } from 'vitest';
import type { FetchRawResult } from '../../../bridge/export.ts';
import { STILL_ON_ITS_WAY } from '../../engine/notices.ts';
import { createFakeDesktop } from '../../runtime/fakeDesktop.ts';
import { applySecureMode, isTaken, writeForOwner } from '../attachments/safeWrite.ts';
import { routeAttachmentBytes, type FetchAttachmentBytes } from './attachmentBytes.ts';
import { registerMessageExportIpc } from './channels.ts';
import { createExportDialogs } from './exportDialogs.ts';
import { readRaw, saveAsEml, savePdf, type MessageExportIpcDeps } from './messageExport.ts';
import { saveAllAttachmentsInto, saveAttachmentAs, saveOneAttachment } from './saveAttachments.ts';
import { createSavesUnderWay } from './savesUnderWay.ts';

let folder: string;
// The void keeps the hook from returning the path, as vitest looks at what a hook returns.
beforeEach(() => void (folder = mkdtempSync(join(tmpdir(), 'export-'))));
afterEach(() => rmSync(folder, { recursive: true, force: true }));

/**
 * The bytes of a file are the text of its own number, so what is on the disk shows which file was
 * fetched. The number "gone" stands for one that cannot be had.
 */
const textOf: FetchAttachmentBytes = async ({ attachmentId }) =>
  attachmentId === 'gone' ? { ok: false, reason: 'not_found' } : { ok: true, bytes: Buffer.from(attachmentId) };

/** The user takes the proposed name, in the test's folder. */
function deps(more: Partial<MessageExportIpcDeps> = {}): MessageExportIpcDeps {
  // Whatever is passed in more comes last and wins, also when it is undefined. The test of the
  // registration relies on that to take a dependency away.
  return {
    dialog: {
      // Joins the proposed name as it is. A name that still held a slash would land elsewhere, and
      // the checks on the folder would show it.
      showSaveDialog: async ({ defaultPath }) => join(folder, defaultPath!),
      showOpenDialog: async () => [folder],
    },
    printing: { print: async () => ({ ok: true }), renderPdf: async () => ({ ok: true, pdf: Buffer.from('%PDF') }) },
    fetchBytes: textOf,
    writeFile: writeForOwner,
    chmodFile: applySecureMode,
    // True means that the file was marked. The test with the platform darwin answers false to see
    // the save refused.
    quarantineFile: () => true,
    platform: 'linux',
    existsSync: isTaken,
    joinPath: join,
    dirname,
    ...more,
  };
}

const IDS = { accountId: 'acc:me@example.com', messageId: 'm' };
/**
 * The subject has a colon and a slash, neither of which may reach a file name. Of the two files
 * the second cannot be fetched, so each message put together again from this letter lacks one.
 */
const LETTER = {
  ...IDS,
  subject: 'Plans: 2030/31',
  attachments: [
    { id: 'one', name: 'one.txt' },
    { id: 'gone', name: 'gone.txt' },
  ],
};
/**
 * The slash of the subject has become a dash before the name is cleaned, and the colon an
 * underscore: "Plans: 2030/31" gives "Plans_ 2030-31".
 */
const EML = 'Plans_ 2030-31.eml';
const saved = (name: string) => readFileSync(join(folder, name));

test('a message is saved byte for byte as the server has it, however long that takes', async () => {
  // Bytes that would not survive a detour through text: 255 is not valid UTF-8, and a zero, a line
  // break and a dot are easily changed on the way.
  const bytes = Buffer.from([0, 255, 13, 10, 46]);
  // The first answer says that the message is still coming, so the save has to ask a second time.
  // A refusal of any other kind would lead to putting it together again.
  const answers: FetchRawResult[] = [
    { ok: false, reason: STILL_ON_ITS_WAY },
    { ok: true, bytes },
  ];
  // Fetching a file fails the test, because a message that is had as it travelled needs none of
  // its attachments separately.
  const all = deps({ fetchRaw: async () => answers.shift()!, fetchBytes: () => assert.fail() });
  assert.deepEqual(await saveAsEml(all, LETTER), { ok: true, path: join(folder, EML), raw: true });
  assert.deepEqual(saved(EML), bytes);
});

test('what the server does not give is put together again, and it is said what is missing', async () => {
  // A refusal and an answer of no bytes are treated alike: neither gives a message worth writing.
  const refusals: FetchRawResult[] = [
    { ok: false, reason: 'offline' },
    { ok: true, bytes: Buffer.alloc(0) },
  ];
  // Both rounds write to the same path, so the second also replaces the file of the first.
  for (const refusal of refusals) {
    assert.deepEqual(await saveAsEml(deps({ fetchRaw: async () => refusal }), LETTER), {
      ok: true,
      path: join(folder, EML),
      partial: ['gone.txt'],
      reconstructed: true,
    });
    // "b25l" is "one" in base64, the content of the file that could be fetched. The mark for the
    // missing one has to follow it, in the order of the attachments.
    assert.match(saved(EML).toString(), /^MIME-Version: 1\.0\r\n[^]*\r\nb25l\r\n[^]*Unavailable: true/m);
  }
});

test('of a PDF it is said where it is', async () => {
  const path = join(folder, 'Plans_ 2030-31.pdf');
  assert.deepEqual(await savePdf(deps(), LETTER), { ok: true, path });
  assert.equal(readFileSync(path, 'utf8'), '%PDF');
});

/**
 * Rejects instead of answering with a refusal. The callers have to turn that into an answer of
 * their own and must not let it through to the page.
 */
const fails = () => Promise.reject(new Error('engine down'));
/**
 * Null is how a dialog says that the user chose nothing.
 */
const canceling = { showSaveDialog: async () => null, showOpenDialog: async () => null };
const broken = { showSaveDialog: fails, showOpenDialog: fails };
const canceled = { ok: false, reason: 'canceled', canceled: true };
const refused = (reason: string) => ({ ok: false, reason });

type Ask = (all: MessageExportIpcDeps, input: unknown) => Promise<unknown>;
/**
 * Each row holds a name, the function, its input, the changed dependencies and the exact answer.
 * The empty PDF conversation gets a broken dialog on purpose: had the dialog been opened, the
 * answer would be dialog_failed, so bad_payload shows that the input is checked first.
 */
const refusals: [name: string, ask: Ask, input: unknown, more: Partial<MessageExportIpcDeps>, answer: object][] = [
  ['.eml of nothing', saveAsEml, null, {}, refused('bad_payload')],
  ['.eml, cancelled', saveAsEml, LETTER, { dialog: canceling }, canceled],
  ['.eml without a dialog', saveAsEml, LETTER, { dialog: broken }, refused('dialog_failed')],
  ['.eml when the fetch breaks', saveAsEml, LETTER, { fetchRaw: fails }, refused('raw_fetch_failed')],
  ['.eml when a file breaks', saveAsEml, LETTER, { fetchBytes: fails }, refused('hydrate_failed')],
  ['PDF of an empty conversation', savePdf, { messages: [] }, { dialog: broken }, refused('bad_payload')],
  ['PDF, cancelled', savePdf, LETTER, { dialog: canceling }, canceled],
  ['source without a message', readRaw, { accountId: 'a' }, {}, refused('bad_payload')],
  ['source without an engine', readRaw, IDS, {}, refused('raw_unavailable')],
  ['source when the fetch breaks', readRaw, IDS, { fetchRaw: fails }, refused('engine down')],
  ['a file without its number', saveAttachmentAs, IDS, {}, refused('missing_fields')],
  [
    'a file, cancelled',
    saveAttachmentAs,
    { ...IDS, id: 'one', filename: '../a.txt' },
    { dialog: canceling },
    { ...refused('canceled'), filename: 'a.txt' },
  ],
  [
    'all files, cancelled',
    saveAllAttachmentsInto,
    LETTER,
    { dialog: canceling },
    { ok: false, saved: [], failed: [], canceled: true },
  ],
  [
    'all files of none',
    saveAllAttachmentsInto,
    IDS,
    {},
    { ok: false, saved: [], failed: [{ filename: '', reason: 'no_attachments' }] },
  ],
];
// The empty folder matters as much as the answer: a refusal must not leave a half-written or
// temporary file behind.
for (const [name, ask, input, more, answer] of refusals) {
  test(`${name}: refused, and nothing is written`, async () => {
    assert.deepEqual(await ask(deps(more), input), answer);
    assert.deepEqual(readdirSync(folder), []);
  });
}

test('a file goes where the user said, and under another name only beside what is there', async () => {
  // Lets the user choose the given name, whatever the program proposed.
  const into = (name: string) =>
    deps({ dialog: { ...canceling, showSaveDialog: async () => join(folder, name) }, joinPath: join });
  const request = { ...IDS, attachmentId: 'new', filename: 'plan.pdf' };
  writeFileSync(join(folder, 'plan.pdf'), 'old');
  // The dialog has already asked about replacing plan.pdf, so the old content gives way. The new
  // content is "new", the number of the attachment.
  assert.deepEqual(await saveAttachmentAs(into('plan.pdf'), request), {
    ok: true,
    path: join(folder, 'plan.pdf'),
    filename: 'plan.pdf',
  });
  assert.equal(String(saved('plan.pdf')), 'new');
  // A name that begins with a dot is the user's own here.
  assert.equal((await saveAttachmentAs(into('.plan'), request)).filename, '.plan');
  // The user chose "a:b.pdf", which is cleaned to "a_b.pdf". Nobody was asked about that second
  // name, so the file already there stays and the new one becomes "a_b (2).pdf".
  writeFileSync(join(folder, 'a_b.pdf'), 'old');
  const renamed = await saveAttachmentAs(into('a:b.pdf'), request);
  assert.equal(renamed.filename, 'a_b (2).pdf');
  assert.equal(String(saved('a_b.pdf')), 'old');
});

test('one file that fails does not stop the others, and none replaces another', async () => {
  // Fails for one file only, told by its content, and before anything is written. The code ENOSPC
  // is what becomes disk_full in the answer.
  const writeFile = (path: string, bytes: Uint8Array) => {
    if (String(bytes) === 'large') throw Object.assign(new Error('full'), { code: 'ENOSPC' });
    writeForOwner(path, bytes);
  };
  // All four ask for the same name, with a way out of the folder in front of it. "one" gets x.txt,
  // "gone" fails before it has a place, "large" fails at "x (2).txt", and since that name stays
  // free, "two" gets it.
  const attachments = ['one', 'gone', 'large', 'two'].map((attachmentId) => ({ attachmentId, filename: '../x.txt' }));
  assert.deepEqual(await saveAllAttachmentsInto(deps({ writeFile }), { ...IDS, attachments }), {
    ok: false,
    saved: [
      { path: join(folder, 'x.txt'), filename: 'x.txt' },
      { path: join(folder, 'x (2).txt'), filename: 'x (2).txt' },
    ],
    failed: [
      { filename: 'x.txt', reason: 'not_found' },
      { filename: 'x (2).txt', reason: 'disk_full' },
    ],
  });
  // Nothing is left of the two that failed.
  assert.deepEqual(readdirSync(folder).sort(), ['x (2).txt', 'x.txt']);
});

test('files of several messages are saved together', async () => {
  const fetchBytes: FetchAttachmentBytes = async ({ messageId }) => ({ ok: true, bytes: Buffer.from(messageId) });
  // The same number twice, in two messages. The first entry names its own message, the second
  // falls back on the "m" of the request, and the content shows which message was asked.
  const attachments = [{ attachmentId: '2', messageId: 'earlier' }, { attachmentId: '2' }];
  const request = { ...IDS, attachments: attachments.map((one) => ({ ...one, filename: 'plan.pdf' })) };
  assert.equal((await saveAllAttachmentsInto(deps({ fetchBytes }), request)).ok, true);
  assert.deepEqual(
    ['plan.pdf', 'plan (2).pdf'].map((name) => String(saved(name))),
    ['earlier', 'm'],
  );
});

test('all files saved into a home folder change nothing that is or leads out of it, and nothing that runs', async () => {
  const home = join(folder, 'home');
  mkdirSync(home);
  // The link points to a file that does not exist. A check that follows links would call x.txt
  // free, and writing there would create the file outside.
  symlinkSync(join(folder, 'outside'), join(home, 'x.txt'));
  const attachments = ['x.txt', '.bash_profile', 'x.txt'].map((filename, id) => ({ id: `${id}`, filename }));
  const all = deps({ dialog: { ...canceling, showOpenDialog: async () => [home] } });
  assert.equal((await saveAllAttachmentsInto(all, { ...IDS, attachments })).ok, true);
  // The link keeps its name and the two files are numbered past it. The name with a leading dot
  // gets an underscore in front, so no shell reads it at login.
  assert.deepEqual(readdirSync(home).sort(), ['_.bash_profile', 'x (2).txt', 'x (3).txt', 'x.txt']);
  assert.equal(existsSync(join(folder, 'outside')), false);
});

test('no export takes the place of what the program itself keeps', async () => {
  // The dialog is made to choose a file inside the program's own data folder, which the export
  // dialogs must refuse even though the user picked it.
  const store = join(folder, 'mail.sqlite');
  writeFileSync(store, 'all mail');
  const { desktop } = createFakeDesktop({ userData: folder });
  const dialogs = { ...desktop.dialogs, showSaveDialog: async () => store };
  const dialog = createExportDialogs(dialogs, () => undefined, { downloads: folder, userData: folder });
  assert.deepEqual(await saveAsEml(deps({ dialog }), LETTER), refused('own_file'));
  assert.equal(readFileSync(store, 'utf8'), 'all mail');
});

test('an attachment’s number leads to no other folder', async () => {
  // Without a filename the name is made from the number, so the number needs the same cleaning as
  // a name sent along with the mail.
  const result = await saveOneAttachment(deps(), { ...IDS, attachmentId: '/../up', targetDir: folder });
  assert.deepEqual(result, {
    ok: true,
    path: join(folder, 'attachment-_._up'),
    filename: 'attachment-_._up',
  });
});

test('files come from the engine, and from the cloud for a message that only the cloud has', async () => {
  // The two sources refuse with different reasons, so the reason tells which of them was asked. No
  // engine is there at all.
  const cloudFiles = {
    has: ({ messageId }: { messageId: string }) => messageId.includes('::msg:'),
    fetchBytes: async () => ({ ok: false, reason: 'no_jwt' }) as const,
  };
  const source = routeAttachmentBytes(() => undefined, cloudFiles);
  const ask = (messageId: string) => source({ accountId: 'platform:7', messageId, attachmentId: 'one' });
  assert.deepEqual([await ask('platform:7::msg:42'), await ask('m')], [refused('no_jwt'), refused('no_engine')]);
});

test('without what protects a file on the disk nothing is registered', () => {
  const { desktop, log } = createFakeDesktop({ userData: folder });
  // Takes away one dependency at a time. Each must be missed by name when registering, not later
  // when a file is being saved.
  for (const name of ['chmodFile', 'quarantineFile', 'platform']) {
    assert.throws(
      () =>
        registerMessageExportIpc(
          desktop.channels,
          { ...deps(), [name]: undefined },
          createSavesUnderWay(() => {}),
        ),
      new Error(`SEC-01: ${name} is required at message-export registration`),
    );
  }
  // The fake desktop noted nothing, so no channel was opened before the check failed.
  assert.deepEqual(log, []);
});

test('an earlier file stays whole when the new one cannot be written or marked', async () => {
  const path = join(folder, EML);
  writeFileSync(path, 'earlier');
  // Writes a part and then breaks, as a full disk does. Were the part written straight to the
  // chosen path, the earlier message would be lost.
  const writeFile = (to: string) => {
    writeFileSync(to, 'half');
    throw Object.assign(new Error('full'), { code: 'ENOSPC' });
  };
  assert.deepEqual(await saveAsEml(deps({ writeFile }), LETTER), refused('disk_full'));
  const unmarked = deps({ platform: 'darwin', quarantineFile: () => false });
  assert.deepEqual(await saveAsEml(unmarked, LETTER), refused('quarantine_failed'));
  // One check for both failures: the earlier content is intact, and no partial or unmarked file
  // lies beside it.
  assert.deepEqual([readdirSync(folder), String(saved(EML))], [[EML], 'earlier']);
  // The superuser may write in spite of the permission bits, so the refusal below could not be
  // brought about.
  if (process.getuid?.() === 0) return;
  // The folder can be read and entered but takes no new file. The bits are set back at the end so
  // that the folder can be removed.
  chmodSync(folder, 0o500);
  assert.deepEqual(await saveAsEml(deps(), LETTER), refused('no_permission'));
  chmodSync(folder, 0o700);
});
