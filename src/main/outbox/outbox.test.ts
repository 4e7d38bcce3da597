/*
 * Runs the outbox on real temporary folders, with the real settings store and the real record of
 * letters, while the other ports give fixed answers. Each test gets its outbox from open() and
 * drives it mostly through the channel handlers that pages call. A second open() on the same
 * folder plays a restart: what is on disk stays, and what was held in memory is gone. Time is a
 * number that tests move by hand, so waiting periods pass at once. The last test also starts a
 * process of its own and kills it while it writes.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { mkdtempSync, readdirSync, readFileSync, statSync, writeFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { test } from 'vitest';
import { IPC } from '../../../bridge/channels.ts';
import type { OutboxEnqueueResult, OutboxItem } from '../../../bridge/outbox.ts';
import { stagedFileMark } from '../../shared/compose/stagedFiles.ts';
import type { Channels } from '../channels/channels.ts';
import { testSeal } from '../drafts/sampleDraft.ts';
import { acquireEraseSendBarrier, releaseEraseSendBarrier } from '../letters/eraseSendBarrier.ts';
import { createLetters, type LettersPorts } from '../letters/letters.ts';
import { OUTBOX_LETTERS_FOLDER } from '../secrets/encryptedMail.ts';
import { buildPersistentStore, type SettingsFile } from '../settings/persistentStore.ts';
import { createOutbox, type OutboxPorts } from './outbox.ts';
import { MAX_OUTBOX_ITEMS, MAX_RECIPIENTS } from './outboxItem.ts';

const HOUR_MS = 60 * 60 * 1000;
const FILE = 'f'.repeat(64);
/**
 * The fillStagedFiles port in open() answers null for a text that names this file, as for a staged
 * file that is no longer there.
 */
const GONE = '0'.repeat(64);
const newFolder = () => mkdtempSync(join(tmpdir(), 'outbox-'));
const messageOf = (subject: string, file = FILE) =>
  `Bcc: bo@x.example\r\nSubject: ${subject}\r\n\r\n${stagedFileMark(file)}\r\n`;
/**
 * The id also serves as draft id and subject, so one word finds a letter everywhere. The change is
 * spread last and wins, also over the draft id.
 */
const letterOf = (id: string, change: object = {}) => ({
  id,
  rail: 'native',
  accountId: 'acc:a',
  draftId: id,
  rfc822: messageOf(id),
  to: [],
  cc: [],
  bcc: ['bo@x.example'],
  subject: id,
  idempotencyKey: 'key',
  ...change,
});

/**
 * Given the same userData, the next call sees the same settings file and sealed texts, but has its
 * own clock, letters and list of dropped consents.
 */
function open(
  userData = newFolder(),
  { wasHandedOver = () => false, wasTaken = () => false, ...ports }: Partial<OutboxPorts & LettersPorts> = {},
) {
  // By default the journal says for certain that nothing was handed over, so a native letter whose
  // send broke off goes back to queued. Tests about doubt pass their own answer.
  const letters = createLetters({ windows: () => [], wasHandedOver, wasTaken });
  // Gives every outbox one draft that has already ended; a letter with this draft id must be
  // refused.
  letters.end('acc:a', 'sent-before', 'sent');
  const clock = { now: 1000 };
  const dropped: string[] = [];
  const settings = ports.settings ?? buildPersistentStore(userData);
  const outbox = createOutbox({
    userData,
    seal: testSeal,
    letters,
    isInTrash: (_accountId, header) => header === '<thrown-away>',
    fillStagedFiles: async (text) => (text.includes(GONE) ? null : text),
    cloudAddressOf: () => undefined,
    cloudMailboxAt: () => undefined,
    // No test here links a mailbox again, so a call of this port is an error. The same goes for
    // forgetDraft below.
    moveDrafts: () => assert.fail(),
    cloudObstacle: () => undefined,
    cloudOwner: () => '',
    isOfCloudOwner: () => false,
    forgetDraft: () => assert.fail(),
    dropConsent: (id) => dropped.push(id),
    now: () => clock.now,
    ...ports,
    settings,
  });
  // The handlers are caught in a map, so a test calls the very functions that a page would reach.
  // Registering also sweeps the letters folder, so each open() cleans up as a start does.
  const handlers = new Map<string, (event: unknown, ...args: unknown[]) => unknown>();
  outbox.registerChannels({
    handle: (name: string, handler: never) => handlers.set(name, handler),
  } as never as Channels);
  // Some handlers throw at once instead of returning a promise. Being async, this function turns
  // that into a rejection, which assert.rejects needs.
  const call = async <Answer = OutboxItem[]>(channel: string, ...args: unknown[]) =>
    (await handlers.get(channel)!({}, ...args)) as Answer;
  return {
    outbox,
    letters,
    clock,
    dropped,
    settings,
    userData,
    list: () => call(IPC.outboxList),
    enqueue: (item: unknown) => call<OutboxEnqueueResult>(IPC.outboxEnqueue, item),
    update: (input: object) => call(IPC.outboxUpdateStatus, input),
    remove: (id: string) => call(IPC.outboxRemove, id),
    textsLeft: () => readdirSync(join(userData, OUTBOX_LETTERS_FOLDER)),
    // The mailbox, draft and text are wrong on purpose: for a letter from the outbox the answer
    // must take them from what lies there, and go by rail and operation id alone.
    ask: (operationId: string) =>
      outbox.completeRequest({
        rail: 'native',
        source: 'outbox',
        operationId,
        accountId: 'x',
        draftId: 'x',
        rfc822: '',
      }),
  };
}

