/*
 * Drives the whole cloud mail service as a page would, through its channels, with a fake cloud, an
 * example store on disk and an engine that only records its commands. A flag that each test can
 * flip says whether this computer serves the mailbox, which decides who lists it; the form of a
 * thread's id decides who reads it. The helper start wires everything together and returns the
 * records of requests, notices, opened pages and commands, which the tests check along with the
 * answers. Routes of the cloud can be changed in the middle of a test.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, test, vi } from 'vitest';
import { PLATFORM_READ_IPC } from '../../../bridge/channels.ts';
import type { PlatformThreadPage } from '../../../bridge/cloud.ts';
import { EXAMPLE_START_MS, writeExampleStore, type ExampleThread } from '../../../tools/exampleStore.ts';
import type { ClientCommand } from '../../engine/commands.ts';
import type { EngineEvent } from '../../engine/events.ts';
import type { MessageModel } from '../../engine/mail.ts';
import { createFakeDesktop } from '../../runtime/fakeDesktop.ts';
import { LiveReaderHost } from '../reader/liveReaderHost.ts';
import { createCloudMail } from './cloudMail.ts';
import { createFakeCloud, ok, type FakeRoutes } from '../auth/fakeCloud.ts';
import { createPlatformMailClient } from './platformMailClient.ts';

const BOX = 'platform:7';
const ANN = 'ann@mail.example';
const { platformListThreads, platformGetThreadMessages, platformTriage, platformRequestSend } = PLATFORM_READ_IPC;

let folder: string;
let host: LiveReaderHost;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'cloud-mail-'));
});
afterEach(() => {
  // The store lies in the folder, so its reader is closed before the folder is removed.
  host.close();
  rmSync(folder, { recursive: true });
});

/**
 * The cloud's number and the provider's external id differ on purpose: threads are named by 42,
 * but sorting must send ext-42.
 */
const row = (id: number, rest: object = {}) => ({
  id,
  channel_type: 'gmail',
  account_id: ANN,
  external_id: `ext-${id}`,
  subject: `cloud ${id}`,
  received_at: new Date(EXAMPLE_START_MS).toISOString(),
  ...rest,
});

interface Start {
  routes?: FakeRoutes;
  threads?: ExampleThread[];
  /** SQL for what is odd about the store. */
  change?: string;
}

/**
 * The given routes are spread last and so replace the defaults of the same name.
 */
function start({ routes = {}, threads = [], change = '' }: Start = {}) {
  const rights = { html: true, send: true, triage: true };
  const cloud = createFakeCloud({
    'GET /api/v1/providers': ok({
      items: [{ id: 7, provider: 'google', account_email: ANN, mail_capabilities: rights }],
    }),
    'GET /api/v1/messages?': ok({ items: [row(42)], total: 1 }),
    'GET /api/v1/messages/42': ok(row(42, { body_text: 'from the cloud' })),
    'PATCH /api/v1/mail/triage': { status: 204 },
    ...routes,
  });
  const dbPath = join(folder, 'store.sqlite');
  // Without threads no store is written, and the path then leads to no file. That is how a test
  // gets a store that cannot be read.
  if (threads.length > 0) {
    // Threads belong to the mailbox under test unless they name another account.
    const inBox = threads.map((thread) => ({ accountId: BOX, ...thread }));
    writeExampleStore(dbPath, inBox).exec(change).close();
  }
  host = new LiveReaderHost({ env: {}, daemonDbPath: dbPath });
  const told: string[] = [];
  const opened: string[] = [];
  const commands: ClientCommand[] = [];
  // An object and not a plain value, since the service asks again through a function and tests
  // switch it midway.
  const served = { isServedHere: false };
  // Does nothing until the service subscribes; then it is replaced by the service's own listener.
  let say: (event: EngineEvent) => void = () => {};
  const mail = createCloudMail({
    cloud: createPlatformMailClient({ api: cloud.api, isOwned: () => true }),
    isServedHere: () => served.isServedHere,
    store: () => host,
    engine: {
      onEvent: (listener) => ((say = listener), () => {}),
      async sendCommand(command) {
        commands.push(command);
        return { event: 'task_result', request_id: 1, ok: true, error: null };
      },
    },
    notifications: {
      handleReadThroughArrivals(accountId, headers) {
        told.push(headers.map(({ thread_id }) => thread_id).join());
        // Recorded first, then thrown: a list must reach the page even when its notice fails.
        throw new Error(`no banner for ${accountId}`);
      },
      forgetReadThrough: () => void told.push('forgotten'),
    },
    files: { open: async ({ messageId }) => ({ ok: true, opened: true, filename: messageId }) },
    openPage: async (url) => (opened.push(url), true),
    env: {},
  });
  const { desktop, call } = createFakeDesktop({ userData: folder });
  mail.registerChannels(desktop.channels);
  // The headers shrink to their ids, and the other fields are compared strictly, so an unexpected
  // nextOffset or reason fails a test too.
  const list = async (request: object = {}) => {
    const page = (await call(platformListThreads, { accountId: BOX, ...request })) as PlatformThreadPage;
    const { headers, accountId: _, ...rest } = page;
    return { ids: headers.map(({ thread_id }) => thread_id).join(' '), ...rest };
  };
  // Wrapped in a function so that a call reaches whichever listener is set by then.
  return { ...cloud, served, told, opened, commands, call, list, say: (event: object) => say(event as EngineEvent) };
}

