/*
 * Plays a mail window and its user against the farewell, to pin down when a window may close or
 * the program may quit. The pending sends, letters and saves under way are real; the desktop, the
 * window and the message boxes are fakes. A test feeds letter states in as the page would, starts
 * `mayClose` or `mayQuit` without awaiting it, and yields with `turn` so that the promise chain
 * gets as far as its next box. It then answers by button index or changes the letter, and awaits
 * the verdict last. Awaiting earlier would hang wherever a box still needs its answer.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate as turn } from 'node:timers/promises';
import { test } from 'vitest';
import type { DraftNews } from '../../../bridge/compose.ts';
import { IPC } from '../../../bridge/channels.ts';
import type { ChannelEvent, MessageBoxOptions, MessageBoxResult, PageContents } from '../../runtime/desktop.ts';
import { createFakeDesktop, createFakeWindow } from '../../runtime/fakeDesktop.ts';
import type { ExportDialogs } from '../export/exportDialogs.ts';
import type { FilesBeingSaved } from '../../../bridge/export.ts';
import { createSavesUnderWay } from '../export/savesUnderWay.ts';
import { createLetters } from '../letters/letters.ts';
import { createFarewell } from './farewell.ts';
import { createPendingSends } from './pendingSends.ts';
import { testSeal } from './sampleDraft.ts';

/** A window that holds a letter, and a user who is asked. */
function start() {
  const userData = mkdtempSync(join(tmpdir(), 'farewell-'));
  // Collects what the pending sends register, so that `keep` can call a handler directly with a
  // sender of its choice, without real channels.
  const handlers = new Map<string, (event: ChannelEvent, ...args: unknown[]) => unknown>();
  const letters = createLetters({ windows: () => [], wasHandedOver: () => undefined });
  const sends = createPendingSends({
    userData,
    seal: testSeal,
    letters,
    cloudOwner: () => '',
    isOfCloudOwner: () => false,
  });
  const { desktop } = createFakeDesktop({ userData });
  sends.registerChannels({ ...desktop.channels, handle: (name, handler) => handlers.set(name, handler) });
  const { window, pushes } = createFakeWindow();
  // The script hands out this very array, so names that a test pushes later show up at the next
  // attempt to close.
  const unsaved: string[] = [];
  const page: PageContents = Object.assign(window.contents, { runScript: async () => unsaved });
  const boxes: { options: MessageBoxOptions; answer(response: number): void }[] = [];
  const told: FilesBeingSaved[] = [];
  // Each report of the saves lands here in order, so a test can check the first and the latest
  // one.
  const saves = createSavesUnderWay((files) => told.push(files));
  const farewell = createFarewell({
    pendingSends: sends,
    saves,
    quitsWithWindow: () => false,
    shortWaitMs: 20,
    async showBox(options) {
      const { promise, resolve } = Promise.withResolvers<MessageBoxResult>();
      const answer = (response: number) => resolve({ response, checkboxChecked: false });
      // A withdrawn box answers with its cancel button. The farewell looks at the signal before
      // the response, so this counts as no answer rather than as Cancel. The promise settles once,
      // so a later `answer` changes nothing.
      options.signal?.addEventListener('abort', () => answer(options.cancelId));
      boxes.push({ options, answer });
      return promise;
    },
  });
  const letter = { accountId: 'acc:a', to: [], armedAt: Date.now(), dueAt: Date.now() };
  return {
    boxes,
    saves,
    told,
    unsaved,
    // Reads the pushes of the first window unless others are passed, since every page is told only
    // about its own letters.
    decisions: (asked = pushes) => asked.map(([, news]) => (news as DraftNews & { kind: 'decided' }).how),
    mayClose: () => farewell.mayClose(page),
    mayQuit: (...others: PageContents[]) => farewell.mayQuit([page, ...others]),
    keep: (status: 'pending' | 'firing', id = 'one', subject = 'Boats', sender = page) =>
      handlers.get(IPC.composeKeepPendingSend)!({ sender } as ChannelEvent, { ...letter, id, subject, status }),
    // Plays the end of a letter in the page. A firing letter that is forgotten without having been
    // ended as sent counts as failed, and one that was still pending counts as taken back.
    leave(isSent: boolean, id = 'one') {
      if (isSent) letters.end('acc:a', id, 'sent');
      sends.forget(id);
    },
  };
}