const idsOf = (items: OutboxItem[]) => items.map(({ id }) => id);

test('a letter waits whole and sealed, is named by its id, and leaves nothing behind', async () => {
  const { enqueue, clock, userData, settings } = open();
  // Status, attempts and token are not for a page to set. The record read back below begins as
  // queued with 0 attempts, and the token must not reach the settings.
  await enqueue({ ...letterOf('one'), status: 'failed', attempts: 7, intentToken: 'secret' });
  clock.now = 2000;
  await enqueue(letterOf('two'));
  // The same id replaces the letter that waits. The clock stands at 2000 by now, which is why
  // createdAt below is 2000 and not 1000.
  const { items } = await enqueue(letterOf('one', { rfc822: messageOf('changed'), fromIdentity: 'team@x.example' }));
  assert.deepEqual(idsOf(items).sort(), ['one', 'two']);

  const later = open(userData);
  const one = (await later.list()).find(({ id }) => id === 'one');
  // The list leaves rfc822 empty; the text comes out of its sealed file when a confirmation is
  // asked for, as the next step shows.
  assert.deepEqual(one, {
    ...letterOf('one'),
    rfc822: '',
    html: '',
    text: '',
    fromIdentity: 'team@x.example',
    inReplyTo: '',
    references: [],
    attachments: [],
    status: 'queued',
    createdAt: 2000,
    attempts: 0,
    nextAttemptAt: 0,
  });
  const asked = later.ask('one');
  assert.deepEqual(asked.ok && asked.request, {
    rail: 'native',
    source: 'outbox',
    operationId: 'one',
    accountId: 'acc:a',
    draftId: 'one',
    fromIdentity: 'team@x.example',
    rfc822: messageOf('changed'),
  });
  assert.deepEqual(later.ask('three'), { ok: false, reason: 'not_in_outbox' });
  // Both letters name the same staged file, and it is listed once for each of them.
  assert.deepEqual(later.outbox.neededFiles(), [FILE, FILE]);
  // The match heeds case: the field name "subject" may stand in the settings, but a header line of
  // the message may not.
  assert.doesNotMatch(JSON.stringify(settings.get('outbox.queue', [])), /secret|Subject:/);
  for (const name of later.textsLeft()) {
    const path = join(userData, OUTBOX_LETTERS_FOLDER, name);
    // Read as latin1, each byte becomes one character, so the search also works on sealed bytes
    // that are no valid UTF-8. Mode 0o600 lets nobody but the owner read the file.
    assert.deepEqual([statSync(path).mode & 0o777, readFileSync(path, 'latin1').includes('Subject')], [0o600, false]);
  }
  // Ending the letter takes its record and text out through letters.follow, without a call of
  // remove, so removing the other one leaves the list empty.
  later.letters.end('acc:a', 'one', 'sent');
  assert.deepEqual(idsOf(await later.remove('two')), []);
  assert.deepEqual(later.textsLeft(), []);
});

/**
 * One address more than the limit, the smallest list that must be refused.
 */
