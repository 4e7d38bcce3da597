// oxlint-disable-next-line import/default -- its types hide the default export
import Database from 'better-sqlite3-multiple-ciphers';
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, test } from 'vitest';
import { EXAMPLE_ACCOUNT as ADA, writeExampleStore } from '../../../tools/exampleStore.ts';
import { createEncryptedStoreWriter, keyringFor } from '../../../tools/storeWriter.ts';
import type { ThreadHeader } from '../../engine/mail.ts';
import { SCHEMA_VERSION } from '../../engine/storeFiles.ts';
import type { ThreadListScope, ThreadListSort, ThreadQueryOptions, ThreadView } from '../threadLists.ts';
import { DatabaseReader } from './databaseReader.ts';
import { DatabaseNotInitialisedError } from './storeConnection.ts';
import { MAX_SORTED_THREADS } from './threadListSql.ts';

/**
 * Accounts beside ADA, so that a case can ask for one account, for two, or for one that holds
 * nothing of what it asks.
 */
const WORK = 'acc:ada@work.example';
const SLEEPY = 'acc:ada@sleepy.example';
const GMAIL = 'acc:ada@gmail.example';
/**
 * Each test that needs its own store writes another file into this folder, and `afterAll` removes
 * the folder as a whole.
 */
const folder = mkdtempSync(join(tmpdir(), 'tavren-reader-'));
const path = (name: string) => join(folder, `${name}.sqlite`);
/**
 * Opened once on the store `mail` and shared by the tests below. They count on its rows as
 * `beforeAll` wrote them, so a test that needs other content builds a store under a new name.
 */
let reader: DatabaseReader;

beforeAll(() => {
  // Where a row names no `folders` it lies in the Inbox, and its messages are called by the
  // thread's id and an index, as in `bob-0` and `bob-1`. The expected ids and counts further down
  // are worked out from these rows, so a row added here changes several of them.
  const db = writeExampleStore(path('mail'), [
    { id: 'bob', minute: 9, subject: 'beta', from: { display_name: 'bob', email: 'zed@b.example' }, messages: 2 },
    {
      id: 'alice',
      minute: 8,
      subject: 'Alpha',
      from: { display_name: 'Alice', email: 'a@a.example' },
      isUnread: true,
    },
    { id: 'carol', minute: 7, subject: 'Re: Fwd: beta', from: { email: 'carol@b.example' }, isStarred: true },
    { id: 'both', folders: ['inbox', 'trash'], minute: 6 },
    { id: 'archived', folders: ['archive', 'IMPORTANT'], minute: 5 },
    { id: 'binned', folders: ['trash'], minute: 4 },
    { id: 'spam', folders: ['spam'], minute: 3, isStarred: true },
    { id: 'same-time-2', accountId: WORK, minute: 7 },
    { id: 'same-time-1', accountId: WORK, minute: 7, isUnread: true },
    { id: 'later', accountId: SLEEPY, folders: [], minute: 9 },
    { id: 'sooner', accountId: SLEEPY, folders: ['archive'], minute: 1, messages: 2 },
    { id: 'g-plain', accountId: GMAIL, isUnread: true },
    { id: 'g-primary', accountId: GMAIL, folders: ['inbox', 'CATEGORY_PERSONAL', 'IMPORTANT'], isUnread: true },
    { id: 'g-offer', accountId: GMAIL, folders: ['inbox', 'CATEGORY_PROMOTIONS'], isUnread: true },
    { id: 'g-two', accountId: GMAIL, folders: ['inbox', 'CATEGORY_PROMOTIONS', 'CATEGORY_PERSONAL'] },
    { id: 'g-old-offer', accountId: GMAIL, folders: ['archive', 'CATEGORY_PROMOTIONS'] },
  ]);
  // Binds account, key, role and name; the other two columns are the same for each folder.
  const addFolder = db.prepare(
    'INSERT INTO account_folder (account_id, scope_key, role, display_name, selectable, sort_order) VALUES (?, ?, ?, ?, 1, 0)',
  );
  // The reader tells an account at Google by its `account_folder` rows. ADA has a thread in a
  // folder called `IMPORTANT` too, so the two accounts show that the same name is a mark in one
  // and a plain folder in the other.
  for (const [accountId, trash] of [
    [GMAIL, '[Gmail]/Papierkorb'],
    [ADA, 'Trash'],
  ]) {
    addFolder.run(accountId, 'INBOX', 'inbox', 'Inbox');
    addFolder.run(accountId, trash, 'trash', 'Trash');
  }
  // The time after `snoozed:` is when the message comes back. `sooner` returns on 20 January and
  // `later` on 1 February, although `later` has the newer mail (minute 9 against 1), so a list by
  // date would give the opposite order. `sooner-1` is the second message of its thread: one
  // snoozed message is enough to bring in the conversation.
  const hide = db.prepare('UPDATE message SET local_folder = ? WHERE message_id = ?');
  hide.run('snoozed:2030-02-01T08:00:00.000Z', 'later-0');
  hide.run('snoozed:2030-01-20T08:00:00.000Z', 'sooner-1');
  db.close();
  reader = new DatabaseReader(path('mail'));
});
// The connection is closed first, since some platforms refuse to delete a file that is still open.
afterAll(() => {
  reader.close();
  rmSync(folder, { recursive: true });
});

