/*
 * Runs the drafts service against a fake desktop, real files in a temporary folder and an engine
 * whose answers each test chooses. `setUp` wires these together and opens two windows, so that
 * tests can compare what one page is told or offered with what the other gets. The stubs for the
 * outbox and the cloud are plain objects that tests change midway, and the service reads them anew
 * at each call. Calling `create` again over the same folder stands for a restart. Checks go
 * through the channels or straight to the service, and then often to the files left on disk.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'vitest';
import { IPC } from '../../../bridge/channels.ts';
import type { PickAttachmentResult } from '../../../bridge/compose.ts';
import { STILL_ON_ITS_WAY } from '../../engine/notices.ts';
import type { ClientCommand } from '../../engine/commands.ts';
import type { EngineEvent } from '../../engine/events.ts';
import { MAX_ATTACHMENT_BYTES, stagedFileMark } from '../../shared/compose/stagedFiles.ts';
import { createFakeDesktop } from '../../runtime/fakeDesktop.ts';
import type { LetterState } from '../letters/letterRules.ts';
import { createLetters } from '../letters/letters.ts';
import type { MailEngine } from '../engine/mailEngine.ts';
import { buildMinimalRfc822 } from '../mailTools/agentDraft.ts';
import { createDrafts, type DraftsPorts } from './drafts.ts';
import { KEPT_DRAFTS_FOLDER, STAGED_FILES_FOLDER } from '../secrets/encryptedMail.ts';
import { draftOf, fileOf, testSeal } from './sampleDraft.ts';
import { createStagedFiles } from './stagedFiles.ts';

/**
 * `answer` plays the engine: it gets each command and returns the event that the service waits
 * for. The default `{}` is enough for tests that ask nothing of the engine.
 */
async function setUp(answer: (command: ClientCommand) => Partial<EngineEvent> = () => ({})) {
  const userData = mkdtempSync(join(tmpdir(), 'drafts-'));
  const fake = createFakeDesktop({ userData });
  const letters = createLetters({ windows: () => fake.desktop.windows(), wasHandedOver: () => true });
  const outbox: DraftsPorts['outbox'] = {
    noteVersion: () => {},
    versionOf: () => undefined,
    neededFiles: () => [],
  };
  const cloud = { owner: 'ann', mailboxes: [] as string[] };
  // Each call makes a service whose maps of versions, writers and owners are empty, over the same
  // folder. `letters` and `outbox` are shared with the earlier ones, so what these know outlives
  // such a restart.
  const create = () =>
    createDrafts({
      desktop: fake.desktop,
      engine: {
        storeKey: { sealFor: () => testSeal },
        supervisor: { nextRequestId: () => 1, sendCommand: async (command: ClientCommand) => answer(command) },
      } as unknown as MailEngine,
      // Accounts outside `acc:` count as not on this device. Tests use `gone` and `platform:a` for
      // that.
      hasAccount: (accountId) => accountId.startsWith('acc:'),
      isReadable: (accountId) => accountId.startsWith('acc:'),
      cloudOwner: () => cloud.owner,
      isOfCloudOwner: (accountId) => cloud.mailboxes.includes(accountId),
      cloudFiles: { has: () => false, fetchBytes: async () => ({ ok: false, reason: 'not_found' }) },
      files: createStagedFiles({ userData, seal: testSeal }),
      letters,
      outbox,
    });
  const drafts = create();
  drafts.registerChannels(fake.desktop.channels);
  // The order matters: the first window becomes `main` and the second `composer` below.
  for (const title of ['Tavren Mail', 'New message']) {
    await fake.desktop.createWindow({ title, backgroundColor: '', bridge: true });
  }
  const [main, composer] = fake.windows;
  const filesLeft = () => readdirSync(join(userData, STAGED_FILES_FOLDER)).length;
  return { ...fake, userData, cloud, drafts, create, letters, outbox, main: main!, composer: composer!, filesLeft };
}

const INVALID = { ok: false, reason: 'invalid_draft' };
const ENDED = { ok: false, reason: 'ended' };

