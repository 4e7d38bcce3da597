/** Asking which messages lack a vector, as it is done before each batch, where half of the mail has one and where all has. */
import { dirname, join } from 'node:path';
import { SqliteEmbeddingStore } from '../../src/main/embedding/embeddingStore.ts';
import { openVectorDb } from '../../src/main/embedding/vectorFile.ts';
import { VECTOR_COLUMNS, VECTOR_TABLE_DDL } from '../../src/main/embedding/vectorTables.ts';
import { openWithKey } from '../profileStore.ts';
import { benchReaderOptions, benchStore } from './benchStore.ts';
import { figure, percentile, timed, type Figure } from './figure.ts';

const OPENINGS = 15;
const BATCH = 16;
const MODEL = 'model';

export async function benchMissingVectors(): Promise<Figure[]> {
  const { path, accountId } = benchStore();
  const { keyring } = benchReaderOptions;
  const vectorPath = join(dirname(path), 'missing-vectors.sqlite');
  const open = () => new SqliteEmbeddingStore(path, vectorPath, keyring);

  /** The first question after an opening takes longest. */
  async function firstQuestionMs(missing: number): Promise<number> {
    const times: number[] = [];
    for (let opening = 0; opening < OPENINGS; opening++) {
      const store = open();
      let listed: unknown[] = [];
      times.push(await timed(() => (listed = store.listMissing(accountId, MODEL, BATCH))));
      store.close();
      if (listed.length !== missing) throw new Error(`${listed.length} messages lack a vector, not ${missing}`);
    }
    return percentile(times, 0.5);
  }

  /** As if the indexer had come so far, without what the vectors themselves take. */
  function index(share: number): void {
    const mail = openWithKey(path, keyring);
    const messages = mail
      .prepare<unknown[], [string, string]>(
        'SELECT message_id, thread_id FROM message WHERE account_id = ? ORDER BY date_ms DESC',
      )
      .raw()
      .all(accountId);
    mail.close();
    const vectors = openVectorDb(vectorPath, keyring, false);
    vectors.exec(VECTOR_TABLE_DDL);
    const insert = vectors.prepare(
      `INSERT OR IGNORE INTO message_embedding (${VECTOR_COLUMNS}) VALUES (?, ?, ?, ?, ?, 0)`,
    );
    vectors.transaction(() => {
      for (const message of messages.slice(0, messages.length * share)) {
        insert.run(...message, accountId, MODEL, Buffer.alloc(4));
      }
    })();
    vectors.close();
    const store = open();
    // Each question goes a little further through the mail that has its vectors already.
    for (let questions = messages.length / BATCH; questions > 0; questions--) {
      if (store.listMissing(accountId, MODEL, BATCH).length > 0) break;
    }
    store.close();
  }

  index(0.5);
  const halfMs = await firstQuestionMs(BATCH);
  index(1);
  const allMs = await firstQuestionMs(0);
  return [
    figure('asking what lacks a vector, half of the mail indexed', halfMs, 'ms', 16),
    figure('asking what lacks a vector, all of it indexed', allMs, 'ms', 16),
  ];
}
