/*
 * Runs the client that createPlatformMailClient builds against a fake cloud and compares its
 * answers with literals. Each test gets its client from `open`, which lays the test's own routes
 * over a default list of linked mailboxes. Listing is tested through loops that follow
 * `nextOffset` from page to page, the rest through single calls. Where it matters that something
 * was asked, or was not, the test reads `asked`, which holds the requests in order.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { createFakeCloud, type FakeAnswer, type FakeRoutes, ok } from '../auth/fakeCloud.ts';
import { createPlatformMailClient } from './platformMailClient.ts';

const MAILBOX = 'platform:7';
const ANN = 'ann@mail.example';
const GRANTS = { html: true, send: true, triage: true };
/**
 * Link 7 is the mailbox under test. Link 8 has another address and no capabilities, and link 9 has
 * the address of 7 but a provider without mail, so the address alone cannot tell the links apart.
 */
const PROVIDERS = ok({
  items: [
    { id: 7, provider: 'google', account_email: ANN, mail_capabilities: GRANTS },
    { id: 8, provider: 'google', account_email: 'other@mail.example' },
    { id: 9, provider: 'slack', account_email: ANN },
  ],
});
/**
 * An ordinary received message of ANN. `rest` is spread last, so a test can replace any default,
 * the owner in `account_id` included.
 */
const message = (id: unknown, rest: object = {}) => ({
  id,
  channel_type: 'gmail',
  account_id: ANN,
  external_id: `ext-${String(id)}`,
  sender: 'Bo <bo@mail.example>',
  received_at: '2030-01-07T12:00:00Z',
  ...rest,
});

/**
 * The test's routes come after the default one, so they may also replace the list of providers.
 * Unless told otherwise, only platform:7 counts as the user's own. The fake cloud is spread into
 * the result, which puts `asked` and `routes` within a test's reach.
 */
function open(routes: FakeRoutes = {}, isOwned = (accountId: string): boolean => accountId === MAILBOX) {
  const cloud = createFakeCloud({ 'GET /api/v1/providers': PROVIDERS, ...routes });
  const resolved: string[] = [];
  const mail = createPlatformMailClient({
    api: cloud.api,
    isOwned,
    onProviderResolved: (accountId, provider) => void resolved.push(`${accountId} ${provider}`),
  });
  return { ...cloud, mail, resolved };
}

/** The whole list of a provider, in which two mailboxes lie mixed. */
function feed(owners: readonly string[]): FakeRoutes {
  // The position in the list becomes the id, so an expected page such as '1 302' names places in
  // the mixed list.
  const all = owners.map((owner, at) => message(at, { account_id: owner }));
  return {
    'GET /api/v1/messages?'({ path }) {
      // The path has no host, and URL cannot parse it without a base. Only the query is used.
      const query = new URL(path, 'https://cloud.example').searchParams;
      const [offset, limit] = [Number(query.get('offset')), Number(query.get('limit'))];
      // The total counts the messages of both mailboxes, so the client cannot pass it on as the
      // size of one.
      return ok({ items: all.slice(offset, offset + limit), total: all.length });
    },
  };
}

test('a list shows the Inbox as the other mailboxes do', async () => {
  const { asked, mail } = open({
    'GET /api/v1/messages?': ok({
      items: [
        message(42, {
          subject: ' Hi ',
          body_preview: ' There ',
          urgency_score: 0.9,
          message_count: 30,
          unread_count: 4,
        }),
        message(41, {
          account_id: 'ANN@mail.example',
          body_text: 'x'.repeat(300),
          is_read: false,
          received_at: 'soon',
        }),
        message(40, { account_id: 'opaque', received_at: '2030-01-07T12:00:00+02:00', has_attachment: true }),
        message(39, { account_id: 'other@mail.example' }),
        message('38'),
      ],
      total: 90,
    }),
  });
  // The limit is far above what one request may ask for, the search has blanks around it and
  // `since` is nothing but a blank. The last assertion shows what becomes of them: 200, 'invoice'
  // and no date at all.
  const page = await mail.list({ accountId: MAILBOX, limit: 5000, search: ' invoice ', since: ' ' });
  // What a header says where the cloud's message is silent. Each expected row names only its
  // differences.
  const header = (id: number, rest: object) => ({
    thread_id: `platform:7::msg:${id}`,
    account_id: MAILBOX,
    subject: null,
    snippet: null,
    participants: [{ display_name: 'Bo', email: 'bo@mail.example' }],
    message_count: 1,
    unread_count: 0,
    has_attachment: false,
    labels: ['inbox'],
    last_message_at: '2030-01-07T12:00:00.000Z',
    importance: 'normal',
    ...rest,
  });
  // Message 41 is matched although its address is in capitals, and its unreadable date becomes
  // 1970. Message 40 stays although its owner is no address, and its noon at +02:00 becomes 10:00
  // UTC. Message 39 belongs to another mailbox and '38' is text instead of a number, so both are
  // missing.
  assert.deepEqual(page.headers, [
    header(42, { subject: 'Hi', snippet: 'There', importance: 'high', message_count: 30, unread_count: 4 }),
    header(41, { snippet: 'x'.repeat(200), unread_count: 1, last_message_at: '1970-01-01T00:00:00.000Z' }),
    header(40, { has_attachment: true, last_message_at: '2030-01-07T10:00:00.000Z' }),
  ]);
  // The first request, at index 0, fetched the list of providers.
  assert.equal(asked[1], 'GET /api/v1/messages?channel_type=gmail&direction=inbound&limit=200&offset=0&search=invoice');
});