test('each version reaches the other windows, and once a letter has ended nobody keeps or sees it again', async () => {
  const { drafts, letters, main, composer, call, filesLeft } = await setUp();
  const staged = (await call(IPC.composeStageFile, {
    name: 'a.txt',
    mime: '',
    bytes: new Uint8Array([65]).buffer,
  })) as PickAttachmentResult;
  const { sha256 } = staged.picked[0]!;
  const draft = draftOf('d-1', { attachments: [fileOf(sha256)] });
  assert.deepEqual(await drafts.keep(draft, main.window.contents), { ok: true });
  assert.deepEqual(await drafts.keep({ ...draft, to: 'x' }), INVALID);
  // Without this, `main` would be offered the second letter too, and the list below would hold
  // two.
  drafts.giveTo(composer.window.contents, 'in-a-window');
  await drafts.keep(draftOf('in-a-window', { accountId: 'acc:b' }), composer.window.contents);
  const offered = await drafts.listFor(main.window.contents);
  assert.deepEqual(offered, { ok: true, drafts: [draft], unreadable: 0 });
  const kinds = (pushes: [string, unknown][]) => pushes.map(([, news]) => (news as { draft: object }).draft);
  // A writer is not told of its own version. So `main` has heard of the composer's letter alone,
  // and the composer of `d-1` alone; the invalid version in between reached nobody.
  assert.deepEqual([kinds(main.pushes).length, kinds(composer.pushes)], [1, [draft]]);

  // It moved to another mailbox, and what the first one had was thrown away.
  letters.end('acc:b', 'd-1', 'discarded');
  // The stored letter now names `acc:a`, so the end in `acc:b` must not delete it: `removeEnded`
  // compares the accounts and stops.
  assert.deepEqual(await drafts.keep(draft), { ok: true });
  // Not awaited on purpose. `keep` passes its first check and is still writing when the letter
  // ends; the second check, after the write, turns the answer into `ended`.
  const late = drafts.keep({ ...draft, subject: 'late' });
  letters.end('acc:a', 'd-1', 'sent');
  assert.deepEqual([await late, await drafts.keep(draft)], [ENDED, ENDED]);
  await drafts.settled();
  // `settled` waits for writes of drafts, but nobody hands out the promise of the clean-up that
  // follows an end. The pause gives it time to delete the file.
  await new Promise((done) => setTimeout(done, 50));
  assert.deepEqual([await call(IPC.composeKeptDrafts), filesLeft()], [{ ok: true, drafts: [], unreadable: 0 }, 0]);
  const ended = { kind: 'ended', accountId: 'acc:a', draftId: 'd-1', how: 'sent' };
  for (const { pushes } of [main, composer]) assert.deepEqual(pushes.at(-1), [IPC.composeDraftNews, ended]);
});

test('a letter in a window of its own is offered to that one alone until it closes, also while it waits in the outbox', async () => {
  const { drafts, letters, main, composer } = await setUp();
  // Gives the number of letters offered to `main` and to `composer`, in that order: [0, 1] means
  // that only the composer gets it.
  const offered = async () => {
    const answers = await Promise.all([main, composer].map(({ window }) => drafts.listFor(window.contents)));
    return answers.map((answer) => answer.ok && answer.drafts.length);
  };
  await drafts.keep(draftOf('d-1'));
  const giveBack = drafts.giveTo(composer.window.contents, 'd-1');
  assert.deepEqual(await offered(), [0, 1]);
  let state: LetterState | undefined = 'in_outbox';
  // For the page that has the letter to itself, only an ended state takes it away. Waiting in the
  // outbox does not, so the composer still gets it.
  letters.lookIn(() => state);
  assert.deepEqual(await offered(), [0, 1]);
  // Nobody knows whether it was sent.
  state = undefined;
  await drafts.markSending('acc:a', 'd-1');
  assert.deepEqual(await offered(), [0, 1]);
  // The mark has to go first. A letter that may have been sent is not offered as unsent, so
  // `giveBack` alone would not bring it to `main`.
  await drafts.kept.unmarkSending('d-1');
  giveBack();
  assert.deepEqual(await offered(), [1, 1]);
});

