/**
 * What must outlive everything else: changes that wait for a connection, the exact bytes of drafts, and what is
 * known of each send. It lies beside the mail store, under the same key, and a rebuilt store leaves it alone.
 */
import { existsSync, renameSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Database } from 'better-sqlite3-multiple-ciphers';
import type { Engine } from '../types.ts';

export const QUEUE_FILE = 'tavren-mail-opqueue.sqlite';

const TABLES = `
  CREATE TABLE IF NOT EXISTS change (
    op_id INTEGER PRIMARY KEY AUTOINCREMENT,
    account_id TEXT NOT NULL,
    message_id TEXT NOT NULL,
    task_json TEXT NOT NULL,
    target_json TEXT NOT NULL,
    is_shown INTEGER NOT NULL DEFAULT 0,
    status TEXT NOT NULL DEFAULT 'waiting',
    error TEXT
  );
  CREATE INDEX IF NOT EXISTS change_by_account ON change (account_id, status, op_id);
  CREATE TABLE IF NOT EXISTS draft (
    account_id TEXT NOT NULL,
    draft_id TEXT NOT NULL,
    rfc822 BLOB,
    sha256 TEXT,
    uploaded_sha256 TEXT,
    copies_json TEXT NOT NULL DEFAULT '[]',
    from_identity TEXT,
    PRIMARY KEY (account_id, draft_id)
  );
  CREATE TABLE IF NOT EXISTS submission (
    account_id TEXT NOT NULL,
    draft_id TEXT NOT NULL,
    state TEXT NOT NULL,
    sha256 TEXT NOT NULL,
    message_id_header TEXT NOT NULL,
    submitted_at_ms INTEGER NOT NULL,
    rfc822 BLOB,
    copies_json TEXT NOT NULL DEFAULT '[]',
    sent_append_ref TEXT,
    PRIMARY KEY (account_id, draft_id)
  );
  CREATE TABLE IF NOT EXISTS spent_intent (digest TEXT PRIMARY KEY, spent_ms INTEGER NOT NULL);
  CREATE TABLE IF NOT EXISTS snooze (
    message_id TEXT PRIMARY KEY,
    account_id TEXT NOT NULL,
    wake_ms INTEGER NOT NULL
  );
`;

export interface OpenedQueue {
  db: Database;
  /** The file of before could not be read and was put aside under another name. */
  wasUnreadable: boolean;
}

export function openQueueDatabase({ database, openBeside }: Pick<Engine, 'database' | 'openBeside'>): OpenedQueue {
  try {
    return { db: prepare(openBeside(QUEUE_FILE)), wasUnreadable: false };
  } catch (error) {
    const { code } = error as { code?: string };
    if (code !== 'SQLITE_NOTADB' && !code?.startsWith('SQLITE_CORRUPT')) throw error;
  }
  const path = join(dirname(database.name), QUEUE_FILE);
  const free = Array.from({ length: 1000 }, (_, n) => `${path}.corrupt-${n + 1}`).find((name) => !existsSync(name));
  for (const part of ['', '-wal', '-shm']) {
    if (existsSync(path + part)) renameSync(path + part, `${free}${part}`);
  }
  return { db: prepare(openBeside(QUEUE_FILE)), wasUnreadable: true };
}

function prepare(db: Database): Database {
  try {
    // A draft or the record of a send must be on the disk before anyone is told so.
    db.pragma('synchronous=FULL');
    db.exec(TABLES);
    // A queue from before drafts had a sender of their own.
    const hasSender = db.prepare(`SELECT 1 FROM pragma_table_info('draft') WHERE name = 'from_identity'`).get();
    if (!hasSender) db.exec('ALTER TABLE draft ADD COLUMN from_identity TEXT');
    return db;
  } catch (error) {
    db.close();
    throw error;
  }
}

/** An account was removed, or goes on under another id. */
export function moveAccount(db: Database, from: string, to: string | undefined): void {
  db.transaction(() => {
    for (const table of ['change', 'draft', 'submission', 'snooze']) {
      if (to !== undefined)
        db.prepare(`UPDATE OR REPLACE ${table} SET account_id = ? WHERE account_id = ?`).run(to, from);
      else db.prepare(`DELETE FROM ${table} WHERE account_id = ?`).run(from);
    }
  })();
}
