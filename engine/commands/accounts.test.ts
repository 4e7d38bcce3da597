import assert from 'node:assert/strict';
import { test, vi } from 'vitest';
import type { AccountConfig } from '../../src/engine/accounts.ts';
import type { Engine, MailStore } from '../types.ts';
import { createAccountFamily } from './accounts.ts';

const startFamily = (store: Partial<MailStore>) =>
  createAccountFamily({ store, emit() {}, log() {}, now: Date.now } as unknown as Engine);

test('an account goes on under its own id when its mail cannot be moved, or is there already', async () => {
  const { accounts, family } = startFamily({
    rekeyAccount() {
      throw new Error('database or disk is full');
    },
  });
  const moves: string[] = [];
  accounts.onMoved((from, to) => moves.push(`${from} to ${to}`));
  const { add_account: add, rekey_account: rekey } = family.handlers as Required<typeof family.handlers>;
  const away = { host: '127.0.0.1', port: 1, security: 'tls', username: 'ann', password: 'secret' } as const;
  const config: AccountConfig = { account_id: 'acc:old', email: 'a@b', display_name: null, imap: away, smtp: away };
  await add({ command: 'add_account', request_id: 1, config });
  const move = (to: string) =>
    rekey({ command: 'rekey_account', request_id: 2, from_account_id: 'acc:old', to_account_id: to });

  await assert.rejects(async () => move('acc:new'), /disk is full/);
  assert.deepEqual(await move('acc:old'), { event: 'task_result', request_id: 2, ok: true, error: null });
  assert.deepEqual([accounts.all().map((session) => session.config.account_id), moves], [['acc:old'], []]);
  await family.stop!();
});

test('a removal that takes long says so in time, and blames no server', async () => {
  vi.useFakeTimers();
  const { family } = startFamily({ removeAccount: () => new Promise(() => {}) });
  const answer = family.handlers.remove_account!({ command: 'remove_account', request_id: 1, account_id: 'acc:a' });
  await vi.advanceTimersByTimeAsync(28_000);
  vi.useRealTimers();
  const error = 'There is so much mail that deleting it takes a while.';
  assert.deepEqual(await answer, { event: 'task_result', request_id: 1, ok: false, error });
});
