// oxlint-disable-next-line import/default -- its types hide the default export
import Database from 'better-sqlite3-multiple-ciphers';
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, test } from 'vitest';
import { createStoreWriter, type StoredMessage } from '../../../tools/storeWriter.ts';
import type { MailToolRequest, ToolAnswer, ToolArguments } from '../auth/toolRequest.ts';
import { LiveReaderHost } from '../reader/liveReaderHost.ts';
import { createMailSearch, type MailSearchResult } from '../search/mailSearch.ts';
import type { MailImapStore } from './mailTool.ts';
import {
  AI_BODY_TRUNCATE,
  ATTACHMENT_META_PENDING_HINT,
  ENUMERATE_ACCOUNTS_ERROR,
  ReaderBackedMailStore,
  type ReaderBackedMailStoreDeps,
} from './readerStore.ts';
import { resultOf } from './toolResult.ts';

const ME = 'acc:me@mail.example';
const WORK = 'acc:me@work.example';
const CLUB = 'acc:me@club.example';
/**
 * Sixteen thousand characters, ten times 1600, which is twice AI_BODY_TRUNCATE: wherever this text
 * is read, it has to come back cut.
 */
const LONG = 'and so on '.repeat(AI_BODY_TRUNCATE / 5);
/**
 * With 16 characters ahead of the 8000 it is longer than AI_BODY_TRUNCATE but below twice that,
 * which is the range in which an invitation is left whole.
 */
const INVITATION = `BEGIN:VCALENDAR\n${'x'.repeat(AI_BODY_TRUNCATE)}`;
let host: LiveReaderHost;

// The tests read a real database file. The writer has to be finished and closed before the host
// opens the same path, and all tests share that one host, so none of them may change the mail.
beforeAll(() => {
  const path = join(mkdtempSync(join(tmpdir(), 'reader-store-')), 'store.sqlite');
  const { db, addThread, finish } = createStoreWriter(new Database(path));
  const from = { display_name: null, email: 'bob@mail.example' };
  // Adds a conversation of one letter whose id is the thread's with "-1" after it. What is given
  // in `message` comes last and so replaces the usual fields; without `text` or `html` the letter
  // has no body yet.
  const add = (accountId: string, threadId: string, message: Partial<StoredMessage>) =>
    addThread({
      threadId,
      accountId,
      folders: ['inbox'],
      subject: `Lunch ${threadId}`,
      messages: [{ messageId: `${threadId}-1`, dateMs: 1, from, ...message }],
    });
  add(ME, 'short', { text: 'Hi' });
  add(ME, 'long', { text: LONG });
  add(ME, 'invitation', { text: INVITATION });
  // Each piece checks one rule: the style is dropped, the old Windows code 146 becomes an
  // apostrophe, `&amp;uuml;` is decoded once only, and an entity that nobody knows stays as it is.
  add(ME, 'markup', {
    html: '<style>p{}</style><p>Gr&uuml;&szlig;e &ndash; it&#146;s <b>5&nbsp;&euro;</b>, &amp;uuml; &huh;</p>',
  });
  // Neither text nor markup: this stands for a letter whose body is still on the server.
  add(ME, 'coming', {});
  const deck = { attachment_id: '2', filename: 'deck.pdf', mime_type: 'application/pdf', size_bytes: 9 };
  add(ME, 'files', { text: 'See', attachments: [{ ...deck, content_id: null }] });
  add(WORK, 'work', { text: 'Soup' });
  const to = Array.from({ length: 12 }, (_, n) => ({ display_name: `Guest ${n}`, email: `guest${n}@mail.example` }));
  // Both conversations hold letters that are too long by themselves. The 14 fit once each is
  // shortened, the 200 do not fit even then. Dates rise with `n`, so the highest number is the
  // latest letter.
  for (const [threadId, count] of Object.entries({ talk: 14, endless: 200 })) {
    const messages = Array.from({ length: count }, (_, n) => ({
      messageId: `${threadId}-${n}`,
      dateMs: n,
      from,
      text: LONG,
    }));
    addThread({ threadId, accountId: CLUB, folders: ['inbox'], subject: 'Talk', messages });
  }
  // Fifty times the same twelve guests make 600 recipients, more than a single message or a
  // conversation may show.
  const everyone = Array.from({ length: 50 }, () => to).flat();
  add(CLUB, 'newsletter', { text: 'Dear all', to: everyone });
  // Together with "talk", "endless" and "newsletter" these make the 63 conversations that the
  // paging test counts.
  for (let n = 0; n < 60; n++) add(CLUB, `club-${n}`, { text: 'Soup again', to });
  finish();
  // Now the conversation claims to have files while its only letter lists none, which is the state
  // that has to be announced as pending.
  db.prepare('UPDATE message SET attach_json = ? WHERE message_id = ?').run('[]', 'coming-1');
  db.prepare('UPDATE thread SET has_attachment = 1 WHERE thread_id = ?').run('coming');
  // A folder without mail whose key and display name differ, so that it can be asked for by
  // either.
  db.prepare(
    `INSERT INTO account_folder (account_id, scope_key, role, display_name, selectable, sort_order)
     VALUES (?, 'Mail/Empty', 'Mail/Empty', 'Empty', 1, 1)`,
  ).run(ME);
  db.close();
  host = new LiveReaderHost({ env: {}, daemonDbPath: path });
});
afterAll(() => host.close());

