/**
 * The tables of the store. The main process reads `thread`, `message`, `thread_label`, `thread_counts`,
 * `thread_search`, `account_folder`, `account_folder_meta`, `send_submission` and `engine_resend_job`; their columns
 * are a contract with it, and a change to one is a new `SCHEMA_VERSION`, which the step of that change writes into `schema_meta`. The rest
 * is the engine's own. `layout.ts` tells how a table is changed.
 */
import { SCHEMA_VERSION } from '../../src/engine/storeFiles.ts';
import type { Layout } from './layout.ts';
import { unlearnPosedNames } from './posedNames.ts';

/**
 * A new store gets its tables from this text, an existing one from the steps below, so a change
 * belongs in both. In the view `copy`, one wished row replaces all known rows of its message,
 * whatever their mailbox: message 7 wished into mailbox 3 shows there alone, with uid -7. A
 * partial index serves only queries whose conditions imply its own. Sixteen days are 1382400000
 * ms, so stretch 0 ends there: times that last until 1400000000 are in `calendar_times_running`,
 * while those ending exactly at the boundary are not.
 */
export const SCHEMA = `
  CREATE TABLE schema_meta (id INTEGER PRIMARY KEY, version INTEGER NOT NULL);

  -- The named key keeps the row numbers as they are, whatever happens to the file: the search text hangs on them.
  CREATE TABLE thread (
    row_id INTEGER PRIMARY KEY,
    thread_id TEXT NOT NULL UNIQUE,
    account_id TEXT NOT NULL,
    subject TEXT,
    snippet TEXT,
    participants_json TEXT NOT NULL DEFAULT '[]',
    message_count INTEGER NOT NULL DEFAULT 0,
    unread_count INTEGER NOT NULL DEFAULT 0,
    has_attachment INTEGER NOT NULL DEFAULT 0,
    is_starred INTEGER NOT NULL DEFAULT 0,
    labels_json TEXT NOT NULL DEFAULT '[]',
    primary_folder TEXT NOT NULL DEFAULT 'archive',
    last_message_at_ms INTEGER NOT NULL DEFAULT 0,
    importance TEXT NOT NULL DEFAULT 'normal'
  );
  CREATE INDEX thread_by_time ON thread (account_id, last_message_at_ms DESC, thread_id);
  -- These answer a filtered list or search alone, without the conversations' rows.
  CREATE INDEX thread_unread ON thread (account_id, last_message_at_ms DESC, thread_id, unread_count)
    WHERE unread_count > 0;
  CREATE INDEX thread_attached ON thread (account_id, last_message_at_ms DESC, thread_id) WHERE has_attachment = 1;
  CREATE INDEX thread_by_lead ON thread (
    lower(trim(json_extract(participants_json, '$[0].email'))), thread_id, account_id);
  -- Long lists are read in the order of these. SQLite finds them by the words in which the reader names its order.
  CREATE INDEX thread_by_sender ON thread (
    coalesce(json_extract(participants_json, '$[0].display_name'), json_extract(participants_json, '$[0].email'))
      COLLATE NOCASE, last_message_at_ms DESC, thread_id, account_id);
  CREATE INDEX thread_by_subject ON thread (
    coalesce(subject, '') COLLATE NOCASE, last_message_at_ms DESC, thread_id, account_id);
  CREATE INDEX thread_unread_first ON thread (
    (unread_count > 0) DESC, last_message_at_ms DESC, thread_id, account_id);
  CREATE INDEX thread_starred ON thread (account_id, last_message_at_ms DESC) WHERE is_starred = 1;

  -- The bodies come last, so that reading the columns before them does not read them.
  CREATE TABLE message (
    row_id INTEGER PRIMARY KEY,
    message_id TEXT NOT NULL UNIQUE,
    thread_id TEXT NOT NULL,
    account_id TEXT NOT NULL,
    date_ms INTEGER NOT NULL,
    is_read INTEGER NOT NULL,
    is_starred INTEGER NOT NULL,
    is_draft INTEGER NOT NULL,
    importance TEXT NOT NULL,
    labels_json TEXT NOT NULL DEFAULT '[]',
    -- Set while the message is hidden from its folders.
    local_folder TEXT,
    subject TEXT,
    snippet TEXT,
    from_json TEXT NOT NULL,
    to_json TEXT NOT NULL,
    cc_json TEXT NOT NULL,
    bcc_json TEXT NOT NULL,
    reply_to_json TEXT,
    inline_attach_json TEXT NOT NULL DEFAULT '[]',
    attach_json TEXT NOT NULL DEFAULT '[]',
    in_reply_to TEXT,
    message_id_header TEXT,
    list_unsubscribe TEXT,
    list_unsubscribe_post TEXT,
    authentication_results TEXT,
    list_id TEXT,
    body_rev INTEGER,
    -- Equal in two copies of the same message. NULL until the body is here.
    fingerprint TEXT,
    body_text TEXT,
    -- The words to search where they are not those of body_text.
    search_text TEXT,
    body_html TEXT
  );
  CREATE INDEX message_by_thread ON message (thread_id, date_ms);
  CREATE INDEX message_by_fingerprint ON message (fingerprint) WHERE fingerprint IS NOT NULL;
  CREATE INDEX message_starred ON message (thread_id, account_id) WHERE is_starred = 1;
  CREATE INDEX message_hidden ON message (account_id, local_folder) WHERE local_folder IS NOT NULL;
  -- Only a part of their words can be searched here.
  CREATE INDEX message_cut ON message (account_id) WHERE octet_length(search_text) >= 500000;

  -- The messages that brought files, in the order of the list of all files. The table above would have to be read
  -- whole for an index of its own.
  CREATE TABLE message_with_files (
    date_ms INTEGER NOT NULL,
    message_id TEXT NOT NULL,
    account_id TEXT NOT NULL,
    labels_json TEXT NOT NULL,
    PRIMARY KEY (date_ms, message_id)
  ) WITHOUT ROWID;
  CREATE TRIGGER message_came AFTER INSERT ON message WHEN new.attach_json <> '[]' BEGIN
    INSERT OR REPLACE INTO message_with_files VALUES (new.date_ms, new.message_id, new.account_id, new.labels_json);
  END;
  CREATE TRIGGER message_changed AFTER UPDATE OF account_id, labels_json, attach_json ON message
  WHEN new.attach_json <> '[]'
    AND (new.account_id, new.labels_json, new.attach_json) <> (old.account_id, old.labels_json, old.attach_json) BEGIN
    INSERT OR REPLACE INTO message_with_files VALUES (new.date_ms, new.message_id, new.account_id, new.labels_json);
  END;
  CREATE TRIGGER message_went AFTER DELETE ON message WHEN old.attach_json <> '[]' BEGIN
    DELETE FROM message_with_files WHERE date_ms = old.date_ms AND message_id = old.message_id;
  END;
  -- Up to this conversation, the files of an earlier version's store are still to be listed.
  CREATE TABLE unlisted_files (thread_row INTEGER PRIMARY KEY);
  -- Up to this one, the user may pass for somebody else under another address.
  CREATE TABLE mistaken_sender (thread_row INTEGER PRIMARY KEY);
  -- And up to this one, search does not know the plain spellings of words.
  CREATE TABLE unspelled_mail (thread_row INTEGER PRIMARY KEY);

  CREATE TABLE thread_label (
    account_id TEXT NOT NULL,
    folder TEXT NOT NULL,
    thread_id TEXT NOT NULL,
    last_message_at_ms INTEGER NOT NULL,
    PRIMARY KEY (account_id, folder, thread_id)
  ) WITHOUT ROWID;
  CREATE INDEX thread_label_by_time ON thread_label (account_id, folder, last_message_at_ms DESC, thread_id);
  -- The same for several accounts at once, which otherwise sorts all their mail for each page.
  CREATE INDEX thread_label_unified ON thread_label (folder, last_message_at_ms DESC, thread_id, account_id);
  -- All Mail leaves out what lies in Trash and Spam alone.
  CREATE INDEX thread_label_by_thread ON thread_label (thread_id);

  -- Beside the folders stand "view/all" for what is not in Trash or Spam alone, and the Inbox's Gmail categories:
  -- "inbox/CATEGORY_SOCIAL", and "inbox/CATEGORY_" for what is in any of them.
  CREATE TABLE thread_counts (
    account_id TEXT NOT NULL,
    folder TEXT NOT NULL,
    total INTEGER NOT NULL,
    unread INTEGER NOT NULL,
    PRIMARY KEY (account_id, folder)
  ) WITHOUT ROWID;

  -- The index alone: the words are in the messages already.
  CREATE VIRTUAL TABLE thread_search USING fts5 (
    subject, participants, from_addr, to_addr, cc_addr, body,
    content='', contentless_delete=1, tokenize='unicode61 remove_diacritics 2'
  );

  CREATE TABLE account_folder (
    account_id TEXT NOT NULL,
    scope_key TEXT NOT NULL,
    parent TEXT,
    role TEXT NOT NULL,
    display_name TEXT NOT NULL,
    selectable INTEGER NOT NULL,
    sort_order INTEGER NOT NULL,
    PRIMARY KEY (account_id, scope_key)
  ) WITHOUT ROWID;

  CREATE TABLE account_folder_meta (
    account_id TEXT PRIMARY KEY,
    discovered_at_ms INTEGER,
    system_count INTEGER NOT NULL DEFAULT 0,
    label_count INTEGER NOT NULL DEFAULT 0,
    attempted_at_ms INTEGER NOT NULL,
    last_error_class TEXT
  );

  CREATE TABLE send_submission (
    draft_id TEXT NOT NULL,
    account_id TEXT NOT NULL,
    message_id_header TEXT NOT NULL,
    submitted_at_ms INTEGER NOT NULL,
    filing_state TEXT NOT NULL CHECK (filing_state IN ('unfiled', 'filing_failed', 'filed')),
    sent_append_ref TEXT,
    retained_blob_ref TEXT,
    PRIMARY KEY (account_id, draft_id)
  );

  -- Tries to send a letter once more whose first send has no known outcome, the newest last. The letter keeps its draft,
  -- so both ids are the same.
  CREATE TABLE engine_resend_job (
    job_id INTEGER PRIMARY KEY,
    draft_id TEXT NOT NULL,
    account_id TEXT NOT NULL,
    source_draft_id TEXT NOT NULL,
    job_json TEXT NOT NULL,
    finished INTEGER NOT NULL
  );

  CREATE TABLE mailbox (
    mailbox_id INTEGER PRIMARY KEY,
    account_id TEXT NOT NULL,
    path TEXT NOT NULL,
    uid_validity TEXT,
    uid_next INTEGER NOT NULL DEFAULT 0,
    highest_modseq TEXT,
    is_complete INTEGER NOT NULL DEFAULT 0,
    -- When the latest look began after which all that the server had was here.
    looked_ms INTEGER,
    UNIQUE (account_id, path)
  );

  -- Whose folders these are: of one server and one login.
  CREATE TABLE served_by (account_id TEXT PRIMARY KEY, login TEXT NOT NULL) WITHOUT ROWID;

  -- Where each message lies, as its server has said. A uid below zero stands for one that it has not told us yet.
  CREATE TABLE known_copy (
    mailbox_id INTEGER NOT NULL,
    uid INTEGER NOT NULL,
    message_row INTEGER NOT NULL,
    is_read INTEGER NOT NULL,
    is_starred INTEGER NOT NULL,
    is_draft INTEGER NOT NULL,
    has_body INTEGER NOT NULL,
    PRIMARY KEY (mailbox_id, uid)
  ) WITHOUT ROWID;
  CREATE INDEX copy_by_message ON known_copy (message_row);
  CREATE INDEX copy_without_body ON known_copy (mailbox_id) WHERE has_body = 0;
  -- Where a message shows instead while a change of the user's waits for the server.
  CREATE TABLE wished_copy (
    message_row INTEGER NOT NULL,
    mailbox_id INTEGER NOT NULL,
    is_read INTEGER NOT NULL,
    is_starred INTEGER NOT NULL,
    is_draft INTEGER NOT NULL,
    PRIMARY KEY (message_row, mailbox_id)
  ) WITHOUT ROWID;
  -- What the user sees. Flags, folders and counts follow from it.
  CREATE VIEW copy AS
    SELECT mailbox_id, uid, message_row, is_read, is_starred, is_draft, has_body FROM known_copy
      WHERE NOT EXISTS (SELECT 1 FROM wished_copy AS wished WHERE wished.message_row = known_copy.message_row)
    UNION ALL
    SELECT mailbox_id, -message_row, message_row, is_read, is_starred, is_draft, 1 FROM wished_copy;

  -- What Google says of a message beside its folders.
  CREATE TABLE google_message (
    message_row INTEGER PRIMARY KEY,
    google_id TEXT,
    is_important INTEGER NOT NULL DEFAULT 0,
    tab TEXT
  );
  CREATE INDEX google_message_by_id ON google_message (google_id);
  CREATE TRIGGER google_message_went AFTER DELETE ON message BEGIN
    DELETE FROM google_message WHERE message_row = old.row_id;
  END;

  -- Notices that a letter did not arrive, with the Message-ID of that letter.
  CREATE TABLE bounce (
    message_row INTEGER PRIMARY KEY,
    letter_id TEXT NOT NULL,
    recipients_json TEXT NOT NULL
  );
  CREATE INDEX bounce_by_letter ON bounce (letter_id);
  CREATE TRIGGER bounce_went AFTER DELETE ON message BEGIN
    DELETE FROM bounce WHERE message_row = old.row_id;
  END;

  -- Every Message-ID that a conversation holds or mentions, so that a parent that arrives late finds it.
  CREATE TABLE mentioned (
    account_id TEXT NOT NULL,
    header_digest TEXT NOT NULL,
    thread_id TEXT NOT NULL,
    PRIMARY KEY (account_id, header_digest)
  ) WITHOUT ROWID;
  CREATE INDEX mentioned_by_thread ON mentioned (thread_id);

  -- What rules want of new mail, until the changes that wait for its server have it.
  CREATE TABLE ruled_task (
    row_id INTEGER PRIMARY KEY,
    account_id TEXT NOT NULL,
    message_id TEXT NOT NULL,
    rule_id INTEGER NOT NULL,
    task_json TEXT NOT NULL
  );

  -- The latest messages that went, the oldest first. One that comes back is not new.
  CREATE TABLE left_message (row_id INTEGER PRIMARY KEY, account_id TEXT NOT NULL, message_id TEXT NOT NULL UNIQUE);

  CREATE TABLE write_probe (id INTEGER PRIMARY KEY, at_ms INTEGER NOT NULL);

  -- Accounts that are going away, or on under another id. Their mail takes a while.
  CREATE TABLE account_change (account_id TEXT PRIMARY KEY, new_id TEXT, stage TEXT NOT NULL);

  -- Where files are being written that hold mail, so that none of them stays behind half-written.
  CREATE TABLE unfinished_file (path TEXT PRIMARY KEY);

  CREATE TABLE account_settings (account_id TEXT PRIMARY KEY, settings_json TEXT NOT NULL);

  CREATE TABLE contact (
    account_id TEXT NOT NULL,
    contact_id TEXT NOT NULL,
    source TEXT NOT NULL,
    -- The user took it off the list, and mail does not bring it back.
    is_deleted INTEGER NOT NULL DEFAULT 0,
    sent_count INTEGER NOT NULL DEFAULT 0,
    received_count INTEGER NOT NULL DEFAULT 0,
    last_interaction_ms INTEGER NOT NULL DEFAULT 0,
    display_name TEXT,
    -- Names and addresses as search compares them, each word after a space.
    words TEXT NOT NULL,
    details_json TEXT NOT NULL DEFAULT '{}',
    PRIMARY KEY (account_id, contact_id)
  ) WITHOUT ROWID;
  CREATE TABLE contact_address (
    account_id TEXT NOT NULL,
    email TEXT NOT NULL,
    contact_id TEXT NOT NULL,
    PRIMARY KEY (account_id, email)
  ) WITHOUT ROWID;
  CREATE INDEX contact_address_by_contact ON contact_address (account_id, contact_id);

  -- Calendars that the user has connected. What signs in there is never written down.
  CREATE TABLE calendar_account (
    account_id TEXT PRIMARY KEY,
    write_enabled INTEGER NOT NULL,
    provider TEXT NOT NULL,
    email TEXT,
    display_name TEXT,
    config_json TEXT NOT NULL,
    -- The digest of the user's name there: another one has other calendars.
    login TEXT,
    sends_invitations INTEGER,
    last_ok_ms INTEGER,
    -- Where the server has them, so that nobody has to find it again.
    place_json TEXT
  ) WITHOUT ROWID;
  -- One without an account is given up, and its events go by and by.
  CREATE TABLE calendar (
    calendar_id INTEGER PRIMARY KEY,
    account_id TEXT,
    url TEXT NOT NULL,
    is_default INTEGER NOT NULL,
    is_read_only INTEGER NOT NULL,
    mark TEXT,
    -- Up to where its changes have been read.
    since TEXT,
    UNIQUE (account_id, url)
  );
  -- The file of each event as its server has it. It comes last, so that reading the columns before it does not read it.
  CREATE TABLE calendar_event (
    event_row INTEGER PRIMARY KEY,
    calendar_id INTEGER NOT NULL,
    event_id TEXT NOT NULL,
    url TEXT NOT NULL,
    etag TEXT NOT NULL,
    is_series INTEGER NOT NULL,
    -- The computer's, where the event takes place by that.
    zone TEXT,
    contents_json TEXT NOT NULL,
    ics TEXT NOT NULL,
    UNIQUE (calendar_id, url)
  );
  CREATE INDEX calendar_event_by_id ON calendar_event (event_id);
  CREATE INDEX calendar_series ON calendar_event (event_row) WHERE is_series = 1;
  CREATE INDEX calendar_event_by_zone ON calendar_event (zone) WHERE zone IS NOT NULL;
  -- When events take place, each time in the stretch of sixteen days in which it begins.
  CREATE TABLE calendar_times (
    stretch INTEGER NOT NULL,
    event_row INTEGER NOT NULL,
    last_end_ms INTEGER NOT NULL,
    times_json TEXT NOT NULL,
    PRIMARY KEY (stretch, event_row)
  ) WITHOUT ROWID;
  CREATE INDEX calendar_times_by_event ON calendar_times (event_row);
  CREATE INDEX calendar_times_running ON calendar_times (last_end_ms) WHERE last_end_ms > (stretch + 1) * 1382400000;
  -- For these, the times of all series are there.
  CREATE TABLE calendar_stretch (stretch INTEGER PRIMARY KEY);
  -- Where new events were begun to be written from here, so that a second try is the same event.
  CREATE TABLE calendar_new_event (
    account_id TEXT NOT NULL,
    event_id TEXT NOT NULL,
    begun_ms INTEGER NOT NULL,
    url TEXT NOT NULL,
    PRIMARY KEY (account_id, event_id)
  ) WITHOUT ROWID;
`;

