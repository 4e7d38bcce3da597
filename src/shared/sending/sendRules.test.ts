import assert from 'node:assert/strict';
import { test } from 'vitest';
import { isEngineDraftId } from './draftIds.ts';
import { IntentPreviewGate } from './intentPreview.ts';
import { MAX_SCHEDULE_AHEAD_MS, scheduleTimeProblem } from './scheduleTime.ts';
import { isConnectivityFailure } from './sendOutcome.ts';

test('only what failed for want of a connection may be tried again by itself', () => {
  const cases: Record<string, boolean> = {
    'network:ECONNREFUSED': true,
    'network:pre_transport': true,
    pre_transport: true,
    engine_unavailable: true,
    http_502: true,
    'http_429 Retry-After: 12': true,
    http_5020: false,
    http_401: false,
    'post_transport_uncertain:http_502': false,
    'network:post_send_bookkeeping': false,
    'network: gone [send-uncertain]': false,
    provider_refused: false,
    'gate:expired': false,
    '': false,
  };
  assert.deepEqual(
    Object.fromEntries(Object.keys(cases).map((reason) => [reason, isConnectivityFailure(reason)])),
    cases,
  );
});

test('a draft id can stand in a header', () => {
  const ids = ['compose-ok', 'a.B+c:1_2', 'x'.repeat(128), 'bad id', 'a\n', '', 'x'.repeat(129), 7];
  assert.deepEqual(ids.map(isEngineDraftId), [true, true, true, false, false, false, false, false]);
});

test('says what is wrong with a time to send at', () => {
  const NOW = Date.UTC(2030, 0, 7, 12);
  const past = 'That time has already passed.';
  const unreadable = 'The send time could not be read.';
  const times: [unknown, string | null][] = [
    [NOW + 60_000, null],
    [NOW + MAX_SCHEDULE_AHEAD_MS, null],
    [NOW + MAX_SCHEDULE_AHEAD_MS + 1, 'That time is more than a year away.'],
    [NOW, past],
    [NOW - 1, past],
    ...[Number.NaN, `${NOW + 1}`, NOW + 1.5, undefined].map((time): [unknown, string] => [time, unreadable]),
  ];
  for (const [time, problem] of times) assert.equal(scheduleTimeProblem(time, NOW), problem, String(time));
});

test('a preview becomes a token once, in time, for its own operation and not after a cancel', () => {
  let now = 0;
  const gate = new IntentPreviewGate({ ttlMs: 1000, now: () => now });
  const present = () => gate.present({ humanSummary: 'Send it', operationId: 'one' });
  const [used, mistaken, cancelled, last, late] = [present(), present(), present(), present(), present()];
  assert.equal(gate.confirm(used, 'one'), `one:${used}`);
  assert.equal(gate.confirm(mistaken, 'other'), null);
  gate.cancel(cancelled);
  for (const previewId of [used, mistaken, cancelled, 'never']) assert.equal(gate.confirm(previewId, 'one'), null);
  now = 1000;
  assert.ok(gate.confirm(last, 'one'));
  now = 1001;
  assert.equal(gate.confirm(late, 'one'), null);
});
