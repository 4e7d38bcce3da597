import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ImapFlow } from 'imapflow';
import { afterAll, beforeAll, test } from 'vitest';
import { connectImap, inMailbox } from '../../engine/server/imapClient.ts';
import { copyMessages, deleteMailbox, deleteMessages, moveMessages } from '../../engine/server/mailboxCommands.ts';
import { fetchParts } from '../../engine/server/wholeMessages.ts';
import { openNewStore, startEngineParts } from '../engineParts.ts';
import { accountOn } from '../sampleMailbox.ts';
import { until } from '../until.ts';
import { startGmailServer, type GmailServer } from './gmailServer.ts';
import { foldersOf, labelsOf, type Arrival } from './googleMailbox.ts';

const PASSWORD = 'lantern-4471-quay';
const ADA = 'ada@gmail.com';
const BO = 'bo@gmail.com';
const ALL_MAIL = '[Gmail]/All Mail';
const SPAM = '[Gmail]/Spam';
const TRASH = '[Gmail]/Trash';

let server: GmailServer;
let client: ImapFlow;

beforeAll(async () => {
  const users = { [ADA]: PASSWORD, [BO]: PASSWORD };
  server = await startGmailServer({ folder: mkdtempSync(join(tmpdir(), 'gmail-')), users });
  client = await connectImap(accountOf(ADA));
});
afterAll(async () => {
  client?.close();
  await server?.remove();
});

const accountOf = (email: string) => accountOn(server, { email, name: null, password: PASSWORD });
const letter = (subject: string, more = '') =>
  `Message-ID: <${subject}@x.example>\nFrom: Bo <bo@x.example>\nTo: ada@gmail.com\nSubject: ${subject}\n${more}\nHello\n`;
const find = (subject: string, user = 'ada') => server.mailbox(user).find(`Subject: ${subject}\r\n`);

/** Does something with a message in one folder, by its number there. */
async function at(subject: string, path: string, work: (uids: number[]) => Promise<unknown>): Promise<void> {
  await inMailbox(client, path, async () => {
    const found = await client.search({ subject }, { uid: true });
    assert.equal(found && found.length, 1, `${subject} is not in ${path}`);
    await work(found as number[]);
  });
}

const journeys: {
  name: string;
  labels: string[];
  act(subject: string): Promise<unknown>;
  /** Without it, the message is gone for good. */
  lies?: string[];
}[] = [
  {
    name: 'archived',
    labels: ['\\Inbox', 'Work'],
    act: (subject) => at(subject, 'INBOX', (uids) => moveMessages(client, uids, ALL_MAIL)),
    lies: ['Work', ALL_MAIL],
  },
  {
    name: 'labelled',
    labels: ['\\Inbox'],
    act: (subject) => at(subject, 'INBOX', (uids) => copyMessages(client, uids, 'Work')),
    lies: ['INBOX', 'Work', ALL_MAIL],
  },
  {
    name: 'relabelled',
    labels: ['Work'],
    act: (subject) => at(subject, 'Work', (uids) => moveMessages(client, uids, 'Home/Süd')),
    lies: ['Home/Süd', ALL_MAIL],
  },
  {
    name: 'unlabelled',
    labels: ['Work'],
    act: (subject) => at(subject, 'Work', (uids) => deleteMessages(client, uids)),
    lies: [ALL_MAIL],
  },
  {
    name: 'binned',
    labels: ['\\Inbox', 'Work'],
    act: (subject) => at(subject, 'Work', (uids) => moveMessages(client, uids, TRASH)),
    lies: [TRASH],
  },
  {
    name: 'spam',
    labels: ['\\Inbox', 'Work'],
    act: (subject) => at(subject, ALL_MAIL, (uids) => copyMessages(client, uids, SPAM)),
    lies: [SPAM],
  },
  {
    name: 'restored',
    labels: ['\\Trash'],
    act: (subject) => at(subject, TRASH, (uids) => moveMessages(client, uids, 'INBOX')),
    lies: ['INBOX', ALL_MAIL],
  },
  {
    name: 'deleted',
    labels: ['\\Trash'],
    act: (subject) => at(subject, TRASH, (uids) => deleteMessages(client, uids)),
  },
  {
    name: 'of a deleted label',
    labels: ['\\Inbox', 'Old'],
    act: () => deleteMailbox(client, 'Old'),
    lies: ['INBOX', ALL_MAIL],
  },
];

test('a message lies where its labels are, and leaves all of them for Trash and Spam alone', async () => {
  for (const path of ['Work', 'Home/Süd', 'Old']) await client.mailboxCreate(path);
  for (const { name, labels, act, lies } of journeys) {
    await server.deliver('ada', letter(name), { labels });
    await act(name);
    const message = find(name);
    assert.deepEqual(message && foldersOf(message), lies?.toSorted(), name);
  }
});

