/*
 * Checks how rows from the device's stores, the engine and the cloud become one list, and what
 * that list says when a source is silent, stopped, failing or unreadable. Most cases build an
 * inventory with open(), change its sources object between calls and compare the short form that
 * its list() gives. State runs on within a test, so the order of steps matters: the cloud rows
 * remembered after a failure come from an earlier successful read. A restart is played by a second
 * open() over the same settings. The last tests leave the inventory aside and drive the store of
 * times and the engine port directly.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { AccountRow } from '../../../bridge/accounts.ts';
import type { EngineEvent, SyncState } from '../../engine/events.ts';
import type { EngineEventListener } from '../engine/eventFeed.ts';
import type { SupervisorStatus } from '../engine/supervisor.ts';
import { MemoryStore } from '../settings/persistentStore.ts';
import { accountOf, createFakeStore } from './fakeAccounts.ts';
import { engineNotice, engineRecoveredMessage, storeKeyUnavailableMessage } from '../../engine/notices.ts';
import { buildEngineInventoryPort, createAccountInventory, type PlatformListResult } from './inventory.ts';
import { unionInventoryRows } from './inventoryUnion.ts';
import { FIRST_SYNC_STORE_KEY, LastSyncedStore } from './lastSynced.ts';
import { StandaloneAccountStore } from './standaloneStore.ts';

const row = (account_id: string, fields: Partial<AccountRow> = {}): AccountRow => ({
  account_id,
  email: 'ada@mail.example',
  display_name: null,
  ...fields,
});
const CLOUD = row('platform:7', { source: 'platform', capabilities: { send: true } });

/**
 * Groups stand in the order in which the inventory passes them, which decides ties. In the last
 * case both rows for "a" say equally much, so the first stays, while the later row for "b" also
 * has a route and wins.
 */
const merges: { name: string; groups: Parameters<typeof unionInventoryRows>[0]; rows: AccountRow[] }[] = [
  {
    name: 'the cloud tags the engine’s copy of its mailbox; the newest time and every field survive',
    groups: [
      { source: 'engine', rows: [row('platform:7', { last_synced_at_ms: 9, kind: 'shared' })] },
      { source: 'platform', rows: [{ ...CLOUD, last_synced_at_ms: 5, stale: true }, CLOUD] },
    ],
    rows: [{ ...CLOUD, kind: 'shared', last_synced_at_ms: 9, stale: true, provenance: ['engine', 'platform'] }],
  },
  {
    name: 'no other id becomes a cloud mailbox, whoever claims it',
    groups: [
      { source: 'native', rows: [row('acc-1', { source: 'local', display_name: 'Ada', writable: true })] },
      { source: 'engine', rows: [row('platform:99'), row('platform:99')] },
      { source: 'platform', rows: [row('acc-1', { source: 'platform', display_name: 'Cloud' })] },
    ],
    rows: [
      row('acc-1', { source: 'local', display_name: 'Ada', writable: true, provenance: ['native', 'platform'] }),
      row('platform:99', { source: 'local', provenance: ['engine'] }),
    ],
  },
  {
    name: 'the row that says more wins, at a tie the first',
    groups: [
      { source: 'native', rows: [row('a', { display_name: 'First' }), row('b', { display_name: 'First' })] },
      {
        source: 'engine',
        rows: [row('a', { display_name: 'Later' }), row('b', { display_name: 'More', route: 'engine' })],
      },
    ],
    rows: [
      row('a', { display_name: 'First', source: 'local', provenance: ['native', 'engine'] }),
      row('b', { display_name: 'More', route: 'engine', source: 'local', provenance: ['native', 'engine'] }),
    ],
  },
];

for (const { name, groups, rows } of merges) {
  test(name, () => assert.deepEqual(unionInventoryRows(groups), rows));
}