const inbox = (...accountIds: string[]): ThreadListScope => ({ kind: 'folder', accountIds, folder: 'inbox' });
/**
 * Takes any string and casts it, so that the refusal test can name views that the type would not
 * allow.
 */
const view = (name: string, ...accountIds: string[]): ThreadListScope => ({
  kind: 'view',
  accountIds,
  view: name as ThreadView,
});

/**
 * `ids` holds the expected threads in their order, separated by spaces, and is empty for an empty
 * list. The sort by subject puts `carol` last because its `Re: Fwd:` counts there as part of the
 * subject. A sender without a name is sorted by address, which puts `carol` behind `Alice` and
 * `bob`. The VIP address has blanks and capitals to show that neither matters.
 */
const lists: { name: string; scope: ThreadListScope; options?: ThreadQueryOptions; ids: string }[] = [
  { name: 'a folder, newest first', scope: inbox(ADA), ids: 'bob alice carol both' },
  { name: 'two accounts, a tie by id', scope: inbox(ADA, WORK), ids: 'bob alice carol same-time-1 same-time-2 both' },
  {
    name: 'All Mail without what is only in Trash or Spam',
    scope: view('all', ADA),
    ids: 'bob alice carol both archived',
  },
  { name: 'Starred without Spam', scope: view('starred', ADA), ids: 'carol' },
  { name: 'Important', scope: view('important', ADA), ids: 'archived' },
  {
    name: 'Primary, with what has no category',
    scope: view('category:CATEGORY_PERSONAL', GMAIL),
    ids: 'g-plain g-primary g-two',
  },
  { name: 'Promotions of the Inbox', scope: view('category:CATEGORY_PROMOTIONS', GMAIL), ids: 'g-offer g-two' },
  { name: 'an empty category', scope: view('category:CATEGORY_FORUMS', GMAIL), ids: '' },
  {
    name: 'snoozed, some unknown',
    scope: view('snoozed', ADA),
    options: { snoozedMessageIds: ['both-0', 'x'] },
    ids: 'both',
  },
  {
    name: 'snoozed, what comes back next first',
    scope: view('snoozed', SLEEPY),
    options: { snoozedMessageIds: ['later-0', 'sooner-1'] },
    ids: 'sooner later',
  },
  { name: 'by sender', scope: inbox(ADA), options: { sort: 'sender' }, ids: 'alice bob both carol' },
  { name: 'by subject', scope: inbox(ADA), options: { sort: 'subject' }, ids: 'alice bob both carol' },
  { name: 'unread first', scope: inbox(ADA), options: { sort: 'unread-first' }, ids: 'alice bob carol both' },
  { name: 'unread', scope: inbox(ADA, WORK), options: { filter: 'unread' }, ids: 'alice same-time-1' },
  { name: 'flagged', scope: inbox(ADA), options: { filter: 'flagged' }, ids: 'carol' },
  { name: 'with attachments', scope: inbox(ADA), options: { filter: 'has-attachment' }, ids: '' },
  { name: 'VIPs', scope: inbox(ADA), options: { filter: 'vip', vipEmails: [' ZED@b.example '] }, ids: 'bob' },
  { name: 'VIPs without any', scope: inbox(ADA), options: { filter: 'vip' }, ids: '' },
];