test('a letter for a mailbox in the cloud is offered to its writer alone, also when it was open as they signed out', async () => {
  const { drafts, cloud, main } = await setUp();
  // Sets the shared owner before it asks, so calls must run one after another. The array below
  // awaits each in turn; with `Promise.all` they would overwrite each other's owner.
  const offered = async (owner: string) => {
    cloud.owner = owner;
    const answer = await drafts.listFor(main.window.contents);
    return answer.ok && answer.drafts.map(({ draftId }) => draftId);
  };
  const draft = draftOf('d-1', { accountId: 'platform:7' });
  await drafts.keep(draft);
  cloud.owner = '';
  // Nobody is signed in now, but `keep` still remembers `ann` from the first version and stores
  // her with this one too. Had it asked only for the current owner, the letter would have lost its
  // writer.
  await drafts.keep({ ...draft, savedAt: draft.savedAt + 1 });
  assert.deepEqual([await offered(''), await offered('paul'), await offered('ann')], [[], [], ['d-1']]);
  // The name of the owner no longer matches, but the mailbox is among those of whoever is signed
  // in, and that is enough.
  cloud.mailboxes = ['platform:7'];
  assert.deepEqual(await offered('ann, by another sign-in'), ['d-1']);
});

test('a letter that may have been sent is offered again only once it was written on', async () => {
  const { drafts, create, letters } = await setUp();
  // Asks a new service each time, so the answer comes from what lies on disk, as after a restart,
  // and not from the maps of the first one.
  const offered = async () => {
    const answer = await create().kept.list();
    return answer.ok && answer.drafts.length;
  };
  const draft = draftOf('d-1');
  await drafts.keep(draft);
  const stop = letters.begin('acc:a', 'd-1', 'leaving');
  await drafts.markSending('acc:a', 'd-1');
  // Saved again while it leaves, with the same revision: these are the words that may have
  // arrived, so the mark stays.
  await drafts.keep({ ...draft, savedAt: draft.savedAt + 1 });
  assert.equal(await offered(), 0);
  stop();
  // The letter has stopped leaving, yet the revision is still the one noted by `markSending`. A
  // later save time alone does not show that anybody wrote on it.
  await drafts.keep({ ...draft, serverSavedAt: draft.savedAt });
  assert.equal(await offered(), 0);
  // Now both conditions hold: the revision is one above the marked one, and the letter is not
  // leaving. `keep` takes the mark off, and the count goes from 0 to 1.
  await drafts.keep({ ...draft, subject: 'again', revision: draft.revision + 1 });
  assert.equal(await offered(), 1);
});

test('files of a letter that went over into another one stay; those of a removed mailbox go', async () => {
  const { drafts, userData, call, filesLeft } = await setUp();
  const stage = async (text: string) => {
    const staged = await drafts.files.stage('a.txt', 'text/plain', Buffer.from(text));
    return staged.ok ? staged.file.sha256 : '';
  };
  const [taken, own] = [await stage('taken'), await stage('own')];
  await drafts.keep(draftOf('d-1', { attachments: [fileOf(taken)] }));
  await drafts.keep(draftOf('d-2', { attachments: [fileOf(own)] }));
  await drafts.keep(draftOf('d-3', { accountId: 'acc:b' }));
  // Forgetting removes the record of `d-1` but leaves its file, since another letter may have
  // taken it over. Removing the mailbox next deletes `d-2` together with its file. What remains is
  // the file `taken` and the record of `d-3`.
  await call(IPC.composeForgetDraft, 'd-1');
  await drafts.forgetAccount('acc:a');
  assert.deepEqual([filesLeft(), readdirSync(join(userData, KEPT_DRAFTS_FOLDER)).length], [1, 1]);
  // The mark stands in a letter for the bytes of a file. Filling it in proves that the file can
  // still be read and not just that something lies in the folder.
  const mark = `\r\n\r\n${stagedFileMark(taken)}\r\n`;
  assert.equal(String(await drafts.files.fill(mark)), `\r\n\r\n${btoa('taken')}\r\n`);
});

test('a letter that is written when its mailbox is removed stays with its files, and can be kept on', async () => {
  const { drafts, main, filesLeft } = await setUp();
  const staged = await drafts.files.stage('a.txt', 'text/plain', Buffer.from('A'));
  const draft = draftOf('d-1', { accountId: 'gone', attachments: [fileOf(staged.ok ? staged.file.sha256 : '')] });
  // Passing the page as writer is what saves the letter: `forgetAccount` skips letters whose last
  // writer is a page that still exists. `gone` is also no known account, which `keep` does not
  // mind.
  await drafts.keep(draft, main.window.contents);
  await drafts.forgetAccount('gone');
  const written = { ...draft, subject: 'Written on' };
  assert.deepEqual(await drafts.keep(written, main.window.contents), { ok: true });
  assert.deepEqual([await drafts.kept.find('d-1'), filesLeft()], [written, 1]);
});

