/*
 * Runs BrokeredMigrationController with a real AccountMigrationStore over memory, while fakes
 * stand in for the sign-in, the engine and the cloud. A fake notes its name when it is called, so
 * a test compares the order of the steps, the outcome and the recorded state. Making a second
 * controller over the same store plays a restart of the program, since the store is what the two
 * have in common. The later tests leave the controller aside and check how the store reads damaged
 * records, and how the engine's rekey and the on-device check turn answers into reasons.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { accountIdForEmail } from '../../../engine/accounts.ts';
import type { EngineEvent } from '../../../engine/events.ts';
import { MemoryStore } from '../../settings/persistentStore.ts';
import type { PlatformListResult } from '../inventory.ts';
import { createEngineRekey } from './engineRekey.ts';
import { BrokeredMigrationController, type BrokeredMigrationDeps } from './migrationController.ts';
import { AccountMigrationStore, MIGRATION_KEY, type MigrationRecord, type MigrationState } from './migrationStore.ts';
import { createOnDeviceVerifier, type OnDeviceVerifierPorts } from './onDeviceVerifier.ts';

const ADA = 'platform:1';
/**
 * Has to equal what accountIdForEmail makes of EMAIL, because the controller compares the
 * connected and the recorded account with that value.
 */
const ADA_HERE = 'acc:ada@far.example';
const EMAIL = 'ada@far.example';
const row = (id: string, email: string) => ({
  account_id: id,
  email,
  display_name: null,
  oauth_provider: 'google' as const,
});
/**
 * Its promise does not settle, which stands for a browser page left open or an engine that keeps
 * silent.
 */
const never = () => Promise.withResolvers<never>().promise;
/**
 * Builds a step that reports failure by its answer; BROKEN covers the other way, where the step
 * throws.
 */
const refuse = (reason: string) => async () => ({ ok: false as const, reason });

/** A program that starts anew over the same records, with everything around it going well unless the test says otherwise. */
function start(store: AccountMigrationStore, changes: Partial<BrokeredMigrationDeps> = {}) {
  // Shared by the wrapped steps of one start, so a second start over the same store begins with an
  // empty list.
  const steps: string[] = [];
  const noting =
    <Args extends unknown[], Answer>(name: string, step: (...args: Args) => Answer) =>
    (...args: Args): Answer => {
      // Noted before the step runs, so one that throws or hangs is in the list too.
      steps.push(name);
      return step(...args);
    };
  const deps: BrokeredMigrationDeps = {
    listBrokered: async () => ({ ok: true, accounts: [row(ADA, EMAIL), row('platform:2', 'bo@far.example')] }),
    connect: async ({ provider, email }) => ({ ok: true, provider, accountId: accountIdForEmail(email) }),
    accountIdForEmail,
    rekeyLocalMailbox: async () => ({ ok: true }),
    verifyOnDevice: async () => ({ ok: true }),
    carryLastSynced: () => {},
    recordExclusion: () => true,
    revokeBrokered: async () => ({ ok: true }),
    store,
    ...changes,
  };
  // Taken out after the changes were merged, so a replaced step is noted like the default one. The
  // list of mailboxes and the check for waiting letters are not wrapped and leave no name.
  const { connect, rekeyLocalMailbox, carryLastSynced, verifyOnDevice, recordExclusion, revokeBrokered } = deps;
  const controller = new BrokeredMigrationController({
    ...deps,
    connect: noting('connect', connect),
    rekeyLocalMailbox: noting('rekey', rekeyLocalMailbox),
    carryLastSynced: noting('carry', carryLastSynced),
    verifyOnDevice: noting('verify', verifyOnDevice),
    recordExclusion: noting('hide', recordExclusion),
    revokeBrokered: noting('revoke', revokeBrokered),
  });
  return { controller, steps };
}

interface Stop {
  name: string;
  fault: Partial<BrokeredMigrationDeps>;
  /**
   * Names joined by spaces, in the order of the calls; an empty string means that the run ended
   * before the sign-in.
   */
  steps: string;
  outcome: string;
  detail?: string;
  /**
   * Left out when the run is refused before its first write, so that the store has no record at
   * all.
   */
  state?: MigrationState;
  /** What the next start of the program does by itself. */
  resumed: string;
}

/**
 * Throws at once instead of returning a rejected promise. The controller's attempt calls the step
 * inside its try, so both become a reason such as "rekey_threw: engine pipe closed".
 */
