/*
 * Checks what is left of a mail store and a send queue after their files are deleted. Before each
 * test both databases are filled and closed in a fresh folder, and then their survivors are
 * written with one draft named as open. A test deletes one file or both and reads again, and each
 * read opens the database anew, so the answers come from whatever the opening finds on disk. The
 * folder and the two paths are shared and set anew for each test.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, test } from 'vitest';
import { openQueueDatabase } from './outbound/queueDatabase.ts';
import { saveContact } from './store/contacts.ts';
import type { KeyedDatabase } from './store/open.ts';
import { createSql } from './store/statements.ts';
import { openStore } from './store/storeFile.ts';
import { writeAllSurvivors } from './survivors.ts';

const KEY = 'ab'.repeat(32);
const ME = 'acc:me';
let folder = '';
let paths = { store: '', queue: '' };

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'survivors-'));
  paths = { store: join(folder, 'mail.db'), queue: join(folder, 'queue.db') };
  const { db: store } = openStore(paths.store, KEY);
  // The thread and the contact `bo` come from mail alone, so neither may be found after the erase.
  store.exec(`INSERT INTO account_settings VALUES ('${ME}', '{"autonomy_level":"confirm"}');
    INSERT INTO thread (thread_id, account_id, subject) VALUES ('t', '${ME}', 'secret');
    INSERT INTO contact (account_id, contact_id, source, words) VALUES ('${ME}', 'mail:bo@x.example', 'learned-from-mail', ' bo');
    INSERT INTO contact_address VALUES ('${ME}', 'bo@x.example', 'mail:bo@x.example')`);
  const sql = createSql(store);
  saveContact(sql, { account_id: ME, contact_id: 'ada', emails: ['ada@x.example'] });
  // Mail has taught this one, and the user gave it a name.
  const learned = { account_id: ME, contact_id: 'cy', source: 'learned-from-mail', emails: ['cy@x.example'] };
  saveContact(sql, learned);
  saveContact(sql, { ...learned, display_name: 'Cy' });
  // With a count other than zero, the later `ada0` and `cy0` prove that the counts were set back
  // and not merely copied.
  store.exec(`UPDATE contact SET sent_count = 7`);
  store.close();
  const { db: queue } = openQueueDatabase(paths.queue, KEY);
  // Each draft stands for one case: `uncertain` has a submission, `open` is named as an open
  // letter, and `other` has only a scheduled send, so it goes together with that send.
  for (const id of ['uncertain', 'open', 'other']) {
    queue.exec(`INSERT INTO draft (account_id, draft_id, rfc822, sha256) VALUES ('${ME}', '${id}', '${id} text', '1')`);
  }
  // The imported row takes number 1. The row itself is not kept, but the counter that gave the
  // number is.
  queue.exec(`INSERT INTO submission VALUES ('${ME}', 'uncertain', 'handed_over', '1', '<1@x>', 1, 'sent text', '[]', NULL);
    INSERT INTO local_rule VALUES (3, '${ME}', 0, 'Bills', 1, '{}', '{}');
    INSERT INTO scheduled_send (account_id, draft_id, sha256, send_at_ms, expires_ms, subject, recipients_json)
      VALUES ('${ME}', 'other', '1', 1, 1, 'secret', '[]');
    INSERT INTO imported (account_id, digest, path, is_read, is_starred, is_draft, received_ms)
      VALUES ('${ME}', '1', 'x', 0, 0, 0, 0);
    INSERT INTO imported_source VALUES (1, 'secret')`);
  // Both databases are closed by now, because `writeAllSurvivors` opens them itself and must run
  // while nobody else has them open.
  queue.close();
  writeAllSurvivors(paths.store, paths.queue, KEY, [{ account_id: ME, draft_id: 'open' }]);
});
afterEach(() => rmSync(folder, { recursive: true }));

const open = { store: openStore, queue: openQueueDatabase };
function read<Answer>(kind: keyof typeof open, work: (db: KeyedDatabase) => Answer): Answer {
  const { db, isReplacement } = open[kind](paths[kind], KEY);
  try {
    // A file that comes back from its survivors must not be reported as a replacement.
    assert.equal(isReplacement, false);
    return work(db);
  } finally {
    db.close();
  }
}
/**
 * `pluck` gives the first column of each row as a bare value, so results compare with plain lists.
 */
const column = (kind: keyof typeof open, sql: string) => read(kind, (db) => db.prepare(sql).pluck().all());

function erase(kind: keyof typeof open): void {
  rmSync(paths[kind]);
  // A crash may come before the log is deleted too.
  writeFileSync(`${paths[kind]}-wal`, 'the log of the erased file');
}

test('once the files are gone, what the user entered and what was not settled is there, and nothing else', () => {
  erase('store');
  erase('queue');
  assert.deepEqual(column('store', 'SELECT settings_json FROM account_settings'), ['{"autonomy_level":"confirm"}']);
  // Joins id and count into one value: `ada` with 0 becomes `ada0`.
  assert.deepEqual(column('store', `SELECT contact_id || sent_count FROM contact`), ['ada0', 'cy0']);
  assert.deepEqual(column('store', 'SELECT email FROM contact_address'), ['ada@x.example', 'cy@x.example']);
  assert.deepEqual(column('store', 'SELECT subject FROM thread'), []);
  assert.deepEqual(column('queue', 'SELECT draft_id FROM draft ORDER BY 1'), ['open', 'uncertain']);
  assert.deepEqual(column('queue', 'SELECT CAST(rfc822 AS TEXT) FROM submission'), ['sent text']);
  assert.deepEqual(column('queue', 'SELECT name FROM local_rule'), ['Bills']);
  assert.deepEqual(column('queue', 'SELECT subject FROM scheduled_send'), []);
  assert.deepEqual(column('queue', 'SELECT rfc822 FROM imported_source'), []);
  // Numbers of the erased mail are not given to other mail.
  assert.deepEqual(column('queue', `SELECT seq FROM sqlite_sequence WHERE name = 'imported'`), [1]);
});

// Only the store is deleted. The queue still shows the scheduled send, which its survivors lack,
// so it was read from its own file, and after that opening no survivors file may lie beside it.
test('a file that was not erased after all keeps everything', () => {
  erase('store');
  assert.deepEqual(column('store', 'SELECT subject FROM thread'), []);
  assert.deepEqual(column('queue', 'SELECT subject FROM scheduled_send'), ['secret']);
  assert.equal(existsSync(`${paths.queue}.survivors`), false);
});
