/*
 * Checks with fake timers that systemClock keeps a wait longer than a platform timer can hold, by
 * running it in stages.
 */
import assert from 'node:assert/strict';
import { afterEach, beforeEach, test, vi } from 'vitest';
import { systemClock } from './clock.ts';

const DAY = 24 * 60 * 60_000;

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('a session of many months is renewed at its end, not at once and then without a pause', () => {
  const renewals: number[] = [];
  const startedAt = Date.now();
  systemClock.setTimer(() => renewals.push((Date.now() - startedAt) / DAY), 90 * DAY);
  const dropped = systemClock.setTimer(() => renewals.push(0), 60 * DAY);
  vi.advanceTimersByTime(40 * DAY);
  // One stage lasts about 24.8 days, so after 40 days both waits are in their second timeout.
  // Clearing must stop that one, not the first, or a 0 would join the renewals at day 60.
  systemClock.clearTimer(dropped);
  vi.advanceTimersByTime(60 * DAY);
  assert.deepEqual(renewals, [90]);
});
