/*
 * Checks the store of vectors against a real mail store, both as encrypted files in a folder made
 * anew for each test. Letters are delivered as raw mail, listed as missing, given a vector and
 * listed again, and what is still missing shows what the store knows. Several tests close a file,
 * replace it or open it a second time, and each of them leaves an open store in the shared
 * variables, which the clean-up closes. Subjects serve as names, so that lists can be compared
 * without the ids of the store.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Database from 'better-sqlite3-multiple-ciphers';
import { afterEach, beforeEach, test } from 'vitest';
import { parseAll } from '../../../engine/mime/parsers.ts';
import { createMailStore } from '../../../engine/store/mailStore.ts';
import { openStore } from '../../../engine/store/storeFile.ts';
import type { IncomingMessage } from '../../../engine/store/types.ts';
import { keyringFor } from '../../../tools/storeWriter.ts';
import { indexMissingEmbeddings } from './embeddingIndexer.ts';
import { SqliteEmbeddingStore } from './embeddingStore.ts';
import { sampleEmbedder } from './sampleEmbeddings.ts';
import { pruneAccountEmbeddingsAtPath } from './vectorFile.ts';

const KEY = 'ab'.repeat(32);
const KEYRING = keyringFor(KEY);
const [ADA, BEN] = ['acc:ada@home.example', 'acc:ben@home.example'] as const;
const MODEL = 'model-1';
const NOON = Date.UTC(2030, 0, 7, 12);
const DAY_MS = 86_400_000;

let folder: string;
let mail: ReturnType<typeof openMail>;
let vectors: SqliteEmbeddingStore;
// The mail store comes first, because the store of vectors refuses to open where there is no mail
// file.
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'embedding-store-'));
  mail = openMail();
  vectors = open();
});
afterEach(() => {
  vectors.close();
  mail.close();
  rmSync(folder, { recursive: true });
});

/**
 * Functions and not constants, since the folder is another one in each test.
 */
const mailPath = () => join(folder, 'mail.sqlite');
const vectorPath = () => join(folder, 'vectors.sqlite');
const open = () => new SqliteEmbeddingStore(mailPath(), vectorPath(), KEYRING);
/** As the engine has it open. */
const openMail = () => createMailStore({ db: openStore(mailPath(), KEY).db, parse: parseAll, now: () => NOON });

interface Letter {
  id: string;
  after?: string;
  daysAgo?: number;
  subject?: string;
  content?: string;
  part?: IncomingMessage['part'];
  account?: string;
}

/**
 * The number of each letter in its folder, by its id. It outlives a test and is emptied by
 * beginNewMailStore alone. A removed letter keeps its entry, so the next new one, numbered by the
 * size plus one, never takes a number in use.
 */
const uids = new Map<string, number>();

/** Answers the id of the message. One that is delivered again is the same. */
async function deliver({ id, after, daysAgo = 1, subject = id, content = `\r\nText of ${id}`, part, account }: Letter) {
  // The age is in the Date header alone: receivedMs is the same for all, so an order by age in
  // these tests comes from here. A letter with "after" refers to another one, which joins their
  // conversations.
  const head = [
    'From: cy@far.example',
    `Subject: ${subject}`,
    `Date: ${new Date(NOON - daysAgo * DAY_MS).toUTCString()}`,
    `Message-ID: <${id}@far.example>`,
    ...(after ? [`References: <${after}@far.example>`] : []),
  ].join('\r\n');
  const uid = uids.get(id) ?? uids.size + 1;
  uids.set(id, uid);
  // The content follows the head after a single line break. It therefore has to begin with an
  // empty line, or with further headers such as Content-Type.
  const source = Buffer.from(part === 'header' ? `${head}\r\n\r\n` : `${head}\r\n${content}`);
  const flags = { isRead: true, isStarred: false, isDraft: false };
  await mail.ingest({ accountId: account ?? ADA, path: 'INBOX' }, '1', [
    { uid, flags, part: part ?? 'whole', receivedMs: NOON, source },
  ]);
}
/**
 * The letter must have been delivered before, or there is no number to remove.
 */
const remove = (id: string, account: string = ADA) =>
  mail.removeCopies({ accountId: account, path: 'INBOX' }, [uids.get(id)!]);

/**
 * Replaces the mail file, and whatever lies beside it under the same beginning of a name, by an
 * empty one. The file of vectors stays, which is the point of the tests that use this. The caller
 * has to open the vectors again, as they are closed here and not reopened.
 */
function beginNewMailStore(): void {
  vectors.close();
  mail.close();
  for (const name of readdirSync(folder)) if (name.startsWith('mail')) rmSync(join(folder, name));
  mail = openMail();
  uids.clear();
}

