/*
 * Presses the erase button through the same channel as a window, with a fake desktop and stubs for
 * everything that holds mail. `setUp` builds the ports from a small description of the world, in
 * which a case names only what differs from a quiet computer. The refusals let the user say yes
 * and expect the erase to stop before the engine is touched. The last test says no and looks at
 * the question itself, with its counts.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, test } from 'vitest';
import { IPC } from '../../../bridge/channels.ts';
import type { ClientCommand } from '../../engine/commands.ts';
import type { EngineEvent } from '../../engine/events.ts';
import { createFakeDesktop } from '../../runtime/fakeDesktop.ts';
import type { ComposerDraftSnapshot } from '../../shared/compose/draftSnapshot.ts';
import { draftOf } from '../drafts/sampleDraft.ts';
import { createMailErase, type MailErasePorts } from './mailErase.ts';

let folder = '';
beforeEach(() => void (folder = mkdtempSync(join(tmpdir(), 'mail-erase-'))));
afterEach(() => rmSync(folder, { recursive: true }));

/**
 * Only "scheduled" counts as a letter for later. "sending" refuses the erase, and "uncertain" does
 * neither.
 */
const letter = (draft_id: string, state = 'scheduled') => ({ account_id: 'acc:me', draft_id, state });

interface World {
  /**
   * A function, so that a case can make the reading itself fail.
   */
  outbox?: () => { status: string; accountId?: string; draftId?: string }[];
  isLeaving?: boolean;
  isFiring?: boolean;
  scheduled?: ReturnType<typeof letter>[];
  /** The letters that are open, or no answer from their window. */
  roll?: () => { accountId: string; draftId: string }[];
  /** Letters on the disk. */
  kept?: ComposerDraftSnapshot[];
  /**
   * The index of the button: 0 is "Cancel" and 1 is "Erase".
   */
  answer?: number;
}

/**
 * The user says yes unless told otherwise, so a refusal comes from the erase and not from the
 * dialog.
 */
function setUp({ outbox = () => [], scheduled = [], roll = () => [], kept = [], answer = 1, ...world }: World) {
  const fake = createFakeDesktop({ userData: folder, answer: () => answer });
  const deeds: string[] = [];
  const supervisor = {
    status: () => ({ phase: 'running' }),
    nextRequestId: () => 1,
    async sendCommand({ command }: ClientCommand): Promise<EngineEvent> {
      if (command === 'list_scheduled_sends') {
        return { event: 'scheduled_sends', request_id: 1, sends: scheduled as never };
      }
      // The engine reports four drafts, three of which the last test also has in a window, on the
      // schedule or in the outbox. Only "closed" is known from here alone.
      const drafts = ['open', 'later', 'waiting', 'closed'].map((id) => letter(id));
      return {
        event: 'only_here',
        request_id: 1,
        imported_messages: 1200,
        imported_into_cloud: 40,
        waiting_changes: 1,
        drafts,
      };
    },
    // Stopping is the first thing an erase changes, and files are deleted only after it. An empty
    // list of deeds therefore also means that no file went.
    stop: () => void deeds.push('stop'),
  };
  createMailErase({
    desktop: fake.desktop,
    engine: { supervisor, storePath: join(folder, 'mail.db') } as unknown as MailErasePorts['engine'],
    reader: { close() {}, reopen() {} },
    semanticSearch: { vectorPath: join(folder, 'vectors.db'), async close() {}, async reopen() {} },
    letters: { isAnyLeaving: () => world.isLeaving === true, hearSchedule() {} },
    pendingSends: { isAnyFiring: () => world.isFiring === true, clear() {} },
    outbox: { list: outbox as never, clear() {} },
    drafts: {
      // Being async, it turns a throw of `roll` into a rejected promise, as from a window that
      // does not answer.
      callRoll: async () => roll() as never,
      async clear() {},
      kept: { list: async () => ({ ok: true, drafts: kept, unreadable: 0 }) },
    },
    forgetConversation() {},
    clearPictures: async () => true,
    clearCopies() {},
    clearCrashReports() {},
    forgetSyncTimes() {},
    storedSignIns: () => 'readable',
    publish() {},
  }).registerChannels(fake.desktop.channels);
  return { ...fake, deeds, erase: () => fake.call(IPC.eraseLocalMailData) };
}

