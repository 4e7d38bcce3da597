/** The tables of the vector file, and how a row becomes a record. */
import type { StoredEmbedding } from './types.ts';
import { leBytesToFloat32 } from './vectorMath.ts';

/**
 * The migration uses this list both to read and to insert, and matches values by position against
 * six placeholders. A column added here needs another placeholder there, and a place in the table
 * below.
 */
export const VECTOR_COLUMNS = 'message_id, thread_id, account_id, model_version, vector, indexed_at_ms';

/** Creates what is not there yet. */
export const VECTOR_TABLE_DDL = `
  CREATE TABLE IF NOT EXISTS message_embedding (
    message_id TEXT PRIMARY KEY,
    thread_id TEXT NOT NULL,
    account_id TEXT NOT NULL,
    model_version TEXT NOT NULL,
    vector BLOB NOT NULL,
    indexed_at_ms INTEGER NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_client_embedding_account ON message_embedding (account_id, model_version, thread_id);

  -- What \`missingVectors.ts\` remembers. Row numbers are those of the mail store.
  -- Messages that were met and may lack a vector.
  CREATE TABLE IF NOT EXISTS met_message (row_id INTEGER PRIMARY KEY, account_id TEXT NOT NULL, date_ms INTEGER NOT NULL);
  CREATE INDEX IF NOT EXISTS met_message_by_time ON met_message (account_id, date_ms, row_id);
  -- The conversation up to which the mail of an account has been gone through, the newest first.
  CREATE TABLE IF NOT EXISTS account_progress (
    account_id TEXT PRIMARY KEY,
    model_version TEXT NOT NULL,
    last_message_at_ms INTEGER NOT NULL,
    thread_id TEXT NOT NULL
  );
  -- Messages that were the last in the store at some time. Those behind the newest that still stands there are new.
  CREATE TABLE IF NOT EXISTS milestone (row_id INTEGER PRIMARY KEY, message_id TEXT NOT NULL);
`;

/**
 * A row as the database hands it out, with the column names as keys. The vector is still in its
 * stored bytes.
 */
export interface VectorRow {
  message_id: string;
  thread_id: string;
  account_id: string;
  model_version: string;
  vector: Uint8Array;
  indexed_at_ms: number;
}

/**
 * Decoding copies the vector, so the record doesn't depend on the row's buffer afterwards: 1536
 * bytes become 384 values. It throws if the number of bytes is not a multiple of four, so one
 * malformed row fails the conversion instead of giving a shortened vector.
 */
export const rowFromDb = (row: VectorRow): StoredEmbedding => ({
  messageId: row.message_id,
  threadId: row.thread_id,
  accountId: row.account_id,
  modelVersion: row.model_version,
  vector: leBytesToFloat32(row.vector),
  indexedAtMs: row.indexed_at_ms,
});
