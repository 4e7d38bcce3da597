/*
 * Checks what pages and the engine get back at the borders of the account code: the right to
 * write, mailbox settings, connecting and migration. Some functions are called directly; others
 * are registered on a fake desktop and reached by channel name, as a page would reach them. The
 * common rule is that a port that throws or is absent becomes an ordinary answer with a reason and
 * does not escape as an error.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { ConnectProviderResult } from '../../../bridge/accounts.ts';
import { IPC } from '../../../bridge/channels.ts';
import { createFakeDesktop } from '../../runtime/fakeDesktop.ts';
import { type ConnectPorts, registerMailboxAwareConnectHandlers } from './connect.ts';
import { createMailboxSettingsHandler } from './mailboxSettings.ts';
import { type BrokeredMigrationIpcPort, registerMigrationChannels } from './migration.ts';
import { isWritableEngineAccount } from './writableAccounts.ts';

/**
 * It never returns, so its type fits any port method that a test wants to fail.
 */
const fail = () => {
  throw new Error('unreadable');
};

// Either store is enough to make an account writable. A cloud id, a blank one and null are held by
// neither.
test('the engine may write only for accounts that a store on this device holds', () => {
  const native = { has: (id: string) => id === 'acc:ada' };
  const standalone = { get: (id: string) => (id === 'acc:gil' ? {} : null) };
  const holds = (id: unknown, stores: object = { native, standalone }) => isWritableEngineAccount(id, stores);
  assert.deepEqual(
    ['acc:ada', 'acc:gil', 'acc:eve', 'platform:3', ' ', null].map((id) => holds(id)),
    [true, true, false, false, false, false],
  );
  // A store that throws counts as one that does not hold the account, and the other is still
  // asked. When both throw, the answer is false.
  assert.equal(holds('acc:gil', { native: { has: fail }, standalone }), true);
  assert.equal(holds('acc:ada', { native: { has: fail }, standalone: { get: fail } }), false);
});

test('mailbox settings reach the engine only for its own accounts, and its refusal is passed on', async () => {
  const refusal = { event: 'task_result', request_id: 1, ok: false, error: 'scope missing' } as const;
  const sent: unknown[] = [];
  const change = createMailboxSettingsHandler({
    hasAccount: (id) => id !== 'platform:3',
    port: {
      async sendCommand(command) {
        sent.push(command);
        // The command is noted before this check, so the first call gets the engine's refusal and
        // the second finds the engine gone.
        if (sent.length > 1) throw new Error('engine restarting');
        return refusal;
      },
    },
  });
  const command = { command: 'get_settings', request_id: 1, account_id: 'acc:ada' };
  const rejected = (code: string, message: string) => ({ ok: false, rejection: { code, message } });
  assert.deepEqual(
    await change({ ...command, account_id: 'platform:3' }),
    rejected('unknown_account', "account 'platform:3' is not a writable engine account (read-only platform account?)"),
  );
  // The engine was reached and answered, so this is ok true even though the event inside says ok
  // false. A rejection is kept for commands that got no answer.
  assert.deepEqual(await change(command), { ok: true, event: refusal });
  assert.deepEqual(await change(command), rejected('no_engine', 'engine restarting'));
  // The command for the cloud account is missing here: it was turned down before the port was
  // called.
  assert.deepEqual(sent, [command, command]);
});

test('the cloud connects only the own mailbox; what is not there says so', async () => {
  const opened: ConnectProviderResult = { ok: true, provider: 'google', opened: true };
  // Registers the handlers anew for each question, so every call has just the ports it names.
  const ask = (channel: string, ports: ConnectPorts, ...input: unknown[]) => {
    const { desktop, call } = createFakeDesktop({ userData: '/nowhere' });
    registerMailboxAwareConnectHandlers(desktop.channels, ports);
    return call(channel, ...input);
  };
  const connect = (mailboxAddress: unknown, provider = 'google') =>
    ask(IPC.accountsConnectProvider, { providerConnector: { connect: async () => opened } }, provider, {
      mailboxAddress,
    });
  const failed = (detail: string) => ({ ok: false, provider: 'google', reason: 'connect_failed', detail });
  assert.deepEqual(await connect(''), opened);
  // The address is trimmed before it is judged, so the leading space does not make it invalid. The
  // array below holds a good address but is not a string, and so counts as invalid.
  assert.deepEqual(await connect(' Team@work.example'), failed('shared_mailbox_not_supported_on_this_path'));
  assert.deepEqual(await connect(['team@work.example']), failed('invalid_mailbox_address'));
  // The answer must name a provider from the known list, so an unknown one is reported under
  // 'm365'.
  assert.deepEqual(await connect('', 'other'), { ok: false, provider: 'm365', reason: 'unknown_provider' });
  // Without options the user's own mailbox is meant, so the call gets as far as the missing
  // connector.
  assert.deepEqual(await ask(IPC.accountsConnectProvider, {}, 'google'), failed('connector_unavailable'));

  const input = { provider: 'google', email: 'a@work.example' };
  assert.deepEqual(await ask(IPC.accountsConnectStandalone, {}, input), {
    ok: false,
    provider: 'google',
    reason: 'not_configured',
  });
});

test('a migration is asked only for cloud mailboxes, and only a finished one is a success', async () => {
  const ask = (channel: string, controller?: BrokeredMigrationIpcPort, id: unknown = 'platform:7') => {
    const { desktop, call } = createFakeDesktop({ userData: '/nowhere' });
    registerMigrationChannels(desktop.channels, controller);
    return call(channel, id);
  };
  const controller: BrokeredMigrationIpcPort = {
    // The rejection from fail has to come back as the detail 'unreadable' in the last check.
    list: async () => fail(),
    // An outcome that is neither finished nor refused: the page must get ok false together with
    // the outcome and detail as they are.
    run: async () => ({ outcome: 'verified_pending_revoke', detail: 'http_503' }),
    decline: async () => ({ ok: true }),
  };
  const refused = (detail: string) => ({ ok: false, outcome: 'refused', detail });
  // The id is judged before the controller is used; 'acc:ada' lacks the form of a cloud id such as
  // 'platform:7'.
  assert.deepEqual(await ask(IPC.accountsMigrationRun, controller, 'acc:ada'), refused('bad_platform_id'));
  assert.deepEqual(await ask(IPC.accountsMigrationRun), refused('migration_not_wired'));
  assert.deepEqual(await ask(IPC.accountsMigrationRun, controller), {
    ok: false,
    outcome: 'verified_pending_revoke',
    detail: 'http_503',
  });
  assert.deepEqual(await ask(IPC.accountsMigrationDecline, controller), { ok: true, outcome: 'declined' });
  assert.deepEqual(await ask(IPC.accountsMigrationList, controller), {
    ok: false,
    reason: 'unavailable',
    detail: 'unreadable',
  });
});