/** An inventory over sources that the test changes as it goes. */
function open({ accounts = [accountOf('ada')], settings = new MemoryStore(), keepsFirstSyncs = false } = {}) {
  // Read anew at each call, so a test may assign to a field between two lists. A "silent" source
  // returns a promise that never settles; a "stopped" engine is not asked at all.
  const sources = {
    engine: [] as AccountRow[] | 'silent' | 'stopped',
    cloud: { ok: true, accounts: [CLOUD] } as PlatformListResult | Error | 'silent',
    isVisible: true as unknown,
    standaloneFails: false,
  };
  const hidden = new Map<string, { replacedBy: string }>();
  const standalone = new StandaloneAccountStore(new MemoryStore());
  // Replaced when the inventory subscribes during its creation; sync() then speaks through the
  // inventory's own listener.
  let tell: EngineEventListener = () => {};
  // Holds the rows of the last good cloud read, which the inventory falls back on, marked as
  // stale, when a later read fails.
  let known: AccountRow[] = [];
  let nowMs = 1000;
  const inventory = createAccountInventory({
    store: createFakeStore(...accounts).store,
    standalone: {
      list() {
        if (sources.standaloneFails) throw new Error('unreadable');
        return standalone.list();
      },
    },
    engine: {
      available: () => sources.engine !== 'stopped',
      nextRequestId: () => 1,
      onEvent: (listener) => ((tell = listener), () => {}),
      async sendCommand() {
        // Only the inventory's own limit of 20 ms ends this wait.
        if (typeof sources.engine === 'string') return new Promise(() => {});
        return { event: 'accounts', request_id: 1, accounts: sources.engine };
      },
    },
    platform: {
      async listResult() {
        if (sources.cloud instanceof Error) throw sources.cloud;
        if (sources.cloud === 'silent') return new Promise(() => {});
        if (sources.cloud.ok) known = sources.cloud.accounts;
        return sources.cloud;
      },
      known: () => known,
    },
    isPlatformVisible: () => sources.isVisible,
    // Stands for a mailbox that was removed here while the engine still reports it.
    isBeingRemoved: (id) => id === 'acc:gone',
    exclusions: {
      list: () => [...hidden.values()],
      has: (id) => hidden.has(id),
      // Map.set returns the map, so has() gives true, as for an exclusion that was kept.
      add: (id, replacedBy) => hidden.set(id, { replacedBy }).has(id),
      releaseReplacedBy: (id) => hidden.forEach((record, key) => record.replacedBy === id && hidden.delete(key)),
    },
    lastSynced: new LastSyncedStore(settings),
    ...(keepsFirstSyncs && { firstSyncs: new LastSyncedStore(settings, FIRST_SYNC_STORE_KEY) }),
    longestReadMs: 20,
    // Each reading of the clock is one higher than the last, beginning at 1000, so a time in an
    // assertion tells which reading it came from.
    now: () => nowMs++,
  });
  return {
    inventory,
    sources,
    standalone,
    sync: (state: SyncState, account_id = 'acc:ada@mail.example') => tell({ event: 'sync_status', account_id, state }),
    /** Each row as "id", with "old" after one that is only remembered, then how the reads went. */
    async list() {
      const { accounts: rows, engineRead, platformRead } = await inventory.list();
      const ids = rows.map(({ account_id, stale }) => account_id.replace(/@.*/, '') + (stale ? ' old' : ''));
      // A read that was not attempted leaves undefined in its place, which differs from "failed".
      return [ids.join(', '), engineRead, platformRead];
    },
    age: async (id = 'acc:ada@mail.example') =>
      (await inventory.list()).accounts.find(({ account_id }) => account_id === id)?.last_synced_at_ms,
  };
}

test('a removed mailbox does not come back because the engine still holds it', async () => {
  const { list, sources } = open();
  sources.engine = [row('acc:gone'), row('acc:eve')];
  assert.deepEqual(await list(), ['acc:ada, acc:eve, platform:7', 'ok', 'ok']);
});

test('a source that fails takes no row of another with it and is never read as empty', async () => {
  const { inventory, list, sources, standalone } = open();
  standalone.put({ accountId: 'acc:gil', email: 'gil@work.example', displayName: null, provider: 'google' });
  assert.deepEqual(await list(), ['acc:ada, acc:gil, platform:7', 'ok', 'ok']);
  sources.engine = 'silent';
  // The cloud's row stays because the list before this one read it successfully; it now carries
  // the mark of a remembered row.
  sources.cloud = { ok: false, reason: 'http', detail: 'http_503' };
  assert.deepEqual(await list(), ['acc:ada, acc:gil, platform:7 old', 'failed', 'failed']);
  // This read of the cloud fails too, so the address comes from the remembered rows.
  assert.equal(await inventory.platformRowEmail('platform:7'), 'ada@mail.example');
  sources.cloud = 'silent';
  assert.deepEqual(await list(), ['acc:ada, acc:gil, platform:7 old', 'failed', 'failed']);
  // Three sources go at once. The stopped engine leaves no verdict, a missing token reads as
  // signed out rather than failed, and the standalone store takes only its own acc:gil with it.
  sources.engine = 'stopped';
  sources.cloud = { ok: false, reason: 'no_jwt', detail: 'signed out' };
  sources.standaloneFails = true;
  assert.deepEqual(await list(), ['acc:ada, platform:7 old', undefined, 'signed_out']);
  sources.engine = [row('platform:7')];
  // Only the value true shows the cloud, so "yes" hides it and it isn't read. The engine's copy of
  // platform:7 goes as well, because an id of that shape is listed only when the cloud's rows hold
  // it.
  sources.isVisible = 'yes';
  assert.deepEqual(await list(), ['acc:ada', 'ok', undefined]);

  // With no account on the device and no earlier cloud read there is nothing to show, so the
  // failure is thrown instead of returned as an empty list. A cloud that answers with no accounts
  // does give an empty list.
  const empty = open({ accounts: [] });
  empty.sources.cloud = new Error('http_503');
  await assert.rejects(empty.list(), /http_503/);
  empty.sources.cloud = { ok: true, accounts: [] };
  assert.deepEqual(await empty.list(), ['', 'ok', 'ok']);
});

