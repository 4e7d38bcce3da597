/*
 * Runs `createDomainLetters` against a real outbox, real letter states and a real folder on disk,
 * with only the posting to Resend replaced by a function. A restart is played by calling `start`
 * again on the same folder, so whatever the second instance knows must have been written down by
 * the first. The cases follow a letter through its possible ends: sent, refused, lost without an
 * answer, or stopped before it was posted. What they guard throughout is that a letter which may
 * have left isn't posted a second time.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'vitest';
import { IPC } from '../../../bridge/channels.ts';
import type { DomainSendComposeResult } from '../../../bridge/domainSend.ts';
import { testSeal } from '../drafts/sampleDraft.ts';
import { acquireEraseSendBarrier, releaseEraseSendBarrier } from '../letters/eraseSendBarrier.ts';
import { createLetters } from '../letters/letters.ts';
import { createOutbox } from '../outbox/outbox.ts';
import { buildPersistentStore, type SettingsFile } from '../settings/persistentStore.ts';
import { createDomainLetters, DOMAIN_LETTERS_FOLDER, type SendFromDomain } from './domainLetters.ts';

const LETTER = {
  accountId: 'acc:a',
  draftId: 'd',
  from: 'nora@harbour.example',
  to: ['bo@two.example'],
  cc: [],
  bcc: [],
  reply_to: [],
  subject: 'Boats',
  html: null,
  text: 'Two boats.',
  attachmentCount: 0,
};

/**
 * Builds new objects in memory over `userData`; two calls with one folder share nothing but its
 * files. `settings` can be replaced to make writes fail.
 */
function start(userData: string, wasHandedOver = false, settings = buildPersistentStore(userData)) {
  const letters = createLetters({ windows: () => [], wasHandedOver: () => wasHandedOver });
  const outbox = createOutbox({
    userData,
    settings,
    seal: testSeal,
    letters,
    isInTrash: () => false,
    cloudOwner: () => '',
    isOfCloudOwner: () => false,
    cloudAddressOf: () => undefined,
    cloudMailboxAt: () => undefined,
    // Letters from a domain must not move or forget drafts through the outbox, so a call to this
    // or to `forgetDraft` fails the test.
    moveDrafts: () => assert.fail(),
    cloudObstacle: () => undefined,
    fillStagedFiles: async (text) => text,
    forgetDraft: () => assert.fail(),
    dropConsent: () => {},
  });
  const leave = createDomainLetters({ userData, letters, outbox });
  const channels = new Map<string, (...args: unknown[]) => unknown>();
  // Collects the handlers by channel name, so that `ask` can call them as a page would, with an
  // empty object in place of the event.
  outbox.registerChannels({ handle: (name: string, handler: never) => channels.set(name, handler) } as never);
  const ask = (name: string, ...args: unknown[]) => channels.get(name)!({}, ...args);
  const stateOf = () => letters.stateOf('acc:a', 'd');
  const waiting = () => outbox.list().map(({ subject, status, rail }) => [subject, status, rail]);
  return { ask, leave, letters, outbox, stateOf, waiting };
}

const SENT: DomainSendComposeResult = { ok: true, sendId: 's', receipt: { id: 'r', status: 'submitted' } };
const LOST: DomainSendComposeResult = { ok: false, error: 'no answer', outcome: 'unknown' };
/**
 * Given as the sender wherever `leave` has to refuse before it posts.
 */
const never = () => assert.fail('it was posted again');
/**
 * Asks `mayLeave` first, as a real sender must, which puts the letter on record in the outbox. If
 * that is denied, it gives up with 'stopped'.
 */
const posting =
  (result: DomainSendComposeResult): SendFromDomain =>
  async (mayLeave) =>
    (await mayLeave()) ? result : { ok: false, error: 'stopped' };