for (const { name, scope, options, ids } of lists) {
  test(`lists and counts ${name}, page by page`, () => {
    // Splitting an empty string gives one empty string, which would count as a thread; the filter
    // drops it.
    const wanted = ids.split(' ').filter(Boolean);
    const page = (offset: number) => reader.listThreadsScoped(scope, 2, offset, options);
    // Pages of two at four offsets reach eight rows. The longest list has six, so its last page
    // has to come back empty. `flatMap` also hands over an index and the array, which `page`
    // ignores.
    const found = [0, 2, 4, 6].flatMap(page).map((header) => header.thread_id);
    assert.deepEqual(found, wanted);
    // The count takes another path than the list: from the kept counts where there are some,
    // otherwise by a query of its own. Comparing both with `wanted` keeps them from drifting
    // apart.
    assert.equal(reader.countThreadsScoped(scope, options), wanted.length);
  });
}

test('Drafts tells of the drafts, whatever else is in their conversations', () => {
  // By their threads `alone` is the newer one. The order in Drafts must turn this round.
  const db = writeExampleStore(path('drafts'), [
    { id: 'alone', folders: ['drafts'], minute: 5 },
    { id: 'answer', folders: ['inbox', 'drafts'], minute: 1 },
  ]);
  // Gives the conversation two faces. Its snippet becomes that of the received mail, and its time
  // moves on by 480,000 ms, which is eight minutes, in Drafts alone: 12:01 becomes 12:09 there and
  // stays 12:01 in the Inbox.
  db.exec(`UPDATE thread SET snippet = 'the question' WHERE thread_id = 'answer';
    UPDATE thread_label SET last_message_at_ms = last_message_at_ms + 480000 WHERE thread_id = 'answer' AND folder = 'drafts'`);
  db.close();
  const drafts = new DatabaseReader(path('drafts'));
  // Cuts hours and minutes out of the ISO time, so 2 fields tell whether a row speaks of the draft
  // or of the thread.
  const listed = (key: string) =>
    drafts
      .listThreads(ADA, key, 10, 0)
      .map(({ snippet, last_message_at }) => `${last_message_at.slice(11, 16)} ${snippet}`);
  // In Drafts `answer` leads with 12:09 before 12:05 and shows the draft's own text; in the Inbox
  // the same thread keeps its own time and snippet.
  assert.deepEqual(
    [listed('drafts'), listed('inbox')],
    [['12:09 text of answer', '12:05 text of alone'], ['12:01 the question']],
  );
  drafts.close();
});

