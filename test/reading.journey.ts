/** Reading mail: a real server's mail in the real window, kept current, and readable whatever happens to the engine. */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from 'esbuild';
import { ImapFlow } from 'imapflow';
import { afterAll, beforeAll, test } from 'vitest';
import type { InitialThreadPage, LiveHybridSearchResult } from '../src/data/readerPort.ts';
import type { FolderCounts } from '../src/data/threadLists.ts';
import type { MessageModel, ThreadHeader } from '../src/engine/mail.ts';
import { Application } from '../tools/application.ts';
import type { MailServer } from '../tools/mailServer.ts';
import { enginePid } from '../tools/processes.ts';
import { openWithKey, profileKey } from '../tools/profileStore.ts';
import { SAMPLE_OWNER } from '../tools/sampleMail.ts';
import { sampleAccount, startSampleMailbox } from '../tools/sampleMailbox.ts';
import { until } from '../tools/until.ts';

/**
 * Fills a mail server with sample mail and four known letters, synchronises it into a fresh
 * profile, and reads it through `tavren.live` in the page. The tests share the server, the profile
 * and the application, and run in order. The list opened in the page for new mail is still in use
 * when the engine is killed. The last test closes the application and changes the store file
 * directly, so it has to stay at the end.
 */
const MESSAGES = 1000;

let serverFolder: string;
let userData: string;
let server: MailServer;
let application: Application;
let accountId: string;

/**
 * The call is pasted into a script, so values in it have to go through `quoted`. `Answer` is the
 * caller's word for the type; nothing checks it here.
 */
const live = <Answer>(call: string) => application.evaluate<Answer>(`tavren.live.${call}`);
const quoted = (value: unknown) => JSON.stringify(value);
const subjects = (headers: ThreadHeader[]) => headers.map(({ subject }) => subject);

/**
 * `answers` takes the id of the letter replied to, `file` adds an attachment of that name, and
 * `secondsAgo` sets the Date header back from now.
 */
interface Letter {
  id: string;
  from: string;
  subject: string;
  text: string;
  answers?: string;
  file?: string;
  secondsAgo?: number;
}

function deliver({ id, from, subject, text, answers, file, secondsAgo = 0 }: Letter): Promise<void> {
  const part = (headers: string, body: string) => `--cut\n${headers}\n\n${body}\n`;
  const lines = [
    `From: ${from}`,
    `To: ${SAMPLE_OWNER.email}`,
    `Subject: ${subject}`,
    `Date: ${new Date(Date.now() - secondsAgo * 1000).toUTCString()}`,
    `Message-ID: <${id}@northpier.example>`,
    ...(answers ? [`In-Reply-To: <${answers}@northpier.example>`] : []),
    'MIME-Version: 1.0',
    'Content-Type: multipart/mixed; boundary=cut',
    '',
    part('Content-Type: text/plain', text) +
      (file ? part(`Content-Type: text/csv\nContent-Disposition: attachment; filename="${file}"`, 'a,b') : '') +
      '--cut--',
  ];
  return server.deliver(SAMPLE_OWNER.email, lines.join('\n'));
}

/**
 * The tests rely on this order and wording. The second letter answers the first, so four letters
 * make three conversations. 'Lantern order' has the phrase "copper lantern", while 'Price list'
 * has the same words apart.
 */
const LETTERS: Letter[] = [
  {
    id: 'order',
    from: 'marta@northpier.example',
    subject: 'Lantern order',
    text: 'The copper lantern comes on Monday.',
  },
  {
    id: 'answer',
    from: 'olu@northpier.example',
    subject: 'Re: Lantern order',
    text: 'Monday it is.',
    answers: 'order',
  },
  {
    id: 'list',
    from: 'marta@northpier.example',
    subject: 'Price list',
    text: 'A lantern of copper.',
    file: 'list.csv',
  },
  { id: 'tide', from: 'olu@northpier.example', subject: 'Tide tables', text: 'High water at noon.' },
];

