/*
 * Takes one mailbox through its whole life against a mail server started for the run and an engine
 * in a child process, while the desktop and the keychain are fakes. The stages share one profile
 * folder, one supervisor and one list of engine events, and each goes on from the state that the
 * one before left, so their order matters. Before a stage waits for something that has already
 * happened once, the events are emptied, or the old ones would end the wait at once.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, test } from 'vitest';
import type { AccountsListResult } from '../../../bridge/accounts.ts';
import { IPC } from '../../../bridge/channels.ts';
import type { EngineEvent, EventOf } from '../../engine/events.ts';
import { encodeJsonFrame } from '../../engine/frames.ts';
import { type MailServer, startMailServer } from '../../../tools/mailServer.ts';
import { accountOn } from '../../../tools/sampleMailbox.ts';
import { until } from '../../../tools/until.ts';
import { spawnEngine } from '../engine/childProcess.ts';
import { EngineSupervisor } from '../engine/supervisor.ts';
import { createFakeDesktop } from '../../runtime/fakeDesktop.ts';
import { createFakeCipher } from '../secrets/fakeCipher.ts';
import { buildPersistentStore } from '../settings/persistentStore.ts';
import { SettingsStore } from '../settings/settingsStore.ts';
import { createMailAccounts } from './mailAccounts.ts';

const ENGINE = new URL('../../../engine/main.ts', import.meta.url).pathname;
const ID = 'acc:alice@localhost';
const PASSWORD = 'quite-secret-pw';
const summary = { account_id: ID, email: 'alice@localhost', display_name: 'Alice' };

let server: MailServer;

beforeAll(async () => {
  const folder = mkdtempSync(join(tmpdir(), 'accounts-server-'));
  server = await startMailServer({ folder, users: { [summary.email]: PASSWORD } });
});

afterAll(() => server.remove());

const alice = (password = PASSWORD) => accountOn(server, { email: summary.email, name: 'Alice', password });

/**
 * The recursive listing names folders too, and reading one as a file would throw.
 */
const filesIn = (folder: string) =>
  readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .map((name) => join(folder, name))
    .filter((path) => statSync(path).isFile());