const many = Array.from({ length: MAX_RECIPIENTS + 1 }, (_, index) => `p${index}@x.example`);
test.for<[name: string, refused: string, change: object]>([
  ['without a mailbox', 'incomplete', { accountId: ' ' }],
  ['to nobody', 'incomplete', { bcc: [] }],
  ['with a recipient that is none', 'incomplete', { bcc: ['bo@x.example', 7] }],
  ['without its text', 'incomplete', { rfc822: '' }],
  ['to more people than can be kept', 'too_large', { to: many }],
  ['with a damaged file', 'attachments', { attachments: [{ filename: 'a.txt', base64: 'QQ==' }, { filename: 'b' }] }],
  ['whose file is gone', 'file_missing', { rfc822: messageOf('x', GONE) }],
  ['that was sent meanwhile', 'ended', { draftId: 'sent-before' }],
])('a letter %s is refused, and the one that waits stays', async ([, refused, change]) => {
  const { enqueue, ask, textsLeft } = open();
  await enqueue(letterOf('one'));
  // The refused letter has the id of the one that waits, so a replacement that wrote before it
  // checked would show here: one text must be left, and it must still open.
  const answer = await enqueue(letterOf('one', change));
  assert.deepEqual([answer.refused, idsOf(answer.items), textsLeft().length], [refused, ['one'], 1]);
  assert.ok(ask('one').ok);
});

test('a full outbox takes no new letter, and none of those that wait goes for it', async () => {
  const { settings, enqueue } = open();
  const waiting = Array.from({ length: MAX_OUTBOX_ITEMS }, (_, index) => letterOf(`w${index}`));
  // Puts the records straight into the settings, which spares filling the outbox letter by letter.
  settings.set('outbox.queue', waiting);
  const answer = await enqueue(letterOf('new'));
  assert.deepEqual([answer.refused, answer.items.length], ['full', MAX_OUTBOX_ITEMS]);
  // A letter whose id already waits takes no new place, so it is accepted even when the outbox is
  // full.
  assert.equal((await enqueue(letterOf('w0'))).refused, undefined);
});

test('what cannot be read is never shown as empty nor written over', async () => {
  const attempts = ({ list, enqueue, update, remove }: ReturnType<typeof open>) => [
    list(),
    enqueue(letterOf('one')),
    update({ id: 'one', status: 'queued' }),
    remove('one'),
  ];
  // Each of these is valid JSON but no list. The four calls must all fail, and the value must be
  // the same afterwards.
  for (const value of [{ one: 1 }, 'text', 7, null, true]) {
    const opened = open();
    opened.settings.set('outbox.queue', value);
    for (const attempt of attempts(opened)) await assert.rejects(attempt, /^OutboxUnreadableError: .*\(corrupt\): /);
    assert.deepEqual(opened.settings.get('outbox.queue', []), value);
  }
  const userData = newFolder();
  // Here the whole settings file breaks off in the middle. The settings store would look empty to
  // its readers, so the outbox asks for its state first and throws.
  writeFileSync(join(userData, 'tavren-mail-appearance.json'), '{"outbox.queue": [');
  const damaged = open(userData);
  for (const attempt of attempts(damaged)) await assert.rejects(attempt, /\(unreadable\): /);
  // Undefined says that nobody knows. An empty list would say that no staged file is needed any
  // more.
  assert.equal(damaged.outbox.neededFiles(), undefined);
});

test('a letter whose text is damaged or gone says so, instead of waiting for a network', async () => {
  const userData = newFolder();
  const { enqueue, ask, textsLeft, update, letters } = open(userData);
  await enqueue(letterOf('one'));
  const path = join(userData, OUTBOX_LETTERS_FOLDER, textsLeft()[0]!);
  // The order matters: first the sealed file is overwritten with bytes that can't be opened, then
  // it is removed. Both must give the same reason.
  for (const spoil of [() => writeFileSync(path, Buffer.alloc(300)), () => rmSync(path)]) {
    spoil();
    assert.deepEqual(ask('one'), { ok: false, reason: 'text_lost' });
  }
  await update({ id: 'one', status: 'failed', error: 'text_lost' });
  // A failed letter with text_lost no longer counts as lying in the outbox, so the state falls
  // back to that of a draft.
  assert.equal(letters.stateOf('acc:a', 'one'), 'written', 'its draft can be had back');
});

