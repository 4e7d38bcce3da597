/*
 * Damages chosen pages of an encrypted queue database and checks that opening it again brings back
 * every row but those on the damaged pages. One database is filled once, copied as a crash would
 * leave it, and listed page by page. Each test then damages a fresh copy through damage() and
 * reads the outcome, and the row counts in that list tell how many rows may be missing. The last
 * test also kills the rescue itself at one file operation after another.
 */
import assert from 'node:assert/strict';
import { fork } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { copyFileSync, existsSync, mkdtempSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, test } from 'vitest';
import { openQueueDatabase } from '../outbound/queueDatabase.ts';
import { suspectDamage } from './storeFile.ts';

const KEY = 'ab'.repeat(32);
const PAGE = 4096;
const ROWS = 600;
const root = mkdtempSync(join(tmpdir(), 'salvage-'));
afterAll(() => rmSync(root, { recursive: true }));

/** Every eighth row is long and goes on in further pages. */
const CONTENT: Record<string, (row: number) => (string | number | Buffer | null)[]> = {
  draft: (row) => [
    'acc:me',
    `draft-${row}`,
    randomBytes(row % 8 ? 900 : 9000),
    'sha',
    'sha',
    '[]',
    'me@home.example',
    '',
    0,
  ],
  change: (row) => [row, 'acc:me', `m-${row}`, '{"op":"archive"}', '{}', 0, 'waiting', '', 1],
  local_rule: (row) => [row, 'acc:me', row, `Rule ${row}`, 1, '{"from":["bo@x.example"]}', '{"star":true}'],
  imported_source: (row) => [row, randomBytes(row % 8 ? 2500 : 9000)],
};

/**
 * A row of SQLite's dbstat table. On a leaf of a table, ncell is the number of rows that stand
 * there.
 */
interface Page {
  pageno: number;
  name: string;
  pagetype: 'internal' | 'leaf' | 'overflow';
  ncell: number;
}

/** As a crash leaves it: the latest change stands in the write-ahead log alone. */
const crashed = join(root, 'crashed');
const pages = (() => {
  const { db } = openQueueDatabase(join(root, 'queue'), KEY);
  db.transaction(() => {
    for (const [table, valuesOf] of Object.entries(CONTENT)) {
      const insert = db.prepare(
        `INSERT INTO ${table} VALUES (${valuesOf(1)
          .map(() => '?')
          .join()})`,
      );
      // The table change gets 1200 rows, of which 601 to 1200 are deleted again below.
      for (let row = 1; row <= (table === 'change' ? 2 : 1) * ROWS; row++) insert.run(valuesOf(row));
    }
  })();
  // What was done must not come back with the rest.
  const remove = db.prepare('DELETE FROM change WHERE op_id = ?');
  for (let row = ROWS + 1; row <= 2 * ROWS; row++) remove.run(row);
  // This moves everything into the main file and empties the log, so that the update after it is
  // all the log holds.
  db.pragma('wal_checkpoint(TRUNCATE)');
  db.exec(`UPDATE change SET status = 'altered' WHERE op_id = 1`);
  // Copied while the database is still open, because closing the last connection would write the
  // log back and delete it.
  for (const side of ['', '-wal']) copyFileSync(join(root, 'queue') + side, crashed + side);
  const all = db.prepare('SELECT pageno, name, pagetype, ncell FROM dbstat').all() as Page[];
  db.close();
  return all;
})();

function damage(damaged: Page[]): string {
  const path = join(mkdtempSync(join(root, 'damaged-')), 'queue');
  const bytes = readFileSync(crashed);
  // Page n ends at byte n * 4096, so this overwrites 100 bytes well inside it, at 3196 to 3295.
  // The page's code no longer matches, and the whole page counts as damaged.
  for (const { pageno } of damaged) bytes.fill(7, pageno * PAGE - 900, pageno * PAGE - 800);
  writeFileSync(path, bytes);
  copyFileSync(`${crashed}-wal`, `${path}-wal`);
  suspectDamage(path);
  return path;
}

function open(path: string) {
  const { db, isReplacement, isSaved } = openQueueDatabase(path, KEY);
  // Deleted rows that came back would make a number too small or even negative, so they are
  // noticed as well.
  const missing = Object.keys(CONTENT).map((table) => {
    const count = db.prepare(`SELECT count(*) FROM ${table}`).pluck().get() as number;
    return [table, ROWS - count];
  });
  // The main file alone still says 'waiting', so 'altered' shows that the log was read too.
  const latest = db.prepare('SELECT status FROM change WHERE op_id = 1').pluck().get();
  db.close();
  return { isReplacement, isSaved, latest, missing: Object.fromEntries(missing) as Record<string, number> };
}

