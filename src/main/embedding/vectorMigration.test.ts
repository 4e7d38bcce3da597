/*
 * Runs the migration of a plaintext vector file on real files in a temporary folder, new for each
 * test. The central test interrupts it before one step after another and then opens what is left,
 * both as a killed process and as a failed call would leave it. The other tests lay out one
 * starting state each and check the outcome, the files that remain and the number of rows. Opening
 * through openVectorDb is itself part of what is tested, since it has to finish an interrupted
 * migration.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Database from 'better-sqlite3-multiple-ciphers';
import { afterEach, beforeEach, test } from 'vitest';
import { keyringFor } from '../../../tools/storeWriter.ts';
import { openVectorDb } from './vectorFile.ts';
import { encryptVectorFileInPlace, VECTOR_PARKED_SUFFIX, VECTOR_STAGING_SUFFIX } from './vectorMigration.ts';

const KEYRING = keyringFor('ab'.repeat(32));
const NAME = 'vectors.sqlite';
const SECRET = 'acc:ada@secret.example';

let folder: string;
let path: string;
beforeEach(() => {
  folder = fs.mkdtempSync(join(tmpdir(), 'vector-migration-'));
  path = join(folder, NAME);
});
afterEach(() => fs.rmSync(folder, { recursive: true }));

/** As an earlier version wrote it, with its last rows still in the log. */
function writePlain(file: string, rows: number): void {
  const db = new Database(file);
  db.pragma('journal_mode = WAL');
  db.exec(`CREATE TABLE message_embedding (message_id TEXT PRIMARY KEY, thread_id TEXT NOT NULL, account_id TEXT NOT NULL,
    model_version TEXT NOT NULL, vector BLOB NOT NULL, indexed_at_ms INTEGER NOT NULL)`);
  const insert = db.prepare('INSERT INTO message_embedding VALUES (?, ?, ?, ?, ?, ?)');
  for (let row = 0; row < rows; row++) insert.run(`m${row}`, 't', SECRET, 'model', Buffer.alloc(1536, row), row);
  // Closing the last connection moves the log into the database and deletes it, so its bytes are
  // read before and put back afterwards.
  const log = fs.readFileSync(`${file}-wal`);
  db.close();
  if (rows > 0) fs.writeFileSync(`${file}-wal`, log);
}

/**
 * Counts only rows whose vector still has the 1536 bytes that writePlain gave it, so a shortened
 * vector shows up as a missing row. On interrupted files it must run before assertClean, because
 * the opening is what completes the migration.
 */
function countRows(file = path): unknown {
  const db = openVectorDb(file, KEYRING, true);
  const rows = db.prepare('SELECT count(*) FROM message_embedding WHERE length(vector) = 1536').pluck().get();
  db.close();
  return rows;
}

/** Nothing but the encrypted file is left, and it can't be read without the key. */
function assertClean(where = folder): void {
  assert.deepEqual(fs.readdirSync(where), [NAME]);
  assert.equal(KEYRING.fileState(join(where, NAME)), 'encrypted');
  assert.equal(fs.readFileSync(join(where, NAME)).includes(SECRET), false);
}

/** What a migration does one after the other, to the disk or to a database. */
const STEPS: [owner: object, names: string[]][] = [
  [fs, ['openSync', 'writeSync', 'fsyncSync', 'renameSync', 'rmSync']],
  [Database.prototype, ['prepare', 'pragma', 'exec', 'transaction']],
];

/** Calls back right before one of the steps. Answers whether the migration came that far. */
function migrateUntil(step: number, onStep: () => void): boolean {
  // Counts the calls of all wrapped functions together, in the order in which they happen. Because
  // the count keeps rising, onStep runs once at most, and the cleanup after the failure gets
  // working functions again.
  let count = 0;
  const undo: (() => void)[] = [];
  for (const [owner, names] of STEPS) {
    for (const name of names) {
      const work = Reflect.get(owner, name);
      undo.push(() => Reflect.set(owner, name, work));
      Reflect.set(owner, name, function (this: unknown, ...args: unknown[]) {
        if (++count === step) onStep();
        return Reflect.apply(work, this, args);
      });
    }
  }
  // Named imports from node:fs keep the former functions until they are synchronized. Without this
  // the migration's own disk calls would bypass the wrappers and not be counted.
  syncBuiltinESMExports();
  try {
    encryptVectorFileInPlace(path, KEYRING);
  } catch (error) {
    // Only the error thrown by onStep may come out. A different one means that the migration broke
    // by itself.
    assert.match(String(error), /disk is full/);
  } finally {
    // Runs even if the assertion above fails, or later tests would work with wrapped functions.
    for (const restore of undo) restore();
    syncBuiltinESMExports();
  }
  return count >= step;
}

