/*
 * Checks searching and opening mail against sample servers, with the reading family built directly
 * on engine parts and not in a process of its own. Some tests put their own session in place of
 * the account's, to make the server fail or to record which folders are asked. Others run a real
 * synchronisation first and then alter the store, so that something is missing from it. The last
 * one leaves the handlers aside and compares two ways of fetching a large message.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, test } from 'vitest';
import type { EventOf } from '../../src/engine/events.ts';
import { folderKey, type ThreadHeader } from '../../src/engine/mail.ts';
import { openNewStore, startEngineParts, until } from '../../tools/engineParts.ts';
import type { MailServer } from '../../tools/mailServer.ts';
import { startGmailServer } from '../../tools/gmail/gmailServer.ts';
import { accountOn, sampleAccount, startSampleMailbox } from '../../tools/sampleMailbox.ts';
import { parseAll } from '../mime/parsers.ts';
import { incomingMessages, type FetchedMessage } from '../server/fetchedMessages.ts';
import { connectImap, inMailbox } from '../server/imapClient.ts';
import { createMailboxReader } from '../server/mailboxReader.ts';
import { fetchLarge, fetchUsual } from '../server/wholeMessages.ts';
import { ServerFailure, type AccountSession } from '../types.ts';
import { createReadingFamily } from './reading.ts';

/**
 * Shared by the tests except the one about Google, which starts a server of its own. Mail
 * delivered in one test is still there in the next.
 */
let server: MailServer;
beforeAll(async () => void (server = await startSampleMailbox(mkdtempSync(join(tmpdir(), 'reading-')), 100)));
afterAll(() => server.remove());

test('finds on the server what has not come yet, fetches what is opened, and says why it cannot', async () => {
  const config = sampleAccount(server);
  const { account_id } = config;
  const client = await connectImap(config);
  // While this is set, the next use of the connection throws it.
  let failure: ServerFailure | undefined;
  const { parts, db } = startEngineParts(openNewStore(server.folder));
  // Has only what these commands need. One connection serves the whole test.
  const session: Partial<AccountSession> = {
    async withImap(work, path = '') {
      if (failure) throw failure;
      return inMailbox(client, path, () => work(client));
    },
    findMessages: createMailboxReader(parts, account_id, () => undefined).findMessages,
  };
  // Gives the same session for any id, so the refusal of `acc:other` at the end cannot come from a
  // missing session.
  const accounts = { ...parts.accounts, get: () => session as AccountSession };
  const handlers = createReadingFamily({ ...parts, database: db, accounts }).handlers;

  // Nothing synchronises here, so the store does not know this letter and the search has to find
  // it on the server.
  await server.deliver(
    config.email,
    'From: bo@x.example\nMessage-ID: <kite@x.example>\nSubject: Kites\n\nThe blue kite flies\n',
  );
  // In no order, as people remember them.
  const search = { command: 'search', request_id: 1, account_id, query: 'flies kite blue' } as const;
  const { headers } = (await handlers.search!(search)) as EventOf<'search_results'>;
  // The message is listed from its headers; its text has not been fetched yet, hence no snippet.
  assert.deepEqual(
    headers.map(({ subject, snippet }) => [subject, snippet]),
    [['Kites', null]],
  );
  const fetch = { command: 'fetch_thread', request_id: 2, thread_id: headers[0]!.thread_id, account_id } as const;

  // A failure of the connection gets "offline: " in front, while one that already begins with its
  // own code stays as it is.
  const cases: [ServerFailure, answer: string][] = [
    [new ServerFailure('tls', 'TLS handshake with x: CertExpired'), 'offline: TLS handshake with x: CertExpired'],
    [new ServerFailure('auth_required', 'auth_required: wrong password'), 'auth_required: wrong password'],
  ];
  for (const [said, answer] of cases) {
    failure = said;
    // The async wrapper turns an error thrown at once into a rejection too, so either way of
    // failing is accepted.
    await assert.rejects(async () => handlers.fetch_thread!(fetch), { message: answer });
  }
  failure = undefined;
  // The same request now succeeds, so the earlier failures have left nothing behind that blocks
  // it.
  const { messages } = (await handlers.fetch_thread!(fetch)) as EventOf<'messages'>;
  assert.deepEqual(
    messages.map(({ body_text }) => body_text?.trim()),
    ['The blue kite flies'],
  );
  await assert.rejects(async () => handlers.fetch_thread!({ ...fetch, account_id: 'acc:other' }), {
    message: /^not_found: /,
  });
  client.close();
});

