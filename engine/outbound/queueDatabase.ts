/**
 * What must outlive everything else: changes that wait for a connection, the exact bytes of drafts and of imported mail,
 * the rules for new mail, and what is known of each send. It lies beside the mail store, under the same key, and a rebuilt store leaves it alone.
 */
import type { Database } from 'better-sqlite3-multiple-ciphers';
import { openFile, type FileKind, type OpenedFile } from '../store/storeFile.ts';

const TABLES = `
  CREATE TABLE change (
    op_id INTEGER PRIMARY KEY AUTOINCREMENT,
    account_id TEXT NOT NULL,
    message_id TEXT NOT NULL,
    task_json TEXT NOT NULL,
    target_json TEXT NOT NULL,
    is_shown INTEGER NOT NULL DEFAULT 0,
    status TEXT NOT NULL DEFAULT 'waiting',
    error TEXT,
    -- Nothing where the user himself has made it.
    rule_id INTEGER
  );
  CREATE INDEX change_by_account ON change (account_id, status, op_id);
  CREATE TABLE draft (
    account_id TEXT NOT NULL,
    draft_id TEXT NOT NULL,
    rfc822 BLOB,
    sha256 TEXT,
    uploaded_sha256 TEXT,
    copies_json TEXT NOT NULL DEFAULT '[]',
    from_identity TEXT,
    refused_sha256 TEXT,
    -- When it was found that another device had changed it or taken it away. Of one that was deleted, that alone is left.
    taken_ms INTEGER,
    PRIMARY KEY (account_id, draft_id)
  );
  -- Versions of drafts on their way to the server. One without an answer may have arrived, or may still.
  CREATE TABLE upload (
    upload_id INTEGER PRIMARY KEY AUTOINCREMENT,
    account_id TEXT NOT NULL,
    draft_id TEXT NOT NULL,
    sha256 TEXT NOT NULL,
    lost_ms INTEGER NOT NULL
  );
  CREATE TABLE submission (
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
  CREATE TABLE scheduled_send (
    op_id INTEGER PRIMARY KEY AUTOINCREMENT,
    account_id TEXT NOT NULL,
    draft_id TEXT NOT NULL,
    sha256 TEXT NOT NULL,
    send_at_ms INTEGER NOT NULL,
    expires_ms INTEGER NOT NULL,
    subject TEXT NOT NULL,
    recipients_json TEXT NOT NULL,
    error TEXT,
    UNIQUE (account_id, draft_id)
  );
  CREATE TABLE spent_intent (digest TEXT PRIMARY KEY, spent_ms INTEGER NOT NULL);
  CREATE TABLE snooze (
    message_id TEXT PRIMARY KEY,
    account_id TEXT NOT NULL,
    wake_ms INTEGER NOT NULL,
    -- Where the user saw it then. None where that is not known.
    places_json TEXT NOT NULL DEFAULT '[]'
  );
  CREATE TABLE imported (
    uid INTEGER PRIMARY KEY AUTOINCREMENT,
    account_id TEXT NOT NULL,
    digest TEXT NOT NULL,
    path TEXT NOT NULL,
    is_read INTEGER NOT NULL,
    is_starred INTEGER NOT NULL,
    is_draft INTEGER NOT NULL,
    received_ms INTEGER NOT NULL,
    UNIQUE (account_id, digest)
  );
  -- Rules that we run on new mail.
  CREATE TABLE local_rule (
    rule_id INTEGER PRIMARY KEY AUTOINCREMENT,
    account_id TEXT NOT NULL,
    position INTEGER NOT NULL,
    name TEXT NOT NULL,
    is_enabled INTEGER NOT NULL,
    conditions_json TEXT NOT NULL,
    actions_json TEXT NOT NULL
  );
  -- Apart, so that a changed flag does not write a whole message again.
  CREATE TABLE imported_source (uid INTEGER PRIMARY KEY, rfc822 BLOB NOT NULL);
  -- By what a mailbox in the cloud is known again: linked once more, it has another id. Also whose it is.
  CREATE TABLE cloud_mailbox (account_id TEXT PRIMARY KEY, digest TEXT NOT NULL, person_sha256 TEXT);
`;

