/** Writes a store as the mail engine would, straight from conversations, for tests and measurements. */
import { closeSync, fsyncSync, openSync } from 'node:fs';
import type { Database } from 'better-sqlite3-multiple-ciphers';
import { countedKeys } from '../engine/store/conversations.ts';
import { latestLayout } from '../engine/store/layout.ts';
import { openKeyed } from '../engine/store/open.ts';
import { SCHEMA, STORE_LAYOUT } from '../engine/store/schema.ts';
import { SCHEMA_VERSION } from '../src/engine/storeFiles.ts';
import type { StoreKeyring } from '../src/data/store/storeConnection.ts';
import { roleOfFolderKey, type AttachmentRef, type EmailAddress } from '../src/engine/mail.ts';
import { dbFileState } from '../src/main/secrets/storeKey.ts';

/**
 * Flags left out mean read and not starred. Only `text` feeds the snippet and the search index;
 * `html` is stored but not indexed.
 */
export interface StoredMessage {
  messageId: string;
  dateMs: number;
  from: EmailAddress;
  to?: EmailAddress[];
  text?: string;
  html?: string;
  isUnread?: boolean;
  isStarred?: boolean;
  attachments?: AttachmentRef[];
}

/**
 * Without folders a thread gets no label rows, and its primary folder is written as `archive`.
 * `messages` must not be empty, because the newest one dates the thread.
 */
export interface StoredThread {
  threadId: string;
  accountId: string;
  /** Where it is listed. */
  folders: string[];
  subject: string | null;
  /** Oldest first. */
  messages: StoredMessage[];
}

/** Without a key the store is plain SQLite. `finish` writes the counts and makes the store readable for others. */
export function createStoreWriter(db: Database) {
  // Has to precede `BEGIN`, as SQLite refuses to change this inside a transaction.
  db.pragma('synchronous = OFF');
  db.exec(SCHEMA);
  // One transaction holds all rows until `finish` commits it; otherwise each insert would be a
  // commit of its own.
  db.exec('BEGIN');
  // Puts a placeholder for each column name, so `account_id, folder` becomes `?, ?`. Values given
  // to `run` must therefore follow the order of the columns.
  const insert = (table: string, columns: string) =>
    db.prepare(`INSERT INTO ${table} (${columns}) VALUES (${columns.replaceAll(/\w+/g, '?')})`);
  const insertThread = insert(
    'thread',
    `thread_id, account_id, subject, snippet, participants_json, message_count, unread_count, has_attachment,
     is_starred, labels_json, primary_folder, last_message_at_ms`,
  );
  const insertMessage = insert(
    'message',
    `message_id, thread_id, account_id, date_ms, is_read, is_starred, is_draft, importance, labels_json, subject,
     snippet, from_json, to_json, cc_json, bcc_json, attach_json, message_id_header, body_text, body_html`,
  );
  const insertLabel = insert('thread_label', 'account_id, folder, thread_id, last_message_at_ms');
  const insertCounts = insert('thread_counts', 'account_id, folder, total, unread');
  const insertSearch = insert('thread_search', 'rowid, subject, participants, from_addr, to_addr, cc_addr, body');

  // The search index is quick only while nothing else is written in between.
  const searchRows: unknown[][] = [];
  const counts = new Map<string, { accountId: string; folder: string; total: number; unread: number }>();

  return {
    db,
    addThread({ threadId, accountId, folders, subject, messages }: StoredThread): void {
      const people = new Map<string, EmailAddress>();
      const labels = JSON.stringify(folders.map(roleOfFolderKey));
      const last = messages.at(-1)!;
      // Senders come newest first, each address once: messages from Ann, Bob and Ann again give
      // Ann, Bob. In the next loop a recipient who is already listed keeps that place but takes
      // the name found there.
      for (const { from } of messages.toReversed()) if (!people.has(from.email)) people.set(from.email, from);
      for (const { to = [] } of messages) for (const person of to) people.set(person.email, person);
      const { lastInsertRowid: rowId } = insertThread.run(
        threadId,
        accountId,
        subject,
        last.text?.slice(0, 100) ?? null,
        JSON.stringify([...people.values()]),
        messages.length,
        messages.filter(({ isUnread }) => isUnread).length,
        messages.some(({ attachments }) => attachments?.length) ? 1 : 0,
        messages.some(({ isStarred }) => isStarred) ? 1 : 0,
        labels,
        folders[0] ?? 'archive',
        last.dateMs,
      );
      for (const folder of folders) insertLabel.run(accountId, folder, threadId, last.dateMs);
      for (const folder of countedKeys(folders)) {
        const key = `${accountId}\n${folder}`;
        const count = counts.get(key) ?? { accountId, folder, total: 0, unread: 0 };
        count.total++;
        // Counts threads, not messages: a thread with three unread messages adds 1 here, while its
        // own row says 3.
        if (messages.some(({ isUnread }) => isUnread)) count.unread++;
        counts.set(key, count);
      }
      for (const { messageId, dateMs, from, to = [], text, html, isUnread, isStarred, attachments = [] } of messages) {
        insertMessage.run(
          messageId,
          threadId,
          accountId,
          dateMs,
          isUnread ? 0 : 1,
          isStarred ? 1 : 0,
          0,
          'normal',
          labels,
          subject,
          text?.slice(0, 100) ?? null,
          JSON.stringify(from),
          JSON.stringify(to),
          '[]',
          '[]',
          JSON.stringify(attachments),
          `<${messageId}@mail.example>`,
          text ?? null,
          html ?? null,
        );
      }
      // Carries the rowid of the thread's row, by which a search hit leads back to its thread. The
      // order is that of the columns of `insertSearch`.
      searchRows.push([
        rowId,
        subject ?? '',
        words([...people.values()]),
        words(messages.map(({ from }) => from)),
        words(messages.flatMap(({ to = [] }) => to)),
        '',
        messages.map(({ text = '' }) => text).join('\n'),
      ]);
    },

    finish(): void {
      for (const row of searchRows) insertSearch.run(...row);
      for (const { accountId, folder, total, unread } of counts.values()) {
        insertCounts.run(accountId, folder, total, unread);
      }
      // Ends the transaction begun when the writer was made, so `finish` is called once, after the
      // last `addThread`.
      db.exec(`INSERT INTO schema_meta (id, version) VALUES (1, ${SCHEMA_VERSION}); COMMIT`);
      db.pragma(`user_version = ${latestLayout(STORE_LAYOUT)}`);
    },
  };
}