test('sorts a list that is too long to gather as it sorts a short one', () => {
  // Chosen for what a sort can get wrong: capitals, a letter outside ASCII, equal names, and no
  // name at all, where the address takes its place.
  const names = ['Zoe', 'adam', 'Élan', 'adam', null];
  // Every seventh thread is archived, so the Inbox and the whole account are different lists, and
  // both are still longer than the limit.
  const folders = (index: number) => (index % 7 === 0 ? ['archive'] : ['inbox']);
  // The multiplication scatters the ids, so they do not follow the order of insertion: indexes 0,
  // 1 and 2 give `t0`, `t1912` and `t3824`. As 6007 is prime, no id repeats while the index stays
  // below it. Minutes repeat after 500 rows, which gives many threads the same time and leaves the
  // tie to the id.
  const db = writeExampleStore(
    path('long'),
    Array.from({ length: MAX_SORTED_THREADS * 2 }, (_, index) => ({
      id: `t${(index * 7919) % 6007}`,
      folders: folders(index),
      minute: index % 500,
      subject: `subject ${index % 40}`,
      from: { display_name: names[index % names.length]!, email: `p${index % 90}@b.example` },
      isUnread: index % 11 === 0,
    })),
  );
  db.close();
  const long = new DatabaseReader(path('long'));
  // Lowers A to Z and nothing else, so `Élan` keeps its capital. `toLowerCase` on the whole text
  // would change that letter and expect an order the store does not give.
  const lower = (text: string | null | undefined) => (text ?? '').replace(/[A-Z]/g, (letter) => letter.toLowerCase());
  // The sort keys worked out a second time in plain code, as a yardstick for the SQL. Unread
  // threads get `0` and therefore come before the rest with `1`.
  const keys: Record<string, (header: ThreadHeader) => string> = {
    sender: ({ participants: [lead] }) => lower(lead?.display_name ?? lead?.email),
    subject: ({ subject }) => lower(subject),
    'unread-first': ({ unread_count }) => (unread_count > 0 ? '0' : '1'),
  };
  // Compares UTF-8 bytes, not by the rules of a language: `adam` comes before the addresses
  // beginning with `p`, then `zoe`, and `Élan` last, because its first byte is higher than that of
  // any ASCII letter.
  const compare = (one: string, other: string) => Buffer.compare(Buffer.from(one), Buffer.from(other));
  for (const folder of ['inbox', null]) {
    const total = long.countThreads(ADA, folder);
    // Guards the test itself: at or below this limit the reader would sort the whole list for each
    // page, and the path for long lists would go untested.
    assert.ok(total > MAX_SORTED_THREADS);
    // Newest first already, and a sort keeps the order of what is equal.
    const byDate = long.listThreads(ADA, folder, total, 0);
    for (const [sort, key] of Object.entries(keys)) {
      // `toSorted` is stable, so threads with equal keys stay newest first. The slice covers the
      // same rows as the limit of 200 at offset 1990 below.
      const wanted = byDate.toSorted((one, other) => compare(key(one), key(other))).slice(1990, 2190);
      const page = long.listThreads(ADA, folder, 200, 1990, { sort: sort as ThreadListSort });
      assert.deepEqual(page, wanted, `${folder} by ${sort}`);
    }
  }
  long.close();
});

