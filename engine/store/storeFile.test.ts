/*
 * Checks what `openStore` makes of the file it finds, on real databases in a fresh temporary
 * folder. A table of cases prepares a file, then compares two starts in a row with the outcome
 * expected, which `open` condenses to a small object or a refusal text. Separate tests read the
 * encrypted bytes, kill a writing process repeatedly, and list the open file descriptors during a
 * large update. They share `path`, set anew before each test.
 */
import assert from 'node:assert/strict';
import { fork } from 'node:child_process';
import { createDecipheriv } from 'node:crypto';
import { existsSync, mkdtempSync, readdirSync, readFileSync, readlinkSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
// oxlint-disable-next-line import/default -- its types hide the default export
import Database from 'better-sqlite3-multiple-ciphers';
import { afterEach, beforeEach, test } from 'vitest';
import { SCHEMA_VERSION } from '../../src/engine/storeFiles.ts';
import { disagreements } from './disagreements.ts';
import { latestLayout } from './layout.ts';
import { openKeyed } from './open.ts';
import { SCHEMA, STORE_LAYOUT } from './schema.ts';
import { openStore, StoreRefused, suspectDamage } from './storeFile.ts';

const KEY = 'ab'.repeat(32);
const PAGE = 4096;
let folder = '';
let path = '';

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'store-file-'));
  path = join(folder, 'mail.db');
});
afterEach(() => rmSync(folder, { recursive: true }));

/** A store with something to recognise, closed again. */
function makeStore(keyHex = KEY): void {
  const { db } = openStore(path, keyHex);
  db.exec(`INSERT INTO account_settings VALUES ('acc:me', '{"signature_html":"Regards"}')`);
  // Thousands of rows spread the file over many pages, so that a page 4 and a last page exist to
  // be copied or overwritten.
  db.exec(`WITH RECURSIVE n (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 5000)
    INSERT INTO write_probe SELECT i, i FROM n`);
  db.close();
}

function change(edit: (bytes: Buffer) => Buffer | void): void {
  const bytes = readFileSync(path);
  writeFileSync(path, edit(bytes) ?? bytes);
}

const open = (keyHex = KEY) => {
  try {
    const { db, isReplacement } = openStore(path, keyHex);
    const row = db.prepare('SELECT settings_json FROM account_settings').get() as { settings_json: string } | undefined;
    db.close();
    return { isReplacement, keepsSettings: row !== undefined, isAside: existsSync(`${path}.corrupt-1`) };
  } catch (error) {
    if (!(error instanceof StoreRefused)) throw error;
    return `${error.reason} ${error.message}`;
  }
};

const same = { isReplacement: false, keepsSettings: true, isAside: false };
const replaced = (keepsSettings: boolean) => ({ isReplacement: true, keepsSettings, isAside: true });

/**
 * `before` is a function because `path` is still empty while this table is built; it runs inside
 * the test.
 */
const found: { name: string; before: () => void; outcome: unknown }[] = [
  { name: 'a store of ours is used', before: makeStore, outcome: same },
  {
    name: 'a store of another key is left alone',
    before: () => makeStore('cd'.repeat(32)),
    outcome: 'key_refused another key',
  },
  {
    name: 'a damaged first page under the right key makes room',
    // Bytes 200 to 399 spoil the content of page 1 but leave the salt in its first 16 bytes.
    before: () => (makeStore(), change((bytes) => void bytes.fill(7, 200, 400))),
    outcome: replaced(true),
  },
  {
    name: 'a first page that was overwritten whole makes room too',
    // Page 4, bytes 12288 to 16383, lands on page 1, so the salt is gone as well.
    before: () => (makeStore(), change((bytes) => void bytes.copy(bytes, 0, PAGE * 3, PAGE * 4))),
    outcome: replaced(true),
  },
  {
    name: 'a file that is no store makes room',
    before: () => writeFileSync(path, 'no store '.repeat(9999)),
    outcome: replaced(false),
  },
  {
    name: 'an empty file becomes a store',
    before: () => writeFileSync(path, ''),
    outcome: { ...same, keepsSettings: false },
  },
  {
    name: 'damage met while running is found at the next start, and what the user typed is saved',
    // The marker comes last, because an opening that finds the file in order removes it. Without
    // it `isWhole` returns true at once and `quick_check` never reads the spoilt last page.
    before: () => (
      makeStore(),
      change((bytes) => void bytes.fill(7, bytes.length - PAGE, bytes.length)),
      suspectDamage(path)
    ),
    outcome: replaced(true),
  },
  { name: 'an unfounded suspicion changes nothing', before: () => (makeStore(), suspectDamage(path)), outcome: same },
  {
    name: 'a newer store is left alone',
    before: () => (makeStore(), withStore((db) => db.exec('UPDATE schema_meta SET version = version + 1'))),
    outcome: `too_new schema ${SCHEMA_VERSION + 1}.${latestLayout(STORE_LAYOUT)}`,
  },
  {
    name: 'a file with tables of somebody else makes room',
    // The file opens under KEY and counts as version 0 for want of `schema_meta`, so neither the
    // key nor the version is what turns it down.
    before: () => withStore((db) => db.exec('CREATE TABLE thread (id)')),
    outcome: replaced(false),
  },
];

