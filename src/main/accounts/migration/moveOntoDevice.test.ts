/*
 * Drives createMoveOntoDevice with faked ports and a fake clock, to check what it adds around the
 * controller: waiting for letters, finishing a switch later and picking up a sign-in after a
 * restart. The fakes share a list of steps and an outbox that a test changes while a run is under
 * way. The state is read back from the settings, as the next start would find it.
 */
import assert from 'node:assert/strict';
import { afterEach, beforeEach, test, vi } from 'vitest';
import type { ClientCommand } from '../../../engine/commands.ts';
import type { EngineEvent } from '../../../engine/events.ts';
import { MemoryStore } from '../../settings/persistentStore.ts';
import { AccountMigrationStore } from './migrationStore.ts';
import { createMoveOntoDevice, type MoveOntoDevicePorts } from './moveOntoDevice.ts';

const ADA = 'platform:1';
const ADA_HERE = 'acc:ada@far.example';
const ROW = { account_id: ADA, email: 'ada@far.example', display_name: null, oauth_provider: 'google' as const };
const IDENTITY = { accountId: ADA_HERE, email: ROW.email, displayName: null, provider: 'google' as const };

// Waiting for a letter and trying again later hang on timers, so the tests move the clock
// themselves.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function start(settings = new MemoryStore()) {
  const steps: string[] = [];
  const outbox = { leaving: 0, waiting: 0 };
  let awaited = '';
  const server = { host: '', port: 0, security: 'none', username: '', password: '' } as const;
  const ports = {
    settings,
    inventory: {
      listBrokered: async () => ({ ok: true, accounts: [ROW] }),
      carryLastSynced() {},
      recordExclusion: () => true,
    },
    identities: { get: () => IDENTITY },
    signIns: {
      connector: {
        async connect() {
          steps.push('sign in');
          return { ok: true, provider: 'google', accountId: ADA_HERE };
        },
      },
      tokens: { getVerified: () => ({ access_token: 'a', expires_at: '2030' }), isSaved: () => true },
      configOf: () => ({ account_id: ADA_HERE, email: ROW.email, display_name: null, imap: server, smtp: server }),
    },
    engine: {
      nextRequestId: () => 1,
      onEvent: () => () => {},
      async sendCommand({ command }: ClientCommand): Promise<EngineEvent> {
        steps.push(command);
        // The letter turns up during the named command. With "rekey_account" that lies after the
        // check before the sign-in and before the one that guards hiding and revoking.
        if (command === awaited) outbox.waiting = 1;
        return command === 'test_account'
          ? { event: 'account_probe_result', request_id: 1, ok: true, legs: [] }
          : { event: 'task_result', request_id: 1, ok: true, error: null };
      },
    },
    cloud: {
      isListed: () => true,
      forget() {},
      refresh() {},
      async revoke() {
        steps.push('revoke');
        // Both tests still end as "migrated" after this answer, so a mailbox the cloud does not
        // find counts as revoked.
        return { ok: false, reason: 'http_404' };
      },
    },
    letters: { isAnyLeaving: () => outbox.leaving > 0, isAnyWaiting: () => outbox.waiting > 0 },
    async moveChoices() {},
    // Noted here and not in recordExclusion, so "hide" means that the move has announced it.
    onHidden: () => void steps.push('hide'),
  };
  // The fakes hold just what these tests reach, hence the cast.
  const move = createMoveOntoDevice(ports as unknown as MoveOntoDevicePorts);
  return {
    move,
    steps,
    outbox,
    letterComesWith: (command: string) => void (awaited = command),
    state: () => new AccountMigrationStore(settings).get(ADA)?.state,
  };
}

test('the cloud keeps its access until the last letter has left, and the switch then ends by itself', async () => {
  const { move, steps, outbox, state, letterComesWith } = start();
  outbox.waiting = 1;
  assert.equal((await move.controller.run(ADA)).outcome, 'refused');
  outbox.waiting = 0;
  outbox.leaving = 1;
  // Kept as a promise, because the run waits for the leaving letter and awaiting it here would
  // stop the clock from being moved.
  const run = move.controller.run(ADA);
  await vi.advanceTimersByTimeAsync(3000);
  assert.deepEqual(steps, []);
  outbox.leaving = 0;
  // The next is written while the mail is on its way.
  letterComesWith('rekey_account');
  await vi.advanceTimersByTimeAsync(1000);
  // The mail has moved and the account is proven, but the new letter holds back the rest, so
  // neither hide nor revoke is in the list.
  assert.deepEqual([(await run).outcome, state()], ['verified_pending_revoke', 'verified']);
  assert.deepEqual(steps, ['sign in', 'rekey_account', 'test_account']);

  await vi.advanceTimersByTimeAsync(20_000);
  assert.equal(state(), 'verified');
  outbox.waiting = 0;
  await vi.advanceTimersByTimeAsync(10_000);
  // The first three steps belong to the run above. What follows is hide and revoke alone, without
  // a second sign-in or rekey.
  assert.deepEqual([steps.slice(3), state()], [['hide', 'revoke'], 'migrated']);
});

test('a sign-in that was over just before the program died needs no second one', async () => {
  const settings = new MemoryStore();
  // The controller by itself does not resume "prompted". The faked tokens and identity show that
  // the sign-in was finished, and the record has no account id yet.
  new AccountMigrationStore(settings).put({
    platformId: ADA,
    email: ROW.email,
    provider: 'google',
    state: 'prompted',
  });
  const { move, steps, state } = start(settings);
  move.engineStarted();
  // Moves no time, but lets the pending promises and the timers already due run.
  await vi.advanceTimersByTimeAsync(0);
  assert.deepEqual(steps, ['rekey_account', 'test_account', 'hide', 'revoke']);
  assert.equal(state(), 'migrated');
});