test('a record that nobody understands outlives every change, and so do texts that may be its own', async () => {
  const { settings, enqueue, remove, userData, textsLeft } = open();
  // One record has a shape that the outbox can't read, the other is no object at all. Both are
  // kept as they are and counted as letters in doubt.
  const strange = [{ id: 'newer', rail: 'native', letter: { place: 3 } }, 'text'];
  settings.set('outbox.queue', [strange[0], letterOf('one'), strange[1]]);
  await enqueue(letterOf('two'));
  await remove('one');
  // The readable letter now comes first, and the two strange records follow unchanged and in their
  // order.
  assert.deepEqual((settings.get('outbox.queue', []) as unknown[]).slice(1), strange);
  // No readable record names this file. The sweep in the next open() must still leave it, because
  // one of the unread records might; so two files are counted below.
  writeFileSync(join(userData, OUTBOX_LETTERS_FOLDER, 'of-the-newer'), '');
  const again = open(userData);
  assert.deepEqual(
    again.outbox.everyLetter().map(({ status }) => status),
    ['queued', 'uncertain', 'uncertain'],
  );
  assert.deepEqual(
    [idsOf(await again.list()), textsLeft().length, again.outbox.neededFiles()],
    [['two'], 2, undefined],
  );
});

test('each state keeps what belongs to it', async () => {
  const { enqueue, update } = open();
  await enqueue(letterOf('one'));
  // Each step builds on the one before. 4999.5 is stored as the whole number 5000 and stays until
  // a step names another time. Held without a reason keeps the old one, and the unknown status
  // "lost" doesn't even bring in its error. The 0 in the fifth step counts as a time, not as
  // absent. In the last one the reset wins over the bump: the count goes from 2 to 0 and the error
  // is cleared.
  const steps: [input: object, error: string | undefined, attempts: number, nextAttemptAt: number][] = [
    [{ status: 'sending', bumpAttempt: true, nextAttemptAt: 4999.5 }, undefined, 1, 5000],
    [{ status: 'failed', error: 'send_disabled', bumpAttempt: true }, 'send_disabled', 2, 5000],
    [{ status: 'held' }, 'send_disabled', 2, 5000],
    [{ status: 'lost', error: 'x' }, 'send_disabled', 2, 5000],
    [{ status: 'queued', error: 'network:offline', nextAttemptAt: 0 }, 'network:offline', 2, 0],
    [{ status: 'queued', resetAttempts: true, bumpAttempt: true }, undefined, 0, 0],
  ];
  for (const [input, ...expected] of steps) {
    const [item] = await update({ id: 'one', ...input });
    assert.deepEqual([item!.error, item!.attempts, item!.nextAttemptAt], expected, JSON.stringify(input));
  }
});

test('a letter whose sender died is sent again only if it certainly never left', async () => {
  const { userData, enqueue, outbox, list } = open();
  for (const id of ['left', 'stayed', 'unknown', 'waiting', 'taken']) {
    await enqueue(letterOf(id));
    if (id !== 'waiting') outbox.markSending('acc:a', id);
  }
  const statusOf = (items: OutboxItem[]) => Object.fromEntries(items.map(({ id, status }) => [id, status]));
  // In the same process the send was marked a moment ago, within the 90 seconds it is given to
  // begin, so it doesn't count as broken off.
  assert.equal(statusOf(await list())['left'], 'sending');

  // "unknown" is missing here, so the journal answers undefined. Only a clear false lets a letter
  // be tried again, so it ends as uncertain.
  const journal: Record<string, boolean | undefined> = { left: true, stayed: false, taken: true };
  const later = open(userData, {
    wasHandedOver: (_accountId, draftId) => journal[draftId],
    wasTaken: (_accountId, draftId) => draftId === 'taken',
  });
  // "taken" is absent: a native letter that the server is known to have taken has left, and list()
  // removes it instead of calling it uncertain.
  const decided = { left: 'uncertain', stayed: 'queued', unknown: 'uncertain', waiting: 'queued' };
  assert.deepEqual(statusOf(await later.list()), decided);

  // The window died, and the main process lives on.
  const alive = open(userData);
  const stop = alive.letters.begin('acc:a', 'stayed', 'leaving');
  await alive.update({ id: 'stayed', status: 'sending' });
  // An hour is far beyond the 90 seconds, so now nothing but the running send in letters keeps the
  // status. Once stop() ends that, the letter is broken off.
  alive.clock.now += HOUR_MS;
  assert.equal(statusOf(await alive.list())['stayed'], 'sending');
  stop();
  assert.equal(statusOf(await alive.list())['stayed'], 'queued');
});