test('what the cloud answers once somebody else has signed in is told to nobody', async () => {
  let isOwned = true;
  // The route runs only when the request arrives, so the mailbox is still owned when the client
  // asks and no longer when it has the answer. A check made only before asking would let the mail
  // through.
  const leaveWith = (answer: ReturnType<typeof ok>) => () => {
    isOwned = false;
    return answer;
  };
  const routes = {
    'GET /api/v1/messages?': leaveWith(ok({ items: [message(42)], total: 1 })),
    'GET /api/v1/messages/42': leaveWith(ok(message(42))),
  };
  const { mail } = open(routes, () => isOwned);
  const page = await mail.list({ accountId: MAILBOX });
  assert.deepEqual([page.headers, page.reason], [[], 'account_unresolved']);
  // Owned again, so that the second call also gets as far as its request before the sign-in
  // changes.
  isOwned = true;
  assert.deepEqual(await mail.getThreadMessages({ accountId: MAILBOX, threadId: `${MAILBOX}::msg:42` }), []);
});

const BUSY = 'other@mail.example';
/**
 * `expected` holds one string for each page, with the ids parted by blanks. An empty string is a
 * page without headers. In the third case such a page comes first and the mail follows, so an
 * empty page does not mean the end.
 */
const pages: [what: string, owners: string[], limit: number, total: number, expected: string[]][] = [
  ['alone', [ANN, ANN, ANN], 2, 3, ['0 1', '2']],
  ['beside a busy one', [BUSY, ANN, ...Array<string>(300).fill(BUSY), ANN, ANN], 2, 3, ['1 302', '303']],
  ['behind more than one look reaches', [...Array<string>(900).fill(BUSY), ANN], 50, 131, ['', '900']],
  ['empty', [], 2, 0, ['']],
];

for (const [what, owners, limit, total, expected] of pages) {
  test(`a mailbox is listed to its end: ${what}`, async () => {
    const { mail } = open(feed(owners));
    const seen: string[] = [];
    // There is no step in the loop's head: the body sets `offset` from the page, and a page
    // without `nextOffset` ends it.
    for (let offset: number | undefined = 0; offset !== undefined;) {
      const page = await mail.list({ accountId: MAILBOX, limit, offset });
      if (offset === 0) assert.equal(page.total, total);
      // The last part of 'platform:7::msg:302' is 302.
      seen.push(page.headers.map(({ thread_id }) => thread_id.split(':').at(-1)).join(' '));
      offset = page.nextOffset;
    }
    assert.deepEqual(seen, expected);
  });
}

/**
 * `from` and `count` go to splice once the first page has been read. With 899 taken from the front
 * only message 899 is left, and as 899 % 3 is 2 it belongs to ANN and must still be found.
 */
const sortedAway: [what: string, from: number, count: number][] = [
  ['a few of the first', 0, 8],
  ['the last ones that were listed', 150, 50],
  ['more than a page, of both mailboxes', 0, 450],
  ['all but the last', 0, 899],
];