/** Subjects, which are the ids that the messages were delivered under. */
const missing = (account: string = ADA, limit = 100, model = MODEL) =>
  vectors.listMissing(account, model, limit).map(({ messageId }) => vectors.getMessageText(messageId)?.subject);

/** As the indexer does. Answers how many. */
function index(account: string = ADA, limit = 100, model = MODEL): number {
  // The whole list is taken before anything is stored. A refused vector throws, so the number that
  // is answered is also the number stored.
  const listed = vectors.listMissing(account, model, limit);
  for (const one of listed) {
    vectors.upsert({ ...one, accountId: account, modelVersion: model, vector: Float32Array.of(1, 2), indexedAtMs: 5 });
  }
  return listed.length;
}

test('a vector is kept for the message of its account, in an encrypted file that only its owner reads', async () => {
  await deliver({ id: 'a1' });
  await deliver({ id: 'b1', account: BEN });
  const [a1, b1] = [ADA, BEN].map((account) => vectors.listMissing(account, MODEL, 10)[0]);
  const row = { ...a1!, accountId: ADA, modelVersion: MODEL, vector: Float32Array.of(1, 2), indexedAtMs: 5 };
  vectors.upsert(row);
  // Spread over the row, these change the message but not the account: an id that no mail has, and
  // a letter of Ben's offered as Ada's.
  for (const foreign of [{ messageId: 'unknown' }, b1!]) {
    assert.throws(() => vectors.upsert({ ...row, ...foreign }), /ownership/);
  }
  assert.deepEqual(vectors.get(row.messageId), row);
  // Ben's conversation is asked for as well and adds nothing, since the rows are those of the
  // given account.
  assert.deepEqual(vectors.listForThreads(ADA, [row.threadId, b1!.threadId]), [row]);
  assert.deepEqual(vectors.listForThreads(ADA, [row.threadId], 'model-2'), []);
  assert.deepEqual([missing(), missing(ADA, 10, 'model-2'), missing(BEN)], [[], ['a1'], ['b1']]);
  // The refused write has left nothing behind under the id of Ben's letter.
  assert.deepEqual([missing(BEN, 0), vectors.get(b1!.messageId)], [[], undefined]);
  // Every file whose name begins with "vectors" is checked, so one that the database keeps beside
  // the main file must be closed to others and free of the plain account id too.
  for (const name of readdirSync(folder).filter((one) => one.startsWith('vectors'))) {
    assert.equal(statSync(join(folder, name)).mode & 0o777, 0o600, name);
    assert.equal(readFileSync(join(folder, name)).includes(ADA), false, name);
  }
});

test('mail lacks its vector from the moment when its text is here, the newest first', async () => {
  await deliver({ id: 'old', daysAgo: 300 });
  await deliver({ id: 'header', part: 'header' });
  await deliver({ id: 'middle', daysAgo: 30 });
  // Neither a subject nor a text: there is nothing to embed, so it must not be listed as missing.
  await deliver({ id: 'blank', subject: '', content: '\r\n \r\n' });
  await deliver({ id: 'new', daysAgo: 0 });
  assert.deepEqual(missing(), ['new', 'middle', 'old']);
  // Nothing was stored, so the same ones are still missing.
  assert.deepEqual(missing(ADA, 2), ['new', 'middle']);
  assert.equal(index(ADA, 2), 2);
  // Opened again, the store must still know the two vectors and go on to the third letter.
  vectors.close();
  vectors = open();
  assert.deepEqual(missing(), ['old']);
  index();
  // The same letter under the same number, now with its text, becomes one that lacks a vector. Its
  // age of one day puts it before the one of 400 days.
  await deliver({ id: 'header' });
  await deliver({ id: 'older', daysAgo: 400 });
  assert.deepEqual(missing(), ['header', 'older']);
});

test('a whole folder whose texts are on their way does not hide the older mail', async () => {
  await deliver({ id: 'old', daysAgo: 300 });
  // These 300 are all newer than 'old', by up to 29.9 days of age against 300, and three times the
  // limit of 100 that a question has. Counted against that limit, they would crowd it out. Asking
  // three times shows that the answer holds.
  for (let nth = 0; nth < 300; nth++) await deliver({ id: `header${nth}`, part: 'header', daysAgo: nth / 10 });
  for (let question = 0; question < 3; question++) assert.deepEqual(missing(), ['old']);
});