test('a letter in the outbox is not offered as unsent, its files stay, and what was written since is offered', async () => {
  const { drafts, create, letters, outbox, main, filesLeft } = await setUp();
  const staged = await drafts.files.stage('a.txt', 'text/plain', Buffer.from('A'));
  const sha256 = staged.ok ? staged.file.sha256 : '';
  const draft = draftOf('d-1', { attachments: [fileOf(sha256)] });
  await drafts.keep(draft);
  let isChanged = false;
  // Plays an outbox that holds `d-1` until it hears of another revision. `noteVersion` below flips
  // the flag, and from then on the letter has no state there and counts as unsent.
  letters.lookIn((accountId, draftId) => (accountId + draftId === 'acc:ad-1' && !isChanged ? 'in_outbox' : undefined));
  outbox.noteVersion = (_accountId, _draftId, version) => void (isChanged = version !== draft.revision);
  outbox.neededFiles = () => [sha256];
  const offered = async () => {
    const answer = await drafts.listFor(main.window.contents);
    return answer.ok && answer.drafts.length;
  };
  assert.equal(await offered(), 0);
  // A later save time with the same revision leaves `isChanged` false, so the letter stays hidden.
  // One revision more, below, brings it back.
  await drafts.keep({ ...draft, savedAt: draft.savedAt + 1 });
  assert.equal(await offered(), 0);
  await drafts.keep({ ...draft, revision: draft.revision + 1 });
  assert.equal(await offered(), 1);

  // The record goes, but the outbox still names the file, so `removeEnded` must leave it on disk.
  letters.end('acc:a', 'd-1', 'discarded');
  await drafts.settled();
  await new Promise((done) => setTimeout(done, 50));
  // A file that is needed stays, and so does one of which nobody can say, for `undefined` ends the
  // sweep early. Only the empty list lets it go. Each round needs a new service, because a sweep
  // spares what is younger than its own start, and the first service started before the file was
  // staged.
  for (const needed of [[sha256], undefined, []]) {
    outbox.neededFiles = () => needed;
    await create().sweep();
    assert.equal(filesLeft(), needed?.length === 0 ? 0 : 1);
  }
});

test('files and drafts come from the engine past the page; what takes long is asked for again', async () => {
  let asked = 0;
  const base64 = (text: string) => ({ ok: true, data_base64: btoa(text), size_bytes: text.length });
  const { call, drafts } = await setUp((command) => {
    if (command.command === 'export_raw_message') {
      const isThere = command.message_id === 'm';
      return {
        event: 'raw_message_result',
        ...(isThere
          ? base64('Subject: Kites\r\nMessage-ID: <tavren-draft-id.d-1@x>\r\n\r\nfly')
          : { ok: false, error: 'offline: nobody there' }),
      };
    }
    const { attachment_id } = command as { attachment_id: string };
    // Only attachment `2` raises the counter. It is told to wait at the first and second request
    // and gets its bytes at the third, so the test passes only if the service asks again.
    if (attachment_id === '2' && ++asked < 3) {
      return { event: 'attachment_result', ok: false, error: STILL_ON_ITS_WAY };
    }
    const found = attachment_id === '9' ? { ok: false, error: 'not_found' } : base64(`file ${attachment_id}`);
    return { event: 'attachment_result', ...found };
  });
  const files = ['2', '9', '3'].map((attachmentId) => ({ attachmentId, filename: `${attachmentId}.pdf`, mime: '' }));
  const staged = await call(IPC.composeStageMessageFiles, { accountId: 'acc:a', messageId: 'm', files });
  // The answer follows the order of the request, though `2` arrives late, because each result is
  // stored at its index. `9` was not found and leaves no gap. The types come from the names, as
  // the request had none.
  assert.deepEqual(
    (staged as { attachmentId: string; fileName: string; mimeType: string }[]).map((file) => [
      file.attachmentId,
      file.fileName,
      file.mimeType,
    ]),
    [
      ['2', '2.pdf', 'application/pdf'],
      ['3', '3.pdf', 'application/pdf'],
    ],
  );
  // Gives the subject on success, otherwise the reason and the error as a pair.
  const read = async (accountId: string, messageId: string) => {
    const answer = await call(IPC.composeReadSavedDraft, { accountId, messageId });
    const { ok, draft, reason, error } = answer as Record<string, unknown> & { draft?: { subject: string } };
    return ok ? draft?.subject : [reason, error];
  };
  assert.equal(await read('acc:a', 'm'), 'Kites');
  // Another window writes it, and its mailbox has not heard of the last words.
  const savedAt = Date.now() + 5;
  // `serverSavedAt` lies before `savedAt`, which tells that the mailbox lacks the last words. The
  // kept version is also not older than the fetched one, so it is the one that opens.
  await drafts.keep(draftOf('d-1', { subject: 'Kites fly', savedAt, serverSavedAt: savedAt - 1 }));
  assert.equal(await read('acc:a', 'm'), 'Kites fly');
  assert.deepEqual(await read('acc:a', 'x'), ['unreadable', 'offline: nobody there']);
  // Refused before the engine is asked, since `hasAccount` does not know this account.
  assert.equal((await read('platform:a', 'm'))![0], 'account_unknown');
});

