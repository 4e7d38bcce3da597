import assert from 'node:assert/strict';
import { test, vi } from 'vitest';
import type { AccountConfig } from '../../src/engine/accounts.ts';
import { systemClock } from '../system/clock.ts';
import type { AccountChange, AccountMail } from '../store/accountMail.ts';
import type { Engine } from '../types.ts';
import { createAccountFamily } from './accounts.ts';

/**
 * By default nothing is noted, expected or gone, so a test gives only the calls that its path
 * reaches.
 */
const startFamily = (accountMail: Partial<AccountMail>) => {
  const here = { noted: () => [], isExpecting: () => false, isGone: () => false };
  const store = { accountMail: { ...here, ...accountMail } };
  const checkpoints = { run: async () => {}, settled: async () => {} };
  return createAccountFamily({
    store,
    checkpoints,
    emit() {},
    publish() {},
    log() {},
    ...systemClock,
  } as unknown as Engine);
};
/**
 * Good enough for `configFault`: it has a host, the lowest port that is taken, and TLS.
 */
const away = { host: '127.0.0.1', port: 1, security: 'tls', username: 'ann', password: 'secret' } as const;
const config: AccountConfig = { account_id: 'acc:old', email: 'a@b', display_name: null, imap: away, smtp: away };
/**
 * The code matters: `finish` waits and tries again on `SQLITE_FULL`, and passes on any other
 * error.
 */
const diskIsFull = () => {
  throw Object.assign(new Error('database or disk is full'), { code: 'SQLITE_FULL' });
};

test('an account goes on under its own id when its mail cannot be moved, or is there already', async () => {
  const { accounts, family } = startFamily({ note: diskIsFull });
  const moves: string[] = [];
  accounts.onMoved((from, to) => void moves.push(`${from} to ${to}`));
  const { add_account: add, rekey_account: rekey } = family.handlers as Required<typeof family.handlers>;
  await add({ command: 'add_account', request_id: 1, config });
  const move = (to: string) =>
    rekey({ command: 'rekey_account', request_id: 2, from_account_id: 'acc:old', to_account_id: to });

  // Both sessions are stopped before `note` throws, so the old account has to be started again.
  await assert.rejects(async () => move('acc:new'), /disk is full/);
  assert.deepEqual(await move('acc:old'), { event: 'task_result', request_id: 2, ok: true, error: null });
  assert.deepEqual([accounts.all().map((session) => session.config.account_id), moves], [['acc:old'], []]);
  await family.stop!();
});

test('a removal that has to wait for room on the disk is answered, because it ends for certain', async () => {
  vi.useFakeTimers();
  const noted: AccountChange[] = [];
  const { family } = startFamily({
    note: (accountId, newId) => void noted.push({ accountId, newId, stage: 'noted' }),
    noted: () => noted,
    carryOut: diskIsFull,
  });
  const answer = family.handlers.remove_account!({ command: 'remove_account', request_id: 1, account_id: 'acc:a' });
  // Past the 20 seconds after which a noted change is answered, and within the 30 that a request
  // may take.
  await vi.advanceTimersByTimeAsync(28_000);
  vi.useRealTimers();
  assert.deepEqual(await answer, { event: 'task_result', request_id: 1, ok: true, error: null });
  // The pause for a full disk hangs on a fake timer that no longer fires. Stopping aborts it.
  await family.stop!();
});

test('what an earlier run of the engine began with an account ends before the account runs', async () => {
  const steps: string[] = [];
  const change: AccountChange = { accountId: config.account_id, newId: 'acc:new', stage: 'moving' };
  const { accounts, family } = startFamily({
    noted: () => [change],
    *carryOut() {
      yield [];
      steps.push('mail is moved');
    },
    end: () => void (change.stage = 'moved'),
    *tidy() {},
  });
  // Still in time: the change begun at creation takes its first step in a later microtask.
  accounts.onMoved((from, to) => void steps.push(`${from} is ${to}`));
  accounts.onStarted(() => void steps.push('account runs'));
  await family.handlers.add_account!({ command: 'add_account', request_id: 1, config });
  assert.deepEqual(steps, ['mail is moved', 'acc:old is acc:new', 'account runs']);
  await family.stop!();
});