test('an answer that another one has replaced never leaves, also where the new one is refused', async () => {
  const { outbox, enqueue, list, letters, ask } = open();
  await enqueue(letterOf('one'));
  const stop = letters.begin('acc:a', 'one', 'leaving');
  // False says that what is being sent was confirmed elsewhere. The waiting letter is outdated
  // first and then marked as sending, so when the send stops it falls to held and not to queued.
  outbox.markSending('acc:a', 'one', false);
  assert.equal((await list())[0]!.status, 'sending');
  stop();
  const [item] = await list();
  assert.deepEqual([item!.status, item!.error], ['held', 'draft_changed']);
  assert.deepEqual(ask('one'), { ok: false, reason: 'draft_changed' });
});

test('a letter that was written on since is not sent as it was, until it is confirmed anew', async () => {
  const { outbox, enqueue, update, list, ask, clock } = open();
  await enqueue(letterOf('one'));
  // The record was stored without a version, so it is measured by its createdAt: 1000 is not later
  // than 1000 and counts as the same, while 1001 below outdates it.
  outbox.noteVersion('acc:a', 'one', clock.now);
  assert.ok(ask('one').ok);
  outbox.noteVersion('acc:a', 'one', clock.now + 1);
  const [item] = await list();
  assert.deepEqual([item!.status, item!.error], ['held', 'draft_changed']);
  // An outdated letter no longer speaks for its draft, so the answer is the latest version noted,
  // 1001.
  assert.equal(outbox.versionOf('acc:a', 'one'), clock.now + 1);
  // Also one that was being tried just then.
  for (const status of ['sending', 'queued']) await update({ id: 'one', status, resetAttempts: true });
  const [again] = await list();
  assert.deepEqual([again!.status, again!.error], ['held', 'draft_changed']);
  assert.deepEqual(ask('one'), { ok: false, reason: 'draft_changed' });
  // Confirming anew replaces the outdated record and gives it version 1001, the latest one noted,
  // so it may be asked about again.
  await enqueue(letterOf('one', { rfc822: messageOf('changed') }));
  assert.ok(ask('one').ok);
  // Now it is written on in another mailbox.
  outbox.noteVersion('acc:b', 'one', clock.now);
  // Letters are looked up by draft id alone when a version is noted, so word from acc:b also
  // reaches the one waiting in acc:a.
  assert.deepEqual(ask('one'), { ok: false, reason: 'draft_changed' });
});

test('a letter whose draft was touched elsewhere stays to be seen, and nobody can have it wait again', async () => {
  const { outbox, enqueue, update, list, ask } = open();
  await enqueue(letterOf('one'));
  await update({ id: 'one', status: 'sending' });
  outbox.noteTouched('acc:a', 'one');
  // A reset normally clears the error, as the test of the states shows. Here the mark on the
  // letter outlasts it, and so does the reason.
  await update({ id: 'one', status: 'queued', resetAttempts: true });
  const [item] = await list();
  assert.deepEqual([item!.status, item!.error, ask('one').ok], ['held', 'draft_touched', false]);
});

test('who only looks at a waiting letter, in this run or a later one, has the version that waits', async () => {
  const { outbox, userData, enqueue } = open();
  await enqueue(letterOf('unkept'));
  // Noted before the letter is stored, so the version goes into its record. "unkept" has none, and
  // its createdAt of 1000 stands in for it.
  outbox.noteVersion('acc:a', 'kept', 5000);
  await enqueue(letterOf('kept'));
  const later = open(userData);
  for (const id of ['unkept', 'kept']) {
    // Hands each outbox the very version it gave out, as opening a letter without changing it
    // would. The later one has only the record to go by, its memory being empty.
    for (const { outbox: one } of [{ outbox }, later]) one.noteVersion('acc:a', id, one.versionOf('acc:a', id)!);
    assert.equal(later.letters.stateOf('acc:a', id), 'in_outbox');
  }
  assert.equal(later.outbox.versionOf('acc:b', 'kept'), undefined);
});