/**
 * The steps build on one another: step 5 indexes `known_copy`, which exists only after step 3 has
 * renamed `copy`. They spell out their tables instead of using SCHEMA, which already holds later
 * changes. Where a step notes the last conversation, `HAVING count(*) > 0` keeps an empty store
 * from adding a row; max() would give NULL, which an INTEGER PRIMARY KEY turns into a number of
 * its own. Step 8 keeps only the highest mark: with 40 left over and 90 as the newest
 * conversation, 90 remains and the listing covers everything again.
 */
export const STORE_LAYOUT: Layout = {
  tables: `${SCHEMA}
    INSERT INTO schema_meta (id, version) VALUES (1, ${SCHEMA_VERSION});
    -- Fewer and larger pieces of the search index: less is written twice.
    INSERT INTO thread_search (thread_search, rank) VALUES ('hashsize', 4000000), ('automerge', 16);`,
  steps: {
    // All Mail is counted too.
    2: `INSERT OR REPLACE INTO thread_counts (account_id, folder, total, unread)
      SELECT account_id, 'view/all', count(*), sum(unread_count > 0) FROM thread
      WHERE thread_id IN (SELECT thread_id FROM thread_label WHERE folder NOT IN ('trash', 'spam')) GROUP BY account_id`,
    // What the user wants and what the server says are kept apart. Changes that waited are mixed into the latter, so
    // that every flag and folder is compared once more.
    3: `ALTER TABLE copy RENAME TO known_copy;
      CREATE TABLE wished_copy (message_row INTEGER NOT NULL, mailbox_id INTEGER NOT NULL, is_read INTEGER NOT NULL,
        is_starred INTEGER NOT NULL, is_draft INTEGER NOT NULL, PRIMARY KEY (message_row, mailbox_id)) WITHOUT ROWID;
      CREATE VIEW copy AS
        SELECT mailbox_id, uid, message_row, is_read, is_starred, is_draft, has_body FROM known_copy
          WHERE NOT EXISTS (SELECT 1 FROM wished_copy AS wished WHERE wished.message_row = known_copy.message_row)
        UNION ALL
        SELECT mailbox_id, -message_row, message_row, is_read, is_starred, is_draft, 1 FROM wished_copy;
      UPDATE mailbox SET highest_modseq = NULL`,
    // Removed and renamed accounts are noted.
    4: 'CREATE TABLE account_change (account_id TEXT PRIMARY KEY, new_id TEXT, stage TEXT NOT NULL)',
    // What is not wholly here is found at once.
    5: `CREATE INDEX message_cut ON message (account_id) WHERE octet_length(search_text) >= 500000;
      CREATE INDEX copy_without_body ON known_copy (mailbox_id) WHERE has_body = 0`,
    // Letters can be sent again.
    6: `CREATE TABLE engine_resend_job (job_id INTEGER PRIMARY KEY, draft_id TEXT NOT NULL, account_id TEXT NOT NULL,
      source_draft_id TEXT NOT NULL, job_json TEXT NOT NULL, finished INTEGER NOT NULL)`,
    // All files are listed, and mail is written into files. `attachmentIndex.ts` goes through the mail that is here.
    7: `CREATE TABLE message_with_files (date_ms INTEGER NOT NULL, message_id TEXT NOT NULL, account_id TEXT NOT NULL,
        labels_json TEXT NOT NULL, PRIMARY KEY (date_ms, message_id)) WITHOUT ROWID;
      CREATE TRIGGER message_came AFTER INSERT ON message WHEN new.attach_json <> '[]' BEGIN
        INSERT OR REPLACE INTO message_with_files VALUES (new.date_ms, new.message_id, new.account_id, new.labels_json);
      END;
      CREATE TRIGGER message_changed AFTER UPDATE OF account_id, labels_json, attach_json ON message
      WHEN new.attach_json <> '[]'
        AND (new.account_id, new.labels_json, new.attach_json) <> (old.account_id, old.labels_json, old.attach_json) BEGIN
        INSERT OR REPLACE INTO message_with_files VALUES (new.date_ms, new.message_id, new.account_id, new.labels_json);
      END;
      CREATE TRIGGER message_went AFTER DELETE ON message WHEN old.attach_json <> '[]' BEGIN
        DELETE FROM message_with_files WHERE date_ms = old.date_ms AND message_id = old.message_id;
      END;
      CREATE TABLE unlisted_files (thread_row INTEGER PRIMARY KEY);
      INSERT INTO unlisted_files SELECT max(row_id) FROM thread HAVING count(*) > 0;
      CREATE TABLE unfinished_file (path TEXT PRIMARY KEY)`,
    // Files that a letter does not show are listed with the others, whatever their sender called them.
    8: `INSERT OR IGNORE INTO unlisted_files SELECT max(row_id) FROM thread HAVING count(*) > 0;
      DELETE FROM unlisted_files WHERE thread_row < (SELECT max(thread_row) FROM unlisted_files)`,
    // Another server, or another login, has other folders.
    9: 'CREATE TABLE served_by (account_id TEXT PRIMARY KEY, login TEXT NOT NULL) WITHOUT ROWID',
    // Rules run on new mail.
    10: `CREATE TABLE ruled_task (row_id INTEGER PRIMARY KEY, account_id TEXT NOT NULL, message_id TEXT NOT NULL,
      rule_id INTEGER NOT NULL, task_json TEXT NOT NULL)`,
    // What comes back after a restart is not new either.
    11: `CREATE TABLE left_message (row_id INTEGER PRIMARY KEY, account_id TEXT NOT NULL,
      message_id TEXT NOT NULL UNIQUE)`,
    // Calendars have come.
    12: `CREATE TABLE calendar_account (account_id TEXT PRIMARY KEY, write_enabled INTEGER NOT NULL, provider TEXT
        NOT NULL, email TEXT, display_name TEXT, config_json TEXT NOT NULL, login TEXT, sends_invitations INTEGER,
        last_ok_ms INTEGER, place_json TEXT) WITHOUT ROWID;
      CREATE TABLE calendar (calendar_id INTEGER PRIMARY KEY, account_id TEXT, url TEXT NOT NULL, is_default
        INTEGER NOT NULL, is_read_only INTEGER NOT NULL, mark TEXT, since TEXT, UNIQUE (account_id, url));
      CREATE TABLE calendar_event (event_row INTEGER PRIMARY KEY, calendar_id INTEGER NOT NULL, event_id TEXT NOT
        NULL, url TEXT NOT NULL, etag TEXT NOT NULL, is_series INTEGER NOT NULL, zone TEXT, contents_json TEXT NOT
        NULL, ics TEXT NOT NULL, UNIQUE (calendar_id, url));
      CREATE INDEX calendar_event_by_id ON calendar_event (event_id);
      CREATE INDEX calendar_series ON calendar_event (event_row) WHERE is_series = 1;
      CREATE INDEX calendar_event_by_zone ON calendar_event (zone) WHERE zone IS NOT NULL;
      CREATE TABLE calendar_times (stretch INTEGER NOT NULL, event_row INTEGER NOT NULL, last_end_ms INTEGER NOT
        NULL, times_json TEXT NOT NULL, PRIMARY KEY (stretch, event_row)) WITHOUT ROWID;
      CREATE INDEX calendar_times_by_event ON calendar_times (event_row);
      CREATE INDEX calendar_times_running ON calendar_times (last_end_ms) WHERE last_end_ms > (stretch + 1) *
        1382400000;
      CREATE TABLE calendar_stretch (stretch INTEGER PRIMARY KEY);
      CREATE TABLE calendar_new_event (account_id TEXT NOT NULL, event_id TEXT NOT NULL, begun_ms INTEGER NOT NULL,
        url TEXT NOT NULL, PRIMARY KEY (account_id, event_id)) WITHOUT ROWID`,
    // Whoever writes under several addresses is one person. `correctSenders` goes through the mail that is here.
    13: `CREATE TABLE mistaken_sender (thread_row INTEGER PRIMARY KEY);
      INSERT INTO mistaken_sender SELECT max(row_id) FROM thread HAVING count(*) > 0`,
    // Google says more of its mail. It is asked together with the flags, once for all of them.
    14: `CREATE TABLE google_message (message_row INTEGER PRIMARY KEY, google_id TEXT, is_important INTEGER NOT NULL
        DEFAULT 0, tab TEXT);
      CREATE INDEX google_message_by_id ON google_message (google_id);
      CREATE TRIGGER google_message_went AFTER DELETE ON message BEGIN
        DELETE FROM google_message WHERE message_row = old.row_id;
      END;
      UPDATE mailbox SET highest_modseq = NULL WHERE account_id IN (
        SELECT account_id FROM account_folder WHERE scope_key LIKE '[Gmail]/%' OR scope_key LIKE '[Google Mail]/%')`,
    // It can be proven what was sent, and what was not.
    15: `ALTER TABLE mailbox ADD COLUMN looked_ms INTEGER;
      CREATE TABLE bounce (message_row INTEGER PRIMARY KEY, letter_id TEXT NOT NULL, recipients_json TEXT NOT NULL);
      CREATE INDEX bounce_by_letter ON bounce (letter_id);
      CREATE TRIGGER bounce_went AFTER DELETE ON message BEGIN
        DELETE FROM bounce WHERE message_row = old.row_id;
      END`,
    // Nobody is offered under the address of somebody else.
    16: unlearnPosedNames,
    // "Straße" is found by "strasse". `spellPlainly` goes through the mail that is here.
    17: `CREATE TABLE unspelled_mail (thread_row INTEGER PRIMARY KEY);
      INSERT INTO unspelled_mail SELECT max(row_id) FROM thread HAVING count(*) > 0`,
  },
};
