/*
 * Checks how a refresh turns the cloud's inventory, the sign-in state and the ids imported before
 * into events, which of those events windows get to hear, and how exclusions live in the settings.
 * Each row of the table overrides some fields of one base input. A loop makes a test of each row
 * and flattens the decision into one string, so that order, visibility and the reason of a refusal
 * are compared at once. The two tests after it stand alone: one calls the renderer's filter
 * directly, the other runs an exclusion store over settings in memory.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { AccountRow } from '../../../bridge/accounts.ts';
import type { EngineEvent } from '../../engine/events.ts';
import type { PlatformListResult } from '../accounts/inventory.ts';
import { MemoryStore } from '../settings/persistentStore.ts';
import { shouldForwardEngineEventToRenderer } from '../window/platformRows.ts';
import { EXCLUSIONS_KEY, PlatformAccountExclusionStore } from './exclusions.ts';
import { formatPlatformRefreshRefusal, planPlatformRefresh, type PlatformRefreshInput } from './refreshPlans.ts';

const [A, B] = ['platform:1', 'platform:2'];
const row = (account_id: string): AccountRow => ({ account_id, email: 'ada@mail.example', display_name: null });
const read = (...ids: string[]): PlatformListResult => ({ ok: true, accounts: ids.map(row) });
const failed = (reason: 'network' | 'http', detail: string): PlatformListResult => ({ ok: false, reason, detail });
const signedOut = { jwt: null, inventory: null };
const unwanted = { ingestionAutoPopulate: false };
const RENEWING = 'no_jwt: session renewal retrying (JWT lapsed mid-retry, not a sign-out)';

/** Each decision as its events in order, or why there is none. A and B were listed before, unless something else is said. */
const decisions: [name: string, input: Partial<PlatformRefreshInput>, decision: string][] = [
  ['the first list shows all', { inventory: read(A, B), lastImportedIds: [] }, `updated ${A}, updated ${B}`],
  ['one unlinked in the cloud goes alone', { inventory: read(A) }, `updated ${A}, removed ${B}`],
  ['an empty list is the cloud’s word', { inventory: read() }, `removed ${A}, removed ${B}`],
  ['an excluded one goes', { inventory: read(A, B), isExcluded: (id) => id === A }, `updated ${B}, removed ${A}`],
  ['a sign-out takes all', signedOut, `hidden: removed ${A}, removed ${B}`],
  ['who wants none has none', { ...unwanted, inventory: read(A) }, `hidden: removed ${A}, removed ${B}`],
  ['also in an outage', { ...unwanted, ...signedOut, sessionRetrying: true }, `hidden: removed ${A}, removed ${B}`],
  ['an outage that outlasts the token is no sign-out', { ...signedOut, sessionRetrying: true }, RENEWING],
  ['a cloud that is broken takes nothing', { inventory: failed('http', 'http_503') }, 'http: http_503'],
  [
    'its reason counts, also while a sign-in is renewed',
    { inventory: failed('network', 'network:timeout'), sessionRetrying: true },
    'network: network:timeout',
  ],
  ['what nobody has read is no empty list', { inventory: null }, 'bad_response: no inventory was read'],
];

// The expected string has two shapes: "reason: detail" for a refusal, or the events in order, with
// "hidden: " in front when cloud rows are not shown.
for (const [name, input, expected] of decisions) {
  test(name, () => {
    // The row's fields are spread last and so win over this base, in which a user is signed in,
    // wants the mailboxes and had A and B listed.
    const decision = planPlatformRefresh({
      jwt: 'token',
      ingestionAutoPopulate: true,
      inventory: null,
      lastImportedIds: [A, B],
      // Excluding A while both are listed gives "updated B, removed A": the updates come first,
      // and the removals follow in the order of the last import.
      isExcluded: () => false,
      sessionRetrying: false,
      ...input,
    });
    if (decision.kind === 'inventory_unreadable') {
      assert.equal(`${decision.reason}: ${decision.detail}`, expected);
      // The count of 2 is the length of lastImportedIds, so it holds only while no row that
      // expects a refusal overrides that list.
      assert.equal(
        formatPlatformRefreshRefusal(decision),
        `[platform-import] refresh: platform inventory unreadable (${expected}) — keeping 2 imported account(s) in place, nothing planned; retrying on the next refresh`,
      );
      return;
    }
    const events = decision.plan.events.map(({ account_id, state }) => `${state.state} ${account_id}`).join(', ');
    assert.equal(decision.platformRowsVisible ? events : `hidden: ${events}`, expected);
    // A removal carries no summary and drops out here, so the ids left are those just updated.
    // They must equal nextImportedIds, against which the next refresh works out what has gone.
    const shown = decision.plan.events.flatMap(({ state }) => state.summary?.account_id ?? []);
    assert.deepEqual(decision.plan.nextImportedIds, shown);
  });
}

test('windows hear nothing of mailboxes of the cloud that are hidden, except that they go', () => {
  const state = (account_id: string, name: 'updated' | 'removed'): EngineEvent => ({
    event: 'account_state',
    account_id,
    state: { state: name },
  });
  const isExcluded = (id: string) => id === A;
  // Gives the answer for hidden cloud rows first, then the one for visible rows.
  const passes = (event: EngineEvent) =>
    [false, true].map((platformVisible) => shouldForwardEngineEventToRenderer(event, { platformVisible, isExcluded }));
  assert.deepEqual(passes(state(A, 'updated')), [false, false]);
  assert.deepEqual(passes(state(B, 'updated')), [false, true]);
  // A removal passes even for the excluded A, or a window that already shows the row would keep
  // it.
  assert.deepEqual(passes(state(A, 'removed')), [true, true]);
  assert.deepEqual(passes(state('acc:ada@mail.example', 'updated')), [true, true]);
  // The excluded A passes here as well, because this is no account_state event.
  assert.deepEqual(passes({ event: 'sync_status', account_id: A, state: { state: 'idle' } }), [true, true]);
});

test('a mailbox stays hidden until the account in its place is gone, whatever else stands in the file', () => {
  const settings = new MemoryStore();
  // None of these three makes a valid exclusion: the first key is not shaped like a cloud id, the
  // second replacement is blank once trimmed, and the third value is no object.
  const strange = { 'acc:x': { replacedBy: 'acc:y' }, 'platform:8': { replacedBy: ' ' }, 'platform:9': 'acc:y' };
  settings.set(EXCLUSIONS_KEY, strange);
  const exclusions = new PlatformAccountExclusionStore(settings, () => 7);
  assert.deepEqual([exclusions.add('acc:x', 'acc:y'), exclusions.add(A, ' ')], [false, false]);
  assert.equal(exclusions.add(A, ' acc:ada@mail.example '), true);
  assert.deepEqual(exclusions.list(), [{ platformId: A, replacedBy: 'acc:ada@mail.example', at: 7 }]);
  // Releasing an account that replaced nothing answers an empty list and leaves A hidden.
  assert.deepEqual([exclusions.releaseReplacedBy('acc:other'), exclusions.has(A)], [[], true]);
  assert.deepEqual([exclusions.releaseReplacedBy('acc:ada@mail.example'), exclusions.has(A)], [[A], false]);
  // The release filters the raw table and not the parsed list, so entries the store cannot read
  // survive the rewrite unchanged.
  assert.deepEqual(settings.get(EXCLUSIONS_KEY, null), strange);
  // A stored value that is no table at all reads as no exclusions, and does not throw.
  settings.set(EXCLUSIONS_KEY, 'broken');
  assert.deepEqual(exclusions.list(), []);
});
