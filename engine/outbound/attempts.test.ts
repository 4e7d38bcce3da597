/*
 * Tries one piece of work under a faked clock and compares the seconds at which it ran, and the
 * notices it caused, with what is expected. `setUp` links the parts in a circle: `start` runs the
 * work through `createAttempts`, a failure makes it rest, and the end of the rest calls `wake`,
 * which is `start` again. A test therefore starts the work once and then only moves the time
 * forward. The `connection` object is shared, so a test can cut the line even while the work runs.
 */
import assert from 'node:assert/strict';
import { afterEach, beforeEach, test, vi } from 'vitest';
import type { EngineEvent } from '../../src/engine/events.ts';
import { systemClock } from '../system/clock.ts';
import { ServerFailure, type AccountSession, type Engine } from '../types.ts';
import { createAttempts } from './attempts.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const SECOND = 1000;
const busy = new ServerFailure('busy', 'temporarily unavailable: in use');
const full = new ServerFailure('full', 'refused: the mailbox is full');
const refused = new ServerFailure('refused', 'refused: no');

/** Runs one piece of work again and again, and notes after how many seconds it is tried. */
function setUp(answer: (tries: number) => Error | undefined) {
  const startMs = Date.now();
  const triedAfter: number[] = [];
  const told: string[] = [];
  const connection = { isUp: true };
  const session = {
    config: { account_id: 'a', email: 'alice@one.test' },
    isOnline: () => connection.isUp,
  } as unknown as AccountSession;
  const engine: Parameters<typeof createAttempts>[0] = {
    ...systemClock,
    // Rests are measured by this clock, so it must move with the faked time.
    steadyNow: () => Date.now(),
    accounts: { get: () => session } as unknown as Engine['accounts'],
    emit: (event: EngineEvent) => void told.push(event.event === 'error' ? event.message : ''),
    log: () => {},
  };
  const work = async () => {
    triedAfter.push(Math.round((Date.now() - startMs) / SECOND));
    const error = answer(triedAfter.length);
    if (error) throw error;
  };
  const start = () => attempts.run(session, 'work', work);
  // `start` uses `attempts` before this line sets it, which works because nothing calls it
  // earlier.
  const attempts = createAttempts(engine, () => void start());
  return { attempts, start, triedAfter, told, connection };
}

// The pauses double from 10 to 320 seconds, which gives the seven times. The next pause is capped
// at 600 and would end at 1230, beyond the 1000 that pass here. The second `start` adds no try,
// because the work is resting.
test.for([
  { name: 'a busy server is asked again, ever less often', error: busy, triedAfter: [0, 10, 30, 70, 150, 310, 630] },
  { name: 'what was refused for good is left alone for hours', error: refused, triedAfter: [0] },
])('$name', async ({ error, triedAfter }) => {
  const { start, ...seen } = setUp(() => error);
  await start();
  await start();
  await vi.advanceTimersByTimeAsync(1000 * SECOND);
  assert.deepEqual(seen.triedAfter, triedAfter);
});

// Tries fall at 0, 10, 30 and 70 seconds. The first three find the mailbox full and cause one
// notice; the fourth succeeds and retracts it.
test('a full mailbox is said once, and no longer when there is room, or no such account', async () => {
  const { attempts, start, told } = setUp((tries) => (tries === 4 ? undefined : full));
  await start();
  await vi.advanceTimersByTimeAsync(60 * SECOND);
  assert.equal(told.length, 1);
  assert.match(told[0]!, /^\[notice-key:mailbox-full a\] The mailbox alice@one.test is full\./);
  await vi.advanceTimersByTimeAsync(60 * SECOND);
  const retraction = '[notice-retract:mailbox-full a]';
  assert.deepEqual(told.slice(1), [retraction]);

  await start();
  attempts.forgetAccount('a');
  assert.deepEqual(told.slice(1), [retraction, told[0], retraction]);
});

// Writing goes on from second 0 to 21. The first rest ends at its limit of 15; the next begins
// there and ends 5 seconds after the last word, at 26.
test('what is being written rests until its writer pauses, but not for ever', async () => {
  const { attempts, triedAfter } = setUp(() => undefined);
  for (let second = 0; second < 22; second++) {
    attempts.rest('a', 'work', 5 * SECOND, 15 * SECOND);
    await vi.advanceTimersByTimeAsync(SECOND);
  }
  await vi.advanceTimersByTimeAsync(60 * SECOND);
  assert.deepEqual(triedAfter, [15, 26]);
});

test('after a lost connection the next one is the next try', async () => {
  const { start, triedAfter, connection } = setUp((tries) => {
    connection.isUp = tries > 1;
    return tries > 1 ? undefined : new ServerFailure('offline', 'offline: gone');
  });
  await start();
  await start();
  connection.isUp = true;
  await start();
  assert.deepEqual(triedAfter, [0, 0]);
});
