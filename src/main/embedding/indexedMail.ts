/** What the search by meaning reads of the mail store. */
import { StoreConnection } from '../../data/store/storeConnection.ts';
import type { StoreKeyring } from '../../data/store/storeConnection.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { withoutUnspacedWords } from '../../engine/unspacedWords.ts';
import type { Conversation, MessageText } from './types.ts';

/** A longer text takes too long to read. What stands for it is the beginning, and nobody embeds much more of a text. */
const LONGEST_TEXT_BYTES = 1_000_000;
/** Each message is read once, so there is little to keep. */
const CACHE_KB = 4000;

const CONVERSATIONS_BEFORE = `SELECT account_id, last_message_at_ms, thread_id FROM thread
  WHERE account_id = ? AND last_message_at_ms <= ? AND (last_message_at_ms < ? OR thread_id > ?)
  ORDER BY last_message_at_ms DESC, thread_id LIMIT ?`;
const MET_MESSAGES = 'SELECT row_id, message_id, account_id, thread_id, date_ms FROM message';

export interface MetMessage {
  row_id: number;
  account_id: AccountId;
  thread_id: string;
  date_ms: number;
}

/** Of a text, "typeof" and "octet_length" read only where it begins; any other question reads all of it, which can be 8 MB. */
export class IndexedMail extends StoreConnection {
  constructor(path: string, keyring: StoreKeyring | undefined, busyTimeoutMs: number) {
    super(path, { keyring, busyTimeoutMs, cacheKb: CACHE_KB });
  }

  text(messageId: string): MessageText | undefined {
    const [row] = this.all<{ subject: string | null; written: string | null; is_for_search: number }>(
      `SELECT subject, typeof(search_text) = 'text' AS is_for_search,
         iif(coalesce(octet_length(search_text), octet_length(body_text)) > ${LONGEST_TEXT_BYTES}, snippet,
           coalesce(search_text, body_text)) AS written
       FROM message WHERE message_id = ?`,
      messageId,
    );
    if (!row) return undefined;
    const { subject, written, is_for_search: isForSearch } = row;
    return {
      ...(subject !== null && { subject }),
      ...(written !== null && { bodyText: isForSearch ? withoutUnspacedWords(written) : written }),
    };
  }

  /** To whom a message belongs, and to which conversation. */
  placeOf(messageId: string): { thread_id: string; account_id: AccountId } | undefined {
    return this.all<{ thread_id: string; account_id: AccountId }>(
      'SELECT thread_id, account_id FROM message WHERE message_id = ?',
      messageId,
    )[0];
  }

  messageAt(rowId: number) {
    return this.all<{
      message_id: string;
      thread_id: string;
      account_id: AccountId;
      has_come: number;
      words: string;
    }>(
      `SELECT message_id, thread_id, account_id, 'text' IN (typeof(body_text), typeof(body_html)) AS has_come,
         coalesce(subject, '') || coalesce(snippet, '') AS words
       FROM message WHERE row_id = ?`,
      rowId,
    )[0];
  }

  newestRow(): number {
    return this.all<{ row_id: number | null }>('SELECT max(row_id) AS row_id FROM message')[0]!.row_id ?? 0;
  }

  messagesBehind(rowId: number, limit: number): (MetMessage & { message_id: string })[] {
    return this.all(`${MET_MESSAGES} WHERE row_id > ? ORDER BY row_id LIMIT ?`, rowId, limit);
  }

  messagesOf(threadIds: string[]): MetMessage[] {
    return this.all(`${MET_MESSAGES} WHERE thread_id IN (SELECT value FROM json_each(?))`, JSON.stringify(threadIds));
  }

  /** The next conversations of an account, from the newest to the oldest. */
  conversationsBefore(accountId: AccountId, { last_message_at_ms: ms, thread_id: id }: Conversation, limit: number) {
    return this.all<Conversation>(CONVERSATIONS_BEFORE, accountId, ms, ms, id, limit);
  }

  /** Their messages. */
  messagesBefore(accountId: AccountId, { last_message_at_ms: ms, thread_id: id }: Conversation, limit: number) {
    return this.all<MetMessage & Conversation>(
      `SELECT row_id, account_id, date_ms, thread_id, last_message_at_ms
       FROM (${CONVERSATIONS_BEFORE})
       CROSS JOIN (SELECT row_id, date_ms, thread_id FROM message) USING (thread_id)`,
      accountId,
      ms,
      ms,
      id,
      limit,
    );
  }

  hasAccount(accountId: AccountId): boolean {
    return this.all('SELECT 1 FROM thread WHERE account_id = ? LIMIT 1', accountId).length > 0;
  }

  /** Those of the messages that are not there any more. */
  goneMessages(messageIds: string[]): string[] {
    return this.all<{ value: string }>(
      'SELECT value FROM json_each(?) AS known WHERE NOT EXISTS (SELECT 1 FROM message WHERE message_id = known.value)',
      JSON.stringify(messageIds),
    ).map(({ value }) => value);
  }

  /** Of conversations with the number of their messages, those that have fewer by now. */
  shrunkConversations(known: { threadId: string; messages: number }[]): string[] {
    return this.all<{ thread_id: string }>(
      `SELECT value ->> 'threadId' AS thread_id FROM json_each(?)
       WHERE (SELECT count(*) FROM message WHERE thread_id = value ->> 'threadId') < value ->> 'messages'`,
      JSON.stringify(known),
    ).map(({ thread_id: threadId }) => threadId);
  }
}