test('a clock that was set back keeps no old words waiting, and whoever changes or discards a letter takes the yes back', async () => {
  const { outbox, userData, enqueue, dropped, remove } = open();
  for (const id of ['one', 'two']) {
    outbox.noteVersion('acc:a', id, 5000);
    await enqueue(letterOf(id));
  }
  const later = open(userData);
  later.outbox.noteVersion('acc:a', 'one', 5000);
  const isWaiting = () => later.letters.stateOf('acc:a', 'one') === 'in_outbox';
  assert.ok(isWaiting());
  // Versions are compared for being equal, not for being newer: 400 differs from the 5000 in the
  // record, so the letter is outdated although the number is lower.
  later.outbox.noteVersion('acc:a', 'one', 400);
  assert.deepEqual([isWaiting(), later.dropped], [false, ['one']]);
  // Its old words are no way round that.
  const request = { rail: 'native', source: 'outbox', operationId: 'one', rfc822: messageOf('one') };
  // The request brings the old text along, but the answer goes by the record here.
  assert.deepEqual(later.outbox.completeRequest(request), { ok: false, reason: 'draft_changed' });
  await remove('two');
  assert.deepEqual(dropped, ['two']);
  const gone = outbox.completeRequest({ ...request, operationId: 'two' });
  assert.deepEqual(gone, { ok: false, reason: 'not_in_outbox' });
});

test('a letter whose draft lies in Trash stays, and says so', async () => {
  const { enqueue, ask, list } = open();
  // The Message-ID must stand among the headers, since the check for Trash looks for it there.
  await enqueue(letterOf('one', { rfc822: `Message-ID: <thrown-away>\r\n${messageOf('one')}` }));
  assert.deepEqual(ask('one'), { ok: false, reason: 'draft_changed' });
  // Asking has a lasting effect: the letter was marked on the way, so the list shows it as held as
  // well.
  const [item] = await list();
  assert.deepEqual([item!.status, item!.error], ['held', 'draft_changed']);
});

test('after a sign-out a letter of the cloud waits without its words, and only its writer has them again', async () => {
  let who = 'ann';
  // With isOfCloudOwner at false, the owner kept in the record when the letter was stored decides
  // alone who gets its words.
  const ports = { cloudOwner: () => who, isOfCloudOwner: () => false };
  const { userData, enqueue, update } = open(undefined, ports);
  await enqueue(letterOf('own'));
  await enqueue(letterOf('cloud', { rail: 'platform', accountId: 'platform:1', subject: 'Boats' }));
  // Puts an address into the error, which must be withheld like the other words.
  await update({ id: 'cloud', status: 'queued', error: 'bo@x.example is unknown' });
  const seen: Record<string, string[]> = {};
  // The loop assigns the outer variable that the cloudOwner port reads, so each round opens the
  // same folder with someone else signed in.
  for (who of ['', 'bob', 'ann']) {
    const { list, update: touch, remove } = open(userData, ports);
    // Whatever a page asks for, it is told no more, and changes nothing.
    const id = who === 'ann' ? 'none' : 'cloud';
    // Ann may change her own letter, so her round names an id that doesn't exist. The other rounds
    // aim at the real one and must get the same list back each time.
    const answers = [await list(), await touch({ id, status: 'held' }), await remove(id)];
    const told = answers.map((items) =>
      items.map((item) => [item.id, item.status, /Boats|bo@/.test(JSON.stringify(item))].join(' ')),
    );
    assert.deepEqual([told[1], told[2]], [told[0], told[0]]);
    seen[who] = told[0]!.sort();
  }
  const withoutWords = ['cloud queued false', 'own queued true'];
  // Ann comes last, so finding her letter queued and with its words also proves that the rounds
  // before her removed nothing.
  assert.deepEqual(seen, { '': withoutWords, bob: withoutWords, ann: ['cloud queued true', 'own queued true'] });
});

