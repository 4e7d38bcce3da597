/*
 * Drives the scheduler with timers that fire only when a test says so, over a store with three
 * messages each for the accounts a and b. Each test reports settled accounts, lets the time pass
 * and then counts the messages still without a vector, which shows whether a run took place.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { until } from '../../../tools/until.ts';
import { createProactiveEmbeddingScheduler, type ProactiveEmbeddingDeps } from './proactiveScheduler.ts';
import { sampleEmbedder, storeWith } from './sampleEmbeddings.ts';

function setUp(change: Partial<ProactiveEmbeddingDeps> = {}) {
  const timers = new Set<() => void>();
  const store = storeWith({ a: 3, b: 3 });
  const scheduler = createProactiveEmbeddingScheduler({
    getStore: () => store,
    getEmbedder: () => sampleEmbedder(),
    scheduler: {
      // The callback is its own handle, so clearing a timer takes just that one out of the set.
      setTimer: (run) => (timers.add(run), run),
      clearTimer: (run) => timers.delete(run as () => void),
    },
    ...change,
  });
  return {
    ...scheduler,
    timers,
    missing: (accountId: string) => store.listMissing(accountId, 'model-1', 9).length,
    async passTime() {
      // The delay is ignored. A timer is removed before it runs, as a real one fires once; the
      // runs it starts are awaited below.
      for (const run of timers) {
        timers.delete(run);
        run();
      }
      await until('no run is left', () => !scheduler.isActive());
    },
  };
}

test('after a burst of synchronisations an account is indexed once, and others are left alone', async () => {
  const { onSyncSettled, timers, passTime, isActive, missing } = setUp();
  // Each further 'a' replaces the timer before it, and the blank or non-string ids are turned
  // away, so one timer remains.
  for (const accountId of ['a', 'a', '', ' ', undefined, 7, 'a']) onSyncSettled(accountId);
  assert.deepEqual([timers.size, isActive()], [1, true]);
  await passTime();
  assert.deepEqual([missing('a'), missing('b')], [0, 3]);
});

test('nothing is indexed while the user works, without a store or model, or when they fail', async () => {
  const broken = () => {
    throw new Error('closed');
  };
  for (const change of [
    { isIdle: () => false },
    { getStore: () => undefined },
    { getEmbedder: () => undefined },
    { getStore: broken },
  ]) {
    // The count asks the store itself and not getStore, so it also works where getStore throws.
    const { onSyncSettled, passTime, missing } = setUp(change);
    onSyncSettled('a');
    await passTime();
    assert.equal(missing('a'), 3);
  }
});

test('once cancelled it stores nothing that was under way, and never begins again', async () => {
  // Cancels while the vectors are being made: they are still returned, but all three messages must
  // stay without one.
  const late = sampleEmbedder(async (texts) => {
    mail.cancel();
    return texts.map(() => Float32Array.of(1, 0));
  });
  const mail = setUp({ getEmbedder: () => late });
  mail.onSyncSettled('a');
  await mail.passTime();
  mail.onSyncSettled('b');
  assert.deepEqual([mail.timers.size, mail.missing('a')], [0, 3]);
});
