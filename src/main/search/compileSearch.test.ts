// oxlint-disable-next-line import/default -- its types hide the default export
import Database from 'better-sqlite3-multiple-ciphers';
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, test } from 'vitest';
import { createStoreWriter, type StoredMessage } from '../../../tools/storeWriter.ts';
import { parseSearchQuery } from '../../data/search/searchQuery.ts';
import { DatabaseReader } from '../../data/store/databaseReader.ts';
import { compileSearch, compileSearchScoped, type SearchScope } from './compileSearch.ts';

const ME = 'acc:me@mail.example';
const WORK = 'acc:me@work.example';
const folder = mkdtempSync(join(tmpdir(), 'tavren-search-'));
let reader: DatabaseReader;

beforeAll(() => {
  const path = join(folder, 'store.sqlite');
  const { db, addThread, finish } = createStoreWriter(new Database(path));
  const add = (
    threadId: string,
    day: string,
    from: string,
    subject: string,
    text: string,
    more: Partial<StoredMessage> & { accountId?: string; folders?: string[] } = {},
  ) => {
    const { accountId = ME, folders = ['inbox'], ...message } = more;
    const person = (name: string) => ({ display_name: null, email: `${name}@mail.example` });
    const sent = { messageId: threadId, dateMs: Date.parse(day), from: person(from), to: [person('zoe')], text };
    addThread({ threadId, accountId, folders, subject, messages: [{ ...sent, ...message }] });
  };
  add('budget', '2026-03-05', 'alice', 'Re: budget plan', 'R & D spends 100%', { isUnread: true });
  add('draft', '2026-03-04', 'bob', 'Invoice', 'a draft: budget re plan', { isStarred: true });
  add('café', '2026-03-03', 'carol', 'Café invoice', 'meet alice', { folders: ['Label_7', 'archive'] });
  add('old', '2026-02-01', 'alice', 'Invoice', 'paid', { folders: ['Übersicht'] });
  add('work', '2026-03-06', 'alice', 'Invoice', 'budget', { accountId: WORK, folders: ['Label_7'], isStarred: true });
  finish();
  const rowId = db.prepare<[], number>(`SELECT row_id FROM thread WHERE thread_id = 'old'`).pluck().get();
  db.prepare('DELETE FROM thread_search WHERE rowid = ?').run(rowId);
  db.prepare('INSERT INTO thread_search (rowid, subject, cc_addr) VALUES (?, ?, ?)').run(
    rowId,
    'Invoice',
    'dan@x.example',
  );
  db.prepare(`INSERT INTO account_folder VALUES (?, 'Label_7', NULL, 'Label_7', 'My Trips', 1, 1)`).run(ME);
  db.close();
  reader = new DatabaseReader(path);
});
afterAll(() => {
  reader.close();
  rmSync(folder, { recursive: true });
});

const find = (text: string, scope: SearchScope = { accountIds: [ME] }, limit?: number) =>
  reader
    .search(compileSearchScoped(parseSearchQuery(text), scope, limit))
    .map(({ thread_id }) => thread_id)
    .join(' ');

const EVERYTHING = 'budget draft café old';
const cases: [text: string, threadIds: string][] = [
  ['', EVERYTHING],
  ['budget', 'budget draft'],
  ['cafe', 'café'],
  ['from:alice', 'budget'],
  ['from:alice OR from:bob subject:invoice', 'draft'],
  ['from:alice OR subject:invoice', 'budget draft café old'],
  ['to:alice', ''],
  ['cc:dan@x.example', 'old'],
  ['cc:zoe', ''],
  ['budget -from:x -draft', 'budget'],
  ['-from:alice', 'draft café old'],
  ['invoice -from:bob -in:inbox -after:2026-03-05', 'café old'],
  ['alice OR -from:bob budget', 'budget'],
  ['budget -draft', 'budget'],
  ['-budget', 'café old'],
  ['-budget -paid -café', 'old'],
  ['"re: budget"', 'budget'],
  ['"budget re"', 'draft'],
  // The index knows words alone. Signs between them must not empty the answer, and signs alone find nothing.
  ['R & D', 'budget'],
  ['r\0 D', 'budget'],
  ['invoice OR &', 'draft café old'],
  ['is:unread "', 'budget'],
  ['& ???', ''],
  // States, folders and days come from the conversations themselves.
  ['is:starred', 'draft'],
  ['-is:starred is:read', 'café old'],
  ['has:attachment', ''],
  ['from:carol OR is:unread', 'budget café'],
  ['is:unread OR is:starred OR -draft', 'budget'],
  ['since:2026-03-04 before:2026-03-05', 'draft'],
  ['since:yesterday', ''],
  ['in:inbox budget', 'budget draft'],
  ['in:label_7', 'café'],
  ['in:"My trips"', 'café'],
  ['in:ÜBERSICHT', 'old'],
  ['in:übersicht OR is:unread OR in:archive', 'budget café old'],
  // Whatever stands in the text, it is text.
  [`'; DROP TABLE thread; --`, ''],
  ['budget" OR subject : "invoice', 'draft'],
  ['budget NEAR(x) AND * ^', ''],
  ['"'.repeat(100_000), EVERYTHING],
  ['budget '.repeat(15_000), 'budget draft'],
  [Array.from({ length: 5000 }, (_, index) => `-w${index}`).join(' '), EVERYTHING],
];

for (const [text, threadIds] of cases) {
  test(`"${text.slice(0, 60)}" finds "${threadIds}"`, () => assert.equal(find(text), threadIds));
}

test('a search keeps to its accounts, its folder and its limit', () => {
  const both = [ME, WORK];
  assert.equal(find('budget', { accountIds: both }), 'work budget draft');
  assert.equal(find('', { accountIds: both, folder: 'Label_7' }), 'work café');
  assert.equal(find('in:"my trips"', { accountIds: both }), 'café');
  assert.equal(find('', { accountIds: both }, 2), 'work budget');
  assert.equal(find('', { accountIds: both }, -1), '');
  assert.throws(() => find('x', { accountIds: [' '] }), {
    message: 'compileSearch: at least one account id is required',
  });
  assert.throws(() => find('x', { accountIds: Array.from({ length: 65 }, String) }), /at most 64 accounts per search/);
});

test('what the user typed is bound and never part of the statement', () => {
  const { sql, params } = compileSearch(parseSearchQuery('cc:ada@x.example in:secret -no is:read OR word'), ME);
  assert.doesNotMatch(sql, /ada|secret|word/);
  assert.ok(params.includes('cc_addr : "ada@x.example" NOT "no"'));
});