test('an agent’s draft that a person opens to write on is the same letter, and no longer the agent’s', async () => {
  const source = buildMinimalRfc822({ subject: 'Lunch', body: 'Noon?' }, 'tavren-draft-1');
  const raw = { event: 'raw_message_result', ok: true, data_base64: Buffer.from(source).toString('base64') } as const;
  const { drafts, letters, outbox } = await setUp(() => raw);
  // The outbox knows version 7 of this letter. The opened draft has to carry on from there, or its
  // later revisions could not be told from those that the outbox has seen.
  outbox.versionOf = (_accountId, draftId) => (draftId === 'tavren-draft-1' ? 7 : undefined);
  const isTaken = () => letters.isTakenFromAgent('acc:a', 'tavren-draft-1');
  assert.equal(isTaken(), false);
  const opened = await drafts.readSavedDraft('acc:a', 'm1');
  assert.ok(opened.ok);
  assert.deepEqual([opened.draft.draftId, opened.draft.revision], ['tavren-draft-1', 7]);
  // Or the agent would send other words than those that the person reads.
  assert.equal(isTaken(), true);
});

test('the picker says why a file was left out, takes a cancel for one, and a failure for none', async () => {
  const { desktop, userData, call } = await setUp();
  const at = (name: string, content: string | Buffer) => {
    writeFileSync(join(userData, name), content);
    return join(userData, name);
  };
  // One file for each outcome: `gone.txt` is never written, `none.txt` has no bytes, and `big.zip`
  // is one byte over the limit. `b.png` holds plain text and still counts as a picture, because
  // the type is taken from the name.
  const paths = [
    at('Plan.PDF', '%PDF-1.7'),
    join(userData, 'gone.txt'),
    at('none.txt', ''),
    at('big.zip', Buffer.alloc(MAX_ATTACHMENT_BYTES + 1)),
    at('b.png', 'text'),
  ];
  const dialog = (answer: () => Promise<string[] | null>) => (desktop.dialogs.showOpenDialog = answer);
  dialog(async () => paths);
  const chosen = (await call(IPC.composePickAttachment)) as object[];
  // Picking only names the files; each is then staged by a call of its own. `Promise.all` keeps
  // the order of the paths, which both lists below rely on.
  const taken = await Promise.all(
    chosen.map((file) => call(IPC.composeStageFile, file) as Promise<PickAttachmentResult>),
  );
  const picked = taken.flatMap((one) => one.picked);
  const dropped = taken.flatMap((one) => one.dropped);
  assert.deepEqual(
    picked.map(({ fileName, mimeType, sizeBytes }) => [fileName, mimeType, sizeBytes]),
    [
      ['Plan.PDF', 'application/pdf', 8],
      ['b.png', 'image/png', 4],
    ],
  );
  assert.deepEqual(dropped, [
    { name: 'gone.txt', reason: 'unreadable' },
    { name: 'none.txt', reason: 'empty' },
    { name: 'big.zip', reason: 'oversize' },
  ]);
  // A closed dialog may answer with nothing or with an empty list. Both reach the page as `null`.
  for (const answer of [null, []]) {
    dialog(async () => answer);
    assert.equal(await call(IPC.composePickAttachment), null);
  }
  // A dialog that fails must reject and not answer `null`, or the page would take the failure for
  // a cancel.
  dialog(() => Promise.reject(new Error('no display')));
  await assert.rejects(call(IPC.composePickAttachment), { name: 'PickAttachmentDialogError', message: 'no display' });
});