export const QUEUE: FileKind = {
  // `store/layout.ts` tells how a table is changed.
  layout: {
    tables: TABLES,
    steps: {
      // Drafts have a sender of their own, and mail can be imported. Files of before the first number may have both.
      1(db) {
        const hasSender = db.prepare(`SELECT 1 FROM pragma_table_info('draft') WHERE name = 'from_identity'`).get();
        if (!hasSender) db.exec('ALTER TABLE draft ADD COLUMN from_identity TEXT');
        db.exec(`CREATE TABLE IF NOT EXISTS imported (uid INTEGER PRIMARY KEY AUTOINCREMENT, account_id TEXT NOT NULL,
            digest TEXT NOT NULL, path TEXT NOT NULL, is_read INTEGER NOT NULL, is_starred INTEGER NOT NULL,
            is_draft INTEGER NOT NULL, received_ms INTEGER NOT NULL, UNIQUE (account_id, digest));
          CREATE TABLE IF NOT EXISTS imported_source (uid INTEGER PRIMARY KEY, rfc822 BLOB NOT NULL)`);
      },
      2: `ALTER TABLE draft ADD COLUMN refused_sha256 TEXT;
      CREATE TABLE upload (upload_id INTEGER PRIMARY KEY AUTOINCREMENT, account_id TEXT NOT NULL, draft_id TEXT NOT NULL,
        sha256 TEXT NOT NULL, lost_ms INTEGER NOT NULL)`,
      // Letters can be sent later.
      3: `CREATE TABLE scheduled_send (op_id INTEGER PRIMARY KEY AUTOINCREMENT, account_id TEXT NOT NULL,
        draft_id TEXT NOT NULL, sha256 TEXT NOT NULL, send_at_ms INTEGER NOT NULL, expires_ms INTEGER NOT NULL,
        subject TEXT NOT NULL, recipients_json TEXT NOT NULL, error TEXT, UNIQUE (account_id, draft_id))`,
      // Rules run on new mail.
      4: `ALTER TABLE change ADD COLUMN rule_id INTEGER;
      CREATE TABLE local_rule (rule_id INTEGER PRIMARY KEY AUTOINCREMENT, account_id TEXT NOT NULL,
        position INTEGER NOT NULL, name TEXT NOT NULL, is_enabled INTEGER NOT NULL, conditions_json TEXT NOT NULL,
        actions_json TEXT NOT NULL)`,
      // What waits to be sent does not leave once another device has taken its draft away.
      5: 'ALTER TABLE draft ADD COLUMN taken_ms INTEGER',
      // Imported mail outlives the removal of a mailbox in the cloud.
      6: 'CREATE TABLE cloud_mailbox (account_id TEXT PRIMARY KEY, digest TEXT NOT NULL)',
      // Snoozed messages come back from where they were.
      7: `ALTER TABLE snooze ADD COLUMN places_json TEXT NOT NULL DEFAULT '[]'`,
      // Of imported mail each person is told only of their own.
      8: 'ALTER TABLE cloud_mailbox ADD COLUMN person_sha256 TEXT',
    },
  },
  asideSuffix: '.unusable-',
  // The first keeps a number that was given once from being given again.
  irreplaceable: ['sqlite_sequence', ...Array.from(TABLES.matchAll(/CREATE TABLE (\w+)/g), ([, name]) => name!)],
};

/** `isExpected` where mailboxes were here before, and so this file. */
export function openQueueDatabase(path: string, keyHex: string, isExpected = false): OpenedFile {
  const opened = openFile(path, keyHex, QUEUE, isExpected);
  // A draft or the record of a send must be on the disk before anyone is told so.
  opened.db.pragma('synchronous=FULL');
  return opened;
}

/** An account was removed, or goes on under another id. */
export function moveAccount(db: Database, from: string, to: string | undefined): void {
  db.transaction(() => {
    for (const table of ['change', 'draft', 'upload', 'submission', 'scheduled_send', 'snooze', 'local_rule']) {
      if (to !== undefined)
        db.prepare(`UPDATE OR REPLACE ${table} SET account_id = ? WHERE account_id = ?`).run(to, from);
      else db.prepare(`DELETE FROM ${table} WHERE account_id = ?`).run(from);
    }
  })();
}

/**
 * An account has another server or login. Whether that one has the drafts too is to be found out, and what was to go from the
 * former one stays there. To do it twice changes nothing more.
 */
export function forgetPlaces(db: Database, accountId: string, nowMs: number): void {
  db.transaction(() => {
    db.prepare(`UPDATE change SET target_json = '{}' WHERE account_id = ?`).run(accountId);
    db.prepare(`UPDATE snooze SET places_json = '[]' WHERE account_id = ?`).run(accountId);
    db.prepare(`UPDATE submission SET copies_json = '[]' WHERE account_id = ?`).run(accountId);
    db.prepare('UPDATE upload SET lost_ms = ? WHERE account_id = ?').run(nowMs, accountId);
    db.prepare(
      `INSERT INTO upload (account_id, draft_id, sha256, lost_ms)
       SELECT account_id, draft_id, sha256, ? FROM draft WHERE account_id = ? AND sha256 = uploaded_sha256`,
    ).run(nowMs, accountId);
    db.prepare(
      `UPDATE draft SET copies_json = '[]', uploaded_sha256 = NULL, refused_sha256 = NULL WHERE account_id = ?`,
    ).run(accountId);
  })();
}