/** As another device of the user would. */
async function elsewhere(work: (client: ImapFlow) => Promise<unknown>): Promise<void> {
  const { imap } = sampleAccount(server);
  const client = new ImapFlow({
    host: imap.host,
    port: imap.port,
    secure: true,
    tls: { rejectUnauthorized: false },
    auth: { user: imap.username, pass: imap.password },
    logger: false,
  });
  await client.connect();
  // Flags and moves act on the mailbox that is open, so the Inbox has to be opened before `work`
  // runs.
  await client.mailboxOpen('INBOX');
  await work(client);
  await client.logout();
}

/** The list that a mail view keeps, in the page: `list` there. */
async function openList(): Promise<void> {
  // The page is given plain script text, so the real list code is bundled in memory into one
  // self-running script. Its imports are resolved from the working directory, which therefore has
  // to be the project's root.
  const { outputFiles } = await build({
    stdin: {
      contents: `import { feedSource, resolveLiveDataSource } from './src/data/live/dataSource.ts';
        globalThis.openList = async (accountId) => {
          const { source, subscribeEvents } = await resolveLiveDataSource({ readerBridge: tavren.live }, accountId);
          subscribeEvents((event) => feedSource(source, event));
          globalThis.list = source.collection.list;
        };`,
      resolveDir: process.cwd(),
    },
    bundle: true,
    write: false,
    format: 'iife',
  });
  await application.evaluate(`${outputFiles[0]!.text}; openList(${quoted(accountId)})`);
}

/**
 * Gives an expression for the page, not a header. It is undefined there while the list has no such
 * subject, which lets `until` wait for it and `!` wait for its going.
 */
const listed = (subject: string) => `list().find((header) => header.subject === ${quoted(subject)})`;

beforeAll(async () => {
  [serverFolder, userData] = ['server', 'profile'].map((name) =>
    mkdtempSync(join(tmpdir(), `tavren-reading-${name}-`)),
  ) as [string, string];
  server = await startSampleMailbox(serverFolder, MESSAGES);
  // Dates the letters 10, 9, 8 and 7 seconds back, so the last one is the newest. They are on the
  // server before the account is added, and so belong to the first synchronisation.
  for (const [index, letter] of LETTERS.entries()) await deliver({ ...letter, secondsAgo: 10 - index });
  const account = sampleAccount(server);
  accountId = account.account_id;
  application = await Application.open({ userData });
  await application.ready();
  const idle = `new Promise((done) => tavren.live.onEngineEvent((event) => {
    if (event.event === 'sync_status' && event.state.state === 'idle') done(true);
  }))`;
  // The listener has to be there before the account is added, or an early 'idle' would be missed.
  // The promise is parked in a global and the script ends in `0`, so this call doesn't wait for
  // it; the last line of the setup does.
  await application.evaluate(`globalThis.synchronised = ${idle}; 0`);
  assert.deepEqual(await application.evaluate(`tavren.accounts.add(${quoted(account)}).then(({ ok }) => ok)`), true);
  await application.evaluate('synchronised');
});
afterAll(async () => {
  await application?.quit();
  await server?.remove();
  for (const folder of [serverFolder, userData]) rmSync(folder, { recursive: true, force: true });
});

test('the window reads the Inbox, the folders with their counts, and a conversation with its bodies', async () => {
  const page = await live<InitialThreadPage>(`getInitialPageForAccount(${quoted(accountId)})`);
  // Newest first. The conversation goes by the subject of its first letter, without the 'Re:' of
  // the answer.
  assert.deepEqual(subjects(page.headers.slice(0, 3)), ['Tide tables', 'Price list', 'Lantern order']);
  // A page holds at most 200 conversations, while `total` counts them all: with 1000 the page
  // would have 200, with 150 it would have 150.
  assert.deepEqual([page.folder, page.headers.length], ['inbox', Math.min(page.total, 200)]);

  const counts = await live<FolderCounts[]>(`folderCountsForAccount(${quoted(accountId)})`);
  const inbox = counts.find(({ folder }) => folder === 'inbox');
  const unread = { accountId, folder: 'inbox', filter: 'unread' };
  // The unread number is reached in two ways, from the folder counts and from a filtered count of
  // conversations, and both have to agree.
  assert.deepEqual([inbox?.total, inbox?.unread], [page.total, await live(`countThreads(${quoted(unread)})`)]);
  const folders = await live<{ role: string }[]>(`foldersForAccount(${quoted(accountId)})`);
  // Checked in one direction: a counted folder must be among the account's folders, but a folder
  // may go without a count.
  for (const { folder } of counts)
    assert.ok(
      folders.some(({ role }) => role === folder),
      folder,
    );

  // The third header is the lantern conversation, as checked above. Its letters come oldest first,
  // and the bodies are trimmed because delivery adds a line break.
  const messages = await live<MessageModel[]>(`getThreadMessages(${quoted(page.headers[2]!.thread_id)})`);
  assert.deepEqual(
    messages.map(({ from, body_text }) => [from.email, body_text?.trim()]),
    LETTERS.slice(0, 2).map(({ from, text }) => [from, text]),
  );
});