for (const [what, from, count] of sortedAway) {
  test(`what is sorted away between two pages hides no other mail: ${what}`, async () => {
    const newestMs = Date.parse('2030-01-07T12:00:00Z');
    // Each message is a minute older than the one before, so no two share a date. Every third
    // belongs to the busy mailbox, which leaves 600 of the 900 to ANN.
    const all = Array.from({ length: 900 }, (_, at) => {
      const received_at = new Date(newestMs - at * 60_000).toISOString();
      return message(at, { received_at, account_id: at % 3 === 0 ? BUSY : ANN });
    });
    const { mail } = open({
      'GET /api/v1/messages?'({ path }) {
        const query = new URL(path, 'https://cloud.example').searchParams;
        const [offset, limit] = [Number(query.get('offset')), Number(query.get('limit'))];
        return ok({ items: all.slice(offset, offset + limit), total: all.length });
      },
    });
    let page = await mail.list({ accountId: MAILBOX });
    const seen = new Set(page.headers.map(({ thread_id }) => thread_id));
    // The route slices this same array, so later requests see the shorter list. With 8 gone from
    // the front, what lay at 208 now lies at 200, and a client that trusted its offset alone would
    // skip mail.
    all.splice(from, count);
    while (page.nextOffset !== undefined) {
      // Both values must come from the same page. `knownUntil` is handed back only where the page
      // had one.
      const { nextOffset: offset, knownUntil } = page;
      page = await mail.list({ accountId: MAILBOX, offset, ...(knownUntil !== undefined && { knownUntil }) });
      for (const { thread_id } of page.headers) seen.add(thread_id);
    }
    // Only mail that is still there has to have been seen. A message that is listed twice does no
    // harm here, since `seen` is a set.
    const left = all.filter(({ account_id }) => account_id === ANN).map(({ id }) => `${MAILBOX}::msg:${String(id)}`);
    assert.deepEqual(
      left.filter((id) => !seen.has(id)),
      [],
    );
  });
}

/**
 * `expected` is the reason of a page that is unavailable, or the word 'empty' for one that could
 * be read and holds nothing. The last three mailboxes are all not owned, yet only the one that is
 * not linked is a failure.
 */
const failures: [what: string, routes: FakeRoutes, accountId: string, expected: string][] = [
  ['no list of mailboxes', { 'GET /api/v1/providers': 'timeout' }, MAILBOX, 'network:timeout'],
  ['no list of messages', { 'GET /api/v1/messages': { status: 503, body: {} } }, MAILBOX, 'http_503'],
  ['no list in the answer', { 'GET /api/v1/messages': ok({ items: {} }) }, MAILBOX, 'bad_response'],
  ['a mailbox that is not linked', {}, 'platform:70', 'account_unresolved'],
  ['a link that holds no mail', {}, 'platform:9', 'empty'],
  ['a mailbox of this computer', {}, 'acc:ann@mail.example', 'empty'],
];

for (const [what, routes, accountId, expected] of failures) {
  test(`a list that cannot be read is no empty one: ${what}`, async () => {
    const { unavailable, reason, headers } = await open(routes).mail.list({ accountId });
    assert.deepEqual([unavailable ? reason : 'empty', headers], [expected, []]);
  });
}

test('a mailbox that the cloud did not know once is looked for again', async () => {
  const { asked, mail, resolved, routes } = open({ 'GET /api/v1/providers': ok({ items: [] }) });
  assert.equal(await mail.resolveProvider(MAILBOX), null);
  // Changes what the running fake answers from now on. The next line still expects false, because
  // the cached answer asks nobody.
  routes['GET /api/v1/providers'] = PROVIDERS;
  assert.equal(mail.cachedSendCapability(MAILBOX), false);
  assert.equal(await mail.resolveProvider(MAILBOX), 'google');
  assert.equal(await mail.resolveProvider(MAILBOX), 'google');
  assert.equal(mail.cachedSendCapability(MAILBOX), true);
  // Three lookups made two requests: the miss was not remembered, the hit was. The provider is
  // reported once, although it was asked for again.
  assert.deepEqual([asked.length, resolved], [2, ['platform:7 google']]);
});

