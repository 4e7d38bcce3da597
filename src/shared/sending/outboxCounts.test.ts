import assert from 'node:assert/strict';
import { test } from 'vitest';
import { formatRetryIn, isRateLimited, retryAfterHint, splitOutboxCounts } from './outboxCounts.ts';
import { buildResolveSendCommand, uncertainSends } from './resolveSend.ts';

test('a letter that will not be tried again is never counted among those that wait', () => {
  const items = ['queued', 'sending', 'failed', 'uncertain', 'held', 'held'].map((status) => ({ status }));
  assert.deepEqual(splitOutboxCounts(items), { waiting: 2, failed: 1, uncertain: 1, held: 2 });
});

test('tells a server’s wait only where there is one', () => {
  const hints = {
    'http_429: Retry-After: 12': 'Retrying in ~12s',
    'http_429 retry after 30s': 'Retrying in ~30s',
    'http_429 (retry in 5 seconds)': 'Retrying in ~5s',
    http_429: null,
    'http_503 Retry-After: 12': null,
    'http_4290 retry after 3': null,
  };
  for (const [reason, hint] of Object.entries(hints)) assert.equal(retryAfterHint(reason), hint, reason);
  assert.deepEqual(
    [isRateLimited('http_429'), isRateLimited('http_502'), isRateLimited(undefined)],
    [true, false, false],
  );
  const waits = [-5000, 11_200, 90_000, 300_000].map(formatRetryIn);
  assert.deepEqual(waits, ['Retrying in ~1s', 'Retrying in ~12s', 'Retrying in ~90s', 'Retrying in ~5m']);
});

test('only a send whose answer was lost waits for the user’s word, and a resend needs his yes', () => {
  const row = { accountId: 'a', draftId: 'd', messageIdHeader: '<d>', submittedAt: 'now' };
  const rows = [
    { ...row, phase: 'accepted' as const },
    { ...row, phase: 'unconfirmed' as const, inFlight: true as const },
    { ...row, phase: 'unconfirmed' as const, resendFailure: 'refused' },
  ];
  const journal = { ok: true as const, rows, retainedAfterFiling: [], resendFailures: [] };
  assert.deepEqual(uncertainSends(journal), [{ ...row, resendFailure: 'refused' }]);
  const args = { requestId: 1, accountId: 'a', draftId: 'd', action: 'resend' as const };
  for (const refused of [args, { ...args, intent: ' ' }, { ...args, intent: 't', draftId: ' ' }]) {
    assert.equal(buildResolveSendCommand(refused).ok, false);
  }
});
