/*
 * Checks which mailboxes the engine is told to give up, and what a user sees while it refuses. A
 * helper plays one refresh: it feeds scripted engine answers to the real function, records waits,
 * confirmations and notices, and checks the rules that hold for each run. The last test passes one
 * tracker through several such runs, so its steps depend on their order, as the count of failures
 * carries over from one to the next.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { EngineEvent } from '../../engine/events.ts';
import { NOTICE_RETRACT_MARKER } from '../../engine/notices.ts';
import {
  platformEngineIdsToUnregister,
  PlatformUnregisterIssueTracker,
  UNREGISTER_RETRY_DELAY_MS,
  unregisterPlatformAccount,
} from './unregister.ts';

test('only mailboxes of the cloud that the engine holds and nobody sees are given up', () => {
  const rail = [
    { id: 'platform:7', rail: 'engine' as const },
    { id: 'platform:8', rail: 'engine' as const },
    { id: 'platform:9', rail: 'platform' as const },
    { id: 'acc:ada@mail.example', rail: 'engine' as const },
  ];
  // With cloud rows visible, only the excluded id is named; with them hidden, exclusion no longer
  // matters.
  const named = (platformVisible: boolean, excluded?: string) =>
    platformEngineIdsToUnregister(rail, { platformVisible, isExcluded: (id) => id === excluded });
  assert.deepEqual(named(false), ['platform:7', 'platform:8']);
  assert.deepEqual(named(true, 'platform:8'), ['platform:8']);
  assert.deepEqual(named(true), []);
});

/**
 * Null stands for success, a string for a refusal with that text, and an Error for a call that
 * throws.
 */
type Answer = string | null | Error;

/** What came of it, how often the engine was asked, the waits between, and the notice as a window shows it. */
async function unregister(tracker: PlatformUnregisterIssueTracker, answers: Answer[], address: string | Error | null) {
  const waits: number[] = [];
  const confirmed: string[] = [];
  const pushed: string[] = [];
  // Taken before the run, since each attempt shifts one answer off the list.
  const asked = answers.length;
  const outcome = await unregisterPlatformAccount('platform:7', {
    async removeAccount() {
      const answer = answers.shift();
      if (answer instanceof Error) throw answer;
      return { ok: answer === null, error: answer ?? null };
    },
    async resolveAddress() {
      if (address instanceof Error) throw address;
      return address;
    },
    tracker,
    push(event: EngineEvent) {
      if (event.event === 'error') pushed.push(event.message);
    },
    onConfirmed: (id) => void confirmed.push(id),
    sleep: async (delayMs) => void waits.push(delayMs),
  });
  assert.equal(confirmed.length, outcome === 'removed' ? 1 : 0);
  // A wait belongs between two attempts only, so a run of one answer must not sleep, and a second
  // failure must not add another wait.
  assert.deepEqual(waits, asked === 2 ? [UNREGISTER_RETRY_DELAY_MS] : []);
  assert.equal(answers.length, 0);
  // The key in front of a notice is cut off, which leaves the text to compare.
  return [outcome, ...pushed.map((message) => message.replace(/^\[notice-key:[^\]]*\] /, ''))];
}

test('one hiccup of the engine shows nothing; a mailbox that goes on synchronising is named until it is given up', async () => {
  const tracker = new PlatformUnregisterIssueTracker();
  assert.deepEqual(await unregister(tracker, ['engine busy', null], null), ['removed']);
  // A refusal saying that this very account is unknown counts as removed at once, without a retry.
  assert.deepEqual(await unregister(tracker, ['unknown account: platform:7'], null), ['removed']);

  // The reason brings its own closing bracket, because the count of refreshes follows the bracket
  // in the notice.
  const told = (who: string, why: string) =>
    `A hidden Tavren cloud mailbox (${who}) is still syncing on this device: the mail engine refused to stop it, even after a retry (${why}. Tavren Mail tries again at the next refresh; until it succeeds, that mailbox’s mail may still download here.`;
  // The first answer names another account and so is a plain refusal; the notice then gives the
  // reason of the last attempt.
  const dropped = ['unknown account: platform:8', new Error('frame dropped')];
  assert.deepEqual(await unregister(tracker, dropped, 'ada@mail.example'), [
    'failed',
    told('ada@mail.example', 'failed: frame dropped)'),
  ]);
  // Two refusals within one run count as one refresh, so the streak is 2 here and not 3.
  assert.deepEqual(await unregister(tracker, ['busy', 'busy'], new Error('offline')), [
    'failed',
    told('address unavailable', 'refused: busy) — 2 refreshes in a row'),
  ]);
  // Nothing failed for this id, so there is no notice to take back.
  assert.equal(tracker.recordSuccess('platform:8'), null);
  const [outcome, retraction] = await unregister(tracker, [null], null);
  assert.equal(outcome, 'removed');
  assert.ok(retraction?.startsWith(NOTICE_RETRACT_MARKER));
  assert.equal(tracker.streak('platform:7'), 0);
});