test('one id names all copies, and labels, tabs and Important can be asked for and set', async () => {
  const arrival: Arrival = { labels: ['\\Inbox', 'Work'], isImportant: true, category: 'promotions' };
  await server.deliver('ada', letter('offer'), arrival);
  await server.deliver('ada', letter('answer', 'In-Reply-To: <offer@x.example>\n'));
  const told: unknown[] = [];
  for (const path of ['INBOX', 'Work', ALL_MAIL]) {
    await at('offer', path, async (uids) => {
      const row = await client.fetchOne(`${uids[0]}`, { labels: true, threadId: true }, { uid: true });
      assert.ok(row);
      told.push([row.emailId, row.threadId, [...row.labels!]]);
    });
  }
  const { id, threadId } = find('offer')!;
  assert.equal(find('answer')!.threadId, threadId);
  assert.deepEqual(told, [
    [id, threadId, ['Work', '\\Important']],
    [id, threadId, ['\\Important', '\\Inbox']],
    [id, threadId, ['Work', '\\Important', '\\Inbox']],
  ]);

  await inMailbox(client, 'INBOX', async () => {
    const subjects = async (gmraw: string) => {
      const uids = await client.search({ gmraw }, { uid: true });
      assert.ok(uids);
      const rows = uids.length > 0 ? await client.fetchAll(uids.join(), { envelope: true }, { uid: true }) : [];
      return rows.map(({ envelope }) => envelope?.subject);
    };
    assert.deepEqual(await subjects('category:promotions'), ['offer']);
    assert.deepEqual(await subjects('is:important -category:primary'), ['offer']);
    assert.deepEqual(await subjects('-in:inbox -in:sent -in:drafts -in:chats'), []);
  });
  await at('offer', 'INBOX', async (uids) => {
    await client.messageFlagsRemove(`${uids[0]}`, ['\\Important', 'Work'], { uid: true, useLabels: true });
    await client.messageFlagsAdd(`${uids[0]}`, ['\\Starred', 'Home/Süd'], { uid: true, useLabels: true });
  });
  assert.deepEqual(labelsOf(find('offer')!), ['Home/Süd', '\\Inbox', '\\Starred']);
});

test('who waits is told what others do, and who comes back reads only what has changed', async () => {
  const watcher = await connectImap(accountOf(ADA), { watches: true });
  await watcher.mailboxOpen('INBOX');
  const { exists, highestModseq } = watcher.mailbox || assert.fail();
  const news: string[] = [];
  watcher.on('exists', ({ count }) => news.push(`${count - exists} more`));
  watcher.on('flags', ({ flags }) => news.push([...flags].join()));
  watcher.on('expunge', () => news.push('one less'));
  await until('it waits', () => watcher.idling);
  await server.deliver('ada', letter('news'));
  await until('the letter is told', () => news.length === 1);
  await at('news', ALL_MAIL, (uids) => client.messageFlagsAdd(`${uids[0]}`, ['\\Seen'], { uid: true }));
  await until('the flag is told', () => news.length === 2);
  server.mailbox('ada').removeLabels(find('answer')!, ['\\Inbox']);
  await until('the removal is told', () => news.length === 3);
  assert.deepEqual(news, ['1 more', '\\Seen', 'one less']);
  const changed = await watcher.fetchAll('1:*', { envelope: true }, { uid: true, changedSince: highestModseq });
  assert.deepEqual(
    changed.map(({ envelope }) => envelope?.subject),
    ['news'],
  );
  watcher.close();
});

test('a message is taken apart, and kept as it was sent', async () => {
  const parts = [
    'Content-Type: text/plain; charset=utf-8\r\n\r\nThe text\r\n',
    'Content-Type: application/pdf; name="a b.pdf"\r\nContent-Disposition: attachment\r\n' +
      `Content-Transfer-Encoding: base64\r\n\r\n${'QUJD\r\n'.repeat(200_000)}`,
  ];
  const mixed = parts.map((part) => `--=_x\r\n${part}\r\n`).join('');
  const head = letter('parts', 'Content-Type: multipart/mixed; boundary="=_x"\n').split('\n\n')[0]!;
  const source = Buffer.from(`${head.replaceAll('\n', '\r\n')}\r\n\r\n${mixed}--=_x--\r\n`);
  const appended = await client.append('Work', source, ['\\Seen'], new Date('2030-01-02T03:04:05Z'));
  assert.ok(appended && appended.uid);
  assert.deepEqual([find('parts')!.source, find('parts')!.receivedMs], [source, Date.UTC(2030, 0, 2, 3, 4, 5)]);
  await inMailbox(client, 'Work', async () => {
    const root = await fetchParts(client, appended.uid!, '2');
    assert.deepEqual(
      root?.parts.map(({ type, filename }) => [type, filename]),
      [
        ['text/plain', null],
        ['application/pdf', 'a b.pdf'],
      ],
    );
    assert.equal(root.parts[1]!.content?.toString(), 'QUJD\r\n'.repeat(200_000));
  });
});

test('a mailbox comes whole into the engine, which then follows it', async () => {
  const engine = startEngineParts(openNewStore(server.folder));
  for (let index = 0; index < 300; index++) {
    const labels = [['\\Inbox'], ['\\Inbox', 'Work'], ['Work', 'Work/Invoices'], []][index % 4]!;
    await server.deliver('bo', letter(`L${index}`), { labels });
  }
  await engine.add(accountOf(BO));
  await until('all is here', () => engine.states().at(-1)?.state === 'idle');
  assert.equal(engine.countMessages(), 300);
  await server.deliver('bo', letter('new'));
  await until('new mail is here', () => engine.folder('inbox').includes('new unread'), 20_000);
  await engine.stop();
});