/** From the middle of the file: what SQLite has read by then must not be all that is saved. */
const pageOf = (name: string, pagetype: Page['pagetype']) => {
  const found = pages.filter((page) => page.name === name && page.pagetype === pagetype);
  return found[Math.floor(found.length / 2)]!;
};
const tables = Object.keys(CONTENT);
const leaves = tables.map((name) => pageOf(name, 'leaf'));
const ways = tables.map((name) => pageOf(name, 'internal'));
const first = pages.find(({ pageno }) => pageno === 1)!;

const cases: [name: string, damaged: Page[]][] = [
  ['the first page', [first]],
  ['the way to each table', ways],
  ['an index', [pageOf('change_by_account', 'leaf')]],
  ['a page of each table', leaves],
  ['the end of a long draft', [pageOf('draft', 'overflow')]],
  ['all of these', [first, ...ways, ...leaves, pageOf('imported_source', 'overflow')]],
];

for (const [name, damaged] of cases) {
  test(`damage to ${name} takes only the rows that stand there`, () => {
    const path = damage(damaged);
    const lost = tables.map((table) => {
      const own = damaged.filter((page) => page.name === table);
      // A damaged branch costs no rows, since the leaves below it are recognised by their look. A
      // leaf costs all its rows, and an overflow page the one row that runs through it. The sum
      // holds only while that row does not begin on the damaged leaf.
      return [
        table,
        own.reduce((sum, { pagetype, ncell }) => sum + { internal: 0, leaf: ncell, overflow: 1 }[pagetype], 0),
      ];
    });
    const outcome = open(path);
    // Only the trees of tables are walked for rows, so a broken index page leaves nothing missing.
    assert.deepEqual(outcome, {
      isReplacement: true,
      isSaved: name === 'an index',
      latest: 'altered',
      missing: Object.fromEntries(lost),
    });
    // Told once. What was put aside stays for a while, under the name by which all mail is erased.
    assert.deepEqual(open(path), { ...outcome, isReplacement: false, isSaved: true });
    assert.ok(existsSync(`${path}.unusable-1`));
    // Dated back to 1970, the file that was put aside counts as old, and the next opening removes
    // it.
    utimesSync(`${path}.unusable-1`, 0, 0);
    open(path);
    assert.ok(!existsSync(`${path}.unusable-1`));
  });
}

test('a rescue that is killed at any step is finished by the next start', async () => {
  const rescuer = join(root, 'rescuer.ts');
  // The script counts calls of four file functions and kills its own process in place of the call
  // with the given number: 0 stops it before the first, 3 lets three through. The database module
  // is imported only after the replacement, so that it gets the counting functions.
  writeFileSync(
    rescuer,
    `import fs from 'node:fs';
     import { syncBuiltinESMExports } from 'node:module';
     let left = Number(process.argv[3]);
     for (const name of ['openSync', 'renameSync', 'rmSync', 'utimesSync']) {
       const original = fs[name];
       fs[name] = (...args) => (left-- === 0 ? process.kill(process.pid, 'SIGKILL') : original(...args));
     }
     syncBuiltinESMExports();
     const { openQueueDatabase } = await import('${import.meta.dirname}/../outbound/queueDatabase.ts');
     openQueueDatabase(process.argv[2], '${KEY}');`,
  );
  const leaf = pageOf('change', 'leaf');
  // Every step begins with a new damaged copy. The loop ends at the first number that the rescue
  // finishes without reaching.
  for (let step = 0, wasKilled = true; wasKilled; step++) {
    const path = damage([leaf]);
    const child = fork(rescuer, [path, String(step)], { execArgv: [] });
    wasKilled = await new Promise((ended) => child.once('exit', (_code, signal) => ended(signal !== null)));
    const { isReplacement, latest, missing } = open(path);
    // A replacement is told once. After a kill this opening tells it; otherwise the child has
    // already been told.
    const expected = { isReplacement: wasKilled, latest: 'altered', lost: leaf.ncell };
    assert.deepEqual({ isReplacement, latest, lost: missing.change }, expected, `killed at step ${step}`);
    // At least six calls must have been cut off, or the loop would pass without having tested
    // much.
    assert.ok(wasKilled || step > 5);
  }
});