const BROKEN = () => {
  throw new Error('engine pipe closed');
};
/**
 * What is resumed follows from the recorded state. A failed check leaves "rekeyed", so the next
 * start begins with verify and neither moves the mail nor carries the sync time again. Hiding has
 * no state of its own: after a failed revoke the record says "verified", and the next start
 * repeats hide as well as revoke. "declined" and "failed" come before "connected", so a restart
 * leaves them alone.
 */
const stops: Stop[] = [
  {
    name: 'nothing fails',
    fault: {},
    steps: 'connect rekey carry verify hide revoke',
    outcome: 'migrated',
    state: 'migrated',
    resumed: '',
  },
  {
    name: 'the user closes the page',
    fault: { connect: async ({ provider }) => ({ ok: false, provider, reason: 'cancelled' }) },
    steps: 'connect',
    outcome: 'declined',
    state: 'declined',
    resumed: '',
  },
  {
    name: 'the provider refuses, and says more than it should',
    fault: {
      // The secret must be gone from the outcome, not just from the record. Scrubbing takes the
      // closing parenthesis along with the value, which is why the expected detail ends in
      // "[scrubbed]".
      connect: async ({ provider }) => ({
        ok: false,
        provider,
        reason: 'auth_failed',
        detail: 'no access (refresh_token=hush)',
      }),
    },
    steps: 'connect',
    outcome: 'failed',
    detail: 'auth_failed: no access (refresh_token=[scrubbed]',
    state: 'failed',
    resumed: '',
  },
  {
    name: 'another mailbox was connected',
    fault: { connect: async ({ provider }) => ({ ok: true, provider, accountId: 'acc:eve@far.example' }) },
    steps: 'connect',
    outcome: 'failed',
    detail: 'identity_mismatch',
    state: 'failed',
    resumed: '',
  },
  {
    name: 'the engine does not answer',
    fault: { rekeyLocalMailbox: refuse('rekey_timeout') },
    steps: 'connect rekey',
    outcome: 'failed',
    detail: 'rekey_failed: rekey_timeout',
    state: 'connected',
    resumed: 'rekey carry verify hide revoke',
  },
  {
    name: 'the engine dies',
    fault: { rekeyLocalMailbox: BROKEN },
    steps: 'connect rekey',
    outcome: 'failed',
    detail: 'rekey_failed: rekey_threw: engine pipe closed',
    state: 'connected',
    resumed: 'rekey carry verify hide revoke',
  },
  {
    name: 'the new account does not work',
    fault: { verifyOnDevice: refuse('not_configured') },
    steps: 'connect rekey carry verify',
    outcome: 'failed',
    detail: 'verify_failed: not_configured',
    state: 'rekeyed',
    resumed: 'verify hide revoke',
  },
  {
    name: 'the old one cannot be hidden',
    fault: { recordExclusion: () => false },
    steps: 'connect rekey carry verify hide',
    outcome: 'failed',
    detail: 'exclusion_failed',
    state: 'verified',
    resumed: 'hide revoke',
  },
  {
    name: 'the cloud is away',
    fault: { revokeBrokered: refuse('http_503') },
    steps: 'connect rekey carry verify hide revoke',
    outcome: 'verified_pending_revoke',
    detail: 'revoke_failed: http_503',
    state: 'verified',
    resumed: 'hide revoke',
  },
  {
    name: 'a letter waits to leave through the cloud',
    fault: { whyLettersStay: async () => 'a letter waits' },
    steps: '',
    outcome: 'refused',
    detail: 'a letter waits',
    resumed: '',
  },
];

for (const { name, fault, steps: taken, outcome, detail, state, resumed } of stops) {
  test(`a move goes as far as it can, and on from there, when ${name}`, async () => {
    const store = new AccountMigrationStore(new MemoryStore(), () => 5);
    const first = start(store, fault);
    assert.deepEqual(await first.controller.run(ADA), {
      platformId: ADA,
      email: EMAIL,
      outcome,
      ...(detail !== undefined && { detail }),
    });
    assert.deepEqual([first.steps.join(' '), store.get(ADA)?.state], [taken, state]);

    // The same records with the fault gone, as after a restart.
    const second = start(store);
    await second.controller.resumeInterrupted();
    assert.equal(second.steps.join(' '), resumed);

    // Whatever happened, the user can still ask for it, and the other mailbox was never touched.
    const isDone = state === 'migrated' || resumed !== '';
    // A third start asks for the move itself. If the first run or the resumed one came to the end,
    // it finds "migrated" and does nothing; otherwise it signs in afresh and goes all the way.
    assert.equal((await start(store).controller.run(ADA)).outcome, isDone ? 'already_migrated' : 'migrated');
    // By now each case has ended as "migrated". The reason of an earlier stop is gone because put
    // carries over the account id and the attempts from the old record, but not the reason.
    const { standaloneAccountId, reason } = store.get(ADA)!;
    assert.deepEqual([standaloneAccountId, reason, store.get('platform:2')], [ADA_HERE, undefined, null]);
  });
}

