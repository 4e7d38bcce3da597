/*
 * Runs the controller against a store in memory and a model that gives each text the same vector.
 * Small batches and chunks make the order of work visible, and the callbacks for progress,
 * yielding and embedding are used to step in at a known moment of a run. The tests then compare
 * the result, the reports and what the store holds. Several of them start a second call without
 * awaiting the first, since the turns the controller gives to runs and erasures are what they
 * check.
 */
import assert from 'node:assert/strict';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { test } from 'vitest';
import { sampleEmbedder, storeWith } from './sampleEmbeddings.ts';
import { createSemanticSearchController } from './semanticController.ts';
import type { SemanticIndexingProgress } from './types.ts';

const NOTHING = { active: false, attempted: 0, indexed: 0, skipped: 0, rounds: 0 };

test('turning on indexes all that is missing, and the count rises to the end', async () => {
  const told: SemanticIndexingProgress[] = [];
  const controller = createSemanticSearchController({
    store: storeWith({ a: 7, b: 2 }),
    embedder: sampleEmbedder(),
    batchSize: 2,
    chunkMessages: 4,
    onProgress: (progress) => told.push(progress),
  });
  const run = controller.start(['a', 'b']);
  assert.ok(controller.isActive());
  // Nine messages in chunks of 4 make 4, 4 and 1. In batches of 2 that is 2 + 2 + 1 = 5 rounds.
  assert.deepEqual(await run, {
    attempted: 9,
    indexed: 9,
    skipped: 0,
    rounds: 5,
    degraded: false,
    stoppedReason: 'complete',
  });
  assert.deepEqual(
    told.map(({ active, indexed, stoppedReason }) => [active, indexed, stoppedReason]),
    [
      [true, 0, undefined],
      [true, 4, undefined],
      [true, 8, undefined],
      [true, 9, undefined],
      [false, 9, 'complete'],
    ],
  );

  // Emptied in place, because the callback holds on to this very array. The second run finds
  // nothing missing and reports when it begins, after its one chunk and at its end, counting from
  // 0 and not from the 9 before.
  told.length = 0;
  await controller.start(['a', 'b']);
  assert.deepEqual(
    told.map(({ indexed }) => indexed),
    [0, 0, 0],
  );
});

test('the newest mail of each account comes before the old mail of the first', async () => {
  const store = storeWith({ a: 100, b: 100 });
  const controller = createSemanticSearchController({
    store,
    embedder: sampleEmbedder(),
    chunkMessages: 10,
    // The first chunk takes a1 to a10. Then the order of the accounts turns, so the second takes
    // b1 to b10 and brings the count to 20. Without the turn, a11 would have come before b1.
    onProgress: ({ indexed }) => indexed >= 20 && controller.stop(),
  });
  await controller.start(['a', 'b']);
  assert.deepEqual(
    ['a10', 'b10', 'a11'].map((id) => store.get(id) !== undefined),
    [true, true, false],
  );
});

test('a stop ends the run before its next batch', async () => {
  const controller = createSemanticSearchController({
    store: storeWith({ a: 40 }),
    embedder: sampleEmbedder(),
    batchSize: 4,
    chunkMessages: 8,
    // Called between batches, so the stop falls after the first 4 messages although the chunk has
    // room for 8.
    yieldFn: async () => controller.stop(),
  });
  const { stoppedReason, indexed } = await controller.start(['a']);
  assert.deepEqual([stoppedReason, indexed, controller.isActive()], ['cancelled', 4, false]);
});

test('a new start waits until the old run has ended, so that the two do not embed the same', async () => {
  const store = storeWith({ a: 20, b: 3 });
  let atWork = 0;
  const controller = createSemanticSearchController({
    store,
    embedder: sampleEmbedder(async (texts) => {
      // Counts the calls under way. The wait for the next turn gives a second run the chance to
      // overlap, and the count would then reach 2.
      assert.equal(++atWork, 1);
      await nextTurn();
      atWork--;
      return texts.map(() => Float32Array.of(1, 0));
    }),
  });
  const first = controller.start(['a']);
  // Ends the first run at once but begins only when that has settled. The first has stored nothing
  // by then, so the second finds all 20 + 3 messages.
  const second = controller.start(['a', 'b']);
  assert.equal((await first).stoppedReason, 'cancelled');
  assert.ok(controller.isActive());
  assert.equal((await second).indexed, 23);
});

test('turning off erases every vector, also those of a batch under way, and claims nothing that did not happen', async () => {
  const store = storeWith({ a: 1, b: 1 });
  const deps = { store, embedder: sampleEmbedder() };
  const controller = createSemanticSearchController(deps);
  await controller.start(['a', 'b']);
  // The empty id is skipped. The progress afterwards is compared strictly, so not even the reason
  // why the last run stopped may be left in it.
  assert.equal(await controller.stopAndDelete(['a', '', 'b']), 2);
  assert.deepEqual(controller.progress(), NOTHING);

  void controller.start(['a', 'b']);
  // The erasure waits for the run that was just started. That run was ended before it could store
  // a vector, so there are none to count.
  assert.equal(await controller.stopAndDelete(['a', 'b']), 0);
  assert.deepEqual([store.get('a1'), store.get('b1')], [undefined, undefined]);

  const keeping = createSemanticSearchController({
    ...deps,
    store: Object.assign(storeWith({}), { pruneAccount: undefined }),
  });
  await assert.rejects(keeping.stopAndDelete(['a']), /cannot delete vectors \(pruneAccount unsupported\)/);
});

test('turned on again while it still erases, it indexes all anew', async () => {
  const store = storeWith({ a: 2, b: 1 });
  // Taken before the assignment, which changes the store itself: looked up later, it would be the
  // slow version calling itself.
  const { pruneAccount } = store;
  const slow = Object.assign(store, {
    async pruneAccount(accountId: string) {
      await nextTurn();
      return pruneAccount.call(store, accountId);
    },
  });
  const controller = createSemanticSearchController({ store: slow, embedder: sampleEmbedder() });
  await controller.start(['a', 'b']);
  const erased = controller.stopAndDelete(['a', 'b']);
  const again = controller.start(['a', 'b']);
  // Both counts are 2 + 1. A run that didn't wait for the erasure would still find vectors in
  // place and index fewer.
  assert.deepEqual([await erased, (await again).indexed], [3, 3]);
});

test('without a model or an account nothing is pretended', async () => {
  const store = storeWith({ a: 1 });
  for (const [embedder, accountIds, degraded] of [
    [undefined, ['a'], true],
    [sampleEmbedder(), [], false],
  ] as const) {
    const controller = createSemanticSearchController({ store, embedder });
    const result = await controller.start(accountIds);
    assert.deepEqual([result.stoppedReason, result.degraded, controller.isActive()], ['empty', degraded, false]);
  }
});
