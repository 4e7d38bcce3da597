/*
 * Calls the reader's channels through a fake desktop, with a small example store on disk and a
 * made-up engine behind them. Two tables drive most of it: one pairs bad requests with the start
 * of the refusal, the other pairs engine events with the answer or error that has to come of them.
 * The host, the engine variable and the request counter are shared by the tests. Their order
 * matters, since the refusals expect that no engine has been set yet, and the last test sets one.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, test } from 'vitest';
import { IPC } from '../../../bridge/channels.ts';
import { EXAMPLE_ACCOUNT as ADA, writeExampleStore } from '../../../tools/exampleStore.ts';
import type { EngineEvent } from '../../engine/events.ts';
import { createFakeDesktop } from '../../runtime/fakeDesktop.ts';
import { registerEngineReadChannels, registerReaderChannels } from './channels.ts';
import type { EngineReadPort } from './engineReads.ts';
import { LiveReaderHost } from './liveReaderHost.ts';

/**
 * Made while the module loads, because the fake desktop needs it as its user data folder before
 * any hook has run.
 */
const folder = mkdtempSync(join(tmpdir(), 'tavren-channels-'));
const { desktop, call } = createFakeDesktop({ userData: folder });
let host: LiveReaderHost;
/**
 * Undefined until the last test assigns it. The `no live engine running` row among the refusals
 * relies on that.
 */
let engine: EngineReadPort | undefined;
/**
 * Counts the request ids handed out, so that the last test can tell how often the channels turned
 * to the engine.
 */
let asked = 0;

beforeAll(() => {
  const dbPath = join(folder, 'store.sqlite');
  // The store is written and closed before the host is given its path. It holds two threads, of
  // which only `one` is unread, and the counts expected below follow from that.
  writeExampleStore(dbPath, [{ id: 'one', isUnread: true }, { id: 'two' }]).close();
  host = new LiveReaderHost({ env: {}, daemonDbPath: dbPath });
  registerReaderChannels(desktop.channels, host);
  // Hands over a function and not the engine itself, so a port assigned later is found without
  // registering the channels again.
  registerEngineReadChannels(desktop.channels, () => engine);
});
afterAll(() => {
  // The host goes first, because some systems do not let a file be removed while it is open.
  host.close();
  rmSync(folder, { recursive: true });
});

const scope = { accountId: ADA, folder: 'inbox' };
/**
 * A request that is in order. Most rows for `listThreads` spoil one part of it, so that the
 * refusal can only come from that part.
 */
const page = { ...scope, limit: 10, offset: 0 };
/**
 * Each reason is only the beginning of the message, so the rest of the wording may change. Two
 * rows stand just past a limit: 65 account ids and 501 thread ids are refused.
 */
const refusals: [channel: string, input: unknown, reason: string][] = [
  [IPC.listThreads, null, 'list-threads: malformed request'],
  [IPC.listThreads, { ...page, accountId: '' }, 'list-threads: non-empty accountId required'],
  [IPC.listThreads, { accountId: ADA, limit: 1, offset: 0 }, 'list-threads: folder must be a string or null'],
  [IPC.listThreads, { ...page, accountIds: [1] }, 'list-threads: accountIds'],
  [IPC.listThreads, { ...page, accountIds: Array(65).fill(ADA) }, 'list-threads: accountIds'],
  [IPC.listThreads, { ...page, folder: null, view: 'nope' }, 'list-threads: unknown view'],
  [IPC.listThreads, { ...page, view: 'starred' }, 'list-threads: a view request must not also name a folder'],
  [IPC.listThreads, { ...page, folder: null, accountIds: ['a', 'b'] }, 'list-threads: a multi-account request needs'],
  [IPC.listThreads, { ...page, filter: 'size' }, 'list-threads: unknown filter'],
  [IPC.listThreads, { ...page, sort: 'size' }, 'list-threads: unknown sort'],
  [IPC.listThreads, scope, 'list-threads: numeric limit + offset required'],
  [IPC.countThreads, { ...scope, vipEmails: 'x' }, 'count-threads: vipEmails'],
  [IPC.countThreads, { ...scope, folder: null, view: 'snoozed' }, 'Snoozed view needs the engine snooze list'],
  [IPC.getThreadMessages, '', 'tavren:live:get-thread-messages requires a non-empty threadId'],
  [IPC.search, { accountId: ADA }, 'search: query string required'],
  [IPC.search, { accountId: ADA, query: '', folder: 3 }, 'search: folder must be a string or null'],
  [IPC.threadIdsMatching, { accountId: ADA }, 'thread-ids-matching: non-empty folder required'],
  [IPC.threadIdsMatching, { ...scope, kind: 'bogus' }, 'thread-ids-matching: kind must be'],
  [IPC.threadIdsMatching, { ...scope, kind: 'sender', key: 42 }, 'thread-ids-matching: key string required'],
  [IPC.threadRefs, { accountId: ADA, threadIds: Array(501).fill('one') }, 'thread-refs: threadIds must be'],
  [IPC.threadRefs, { accountId: ADA }, 'thread-refs: threadIds must be'],
  [IPC.getThread, { threadId: '' }, 'get-thread: non-empty threadId required'],
  [IPC.getThread, { threadId: 'one', accountId: ' ' }, 'get-thread: accountId must be a non-empty string when given'],
  [IPC.folderDiscoveryForAccount, '', 'folder-discovery-for-account: non-empty accountId required'],
  [IPC.listSnoozed, { id: ADA }, 'list-snoozed: non-empty accountId required'],
  [IPC.listLabelCatalog, ADA, 'list-label-catalog: no live engine running'],
];