/**
 * One account is named by `account_id`, the other by `id`, as both forms have to be understood.
 * CLUB is left out, so its mail must not turn up in a search of all accounts.
 */
const ACCOUNTS = { accounts: [{ account_id: ME }, { id: WORK }] };

/**
 * `asked` keeps every call that reaches the engine, in order; an Error as `listed` makes each of
 * those calls fail.
 */
function setUp(more: Partial<ReaderBackedMailStoreDeps> = {}, listed: ToolAnswer | Error = ACCOUNTS) {
  const asked: [name: string, args: ToolArguments][] = [];
  // Any property that is read gives a working method, so the optional ones count as present too.
  // Apart from `listAccounts` the answers carry no `error`, which the store takes for success.
  const writes = new Proxy({} as MailImapStore, {
    get: (_, name: string) => async (args: ToolArguments) => {
      asked.push([name, args]);
      if (listed instanceof Error) throw listed;
      return name === 'listAccounts' ? listed : { said: name };
    },
  });
  const store = new ReaderBackedMailStore({
    reader: host,
    writes,
    // The real search runs over the same database, with nothing to go by in `meaning`; the list of
    // accounts still comes from the store under test.
    search: (args, listAccountIds) =>
      createMailSearch({ reader: host, listAccountIds, defaultAccountId: () => ME, meaning: () => ({}) })(args),
    ...more,
  });
  return { store, asked };
}

const read = async (threadId: string, args: ToolArguments = {}) => {
  const { messages } = await setUp().store.getThread({ account_id: ME, thread_id: threadId, ...args });
  const [message] = messages as Record<string, unknown>[];
  return message!;
};

test('a model gets the words of a letter, and no more of them than it can take', async () => {
  const long = String((await read('long'))['body_text']);
  assert.ok(long.startsWith(LONG.slice(0, AI_BODY_TRUNCATE)) && long.includes('[truncated'));
  // The notice at the end comes on top of the 8000 characters and takes 33 with its line break, so
  // 40 leaves a little room.
  assert.ok(long.length <= AI_BODY_TRUNCATE + 40);
  assert.equal((await read('invitation'))['body_text'], INVITATION, 'an invitation has to be whole to be answered');
  const { body_text, has_html } = await read('markup');
  assert.deepEqual([body_text, has_html], ['Grüße – it’s 5 €, &uuml; &huh;', true]);
});

/** What an agent gets to read. */
async function outputOf(tool: string, answer: ToolAnswer): Promise<Record<string, any>> {
  const rules = { isFenced: true, fileMaxChars: 0, audit() {} };
  const { output } = await resultOf({ tool } as MailToolRequest, answer, rules);
  const read = JSON.parse(output) as Record<string, any>;
  // An answer that the store had left too long would be cut on its way out and marked so. Here the
  // store itself must have kept it short enough.
  assert.equal(read['truncated'], undefined, `${tool} was cut in the middle`);
  return read;
}