const IN_PROGRESS = 'A send is in progress. Local mail was not erased. Wait until it finishes, then try again.';
/**
 * Gives a function that throws when called, not when the table is built.
 */
const fail = (reason: string) => () => {
  throw new Error(reason);
};

/**
 * In the last two cases the question still appears, since the count takes what it cannot read as
 * empty. Only the check after the yes refuses, with these words.
 */
const refusals: { name: string; world: World; error: string }[] = [
  {
    name: 'a letter of the outbox is being sent',
    world: { outbox: () => [{ status: 'sending' }] },
    error: IN_PROGRESS,
  },
  { name: 'a letter is being handed over', world: { isLeaving: true }, error: IN_PROGRESS },
  { name: 'the time to undo is just over', world: { isFiring: true }, error: IN_PROGRESS },
  { name: 'a letter for later is leaving', world: { scheduled: [letter('d', 'sending')] }, error: IN_PROGRESS },
  {
    name: 'nobody can say what lies in the outbox',
    world: { outbox: fail('no JSON') },
    error: 'The send outbox could not be read, so local mail was not erased. no JSON',
  },
  {
    name: 'a window does not say what is written there',
    world: { roll: fail('hangs') },
    error: 'Composer drafts could not be read, so local mail was not erased.',
  },
];

for (const { name, world, error } of refusals) {
  test(`nothing is stopped or erased while ${name}`, async () => {
    const { erase, deeds } = setUp(world);
    // `canceled` is false although nothing was erased: true is kept for a user who said no.
    assert.deepEqual(await erase(), { ok: false, canceled: false, error, removedCount: 0 });
    assert.deepEqual(deeds, []);
  });
}

test('the question names what exists nowhere else, a no changes nothing, and there is one erase at a time', async () => {
  const { erase, deeds, boxes } = setUp({
    // Both count for the Outbox, also the one that names no draft.
    outbox: () => [{ status: 'queued', accountId: 'acc:me', draftId: 'waiting' }, { status: 'held' }],
    scheduled: [letter('later'), letter('left', 'uncertain')],
    roll: () => [{ accountId: 'acc:me', draftId: 'open' }],
    kept: [
      draftOf('open', { accountId: 'acc:me' }),
      draftOf('left by a crash', { accountId: 'acc:me' }),
      draftOf('waiting', { accountId: 'acc:me' }),
      draftOf('saved', { accountId: 'acc:me', savedAt: 1, serverSavedAt: 1 }),
    ],
    answer: 0,
  });
  // The second call comes while the first is still busy, and must neither wait for it nor ask a
  // second time.
  const [first, second] = await Promise.all([erase(), erase()]);
  assert.deepEqual(first, { ok: false, canceled: true, removedCount: 0 });
  assert.deepEqual(second, {
    ok: false,
    canceled: false,
    error: 'Local mail is being erased already.',
    removedCount: 0,
  });
  // One dialog for two calls, and the engine was not stopped for a question that got a no.
  assert.deepEqual([deeds, boxes.length], [[], 1]);
  // The two drafts are "left by a crash" and "closed". "saved" drops out because the server has
  // its latest state (1 is not less than 1), and "open", "later" and "waiting" because they are
  // known elsewhere. Of the two letters for later only the "scheduled" one counts. The 40 messages
  // imported into the cloud are not named.
  assert.deepEqual(boxes[0]!.detail!.match(/(?<=• ).*/g), [
    '2 messages in the Outbox',
    '1 message that was to be sent later',
    '1,200 imported messages',
    '2 drafts that your mail server has not got yet',
    '1 change that your mail server has not got yet',
  ]);
});