test('a list tells that mailboxes are missing because they cannot be decrypted', async () => {
  const { store, cipher } = createFakeStore(accountOf('ada'));
  const standalone = new StandaloneAccountStore(new MemoryStore());
  // A cloud that is away has nothing to say about them.
  const platform = { listResult: () => Promise.reject(new Error('offline')), known: () => [] };
  // The credential store also serves as signIns, since it has the unreadable() that the inventory
  // asks for. No engine is passed, so the answers below have no engineRead.
  const { list } = createAccountInventory({ store, standalone, signIns: store, platform });
  const { key } = cipher;
  // With another key the file can't be decrypted. The list is empty and the cloud failed, yet
  // nothing is thrown, because unreadable sign-ins are reported in the answer itself.
  cipher.key = 'another';
  assert.deepEqual(await list(), { accounts: [], platformRead: 'failed', signIns: 'lost' });
  cipher.isAvailable = false;
  assert.deepEqual(await list(), { accounts: [], platformRead: 'failed', signIns: 'locked' });
  standalone.put({ accountId: 'acc:gil', email: 'gil@work.example', displayName: null, provider: 'google' });
  // The standalone account is kept without the cipher, so it is listed while the keychain is
  // locked.
  assert.equal((await list()).accounts.length, 1);
  // The old key makes the untouched file readable again: acc:ada joins acc:gil, and the notice is
  // gone.
  Object.assign(cipher, { key, isAvailable: true });
  const { accounts, signIns } = await list();
  assert.deepEqual([accounts.length, signIns], [2, undefined]);
});

test('a shared mailbox is listed under its own address, not under that of whoever opens it', async () => {
  const { inventory, sources, standalone } = open({ accounts: [] });
  const [accountId, mailboxAddress] = ['acc:gil@work.example::team@work.example', 'team@work.example'];
  standalone.put({ accountId, email: 'gil@work.example', displayName: null, provider: 'm365', mailboxAddress });
  for (const engine of ['stopped', [row(accountId)]] as const) {
    sources.engine = engine as typeof sources.engine;
    const listed = (await inventory.list()).accounts.find((account) => account.account_id === accountId);
    assert.equal(listed?.email, mailboxAddress);
  }
});

test('a hidden cloud mailbox comes back only when the account in its place is surely gone', async () => {
  const { inventory, list, sources } = open();
  sources.engine = [row('acc:twin')];
  assert.equal(inventory.recordExclusion('platform:7', 'acc:twin'), true);
  assert.deepEqual(await list(), ['acc:ada, acc:twin', 'ok', 'ok']);
  // The twin leaves the list because the engine is silent, but that doesn't prove it gone, so
  // platform:7 stays hidden.
  sources.engine = 'silent';
  assert.deepEqual(await list(), ['acc:ada', 'failed', 'ok']);
  // Now the engine answers, and nobody holds the twin. The exclusion is released before the
  // cloud's rows are filtered, so the mailbox is back in this very list.
  sources.engine = [];
  assert.deepEqual(await list(), ['acc:ada, platform:7', 'ok', 'ok']);
});

test('an account shows when it was last in step, also after a restart, and never an invented time', async () => {
  const settings = new MemoryStore();
  const first = open({ settings });
  // None of these states shows that any mail has come across, so the age must stay undefined.
  for (const state of [
    { state: 'connecting' },
    { state: 'syncing', progress: null },
    { state: 'syncing', progress: 0 },
    { state: 'error' },
  ] as const) {
    first.sync(state);
  }
  assert.equal(await first.age(), undefined);
  first.sync({ state: 'syncing', progress: 0.4 });
  first.sync({ state: 'idle' });
  // Gives the cloud mailbox a time of its own, 1002, which is carried over further down.
  first.sync({ state: 'idle' }, 'platform:7');
  assert.equal(await first.age(), 1001);

  // Only the settings are shared with the first inventory, so the 1001 must have been read from
  // them.
  const next = open({ settings });
  assert.equal(await next.age(), 1001);
  next.inventory.carryLastSynced('platform:7', 'acc:ada@mail.example');
  // The 1002 is the time that the first inventory noted for platform:7; the clock of this one
  // starts at 1000 again. Carrying takes the time away from the old id.
  assert.deepEqual([await next.age('platform:7'), await next.age()], [undefined, 1002]);
  // A second carry finds nothing under the old id and must not wipe the time already moved.
  next.inventory.carryLastSynced('platform:7', 'acc:ada@mail.example');
  assert.equal(await next.age(), 1002);
  next.inventory.forgetLastSynced('acc:ada@mail.example');
  // A third inventory over the same settings shows that the time was also forgotten there, not
  // just in memory.
  assert.equal(await open({ settings }).age(), undefined);
});