function withStore(work: (db: Database.Database) => void): void {
  const db = openKeyed(path, KEY);
  work(db);
  db.close();
}

for (const { name, before, outcome } of found) {
  test(name, () => {
    before();
    assert.deepEqual(open(), outcome);
    // Whatever was done, the next start finds it in order, and a refused file is as it was.
    const again = open();
    // The first opening sets `application_id` back to 0, so a replacement is reported once; a
    // refusal repeats word for word and puts nothing aside.
    if (typeof outcome === 'string') assert.deepEqual([again, existsSync(`${path}.corrupt-1`)], [outcome, false]);
    else assert.equal((again as typeof same).isReplacement, false);
  });
}

test('a place that cannot be reached is a trouble that passes', () => {
  path = join(folder, 'missing', 'mail.db');
  assert.equal(open(), 'unavailable (cantopen): unable to open database file');
});

test('a plain store is encrypted in place, in the format of SQLCipher 4', () => {
  const plain = new Database(path);
  plain.pragma('journal_mode = WAL');
  plain.exec(`${SCHEMA} INSERT INTO schema_meta VALUES (1, ${SCHEMA_VERSION}); PRAGMA user_version = ${latestLayout(STORE_LAYOUT)};
    INSERT INTO account_settings VALUES ('acc:me', '{"signature_html":"Regards"}')`);
  plain.close();
  assert.deepEqual(open(), same);

  const first = readFileSync(path).subarray(0, PAGE);
  assert.ok(!readFileSync(path).includes('Regards'));
  // Page 1: 16 bytes of salt, AES-256-CBC, then the initialisation vector and a code in the last 80 bytes.
  const decipher = createDecipheriv('aes-256-cbc', Buffer.from(KEY, 'hex'), first.subarray(PAGE - 80, PAGE - 64));
  // The 4000 bytes from 16 to 4015 are whole AES blocks without padding; automatic unpadding would
  // fail on them or cut off content.
  const content = decipher.setAutoPadding(false).update(first.subarray(16, PAGE - 80));
  // The decrypted content starts at file offset 16, where the SQLite header keeps its page size;
  // index 4 is offset 20, the number of bytes reserved at the end of each page.
  assert.deepEqual([content.readUInt16BE(0), content[4]], [PAGE, 80]);
});

test('a writer that is killed at any moment leaves a store in order', async () => {
  const writer = join(folder, 'writer.ts');
  writeFileSync(
    writer,
    `import { openStore } from '${import.meta.dirname}/storeFile.ts';
     import { createMailStore } from '${import.meta.dirname}/mailStore.ts';
     import { parseAll } from '${import.meta.dirname}/../mime/parsers.ts';
     const store = createMailStore({ db: openStore('${path}', '${KEY}').db, parse: parseAll, now: Date.now });
     const mailbox = { accountId: 'acc:me', path: 'INBOX' };
     const flags = { isRead: false, isStarred: false, isDraft: false };
     for (let uid = Math.max(0, ...store.knownUids(mailbox).keys()) + 1; ; uid += 5) {
       const messages = [0, 1, 2, 3, 4].map((n) => ({ uid: uid + n, flags, receivedMs: 0, part: 'whole',
         source: Buffer.from(\`Message-ID: <\${uid + n}@x>\\r\\nIn-Reply-To: <\${uid % 40}@x>\\r\\n\\r\\nhello \${uid}\`) }));
       await store.ingest(mailbox, '1', messages);
       if (uid % 3 === 0) store.removeCopies(mailbox, [uid, uid + 2]);
       process.send('written');
     }`,
  );
  for (let round = 0; round < 12; round++) {
    // Without the empty `execArgv` the child would inherit the Node flags of the test runner.
    const child = fork(writer, { execArgv: [] });
    await new Promise((done) => child.once('message', done));
    // The delay after the first write grows from 0 to 77 ms, so the kills fall at different
    // points. The store is kept between rounds, and the writer goes on above the highest uid it
    // knows.
    await sleep(round * 7);
    // Listens before the kill, so the exit cannot be missed; the store is opened again only once
    // the writer is gone.
    const ended = new Promise((done) => child.once('exit', done));
    child.kill('SIGKILL');
    await ended;
    const { db, isReplacement } = openStore(path, KEY);
    assert.deepEqual([isReplacement, disagreements(db)], [false, []]);
    db.close();
  }
});

test.skipIf(process.platform !== 'linux')(
  'a large change keeps no temporary file, which would not be encrypted',
  () => {
    const { db } = openStore(path, KEY);
    db.exec(`WITH RECURSIVE n (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 50000)
    INSERT INTO write_probe SELECT i, i FROM n`);
    const pathOf = (file: string) => {
      try {
        return readlinkSync(`/proc/self/fd/${file}`);
      } catch {
        return ''; // the listing itself
      }
    };
    // The descriptors are listed inside the transaction, while the update is uncommitted and a
    // temporary file for it would still be open.
    const opened = db.transaction(() => {
      db.exec('UPDATE write_probe SET at_ms = at_ms + 1');
      return readdirSync('/proc/self/fd').map(pathOf);
    })();
    db.close();
    // SQLite begins the names of its temporary files with `etilqs`, and /proc still shows the name
    // after such a file is unlinked.
    assert.deepEqual(
      opened.filter((name) => name.includes('etilqs')),
      [],
    );
  },
);
