/*
 * Drives `createHosts` with fake browsers whose `exited` promise is resolved by hand: false stands
 * for a crash, true for an orderly end. The first group replays crashes against a clock that the
 * test sets, then compares the number of launches and the reported losses. The last test covers
 * orderly ends, where a second browser must replace one that is just closing. The fakes carry just
 * the members that these paths touch, hence the casts.
 */
import assert from 'node:assert/strict';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { test } from 'vitest';
import { CannotShowWindowsError, type Browser } from './browser.ts';
import { createHosts } from './hosts.ts';
import type { Windows } from './windows.ts';

const MINUTE_MS = 60_000;
const missing = new CannotShowWindowsError('Chromium is missing');

/** The windows' browser crashes at each of these times; `starts` says how the later starts go. */
async function crashAt(timesMs: number[], starts: ('fails' | 'works')[] = []) {
  const crashes: (() => void)[] = [];
  const lost: unknown[] = [];
  let now = 0;
  let launches = 0;
  let isQuitting = false;
  const hosts = createHosts({
    isHeadless: false,
    endsWithLastWindow: true,
    now: () => now,
    isQuitting: () => isQuitting,
    onQuit: () => assert.fail('nobody quits'),
    // Mirrors an application that quits once its windows are lost, so nothing is revived after
    // that.
    onLost(error) {
      isQuitting = true;
      lost.push(error);
    },
    async launch() {
      // The first launch doesn't consult `starts`, and once the list is used up every further
      // launch works.
      if (launches++ > 0 && starts.shift() === 'fails') throw missing;
      const { promise: exited, resolve } = Promise.withResolvers<boolean>();
      crashes.push(() => resolve(false));
      return { exited, end: async () => {} } as unknown as Browser;
    },
    createWindows: async () =>
      ({
        hasVisible: () => true,
        isDeserted: () => false,
        detach() {},
        moveTo: async () => {},
        closeAll() {},
      }) as unknown as Windows,
  });
  await hosts.get();
  // The loop assigns the outer `now`, which the hosts read as their clock.
  for (now of timesMs) {
    crashes.at(-1)!();
    // One turn of the event loop lets the whole chain of promises behind a restart settle before
    // the next crash.
    await nextTurn();
  }
  return { launches, lost: lost.map((error) => (error as Error).message) };
}

const keepsCrashing =
  'The browser, which draws the windows, keeps crashing: please check that it opens by itself, then start again.';

// The first launch counts too. Crashes a full minute apart each find the previous restart expired,
// as 60000 is not below the limit, so four crashes make 1 + 4 launches. At 0, 1 and 2 ms the third
// crash finds two restarts on record and is given up after 1 + 2 launches. Failed starts use up
// the same allowance.
for (const { name, timesMs, starts, outcome } of [
  { name: 'crashes now and then', timesMs: [0, 1, 2, 3].map((n) => n * MINUTE_MS), outcome: { launches: 5, lost: [] } },
  { name: 'needs two starts', timesMs: [0], starts: ['fails'] as const, outcome: { launches: 3, lost: [] } },
  { name: 'crashes again and again', timesMs: [0, 1, 2], outcome: { launches: 3, lost: [keepsCrashing] } },
  {
    name: 'has gone from the system',
    timesMs: [0],
    starts: ['fails', 'fails'] as const,
    outcome: { launches: 3, lost: [missing.message] },
  },
]) {
  test(`a browser that ${name} is ${outcome.lost.length > 0 ? 'given up with a reason' : 'replaced'}`, async () => {
    // The list is copied because `crashAt` takes entries off it.
    assert.deepEqual(await crashAt(timesMs, [...(starts ?? [])]), outcome);
  });
}

test('a browser that ends with the answer to a first question is no quit, and the mail window gets another one', async () => {
  const exits: ((isOrderly: boolean) => void)[] = [];
  let hasOnlyAsked = true;
  let quits = 0;
  const hosts = createHosts({
    isHeadless: false,
    endsWithLastWindow: true,
    isQuitting: () => false,
    onQuit: () => (quits += 1),
    onLost: assert.fail,
    async launch() {
      const { promise: exited, resolve } = Promise.withResolvers<boolean>();
      exits.push(resolve);
      return { exited } as unknown as Browser;
    },
    createWindows: async () =>
      ({
        hasVisible: () => false,
        hasOnlyAsked: () => hasOnlyAsked,
        // Deserted holds just until the second launch, so the first `get` calls wait for the exit
        // and later ones would not.
        isDeserted: () => exits.length === 1,
        closeAll() {},
      }) as unknown as Windows,
  });
  const first = await hosts.get();
  // Asked for while the first one is still closing.
  const [next, other] = [hosts.get(), hosts.get()];
  // Both waiting calls wake up: the first one registers a new start, the second finds it and
  // shares it. That is why two launches are expected and not three.
  exits[0]!(true);
  assert.ok((await next) !== first && (await next) === (await other));
  assert.deepEqual([exits.length, quits], [2, 0]);
  // From here the same orderly end counts as the user's quit.
  hasOnlyAsked = false;
  exits[1]!(true);
  await nextTurn();
  assert.equal(quits, 1);
});
