/*
 * Checks when the refresher starts its runs, on a fake clock. Each test asks for runs at chosen
 * moments, moves the clock on, and compares the recorded start times with those expected. The run
 * itself can be made slow, failing or new, which covers the paths that change the next interval.
 */
import assert from 'node:assert/strict';
import { afterEach, beforeEach, test, vi } from 'vitest';
import { createThrottledRefresher } from './throttledRefresher.ts';

// The clock starts at 0, so each recorded start time is also the time since the test began.
beforeEach(() => void vi.useFakeTimers({ now: 0 }));
afterEach(() => void vi.useRealTimers());

/**
 * `isNewFor` is how many of the first runs answer true; what is left in `options` goes to the
 * refresher.
 */
function refresherOf({ takesMs = 1500, fails = false, isNewFor = 0, ...options }) {
  const startedAtMs: number[] = [];
  const run = async () => {
    startedAtMs.push(Date.now());
    await new Promise((done) => setTimeout(done, takesMs));
    if (fails) throw new Error('unreadable');
    return startedAtMs.length <= isNewFor;
  };
  // Read at each call, after `beforeEach` has put the fake timers in place. Passing them also
  // avoids the defaults, which need a `window`.
  const timers = { setTimer: setTimeout, clearTimer: (timer: unknown) => clearTimeout(timer as number) };
  return { startedAtMs, refresher: createThrottledRefresher(run, { ...timers, ...options }) };
}

test('a burst is answered by one more run, and never two at a time', async () => {
  const { startedAtMs, refresher } = refresherOf({});
  refresher.request();
  // Even the first run goes through a timer, so nothing has started until the clock moves.
  assert.deepEqual(startedAtMs, []);
  await vi.advanceTimersByTimeAsync(100);
  for (let times = 0; times < 20; times++) refresher.request();
  // 100 + 14,899 is 14,999 ms, one short of the interval, so the second run must not have begun.
  await vi.advanceTimersByTimeAsync(14_899);
  assert.deepEqual(startedAtMs, [0]);
  await vi.advanceTimersByTimeAsync(60_000);
  assert.deepEqual(startedAtMs, [0, 15_000]);
});

test('the news of a mailbox that was just added wait no longer than a second', async () => {
  const { startedAtMs, refresher } = refresherOf({ takesMs: 100, isNewFor: 1 });
  refresher.request();
  await vi.advanceTimersByTimeAsync(50);
  refresher.request();
  await vi.advanceTimersByTimeAsync(1000);
  refresher.request();
  await vi.advanceTimersByTimeAsync(60_000);
  // The first run answers true, so the next starts at 1,000. That one answers false, and the
  // request made during it waits the full 15,000 ms, until 16,000.
  assert.deepEqual(startedAtMs, [0, 1000, 16_000]);
});

test('a run that fails, or takes longer than the interval, does not stop the next', async () => {
  const { startedAtMs, refresher } = refresherOf({ takesMs: 500, minIntervalMs: 0, fails: true });
  refresher.request();
  await vi.advanceTimersByTimeAsync(100);
  // The first run lasts until 500, so this request is only remembered, and is booked once the run
  // has failed.
  refresher.request();
  await vi.advanceTimersByTimeAsync(1000);
  // This clock makes a millisecond of a timer without any.
  assert.deepEqual(startedAtMs, [0, 501]);
});

test('nothing follows the end', async () => {
  const { startedAtMs, refresher } = refresherOf({});
  refresher.request();
  await vi.advanceTimersByTimeAsync(100);
  refresher.request();
  refresher.dispose();
  // The run is still under way, so this is noted as pending, yet nothing is booked when it ends
  // because the refresher is disposed.
  refresher.request();
  await vi.advanceTimersByTimeAsync(60_000);
  assert.deepEqual(startedAtMs, [0]);
});
