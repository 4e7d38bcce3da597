/*
 * Plays short histories of one account through a fresh ledger and reads, after each step, whether
 * its first synchronisation still goes on. Engine events and lists of accounts both feed that
 * answer, so each expectation turns on the order of the steps.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { SyncState } from '../../engine/events.ts';
import type { AccountSummary } from './accountRecord.ts';
import { createHealthLedger } from './healthLedger.ts';

test('a first synchronisation lasts until one has come to its end, and an older account has none', () => {
  const told = (row: Partial<AccountSummary>, ...steps: (SyncState | 'list' | 'erased')[]) => {
    const ledger = createHealthLedger();
    return steps.map((step) => {
      if (step === 'list') ledger.follow([{ accountId: 'a', ...row } as AccountSummary], 9);
      else if (step === 'erased') ledger.observe({ event: 'mail_erased' }, 9);
      else ledger.observe({ event: 'sync_status', account_id: 'a', state: step }, 9);
      // The ledger deletes a flag that doesn't hold, so a missing one counts as false.
      return ledger.statuses().get('a')?.isFirstSync === true;
    });
  };
  const [connecting, syncing, error, idle] = [
    { state: 'connecting' },
    { state: 'syncing', progress: 0.2 },
    { state: 'error', message: 'offline: far.example' },
    { state: 'idle' },
  ] as const;
  assert.deepEqual(told({}, connecting, 'list', syncing, error, syncing, idle, syncing), [
    true,
    true,
    true,
    true,
    true,
    false,
    false,
  ]);
  // The first event finds no earlier time and takes the account for a new one; the 5 in the list
  // then corrects that.
  assert.deepEqual(told({ lastSyncedAtMs: 5 }, connecting, 'list', syncing), [true, false, false]);
  // Another server: the list still tells of the former one.
  const anew = { state: 'connecting', starts_over: true } as const;
  // `anew`, heard at 9, forgets the account and notes that time. The list's 5 is not later than 9
  // and is passed over, so the flag holds until `idle`.
  assert.deepEqual(told({ lastSyncedAtMs: 5 }, 'list', idle, anew, 'list', syncing, idle), [
    false,
    false,
    true,
    true,
    true,
    false,
  ]);
  // After an erase each begins again.
  assert.deepEqual(told({}, idle, 'list', 'erased', 'list', syncing, idle), [false, false, false, false, true, false]);
  // Broken off in an earlier run; a list that was read before the end came is not believed.
  const begun = { lastSyncedAtMs: 5, isFirstSync: true } as const;
  assert.deepEqual(told(begun, 'list', error, idle, 'list'), [true, true, false, false]);
});
