/*
 * Drives the live account store through a bridge whose lists stay open until a test answers or
 * fails them by number, so that events, refreshes and late answers can cross in a chosen order.
 * Index 0 is the list that the store asks for as it is created, and each later request takes the
 * next index. Timers are collected in `retries` and run by hand, so nothing waits for real time.
 * The last test leaves the store aside and looks at the senders that come of a single wire row.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { EngineEvent } from '../../engine/events.ts';
import { wireSummaryToUi, type WireAccountSummary } from './accountRecord.ts';
import { createLiveAccountStore } from './liveAccountStore.ts';

/**
 * The address doubles as the id, so expectations can name accounts by address.
 */
const row = (email: string, rest: Partial<WireAccountSummary> = {}): WireAccountSummary => ({
  account_id: email,
  email,
  display_name: null,
  ...rest,
});
/**
 * New accounts are announced as `updated` too: the store tells them by an id that it doesn't hold
 * yet.
 */
const changed = (summary: WireAccountSummary): EngineEvent => ({
  event: 'account_state',
  account_id: summary.account_id,
  state: { state: 'updated', summary },
});
const removed = (accountId: string): EngineEvent => ({
  event: 'account_state',
  account_id: accountId,
  state: { state: 'removed' },
});

/** A store whose lists are answered by the test, each when it wants. */
function openStore(retryDelays: number[] = []) {
  const lists: PromiseWithResolvers<unknown>[] = [];
  const retries: (() => void)[] = [];
  // Replaced while the store is created, since it registers its listener before it asks for the
  // first list.
  let push: (event: EngineEvent) => void = () => {};
  let notices = 0;
  const store = createLiveAccountStore(
    {
      list() {
        lists.push(Promise.withResolvers());
        return lists.at(-1)!.promise;
      },
      onEngineEvent(listener) {
        push = listener;
        return () => {};
      },
    },
    {
      retryDelays,
      schedule(callback) {
        // Takes both the waits between first attempts and the notice that a refresh schedules.
        retries.push(callback);
        return () => void retries.splice(retries.indexOf(callback), 1);
      },
    },
  );
  store.subscribe(() => notices++);
  // `setImmediate` runs after the promise callbacks that are waiting, so the store has dealt with
  // an answer before the test looks.
  const settled = () => new Promise(setImmediate);
  return {
    store,
    retries,
    push: (event: EngineEvent) => push(event),
    notices: () => notices,
    async answer(index: number, answer: unknown) {
      lists[index]!.resolve(answer);
      await settled();
    },
    async fail(index: number, message: string) {
      lists[index]!.reject(new Error(message));
      await settled();
    },
    // Spread into one object, so that a status or a `refreshError` too many fails the comparison
    // as well.
    state: () => ({ ...store.loadState(), accounts: store.getAccounts().map(({ accountId }) => accountId) }),
  };
}

test('a list that cannot be read is tried again, and is never a list without accounts', async () => {
  const { fail, state, retries } = openStore([1]);
  assert.deepEqual(state(), { kind: 'loading', attempts: 0, accounts: [] });
  await fail(0, 'still starting');
  assert.deepEqual(state(), { kind: 'loading', attempts: 1, accounts: [] });
  retries[0]!();
  // One delay allows two attempts: `retryDelays[1]` is undefined, which makes the second fault
  // final.
  await fail(1, 'no main process');
  assert.deepEqual(state(), { kind: 'failed', attempts: 2, message: 'no main process', accounts: [] });

  for (const [answered, message] of [
    [{ accounts: [], engineRead: 'failed' }, 'engine list_accounts failed'],
    [{ rows: [] }, 'account inventory unavailable: unrecognised list shape'],
  ] as const) {
    // A delay is on offer here too, but an answer that came and can't be used is no passing fault,
    // so one attempt ends it.
    const other = openStore([1]);
    await other.answer(0, answered);
    assert.deepEqual(other.state(), { kind: 'failed', attempts: 1, message, accounts: [] });
  }

  // A locked keychain may open in a moment, a lost one never does.
  for (const [signIns, kind] of [
    ['locked', 'loading'],
    ['lost', 'failed'],
  ]) {
    const other = openStore([1]);
    await other.answer(0, { accounts: [], signIns });
    assert.equal(other.state().kind, kind);
  }
});