test('a mailbox is checked, kept, given to every new engine, and removed without a trace', async () => {
  const userData = mkdtempSync(join(tmpdir(), 'accounts-profile-'));
  const { desktop, call } = createFakeDesktop({ userData });
  const keychain = { ...createFakeCipher(), backend: () => 'key_file' as const };
  const settings = buildPersistentStore(userData);
  const events: EngineEvent[] = [];
  const published: string[] = [];
  const withoutDrafts: string[] = [];
  const withoutCopies: string[] = [];
  let withoutPictures = 0;
  const supervisor = new EngineSupervisor({
    binaryPath: () => ENGINE,
    dbPath: join(userData, 'mail.sqlite'),
    // The engine's entry is a script, so the runtime that runs this test is started with the
    // script as its first argument.
    spawn: (program, args) => spawnEngine(process.execPath, [program, ...args]),
    log: { note: () => {}, write: () => {} },
    storeKey: {
      // Each engine gets the same key, because they follow one another on the same mail.sqlite.
      load: () => ({ ok: true }),
      bootstrapFrame: () => encodeJsonFrame({ store_key: 'ab'.repeat(32) }),
    },
    backoffBaseMs: 10,
    // `accounts` is declared further down. That works because the callback first runs after
    // `supervisor.start()`; starting earlier would reach the constant before it has a value.
    onSpawned: () => accounts.replay(),
  });
  const accounts = createMailAccounts({
    desktop: { ...desktop, keychain },
    settings,
    supervisor,
    // Events other than errors leave an empty string, so the length counts all that was published
    // while the text shows the notices alone.
    publish: (event) => published.push(event.event === 'error' ? event.message : ''),
    forgetDrafts: async (accountId) => void withoutDrafts.push(accountId),
    moveDrafts: async () => {},
    async forgetPictures() {
      withoutPictures++;
    },
    forgetCopies: (accountId) => void withoutCopies.push(accountId),
    letters: { isAnyLeaving: () => false, isAnyWaiting: () => false, forgetWaiting: () => {} },
  });
  // Looks through the whole list, so one old idle event is enough to make it true.
  const isIdle = () => events.some((event) => event.event === 'sync_status' && event.state.state === 'idle');
  accounts.registerChannels(desktop.channels);
  supervisor.onEvent((event) => events.push(event));
  supervisor.start();
  try {
    const refused = (await call(IPC.accountsAdd, alice('wrong'))) as { ok: boolean; error: string };
    assert.equal(refused.ok, false);
    // One wrong password has to be reported for both servers, not just for the first that refuses.
    assert.match(refused.error, /^Incoming mail \(IMAP\): auth — .* Outgoing mail \(SMTP\): auth — /);
    assert.deepEqual(accounts.native.list(), []);

    const answer = await call(IPC.accountsAdd, alice());
    assert.deepEqual(answer, { ok: true, summary });
    await until('it is synchronised', isIdle);

    // The next engine knows nothing until it is told.
    events.length = 0;
    published.length = 0;
    supervisor.killChild();
    await until('the next engine has synchronised it', isIdle);
    // Exactly two lines fit: the notice, then its retraction with nothing after it.
    assert.match(published.join('\n'), /^\[notice-key:.*Restoring your mailboxes.*\n\[notice-retract:[^\n]*$/);
    const list = JSON.stringify(await call(IPC.accountsList));
    assert.match(list, /"engineRead":"ok"/);
    assert.doesNotMatch(list, /quite-secret-pw|password/);

    // Somebody unlocks the keychain only after the engine has started.
    const { decryptString } = keychain;
    // Replaced on the very object that `createMailAccounts` was given, so the accounts meet the
    // lock at their next read.
    keychain.decryptString = () => {
      throw new Error('locked');
    };
    // `ids` reads the locked store and finds none, while `allIds` falls back on the running
    // engine, which was told of the mailbox before the lock.
    assert.deepEqual([accounts.ids(), await accounts.allIds()], [[], [ID]]);
    events.length = published.length = 0;
    supervisor.killChild();
    // This engine can't be given the mailbox, so no idle event is to be expected; the two
    // published events show that it is up.
    await until('the next engine runs', () => published.length === 2);
    const { accounts: readable, signIns } = (await call(IPC.accountsList)) as AccountsListResult;
    assert.deepEqual([readable, signIns], [[], 'lost']);
    // Now neither the store nor the engine knows a mailbox. An empty list would pass for "there
    // are none", so it rejects.
    await assert.rejects(accounts.allIds(), /cannot be read/);
    assert.equal(await accounts.areKnownToEngine(), false);
    keychain.decryptString = decryptString;
    // Called for its side effect: listing also tells the engine of mailboxes that have become
    // readable since it started.
    await call(IPC.accountsList);
    assert.equal(await accounts.areKnownToEngine(), true);
    await until('the mailbox that came back is synchronised', isIdle);

    // An import reaches the page's events under the number that its start was answered with.
    const source = join(userData, 'old.eml');
    writeFileSync(source, 'From: Bo <bo@x.example>\nSubject: Old letter\n\nHello\n');
    const started = (await call(IPC.accountsStartImport, ID, source)) as { requestId: number };
    const ownEvents = () => events.filter((event) => 'request_id' in event && event.request_id === started.requestId);
    await until('the import has ended', () => ownEvents().at(-1)?.event === 'task_result');
    // The last progress event comes right before the verdict, and its count of 1 is the single
    // letter in the file.
    const [counts, verdict] = ownEvents().slice(-2) as [EventOf<'import_progress'>, EventOf<'task_result'>];
    assert.deepEqual([counts.phase, counts.imported, verdict.ok], ['done', 1, true]);
    rmSync(source);

    // Without an engine the mail cannot be deleted yet, and the user is told so.
    settings.set(`view.active.${ID}`, 'inbox');
    await call(IPC.accountsSetDisplayName, ID, 'Mine');
    // The text holds the address, so a signature left behind under any key would show up in the
    // search for traces.
    const signature = { text: `Best, ${summary.email}` };
    new SettingsStore(settings).setPartial({
      signatures: { accounts: { [ID]: signature }, identities: { [summary.email]: signature } },
      lastIdentity: { [ID]: summary.email },
      accountColors: { [ID]: '#112233' },
      classicPrefs: { pinnedFolderKeys: [`${ID}::Ferries`] },
    });
    supervisor.stop();
    // The removal has to meet no engine at all, so the process must be gone first.
    await until('the engine has ended', () => supervisor.status().pid === undefined);
    const halfway = (await call(IPC.accountsRemove, ID)) as { ok: boolean; error: string };
    assert.equal(halfway.ok, false);
    assert.match(halfway.error, /still on this device, and is deleted as soon as the mail engine can do it \(/);
    // The mailbox is out of the list although its mail is still there. `engineRead` is absent
    // because no engine was asked; with one running, the same list further down has 'ok'.
    assert.deepEqual(await call(IPC.accountsList), { accounts: [] });
    events.length = 0;
    // Nobody asks for the removal again: the start runs `replay`, which takes up what is pending.
    supervisor.start();
    await until('the removal has ended', () =>
      events.some((event) => event.event === 'account_state' && event.state.state === 'removed'),
    );
    // The account id contains the address, so settings keyed by either are found.
    const traces = () =>
      filesIn(userData).filter((path) => [PASSWORD, summary.email].some((word) => readFileSync(path).includes(word)));
    await until('the settings are clean', () => traces().length === 0);
    const listing = { command: 'list_threads', account_id: ID, folder: null, limit: 10, offset: 0 } as const;
    // Asks the engine directly under the old id, since an empty account list says nothing about
    // mail left in the database.
    const left = await supervisor.sendCommand({ ...listing, request_id: supervisor.nextRequestId() });
    assert.deepEqual((left as EventOf<'thread_headers'>).headers, []);

    assert.equal(((await call(IPC.accountsAdd, alice())) as { ok: boolean }).ok, true);
    // With an engine running the removal is complete when it answers, so the traces are checked
    // below without waiting.
    assert.deepEqual(await call(IPC.accountsRemove, ID), { ok: true });
    assert.deepEqual(await call(IPC.accountsList), { accounts: [], engineRead: 'ok' });
    assert.deepEqual(traces(), []);
    // Two removals, two calls each: the one that was begun without an engine and finished later
    // counts once.
    assert.deepEqual([withoutDrafts, withoutCopies, withoutPictures], [[ID, ID], [ID, ID], 2]);
  } finally {
    // Also runs after a failed assertion, so that no engine process outlives the test.
    supervisor.stop();
    await until('the engine has ended', () => supervisor.status().pid === undefined);
  }
});