test('however much there is, an answer is whole and says how to go on', async () => {
  const { store } = setUp();
  const ids = new Set<string>();
  // Follows `next_offset` until an answer has none. The set counts a conversation once, so 63
  // means that no step between two portions has skipped one.
  for (let offset: number | undefined = 0; offset !== undefined;) {
    const page = await outputOf('mail_list_threads', await store.listThreads({ account_id: CLUB, limit: 100, offset }));
    for (const { thread_id } of page['threads']) ids.add(thread_id);
    offset = page['next_offset'];
  }
  assert.equal(ids.size, 63);

  const found = await outputOf(
    'mail_search',
    await store.searchMessages({ account_id: CLUB, query: 'soup', limit: 60 }),
  );
  // What is shown and what is left out must add up to the 60 that were found. Without a number in
  // `left_out` the sum would be NaN and fail.
  assert.equal(found['threads'].length + found['left_out'], 60);

  const read = async (thread_id: string) =>
    outputOf('mail_get_thread', await store.getThread({ account_id: CLUB, thread_id }));
  const [newsletter] = (await read('newsletter'))['messages'];
  // The first round of shortening allows 8000 / 50 = 160 recipients, and with these the single
  // letter fits; the count still tells of all 600.
  assert.deepEqual([newsletter.recipient_count, newsletter.to.length], [600, 160]);
  const message = await store.getMessage({ account_id: CLUB, thread_id: 'newsletter' });
  // Read by itself, the same letter may show up to MOST_RECIPIENTS.
  assert.equal((await outputOf('mail_get_message', message))['message'].to.length, 200);
  const talk = await read('talk');
  assert.equal(talk['messages'].length, 14);
  // All 14 letters stay, each with a shorter beginning, instead of some being dropped.
  assert.ok(talk['messages'].every((message: { body_text: string }) => message.body_text.includes('[truncated')));
  const { messages, earlier } = await read('endless');
  assert.equal(messages.at(-1).message_id, 'endless-199');
  // The ids of the earlier letters begin with the latest of them. If 20 letters were shown, 180 to
  // 199, the first id would be endless-179 and the count 180.
  assert.equal(earlier.message_id[0], `endless-${199 - messages.length}`);
  assert.equal(earlier.count, 200 - messages.length);
});

test('files are listed, announced or absent, and never made up', async () => {
  // Always builds all four keys, with undefined for those that the answer lacks. The strict
  // comparison tells a missing key from an undefined one, so `none` spells them out as well.
  const filesOf = async (threadId: string, args?: ToolArguments) => {
    const { attachments, has_attachment, attachment_meta_pending, attachment_hint } = await read(threadId, args);
    return { attachments, has_attachment, attachment_meta_pending, attachment_hint };
  };
  const none = {
    attachments: undefined,
    has_attachment: undefined,
    attachment_meta_pending: undefined,
    attachment_hint: undefined,
  };
  const pending = {
    ...none,
    has_attachment: true,
    attachment_meta_pending: true,
    attachment_hint: ATTACHMENT_META_PENDING_HINT,
  };
  const deck = { attachment_id: '2', filename: 'deck.pdf', mime_type: 'application/pdf', size_bytes: 9 };
  assert.deepEqual(await filesOf('short'), none);
  // The caller's word that there are files is enough for the notice, even where the store knows of
  // none.
  assert.deepEqual(await filesOf('short', { has_attachment: true }), pending);
  assert.deepEqual(await filesOf('coming'), pending);
  // Once the files are listed, the list counts and nothing is pending, whatever the caller says.
  assert.deepEqual(await filesOf('files', { has_attachment: true }), {
    ...none,
    attachments: [deck],
    has_attachment: true,
  });
});

test('a text that is still on the server is fetched, and never passes for an empty letter', async () => {
  const { store, asked } = setUp();
  const { message } = await store.getMessage({ account_id: ME, thread_id: 'coming' });
  // The engine is asked once. It reports success here, but the second read still finds no text, so
  // the letter stays pending with null, not with an empty string.
  assert.deepEqual(asked, [['getThread', { account_id: ME, thread_id: 'coming' }]]);
  const { body_text, body_pending } = message as Record<string, unknown>;
  assert.deepEqual([body_text, body_pending], [null, true]);
});

/**
 * What an engine may answer that finds a message by its id alone: a letter of another account than
 * the one asked for.
 */
const foreign = { message: { message_id: 'work-1', account_id: WORK } };
/**
 * There is no database at this path, so a host made with it cannot go live.
 */
const NOTHING = { env: {}, daemonDbPath: '/nowhere/store.sqlite' };
type Reading = 'getMessage' | 'getThread' | 'listThreads' | 'searchMessages';
const failures: [name: Reading, args: ToolArguments, error: string, more?: Partial<ReaderBackedMailStoreDeps>][] = [
  ['listThreads', {}, 'account_id required'],
  ['getThread', { thread_id: 'short' }, 'account_id required'],
  ['getThread', { account_id: ME }, 'thread_id required'],
  ['getThread', { account_id: ME, thread_id: 'work' }, 'there is no such conversation in this mailbox'],
  ['getMessage', { account_id: ME }, 'message_id or thread_id required'],
  ['getMessage', { account_id: ME, thread_id: 'work' }, 'empty thread'],
  ['getMessage', { account_id: ME, thread_id: 'short', message_id: 'long-1' }, 'message not found in thread'],
  [
    'getMessage',
    { account_id: ME, message_id: 'work-1' },
    'message not found',
    { writes: { getMessage: async () => foreign } as unknown as MailImapStore },
  ],
  ['listThreads', { account_id: 'platform:7' }, 'no live mail source'],
  ['listThreads', { account_id: ME, folder: 'nope' }, 'there is no such folder; there are "Empty"'],
  ['searchMessages', { account_id: 'platform:7', query: 'lunch' }, 'no live mail source'],
  ['searchMessages', { account_id: ME }, 'query required'],
  ['listThreads', { account_id: ME }, 'no live mail source', { reader: new LiveReaderHost(NOTHING) }],
];
test('what cannot be read is a failure with its reason, and no account shows the mail of another', async () => {
  for (const [name, args, error, more] of failures) {
    const answer = await setUp(more).store[name](args);
    // Besides the reason, this checks that no letter comes along with it.
    assert.deepEqual([answer['error'], answer['message']], [error, undefined], JSON.stringify([name, args]));
  }
});

