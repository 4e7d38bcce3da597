/*
 * Feeds four ready-made answers through `readCloud` in turn and checks which of them the listeners
 * of the read-through signal hear.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { PlatformCalendarAnswer } from '../../../bridge/calendar.ts';
import { subscribeReadThrough } from '../readThroughSignal.ts';
import { readCloud } from './calendarReads.ts';

test('the connection’s line hears whether the cloud was reached, and nothing of other refusals', async () => {
  const heard: boolean[] = [];
  const leave = subscribeReadThrough((isReached) => heard.push(isReached));
  const refusals = ['network:offline', 'no_jwt', 'http_500'].map((reason) => ({ ok: false as const, reason }));
  const answers: PlatformCalendarAnswer[] = [...refusals, { ok: true, events: [] }];
  // One after another, since the order counts: being offline tells false, the next two refusals
  // nothing, the success true.
  for (const answer of answers) await readCloud(async () => answer, { since: '', until: '' });
  leave();
  assert.deepEqual(heard, [false, true]);
});
