/*
 * Drives `createCloudTriage` against a bridge whose requests stay open until the test answers
 * them, so order, concurrency and waiting can be seen step by step. Fake timers stand in for the
 * pauses, and real ones return after each test.
 */
import assert from 'node:assert/strict';
import { afterEach, test, vi } from 'vitest';
import type { PlatformTriageRequest, PlatformTriageResult } from '../../../../bridge/cloud.ts';
import { createCloudTriage } from './cloudTriage.ts';

afterEach(() => void vi.useRealTimers());

function cloud() {
  const asked: { request: PlatformTriageRequest; answer(result: PlatformTriageResult): void }[] = [];
  const change = createCloudTriage(
    { platformTriage: (request) => new Promise((answer) => asked.push({ request, answer })) },
    { readAgain: async () => true, done() {} },
  );
  // Moves no time, but lets pending promise callbacks run; fake timers must be on already.
  const settled = () => vi.advanceTimersByTimeAsync(0);
  return { asked, change, settled };
}
const star = (threadId: string, action: 'star' | 'unstar' = 'star') => ({ accountId: 'platform:7', threadId, action });

test('the last of many clicks wins, and a long run leaves the cloud some air', async () => {
  vi.useFakeTimers();
  const { asked, change, settled } = cloud();
  void change(star('t'));
  void change(star('t', 'unstar'));
  // Eight changes now compete for four places. The second one for `t` waits behind the first
  // without taking a place, so a, b and c get the other three.
  for (const threadId of 'abcdef') void change(star(threadId));
  await settled();
  assert.deepEqual(asked.map(({ request }) => request.threadId).join(), 't,a,b,c');
  // The freed place goes to d, which was queued first; `unstar` joins the queue only now, behind e
  // and f.
  asked[0]!.answer({ ok: true });
  await settled();
  asked[1]!.answer({ ok: true });
  await settled();
  assert.deepEqual(asked.map(({ request }) => request.threadId).join(), 't,a,b,c,d,e');
  for (let at = 2; at < 8; at++) {
    asked[at]!.answer({ ok: true });
    await settled();
  }
  assert.deepEqual(
    asked.filter(({ request }) => request.threadId === 't').map(({ request }) => request.action),
    ['star', 'unstar'],
  );
});

test('a busy cloud is asked again when it wants to be, but nobody waits for it for long', async () => {
  vi.useFakeTimers();
  const { asked, change, settled } = cloud();
  const busy = { ok: false as const, reason: 'http_429', retryAfterSeconds: 40 };
  const outcome = change(star('t'));
  await settled();
  asked[0]!.answer(busy);
  await vi.advanceTimersByTimeAsync(39_000);
  assert.equal(asked.length, 1);
  await vi.advanceTimersByTimeAsync(1000);
  assert.equal(asked.length, 2);
  // Another 40 seconds would make 80, over the limit of 60, so the refusal comes back at once.
  asked[1]!.answer(busy);
  assert.equal(await outcome, 'http_429');
});