export function createEncryptedStoreWriter(path: string, keyHex: string) {
  const db = openKeyed(path, keyHex);
  // Nobody reads along, and a store that was not finished is thrown away.
  db.pragma('journal_mode = DELETE');
  // Without a journal SQLite cannot roll back, so a failed write leaves a file that is of no use.
  db.pragma('journal_mode = OFF');
  // A negative size counts KiB, here about 1 GB, so that pages seldom have to leave memory while
  // writing.
  db.pragma('cache_size = -1000000');
  const writer = createStoreWriter(db);
  return {
    ...writer,
    finish(): void {
      writer.finish();
      // Possible only after the commit in `writer.finish`. The file itself remembers WAL mode, so
      // later connections find it set.
      db.pragma('journal_mode = WAL');
      db.close();
      // Whoever measures next must not wait for the disk.
      const file = openSync(path, 'r+');
      // With `synchronous` off SQLite left the flushing to the system, so it is done here, after
      // closing.
      fsyncSync(file);
      closeSync(file);
    },
  };
}

/** Reads what `createEncryptedStoreWriter` has written. */
export const keyringFor = (keyHex: string): StoreKeyring => ({
  fileState: (path) => dbFileState(path),
  applyTo(connection) {
    // The order matters: cipher and format must be chosen before the key is applied. The `x'…'`
    // form hands over the hex digits as a raw key instead of a passphrase.
    for (const pragma of [`cipher='sqlcipher'`, 'legacy=4', `key="x'${keyHex}'"`]) connection.pragma(pragma);
  },
});

/**
 * Drops repeated lines, not repeated addresses: one address under two names stays twice, so that
 * both names can be found.
 */
function words(people: EmailAddress[]): string {
  return [...new Set(people.map(({ display_name, email }) => `${display_name ?? ''} ${email}`))].join('\n');
}