test('the cloud lists a mailbox until the engine has read it once, and then the Inbox of this computer does', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // The archived thread must be missing from the Inbox, which leaves a total of 3.
  const threads = [{ id: 'a' }, { id: 'old', folders: ['archive'] }, { id: 'b' }, { id: 'c', subject: 'kite' }];
  const { list, served, told, asked, say } = start({ threads });
  // A search of blanks is none, so this counts as a plain reading of the mailbox and its message
  // is announced.
  assert.deepEqual(await list({ search: '  ' }), { ids: `${BOX}::msg:42`, total: 1 });
  // The results of a search are not announced as new mail: the record below still has one entry.
  await list({ search: 'cloud' });
  assert.deepEqual(told, [`${BOX}::msg:42`]);
  // From now on the engine tells of new mail.
  say({ event: 'delta', account_id: BOX, added: [], updated: [], removed: [] });
  await list();
  assert.deepEqual(told, [`${BOX}::msg:42`, 'forgotten']);

  served.isServedHere = true;
  // Emptied here so that the last check proves that no list from this computer asked the cloud.
  asked.length = 0;
  // Two of three are shown, so the next page starts at 2; the page after it reaches the end and
  // names no offset.
  assert.deepEqual(await list({ limit: 2 }), { ids: 'a b', total: 3, isLocal: true, nextOffset: 2 });
  assert.deepEqual(await list({ limit: 2, offset: 2 }), { ids: 'c', total: 3, isLocal: true });
  assert.deepEqual(await list({ search: 'kite' }), { ids: 'c', total: 1, isLocal: true });
  // One minute before the start leaves out "a" alone. The limit that is no number is ignored
  // without spoiling the rest of the request.
  const until = new Date(EXAMPLE_START_MS - 60_000).toISOString();
  assert.deepEqual(await list({ until, limit: 'all' }), { ids: 'b c', total: 2, isLocal: true });
  assert.deepEqual([asked, told.length], [[], 2]);
});

test('a mailbox that nobody can read is no empty one', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { list, served, session, routes, told } = start();
  routes['GET /api/v1/messages?'] = { status: 503 };
  // The flag tells the page that the empty list is a failure and not an empty mailbox.
  const failed = { ids: '', total: 0, unavailable: true };
  assert.deepEqual(await list(), { ...failed, reason: 'http_503' });
  session.jwt = null;
  assert.deepEqual(await list(), { ...failed, reason: 'no_jwt' });
  // Being served here, the mailbox does not fall back to the cloud when the store fails; the
  // reason names the store.
  served.isServedHere = true;
  assert.deepEqual(await list(), { ...failed, isLocal: true, reason: 'store_unreadable' });
  assert.deepEqual(told, ['forgotten']);
});

test('a conversation is read by whoever has named it', async () => {
  const { call, served } = start({ threads: [{ id: 'here' }, { id: 'foreign', accountId: 'acc:other' }] });
  served.isServedHere = true;
  const textsOf = async (threadId: string) =>
    ((await call(platformGetThreadMessages, { accountId: BOX, threadId })) as MessageModel[]).map(
      ({ body_text }) => body_text,
    );
  // An id in the cloud's form goes to the cloud even while this computer serves the mailbox.
  assert.deepEqual(await textsOf(`${BOX}::msg:42`), ['from the cloud']);
  assert.deepEqual(await textsOf('here'), ['text of here']);
  // A thread of another account, a cloud id of another mailbox and an unknown id all give an empty
  // list, not an error and not somebody else's mail.
  assert.deepEqual(
    [await textsOf('foreign'), await textsOf('platform:8::msg:42'), await textsOf('gone')],
    [[], [], []],
  );
});