test('a letter that has left is not sent again, also after a restart', async () => {
  const userData = mkdtempSync(join(tmpdir(), 'domain-letters-'));
  const { leave, stateOf, waiting } = start(userData);
  // Not awaited: `leave` runs without a pause up to the call of this function, so the letter is
  // already 'leaving' when the second attempt starts.
  const underWay = leave(LETTER, async () => {
    assert.equal(stateOf(), 'leaving');
    return SENT;
  });
  const second = await leave(LETTER, never);
  assert.match(second.ok ? '' : second.error, /already being sent/);
  // The entries are worked out from left to right, so the state is read only after the first send
  // has ended.
  assert.deepEqual([await underWay, stateOf(), waiting()], [SENT, 'sent', []]);
  const later = start(userData);
  // Memory is new here, so 'sent' can only come from the mark in the folder.
  assert.equal(later.stateOf(), 'sent');
  const again = await later.leave(LETTER, never);
  assert.match(again.ok ? '' : again.error, /already sent/);
  // Without a draft id there is nothing to mark or look up, and the letter is refused.
  assert.equal((await leave({ ...LETTER, draftId: '' }, never)).ok, false);
});

test('one that left as the disk filled up is not in doubt, also after a restart', async () => {
  const userData = mkdtempSync(join(tmpdir(), 'domain-letters-'));
  const file = buildPersistentStore(userData);
  let isFull = false;
  const settings: SettingsFile = {
    ...file,
    set(key, value) {
      if (isFull) throw new Error('ENOSPC');
      file.set(key, value);
    },
  };
  const { leave, stateOf, waiting } = start(userData, false, settings);
  await leave(LETTER, async (mayLeave) => {
    // The record is written while there is still room, and from here on the settings throw on
    // every write. The mark must manage with the renaming of a file that was prepared before.
    isFull = await mayLeave();
    return SENT;
  });
  assert.deepEqual([stateOf(), waiting()], ['sent', []]);
  const later = start(userData);
  assert.deepEqual([later.stateOf(), later.waiting()], ['sent', []]);
});

test('one whose mark can’t be written stays in the outbox, and is not sent again either', async () => {
  const userData = mkdtempSync(join(tmpdir(), 'domain-letters-'));
  // A file where the folder should be makes `mkdirSync` fail, so no mark can be prepared.
  writeFileSync(join(userData, DOMAIN_LETTERS_FOLDER), 'in the way');
  // The writer still hears that the letter was sent. Only the record stays behind as uncertain,
  // and it is what blocks another send after the restart.
  assert.equal(await start(userData).leave(LETTER, posting(SENT)), SENT);
  assert.equal(start(userData).stateOf(), 'unanswered');
});

test.for<[what: string, die: boolean]>([
  ['whose answer was lost', false],
  ['with which the program died', true],
])('a letter %s stays in the outbox until its writer settles it, whatever is written on its draft', async ([, die]) => {
  const userData = mkdtempSync(join(tmpdir(), 'domain-letters-'));
  const first = start(userData);
  // The sender never ends, so neither the mark nor the settling is reached. `mayLeave` does its
  // work before `leave` first waits, so the record exists even though nothing is awaited here.
  if (die) void first.leave(LETTER, (mayLeave) => mayLeave().then(() => new Promise(() => {})));
  else await first.leave(LETTER, posting(LOST));
  const { ask, leave, letters, outbox, stateOf, waiting } = start(userData);
  // Stands for a draft saved after the letter went out; a newer version must not lift the doubt.
  outbox.noteVersion('acc:a', 'd', Date.now() + 1);
  assert.deepEqual([stateOf(), waiting()], ['unanswered', [['Boats', 'uncertain', 'resend']]]);
  // The doubt forbids sending but not keeping, so the writer can go on saving the draft.
  assert.deepEqual(
    [letters.refusalOf('send', 'acc:a', 'd'), letters.refusalOf('keep', 'acc:a', 'd')],
    ['unanswered', undefined],
  );
  const refused = await leave(LETTER, never);
  assert.match(refused.ok ? '' : refused.error, /may already have left/);
  // The record's id is 'domain:d', so word from the platform about an operation 'd' must not
  // settle it.
  assert.deepEqual(outbox.completeRequest({ source: 'outbox', rail: 'platform', operationId: 'd' }), {
    ok: false,
    reason: 'not_in_outbox',
  });

  // All local mail was erased, or its mailbox removed, and the draft comes back from its server.
  outbox.clear();
  outbox.forgetAccount('acc:a');
  assert.deepEqual([stateOf(), waiting().length], ['unanswered', 1]);
  // The letter went over to another mailbox.
  letters.end('acc:a', 'd', 'discarded');
  assert.equal(waiting().length, 1);
  // Removing the entry by hand is the writer's decision. The draft is 'written' again, for a new
  // instance too, and could be sent once more.
  ask(IPC.outboxRemove, outbox.list()[0]!.id);
  assert.deepEqual([start(userData).stateOf(), waiting()], ['written', []]);
});