test('a full disk changes nothing: the earlier letter is still whole, and one that has left is not in doubt', async () => {
  const userData = newFolder();
  const file = buildPersistentStore(userData);
  let isFull = false;
  const settings: SettingsFile = {
    ...file,
    // Only writing the settings fails. Reading them and writing sealed texts go on, so a
    // replacement can fail halfway, after its text was stored.
    set(key, value) {
      if (isFull) throw new Error('ENOSPC');
      file.set(key, value);
    },
  };
  const { enqueue, remove, ask, textsLeft, letters, list } = open(userData, { settings, wasHandedOver: () => true });
  await enqueue(letterOf('one'));
  isFull = true;
  await assert.rejects(enqueue(letterOf('one', { rfc822: messageOf('changed') })), /ENOSPC/);
  await assert.rejects(remove('one'), /ENOSPC/);
  const asked = ask('one');
  // One text is left and it is the earlier one: the text of the failed replacement was taken away
  // again.
  assert.deepEqual([asked.ok && (asked.request as OutboxItem).rfc822, textsLeft().length], [messageOf('one'), 1]);
  letters.end('acc:a', 'one', 'sent');
  // The record can't be removed yet, but the letter is known as sent, so list() hides it. Its text
  // stays until the first list() after the disk has room again.
  assert.deepEqual([await list(), textsLeft().length], [[], 1]);
  isFull = false;
  assert.deepEqual([await list(), textsLeft().length], [[], 0]);
});

test('while all mail is erased nothing changes, and then everything is gone', async () => {
  const { enqueue, update, remove, list, outbox, textsLeft } = open();
  await enqueue(letterOf('one'));
  acquireEraseSendBarrier();
  try {
    // All three calls begin while the barrier is held, and each must be turned away before it
    // changes anything.
    const changes = [enqueue(letterOf('two')), update({ id: 'one', status: 'failed' }), remove('one')];
    for (const change of changes) await assert.rejects(change, { name: 'EraseSendRefusedError' });
    // Reading goes on behind the barrier, because list() then skips its own cleaning up.
    assert.deepEqual(idsOf(await list()), ['one']);
    // The one change that gets through, as it is part of the erasing.
    outbox.clear();
  } finally {
    // The barrier is shared by the whole module, so it must be lifted even when a check fails, or
    // the tests after this one would be refused too.
    releaseEraseSendBarrier();
  }
  assert.deepEqual([await list(), textsLeft()], [[], []]);
});

test('after a kill at any moment every letter is there of which its writer heard, once and whole', async () => {
  for (const lifeMs of [3, 17, 40]) {
    const userData = newFolder();
    // A script given with -e has no file of its own to resolve relative paths from, so it gets
    // full URLs, quoted as string literals.
    const at = (path: string) => JSON.stringify(new URL(path, import.meta.url).href);
    // A number is printed after enqueue has returned, so each one read is a letter whose writer
    // was told that it is kept. The timer at the end keeps the process alive, so that the kill
    // ends it even when all 399 are written.
    const script = `
      import { OutboxStore } from ${at('./outboxStore.ts')};
      import { createSealedFolder } from ${at('../secrets/sealedFolder.ts')};
      import { testSeal } from ${at('../drafts/sampleDraft.ts')};
      import { buildPersistentStore } from ${at('../settings/persistentStore.ts')};
      const [, userData, letter] = process.argv;
      const letters = createSealedFolder(userData + '/${OUTBOX_LETTERS_FOLDER}', testSeal);
      const store = new OutboxStore(buildPersistentStore(userData), letters);
      for (let count = 1; count < 400; count++) {
        store.enqueue({ ...JSON.parse(letter), id: 'l' + count, draftId: 'l' + count });
        process.stdout.write(count + '\\n');
      }
      setInterval(() => {}, 1000);`;
    const args = ['--input-type=module', '-e', script, userData, JSON.stringify(letterOf('x'))];
    const writer = spawn(process.execPath, args, { stdio: ['ignore', 'pipe', 'inherit'] });
    let heard = 0;
    for await (const line of createInterface(writer.stdout)) {
      // The time runs from the first number, not from the start of the process, so a slow start
      // can't lead to a kill before any letter is stored.
      if (heard === 0) setTimeout(() => writer.kill('SIGKILL'), lifeMs);
      heard = Number(line);
    }
    const { list, ask, textsLeft } = open(userData);
    const ids = idsOf(await list());
    // More letters than numbers are fine: the kill may fall between storing a letter and printing
    // its number. Fewer would mean a lost letter, and a repeated id one that is kept twice.
    assert.ok(heard > 0 && ids.length >= heard && new Set(ids).size === ids.length, `${ids.length} of ${heard}`);
    assert.ok(ids.every((id) => ask(id).ok));
    // open() has swept the folder, so a text whose record was not written before the kill is gone,
    // and one file is left for each letter.
    assert.equal(textsLeft().length, ids.length);
  }
}, 30_000);
