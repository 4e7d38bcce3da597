/*
 * Follows one account from the first indexing through a synchronisation to a message that turns up
 * after it. The message is seeded once the controller is idle again, and the delayed run of the
 * scheduler has to give it its vector.
 */
import assert from 'node:assert/strict';
import { afterEach, test, vi } from 'vitest';
import { PROACTIVE_INDEX_DEBOUNCE_MS } from './proactiveScheduler.ts';
import { sampleEmbedder, storeWith } from './sampleEmbeddings.ts';
import { beginSemanticIndexing } from './semanticIndexing.ts';

afterEach(() => void vi.useRealTimers());

test('the first new mail after a start is read though its text comes after the synchronisation', async () => {
  // Only these two are faked, so the test decides when the delay is over while promises and
  // setImmediate go on as usual.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const store = Object.assign(storeWith({ a: 1 }), { pruneDeletedMail: async () => {} });
  const indexing = beginSemanticIndexing({
    store,
    embedder: sampleEmbedder(),
    accountIds: async () => ['a'],
    isAway: () => false,
  });
  await vi.waitFor(() => assert.ok(store.get('a1')));
  indexing.onSyncSettled('a');
  await vi.waitFor(() => assert.equal(indexing.progress().active, false));
  store.seedMessage('a2', { threadId: 'thread-a2', accountId: 'a', subject: 'Letter a2' });
  await vi.advanceTimersByTimeAsync(PROACTIVE_INDEX_DEBOUNCE_MS);
  await vi.waitFor(() => assert.ok(store.get('a2')));
  await indexing.end();
});
