/** `earlier/` holds the files of a profile as version 0.1 left them, packed and without encryption. */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { gunzipSync } from 'node:zlib';
// oxlint-disable-next-line import/default -- its types hide the default export
import Database from 'better-sqlite3-multiple-ciphers';
import { afterAll, test } from 'vitest';
import { openQueueDatabase } from '../outbound/queueDatabase.ts';
import { disagreements } from './disagreements.ts';
import { bringUpToDate, layoutOf } from './layout.ts';
import { applyKey, openKeyed, type KeyedDatabase } from './open.ts';
import { searchLocal } from './search.ts';
import { createSql } from './statements.ts';
import { openStore, StoreRefused } from './storeFile.ts';

/**
 * Every file in these tests is opened with this key, the unpacked ones too, once unpack has
 * encrypted them.
 */
const KEY = 'ab'.repeat(32);
const folder = mkdtempSync(join(tmpdir(), 'layout-'));
afterAll(() => rmSync(folder, { recursive: true }));

/**
 * Gives a fresh copy in a folder of its own, as two tests unpack the same store and both change
 * it. The packed file has no encryption, so it is encrypted with KEY before the openers, which
 * expect a key, get to see it.
 */
function unpack(name: string): string {
  const path = join(mkdtempSync(join(folder, 'earlier-')), name);
  writeFileSync(path, gunzipSync(readFileSync(join(import.meta.dirname, 'earlier', `${name}.gz`))));
  const db = new Database(path);
  applyKey(db, KEY, 'rekey');
  db.close();
  return path;
}

/** What the program relies on, whether the tables were made at once or step by step. */
function shapeOf(db: KeyedDatabase) {
  const names = db.prepare(`SELECT name FROM sqlite_schema WHERE name NOT LIKE 'sqlite_%' ORDER BY name`).pluck();
  return (names.all() as string[]).map((name) => [
    name,
    db.prepare('SELECT * FROM pragma_table_xinfo(?)').all(name),
    db.prepare('SELECT * FROM pragma_index_xinfo(?)').all(name),
  ]);
}

const files = { store: openStore, queue: openQueueDatabase };

for (const [name, open] of Object.entries(files)) {
  test(`the ${name} of version 0.1 becomes what a new one is; one from the future is left alone`, () => {
    const path = unpack(`${name}-0.1`);
    const { db, isReplacement } = open(path, KEY);
    const { db: fresh } = open(join(folder, `new-${name}`), KEY);
    // The file must have been kept and not replaced, and its layout number, columns and indexes
    // must equal those of a file made a moment ago.
    assert.deepEqual([isReplacement, layoutOf(db), shapeOf(db)], [false, layoutOf(fresh), shapeOf(fresh)]);
    fresh.close();
    // A number far above the known layouts, so that the file looks like one from a later program.
    // It is closed before its bytes are read, so only the refused opening lies between the two
    // readings.
    db.pragma('user_version = 1000');
    db.close();
    const before = readFileSync(path);
    assert.throws(
      () => open(path, KEY),
      (error) => error instanceof StoreRefused && error.reason === 'too_new',
    );
    assert.ok(readFileSync(path).equals(before), path);
  });
}

test('mail, drafts and waiting changes of version 0.1 are there in this one', () => {
  const path = unpack('store-0.1');
  // Opened without bringing it up to date, so that the contact goes into the old layout and the
  // steps have to deal with it.
  const earlier = openKeyed(path, KEY);
  earlier.exec(`INSERT INTO contact (account_id, contact_id, source, display_name, words, details_json) VALUES
    ('a', 'mail:x@evil.example', 'learned-from-mail', 'boss@work.example', ' boss@work.example x@evil.example',
      '{"emails":["x@evil.example"]}')`);
  earlier.close();
  const { db } = openStore(path, KEY);
  const { db: queue } = openQueueDatabase(unpack('queue-0.1'), KEY);
  const found = searchLocal(createSql(db), 'boats', null, 5).map(({ subject }) => subject);
  const rows = (from: KeyedDatabase, sql: string) => from.prepare(sql).pluck().all();
  // All is compared in one go, so a failure shows every part that was lost and not just the first.
  assert.deepEqual(
    {
      faults: disagreements(db),
      found,
      contacts: rows(db, 'SELECT coalesce(display_name, words) FROM contact ORDER BY 1'),
      drafts: rows(queue, 'SELECT CAST(rfc822 AS TEXT) FROM draft'),
      changes: rows(queue, `SELECT task_json ->> 'op' FROM change ORDER BY op_id`),
      imported: rows(queue, 'SELECT length(rfc822) > 100 FROM imported JOIN imported_source USING (uid)'),
    },
    {
      faults: [],
      found: ['The harbour'],
      contacts: [' x@evil.example', 'Ann', 'Bea Typed'],
      drafts: ['Subject: Half written\r\n\r\nDear Ann'],
      changes: ['set_starred', 'archive'],
      imported: [1],
    },
  );
  db.close();
  queue.close();
});

test('a step that breaks off leaves the layout before it, and the next start goes on from there', () => {
  const db = openKeyed(join(folder, 'steps'), KEY);
  const tables = 'CREATE TABLE note (text, colour, size)';
  db.exec('CREATE TABLE note (text)');
  const colour = 'ALTER TABLE note ADD COLUMN colour';
  // The column is added before the unknown function fails. If that half of the step stayed, the
  // second attempt would stop at a column that already exists.
  const broken = `ALTER TABLE note ADD COLUMN size; SELECT no_such_function()`;
  assert.throws(() => bringUpToDate(db, { tables, steps: { 1: colour, 2: broken } }), /no_such_function/);
  // Step 1 is kept although step 2 failed: each finished step counts for itself.
  assert.equal(layoutOf(db), 1);
  // Only step 2 may run now, as a repeated step 1 would add `colour` twice and throw.
  assert.ok(bringUpToDate(db, { tables, steps: { 1: colour, 2: 'ALTER TABLE note ADD COLUMN size' } }));
  assert.deepEqual(
    db
      .prepare('SELECT * FROM note')
      .columns()
      .map(({ name }) => name),
    ['text', 'colour', 'size'],
  );
  db.close();
});