test('a window without such a letter closes, and one with it asks once, however often it is closed', async () => {
  const { boxes, decisions, keep, mayClose, leave } = start();
  assert.equal(await mayClose(), true);
  keep('pending');
  // The second call gets the promise of the first, which is why one box and one answer settle
  // both.
  const answers = [mayClose(), mayClose()];
  await turn();
  assert.deepEqual([boxes.length, boxes[0]?.options.message], [1, '“Boats” has not been sent yet.']);
  boxes[0]!.answer(0);
  assert.deepEqual([await Promise.all(answers), decisions()], [[false, false], []]);

  const undone = mayClose();
  await turn();
  boxes[1]!.answer(1);
  await turn();
  // The decision alone does not close the window: the farewell waits until the page has dropped
  // the letter, which is played here.
  leave(false);
  assert.deepEqual([await undone, decisions()], [true, ['undo']]);

  // It begins to leave as the user says no: nothing may close over that.
  keep('pending');
  const late = mayClose();
  await turn();
  boxes[2]!.answer(1);
  await turn();
  // The no was given while the letter was pending, but it fires before the page obeys. The
  // farewell finds it firing after the change and refuses to close.
  keep('firing');
  assert.equal(await late, false);
});

test('what nobody has saved is asked about before the letters, which wait when its writer stays', async () => {
  const { boxes, decisions, keep, mayClose, unsaved } = start();
  keep('pending');
  unsaved.push('Regatta');
  const stay = mayClose();
  await turn();
  assert.deepEqual(boxes[0]?.options.message, '“Regatta” has not been saved.');
  // Button 0 cancels at the first stage, so the letters are not even looked at: one box in total
  // and no decision pushed.
  boxes[0].answer(0);
  assert.deepEqual([await stay, boxes.length, decisions()], [false, 1, []]);

  const leave = mayClose();
  await turn();
  boxes[1]!.answer(1);
  await turn();
  assert.equal(boxes[2]?.options.message, '“Boats” has not been sent yet.');
  boxes[2].answer(0);
  assert.equal(await leave, false);
});

// Both cases take the same path, pending to firing to forgotten, and differ only in whether the
// letter was recorded as sent. The end comes within the short wait, so the box about letters on
// their way does not open.
for (const [isSent, name] of [
  [true, 'a letter that is sent first closes the window then'],
  [false, 'a letter that could not be sent keeps the window, which says why'],
] as const) {
  test(name, async () => {
    const { boxes, decisions, keep, mayClose, leave } = start();
    keep('pending');
    const answer = mayClose();
    await turn();
    boxes[0]!.answer(2);
    await turn();
    keep('firing');
    await turn();
    leave(isSent);
    assert.deepEqual([await answer, decisions(), boxes.length], [isSent, ['send'], 1]);
  });
}

test('a question that the letter has overtaken goes away, and a send that takes long may be left', async () => {
  const { boxes, keep, mayClose, leave } = start();
  keep('pending');
  const answer = mayClose();
  await turn();
  keep('firing');
  // The first box is withdrawn as soon as the letter fires, but the second opens only after the
  // short wait of 20 ms, so a fixed number of turns would not do.
  while (boxes.length < 2) await turn();
  assert.equal(boxes[0]!.options.signal?.aborted, true);
  assert.equal(boxes[1]!.options.message, '“Boats” is being sent.');
  boxes[1]!.answer(0);
  assert.equal(await answer, false);

  // The letter is firing already, so the question about pending letters is skipped and the one
  // about leaving comes straight after the wait.
  const impatient = mayClose();
  while (boxes.length < 3) await turn();
  boxes[2]!.answer(1);
  assert.equal(await impatient, true);

  const patient = mayClose();
  while (boxes.length < 4) await turn();
  // Nobody answers the fourth box: the letter's arrival withdraws it, and the verdict true takes
  // the place of an answer.
  leave(true);
  assert.equal(await patient, true);
});

/** Three letters count down, and the window is to close. */
async function startWithThree() {
  const set = start();
  for (const [id, subject] of [
    ['one', 'Boats'],
    ['two', 'Kites'],
    ['three', ' '],
  ] as const) {
    set.keep('pending', id, subject);
  }
  const answer = set.mayClose();
  await turn();
  return { ...set, answer };
}

test('one question names all letters of a window, and its answer holds for all that still wait', async () => {
  const { answer, boxes, decisions, keep, leave } = await startWithThree();
  // The detail starts with an explaining sentence, which is cut off here. A blank line and one
  // line per letter follow, and a blank subject gets a substitute name.
  const { message, detail } = boxes[0]!.options;
  assert.deepEqual(
    [message, detail?.split('\n').slice(1)],
    ['3 messages were about to be sent.', ['', '“Boats”', '“Kites”', '“(no subject)”']],
  );
  // The first goes by itself, and the question stands.
  keep('firing');
  await turn();
  // The question is withdrawn only once all three have changed. One has, so two are left for the
  // answer, and two decisions are pushed instead of three.
  assert.equal(boxes[0]!.options.signal?.aborted, false);
  boxes[0]!.answer(2);
  await turn();
  assert.deepEqual(decisions(), ['send', 'send']);
  for (const id of ['two', 'three']) keep('firing', id);
  await turn();
  for (const id of ['one', 'two', 'three']) leave(true, id);
  assert.deepEqual([await answer, boxes.length], [true, 1]);
});