test('who reads on page by page, from either end, gets what one read of the whole gives, also while mail comes', () => {
  // The writer stays open, because the end of the test changes the store under the reader. Three
  // neighbouring indexes share a minute and one of them belongs to WORK, so ties run across both
  // accounts and a page can end in the middle of one.
  const writer = writeExampleStore(
    path('pages'),
    Array.from({ length: MAX_SORTED_THREADS + 500 }, (_, index) => ({
      id: `t${(index * 7919) % 6007}`,
      ...(index % 3 === 0 && { accountId: WORK }),
      minute: Math.floor(index / 3) % 500,
      subject: `subject ${index % 40}`,
      isUnread: index % 11 === 0,
    })),
  );
  // Nobody is named in these.
  writer.exec(`UPDATE thread SET participants_json = '[]' WHERE thread_id LIKE '%7'`);
  const paged = new DatabaseReader(path('pages'));
  const scope = inbox(ADA, WORK);
  const idsFrom = (limit: number, offset: number, options: ThreadQueryOptions) =>
    paged.listThreadsScoped(scope, limit, offset, options).map((header) => header.thread_id);
  for (const sort of ['date', 'sender', 'subject', 'unread-first'] as const) {
    // One read with a limit above the length of the list; the pages are measured against it.
    const whole = idsFrom(9999, 0, { sort });
    for (const options of [{ sort }, { sort, fromEnd: true as const }]) {
      // Reading from the end has to give the exact mirror image, ties included.
      const wanted = options.fromEnd ? whole.toReversed() : whole;
      // As a list does, each page begins with the last row of the one before.
      const pages = Array.from({ length: 18 }, (_, nth) => idsFrom(200, nth * 199, options).slice(nth && 1));
      // Eighteen pages of 200 that overlap by one row reach 200 + 17 × 199 = 3583 rows, so a
      // longer list would fail here for want of pages. The repeated first row is cut off from the
      // second page on. By sender, a page that ends on a thread without participants leaves no
      // place for the next to begin at, and the result must still be the same.
      assert.deepEqual(pages.flat(), wanted, JSON.stringify(options));
    }
  }
  // The first read matters for its effect, not its result: it lets the reader remember where the
  // page ended. `next` is the row at offset 200 before anything changes.
  const [, next] = [idsFrom(200, 0, {}), idsFrom(1, 200, {})];
  // Takes the newest thread out of the list, so each row behind it moves up by one.
  writer.exec(`DELETE FROM thread_label WHERE thread_id = '${idsFrom(1, 0, {})[0]}'`);
  // What stood at 200 now stands at 199. A place remembered with its old index would be off by
  // one, which is why `#list` hands the store's `dataVersion()` to the remembered places.
  assert.deepEqual(idsFrom(1, 199, {}), next);
  writer.close();
  paged.close();
});

test('refuses a list that nobody can mean, before it reads', () => {
  // The casts and the made-up names stand for values that the types exclude but that can still
  // arrive at run time. An account id of blanks counts as none.
  const refusals: [ThreadListScope, ThreadQueryOptions, RegExp][] = [
    [inbox(' '), {}, /^Error: DatabaseReader: a list scope needs at least one account id$/],
    [view('category:CATEGORY_X', ADA), {}, /unknown category view "category:CATEGORY_X"/],
    [view('bogus', ADA), {}, /unknown view "bogus"/],
    [view('snoozed', ADA), {}, /Snoozed view needs the engine snooze list/],
    [inbox(ADA), { filter: 'size' as never }, /unknown list filter "size"/],
  ];
  for (const [scope, options, reason] of refusals) {
    assert.throws(() => reader.listThreadsScoped(scope, 10, 0, options), reason);
    // A count has to refuse for the same reason as the list. `countThreadsScoped` compiles the
    // scope before it looks for a kept count, so an unknown view cannot pass as a count of zero.
    assert.throws(() => reader.countThreadsScoped(scope, options), reason);
  }
  // Tried on the list alone, as a count has no order.
  assert.throws(() => reader.listThreads(ADA, 'inbox', 10, 0, { sort: 'size' as never }), /unknown list sort "size"/);
});

test('a negative limit reads nothing instead of everything', () => {
  // SQLite takes a negative `LIMIT` for no limit at all.
  assert.deepEqual(reader.listThreads(ADA, null, -1, 0), []);
  // A negative offset is raised to 0. Seven are all of ADA's threads, since a null folder takes in
  // Trash and Spam too.
  assert.equal(reader.listThreads(ADA, null, 100, -5).length, 7);
});

test('reads a conversation only for the account that holds it', () => {
  // Messages come oldest first, so `bob-0` is before `bob-1`.
  const [first, last] = reader.getThreadMessages('bob');
  assert.deepEqual([first?.message_id, last?.message_id, last?.body_html], ['bob-0', 'bob-1', '<p>bob</p>']);
  assert.equal(last?.list_unsubscribe, null);
  assert.deepEqual(reader.getThreadMessagesForAccount(ADA, 'bob'), [first, last]);
  // A thread of another account is answered like one that does not exist: an empty list here,
  // undefined for the header below.
  assert.deepEqual(reader.getThreadMessagesForAccount(WORK, 'bob'), []);
  assert.equal(reader.getThreadForAccount(WORK, 'bob'), undefined);
  assert.equal(reader.getThread('carol')?.starred, true);
  assert.deepEqual(reader.getMessageBodyForAccount(ADA, 'bob-0'), { html: '<p>bob</p>', text: 'text of bob' });
});