test('mail that comes while the earlier mail is gone through has its place among it', async () => {
  const days = Array.from({ length: 30 }, (_, day) => `day${day + 1}`);
  for (const [index, id] of days.entries()) await deliver({ id, daysAgo: index + 1 });
  // Only day1, the newest, gets a vector, so the rest of the list is still to be gone through when
  // the next two letters come.
  assert.equal(index(ADA, 1), 1);
  // They come last but belong at the two ends: 900 days old goes behind day30, and today's goes
  // before day2.
  await deliver({ id: 'ancient', daysAgo: 900 });
  // The last conversation is the newest one now.
  await deliver({ id: 'answer', after: 'day30', daysAgo: 0 });
  assert.deepEqual(missing(), ['answer', ...days.slice(1), 'ancient']);
});

test('what came last, went and came again under the same number is not taken for known', async () => {
  await deliver({ id: 'first' });
  index();
  await deliver({ id: 'draft' });
  index();
  remove('draft');
  // This one gets a folder number of its own, because 'draft' keeps its entry in uids after it was
  // removed.
  await deliver({ id: 'draft of later' });
  assert.deepEqual(missing(), ['draft of later']);
  index();

  // The engine had to begin a new store, in which the mail comes in another order.
  beginNewMailStore();
  await deliver({ id: 'meanwhile' });
  // Now second to arrive, it must still be matched with the vector made from the former mail
  // store, so that 'meanwhile' alone is missing.
  await deliver({ id: 'first' });
  vectors = open();
  assert.deepEqual(missing(), ['meanwhile']);
});

test('mail that lacks its vector is found among much that has one', async () => {
  // The limit is raised above the 600 letters, since by default a run would stop at 64 with the
  // reason 'budget'.
  const indexAll = () =>
    indexMissingEmbeddings({ store: vectors, embedder: sampleEmbedder(), maxMessages: 1000 }, [ADA]);
  const known = Array.from({ length: 600 }, (_, nth) => ({ id: `known${nth}`, daysAgo: 1 + nth / 10 }));
  for (const letter of known) await deliver(letter);
  assert.equal((await indexAll()).indexed, 600);

  beginNewMailStore();
  for (const letter of known) await deliver(letter);
  // The two without a vector are the very oldest and the very newest, with 600 known ones of 1 to
  // 60.9 days between them.
  await deliver({ id: 'old', daysAgo: 900 });
  await deliver({ id: 'new', daysAgo: 0 });
  vectors = open();
  const { indexed, stoppedReason } = await indexAll();
  // Both have to be found in one run. A short batch ends it as 'complete' only if the store does
  // not say that it is still looking.
  assert.deepEqual([indexed, stoppedReason], [2, 'complete']);
});

test('an account that goes on under another id has its mail indexed again', async () => {
  await deliver({ id: 'own', account: BEN });
  for (const id of ['1', '2']) await deliver({ id });
  for (const account of [ADA, BEN]) index(account);
  mail.accountMail.note(ADA, BEN);
  const [change] = mail.accountMail.noted();
  // Who has less mail has only begun to collect it.
  for (const _ of mail.accountMail.carryOut(change!));
  // Ben's own letter keeps its vector, while the two that came over lack one under his id. They
  // have the same date, and the later one is expected first.
  assert.deepEqual(missing(BEN), ['2', '1']);
  // The two are the vectors still kept under Ada's id, which has no mail any more. A second call,
  // after Ben's letters were indexed, finds none to remove.
  assert.equal(await vectors.pruneAccountsAbsentFromMail(), 2);
  assert.equal(index(BEN), 2);
  assert.equal(await vectors.pruneAccountsAbsentFromMail(), 0);
});

test('a text is what the search knows, not the words that only say "look at it in a browser"', async () => {
  const multipart = [
    'Content-Type: multipart/alternative; boundary=x',
    '',
    '--x\r\nContent-Type: text/plain\r\n\r\nSee it in your browser.',
    `--x\r\nContent-Type: text/html\r\n\r\n<p>${'The ferry sails at noon. '.repeat(5)}</p>`,
    '--x--',
  ].join('\r\n');
  const japanese = 'Content-Type: text/plain; charset=utf-8\r\n\r\n歯医者の予約\r\nは二十二日です。';
  // Each pattern is found by the subject, so the order of the list does not matter. The first
  // needs the words of both parts, the plain one and the HTML one; the last allows at most 200 of
  // two million letters before the ellipsis.
  const texts = [
    { id: 'html', content: multipart, has: /^See it in your browser\.\s+The ferry sails at noon\./ },
    { id: 'japanese', content: japanese, has: /^歯医者の予約\s+は二十二日です。\s$/ },
    { id: 'plain', content: '\r\nJust words', has: /^Just words\s$/ },
    // Longer than anybody reads it: its beginning stands for it.
    { id: 'endless', content: `\r\nBegin ${'a'.repeat(2_000_000)}`, has: /^Begin a{50,200}…$/ },
  ];
  for (const letter of texts) await deliver(letter);
  for (const { messageId } of vectors.listMissing(ADA, MODEL, 10)) {
    const { subject, bodyText } = vectors.getMessageText(messageId)!;
    assert.match(bodyText!, texts.find(({ id }) => id === subject)!.has);
  }
  assert.equal(vectors.getMessageText('unknown'), undefined);
});

