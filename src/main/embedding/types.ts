/**
 * What the parts that search by meaning know of each other. `miniLmEmbedder.ts` turns texts into vectors, `embeddingStore.ts`
 * keeps one for each message, `embeddingIndexer.ts` fills it, `semanticSearch.ts` brings them together.
 */
import type { AccountId } from '../../engine/accounts.ts';

export interface Embedder {
  /** Vectors of different versions can't be compared. */
  modelVersion: string;
  /** How long a vector is. */
  dims: number;
  /** A vector of length 1 for each text, in their order. Rejects as a whole. */
  embed(texts: readonly string[]): Promise<Float32Array[]>;
}

export interface StoredEmbedding {
  messageId: string;
  threadId: string;
  accountId: AccountId;
  modelVersion: string;
  vector: Float32Array;
  indexedAtMs: number;
}

export interface MissingEmbedding {
  messageId: string;
  threadId: string;
}

export interface MessageText {
  subject?: string;
  bodyText?: string;
}

/** Its place among the others, which lie in the order of time. */
export interface Conversation {
  last_message_at_ms: number;
  thread_id: string;
}

export interface ComparedConversations {
  /** Those that point the query's way at all. */
  near: { id: string; score: number }[];
  /** Absent behind the oldest. */
  last: Conversation | undefined;
}

/** Before all others of an account. */
export const NEWEST: Conversation = { last_message_at_ms: Number.MAX_SAFE_INTEGER, thread_id: '' };

/** Each call throws when its database can't be read or written. */
export interface EmbeddingVectorStore {
  upsert(row: StoredEmbedding): void;
  get(messageId: string): StoredEmbedding | undefined;
  listForThreads(accountId: AccountId, threadIds: readonly string[], modelVersion?: string): StoredEmbedding[];
  /** Compares the account's next conversations behind this one, from the newest to the oldest. */
  compareBefore?(
    accountId: AccountId,
    modelVersion: string,
    wanted: Float32Array,
    last: Conversation,
    limit: number,
  ): ComparedConversations;
  /** Messages that have a text and no vector of this version, the newest first. */
  listMissing(accountId: AccountId, modelVersion: string, limit: number): MissingEmbedding[];
  /** Whether the last list of this account's messages was short only because looking takes time. The next one goes on. */
  isStillLooking?(accountId: AccountId): boolean;
  /** Answers how many were erased. With years of mail that takes seconds, in which others are answered too. */
  pruneAccount?(accountId: AccountId): number | Promise<number>;
  getMessageText?(messageId: string): MessageText | undefined;
}

/** What a search by meaning works with. */
export interface SemanticLaneDeps {
  embedder?: Embedder | null | undefined;
  embeddingStore?: EmbeddingVectorStore | null | undefined;
  /** Whether a search may first index a batch, where few of its conversations have vectors. It may without this. */
  lazyIndexOnSearch?: boolean | undefined;
  /** Asked again at each step: once the user has turned the search by meaning off, nothing more is compared or stored. */
  isTurnedOn?(): boolean;
  semanticTimeoutMs?: number | undefined;
  /** For how long vectors of older mail may be compared. */
  comparisonMs?: number | undefined;
}

export interface IndexResult {
  /** Messages that were listed as missing. */
  attempted: number;
  indexed: number;
  /** Without a text or a vector, or whose vector could not be stored. */
  skipped: number;
  degraded: boolean;
}

export type IndexMissingStopReason = 'degraded' | 'empty' | 'cancelled' | 'busy' | 'budget' | 'complete';

export interface IndexMissingResult extends IndexResult {
  rounds: number;
  stoppedReason: IndexMissingStopReason;
}

export interface SemanticIndexingProgress {
  active: boolean;
  indexed: number;
  attempted: number;
  skipped: number;
  rounds: number;
  /** Of the last run that has ended. */
  stoppedReason?: IndexMissingStopReason;
}
