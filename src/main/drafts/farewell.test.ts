import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate as turn } from 'node:timers/promises';
import { test } from 'vitest';
import type { DraftNews } from '../../../bridge/compose.ts';
import { IPC } from '../../../bridge/channels.ts';
import type { ChannelEvent, MessageBoxOptions, MessageBoxResult } from '../../runtime/desktop.ts';
import { createFakeDesktop, createFakeWindow } from '../fakeDesktop.ts';
import { createLetters } from '../letters/letters.ts';
import { createFarewell } from './farewell.ts';
import { createPendingSends } from './pendingSends.ts';
import { testSeal } from './sampleDraft.ts';

/** A window that holds a letter, and a user who is asked. */
function start() {
  const userData = mkdtempSync(join(tmpdir(), 'farewell-'));
  const handlers = new Map<string, (event: ChannelEvent, ...args: unknown[]) => unknown>();
  const letters = createLetters({ windows: () => [], wasHandedOver: () => undefined });
  const sends = createPendingSends({ userData, seal: testSeal, letters });
  const { desktop } = createFakeDesktop({ userData });
  sends.registerChannels({ ...desktop.channels, handle: (name, handler) => handlers.set(name, handler) });
  const { window, pushes } = createFakeWindow();
  const page = window.contents;
  const boxes: { options: MessageBoxOptions; answer(response: number): void }[] = [];
  const farewell = createFarewell({
    pendingSends: sends,
    shortWaitMs: 20,
    async showBox(options) {
      const { promise, resolve } = Promise.withResolvers<MessageBoxResult>();
      const answer = (response: number) => resolve({ response, checkboxChecked: false });
      options.signal?.addEventListener('abort', () => answer(options.cancelId));
      boxes.push({ options, answer });
      return promise;
    },
  });
  const letter = { id: 'one', accountId: 'acc:a', to: [], subject: 'Boats', armedAt: Date.now(), dueAt: Date.now() };
  return {
    boxes,
    decisions: () => pushes.map(([, news]) => (news as DraftNews & { kind: 'decided' }).how),
    mayClose: () => farewell.mayClose(page),
    keep: (status: 'pending' | 'firing') =>
      handlers.get(IPC.composeKeepPendingSend)!({ sender: page } as ChannelEvent, { ...letter, status }),
    leave(isSent: boolean) {
      if (isSent) letters.end('acc:a', 'one', 'sent');
      sends.forget('one');
    },
  };
}

test('a window without such a letter closes, and one with it asks once, however often it is closed', async () => {
  const { boxes, decisions, keep, mayClose, leave } = start();
  assert.equal(await mayClose(), true);
  keep('pending');
  const answers = [mayClose(), mayClose()];
  await turn();
  assert.deepEqual([boxes.length, boxes[0]?.options.message], [1, '“Boats” has not been sent yet.']);
  boxes[0]!.answer(0);
  assert.deepEqual([await Promise.all(answers), decisions()], [[false, false], []]);

  const undone = mayClose();
  await turn();
  boxes[1]!.answer(1);
  await turn();
  leave(false);
  assert.deepEqual([await undone, decisions()], [true, ['undo']]);

  // It begins to leave as the user says no: nothing may close over that.
  keep('pending');
  const late = mayClose();
  await turn();
  boxes[2]!.answer(1);
  await turn();
  keep('firing');
  assert.equal(await late, false);
});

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
  keep('firing');
  while (boxes.length < 2) await turn();
  assert.equal(boxes[0]!.options.signal?.aborted, true);
  assert.equal(boxes[1]!.options.message, '“Boats” is being sent.');
  boxes[1]!.answer(0);
  assert.equal(await answer, false);

  const impatient = mayClose();
  while (boxes.length < 3) await turn();
  boxes[2]!.answer(1);
  assert.equal(await impatient, true);

  const patient = mayClose();
  while (boxes.length < 4) await turn();
  leave(true);
  assert.equal(await patient, true);
});