/**
 * "prompted" resumes nothing, as the sign-in was not recorded as finished and going on would need
 * the browser. The others start with the step after the one they name.
 */
const STATES: [MigrationState, string][] = [
  ['prompted', ''],
  ['connected', 'rekey carry verify hide revoke'],
  ['rekeyed', 'verify hide revoke'],
  ['verified', 'hide revoke'],
  ['migrated', ''],
];
test('a program that was killed at any step goes on with the next one, and opens no browser', async () => {
  for (const [state, expected] of STATES) {
    const store = new AccountMigrationStore(new MemoryStore());
    // The account id must fit the email, or the controller would stop with
    // identity_mismatch_recorded_account before any step.
    store.put({ platformId: ADA, email: EMAIL, provider: 'google', state, standaloneAccountId: ADA_HERE });
    const { controller, steps } = start(store);
    await controller.resumeInterrupted();
    assert.equal(steps.join(' '), expected, state);
  }
});

test('nothing is attempted with a list that cannot be read, a strange id, a foreign record or beside another move', async () => {
  const store = new AccountMigrationStore(new MemoryStore());
  const unreadable: PlatformListResult = { ok: false, reason: 'http', detail: 'http_503' };
  const away = start(store, { listBrokered: async () => unreadable });
  assert.deepEqual(await away.controller.resumeInterrupted(), unreadable);
  assert.deepEqual(await away.controller.list(), unreadable);
  // list and resumeInterrupted hand the failure on as it is, while run folds its reason into the
  // detail and drops "http_503".
  assert.equal((await away.controller.run(ADA)).detail, 'inventory_unreadable: http');

  const waiting = start(store, { connect: never });
  // Not awaited, since it cannot end. run sets its flag before its first await, so the call on the
  // next line already finds it set.
  void waiting.controller.run(ADA);
  assert.equal((await waiting.controller.run('platform:2')).detail, 'migration_in_progress');

  // The flag belongs to one controller, so this new one is not held up by the run that hangs.
  const { controller, steps } = start(store);
  assert.equal((await controller.run('platform:9')).detail, 'not_a_brokered_account');
  // "verified" lies past the sign-in, so the recorded account is compared with the one the email
  // gives. They differ, and the run ends before it calls a step.
  store.put({ platformId: ADA, email: EMAIL, provider: 'google', state: 'verified', standaloneAccountId: 'acc:eve' });
  assert.equal((await controller.run(ADA)).detail, 'identity_mismatch_recorded_account');
  assert.deepEqual(steps, []);

  assert.deepEqual(await controller.decline('platform:2'), { ok: true });
  const list = await controller.list();
  // The mismatch wrote nothing: the first record still says "verified" and has no reason.
  // Declining did write one for the second mailbox.
  assert.deepEqual(list.ok && list.items.map(({ state, reason }) => `${state} ${reason}`), [
    'verified undefined',
    'declined user_declined',
  ]);
});

test('records that make no sense count as none, and stay as they are', () => {
  const settings = new MemoryStore();
  // The first record can be mended: its email is trimmed, 2.7 attempts become 2 and the missing
  // time becomes 0. The others fail on an empty email, an unknown provider and an unknown state.
  settings.set(MIGRATION_KEY, {
    [ADA]: { email: ' ada@far.example ', provider: 'google', state: 'rekeyed', attempts: 2.7 },
    'platform:2': { email: '', provider: 'google', state: 'rekeyed' },
    'platform:3': { email: 'x@y', provider: 'yahoo', state: 'rekeyed' },
    'platform:4': { email: 'x@y', provider: null, state: 'dancing' },
  });
  const store = new AccountMigrationStore(settings, () => 9);
  const ada: MigrationRecord = { email: EMAIL, provider: 'google', state: 'rekeyed', at: 0, attempts: 2 };
  assert.deepEqual(store.list(), [{ platformId: ADA, ...ada }]);
  // Counts on from the mended record, so 2 attempts become 3, and the time comes from the clock
  // given to the store.
  assert.deepEqual(
    store.put({ platformId: ADA, email: EMAIL, provider: null, state: 'failed', reason: 'why' }),
    { email: EMAIL, provider: null, state: 'failed', reason: 'why', at: 9, attempts: 3 }, //
  );
  assert.equal(store.put({ platformId: ' ', email: EMAIL, provider: null, state: 'failed' }), null);
  // Still four: put replaces the entry of its own id and copies the rest as stored, including the
  // three it cannot read.
  assert.equal(Object.keys(settings.get(MIGRATION_KEY, {}) as object).length, 4);
});