test('files that the engine lacks come from the cloud’s own list, as far as that can be had', async () => {
  const file = { id: 5, filename: 'deck.pdf', mime_type: 'application/pdf', size_bytes: 9 };
  // The store marks the thread as having files but lists none, which is the case in which the
  // cloud is asked as well.
  const { call, routes } = start({
    threads: [{ id: 'deck' }],
    change: 'UPDATE thread SET has_attachment = 1',
    routes: {
      'GET /api/v1/messages/42': ok(row(42, { message_id_header: '<deck-0@mail.example>', attachments: [file] })),
    },
  });
  const read = async () => {
    const [message] = (await call(platformGetThreadMessages, { accountId: BOX, threadId: 'deck' })) as MessageModel[];
    return [message!.body_text, message!.attachments.map((one) => `${one.filename} ${one.attachment_id}`).join()];
  };
  // The text stays the engine's, while the file's id names the cloud's message and so can be
  // opened from there.
  assert.deepEqual(await read(), ['text of deck', `deck.pdf ${BOX}::msg:42::file:5`]);
  // The two narrower routes go as well, so that listing and reading both fail. The conversation
  // must still come, just without its files.
  routes['GET /api/v1/messages'] = 'ECONNRESET';
  delete routes['GET /api/v1/messages?'];
  delete routes['GET /api/v1/messages/42'];
  assert.deepEqual(await read(), ['text of deck', '']);
});

test('what the engine has named is sorted at the cloud under its name there, found by its Message-ID', async () => {
  // Both messages share a subject, so only the Message-ID can tell them apart. The right one has
  // it without angle brackets.
  const lunch = (id: number, minutes: number, messageId: string) => {
    const received_at = new Date(EXAMPLE_START_MS + minutes * 60_000).toISOString();
    return row(id, { received_at, subject: 'Lunch', message_id_header: messageId });
  };
  // It was under way for three hours.
  const lunches = [lunch(50, 0, '<else@mail.example>'), lunch(51, 180, 'lunch-1@mail.example')];
  const { call, served, commands, bodies, asked, routes } = start({
    threads: [{ id: 'lunch', subject: 'Lunch', messages: 2 }, { id: 'only-here' }],
    routes: {
      'GET /api/v1/messages?'({ path }) {
        // Answers like a list that ends at a given time. Times in this one ISO form sort as text,
        // and the search must reach three hours past the first message to find 51.
        const until = new URL(path, 'https://cloud.example').searchParams.get('until')!;
        const items = lunches.filter(({ received_at }) => received_at <= until);
        return ok({ items, total: items.length });
      },
      'GET /api/v1/messages/50': ok(lunches[0]),
      'GET /api/v1/messages/51': ok(lunches[1]),
    },
  });
  served.isServedHere = true;
  const sort = (threadId: string, action = 'archive') => call(platformTriage, { accountId: BOX, threadId, action });
  assert.deepEqual(await sort('lunch'), { ok: true });
  // The cloud gets its own account number and the external id of the match, not the engine's name
  // for the thread. Message 50, with the same subject, is left alone.
  assert.deepEqual(bodies, [{ account_id: 7, message_id: 'ext-51', action: 'archive' }]);
  // After a successful change the engine is woken for this account.
  assert.deepEqual(commands, [{ command: 'wake_account', account_id: BOX }]);

  // Its name is known by now.
  asked.length = 0;
  // The second action must reuse the match, without another search of the list.
  await sort('lunch', 'star');
  assert.ok(!asked.some((line) => line.includes('messages?')));
  // Not found and not readable are kept apart: the first search ran and had no match, the next one
  // could not run.
  assert.deepEqual(await sort('only-here'), { ok: false, reason: 'message_not_found' });
  routes['GET /api/v1/messages?'] = 'ECONNRESET';
  assert.deepEqual(await sort('only-here'), { ok: false, reason: 'message_read_failed', detail: 'network:ECONNRESET' });
  // The list still fails at this point, so this reason shows that the action is judged before any
  // search.
  assert.deepEqual(await sort('only-here', 'delete'), { ok: false, reason: 'invalid_action' });
  // Archive and star were sent; none of the failed attempts reached the cloud.
  assert.equal(bodies.length, 2);
});

test('the user gives a permission at the provider, and at nobody else’s page', async () => {
  const { call, routes, opened } = start();
  const ask = (url: string) => {
    // Set anew for each call, so every request is answered with the page under test.
    routes['GET /api/v1/providers/google/request-permissions'] = ok({ url });
    return call(platformRequestSend, { accountId: BOX, capabilities: ['email_send', 'calendar_write'] });
  };
  const page = 'https://accounts.google.com/o/oauth2/v2/auth?state=1';
  assert.deepEqual(await ask(page), { ok: true });
  // The host merely begins with the provider's name, so comparing the start of the address would
  // let it through.
  assert.deepEqual(await ask('https://accounts.google.com.evil.example/'), { ok: false, reason: 'bad_authorize_url' });
  // The refused page must not have been opened at all.
  assert.deepEqual(opened, [page]);
});