test('deleted mail leaves no vector, and joined conversations have theirs together', async () => {
  await deliver({ id: '1' });
  // It refers to a letter that is not here yet, so it stands apart from '1'.
  await deliver({ id: '3', after: '2' });
  await deliver({ id: 'other' });
  assert.equal(index(), 3);
  // The missing link between '1' and '3' makes one conversation of them. The two vectors stored
  // earlier must then be found under the same thread id as the new one, which makes three.
  await deliver({ id: '2', after: '1' });
  const [answer] = vectors.listMissing(ADA, MODEL, 1);
  index();
  remove('other');
  assert.equal(await vectors.pruneDeletedMail(), 1);
  assert.equal(vectors.listForThreads(ADA, [answer!.threadId], MODEL).length, 3);
  assert.equal(await vectors.pruneDeletedMail(), 0);
});

test('the vectors of an account are erased without those of others, and made again when they are wanted', async () => {
  // The account is part of the id, because numbers and Message-IDs are made from the id alone and
  // the two accounts would otherwise share them.
  for (const account of [ADA, BEN]) for (const id of ['1', '2']) await deliver({ id: `${id} ${account}`, account });
  for (const account of [ADA, BEN]) index(account);
  assert.deepEqual([await vectors.pruneAccount(ADA), await vectors.pruneAccount(ADA)], [2, 0]);
  assert.deepEqual([missing().length, missing(BEN).length], [2, 0]);
  assert.equal(await vectors.pruneAccount(BEN), 2);
  assert.deepEqual([index(), index(BEN)], [2, 2]);
  // From here on the vectors are erased by the path of the file alone, without a store that has it
  // open.
  vectors.close();

  assert.equal(await pruneAccountEmbeddingsAtPath(vectorPath(), BEN, KEYRING), 2);
  assert.equal(await pruneAccountEmbeddingsAtPath(vectorPath(), BEN, KEYRING), 0);
  // It begins as a database does and then breaks off. Erasing an account from it answers 0 and
  // removes the file, and a path where there is no file must not gain one.
  writeFileSync(join(folder, 'damaged'), 'SQLite format 3\0 and no more');
  for (const name of ['none', 'damaged']) {
    assert.equal(await pruneAccountEmbeddingsAtPath(join(folder, name), BEN, KEYRING), 0);
    assert.equal(readdirSync(folder).includes(name), false);
  }
  vectors = open();
  assert.deepEqual([missing().length, missing(BEN).length], [0, 2]);
});

test('where one of the two files can not be used, nothing is made and nothing changed', async () => {
  await deliver({ id: '1' });
  index();
  vectors.close();
  // The bytes are compared later, so that even a failed attempt with the wrong key may not write
  // to the file.
  const before = readFileSync(vectorPath());
  const other = keyringFor('cd'.repeat(32));
  assert.throws(() => new SqliteEmbeddingStore(join(folder, 'no mail'), join(folder, 'new'), KEYRING));
  await assert.rejects(pruneAccountEmbeddingsAtPath(vectorPath(), ADA, other), /not a database/);
  // Unlike the damaged file of the test before, one that does not look like a database at all is
  // refused and left as it was.
  writeFileSync(join(folder, 'foreign'), Buffer.alloc(8192, 7));
  assert.throws(() => new SqliteEmbeddingStore(mailPath(), join(folder, 'foreign'), KEYRING), /not a database/);
  assert.ok(readFileSync(vectorPath()).equals(before), vectorPath());
  assert.ok(readFileSync(join(folder, 'foreign')).equals(Buffer.alloc(8192, 7)), 'foreign');
  // The pattern takes in both the mail file that was missing and the vectors that were asked for,
  // with anything made beside them.
  assert.deepEqual(
    readdirSync(folder).filter((name) => /^(?:no|new)/.test(name)),
    [],
  );

  vectors = open();
  await deliver({ id: '2' });
  const holder = new Database(vectorPath());
  // The key has to be set before the first statement, or the encrypted file can't be read.
  KEYRING.applyTo(holder);
  // This takes the write lock, under which others may still read. That listing fails shows that it
  // writes to the file of vectors too.
  holder.exec('BEGIN IMMEDIATE');
  assert.throws(() => missing(), { code: 'SQLITE_BUSY' });
  holder.close();
  // Closing the other connection ends its transaction and frees the lock. The same store then
  // answers without being opened again, and '1' still has its vector.
  assert.deepEqual(missing(), ['2']);
});
