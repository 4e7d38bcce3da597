/*
 * Plays pages that hold letters about to be sent, and checks what a later start tells of them. The
 * tests build the real letters and sends, catch the channel handlers and call them with a page as
 * the sender, so a request takes the path it would take from a window. A crash is a second call of
 * start on the same folder: the holders are lost with the first instance, while the marks on the
 * disk stay. The clock stands at NOW, so the order and age of marks come from armedAt alone.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'vitest';
import { IPC } from '../../../bridge/channels.ts';
import type { PendingSendRecord, PendingSendsResult } from '../../../bridge/outbox.ts';
import type { ChannelEvent } from '../../runtime/desktop.ts';
import { createFakeDesktop, createFakeWindow } from '../../runtime/fakeDesktop.ts';
import { createLetters } from '../letters/letters.ts';
import { PENDING_SENDS_FOLDER } from '../secrets/encryptedMail.ts';
import { createPendingSends, PENDING_SEND_MAX_AGE_MS } from './pendingSends.ts';
import { testSeal } from './sampleDraft.ts';

const NOW = Date.UTC(2030, 0, 7, 12);

/**
 * Without arguments it makes a fresh folder. Given the folder of an earlier call it acts as the
 * next start of the program, and reader is whoever is then signed in to the cloud.
 */
function start(userData = mkdtempSync(join(tmpdir(), 'pending-')), reader = 'ann') {
  const { desktop } = createFakeDesktop({ userData });
  const handlers = new Map<string, (event: ChannelEvent, ...args: unknown[]) => unknown>();
  const letters = createLetters({ windows: () => [], wasHandedOver: () => undefined });
  letters.end('acc:a', 'sent', 'sent');
  // The letter with the id queued counts as lying in the outbox, so listSurvivors drops its mark
  // and leaves the telling to the outbox.
  letters.lookIn((_accountId, id) => (id === 'queued' ? 'in_outbox' : undefined));
  const sends = createPendingSends({
    userData,
    seal: testSeal,
    letters,
    now: () => NOW,
    cloudOwner: () => reader,
    isOfCloudOwner: () => false,
  });
  sends.registerChannels({ ...desktop.channels, handle: (name, handler) => handlers.set(name, handler) });
  const windowOf = () => {
    const { window, emitFromPage } = createFakeWindow();
    // The sender is the page of this very window. keep and forget compare it by identity with the
    // holder, so two calls of windowOf are two rivals.
    const ask = (channel: string, ...args: unknown[]) =>
      handlers.get(channel)!({ sender: window.contents } as ChannelEvent, ...args);
    return {
      page: window.contents,
      emitFromPage,
      keep: (id: string, change: Partial<PendingSendRecord> = {}) => {
        const record = { id, accountId: 'acc:a', to: ['bo@x.example'], subject: 'Boats', armedAt: NOW, dueAt: NOW + 1 };
        return ask(IPC.composeKeepPendingSend, { ...record, status: 'pending', ...change });
      },
      // Gives false when the listing failed, so that a failure is not taken for an empty list.
      survivors: () => {
        const answer = ask(IPC.composePendingSends) as PendingSendsResult;
        return answer.ok && answer.records.map(({ id, status }) => `${id} ${status}`);
      },
      forget: (id: string) => ask(IPC.composeForgetPendingSend, id),
    };
  };
  return { sends, userData, windowOf };
}

const OK = { ok: true };
const refused = (reason: string) => ({ ok: false, reason });

test('what a crash interrupted in a mailbox of the cloud is told to its writer alone', () => {
  const { userData, windowOf } = start();
  windowOf().keep('here');
  windowOf().keep('cloud', { accountId: 'platform:1' });
  // The three starts read the same folder one after another. Ann comes last and still finds her
  // letter, because a mark that belongs to somebody else is passed over and not removed.
  const told = ['', 'bob', 'ann'].map((reader) => start(userData, reader).windowOf().survivors());
  // Both marks have the same armedAt, so their order says nothing and the ids are sorted first.
  assert.deepEqual(
    told.map((ids) => ids && ids.sort()),
    [['here pending'], ['here pending'], ['cloud pending', 'here pending']],
  );
});

test('one window holds a letter at a time, and what it does is no matter for a banner', async () => {
  const { sends, windowOf } = start();
  const [main, other] = [windowOf(), windowOf()];
  assert.deepEqual([main.keep('a'), other.keep('a'), main.keep('sent')], [OK, refused('held'), refused('ended')]);
  assert.deepEqual(main.keep('../a'), refused('invalid_record'));
  // The elements are evaluated from left to right: nothing is leaving, then the page's own second
  // keep turns the letter to firing, then one is leaving.
  assert.deepEqual([sends.isAnyFiring(), main.keep('a', { status: 'firing' }), sends.isAnyFiring()], [false, OK, true]);
  // A held letter is no survivor, not even for the page that holds it.
  assert.deepEqual([other.survivors(), main.survivors()], [[], []]);
  other.forget('a');
  assert.deepEqual(other.keep('a'), refused('held'), 'no other window lets go of it');

  // The page is loaded again: nothing of it counts down any more.
  await main.emitFromPage('load-started');
  // The reload released the holder but left the mark, so the letter is listed with its last
  // status, firing, although nothing is leaving any more.
  assert.deepEqual([main.survivors(), sends.isAnyFiring()], [['a firing'], false]);
  // Whoever is asked anew has decided about what is left of it.
  assert.deepEqual([other.keep('a'), main.survivors()], [OK, []]);
});

test('a full disk costs the notice after a crash, and no question before it', () => {
  const { sends, userData, windowOf } = start();
  // A plain file where the folder belongs makes the write of a mark fail.
  writeFileSync(join(userData, PENDING_SENDS_FOLDER), 'no folder');
  const { page, keep } = windowOf();
  assert.deepEqual(keep('a'), refused('not_written'));
  // keep takes hold of the letter before it writes, so heldBy finds it even though the answer was
  // not_written.
  assert.deepEqual(
    sends.heldBy([page]).map(({ id }) => id),
    ['a'],
  );
});

test('after a crash each interrupted send is told until it is dismissed, and one that never began may begin anew', () => {
  const { userData, windowOf } = start();
  const before = windowOf();
  before.keep('counting', { armedAt: NOW - 2 });
  before.keep('leaving', { status: 'firing', armedAt: NOW - 1 });
  before.keep('queued', { status: 'firing' });
  // One millisecond past the limit. Age is judged when the marks are listed, so keep still takes
  // it.
  before.keep('ancient', { armedAt: NOW - PENDING_SEND_MAX_AGE_MS - 1 });
  writeFileSync(join(userData, PENDING_SENDS_FOLDER, `.${'0'.repeat(40)}.half.tmp`), 'x');

  const after = start(userData).windowOf();
  // Asked twice, since listing must not use a notice up. The newest armedAt comes first: NOW - 1
  // before NOW - 2.
  for (let times = 0; times < 2; times++) assert.deepEqual(after.survivors(), ['leaving firing', 'counting pending']);
  // Four marks and one half-written file were there. The queued, the ancient and the half-written
  // one are gone, which leaves two.
  assert.equal(readdirSync(join(userData, PENDING_SENDS_FOLDER)).length, 2);
  assert.deepEqual(after.keep('counting'), OK);
  after.forget('leaving');
  // The mark of counting is still on the disk, but a page holds it again. The one of leaving had
  // no holder, so any page could dismiss it.
  assert.deepEqual(after.survivors(), []);
});