test('search finds by sender, attachment, phrase and alternatives, here and with the whole account', async () => {
  // 'Lantern order' is found by Marta although the newest letter in it is from Olu, so an earlier
  // sender is enough. The quoted phrase leaves out 'Price list', which has the words in another
  // order. In the last query either side of OR may match, and `from:` takes a bare domain.
  const searches: [query: string, found: string[]][] = [
    ['from:marta@northpier.example', ['Price list', 'Lantern order']],
    ['from:marta@northpier.example has:attachment', ['Price list']],
    ['"copper lantern"', ['Lantern order']],
    ['subject:tide OR subject:"price list" from:northpier.example', ['Tide tables', 'Price list']],
  ];
  for (const [query, found] of searches) {
    for (const localOnly of [true, false]) {
      const answer = await live<LiveHybridSearchResult>(`search(${quoted({ accountId, query, localOnly })})`);
      assert.deepEqual(subjects(answer.headers), found, query);
    }
  }
});

test('whatever is typed is a search, and a request of the wrong shape is refused with its reason', async () => {
  const before = await live(`folderCounts()`);
  // The first text is 112,500 characters long. Quotation marks alone leave no word to look for,
  // and the answer is then a full page of 200; the others are looked for as words and find
  // nothing.
  const texts: [text: string, found: number][] = [
    ['zeppelin '.repeat(12_500), 0],
    ['"'.repeat(100_000), 200],
    [`'; DROP TABLE thread; --`, 0],
    ['from:" OR 1=1', 0],
    ['NEAR(a b) *', 0],
  ];
  for (const [query, found] of texts) {
    const { headers } = await live<LiveHybridSearchResult>(`search(${quoted({ accountId, query, localOnly: true })})`);
    assert.equal(headers.length, found, query.slice(0, 20));
  }
  // The same counts as before show that the text with DROP TABLE changed nothing in the store.
  assert.deepEqual(await live(`folderCounts()`), before);
  await assert.rejects(live(`search({ accountId: '', query: 'x' })`), /search: non-empty accountId required/);
  await assert.rejects(live(`listThreads({ accountId: 'a', folder: 7 })`), /folder must be a string or null/);
  await assert.rejects(live(`getThreadMessages('')`), /requires a non-empty threadId/);
});

test('an open list shows new mail, and what was read on another device', async () => {
  await openList();
  const subject = 'Good morning';
  await deliver({ id: 'hello', from: 'olu@northpier.example', subject, text: 'Hello.', secondsAgo: 60 });
  await application.until(listed(subject));

  await deliver({ id: 'fresh', from: 'olu@northpier.example', subject: 'Fresh paint', text: 'Mind the rail.' });
  // `until` hands back the header it found, so the unread count below is the one from the moment
  // the letter appeared.
  const fresh = await application.until<ThreadHeader>(listed('Fresh paint'));
  // 'Good morning' is dated a minute back and this letter now, so the newer one has to be at the
  // top.
  assert.deepEqual([await application.evaluate('list()[0].subject'), fresh.unread_count], ['Fresh paint', 1]);

  // The wait for the read mark stands before the move. Were the letter moved at once, it could
  // leave the list before its count was seen to drop. IMAP looks for a part of a header's text, so
  // the ids go without their angle brackets.
  await elsewhere(async (client) => {
    await client.messageFlagsAdd({ header: { 'message-id': 'fresh@northpier.example' } }, ['\\Seen']);
    await application.until(`${listed('Fresh paint')}.unread_count === 0`);
    await client.messageMove({ header: { 'message-id': 'fresh@northpier.example' } }, 'Archive');
    await application.until(`!${listed('Fresh paint')}`);
  });
});

