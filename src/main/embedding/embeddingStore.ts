/**
 * Keeps one vector for each message in an encrypted file of its own, and tells which messages have none yet. The mail
 * store is only read.
 */
import type { StoreKeyring } from '../../data/store/storeConnection.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { IndexedMail } from './indexedMail.ts';
import { MissingVectors } from './missingVectors.ts';
import { eraseOfDeletedMail, followJoinedConversations } from './staleVectors.ts';
import type {
  ComparedConversations,
  Conversation,
  EmbeddingVectorStore,
  MessageText,
  MissingEmbedding,
  StoredEmbedding,
} from './types.ts';
import { BUSY_TIMEOUT_MS, VectorConnection } from './vectorConnection.ts';
import { deleteAccountRows } from './vectorFile.ts';
import { float32ToLeBytes, rankSums } from './vectorMath.ts';
import { rowFromDb, VECTOR_COLUMNS, type VectorRow } from './vectorTables.ts';

/**
 * Sits between two SQLite connections, one to the mail and one to the vectors, and passes the
 * search for unembedded messages to a helper that works on both. A write first asks the mail who
 * owns the message and which conversation it is in, and stores that answer with the vector. A
 * comparison runs in pages: the mail gives the next conversations by date, and the vector file
 * gives the vectors of just those. Pruning starts from the stored vectors and asks the mail what
 * is still there.
 */
export class SqliteEmbeddingStore implements EmbeddingVectorStore {
  readonly #mail: IndexedMail;
  readonly #vectors: VectorConnection;
  readonly #missing: MissingVectors;

  /** Throws, and creates nothing, where there is no mail store. Only a plain file needs no keyring. */
  constructor(storePath: string, vectorPath: string, keyring: StoreKeyring | undefined) {
    this.#mail = new IndexedMail(storePath, keyring, BUSY_TIMEOUT_MS);
    try {
      this.#vectors = new VectorConnection(vectorPath, keyring);
    } catch (error) {
      // A constructor that throws hands the caller no object to close, so the mail connection has
      // to be closed here or it would stay open.
      this.#mail.close();
      throw error;
    }
    this.#missing = new MissingVectors(this.#mail, this.#vectors);
  }

  upsert({ messageId, accountId, modelVersion, vector, indexedAtMs }: StoredEmbedding): void {
    // The conversation comes from this lookup, and a `threadId` in the given row is not used.
    const place = this.#mail.placeOf(messageId);
    // Also throws where the mail has no such message: `place` is then undefined and differs from
    // every account id. So a message deleted while its text was being embedded gets no row.
    if (place?.account_id !== accountId) throw new Error('ownership: the account has no such message');
    // The conversation may have been joined with another one since the message was listed.
    this.#vectors
      .sql(`INSERT OR REPLACE INTO message_embedding (${VECTOR_COLUMNS}) VALUES (?, ?, ?, ?, ?, ?)`)
      .run(messageId, place.thread_id, accountId, modelVersion, float32ToLeBytes(vector), indexedAtMs);
  }

  get(messageId: string): StoredEmbedding | undefined {
    const row = this.#vectors
      .sql(`SELECT ${VECTOR_COLUMNS} FROM message_embedding WHERE message_id = ?`)
      .get(messageId);
    return row === undefined ? undefined : rowFromDb(row as VectorRow);
  }

  listForThreads(accountId: AccountId, threadIds: readonly string[], modelVersion?: string): StoredEmbedding[] {
    // Spread into the bound values below, so their number matches the placeholders: two without a
    // version, three with one.
    const version = modelVersion === undefined ? [] : [modelVersion];
    const rows = this.#vectors
      .sql(
        `SELECT ${VECTOR_COLUMNS} FROM message_embedding WHERE account_id = ? ${version.length ? 'AND model_version = ?' : ''}
           AND thread_id IN (SELECT value FROM json_each(?))`,
      )
      .all(accountId, ...version, JSON.stringify(threadIds));
    return (rows as VectorRow[]).map(rowFromDb);
  }

  compareBefore(
    accountId: AccountId,
    modelVersion: string,
    wanted: Float32Array,
    last: Conversation,
    limit: number,
  ): ComparedConversations {
    // `last` itself is not returned. Of conversations with the same time, those with a greater id
    // follow: after (5000, 'b') comes (5000, 'c'), but not (5000, 'a').
    const conversations = this.#mail.conversationsBefore(accountId, last, limit);
    const rows = this.#vectors
      .sql(
        `SELECT thread_id, vector FROM message_embedding WHERE account_id = ? AND model_version = ?
           AND thread_id IN (SELECT value FROM json_each(?)) ORDER BY thread_id`,
      )
      .raw()
      .all(accountId, modelVersion, JSON.stringify(conversations.map(({ thread_id }) => thread_id)));
    return {
      near: rankSums(wanted, rows as [string, Uint8Array][]),
      last: conversations.length < limit ? undefined : conversations.at(-1),
    };
  }

  listMissing(accountId: AccountId, modelVersion: string, limit: number): MissingEmbedding[] {
    return this.#missing.list(accountId, modelVersion, limit);
  }

  isStillLooking(accountId: AccountId): boolean {
    return this.#missing.isStillLooking(accountId);
  }

  getMessageText(messageId: string): MessageText | undefined {
    return this.#mail.text(messageId);
  }

  pruneAccount(accountId: AccountId): Promise<number> {
    return deleteAccountRows(this.#vectors.db, accountId);
  }

  /** Ends the removal of accounts whose vectors could not be erased at the time. */
  async pruneAccountsAbsentFromMail(): Promise<number> {
    // Steps from one account id to the next greater one, so no cursor stays open while rows are
    // deleted between the steps. `min` over no rows is null, which ends the loop.
    const next = this.#vectors.sql('SELECT min(account_id) FROM message_embedding WHERE account_id > ?').pluck();
    let erased = 0;
    for (let id = next.get('') as AccountId | null; id !== null; id = next.get(id) as AccountId | null) {
      if (!this.#mail.hasAccount(id)) erased += await this.pruneAccount(id);
    }
    return erased;
  }

  /** Compares all vectors with the mail and answers how many it erased. Others are answered meanwhile. */
  async pruneDeletedMail(): Promise<number> {
    // The answer counts only what this step erased, not what the next step does for joined
    // conversations.
    const erased = await eraseOfDeletedMail(this.#mail, this.#vectors);
    await followJoinedConversations(this.#mail, this.#vectors);
    return erased;
  }

  close(): void {
    this.#mail.close();
    this.#vectors.close();
  }
}
