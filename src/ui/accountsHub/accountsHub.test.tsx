// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { setTimeout as sleep } from 'node:timers/promises';
import { act, cleanup, render, screen } from '@testing-library/react';
import { StrictMode } from 'react';
import { afterEach, test } from 'vitest';
import { IPC } from '../../../bridge/channels.ts';
import type { SettingsPatch } from '../../../bridge/settings.ts';
import type { EngineEvent, SyncState } from '../../engine/events.ts';
import { SETTINGS_DEFAULTS } from '../../shared/settings/settingsFields.ts';
import { installTestBridge } from '../testBridge.ts';
import { accountAccentColor } from './accountLooks.ts';
import { resolveAccountRoute } from './accountRoutes.ts';
import { accountsHub, useAccounts } from './accountsHub.ts';
import { createCapabilityStore } from './providerCapabilities.ts';

/** Long enough for the main process to answer, and for the hub to close after its last view. */
const settled = () => act(() => sleep(5));

// Unmounting only queues the hub's closing: a microtask drops openHub once holders is back at
// zero. The wait lets that run, so that the next test builds a hub on its own bridge.
afterEach(async () => {
  cleanup();
  await settled();
});

function View({ name }: { name: string }) {
  const { accounts, activeAccountId, accountStatuses, accountsLoadState } = useAccounts();
  const lines = accounts.map(({ accountId, displayName }) => {
    const mark = accountId === activeAccountId ? '*' : '';
    return `${mark}${displayName}: ${accountStatuses.get(accountId)?.kind ?? 'unheard'}`;
  });
  // An empty list joins to '', so the kind of the load state is shown in its place.
  return <p data-testid={name}>{lines.join(', ') || accountsLoadState.kind}</p>;
}

const shown = (name: string) => screen.getByTestId(name).textContent;

/**
 * listed only swaps the rows that the next answer carries and tells nobody, so a test has to
 * refresh the hub before a view shows them.
 */
function openPage(answers: Parameters<typeof installTestBridge>[0] = {}) {
  const calls: string[] = [];
  let rows = ['ada', 'bob'].map((name) => ({ account_id: name, email: `${name}@x.example`, display_name: name }));
  const { push } = installTestBridge({
    async [IPC.accountsList]() {
      calls.push('list');
      // Keeps the answer behind events that a test emits right after rendering, yet within the 5
      // ms of settled.
      await sleep(1);
      return { accounts: rows, engineRead: 'ok' };
    },
    // Here before the list.
    [IPC.accountsGetDisplayNameOverrides]: () => ({}),
    [IPC.accountsSetDisplayName]: (accountId: string, name: string) => ({ [accountId]: name }),
    ...answers,
  });
  const emit = (event: EngineEvent) => act(() => push(IPC.engineEvent, event));
  return {
    calls,
    emit,
    report: (accountId: string, state: SyncState) => emit({ event: 'sync_status', account_id: accountId, state }),
    listed: (names: string[]) => {
      rows = names.map((name) => ({ account_id: name, email: `${name}@x.example`, display_name: name }));
    },
  };
}

test('all views share one hub: one list, one active account, the same names and the same health', async () => {
  const { calls, report, emit, listed } = openPage();
  const first = (
    <StrictMode>
      <View name="one" />
    </StrictMode>
  );
  const { rerender } = render(first);
  // Heard before the list arrives, and told only once.
  const summary = { account_id: 'bob', email: 'bob@x.example', display_name: 'bob' };
  // Bob is known before ada here, while the hub is still loading. An active account that nobody
  // chose is not kept in that state, so the star goes to ada, the first of the list, once it
  // arrives.
  emit({ event: 'account_state', account_id: 'bob', state: { state: 'updated', summary } });
  report('bob', { state: 'error', message: 'authentication failed' });
  await settled();
  assert.equal(shown('one'), '*ada: unheard, bob: auth_expired');

  rerender(
    <StrictMode>
      <View name="one" />
      <View name="late" />
    </StrictMode>,
  );
  act(() => accountsHub.setActiveAccount('nobody'));
  act(() => accountsHub.setActiveAccount('bob'));
  await act(() => accountsHub.renameAccount('ada', 'Countess'));
  assert.deepEqual([shown('one'), shown('late')], Array(2).fill('Countess: unheard, *bob: auth_expired'));
  // StrictMode mounts, unmounts and mounts again, but holders is above zero by the time the queued
  // closing looks. The late view joins the open hub, so there is no second list either.
  assert.deepEqual(calls, ['list']);

  emit({ event: 'account_state', account_id: 'bob', state: { state: 'removed' } });
  assert.equal(shown('late'), '*Countess: unheard');
  listed(['ada', 'bob']);
  await act(() => accountsHub.refreshAccounts());
  // Bob comes back with neither the star, which fell to the first account when he was removed, nor
  // his old auth_expired.
  assert.equal(shown('one'), '*Countess: unheard, bob: unheard');
});

