/** Mail and a model for tests of what lies around them. */
import { MemoryEmbeddingStore } from './memoryEmbeddingStore.ts';
import type { Embedder } from './types.ts';

/** As many messages as are asked for, each in a conversation of its own: `a1` in `thread-a1`. */
export function storeWith(counts: Record<string, number>): MemoryEmbeddingStore {
  const store = new MemoryEmbeddingStore();
  for (const [accountId, count] of Object.entries(counts)) {
    for (let number = 1; number <= count; number++) {
      const id = `${accountId}${number}`;
      store.seedMessage(id, { threadId: `thread-${id}`, accountId, subject: `Letter ${id}` });
    }
  }
  return store;
}

export const sampleEmbedder = (
  embed: Embedder['embed'] = async (texts) => texts.map(() => Float32Array.of(1, 0)),
): Embedder => ({ modelVersion: 'model-1', dims: 2, embed });