test('a conversation is read whole, oldest first, and nobody else’s', async () => {
  // The list of the conversation below leaves this message out, so it can only come from the
  // request for 42 itself.
  const latest = message(42, { chat_external_id: 'c1', message_count: 3, received_at: '2030-01-07T15:00:00Z' });
  const sent = message(41, {
    chat_external_id: 'c1',
    sender: ANN,
    recipient_addresses: '"Rao, Priya" <priya@mail.example>, bo@mail.example,',
    body_html: ' \n\t',
    body_text: 'Yes.\n',
    is_read: false,
    message_id_header: '<1@mail.example>',
    attachments: [
      { id: 5, filename: 'deck.pdf', mime_type: 'application/pdf', size_bytes: 9999 },
      { id: 6, is_inline: true },
      { id: ' ' },
    ],
  });
  // The second key spells out the whole query, so it also pins down how the conversation is asked
  // for. Of its three items, 40 belongs to another mailbox and 39 to another conversation, and
  // neither may appear.
  const { mail } = open({
    'GET /api/v1/messages/42': ok(latest),
    'GET /api/v1/messages?channel_type=gmail&chat_external_id=c1&limit=200&offset=0': ok({
      items: [sent, message(40, { chat_external_id: 'c1', account_id: BUSY }), message(39, { chat_external_id: 'c2' })],
    }),
  });
  const messages = await mail.getThreadMessages({ accountId: MAILBOX, threadId: 'platform:7::msg:42' });
  assert.deepEqual(
    messages.map(({ message_id }) => message_id),
    ['platform:7::msg:41', 'platform:7::msg:42'],
  );
  // The comma inside the quoted name parts no addresses, and the one at the end adds no recipient.
  // A body of mere white space becomes null. The inline file and the one with a blank id are left
  // out.
  assert.deepEqual(messages[0], {
    message_id: 'platform:7::msg:41',
    thread_id: 'platform:7::msg:41',
    account_id: MAILBOX,
    subject: null,
    from: { display_name: null, email: ANN },
    to: [
      { display_name: 'Rao, Priya', email: 'priya@mail.example' },
      { display_name: null, email: 'bo@mail.example' },
    ],
    cc: [],
    bcc: [],
    reply_to: null,
    date: '2030-01-07T12:00:00.000Z',
    body_html: null,
    body_text: 'Yes.\n',
    inline_attachments: [],
    attachments: [
      { attachment_id: '5', filename: 'deck.pdf', mime_type: 'application/pdf', size_bytes: 9999, content_id: null },
    ],
    in_reply_to: null,
    message_id_header: '<1@mail.example>',
    list_unsubscribe: null,
    labels: ['inbox'],
    is_read: false,
    is_starred: false,
    importance: 'normal',
  });
});

/**
 * Only the first file can be offered: the second has no web address and the third no usable id.
 */
const FILES = ok({
  items: [
    { id: 5, filename: 'a.pdf', url: ' HTTPS://files.example/a ' },
    { id: 6, url: 'file:///etc/passwd' },
    { id: ' ', url: 'https://files.example/b' },
  ],
});
/**
 * `found` is what the cloud answers for message 42. `reason` is heard only when files are asked
 * for, since reading the messages just gives an empty list.
 */
const foreign: [what: string, found: FakeAnswer, threadId: string, reason: string][] = [
  ['another mailbox', ok(message(42, { account_id: BUSY })), 'platform:7::msg:42', 'not_owned'],
  ['another provider', ok(message(42, { channel_type: 'email' })), 'platform:7::msg:42', 'not_owned'],
  ['no message', ok({ id: '42' }), 'platform:7::msg:42', 'not_owned'],
  ['a message under another mailbox’s name', ok(message(42)), 'platform:9::msg:42', 'bad_thread_id'],
  ['an id that is no number', ok(message(42)), 'platform:7::msg:-3', 'bad_thread_id'],
  ['a cloud that is away', 'reset', 'platform:7::msg:42', 'network:reset'],
];

for (const [what, found, threadId, reason] of foreign) {
  test(`nothing foreign is read: ${what}`, async () => {
    const { asked, mail } = open({ 'GET /api/v1/messages/42': found, 'GET /api/v1/messages/42/attachments': FILES });
    const request = { accountId: MAILBOX, threadId };
    assert.deepEqual(await mail.getThreadMessages(request), []);
    assert.deepEqual(await mail.resolveAttachmentDownloads(request), { ok: false, reason });
    // The route for the files would have answered, so this shows that the client stopped before
    // asking for them.
    assert.ok(!asked.some((line) => line.endsWith('/attachments')));
  });
}

test('files of a message are offered only with a web address, and only in the user’s own mailbox', async () => {
  const { mail } = open({ 'GET /api/v1/messages/': ok(message(42)), 'GET /api/v1/messages/42/attachments': FILES });
  // The thread is named after the same mailbox that asks, so platform:8 is refused for its owner
  // and not for a bad name.
  const ask = (accountId: string) => mail.resolveAttachmentDownloads({ accountId, threadId: `${accountId}::msg:42` });
  const file = { id: '5', filename: 'a.pdf', mime_type: 'application/octet-stream', size_bytes: 0 };
  // The blanks around the address are gone and its capitals stay. The missing type and size are
  // filled in with defaults.
  assert.deepEqual(await ask(MAILBOX), { ok: true, downloads: [{ ...file, url: 'HTTPS://files.example/a' }] });
  assert.deepEqual(await ask('platform:8'), { ok: false, reason: 'not_owned' });
});
