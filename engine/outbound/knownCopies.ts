/** Where a message lies as far as the store knows, copies included that were moved and whose new number is unknown. */
import type { Database } from 'better-sqlite3-multiple-ciphers';
import { LOCAL_MAILBOX_PREFIX, type ServerCopy } from '../types.ts';

export type KnownCopies = (messageId: string) => ServerCopy[];

export function createKnownCopies(database: Database): KnownCopies {
  const statement = database.prepare<[string], ServerCopy>(
    `SELECT path, coalesce(uid_validity, '') AS uidValidity, uid FROM message
     JOIN copy ON message_row = row_id JOIN mailbox USING (mailbox_id)
     WHERE message_id = ? AND path NOT GLOB '${LOCAL_MAILBOX_PREFIX}*' ORDER BY mailbox_id, uid`,
  );
  return (messageId) => statement.all(messageId);
}