// Forgets mail that was fully synchronised, lets a search bring it back, and compares the list
// with the one from before. At Google one message can carry several labels, which must not make
// several messages of it.
test('what a search finds at Google before it has been fetched is listed once, and where it lies', async () => {
  const google = await startGmailServer({ folder: mkdtempSync(join(tmpdir(), 'reading-google-')) });
  const config = accountOn(google, { name: 'Alice', email: 'alice', password: 'pw1' });
  const { account_id } = config;
  const { add, accounts, parts, db, states, stop } = startEngineParts(openNewStore(google.folder));
  google.mailbox('alice').createFolder('Home');
  // The letter without labels lies only in the archive.
  const places = { new: '\\Inbox', planned: '\\Inbox Home', filed: 'Home', archived: '' };
  for (const [subject, labels] of Object.entries(places)) {
    const letter = `From: zoe@x.example\nMessage-ID: <${subject}@x.example>\nSubject: ${subject}\n\nAhoy\n`;
    // Splitting an empty string gives one empty label, which the filter takes out.
    await google.deliver('alice', letter, { labels: labels.split(' ').filter(Boolean) });
  }
  await add(config);
  await until('all is here', () => states().some(({ state }) => state === 'idle'));
  // One sorted line for each thread, such as "planned 1 inbox,Home". The count would show a
  // message that was stored twice.
  const listed = (headers: readonly ThreadHeader[]) =>
    headers
      .map(({ subject, message_count, labels }) => `${subject} ${message_count} ${labels.map(folderKey).join()}`)
      .sort();
  const all = listed(parts.store.threadHeaders(account_id, null, 10, 0));
  assert.deepEqual(all, ['archived 1 archive', 'filed 1 Home,archive', 'new 1 inbox', 'planned 1 inbox,Home']);

  // Empties the list without touching the server, so what is found from here on must come from
  // there.
  for (const { path } of parts.store.folders(account_id)) parts.store.forgetMailbox({ accountId: account_id, path });
  assert.deepEqual(parts.store.threadHeaders(account_id, null, 10, 0), []);
  const { search } = createReadingFamily({ ...parts, database: db }).handlers;
  // Uses the real accounts, unlike the first test, so the query goes to the Google server.
  const find = async (query: string) => {
    const command = { command: 'search', request_id: 1, account_id, query } as const;
    const { headers } = (await search!(command)) as EventOf<'search_results'>;
    return headers.map(({ subject }) => subject ?? '').sort();
  };
  assert.deepEqual(await find('from:zoe -is:starred (subject:filed OR subject:archived)'), ['archived', 'filed']);
  // The subject matches, but the letter is unread: both conditions have to hold.
  assert.deepEqual(await find('subject:new is:read'), []);
  // None of them ends the question, nor begins another command.
  for (const query of [
    '"x\\" UID 1:* {3}"',
    'subject:"x\r\nA1 DELETE Home"',
    'Łódź\r\nA1 DELETE Home',
    '"\\\\" nobody',
  ]) {
    assert.deepEqual(await find(query), [], query);
  }
  // Commands are counted by name, so undefined means that no DELETE has arrived.
  assert.equal(google.counts.commands['DELETE'], undefined);
  // Matches the four letters, which puts them back into the store with their labels.
  await find('zoe ahoy');
  assert.deepEqual(listed(parts.store.threadHeaders(account_id, null, 10, 0)), all);
  // Synchronising now meets messages that the search has already stored, and must not list them
  // again.
  await accounts.get(account_id)!.synchronise();
  assert.deepEqual(listed(parts.store.threadHeaders(account_id, null, 10, 0)), all);
  await stop();
  await google.remove();
});

// Five searches start together. If they ran through without giving up a turn, the other callback
// would come sixth; it has to be among the first two.
test('among many searches at once others get their answers', async () => {
  const { parts, db } = startEngineParts(openNewStore(server.folder));
  const { search_local } = createReadingFamily({ ...parts, database: db }).handlers;
  const answered: string[] = [];
  const searches = Array.from({ length: 5 }, async (_, request_id) => {
    await search_local!({ command: 'search_local', request_id, query: 'kite' });
    answered.push('search');
  });
  // Queued only after the searches have begun, so it gets in only if they let it.
  setImmediate(() => answered.push('another'));
  await Promise.all(searches);
  assert.ok(answered.slice(0, 2).includes('another'), answered.join());
});

