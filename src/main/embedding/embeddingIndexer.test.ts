/*
 * Runs the indexer against sample stores and embedders and checks how a run ends, what it counts
 * and what it leaves in the status of the index. Limits, errors and a switch that goes off in the
 * middle are put in through the deps or by replacing a method of the store. The status is one for
 * the whole module, so a test that expects 'ok' relies on the one before it having ended with a
 * batch that succeeded.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { getMiniLmEmbedderStatus } from './embedderStatus.ts';
import {
  embeddingCoverage,
  ensureEmbeddingsIndexed,
  indexMissingEmbeddings,
  type IndexMissingDeps,
} from './embeddingIndexer.ts';
import { sampleEmbedder, storeWith } from './sampleEmbeddings.ts';

const embedder = sampleEmbedder();
const databaseError = (code: string, message = code) => Object.assign(new Error(message), { code });

test('a run ends with what stopped it, and the next goes on from there', async () => {
  // Gives the listed answers in turn and then false for good: on an empty list shift yields
  // undefined, and the length is not above 0.
  const answers =
    (...said: boolean[]) =>
    () =>
      said.shift() ?? said.length > 0;
  // In 'all' ten letters go as 3, 3, 3 and 1, and the short batch ends the run. In 'messages' the
  // limit of 6 leaves 2 for the second batch, which is full for what was asked, so the reason is
  // the budget.
  const runs: [name: string, deps: Partial<IndexMissingDeps>, letters: number, outcome: string][] = [
    ['all', { batchSize: 3, maxRounds: 5, maxMessages: 100 }, 10, 'complete: 10 in 4 rounds, then 0'],
    ['rounds', { batchSize: 4, maxRounds: 2, maxMessages: 100 }, 20, 'budget: 8 in 2 rounds, then 8'],
    ['messages', { batchSize: 4, maxMessages: 6 }, 20, 'budget: 6 in 2 rounds, then 6'],
    ['busy', { batchSize: 2, isIdle: answers(true, false) }, 8, 'busy: 2 in 1 rounds, then 0'],
    [
      'never idle, but told not to mind',
      { isIdle: () => false, preferIdle: false },
      3,
      'complete: 3 in 1 rounds, then 0',
    ],
    ['limits below their least', { batchSize: 0, maxRounds: -1, maxMessages: 0 }, 3, 'budget: 1 in 1 rounds, then 1'],
    ['no model', { embedder: undefined }, 3, 'degraded: 0 in 0 rounds, then 0'],
  ];
  for (const [name, limits, letters, outcome] of runs) {
    // Both runs share these deps. The one yes of 'busy' is therefore used up by the first run, and
    // the second stops before its first batch.
    const deps = { store: storeWith({ a: letters }), embedder, ...limits };
    const { stoppedReason, indexed, rounds } = await indexMissingEmbeddings(deps, ['a']);
    const next = await indexMissingEmbeddings(deps, ['a']);
    assert.equal(`${stoppedReason}: ${indexed} in ${rounds} rounds, then ${next.indexed}`, outcome, name);
  }
  const nobody = await indexMissingEmbeddings({ store: storeWith({}), embedder }, []);
  assert.deepEqual([nobody.stoppedReason, nobody.degraded], ['empty', false]);
});

test('messages that can have no vector are met once, and keep no other from its own', async () => {
  const store = storeWith({ a: 12 });
  for (const id of ['a1', 'a2', 'a3'])
    store.seedMessage(id, { threadId: id, accountId: 'a', subject: ' ', bodyText: '\n' });
  const { upsert } = store;
  // An error without an SQLITE_ code concerns this one message, so the batch goes on with the
  // others.
  store.upsert = (row) => {
    if (row.messageId === 'a5') throw new Error('ownership: moved to another account meanwhile');
    upsert.call(store, row);
  };
  // An empty vector counts as none. Blank messages are not sent to the model, so each vector has
  // to be matched to the texts that were sent and not to the messages that were listed.
  const forgetful = sampleEmbedder(async (texts) =>
    texts.map((text) => Float32Array.from(text === 'Letter a6' ? [] : [1, 0])),
  );
  // The five skipped are a1 to a3, a5 and a6. Twelve messages fill six batches of 2, and a seventh
  // round finds nothing and ends the run. The account without an id is passed by.
  const result = await indexMissingEmbeddings({ store, embedder: forgetful, batchSize: 2 }, ['', 'a']);
  assert.deepEqual(result, {
    attempted: 12,
    indexed: 7,
    skipped: 5,
    rounds: 7,
    degraded: false,
    stoppedReason: 'complete',
  });
});

test('a failure ends the run and shows in the status of the index, until a batch succeeds', async () => {
  const fail = (error: Error) => () => {
    throw error;
  };
  let writes = 0;
  const upsert = () => {
    writes += 1;
    throw databaseError('SQLITE_FULL', 'database or disk is full');
  };
  // A code that tells of a lock outranks storage_read. An unreadable text makes the batch reject,
  // and the run around it turns that into a degraded end of class 'unknown'.
  const failures = [
    { change: { listMissing: fail(new Error('unreadable')) }, errorClass: 'storage_read' },
    { change: { listMissing: fail(databaseError('SQLITE_BUSY')) }, errorClass: 'storage_locked' },
    { change: { getMessageText: fail(new Error('unreadable')) }, errorClass: 'unknown' },
    { change: { upsert }, errorClass: 'unknown' },
    { change: {}, embed: async () => Promise.reject(new Error('the model ended')), errorClass: 'inference' },
  ];
  const { model } = getMiniLmEmbedderStatus();
  for (const { change, embed, errorClass } of failures) {
    const store = storeWith({ a: 40 });
    const failing = Object.assign(storeWith({ a: 40 }), change);
    const result = await indexMissingEmbeddings({ store: failing, embedder: sampleEmbedder(embed) }, ['a']);
    assert.deepEqual([result.stoppedReason, result.degraded, result.indexed], ['degraded', true, 0], errorClass);
    assert.deepEqual(getMiniLmEmbedderStatus(), { model, index: 'index_degraded', lastIndexErrorClass: errorClass });

    // A batch that succeeds with another store clears the status too, so each case begins from
    // 'ok'.
    await ensureEmbeddingsIndexed({ store, embedder }, ['a']);
    assert.deepEqual(getMiniLmEmbedderStatus(), { model, index: 'ok', lastIndexErrorClass: undefined });
  }
  assert.equal(writes, 1, 'a disk that is full is not asked again for each message');
});

test('a vector that comes after the end is dropped, and a model that was ended is no failure', async () => {
  for (const outcome of ['vectors', 'rejection']) {
    const store = storeWith({ a: 3 });
    let isOn = true;
    // The switch goes off while the model works. Vectors then meet the check before each write,
    // and a rejection is not logged as a failure because the run was no longer wanted.
    const late = sampleEmbedder(async (texts) => {
      isOn = false;
      if (outcome === 'rejection') throw new Error('the model ended');
      return texts.map(() => Float32Array.of(1, 0));
    });
    const { stoppedReason } = await indexMissingEmbeddings({ store, embedder: late, shouldContinue: () => isOn }, [
      'a',
    ]);
    assert.equal(stoppedReason, 'cancelled');
    assert.equal(getMiniLmEmbedderStatus().index, 'ok');
    assert.equal(store.listMissing('a', 'model-1', 9).length, 3);
  }
});

test('a model that was ended while texts were read is not asked for their vectors', async () => {
  const store = storeWith({ a: 1 });
  let isOn = true;
  // The text is not blank, so the model would be next. The check between reading and embedding
  // ends the batch first.
  store.getMessageText = () => {
    isOn = false;
    return { subject: 'Letter' };
  };
  const ended = sampleEmbedder(() => assert.fail('the model was asked'));
  const { indexed, degraded } = await ensureEmbeddingsIndexed({ store, embedder: ended, shouldContinue: () => isOn }, [
    'a',
  ]);
  assert.deepEqual({ indexed, degraded }, { indexed: 0, degraded: false });
});

test('coverage is a share of the conversations, and unknown where it cannot be read', async () => {
  const store = storeWith({ a: 2 });
  const coverage = (...threads: string[]) => embeddingCoverage(store, 'a', threads, 'model-1');
  // One batch of one message gives a single conversation its vector: one of two is 0.5, and no
  // conversations at all count as fully covered.
  await ensureEmbeddingsIndexed({ store, embedder, batchSize: 1 }, ['a']);
  assert.deepEqual([coverage(), coverage('thread-a1', 'thread-a2'), coverage('thread-a2')], [1, 0.5, 0]);
  store.listForThreads = () => {
    throw databaseError('SQLITE_BUSY');
  };
  assert.equal(coverage('thread-a1'), undefined);
});