test('a first synchronisation that was broken off is still one after a restart, until one comes to its end', async () => {
  const settings = new MemoryStore();
  const isFirst = async ({ inventory }: ReturnType<typeof open>) =>
    (await inventory.list()).accounts.find(({ account_id }) => account_id === 'acc:ada@mail.example')?.is_first_sync;
  const first = open({ settings, keepsFirstSyncs: true });
  // Progress is made but "idle" is never reached, so the first synchronisation counts as broken
  // off.
  for (const state of ['connecting', 'syncing', 'error'] as const) first.sync({ state, progress: 0.4 });
  assert.equal(await isFirst(first), true);
  const next = open({ settings, keepsFirstSyncs: true });
  assert.equal(await isFirst(next), true);
  // Reaching "idle" ends it for good; connecting again afterwards doesn't make it a first one.
  for (const state of ['syncing', 'idle', 'connecting'] as const) next.sync({ state });
  assert.equal(await isFirst(next), undefined);
  // An engine that starts over makes it a first synchronisation again, and the old time goes with
  // it.
  next.sync({ state: 'connecting', starts_over: true });
  assert.deepEqual([await isFirst(next), await next.age()], [true, undefined]);
});

test('a settings file that cannot be read for a moment costs no account its time', () => {
  const settings = new MemoryStore();
  let isBroken = false;
  // Passes everything on to the real settings, except that reading can be made to throw.
  const store = new LastSyncedStore({
    get(key, fallback) {
      if (isBroken) throw new Error('busy');
      return settings.get(key, fallback);
    },
    set: (key, value) => settings.set(key, value),
    delete: (key) => settings.delete(key),
  });
  assert.deepEqual([store.set(' a ', 1), store.set('b', 2)], [true, true]);
  isBroken = true;
  // Writing after a failed read would replace the record and lose "a" and "b", so the store
  // refuses.
  assert.equal(store.set('c', 3), false);
  store.delete('a');
  isBroken = false;
  // Once reading works again "c" is kept, while a time that is no number and a blank id are
  // refused.
  assert.deepEqual([store.set('c', 3), store.set('d', NaN), store.set(' ', 4)], [true, false, false]);
  // The id " a " was trimmed on its way in, and the deletion tried during the failure removed
  // nothing.
  assert.deepEqual(settings.get('accountLastSynced.v1', null), { a: 1, b: 2, c: 3 });
  // Text, a negative number and an object are no times. "toString" checks that a name every object
  // inherits isn't taken for an entry.
  settings.set('accountLastSynced.v1', { a: 'yesterday', b: -5, c: {} });
  assert.deepEqual(
    ['a', 'b', 'c', 'toString'].map((id) => store.get(id)),
    [null, null, null, null],
  );
});

test('an engine that has not said a word yet is not waited for', () => {
  let speak = (_event: EngineEvent) => {};
  const port = buildEngineInventoryPort({
    nextRequestId: () => 1,
    onEvent: (listener) => {
      speak = listener;
      return () => {};
    },
    sendCommand: () => new Promise(() => {}),
    status: () => ({ phase: 'running' }) as SupervisorStatus,
  });
  const before = port.available();
  // Any event will do, even one that has nothing to do with accounts; the phase was "running" all
  // along.
  speak({ event: 'task_result', request_id: 1, ok: true, error: null });
  assert.deepEqual([before, port.available()], [false, true]);
});

test('whoever asks an engine that is gone for good learns why, until it is back', async () => {
  let speak = (_event: EngineEvent) => {};
  const port = buildEngineInventoryPort({
    nextRequestId: () => 1,
    onEvent: (listener) => {
      speak = listener;
      return () => {};
    },
    sendCommand: async () => Promise.reject(new Error('engine not running (phase=failed)')),
    status: () => ({ phase: 'failed' }) as SupervisorStatus,
  });
  const ask = () => port.sendCommand({ command: 'list_accounts', request_id: 1 });
  // This notice is what the port remembers as the reason, and later failures are reported in its
  // words.
  speak(engineNotice(storeKeyUnavailableMessage('key-missing')));
  await assert.rejects(ask, /^Error: Tavren Mail can't unlock your local mailbox\..* Erase all local mail data/);
  speak(engineNotice(engineRecoveredMessage()));
  // After the recovery notice the reason is forgotten, though commands still fail here. The
  // anchored pattern also shows that the supervisor's own text with its phase doesn't get through.
  await assert.rejects(ask, /^Error: The mail engine did not answer$/);
});
