/*
 * Pins down the rules around sending a letter: which failures may be tried again unasked, what a
 * composer and the Outbox say of one cause, and which draft ids, times and confirmations are
 * accepted. The wording test runs the whole path, from an answer through outcomeOfSend to
 * describeRejection, and through keptReason to reasonHint, so rewording a message can mean
 * changing its row here. The current time is passed in or faked, so no case depends on the real
 * clock.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { WAS_SENT_ALREADY } from '../../engine/tasks.ts';
import { isEngineDraftId } from './draftIds.ts';
import { IntentPreviewGate } from './intentPreview.ts';
import { MAX_SCHEDULE_AHEAD_MS, scheduleTimeProblem } from './scheduleTime.ts';
import { retryAfterSeconds } from './outboxCounts.ts';
import { isConnectivityFailure, keptReason, outcomeOfCloudSend, outcomeOfSend } from './sendOutcome.ts';
import { describeRejection, reasonHint, savedToOutboxLine } from './sendWords.ts';

// The near misses matter as much as the hits: http_502 counts but http_5020 does not, and the same
// http_502 after post_transport_uncertain must give false, since a letter that may have arrived
// must not leave twice by itself.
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

const ON_ITS_OWN = 'Saved to Outbox — Tavren Mail tries again on its own.';
const WHEN_ONLINE = 'Saved to Outbox — it’ll send when you’re back online.';

test.for<[answer: string, words: string, fate: string, composer: RegExp, outbox: string, saved?: string]>([
  ['engine_unavailable', '', 'unreached', /engine was not running/, 'The mail engine wasn’t running.', ON_ITS_OWN],
  [
    'pre_transport',
    'offline: gone',
    'unreached',
    /reach.*Gone\.$/,
    'You were offline and it didn’t send.',
    WHEN_ONLINE,
  ],
  [
    'pre_transport',
    '451 later',
    'unreached',
    /not reach the mail server/,
    'Couldn’t reach the mail server.',
    ON_ITS_OWN,
  ],
  [
    'pre_transport',
    'not_saved: database is locked',
    'unreached',
    /not be saved/,
    'The send record on this',
    ON_ITS_OWN,
  ],
  [
    'pre_transport',
    'journal_unreadable',
    'unreached',
    /^The send record/,
    'The send record on this',
    'Saved to Outbox — this',
  ],
  ['pre_transport', 'auth_required: no', 'refused', /refused the login/, 'The mail server refused the login.'],
  ['provider_refused', '550 no', 'refused', /for good.*550 no\.$/, 'The mail server refused this message: 550 no.'],
  ['post_send_bookkeeping', WAS_SENT_ALREADY, 'sent_before', /already sent, perhaps by another/, 'Send failed.'],
  ['post_transport_uncertain', '', 'uncertain', /check Sent before retrying\.$/, 'Send failed.'],
  ['expired', '', 'stopped', /timed out\. Nothing was sent/, 'The send confirmation was rejected.'],
])('one answer has one cause, which composer and Outbox tell: %s %s', ([rejectedReason, words, ...expected]) => {
  const [fate, composer, outbox, saved] = expected;
  const outcome = outcomeOfSend({ ok: false, rejectedReason, engineMessage: words });
  // Narrows the type too: describeRejection takes a SendFailure, not an outcome that was sent.
  assert.ok(outcome.fate !== 'sent');
  assert.equal(outcome.fate, fate);
  assert.match(describeRejection(outcome, 'idle'), composer);
  // The reason goes through its stored form and back, as reasonHint reads what keptReason wrote.
  // Only the start is compared, because the server's own words may follow.
  assert.ok(reasonHint(keptReason(outcome)).startsWith(outbox), reasonHint(keptReason(outcome)));
  if (saved) assert.ok(savedToOutboxLine(outcome.cause).startsWith(saved));
});

test('a draft id can stand in a header', () => {
  // 128 characters still pass and 129 do not. The trailing line break must fail, since it would
  // end the header line early.
  const ids = ['compose-ok', 'a.B+c:1_2', 'x'.repeat(128), 'bad id', 'a\n', '', 'x'.repeat(129), 7];
  assert.deepEqual(ids.map(isEngineDraftId), [true, true, true, false, false, false, false, false]);
});

test('says what is wrong with a time to send at', () => {
  const NOW = Date.UTC(2030, 0, 7, 12);
  const past = 'That time has already passed.';
  const unreadable = 'The send time could not be read.';
  // NOW itself counts as passed, while the far limit is still allowed. Text and fractions are
  // unreadable even when they name a time to come.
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
  // All five are given out at time 0 for one operation, so a later preview must not make an
  // earlier one invalid.
  const [used, mistaken, cancelled, last, late] = [present(), present(), present(), present(), present()];
  assert.equal(gate.confirm(used, 'one'), `one:${used}`);
  // A wrong operation yields nothing and uses the preview up, so the right one fails in the loop
  // below as well.
  assert.equal(gate.confirm(mistaken, 'other'), null);
  gate.cancel(cancelled);
  for (const previewId of [used, mistaken, cancelled, 'never']) assert.equal(gate.confirm(previewId, 'one'), null);
  // With a ttlMs of 1000 a preview of age 1000 is still good, and at 1001 it is over.
  now = 1000;
  assert.ok(gate.confirm(last, 'one'));
  now = 1001;
  assert.equal(gate.confirm(late, 'one'), null);
});

test('what the cloud says of a letter is kept with the time that it asks for, and an earlier try that goes on is in doubt', () => {
  const fateOf = (answer: object) => {
    const outcome = outcomeOfCloudSend(answer);
    return [outcome.fate, outcome.fate === 'sent' ? '' : outcome.cause];
  };
  // A wait of a year is asked for, yet retryAfterSeconds gives back no more than a day, 86,400
  // seconds.
  const refused = { ok: false, reason: 'http_429', retryAfterSeconds: 31_536_000 };
  const [fate, cause] = fateOf(refused);
  assert.deepEqual([fate, retryAfterSeconds(cause)], ['unreached', 24 * 60 * 60]);
  assert.match(
    describeRejection({ fate: 'unreached', cause: String(cause) }, 'saved'),
    /^The Tavren cloud can’t take this message at the moment.*tries again on its own\.$/,
  );
  assert.deepEqual(fateOf({ ok: false, reason: 'conflict' }), ['uncertain', 'conflict']);
  assert.deepEqual(fateOf({ ok: false, reason: 'forbidden' }), ['refused', 'forbidden']);
  // The closing $ shows that nothing is added: a letter in doubt must not be followed by the claim
  // that nothing was sent.
  assert.match(
    describeRejection({ fate: 'uncertain', cause: 'conflict' }, 'idle'),
    /^This message is already being sent\.$/,
  );
});