test('neither a crash nor a full disk costs a vector or leaves one in the clear, at whatever step it comes', () => {
  const crashed = join(folder, 'crashed');
  const statesOnTheWay = new Set<string>();
  // Has no upper limit: the first step that is not reached ends the loop, and that last round
  // checks a migration without interruption.
  for (let step = 1; ; step++) {
    writePlain(path, 40);
    const isReached = migrateUntil(step, () => {
      // A process that is killed now leaves the files as they are.
      const names = fs.readdirSync(folder);
      // Keeps just the suffixes. The file's own name leaves an empty string, so a state that
      // begins with '.encmig-new' has no file under the plain name.
      statesOnTheWay.add(names.map((name) => name.slice(NAME.length)).join(' '));
      fs.mkdirSync(crashed);
      for (const name of names) fs.copyFileSync(join(folder, name), join(crashed, name));
      throw new Error('disk is full');
    });
    // The copy in 'crashed' shows a process that got no chance to clean up, and 'folder' one whose
    // catch and finally blocks ran. Both must still yield all 40 rows.
    for (const where of isReached ? [crashed, folder] : [folder]) {
      assert.equal(countRows(join(where, NAME)), 40, `step ${step}`);
      assertClean(where);
      for (const name of fs.readdirSync(where)) fs.rmSync(join(where, name));
      if (where === crashed) fs.rmdirSync(crashed);
    }
    if (!isReached) break;
  }
  // Between the two renames there is no file of that name.
  assert.ok(statesOnTheWay.has('.encmig-new .encmig-plain'), [...statesOnTheWay].join('\n'));
});

const parked = () => path + VECTOR_PARKED_SUFFIX;
const staging = () => path + VECTOR_STAGING_SUFFIX;

/**
 * A case without rows expects an empty folder afterwards; the others expect the encrypted file
 * alone, with that many rows.
 */
const cases: { name: string; lay(): void; outcome: string; rows?: number }[] = [
  { name: 'a file in the clear', lay: () => writePlain(path, 500), outcome: 'migrated', rows: 500 },
  {
    name: 'one beside a copy that was not finished',
    lay() {
      writePlain(path, 30);
      fs.writeFileSync(staging(), 'half');
    },
    outcome: 'migrated',
    rows: 30,
  },
  { name: 'one that has only its other name', lay: () => writePlain(parked(), 40), outcome: 'migrated', rows: 40 },
  {
    name: 'an encrypted file beside the one that it replaces',
    lay() {
      writePlain(path, 40);
      encryptVectorFileInPlace(path, KEYRING);
      // Seven rows here against 40 in the encrypted file: the count afterwards tells which of the
      // two was kept. The outcome is 'none' because recovery removes the parked file before
      // anything would be copied.
      writePlain(parked(), 7);
    },
    outcome: 'none',
    rows: 40,
  },
  {
    name: 'one that is damaged',
    // The opening text is that of a SQLite file, so it counts as plaintext, and the junk behind it
    // is noticed only when the database is checked.
    lay: () => fs.writeFileSync(path, `SQLite format 3\0${'junk'.repeat(3000)}`),
    outcome: 'discarded',
  },
  {
    name: 'one without vectors',
    // This database is sound but lacks the table message_embedding, which leads to the same
    // outcome as damage.
    lay: () => new Database(path).exec('CREATE TABLE other (id)').close(),
    outcome: 'discarded',
  },
  { name: 'none', lay: () => {}, outcome: 'none' },
];

for (const { name, lay, outcome, rows } of cases) {
  test(`what becomes of ${name}: ${outcome}`, () => {
    lay();
    assert.equal(encryptVectorFileInPlace(path, KEYRING), outcome);
    if (rows === undefined) return assert.deepEqual(fs.readdirSync(folder), []);
    assertClean();
    assert.equal(countRows(), rows);
  });
}

test('nothing is read, written or left behind a link', () => {
  const other = join(folder, 'other');
  writePlain(other, 20);
  const before = fs.readFileSync(other);
  fs.symlinkSync(other, path);
  // The link is removed rather than followed, and a regular file takes its place.
  openVectorDb(path, KEYRING, false).close();
  assert.ok(fs.lstatSync(path).isFile());
  assert.ok(fs.readFileSync(other).equals(before), other);
});

test('a file that another program reads stays as it is, and so does one beside an unfinished exchange', () => {
  writePlain(path, 20);
  const before = fs.readFileSync(path);
  const reader = new Database(path);
  // The open read transaction keeps the checkpoint from completing, so it reports busy. The
  // timeout of 0 below makes the migration give up at once instead of waiting five seconds.
  reader.exec('BEGIN; SELECT * FROM message_embedding');
  assert.throws(() => encryptVectorFileInPlace(path, KEYRING, 0), /held by another connection; encryption will retry/);
  reader.close();
  // With a parked file beside a plaintext one, recovery can't tell which of them counts, so it
  // throws before it changes either.
  fs.writeFileSync(parked(), 'SQLite format 3\0');
  assert.throws(() => encryptVectorFileInPlace(path, KEYRING), /beside a plaintext file; both left untouched/);
  assert.deepEqual(fs.readdirSync(folder), [NAME, NAME + VECTOR_PARKED_SUFFIX]);
  assert.ok(fs.readFileSync(path).equals(before), path);
});