test('counts Gmail categories as views and never as folders', () => {
  const folders = (counts: { folder: string }[]) => counts.map((count) => count.folder).join(' ');
  // The Gmail account also has threads under `IMPORTANT` and two categories, and none of these may
  // show up as a folder. For ADA `IMPORTANT` is a folder and stays.
  assert.equal(folders(reader.folderCountsForAccount(GMAIL)), 'archive inbox');
  assert.equal(folders(reader.folderCountsForAccount(ADA)), 'IMPORTANT archive inbox spam trash');
  // Adds up the accounts: 4 threads of ADA, 2 of WORK and 4 of GMAIL make 10, and 1 + 1 + 3 unread
  // make 5.
  assert.deepEqual(reader.folderCounts('inbox'), { folder: 'inbox', total: 10, unread: 5 });

  const counts = (store: DatabaseReader) =>
    store.viewCountsForAccount(GMAIL).map(({ total, unread }) => [total, unread]);
  // Important holds `g-primary`. Primary is 3: two Inbox threads carry its category, and of the 4
  // in the Inbox 3 have some category, which leaves `g-plain`. Unread it is 1 + 3 − 2 = 2.
  // Promotions has `g-offer` and `g-two`; `g-old-offer` is archived and does not count. `g-two` is
  // in both.
  const expected = [[1, 1], [3, 2], [2, 1], [0, 0], [0, 0], [0, 0]]; // prettier-ignore
  assert.deepEqual(counts(reader), expected);

  // An engine that does not keep these counts gets the same answer.
  const db = writeExampleStore(path('uncounted'), []);
  // Copies the rows from the shared store, so both readers answer from the same threads.
  db.exec(`ATTACH '${path('mail')}' AS mail`);
  for (const table of ['thread', 'thread_label', 'thread_counts']) {
    db.exec(`INSERT INTO ${table} SELECT * FROM mail.${table}`);
  }
  // Removes the keys with a slash, such as `view/all` and those of the Inbox by category. The
  // plain category rows stay, and from them the reader sees that the kept counts are incomplete
  // and counts the threads itself.
  db.exec(`DELETE FROM thread_counts WHERE folder LIKE '%/%'`);
  db.close();
  const uncounted = new DatabaseReader(path('uncounted'));
  assert.deepEqual(counts(uncounted), expected);
  // Five of ADA's threads, without `binned` and `spam`, and two of WORK make 7. Without the
  // `view/all` row the second reader has to reach the same number by a query.
  const all = view('all', ADA, WORK);
  assert.deepEqual(
    [reader, uncounted].map((store) => store.countThreadsScoped(all)),
    [7, 7],
  );
  uncounted.close();
});

test('finds all conversations of a folder that are alike', () => {
  // Sorted here because the query behind it promises no order.
  const match = (kind: 'sender' | 'domain' | 'subject', key: string) =>
    reader.threadIdsMatching(ADA, 'inbox', kind, key).threadIds.toSorted();
  // The key is trimmed and put in lower case, and the address decides: `bob` is the name shown,
  // `zed` the one that writes.
  assert.deepEqual(match('sender', ' ZED@B.example'), ['bob']);
  assert.deepEqual(match('domain', 'b.example'), ['bob', 'carol']);
  // `carol` has `Re: Fwd: beta`. Here the prefixes do not count, unlike in the sort by subject.
  assert.deepEqual(match('subject', 'Beta'), ['bob', 'carol']);
  // A blank key matches nothing. The total is 0 and not null, which the reader keeps for a folder
  // too large to look through.
  assert.deepEqual(reader.threadIdsMatching(ADA, 'inbox', 'sender', ' '), { total: 0, threadIds: [] });
});