test('what the engine says while a list is under way outlives the list', async () => {
  const { store, push, answer, fail, state } = openStore([1]);
  push(changed(row('new@x.example')));
  push(changed({ ...row('old@x.example'), display_name: 'Renamed' }));
  push(removed('gone@x.example'));
  // The removal keeps `gone` out though the list names it. `old` goes in first, from the list, and
  // keeps its place when the event's row replaces it; `new` follows.
  await answer(0, { accounts: [row('old@x.example'), row('gone@x.example')], engineRead: 'ok' });
  assert.deepEqual(state(), { kind: 'ready', engineRead: 'ok', accounts: ['old@x.example', 'new@x.example'] });
  assert.equal(store.getAccounts()[0]?.displayName, 'Renamed');

  // Two lists cross: the one that was asked for later holds.
  void store.refresh();
  void store.refresh();
  await answer(2, [row('latest@x.example')]);
  // This was the second request, and the third has been taken already: 2 < 3, so the answer is
  // dropped.
  await answer(1, [row('old@x.example')]);
  assert.deepEqual(state(), { kind: 'ready', accounts: ['latest@x.example'] });

  const early = openStore([1]);
  early.push(changed(row('new@x.example')));
  // The event alone brought an account, so the failure makes the store ready instead of scheduling
  // another attempt.
  await early.fail(0, 'too late');
  assert.deepEqual(early.state(), { kind: 'ready', accounts: ['new@x.example'] });
  assert.equal(early.retries.length, 0);

  store.dispose();
  void store.refresh();
  // The request still goes out after `dispose`, but its outcome is no longer published, not even
  // as a `refreshError`.
  await fail(3, 'closed');
  assert.deepEqual(state(), { kind: 'ready', accounts: ['latest@x.example'] });
});

test('a refresh that fails keeps the accounts, and one that changes nothing tells nobody', async () => {
  const { store, answer, fail, state, notices } = openStore();
  await answer(0, { accounts: [row('a@x.example')], platformRead: 'ok' });
  void store.refresh();
  await fail(1, 'no answer');
  const kept = { kind: 'ready', platformRead: 'ok', accounts: ['a@x.example'] };
  assert.deepEqual(state(), { ...kept, refreshError: 'no answer' });
  void store.refresh();
  // An empty list with a failed engine read counts as a fault: the account and the earlier
  // `platformRead` stay, and only the message changes.
  await answer(2, { accounts: [], engineRead: 'failed' });
  assert.deepEqual(state(), { ...kept, refreshError: 'engine list_accounts failed' });
  void store.refresh();
  await answer(3, { accounts: [row('a@x.example')], platformRead: 'ok' });
  assert.deepEqual(state(), kept);

  // Without retry delays, the one callback in `retries` is the notice of the refresh.
  const empty = openStore();
  await empty.answer(0, { accounts: [], platformRead: 'ok' });
  void empty.store.refresh();
  // The answer is long in coming, and nobody knows any more that there are none.
  empty.retries[0]!();
  assert.equal(empty.state().kind, 'loading');
  await empty.fail(1, 'no answer');
  assert.deepEqual(empty.state(), { kind: 'failed', attempts: 1, message: 'no answer', accounts: [] });

  // Accounts are compared by content, so it is the count of notices that would show a needless
  // publish.
  const before = [store.getAccounts(), notices()];
  void store.refresh();
  await answer(4, { accounts: [row('a@x.example')], platformRead: 'ok' });
  assert.deepEqual([store.getAccounts(), notices()], before);
});

test('an event of the engine keeps how an account signs in, but never what a cloud mailbox may do', async () => {
  const { store, push, answer } = openStore();
  const signIn = { oauth_provider: 'm365', oauth_login_email: 'me@x.example' } as const;
  const capabilities = { triage: true };
  const provenance = ['platform' as const];
  await answer(0, [row('a@x.example', { ...signIn, source: 'platform', capabilities, provenance })]);
  assert.deepEqual(store.getAccounts()[0]?.capabilities, capabilities);
  // The event lacks the sign-in fields, which are carried over from the prior row; `capabilities`
  // is not among the fields carried over.
  push(changed(row('a@x.example', { source: 'platform' })));
  const [account] = store.getAccounts();
  assert.deepEqual(
    [account?.oauthProvider, account?.oauthLoginEmail, account?.isInCloudAlone, account?.capabilities],
    ['m365', 'me@x.example', true, undefined],
  );
  // One that another window has added.
  push(changed(row('b@x.example')));
  // Nobody called `refresh`: an unknown account, with the store ready and no list under way, made
  // the store ask by itself.
  await answer(1, [row('a@x.example', signIn), row('b@x.example', { oauth_provider: 'google' })]);
  assert.equal(store.getAccounts()[1]?.oauthProvider, 'google');
});

test('an account offers only senders that can stand in a header', () => {
  const sender = (email: string) => ({ address: { email }, is_default: false, send_on_behalf: true });
  const senders = (rest: Partial<WireAccountSummary>) => {
    const { sendAsIdentities, identitiesEnumerated } = wireSummaryToUi(row('a@x.example', rest));
    return [identitiesEnumerated, ...sendAsIdentities.map(({ address, verified }) => `${address} ${verified}`)];
  };
  // The line break would end the header and begin one of its own.
  const forged = sender('b@x.example\r\nBcc: all@x.example');
  assert.deepEqual(senders({}), [false, 'a@x.example true']);
  // With its only sender dropped, the row reads like one that named none: the account's own
  // address stands in, and nothing counts as enumerated.
  assert.deepEqual(senders({ send_as_identities: [forged] }), [false, 'a@x.example true']);
  assert.deepEqual(senders({ send_as_identities: [forged, sender('b@x.example')] }), [true, 'b@x.example false']);
  // A cloud row gets no senders at all, not even its own address.
  assert.deepEqual(senders({ send_as_identities: [sender('b@x.example')], source: 'platform' }), [false]);
});