test('mailboxes that are added get a colour that no other one has, and those that were there keep theirs', async () => {
  let settings = SETTINGS_DEFAULTS;
  const { listed } = openPage({
    [IPC.settingsGetAll]: () => settings,
    [IPC.settingsSet]: (patch: SettingsPatch) => (settings = { ...settings, ...patch }),
  });
  // Ada and bob arrive while the hub is still loading, and colorNew runs only if the state before
  // was ready. The first list therefore stores no colours.
  render(<View name="one" />);
  await settled();
  // As many as there are colours.
  const names = ['ada', 'bob', 'c', 'd', 'e', 'f', 'g', 'h'];
  listed(names);
  await act(() => accountsHub.refreshAccounts());
  // republishAccounts doesn't wait for colorNew, which reads the settings again before it saves,
  // so the refresh alone doesn't mean that the colours are stored.
  await settled();
  assert.equal(new Set(names.map((name) => accountAccentColor(name))).size, names.length);
  // Two stored colours are enough to tell all eight apart: the other six go by the colour they
  // have without an override.
  assert.deepEqual(Object.keys(settings.accountColors), ['e', 'f']);
});

test('an outage does not come and go with each attempt to connect', async () => {
  const { report } = openPage();
  render(<View name="one" />);
  await settled();
  const kinds = (
    [
      { state: 'error', message: 'offline: connection refused' },
      { state: 'connecting' },
      { state: 'offline' },
      { state: 'connecting' },
      { state: 'syncing', progress: null },
      { state: 'idle' },
    ] satisfies SyncState[]
  ).map((state) => {
    report('ada', state);
    return shown('one')?.match(/ada: (\w+)/)?.[1];
  });
  // Both attempts to connect still read as offline. Only syncing, which needs a working
  // connection, ends the outage, and idle then counts as connected.
  assert.deepEqual(kinds, ['offline', 'offline', 'offline', 'offline', 'syncing', 'connected']);
});

test('without a main process the list is unreadable, not empty, and nothing can be renamed', async () => {
  Object.assign(globalThis, { tavren: undefined });
  render(<View name="one" />);
  // No wait is needed: without a bridge or a store the hub sets BRIDGE_UNAVAILABLE while it is
  // being built.
  assert.equal(shown('one'), 'failed');
  cleanup();
  await settled();
  await assert.rejects(accountsHub.renameAccount('ada', 'Ada'), /isn’t available/);
});

test('what is known best decides where an account is read and whether it may be changed', () => {
  const cloud = { accountId: 'platform:7', source: 'platform', capabilities: { send: true } };
  const read = { route: 'platform', writable: false };
  // Each case holds an account, the routes and the result. An entry in the routes beats the
  // account's own fields, but one without writable is passed over whole. Words that are no route
  // and a writable that is no boolean don't count either: source and capabilities decide then, and
  // an account with neither belongs to the engine and is writable.
  const cases: [unknown, Record<string, unknown> | null, object][] = [
    [{ ...cloud, route: 'engine', writable: true }, { 'platform:7': read }, read],
    [cloud, { 'platform:7': { route: 'engine' } }, { route: 'platform', writable: true }],
    [{ ...cloud, capabilities: undefined, writable: 'yes', route: 'nowhere' }, null, read],
    [{ account_id: 'acc:a' }, null, { route: 'engine', writable: true }],
  ];
  for (const [account, routes, expected] of cases) {
    assert.deepEqual(resolveAccountRoute(account, routes as never), expected);
  }
});

test('a wait for a permission ends with the report that shows it, and never with another account’s', async () => {
  const store = createCapabilityStore();
  const heard: unknown[] = [];
  store.subscribe((map) => heard.push(map));
  const report = (accountId: string, state: string) =>
    store.push({ event: 'provider_capability_status', account_id: accountId, capability: 'calendar', state });
  report('a', 'ok');
  const watch = store.watchGranted('a', 'calendar');
  const unanswered = store.watchGranted('c', 'calendar');
  report('b', 'ok');
  report('a', 'not_connected');
  report('a', 'not_connected');
  // Three changes were told: a is ok, b is ok, a is not_connected. The repeated report changed
  // nothing and told nobody.
  assert.equal(heard.length, 3);
  report('a', 'syncing');
  // The 'ok' from before the watch didn't end it, nor did b's. 'syncing' counts as granted too,
  // and the watch kept that report although settle was called only afterwards.
  assert.equal((await watch.settle(1000))?.state, 'syncing');
  assert.equal(await unanswered.settle(1), null);
  store.push({ event: 'account_state', account_id: 'a', state: { state: 'removed' } });
  assert.deepEqual(Object.keys(store.get()), ['b']);
});