test('none is stopped in silence: one that had left before the no keeps the window, the others are taken back', async () => {
  const { answer, boxes, decisions, keep, leave, mayClose } = await startWithThree();
  keep('firing');
  await turn();
  leave(true);
  // The answer comes after the first letter was sent. Two are undone, yet the result is false
  // because one of those asked about has left. The next attempt finds nothing held and closes
  // without a box.
  boxes[0]!.answer(1);
  await turn();
  for (const id of ['two', 'three']) leave(false, id);
  assert.deepEqual([await answer, decisions()], [false, ['undo', 'undo']]);
  assert.equal(await mayClose(), true);
});

test('the question goes when all have gone, and a letter that could not be sent keeps the window at once', async () => {
  const { answer, boxes, keep, leave } = await startWithThree();
  for (const id of ['one', 'two', 'three']) keep('firing', id);
  while (boxes.length < 2) await turn();
  const [held, leaving] = boxes.map(({ options }) => options);
  assert.deepEqual([held!.signal?.aborted, leaving!.message], [true, '3 messages are on their way.']);
  leave(true);
  await turn();
  assert.equal(leaving!.signal?.aborted, false);
  // One failure settles the verdict although the third letter is still on its way, and this
  // withdraws the box. The success before it did not, since two were still open.
  leave(false, 'two');
  assert.deepEqual([await answer, leaving!.signal?.aborted], [false, true]);
});

test('who quits is asked once about the letters of all windows', async () => {
  const { boxes, decisions, keep, leave, mayClose, mayQuit } = start();
  const other = createFakeWindow();
  const page = other.window.contents;
  keep('pending');
  keep('pending', 'two', 'Kites', page);
  // The first call enters its promise for both pages. The second finds quitting under way, and the
  // closing of the first window joins the same question.
  const answers = [mayQuit(page), mayQuit(page), mayClose()];
  await turn();
  assert.match(boxes[0]!.options.detail!, /then Tavren Mail quits\.\n\n“Boats”\n“Kites”$/);
  boxes[0]!.answer(1);
  await turn();
  // One answer is split up by window: each page hears only about its own letter.
  assert.deepEqual([decisions(), decisions(other.pushes)], [['undo'], ['undo']]);
  for (const id of ['one', 'two']) leave(false, id);
  assert.deepEqual([await Promise.all(answers), boxes.length], [[true, true, true], 1]);
});

test('a letter that was taken back and confirmed again under the question is asked about anew', async () => {
  const { boxes, keep, leave, mayQuit } = start();
  const { contents: page } = createFakeWindow().window;
  keep('pending');
  keep('pending', 'two', 'Kites', page);
  const answer = mayQuit(page);
  await turn();
  leave(false);
  // The farewell must see the letter gone before it is confirmed again. Without this turn it would
  // find the new letter under the same id and follow that one instead.
  await turn();
  keep('pending');
  leave(false, 'two');
  await turn();
  await turn();
  // Both old letters are settled, but the last look at the pages finds a letter that was not among
  // those asked about, so a second round begins, now with one subject.
  assert.deepEqual([boxes.length, boxes[1]?.options.message], [2, '“Boats” has not been sent yet.']);
  boxes[1]!.answer(0);
  assert.equal(await answer, false);
});

test('a file that is being saved is told, and asked about before the program quits, until it is there', async () => {
  const { boxes, mayClose, mayQuit, saves, told } = start();
  let arrival = Promise.withResolvers<{ ok: boolean }>();
  const dialog: ExportDialogs = { showSaveDialog: async () => '/home/nora/scan.pdf', showOpenDialog: async () => null };
  // Reads `arrival` when the dialog has been answered, not when `save` is defined, so a test can
  // put in a new promise before the next save.
  const save = () =>
    saves.follow({ dialog }, async (own) => {
      await own.dialog.showSaveDialog({});
      return arrival.promise;
    });
  void save();
  await turn();
  assert.deepEqual(told, [{ count: 1, told: ['scan.pdf'] }]);
  // Closing a window does not end the program here, because `quitsWithWindow` says no, and files
  // are asked about only at the end of the program.
  assert.equal(await mayClose(), true, 'the program goes on without this window');

  const refused = mayQuit();
  await turn();
  boxes[0]!.answer(0);
  assert.equal(await refused, false);
  assert.equal(boxes[0]!.options.message, '“scan.pdf” is still being saved.');
  const patient = mayQuit();
  await turn();
  // The file arrives while the second box is open. That withdraws the box, and the outcome of the
  // save decides: true here, and false further down, where the save fails.
  arrival.resolve({ ok: true });
  assert.equal(await patient, true);
  assert.deepEqual([told.at(-1), boxes.length], [{ count: 0, told: [] }, 2]);

  arrival = Promise.withResolvers();
  void save();
  await turn();
  const disappointed = mayQuit();
  await turn();
  arrival.resolve({ ok: false });
  assert.equal(await disappointed, false, 'the window tells that the file is missing');
});
