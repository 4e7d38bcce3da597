// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, render, screen } from '@testing-library/react';
import { afterEach, test } from 'vitest';
import type { EngineEvent, MailboxQuota } from '../../../engine/events.ts';
import { QuotaMeter } from './QuotaMeter.tsx';
import { createQuotaStore, formatQuotaBytes } from './quotaStore.ts';

afterEach(cleanup);

const UNAVAILABLE: MailboxQuota = { status: 'unavailable', reason: 'no STORAGE resource' };
const reported = (used_bytes: number, limit_bytes?: number): MailboxQuota => ({
  status: 'reported',
  used_bytes,
  ...(limit_bytes !== undefined && { limit_bytes }),
  resource: 'STORAGE',
});

function openStore() {
  let tell: (event: EngineEvent) => void = () => {};
  const store = createQuotaStore({ onEngineEvent: (callback) => ((tell = callback), () => {}) });
  const say = (account_id: string, quota: MailboxQuota) =>
    act(() => tell({ event: 'mailbox_quota', account_id, quota }));
  return { store, say };
}

const shown = () => screen.queryByRole('status')?.textContent ?? null;

// The reading for b leaves a's line blank. Then 10,240 and 524,288 bytes divide by 1024 into 10 KB
// of 512 KB. The next reading has no limit and replaces the whole row, so the old limit is not
// carried over.
test('a mailbox shows its own latest reading, and none once its server tells none', () => {
  const { store, say } = openStore();
  render(<QuotaMeter store={store} accountId="a" />);
  const lines = [shown()];
  for (const [accountId, quota] of [
    ['b', reported(1)],
    ['a', reported(10_240, 524_288)],
    ['a', reported(2048)],
    ['a', UNAVAILABLE],
  ] as const) {
    say(accountId, quota);
    lines.push(shown());
  }
  assert.deepEqual(lines, [null, null, '10 KB of 512 KB', '2 KB used', null]);
});

test('without a mailbox, the first that has a reading is shown where that is wanted', () => {
  const { store, say } = openStore();
  // A reading without a mailbox is dropped by the store, which is why the snapshot below begins
  // with a.
  say('', reported(5));
  say('a', UNAVAILABLE);
  say('b', reported(2048, 4096));
  assert.deepEqual(
    store.getSnapshot().map(({ accountId, quota }) => `${accountId} ${quota.status}`),
    ['a unavailable', 'b reported'],
  );
  const { rerender } = render(<QuotaMeter store={store} />);
  assert.equal(shown(), null);
  rerender(<QuotaMeter store={store} showUnscoped />);
  assert.equal(shown(), '2 KB of 4 KB');
});

const MB = 1024 ** 2;
/**
 * One byte under a megabyte is 1023.999 KB, which would round to 1024, so it moves on to 1 MB.
 * Below ten of a unit one decimal is kept, as in 1.5 KB; from ten on there is none, so 15.3 GB
 * reads 15 GB.
 */
const sizes: [bytes: unknown, text: string][] = [
  [0, '0 bytes'],
  [1023, '1023 bytes'],
  [1536, '1.5 KB'],
  [MB - 1, '1 MB'],
  [15.3 * 1024 * MB, '15 GB'],
  [-1, ''],
  [Number.NaN, ''],
  ['12', ''],
];
for (const [bytes, text] of sizes) {
  test(`${String(bytes)} bytes read “${text}”`, () => assert.equal(formatQuotaBytes(bytes), text));
}
