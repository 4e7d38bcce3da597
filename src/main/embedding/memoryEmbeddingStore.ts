/** Vectors in memory, with the messages that they belong to. */
import type { AccountId } from '../../engine/accounts.ts';
import type { EmbeddingVectorStore, MessageText, MissingEmbedding, StoredEmbedding } from './types.ts';

/**
 * Keeps messages and vectors in two maps under the message id. A seeded message counts as missing
 * until `upsert` stores a vector of the asked model version for it. The maps are not checked
 * against each other: a vector is accepted for a message that was never seeded, and pruning an
 * account leaves its messages, which are then missing again.
 */
export interface SeededMessage extends MessageText {
  threadId: string;
  accountId: AccountId;
}

export class MemoryEmbeddingStore implements EmbeddingVectorStore {
  readonly #rows = new Map<string, StoredEmbedding>();
  readonly #messages = new Map<string, SeededMessage>();

  /** Stands in for the mail store: a message is missing or has a text only after this. */
  seedMessage(messageId: string, message: SeededMessage): void {
    this.#messages.set(messageId, message);
  }

  upsert(row: StoredEmbedding): void {
    // The copy lets the caller reuse its array. Reads hand out the stored row itself, so a change
    // to a result changes the store.
    this.#rows.set(row.messageId, { ...row, vector: row.vector.slice() });
  }

  get(messageId: string): StoredEmbedding | undefined {
    return this.#rows.get(messageId);
  }

  listForThreads(accountId: AccountId, threadIds: readonly string[], modelVersion?: string): StoredEmbedding[] {
    const wanted = new Set(threadIds);
    return [...this.#rows.values()].filter(
      (row) =>
        row.accountId === accountId &&
        wanted.has(row.threadId) &&
        (modelVersion === undefined || row.modelVersion === modelVersion),
    );
  }

  /** In the order in which the messages were seeded. */
  listMissing(accountId: AccountId, modelVersion: string, limit: number): MissingEmbedding[] {
    const missing: MissingEmbedding[] = [];
    for (const [messageId, message] of this.#messages) {
      // Checked before adding, so a limit of 0 gives an empty list.
      if (missing.length >= limit) break;
      // A vector of another model version does not count, so a change of model makes the message
      // missing again.
      if (message.accountId !== accountId || this.#rows.get(messageId)?.modelVersion === modelVersion) continue;
      missing.push({ messageId, threadId: message.threadId });
    }
    return missing;
  }

  pruneAccount(accountId: AccountId): number {
    const erased = [...this.#rows.values()].filter((row) => row.accountId === accountId);
    for (const { messageId } of erased) this.#rows.delete(messageId);
    return erased.length;
  }

  getMessageText(messageId: string): MessageText | undefined {
    const message = this.#messages.get(messageId);
    if (!message) return undefined;
    const { subject, bodyText } = message;
    // An unset field is left out altogether, not present with the value undefined.
    return { ...(subject !== undefined && { subject }), ...(bodyText !== undefined && { bodyText }) };
  }
}
