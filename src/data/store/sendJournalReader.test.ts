/*
 * Checks how the journal of sends is read back: which sends are listed and in what order, which
 * count as handed over, and what is told of a failed attempt to send again. Before each test a new
 * store file gets the same six sends, and a reader is opened on it while the writing connection
 * stays open. Tests change the data through that connection, and the reader must see it without
 * being opened again. Afterwards both are closed before the folder is removed, so no test sees
 * another's data.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, test } from 'vitest';
import { writeExampleStore } from '../../../tools/exampleStore.ts';
import { DatabaseReader } from './databaseReader.ts';

let folder: string;
let db: ReturnType<typeof writeExampleStore>;
let reader: DatabaseReader;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tavren-journal-'));
  db = writeExampleStore(join(folder, 'store.sqlite'), []);
  // The Message-ID is the draft id in angle brackets, so "unconfirmed" gets <unconfirmed>, which
  // the resend jobs below name as their source.
  const add = db.prepare(
    `INSERT INTO send_submission VALUES (@draft, @account, '<' || @draft || '>', @at, @state, NULL, @retained)`,
  );
  const row = (draft: string, at: number, state: string, retained: string | null = null, account = 'a') =>
    add.run({ draft, account, at, state, retained });
  // Put in out of order of time, so that a list in order of insertion would fail.
  row('failed', 3000, 'filing_failed');
  row('unconfirmed', 1000, 'unfiled');
  row('accepted', 2000, 'unfiled', 'blob');
  row('done', 1, 'filed');
  row('retained', 1, 'filed', 'blob');
  // The same draft id in another account, and earlier than the rest. It shows whether accounts are
  // kept apart.
  row('unconfirmed', 500, 'unfiled', null, 'b');
  reader = new DatabaseReader(join(folder, 'store.sqlite'));
});
afterEach(() => {
  reader.close();
  db.close();
  rmSync(folder, { recursive: true });
});

const drafts = (records: { draft_id: string }[]) => records.map((record) => record.draft_id).join(' ');

test('lists sends by what became of them', () => {
  assert.equal(drafts(reader.listUnfiledSubmissions('a')), 'unconfirmed accepted failed');
  // A blank account id gives an empty list, not an error.
  assert.equal(drafts(reader.listUnfiledSubmissions(' ')), '');
  assert.equal(drafts(reader.listAllUnfiledSubmissions()), 'unconfirmed unconfirmed accepted failed');
  assert.equal(drafts(reader.listAllFiledRetainedSubmissions()), 'retained');
  assert.equal(reader.listUnfiledSubmissions('a')[0]?.submitted_at, '1970-01-01T00:00:01.000Z');
  assert.deepEqual(reader.listResendFailures(), []);
  // Having a row is enough, whatever its state: "done" is filed and "unconfirmed" is not, yet both
  // were handed over.
  assert.deepEqual(
    ['done', 'unconfirmed', 'new'].map((draft) => reader.wasHandedOver('a', draft)),
    [true, true, false],
  );
});

test('the newest attempt to send again decides what is said of a send', () => {
  db.exec(`CREATE TABLE IF NOT EXISTS engine_resend_job (
    draft_id TEXT, account_id TEXT, source_draft_id TEXT, job_json TEXT, finished INTEGER)`);
  const addJob = (draft: string, reason: unknown, finished: number) =>
    db
      .prepare(`INSERT INTO engine_resend_job (draft_id, account_id, source_draft_id, job_json, finished)
        VALUES (?, 'a', 'unconfirmed', ?, ?)`)
      .run(draft, JSON.stringify({ failure_reason: reason, source: { message_id_header: '<unconfirmed>' } }), finished);
  const failures = () => reader.listAllUnfiledSubmissions().map((record) => record.resendFailure);

  addJob('again', 'needs re-confirmation', 1);
  // The first "unconfirmed" belongs to account b and has no job. Only that of account a, second by
  // time, gets the failure.
  assert.deepEqual(failures(), [undefined, 'needs re-confirmation', undefined, undefined]);
  // With its send gone from the journal, the failure must still be listed, from what the job
  // itself holds.
  db.exec(`DELETE FROM send_submission WHERE draft_id = 'unconfirmed' AND account_id = 'a'`);
  assert.deepEqual(reader.listResendFailures(), [
    { accountId: 'a', draftId: 'unconfirmed', messageIdHeader: '<unconfirmed>', error: 'needs re-confirmation' },
  ]);
  // A newer attempt without a reason silences the older failure, even though it has not finished.
  addJob('once more', null, 0);
  assert.deepEqual(reader.listResendFailures(), []);
  // A reason that is present but blank is an error, not the same as none.
  addJob('bad', ' ', 1);
  assert.throws(() => reader.listResendFailures(), /^Error: Invalid persisted resend failure$/);
  db.exec(`UPDATE engine_resend_job SET job_json = 'not JSON'`);
  assert.throws(() => reader.listResendFailures(), /JSON/);
});

test('a state that nobody knows fails the read', () => {
  // Lets the next statement store a state that the table's own check would refuse.
  db.pragma('ignore_check_constraints = ON');
  db.exec(`UPDATE send_submission SET filing_state = 'lost' WHERE draft_id = 'accepted'`);
  assert.throws(
    () => reader.listAllUnfiledSubmissions(),
    /^Error: rowTypes: unknown send_submission.filing_state "lost" for draft accepted$/,
  );
});