test('a search asks the server only while a folder is not wholly on this computer', async () => {
  const config = sampleAccount(server);
  const { add, parts, db, states, stop } = startEngineParts(openNewStore(server.folder));
  await add(config);
  await until('all is here', () => states().some(({ state }) => state === 'idle'));
  // The paths that a search asked the server for. Asking also fails, so a search that needs the
  // server cannot succeed by chance.
  const asked: (string | undefined)[] = [];
  const session: Partial<AccountSession> = {
    async withImap(_work, path) {
      asked.push(path);
      throw new ServerFailure('offline', 'offline: nobody there');
    },
  };
  // Replaced only now, since the synchronisation above needed the real session.
  const accounts = { ...parts.accounts, get: () => session as AccountSession };
  const { search } = createReadingFamily({ ...parts, database: db, accounts }).handlers;
  const find = async () =>
    (await search!({
      command: 'search',
      request_id: 1,
      account_id: config.account_id,
      query: 'your order',
    })) as EventOf<'search_results'>;
  const { headers, meta } = await find();
  assert.ok(headers.some(({ subject }) => subject?.startsWith('Your order')));
  // With everything here, the answer comes from the local index and the server is not asked.
  assert.deepEqual([meta?.source, asked], ['local_fts', []]);

  // Three ways of being incomplete: a copy whose body has not come, a folder not yet listed to its
  // end, and a message with 500,000 characters of search text.
  const missing = [
    `UPDATE known_copy SET has_body = 0 WHERE uid = 1 AND mailbox_id = (SELECT mailbox_id FROM mailbox WHERE path = 'Sent')`,
    `UPDATE mailbox SET is_complete = 0 WHERE path = 'Archive'`,
    `UPDATE message SET search_text = printf('%.*c', 500000, 'x') WHERE row_id = (
       SELECT message_row FROM known_copy JOIN mailbox USING (mailbox_id) WHERE path = 'INBOX' LIMIT 1)`,
  ];
  // The changes are not undone, so they add up.
  for (const sql of missing) {
    db.exec(sql);
    await assert.rejects(find, /nobody there/);
  }
  // The first question fails and ends the search, so each of the three leaves one path.
  assert.deepEqual(asked, ['Sent', 'Sent', 'INBOX']);
  await stop();
});

// The file's 9,000,000 bytes make 12,000,000 characters of base64, so the traffic shows whether it
// was loaded.
test('a large message is read without its files, and is the same as its whole copy', async () => {
  const config = sampleAccount(server);
  const base64 = Buffer.alloc(9_000_000, 'kites').toString('base64').replace(/.{76}/g, '$&\r\n');
  const source = [
    'From: bo@x.example',
    'Date: Mon, 7 Jan 2030 12:00:00 +0000',
    'Message-ID: <large1@x.example>',
    'Subject: Large',
    'Content-Type: multipart/mixed; boundary=b',
    '',
    '--b',
    'Content-Type: text/plain; charset=utf-8',
    'Content-Transfer-Encoding: quoted-printable',
    '',
    'Gr=C3=BC=C3=9Fe',
    '--b',
    'Content-Type: application/pdf; name="=?utf-8?q?f=C3=BCr.pdf?="',
    'Content-Disposition: attachment',
    'Content-Transfer-Encoding: base64',
    '',
    base64,
    '--b--',
    '',
  ].join('\r\n');
  await server.deliver(config.email, source);
  const client = await connectImap(config);
  // The connection has already received something while logging in, so only the difference counts.
  const received = client.stats().received;
  const rows: FetchedMessage[] = [];
  await inMailbox(client, 'INBOX', async () => {
    // ImapFlow's `search` can return false, which could not be destructured.
    const [uid] = (await client.search({ header: { 'message-id': '<large1@x.example>' } }, { uid: true })) || [];
    const large: number[] = [];
    // The usual way must leave this message alone and only report its number; taking it fails the
    // test.
    await fetchUsual(client, [uid!], { take: async () => assert.fail(), onLarge: (found) => large.push(found) });
    assert.deepEqual(large, [uid]);
    rows.push((await fetchLarge(client, uid!))!);
  });
  // Far less than the file alone, so it cannot have come along.
  assert.ok(client.stats().received - received < 2_000_000);
  client.close();
  const [fetched] = await parseAll(incomingMessages(rows, 'whole', 0));
  const [whole] = await parseAll([{ part: 'whole', source: Buffer.from(source) }]);
  // The digest of the headers is left out of the comparison; the remaining fields have to agree.
  assert.deepEqual({ ...fetched, headerDigest: '' }, { ...whole, headerDigest: '' });
  // `=C3=BC` is ü and `=C3=9F` is ß in UTF-8, so the text was decoded with its own character set.
  assert.equal(fetched!.body!.text!.trim(), 'Grüße');
  // The size is that of the decoded file, although its content was not fetched, and the encoded
  // name has become readable.
  assert.deepEqual(fetched!.body!.attachments, [
    { attachment_id: '2', filename: 'für.pdf', mime_type: 'application/pdf', size_bytes: 9_000_000, content_id: null },
  ]);
});