test('a letter that Resend refused is written on, and what waited in the outbox still waits', async () => {
  const { ask, leave, stateOf, waiting } = start(mkdtempSync(join(tmpdir(), 'domain-letters-')));
  const refuse = posting({ ok: false, error: 'quota' });
  await leave(LETTER, refuse);
  assert.deepEqual([stateOf(), waiting()], ['written', []]);
  const { accountId, draftId, to, subject } = LETTER;
  // Queued under the bare draft id, while the record of a domain send has the prefix 'domain:'.
  // The two can therefore exist side by side for one draft.
  const item = { id: draftId, accountId, draftId, to, subject, rail: 'native', rfc822: 'x', idempotencyKey: draftId };
  await ask(IPC.outboxEnqueue, item);
  await leave(LETTER, refuse);
  assert.deepEqual([stateOf(), waiting()], ['in_outbox', [['Boats', 'queued', 'native']]]);
  await leave(LETTER, posting(LOST));
  // With the doubtful record removed, the older entry comes back as 'held' and not 'queued': the
  // letter may have left already, so it must not go out by itself.
  ask(IPC.outboxRemove, `domain:${draftId}`);
  assert.deepEqual(waiting(), [['Boats', 'held', 'native']]);
  // Once the letter has left from the domain, the entry that waited for the mailbox goes too, or
  // the letter would be sent twice.
  await leave(LETTER, posting(SENT));
  assert.deepEqual([stateOf(), waiting()], ['sent', []]);
});

test('nothing is posted of a letter that its mailbox sends or may have sent, during an erase, or without a record', async () => {
  const open = (wasHandedOver?: boolean) => start(mkdtempSync(join(tmpdir(), 'domain-letters-')), wasHandedOver);
  const scheduled = open();
  scheduled.letters.schedule('acc:a', 'd');
  const later = await scheduled.leave(LETTER, never);
  assert.match(later.ok ? '' : later.error, /scheduled to be sent later/);
  const handedOver = await open(true).leave(LETTER, never);
  // If the send had succeeded, the left side would be true and the comparison would fail.
  assert.equal(handedOver.ok || handedOver.refusal, 'may_have_left');
  acquireEraseSendBarrier();
  const erasing = await open().leave(LETTER, never);
  // The barrier is shared by the whole module, so it is lifted before the next case starts.
  releaseEraseSendBarrier();
  assert.match(erasing.ok ? '' : erasing.error, /being erased; nothing was sent$/);
  // With 101 addresses in cc the outbox declines the record and `mayLeave` gives false. The sender
  // then answers 'stopped', which `leave` replaces by its own words about the outbox.
  const cc = Array.from({ length: 101 }, (_, index) => `a${index}@two.example`);
  const unrecorded = await open().leave({ ...LETTER, cc }, posting(SENT));
  assert.match(unrecorded.ok ? '' : unrecorded.error, /^Nothing was sent: the Outbox can’t keep/);
});