test('refuses a request of the wrong shape with its reason', async () => {
  for (const [channel, input, reason] of refusals) {
    // The reason is passed a second time as the assertion's own message, so a failing row can be
    // told from the others in the loop.
    await assert.rejects(call(channel, input), (error: Error) => error.message.startsWith(reason), reason);
  }
});

test('answers from the store', async () => {
  // A huge limit is no error and gives the two threads there are. The negative one below gives an
  // empty list, and is not refused either.
  assert.equal(((await call(IPC.listThreads, { ...page, limit: 1_000_000 })) as unknown[]).length, 2);
  assert.deepEqual(await call(IPC.listThreads, { ...page, limit: -1 }), []);
  assert.equal(await call(IPC.countThreads, { ...scope, filter: 'unread' }), 1);
  // The thread exists, but under another account. Naming the wrong account gives null, and not the
  // thread.
  assert.equal(await call(IPC.getThread, { threadId: 'one', accountId: 'acc:other' }), null);
  // Blank ids on these two channels get an empty answer, whereas `folderDiscoveryForAccount`
  // refuses them.
  assert.deepEqual(await call(IPC.viewCountsForAccount, ' '), []);
  assert.equal(await call(IPC.getInitialPageForAccount, ''), null);
});

/**
 * The cast lets the rows hold events that the type would not allow, such as ones with missing
 * fields.
 */
const reply = (event: object) => event as EngineEvent;
const items = (...list: object[]) => reply({ event: 'snoozed', request_id: 1, items: list });
const catalog = (fields: object) => reply({ event: 'label_catalog', request_id: 1, ...fields });
/**
 * A pattern as the answer means that the call has to fail. It is matched against the error as
 * text, which is why some patterns begin with `Error:`. Anything else is compared in depth, so the
 * `color` that the engine sent has to be gone from the label.
 */
const answers: [channel: string, event: EngineEvent, answer: unknown][] = [
  [IPC.listSnoozed, items({ message_id: 'm', wake_ms: 5 }), [{ messageId: 'm', wakeMs: 5 }]],
  [IPC.listSnoozed, items(), []],
  [IPC.listSnoozed, items({ message_id: 'm', wake_ms: 5 }, { message_id: '', wake_ms: 5 }), /malformed item/],
  [IPC.listSnoozed, reply({ event: 'snoozed', items: [], error: 'unknown account' }), /^Error: unknown account$/],
  [IPC.listSnoozed, reply({ event: 'task_result', ok: false, error: 'bad command' }), /^Error: bad command$/],
  [IPC.listSnoozed, reply({ event: 'task_result', ok: false, error: ' ' }), /engine rejected list_snoozed/],
  [IPC.listSnoozed, reply({ event: 'error', message: 'engine crashed' }), /^Error: engine crashed$/],
  [IPC.listSnoozed, reply({ event: 'accounts' }), /list_snoozed: unexpected engine response 'accounts'/],
  [
    IPC.listLabelCatalog,
    catalog({ catalog: { kind: 'gmail', labels: [{ id: 'L1', name: 'Trips', color: 'red' }] } }),
    { kind: 'gmail', labels: [{ id: 'L1', name: 'Trips' }] },
  ],
  [IPC.listLabelCatalog, catalog({}), /carried no catalog/],
  [IPC.listLabelCatalog, catalog({ catalog: { kind: 'folders', labels: [] } }), /malformed catalog/],
  [IPC.listLabelCatalog, catalog({ catalog: { kind: 'none', labels: [{ id: '' }] } }), /malformed label/],
];

test('takes from the engine a whole answer or none', async () => {
  for (const [channel, event, answer] of answers) {
    // Each row gets a port of its own that gives the row's event to whatever command is sent. The
    // counter is shared by all of them.
    engine = { nextRequestId: () => ++asked, sendCommand: async () => event };
    if (answer instanceof RegExp) await assert.rejects(call(channel, ADA), answer);
    else assert.deepEqual(await call(channel, ADA), answer);
  }
  // One request id for each row, the failing ones included: 12 rows, 12 ids. A channel that asked
  // twice, or gave up before asking, would show here.
  assert.equal(asked, answers.length);
});
