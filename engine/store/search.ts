/** Searches the mail on this computer and says which fields a conversation was found by. */
import type { LocalSearchHit } from '../../src/engine/events.ts';
import type { AttachmentRef, FolderRole } from '../../src/engine/mail.ts';
import type { Sql } from './statements.ts';

const FIELDS = { subject: 'subject', from_addr: 'from', to_addr: 'to', cc_addr: 'cc', body: 'body' };

interface HitRow {
  row_id: number;
  thread_id: string;
  account_id: string;
  subject: string | null;
  snippet: string | null;
  last_message_at_ms: number;
  primary_folder: string;
  labels_json: string;
}

/** What must occur: each word, and words in double quotes next to each other. */
export const wantedWords = (query: string): string[] =>
  (query.match(/"[^"]+"|[^\s"]+/g) ?? [])
    .map((word) => word.replaceAll('"', ''))
    .filter((word) => /[\p{L}\p{N}]/u.test(word));

/** Nothing the user types is query syntax. */
const phrases = (query: string): string[] => wantedWords(query).map((word) => `"${word}"`);

/**
 * The folders of an account in which a search of this computer may miss something: they have not been read to their end,
 * or hold messages without their text or with a part of it. All of them while the folders are not known.
 */
export const foldersToAsk = (sql: Sql, accountId: string, paths: string[]): string[] =>
  sql(
    `SELECT wanted.value FROM json_each(?) AS wanted
     LEFT JOIN mailbox ON account_id = ? AND mailbox.path = wanted.value
     WHERE coalesce(is_complete, 0) = 0
       OR EXISTS (SELECT 1 FROM known_copy WHERE mailbox_id = mailbox.mailbox_id AND has_body = 0)
       OR mailbox_id IN (
         SELECT mailbox_id FROM message INDEXED BY message_cut JOIN known_copy ON message_row = row_id
         WHERE account_id = ? AND octet_length(search_text) >= 500000)
     ORDER BY wanted.key`,
  )
    .pluck()
    .all(JSON.stringify(paths), accountId, accountId) as string[];

/** The latest conversations of an account that hold all of it, as a mail server is asked for them. */
export function findThreads(sql: Sql, text: string, accountId: string, limit: number): string[] {
  const wanted = phrases(text);
  if (!wanted.length) return [];
  // The matches are gathered once: looked up for each conversation, a common word takes a hundred times as long.
  return sql(
    `SELECT thread_id FROM thread WHERE account_id = ?
       AND +row_id IN (SELECT rowid FROM thread_search WHERE thread_search MATCH ?)
     ORDER BY last_message_at_ms DESC LIMIT ?`,
  )
    .pluck()
    .all(accountId, wanted.join(' AND '), limit) as string[];
}

export function searchLocal(sql: Sql, query: string, accountId: string | null, limit: number): LocalSearchHit[] {
  const wanted = phrases(query);
  if (!wanted.length) return [];
  const rows = sql(
    `SELECT thread.* FROM thread_search JOIN thread ON row_id = thread_search.rowid
     WHERE thread_search MATCH ? AND (? IS NULL OR account_id = ?) ORDER BY last_message_at_ms DESC LIMIT ?`,
  ).all(wanted.join(' AND '), accountId, accountId, limit) as HitRow[];

  const rowIds = JSON.stringify(rows.map(({ row_id }) => row_id));
  const matched = Object.entries(FIELDS).map(([column, name]) => {
    const found = sql(
      'SELECT rowid FROM thread_search WHERE thread_search MATCH ? AND rowid IN (SELECT value FROM json_each(?))',
    ).all(`${column} : (${wanted.join(' OR ')})`, rowIds) as { rowid: number }[];
    return { name, rowIds: new Set(found.map(({ rowid }) => rowid)) };
  });
  return rows.map((row) => {
    const lists = sql(`SELECT attach_json FROM message WHERE thread_id = ? AND attach_json <> '[]'`).all(
      row.thread_id,
    ) as { attach_json: string }[];
    return {
      thread_id: row.thread_id,
      account_id: row.account_id,
      subject: row.subject,
      snippet: row.snippet,
      last_message_at_ms: row.last_message_at_ms,
      primary_folder: row.primary_folder,
      labels: JSON.parse(row.labels_json) as FolderRole[],
      matched: matched.filter(({ rowIds }) => rowIds.has(row.row_id)).map(({ name }) => name),
      attachment_names: lists.flatMap(({ attach_json }) =>
        (JSON.parse(attach_json) as AttachmentRef[]).map(({ filename }) => filename),
      ),
    };
  });
}