test('tells of many conversations which messages they hold, each oldest first', () => {
  // Each id asked for gets an entry, in the order of asking. `gone` does not exist and
  // `same-time-1` belongs to WORK, so both come back without messages instead of being left out.
  const found = reader.threadRefs(ADA, ['carol', 'gone', 'bob', 'same-time-1']);
  assert.deepEqual(
    found.map(({ threadId, messages }) => [threadId, messages.length]),
    [
      ['carol', 1],
      ['gone', 0],
      ['bob', 2],
      ['same-time-1', 0],
    ],
  );
  const [older, newer] = found[2]!.messages;
  // ISO times of the same form compare as text in the order of time.
  assert.ok(older!.date < newer!.date);
  const { message_id, date } = reader.getThreadMessages('carol')[0]!;
  // The strict comparison also shows that `isAtGoogle` is absent, not false, for an account
  // elsewhere.
  assert.deepEqual(found[0]!.messages, [
    { messageId: message_id, unread: false, starred: true, labels: ['inbox'], date },
  ]);
});

test('keeps no more statements than it may, and answers all the same', () => {
  // The cases need more than four different statements, so some are dropped and prepared again on
  // the way.
  const small = new DatabaseReader(path('mail'), { statementCacheSize: 4, busyTimeoutMs: 4321 });
  for (const { scope, options, ids } of lists) {
    assert.equal(small.listThreadsScoped(scope, 50, 0, options).length, ids.split(' ').filter(Boolean).length);
  }
  assert.deepEqual([small.statementCacheSize, small.effectiveBusyTimeoutMs], [4, 4321]);
  small.close();
});

/**
 * Each entry is a fault, the assignment that puts it into the row, and the error it must raise.
 * The errors name the column, so that a reader of a log can find the bad value.
 */
const damages: [what: string, sql: string, reason: RegExp][] = [
  ['JSON that ends early', `participants_json = '[{'`, /^Error: rowTypes: invalid JSON in thread.participants_json: /],
  [
    'an address without a name field',
    `participants_json = '[{"email":"a@b.example"}]'`,
    /^Error: rowTypes: schema mismatch in thread.participants_json: /,
  ],
  ['an unknown label', `labels_json = '["INBOX"]'`, /^Error: rowTypes: schema mismatch in thread.labels_json: /],
  ['an unknown importance', `importance = 'urgent'`, /high/],
];

test('one bad row fails the whole read', () => {
  for (const [what, change, reason] of damages) {
    // Each round writes the store anew at the same path, so one fault does not carry over into the
    // next.
    rmSync(path('damaged'), { force: true });
    const db = writeExampleStore(path('damaged'), [{ id: 'good' }, { id: 'bad' }]);
    // SQLite reads the sender for these, and would refuse to store what it cannot read.
    db.exec('DROP INDEX thread_by_lead; DROP INDEX thread_by_sender');
    db.exec(`UPDATE thread SET ${change} WHERE thread_id = 'bad'`);
    db.close();
    const damaged = new DatabaseReader(path('damaged'));
    // The read covers both threads and has to throw; leaving out the bad one would make the list
    // look complete.
    assert.throws(() => damaged.listThreads(ADA, 'inbox', 10, 0), reason, what);
    // With a limit of 1 the bad row is not fetched, so the damage stays without effect.
    assert.equal(damaged.listThreads(ADA, 'inbox', 1, 0)[0]?.thread_id, 'good');
    damaged.close();
  }
});

