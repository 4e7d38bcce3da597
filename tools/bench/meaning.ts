/** Searches by words and by meaning, as the assistant makes them, and what it costs to give messages their vectors. */
import { dirname, join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { indexMissingEmbeddings } from '../../src/main/embedding/embeddingIndexer.ts';
import { SqliteEmbeddingStore } from '../../src/main/embedding/embeddingStore.ts';
import { createMiniLmEmbedder, stopMiniLmEmbedder } from '../../src/main/embedding/miniLmEmbedder.ts';
import { loadMiniLmModel } from '../../src/main/embedding/miniLmModel.ts';
import { resolveBundledMiniLmModelDir } from '../../src/main/embedding/modelFiles.ts';
import type { Embedder } from '../../src/main/embedding/types.ts';
import { openVectorDb } from '../../src/main/embedding/vectorFile.ts';
import { float32ToLeBytes } from '../../src/main/embedding/vectorMath.ts';
import { VECTOR_COLUMNS, VECTOR_TABLE_DDL } from '../../src/main/embedding/vectorTables.ts';
import { LiveReaderHost } from '../../src/main/reader/liveReaderHost.ts';
import { createMailSearch } from '../../src/main/search/mailSearch.ts';
import { EMBEDDINGS_FILE } from '../../src/main/secrets/encryptedMail.ts';
import { openWithKey } from '../profileStore.ts';
import { createRandom } from '../random.ts';
import { benchReaderOptions, benchStore } from './benchStore.ts';
import { figure, percentile, timed, type Figure } from './figure.ts';
import { findGarbageCollector } from './garbage.ts';

const ROUNDS = 100;
const RESOURCES = join(import.meta.dirname, '../../resources');
const INDEXED = 1000;

/**
 * Indexing is measured first and in a vector file of its own. Then writeVectors fills the file
 * that the searches read, which must happen before the embedding store opens it. Reader, embedding
 * store and embedder stay open through all the rounds and are closed before the figures are
 * returned.
 */
export async function benchMeaning(): Promise<Figure[]> {
  const { path, accountId, rareWord, commonWords } = benchStore();
  const { keyring } = benchReaderOptions;
  const embedder = await createMiniLmEmbedder({ cacheDir: join(RESOURCES, 'minilm') });
  if (!embedder) throw new Error('the model could not be loaded');
  // What was used until now, mostly to fill the store, would be given back to the system at some later moment, within 40 ms.
  findGarbageCollector()({ type: 'major', execution: 'sync', flavor: 'last-resort' });
  const indexing = await measureIndexing(path, accountId, embedder);
  const vectorPath = join(dirname(path), EMBEDDINGS_FILE);
  writeVectors(path, vectorPath, embedder);

  const reader = new LiveReaderHost({ env: {}, daemonDbPath: path, readerOptions: benchReaderOptions });
  const embeddingStore = new SqliteEmbeddingStore(path, vectorPath, keyring);
  const search = createMailSearch({
    reader,
    listAccountIds: async () => [accountId],
    meaning: () => ({ embedder, embeddingStore }),
  });
  // The rounds take these in turn, so 100 rounds run each of the four queries 25 times.
  const queries = [rareWord, commonWords.join(' '), 'medical check-up', 'is:unread'];
  const times: number[] = [];
  const holdsMs: number[] = [];
  // The first one opens the store.
  await search({ query: rareWord, account_id: accountId });
  for (let round = 0; round < ROUNDS; round++) {
    const query = queries[round % queries.length];
    // A new monitor for each round, so that its maximum belongs to this search alone.
    const holds = monitorEventLoopDelay({ resolution: 1 });
    holds.enable();
    times.push(
      await timed(async () => {
        const { threads } = await search({ query, account_id: accountId });
        // Without a single hit by meaning, the round would have timed a search by words only, and
        // the figure would look better than it is.
        if (!threads.some(({ match_reason }) => match_reason.includes('dense')))
          throw new Error('no vector was compared');
      }),
    );
    holds.disable();
    // The monitor counts in nanoseconds and includes its own interval of 1 ms: a maximum of
    // 5,000,000 is a hold of 4 ms.
    holdsMs.push(holds.max / 1e6 - 1);
  }
  reader.close();
  embeddingStore.close();
  stopMiniLmEmbedder();
  return [
    // Old mail is compared for 300 ms.
    figure('search by words and meaning in one mailbox, 95th percentile', percentile(times, 0.95), 'ms', 400),
    figure('longest hold of the main process in such a search, 95th', percentile(holdsMs, 0.95), 'ms', 16),
    ...indexing,
  ];
}

/** Beside the model alone, with the same texts. */
async function measureIndexing(storePath: string, accountId: string, embedder: Embedder): Promise<Figure[]> {
  // A separate file that starts without vectors, so there is something to index and the file for
  // the searches is left alone.
  const store = new SqliteEmbeddingStore(
    storePath,
    join(dirname(storePath), 'indexed.sqlite'),
    benchReaderOptions.keyring,
  );
  const texts: string[] = [];
  // Passes everything on to the real embedder but keeps the texts, so that the model alone can
  // later be given exactly what the indexer gave it.
  const heard: Embedder = {
    ...embedder,
    embed(some) {
      texts.push(...some);
      return embedder.embed(some);
    },
  };
  const holds = monitorEventLoopDelay({ resolution: 1 });
  holds.enable();
  const indexedMs = await timed(async () => {
    const { indexed } = await indexMissingEmbeddings({ store, embedder: heard, maxMessages: INDEXED }, [accountId]);
    // With fewer messages, the figure for 1,000 would be wrong, so a short run fails instead of
    // being reported.
    if (indexed !== INDEXED) throw new Error(`${indexed} messages got a vector, not ${INDEXED}`);
  });
  // Stopped before the model is run directly, so that the holds cover the indexing only.
  holds.disable();
  store.close();

  // Loaded outside the timing, as the embedder for the indexing was. The ratio then compares
  // embedding with embedding: 11 seconds against 10 give 1.1.
  const embed = await loadMiniLmModel(resolveBundledMiniLmModelDir(RESOURCES));
  const bareMs = await timed(async () => {
    for (const text of texts) await embed(text);
  });
  return [
    figure('1,000 messages get their vectors, times the model alone', indexedMs / bareMs, 'x', 1.2),
    // A quiet process is late by the resolution itself.
    figure('longest hold of the main process meanwhile', holds.max / 1e6 - 1, 'ms', 16),
  ];
}

/** The model would take hours for so much mail, and how long a comparison takes does not depend on what is compared. */
function writeVectors(storePath: string, vectorPath: string, { dims, modelVersion }: Embedder): void {
  const { keyring } = benchReaderOptions;
  const random = createRandom(7);
  const mail = openWithKey(storePath, keyring);
  const vectors = openVectorDb(vectorPath, keyring, false);
  vectors.exec(VECTOR_TABLE_DDL);
  const insert = vectors.prepare(`INSERT INTO message_embedding (${VECTOR_COLUMNS}) VALUES (?, ?, ?, ?, ?, 0)`);
  // One transaction around all the inserts. Otherwise SQLite would commit each row by itself,
  // which takes far longer for so many.
  vectors.exec('BEGIN');
  const messages = mail.prepare<[], [string, string, string]>('SELECT message_id, thread_id, account_id FROM message');
  // Rows come one at a time as plain arrays, so the whole table need not be in memory, and each
  // can be spread into the first three placeholders. The model version and the vector's bytes fill
  // the other two.
  for (const message of messages.raw().iterate()) {
    const vector = Float32Array.from({ length: dims }, () => random() - 0.4);
    insert.run(...message, modelVersion, float32ToLeBytes(vector));
  }
  vectors.exec('COMMIT');
  vectors.close();
  mail.close();
}