/**
 * An undefined reason stands for success. A refusal with a blank error still needs a reason, hence
 * "rekey_refused".
 */
const answers: [name: string, answer: () => Promise<EngineEvent>, reason: string | undefined][] = [
  ['yes', async () => ({ event: 'task_result', request_id: 1, ok: true, error: null }), undefined],
  ['no', async () => ({ event: 'task_result', request_id: 1, ok: false, error: ' ' }), 'rekey_refused'],
  ['another event', async () => ({ event: 'accounts', request_id: 1, accounts: [] }), 'rekey_unexpected_accounts'],
  ['its death', async () => BROKEN(), 'rekey_failed: engine pipe closed'],
  ['silence', never, 'rekey_timeout'],
];
test('whatever the engine answers to the order to move mail has a reason', async () => {
  for (const [name, sendCommand, reason] of answers) {
    // With silence the order has to give up by itself, as the promise it waits for does not
    // settle.
    const result = await createEngineRekey({ sendCommand, nextRequestId: () => 1 }, 20)(ADA, ADA_HERE);
    assert.equal(result.ok ? undefined : result.reason, reason, name);
  }
});

test('an account proves itself by what the next start would find, and then at its servers', async () => {
  // The two subject ids matter for m365: with a blank one the bundle is turned down, though its
  // access token is there.
  const tokens = { access_token: 'a', expires_at: '2030', subject_tenant_id: 't', subject_object_id: 'o' };
  const identity = { accountId: ADA_HERE, email: EMAIL, displayName: null, provider: 'm365' as const };
  const probed: EngineEvent = { event: 'account_probe_result', request_id: 1, ok: true, legs: [] };
  const server = { host: '', port: 0, security: 'none', username: '', password: '' } as const;
  const config = { account_id: ADA_HERE, email: EMAIL, display_name: null, imap: server, smtp: server };
  // Ports with which the check succeeds. A case below replaces one of them, so the reason it gets
  // can come from that fault alone.
  const well: OnDeviceVerifierPorts = {
    readTokens: () => tokens,
    identityOf: () => identity,
    configOf: () => config,
    engine: { nextRequestId: () => 1, sendCommand: async () => probed },
  };
  // Spreading a case replaces the engine as a whole, so nextRequestId has to be copied in again.
  const answering = (answer: EngineEvent) => ({ engine: { ...well.engine, sendCommand: async () => answer } });
  const cases: [Partial<OnDeviceVerifierPorts>, string | undefined][] = [
    [{}, undefined],
    [{ readTokens: BROKEN }, 'token_vault_unreadable'],
    [{ readTokens: () => null }, 'no_verified_token_bundle'],
    [{ readTokens: () => ({ ...tokens, subject_object_id: ' ' }) }, 'm365_subject_binding_missing'],
    [{ identityOf: () => null }, 'identity_record_missing'],
    [{ configOf: () => null }, 'not_configured'],
    [{ configOf: () => ({ ...config, account_id: 'acc:eve' }) }, 'probe_account_mismatch'],
    [answering({ ...probed, ok: false, error: 'no mailbox' }), 'probe_refused: no mailbox'],
    [answering({ event: 'accounts', request_id: 1, accounts: [] }), 'probe_unexpected_accounts'],
    [{ engine: { ...well.engine, sendCommand: BROKEN } }, 'probe_failed: engine pipe closed'],
  ];
  for (const [fault, reason] of cases) {
    const verify = createOnDeviceVerifier({ ...well, ...fault });
    const result = await verify({ accountId: ADA_HERE, provider: 'm365', email: EMAIL });
    assert.equal(result.ok ? undefined : result.reason, reason);
  }
});