test('tells a store that is still to come from one that cannot be read', () => {
  // Returns a function for `assert.throws` to call. It closes the reader at once, so a successful
  // opening leaves nothing behind.
  const open = (name: string, key?: string) => () =>
    new DatabaseReader(path(name), key === undefined ? {} : { keyring: keyringFor(key) }).close();
  // Checks the class as well as the text, since the class is what tells "not yet" from "cannot be
  // read".
  const notYet = (detail: string) => (error: Error) =>
    error instanceof DatabaseNotInitialisedError && error.message.endsWith(`not initialised yet (${detail})`);

  // SQLite opens a file of no length as an empty database, so what is missing is the table and not
  // the file.
  writeFileSync(path('empty'), '');
  assert.throws(open('empty'), notYet('no schema_meta table yet'));
  const db = writeExampleStore(path('version'), []);
  // An older layout is refused just as a newer one is.
  for (const version of [SCHEMA_VERSION - 1, SCHEMA_VERSION + 1, 999]) {
    db.exec(`UPDATE schema_meta SET version = ${version}`);
    assert.throws(
      open('version'),
      new RegExp(
        `schema version mismatch \\(db=${version}, client=${SCHEMA_VERSION}\\) — refusing to read a foreign layout`,
      ),
    );
  }
  db.exec('DELETE FROM schema_meta');
  assert.throws(open('version'), notYet('schema_meta has no version row yet'));
  db.close();
  // The reader does not create a missing file.
  assert.throws(open('absent'), /unable to open database file/);

  const key = 'ab'.repeat(32);
  createEncryptedStoreWriter(path('encrypted'), key).finish();
  // The right key has to work first; otherwise the failure with the wrong one would prove nothing.
  open('encrypted', key)();
  assert.throws(open('encrypted', 'cd'.repeat(32)), /file is not a database/);
  // A key for a store that is still plain means waiting for the engine, not a wrong key.
  assert.throws(open('mail', key), notYet('the engine has not encrypted this store yet'));
});

test('a damaged page fails what lies on it, and nothing else', () => {
  const key = 'ab'.repeat(32);
  const writer = createEncryptedStoreWriter(path('torn'), key);
  const from = { display_name: null, email: 'bob@b.example' };
  const add = (threadId: string, html: string) =>
    writer.addThread({
      threadId,
      accountId: ADA,
      folders: ['inbox'],
      subject: threadId,
      messages: [{ messageId: threadId, dateMs: 1, from, html }],
    });
  add('whole', 'short');
  // Two million characters, so that this body takes up most of the file and the middle of the file
  // lies within it.
  add('torn', 'long '.repeat(400_000));
  writer.finish();
  const bytes = readFileSync(path('torn'));
  // Blanks 4096 bytes in the middle. An SQLite file consists of whole pages of even size, so half
  // its length is a whole number.
  bytes.fill(0, bytes.length / 2, bytes.length / 2 + 4096);
  writeFileSync(path('torn'), bytes);
  const damaged = new DatabaseReader(path('torn'), { keyring: keyringFor(key) });
  // The list does not read bodies and therefore never touches the damage.
  assert.equal(damaged.listThreads(ADA, 'inbox', 10, 0).length, 2);
  // Which message SQLite gives depends on where it notices the damage.
  assert.throws(() => damaged.getThreadMessages('torn'), /malformed|disk I\/O|not a database/);
  assert.equal(damaged.getThreadMessages('whole')[0]?.body_html, 'short');
  damaged.close();
});

test('sees what the engine has committed and not yet moved into the file', () => {
  const db = new Database(path('mail'));
  // In WAL mode a commit goes to a file beside the store and reaches the store itself later. The
  // mode stays with the file, and this test changes a row of the shared store, so it stands last.
  db.pragma('journal_mode = WAL');
  const other = new DatabaseReader(path('mail'));
  // Written after `other` was opened, so the change has to reach a connection that already exists.
  db.exec(`UPDATE thread SET subject = 'changed' WHERE thread_id = 'binned'`);
  assert.equal(other.getThread('binned')?.subject, 'changed');
  other.close();
  db.close();
});