test('lists hold what a model needs to choose a conversation', async () => {
  const { store } = setUp({ defaultAccountId: () => WORK });
  for (const folder of ['Mail/Empty', 'empty', 'spam']) {
    // By key, by display name in another case, and by a role: all three are empty without being an
    // error. The exact comparison also rules out a `next_offset`.
    assert.deepEqual(await store.listThreads({ account_id: ME, folder }), { threads: [] });
  }
  // No account is named, so the default one is read, and the role is found in capitals too.
  const { threads } = await store.listThreads({ folder: 'INBOX', limit: 10 });
  assert.deepEqual(threads, [
    {
      thread_id: 'work',
      account_id: WORK,
      subject: 'Lunch work',
      snippet: 'Soup',
      participants: [{ display_name: null, email: 'bob@mail.example' }],
      message_count: 1,
      unread_count: 0,
      has_attachment: false,
      last_message_at: '1970-01-01T00:00:00.001Z',
      labels: ['inbox'],
    },
  ]);
});

/**
 * Leaving out `listed` gives the usual two accounts. `isListed` tells whether the engine was asked
 * at all, which a search of one named account does not need.
 */
const found = async (args: ToolArguments, listed?: ToolAnswer | Error) => {
  const { store, asked } = setUp({}, listed);
  const { threads, error } = (await store.searchMessages({ query: 'soup', ...args })) as unknown as MailSearchResult;
  return { ids: threads.map(({ thread_id }) => thread_id).join(), error, isListed: asked.length > 0 };
};
test('a search of all accounts needs the whole list of them', async () => {
  assert.deepEqual(await found({}), { ids: 'work', error: undefined, isListed: true });
  assert.deepEqual(await found({ account_id: WORK }), { ids: 'work', error: undefined, isListed: false });
  // An empty list without an error is a valid answer: there is nothing to search, and nothing has
  // failed.
  assert.deepEqual(await found({}, { accounts: [] }), { ids: '', error: undefined, isListed: true });
  // The list may fail by throwing, by missing from the answer, or by an error beside an empty
  // array. None of these may pass for a search that found nothing.
  for (const listed of [new Error('gone'), {}, { accounts: [], error: 'unexpected engine response: error' }]) {
    const answer = await found({ query: 'lunch' }, listed);
    assert.deepEqual(answer, { ids: '', error: ENUMERATE_ACCOUNTS_ERROR, isListed: true });
  }
});

test('files of mailboxes in the cloud come from there, all others from the engine', async () => {
  const fetched: unknown[] = [];
  const { store, asked } = setUp({
    async fetchPlatformAttachmentBytes(file) {
      fetched.push(file);
      return { ok: false, error: 'too_large' };
    },
  });
  const file = { account_id: 'platform:7', message_id: 'm', attachment_id: '2', max_bytes: 9.5 };
  assert.deepEqual(await store.fetchAttachmentBytes(file), { ok: false, error: 'too_large' });
  assert.deepEqual(fetched, [{ accountId: 'platform:7', messageId: 'm', attachmentId: '2', maxBytes: 9 }]);
  assert.match(String((await store.extractAttachment(file))['error']), /read-only platform accounts$/);
  // Neither the fetch nor the refused extraction of a cloud file has reached the engine.
  assert.deepEqual(asked, []);
  await store.fetchAttachmentBytes({ ...file, account_id: ME });
  await store.composeDraft({ account_id: ME, body: 'Hi' });
  // The limit is rounded down from 9.5 to 9 on this way too, while the draft is passed on exactly
  // as it was given.
  assert.deepEqual(asked, [
    ['fetchAttachmentBytes', { ...file, account_id: ME, max_bytes: 9 }],
    ['composeDraft', { account_id: ME, body: 'Hi' }],
  ]);
});