test('with the engine killed everything local still answers, and the list goes on when it is back', async () => {
  const id = quoted(accountId);
  // Asks for the label catalog first and last, since its refusal with 'no live engine' is the sign
  // that the engine is away. The round counts as done without it only if both say so; an engine
  // that came back halfway makes `isDown` false.
  const askAll = () =>
    application.evaluate<{ found: number[]; inbox: boolean; isDown: boolean }>(`(async () => {
    const isDown = () => tavren.live.listLabelCatalog(${id}).then(() => false, ({ message }) => message.includes('no live engine'));
    const wasDown = await isDown();
    const page = await tavren.live.getInitialPageForAccount(${id});
    const { headers } = await tavren.live.search({ accountId: ${id}, query: '"copper lantern"' });
    const messages = await tavren.live.getThreadMessages(headers[0].thread_id);
    const counts = await tavren.live.folderCountsForAccount(${id});
    const views = await tavren.live.viewCountsForAccount(${id});
    const found = [page.headers, messages, views].map(({ length }) => length);
    return { found, inbox: counts.find(({ folder }) => folder === 'inbox').total === page.total, isDown: wasDown && await isDown() };
  })()`);
  let killed: number | undefined;
  // A slow computer may ask for longer than the engine is gone. After each death it stays away for twice as long.
  await until('all was asked while the engine was gone', async () => {
    // There may be no engine at this moment, because the last one killed hasn't been replaced yet.
    // Then there is nothing to kill and the questions are asked straight away.
    const running = enginePid(userData);
    if (running) {
      process.kill((killed = running), 'SIGKILL');
      // Another process id will do as well as none, as a new engine may already have started.
      await until('it has gone', () => enginePid(userData) !== killed);
    }
    const { isDown, ...answers } = await askAll();
    // 200 headers on the page, 2 letters in the lantern conversation and 6 view counts. These must
    // be right whether or not the engine came back during the round; `isDown` just decides if
    // another round is needed.
    assert.deepEqual(answers, { found: [200, 2, 6], inbox: true });
    return isDown;
  });
  // Without a kill the comparison of process ids below would prove nothing.
  assert.ok(killed);

  await deliver({ id: 'back', from: 'olu@northpier.example', subject: 'Back again', text: 'Still here.' });
  // The list was opened before the engine was killed and isn't opened again, so its subscription
  // has to carry over to the new engine.
  await application.until(listed('Back again'));
  assert.notEqual(enginePid(userData), killed);
});

test('a store of another version, and one with a damaged row, say so while the application stays up', async () => {
  // The store is changed behind the application's back from here on, so it must not be running.
  await application.quit();
  const storePath = join(userData, 'tavren-mail-store.sqlite');
  const key = await profileKey(userData);
  // Each entry has the damage, what takes it back, and the reason that the reader must give. The
  // first is undone before the second, so that the version is then the one thing wrong.
  const damages: [sql: string, undo: string, reason: RegExp][] = [
    [
      `UPDATE thread SET importance = 'urgent' WHERE subject = 'Price list'`,
      `UPDATE thread SET importance = 'normal'`,
      /expected one of .*high/,
    ],
    ['UPDATE schema_meta SET version = version + 1', '', /schema version mismatch/],
  ];
  for (const [sql, undo, reason] of damages) {
    // Opens and closes the store around each change, so the test holds no connection to it while
    // the application runs.
    const change = (text: string) => {
      const db = openWithKey(storePath, key);
      db.exec(text);
      db.close();
    };
    change(sql);
    application = await Application.open({ userData });
    await application.ready();
    // 'Price list' is among the newest conversations, so the first 50 of the Inbox include the
    // damaged row.
    const request = { accountId, folder: 'inbox', limit: 50, offset: 0 };
    await assert.rejects(live(`listThreads(${quoted(request)})`), reason);
    // The page still works out a sum, so the refused request didn't take the window down with it.
    assert.equal(await application.evaluate('1 + 1'), 2);
    // The application has to be closed before the damage is undone, and before the next round
    // opens it again.
    await application.quit();
    change(undo);
  }
});
