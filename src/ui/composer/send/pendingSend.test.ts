/*
 * Checks how a letter is held back for a while before it leaves, and how it can be taken back
 * until then. Each test opens a small world with a map of marks, a count of sends and a list of
 * errors, arms the same letter and moves fake time on. The mark's status in the map shows how far
 * the letter has come.
 */
import assert from 'node:assert/strict';
import { afterEach, beforeEach, test, vi } from 'vitest';
import type { KeepPendingSendResult, PendingSendRecord } from '../../../../bridge/outbox.ts';
import { markSendCompleted, resetSendCompletionRegistry } from '../model/sendCompletion.ts';
import { createPendingSend } from './pendingSend.ts';

const LETTER = { id: 'one', accountId: 'acc:a', to: ['bo@x.example'], subject: 'Boats', savedToDrafts: true };

/**
 * Gives the holder a window of ten seconds unless told otherwise. A test can exchange world.send
 * and world.answer later, since both are looked up at each call.
 */
function open(windowMs = 10_000) {
  const marks = new Map<string, PendingSendRecord>();
  const world = {
    marks,
    sends: 0,
    errors: [] as unknown[],
    send: async () => {},
    answer: { ok: true } as KeepPendingSendResult,
  };
  const pending = createPendingSend({
    windowMs: () => windowMs,
    async send() {
      world.sends++;
      // The mark has to say 'firing' before the letter leaves. If it doesn't, the assertion
      // rejects the send, which shows up in world.errors.
      assert.equal(marks.get('one')?.status, 'firing');
      await world.send();
    },
    marks: {
      async keepPendingSend(record) {
        // A refused mark leaves no trace in the map, as with a real store that did not write it.
        if (world.answer.ok) marks.set(record.id, record);
        return world.answer;
      },
      forgetPendingSend: async (id) => void marks.delete(id),
    },
    onSendError: (error) => void world.errors.push(error),
  });
  // Adds to the same object and makes no copy, so that what a test sets on it reaches the
  // functions above.
  return Object.assign(world, { pending });
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  // The register of completed sends outlives a test; left as it is, 'one' could not be armed in a
  // later one.
  resetSendCompletionRegistry();
});

test('a held letter leaves once when its time is over, whatever the clock on the wall says', async () => {
  const { pending, marks, ...world } = open();
  assert.equal(await pending.arm(LETTER), true);
  assert.equal(await pending.arm(LETTER), false);
  await vi.advanceTimersByTimeAsync(1000);
  // Sets the wall clock back an hour. Of 10,000 ms only the 1,000 that really passed are gone, so
  // 9,000 remain.
  vi.setSystemTime(Date.now() - 3_600_000);
  assert.equal(pending.remainingMs(), 9000);
  assert.deepEqual([marks.get('one')?.status, marks.get('one')?.savedToDrafts], ['pending', true]);
  await vi.advanceTimersByTimeAsync(60_000);
  assert.deepEqual([world.errors.length, marks.size, pending.snapshot().phase], [0, 0, 'idle']);
});

test('a letter that is taken back never leaves, and one that is on its way is not taken back', async () => {
  const world = open();
  await world.pending.arm(LETTER);
  await vi.advanceTimersByTimeAsync(5000);
  assert.deepEqual([world.pending.undo(), world.pending.undo()], [true, false]);
  await vi.advanceTimersByTimeAsync(60_000);
  assert.deepEqual([world.sends, world.marks.size], [0, 0]);

  await world.pending.arm(LETTER);
  // Fails after 100 ms, which leaves a span in which the letter is on its way and undo must
  // refuse.
  world.send = () => new Promise((_, fail) => setTimeout(() => fail(new Error('gone')), 100));
  // Two calls at once may give one send only; both promises settle, and the failure is reported
  // once.
  const fired = [world.pending.fire(), world.pending.fire()];
  await vi.advanceTimersByTimeAsync(10);
  assert.equal(world.pending.undo(), false);
  await vi.advanceTimersByTimeAsync(200);
  await Promise.all(fired);
  assert.deepEqual([world.sends, world.errors.length, world.pending.snapshot().phase], [1, 1, 'idle']);
});

test('what is sent, held elsewhere or not to be held is not held; a full disk is no reason', async () => {
  // A window of zero means that nothing is held.
  assert.equal(await open(0).pending.arm(LETTER), false);
  const world = open();
  world.answer = { ok: false, reason: 'held' };
  assert.equal(await world.pending.arm(LETTER), false);
  world.answer = { ok: false, reason: 'not_written' };
  assert.equal(await world.pending.arm(LETTER), true);
  // Clears the held letter first, so that the next refusal can come only from the completed send.
  world.pending.undo();
  markSendCompleted('one');
  assert.equal(await world.pending.arm(LETTER), false);
});
