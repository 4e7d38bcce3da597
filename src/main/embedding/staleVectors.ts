/** Brings vectors in step with mail that has gone or changed its conversation. Others are answered in between. */
import type { IndexedMail } from './indexedMail.ts';
import type { VectorConnection } from './vectorConnection.ts';
import { emptyLog } from './vectorFile.ts';
import { createVectorPace } from './vectorPace.ts';

/**
 * Bounds the work done in one go, since the pace is asked only after a whole batch.
 */
const COMPARED_AT_ONCE = 200;

/** Answers how many it has erased. */
export async function eraseOfDeletedMail(mail: IndexedMail, vectors: VectorConnection): Promise<number> {
  const pace = createVectorPace();
  let erased = 0;
  // Goes on behind the last id, not by an offset, so that rows deleted from one batch don't make
  // the next skip any. With 450 vectors the batches are 200, 200 and 50, and an empty one ends the
  // loop.
  const next = (after: string) =>
    vectors
      .sql(
        `SELECT message_id FROM message_embedding WHERE message_id > ? ORDER BY message_id LIMIT ${COMPARED_AT_ONCE}`,
      )
      .pluck()
      .all(after) as string[];
  for (let ids = next(''); ids.length > 0; ids = next(ids.at(-1)!)) {
    for (const id of mail.goneMessages(ids)) {
      // Counts 0 for a row that has vanished during a rest.
      erased += vectors.sql('DELETE FROM message_embedding WHERE message_id = ?').run(id).changes;
    }
    if (pace.isSpent()) await pace.rest();
  }
  // Only warns when it fails, so the count is returned all the same.
  if (erased > 0) emptyLog(vectors.db);
  return erased;
}

interface IndexedConversation {
  accountId: string;
  modelVersion: string;
  threadId: string;
  messages: number;
}

/** Of conversations that turned out to be one, only one has kept its id. */
export async function followJoinedConversations(mail: IndexedMail, vectors: VectorConnection): Promise<void> {
  const pace = createVectorPace();
  // Comparison, grouping and order must name the columns in the same sequence, or batches would
  // skip or repeat groups. Behind (a, v1, t5) comes (a, v1, t6), then (a, v2, t1), then account b.
  const next = ({ accountId, modelVersion, threadId }: Omit<IndexedConversation, 'messages'>) =>
    vectors
      .sql(
        `SELECT account_id AS accountId, model_version AS modelVersion, thread_id AS threadId, count(*) AS messages
         FROM message_embedding WHERE (account_id, model_version, thread_id) > (?, ?, ?)
         GROUP BY account_id, model_version, thread_id
         ORDER BY account_id, model_version, thread_id LIMIT ${COMPARED_AT_ONCE}`,
      )
      .all(accountId, modelVersion, threadId) as IndexedConversation[];
  let conversations = next({ accountId: '', modelVersion: '', threadId: '' });
  for (; conversations.length > 0; conversations = next(conversations.at(-1)!)) {
    const shrunk = new Set(mail.shrunkConversations(conversations));
    // The set holds thread ids alone, so one id under two model versions is followed for both.
    // That does no harm, as `follow` moves only what lies elsewhere.
    for (const conversation of conversations.filter(({ threadId }) => shrunk.has(threadId))) follow(conversation);
    if (pace.isSpent()) await pace.rest();
  }

  function follow({ accountId, modelVersion, threadId }: IndexedConversation): void {
    const messageIds = vectors
      .sql('SELECT message_id FROM message_embedding WHERE account_id = ? AND model_version = ? AND thread_id = ?')
      .pluck()
      .all(accountId, modelVersion, threadId) as string[];
    for (const id of messageIds) {
      // A message without a place is left alone here; `eraseOfDeletedMail` deals with those. Of
      // t9's messages, one still in t9 stays, and one now in t3 gets that id and keeps its vector,
      // so nothing is embedded again.
      const place = mail.placeOf(id);
      if (!place || place.thread_id === threadId) continue;
      vectors.sql('UPDATE message_embedding SET thread_id = ? WHERE message_id = ?').run(place.thread_id, id);
    }
  }
}
