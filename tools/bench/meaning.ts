/** Searches by words and by meaning, as the assistant makes them, in a mailbox whose messages all have vectors. */
import { dirname, join } from 'node:path';
import { SqliteEmbeddingStore } from '../../src/main/embedding/embeddingStore.ts';
import { createMiniLmEmbedder, stopMiniLmEmbedder } from '../../src/main/embedding/miniLmEmbedder.ts';
import type { Embedder } from '../../src/main/embedding/types.ts';
import { EMBEDDINGS_FILE, openVectorDb } from '../../src/main/embedding/vectorFile.ts';
import { float32ToLeBytes } from '../../src/main/embedding/vectorMath.ts';
import { VECTOR_COLUMNS, VECTOR_TABLE_DDL } from '../../src/main/embedding/vectorTables.ts';
import { LiveReaderHost } from '../../src/main/reader/liveReaderHost.ts';
import { createMailSearch } from '../../src/main/search/mailSearch.ts';
import { openWithKey } from '../profileStore.ts';
import { createRandom } from '../random.ts';
import { benchReaderOptions, benchStore } from './benchStore.ts';
import { figure, percentile, timed, type Figure } from './figure.ts';

const ROUNDS = 100;
const MODEL = join(import.meta.dirname, '../../resources/minilm');

export async function benchMeaning(): Promise<Figure[]> {
  const { path, accountId, rareWord, commonWords } = benchStore();
  const { keyring } = benchReaderOptions;
  const embedder = await createMiniLmEmbedder({ cacheDir: MODEL });
  if (!embedder) throw new Error('the model could not be loaded');
  const vectorPath = join(dirname(path), EMBEDDINGS_FILE);
  writeVectors(path, vectorPath, embedder);

  const reader = new LiveReaderHost({ env: {}, daemonDbPath: path, readerOptions: benchReaderOptions });
  const embeddingStore = new SqliteEmbeddingStore(path, vectorPath, keyring);
  const search = createMailSearch({
    reader,
    listAccountIds: async () => [accountId],
    meaning: () => ({ embedder, embeddingStore }),
  });
  const queries = [rareWord, commonWords.join(' '), 'medical check-up', 'is:unread'];
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    const query = queries[round % queries.length];
    times.push(
      await timed(async () => {
        const { threads } = await search({ query, account_id: accountId });
        if (!threads.some(({ match_reason }) => match_reason.includes('dense')))
          throw new Error('no vector was compared');
      }),
    );
  }
  reader.close();
  embeddingStore.close();
  stopMiniLmEmbedder();
  return [figure('search by words and meaning in one mailbox, 95th percentile', percentile(times, 0.95), 'ms', 50)];
}

/** The model would take hours for so much mail, and how long a comparison takes does not depend on what is compared. */
function writeVectors(storePath: string, vectorPath: string, { dims, modelVersion }: Embedder): void {
  const { keyring } = benchReaderOptions;
  const random = createRandom(7);
  const mail = openWithKey(storePath, keyring);
  const vectors = openVectorDb(vectorPath, keyring, false);
  vectors.exec(VECTOR_TABLE_DDL);
  const insert = vectors.prepare(`INSERT INTO message_embedding (${VECTOR_COLUMNS}) VALUES (?, ?, ?, ?, ?, 0)`);
  vectors.exec('BEGIN');
  const messages = mail.prepare<[], [string, string, string]>('SELECT message_id, thread_id, account_id FROM message');
  for (const message of messages.raw().iterate()) {
    const vector = Float32Array.from({ length: dims }, () => random() - 0.4);
    insert.run(...message, modelVersion, float32ToLeBytes(vector));
  }
  vectors.exec('COMMIT');
  vectors.close();
  mail.close();
}
