import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate as turn, setTimeout as wait } from 'node:timers/promises';
import { test } from 'vitest';
import type { AccountRow } from '../../../bridge/accounts.ts';
import { until } from '../../../tools/until.ts';
import type { ClientCommand } from '../../engine/commands.ts';
import type { EngineEvent } from '../../engine/events.ts';
import type { PlatformListResult } from '../accounts/inventory.ts';
import { MemoryStore, type SettingsFileState } from '../settings/persistentStore.ts';
import { SettingsStore } from '../settings/settingsStore.ts';
import { createCloudAccounts } from './cloudAccounts.ts';

const row = (id: number, oauth_provider: AccountRow['oauth_provider'], send = true): AccountRow => ({
  account_id: `platform:${id}`,
  email: `box${id}@mail.example`,
  display_name: null,
  source: 'platform',
  capabilities: { send },
  oauth_provider,
});
const GOOGLE = row(1, 'google');
const MICROSOFT = row(2, 'm365', false);
const PROTON = row(3, null);

/** What outlives the program. */
const newProfile = () => ({ userData: mkdtempSync(join(tmpdir(), 'cloud-accounts-')), settings: new MemoryStore() });

/** One run of the program, with a cloud, a sign-in and an engine that the test plays. */
function run(
  { userData, settings }: ReturnType<typeof newProfile>,
  settingsState: SettingsFileState['kind'] = 'ready',
) {
  const jwtListeners = new Set<(jwt: string | null) => void>();
  const engineListeners = new Set<(event: EngineEvent) => void>();
  let comeBack = () => {};
  const pushed: string[] = [];
  const commands: string[] = [];
  const world = {
    jwt: null as string | null,
    isSignedOut: false,
    /** Or why none is given. */
    access: 'http_403',
    cloud: { ok: true, accounts: [GOOGLE, MICROSOFT, PROTON] } as PlatformListResult | Promise<PlatformListResult>,
    settings: new SettingsStore(settings),
    /** How often windows were told to read the list anew. */
    timesCalled: 0,
  };
  const emit = (event: EngineEvent) => engineListeners.forEach((listener) => listener(event));
  const state = { kind: settingsState, reason: 'damaged' } as SettingsFileState;
  const accounts = createCloudAccounts({
    userData,
    settings: {
      path: '',
      state: () => state,
      get: (key, fallback) => settings.get(key, fallback),
      set: (key, value) => settings.set(key, value),
      delete: (key) => settings.delete(key),
    },
    env: {},
    source: { listResult: async () => world.cloud },
    api: {
      get: async () =>
        world.access === 'given' ? { ok: true, data: { access_token: 'x' } } : { ok: false, reason: world.access },
    },
    session: {
      getCurrentJwt: () => world.jwt,
      onJwtChange: (listener) => (jwtListeners.add(listener), () => void jwtListeners.delete(listener)),
      isSignedOut: () => world.isSignedOut,
    },
    supervisor: {
      nextRequestId: () => 1,
      onEvent: (listener) => (engineListeners.add(listener), () => void engineListeners.delete(listener)),
      status: () => ({ phase: 'running' }) as never,
      async sendCommand(command: ClientCommand) {
        const account = command.command === 'add_account' ? command.config : command;
        commands.push(
          `${command.command.replace('_account', '')} ${'account_id' in account ? account.account_id : ''}`,
        );
        return { event: 'task_result', request_id: 1, ok: true, error: null };
      },
    },
    onReturn: (listener) => ((comeBack = listener), () => {}),
    publish(event) {
      if (event.event !== 'account_state') return;
      pushed.push(`${event.state.is_unlinked ? 'unlinked' : event.state.state} ${event.account_id}`);
    },
    onOwnerLeft: () => pushed.push('owner left'),
    forgetTraces: () => {},
    broadcastAccountRoutesChanged: () => (world.timesCalled += 1),
    lookAgainMs: 30,
    accessLookMs: 5,
  });
  accounts.start();
  return {
    accounts,
    world,
    emit,
    comeBack: () => comeBack(),
    sign(jwt: string | null, isOver = jwt === null) {
      Object.assign(world, { jwt, isSignedOut: isOver });
      for (const listener of jwtListeners) listener(jwt);
    },
    /** What windows and engine were told since the last question, once nothing more comes. */
    async told() {
      for (let turns = 0; turns < 20; turns++) await turn();
      return { windows: pushed.splice(0), engine: commands.splice(0) };
    },
    idle: (id: string) => emit({ event: 'sync_status', account_id: id, state: { state: 'idle' } }),
  };
}

const QUIET = { windows: [], engine: [] };

/** Signed in, with two mailboxes that the engine holds, of which one has been read. */
async function begin(profile = newProfile()) {
  new SettingsStore(profile.settings).setIngestionAutoPopulate(true);
  const program = run(profile);
  program.accounts.engineStarted();
  program.sign('first');
  await program.told();
  program.idle('platform:1');
  return { ...program, profile };
}

test('mailboxes of the cloud are listed and given to the engine once, however often the sign-in is renewed', async () => {
  const profile = newProfile();
  new SettingsStore(profile.settings).setIngestionAutoPopulate(true);
  const { accounts, sign, told, idle, emit } = run(profile);
  accounts.engineStarted();
  assert.deepEqual(await told(), QUIET);
  sign('first');
  const windows = ['updated platform:1', 'updated platform:2', 'updated platform:3'];
  assert.deepEqual(await told(), { windows, engine: ['add platform:1', 'add platform:2'] });
  sign('second');
  assert.deepEqual(await told(), { windows, engine: [] });
  // The next engine knows nothing.
  accounts.engineStarted();
  assert.deepEqual((await told()).engine, ['add platform:1', 'add platform:2']);

  const served = () => ['platform:1', 'platform:2', 'platform:3'].filter(accounts.isServedHere);
  assert.deepEqual(served(), []);
  idle('platform:1');
  idle('platform:3');
  assert.deepEqual(served(), ['platform:1']);
  emit({ event: 'sync_status', account_id: 'platform:1', state: { state: 'connecting', starts_over: true } });
  assert.deepEqual(served(), []);
  assert.deepEqual(['platform:3', 'platform:4', 'acc:x'].map(accounts.isOwned), [true, false, false]);
  assert.deepEqual(['platform:1', 'platform:2'].map(accounts.maySend), [true, false]);
  assert.deepEqual(accounts.configOf('platform:2')?.oauth, { mode: 'platform_brokered', provider: 'm365' });
  assert.equal(accounts.configOf('platform:3'), null);
});

test('a start without the cloud has the mailboxes whose mail is here, and a token that is missing takes none away', async () => {
  const { profile } = await begin();
  const next = run(profile);
  next.accounts.engineStarted();
  assert.deepEqual(await next.told(), { windows: [], engine: ['add platform:1', 'add platform:2'] });
  assert.deepEqual(next.accounts.source.known(), [GOOGLE, MICROSOFT]);
  assert.equal((await next.accounts.source.listResult()).ok, false);
  assert.deepEqual(['platform:1', 'platform:2'].map(next.accounts.isServedHere), [true, false]);
  assert.equal(next.accounts.configOf('platform:1')?.email, GOOGLE.email);
  next.world.cloud = { ok: false, reason: 'http', detail: 'http_503' };
  next.sign('late');
  // Without a token the engine has asked ever more rarely.
  assert.deepEqual(await next.told(), { windows: [], engine: ['wake platform:1', 'wake platform:2'] });
  next.sign(null, false);
  assert.deepEqual(await next.told(), QUIET);
  assert.equal(next.accounts.source.known().length, 2);
  assert.equal(next.accounts.isSignInMissing(), false);
  next.sign(null);
  assert.equal(next.accounts.isSignInMissing(), true);
});

test('whoever lists the mailboxes gets what is known, and what has changed in the cloud as news', async () => {
  const { accounts, world, told } = await begin();
  const before = world.cloud;
  world.cloud = { ok: true, accounts: [GOOGLE, MICROSOFT, PROTON, row(4, 'google')] };
  assert.equal(await accounts.source.listResult(), before);
  const { windows, engine } = await told();
  assert.deepEqual([windows.at(-1), engine], ['updated platform:4', ['add platform:4']]);
  await accounts.source.listResult();
  assert.deepEqual(await told(), QUIET);
  world.cloud = new Promise(() => {});
  assert.equal((await accounts.source.listResult()).ok, true);
});

test('a list that the cloud could not give is read as soon as it is back, or its user', async () => {
  for (const isUserBack of [false, true]) {
    const profile = newProfile();
    new SettingsStore(profile.settings).setIngestionAutoPopulate(true);
    const { world, sign, told, comeBack } = run(profile);
    const { cloud } = world;
    world.cloud = { ok: false, reason: 'network', detail: 'network:ECONNREFUSED' };
    sign('first');
    assert.deepEqual((await told()).windows, []);
    world.cloud = cloud;
    if (isUserBack) comeBack();
    const windows: string[] = [];
    await until('they are listed', async () => windows.push(...(await told()).windows) >= 3);
  }
});

test('whoever signs in without a mailbox that is known has windows ask for the list, until it is there', async () => {
  const profile = newProfile();
  new SettingsStore(profile.settings).setIngestionAutoPopulate(true);
  const { accounts, world, sign, told, comeBack } = run(profile);
  world.cloud = { ok: false, reason: 'http', detail: 'http_503' };
  sign('first');
  assert.equal(world.timesCalled, 1);
  assert.equal((await accounts.source.listResult()).ok, false);
  world.cloud = { ok: true, accounts: [] };
  comeBack();
  await told();
  assert.equal(world.timesCalled, 2);
  assert.equal((await accounts.source.listResult()).ok, true);
  comeBack();
  await told();
  assert.equal(world.timesCalled, 2);
});

test('a mailbox whose access the user gives anew in the browser is opened at once', async () => {
  const { accounts, world, emit, comeBack, idle, sign, told } = await begin();
  comeBack();
  const message = 'auth_required: Google no longer gives the Tavren cloud access to this mailbox';
  emit({ event: 'sync_status', account_id: 'platform:1', state: { state: 'error', message } });
  emit({ event: 'sync_status', account_id: 'platform:2', state: { state: 'error', message: 'offline: no network' } });
  comeBack();
  assert.deepEqual((await told()).engine, ['wake platform:1']);
  sign('renewed');
  assert.deepEqual((await told()).engine, ['wake platform:1']);
  // A browser beside the window takes nothing from it to which anybody would come back.
  accounts.expectAccess();
  await wait(20);
  assert.deepEqual((await told()).engine, []);
  world.access = 'given';
  await until('the engine is woken', async () => (await told()).engine[0] === 'wake platform:1');
  idle('platform:1');
  comeBack();
  assert.deepEqual((await told()).engine, []);
});

test('after a sign-out nothing of the cloud is left, also when its answer comes late', async () => {
  const { accounts, world, sign, told, profile } = await begin();
  const late = Promise.withResolvers<PlatformListResult>();
  const answer = world.cloud;
  // The session ends by itself, or the cloud refuses it.
  sign(null);
  assert.deepEqual(await told(), QUIET);
  sign('anew');
  await told();
  world.cloud = late.promise;
  accounts.refresh();
  accounts.signOut();
  sign(null);
  const removed = ['removed platform:1', 'removed platform:2', 'removed platform:3'];
  assert.deepEqual(await told(), {
    windows: ['owner left', ...removed],
    engine: ['remove platform:1', 'remove platform:2'],
  });
  late.resolve(answer);
  assert.deepEqual(await told(), QUIET);
  assert.deepEqual([accounts.source.known(), accounts.isOwned('platform:1')], [[], false]);
  const next = run(profile);
  next.accounts.engineStarted();
  assert.deepEqual([await next.told(), next.accounts.source.known()], [QUIET, []]);
});

test('one that nobody wants is given up by the engine; one that the engine may not hold stays listed', async () => {
  const { accounts, world, told } = await begin();
  world.settings.setEngineOAuthRail(false);
  accounts.refresh();
  assert.deepEqual((await told()).engine, ['remove platform:1', 'remove platform:2']);
  assert.deepEqual([accounts.isOwned('platform:1'), accounts.isServedHere('platform:1')], [true, false]);
  world.settings.setEngineOAuthRail(true);
  accounts.refresh();
  assert.deepEqual((await told()).engine, ['add platform:1', 'add platform:2']);
  assert.equal(accounts.exclusions.add('platform:2', 'acc:box2@mail.example'), true);
  accounts.refresh();
  const { windows, engine } = await told();
  assert.deepEqual([windows.at(-1), engine], ['removed platform:2', ['remove platform:2']]);
  world.settings.setIngestionAutoPopulate(false);
  accounts.refresh();
  assert.deepEqual(await told(), {
    windows: ['removed platform:1', 'removed platform:3'],
    engine: ['remove platform:1'],
  });
});

test('what the user chooses for the mailboxes holds at once, also after a session has ended by itself', async () => {
  const { profile } = await begin();
  const { accounts, world, sign, told } = run(profile);
  accounts.engineStarted();
  sign(null);
  await told();
  const both = ['platform:1', 'platform:2'];
  const choices = [world.settings.setEngineOAuthRail, world.settings.setIngestionAutoPopulate];
  for (const choose of choices) {
    for (const isOn of [false, true]) {
      choose(isOn);
      accounts.applySettings();
      assert.deepEqual(
        (await told()).engine,
        both.map((id) => `${isOn ? 'add' : 'remove'} ${id}`),
      );
    }
  }
  assert.deepEqual(both.map(accounts.isOwned), [true, true]);
  // Whoever signs in next finds only what the cloud lists for them.
  world.settings.setIngestionAutoPopulate(false);
  accounts.applySettings();
  sign(tokenOf('bo'));
  await told();
  world.settings.setIngestionAutoPopulate(true);
  assert.deepEqual(both.map(accounts.isOwned), [false, false]);
});

const tokenOf = (sub: string) => `x.${Buffer.from(JSON.stringify({ sub })).toString('base64url')}.x`;

test('a mailbox that a list lacks keeps its mail, unless the cloud no longer knows it or somebody else has signed in', async () => {
  const { accounts, profile, world, sign, told } = await begin();
  const settings = new SettingsStore(profile.settings);
  const signed = () => Object.keys(settings.getAll().signatures.accounts);
  settings.setAccountSignature('platform:1', 'Best, Ann');
  sign(tokenOf('ann'));
  await told();
  // The same user by another way, who keeps all mail.
  sign(tokenOf('phone'));
  assert.deepEqual((await told()).engine, ['add platform:1', 'add platform:2']);
  world.cloud = { ok: true, accounts: [MICROSOFT, PROTON] };
  const windows = ['updated platform:2', 'updated platform:3'];
  for (const access of ['given', 'http_403', 'http_503', 'http_404']) {
    world.access = access;
    accounts.refresh();
    const { engine, windows: heard } = await told();
    const isGone = access === 'http_404';
    assert.equal(heard.includes('unlinked platform:1'), isGone);
    assert.deepEqual([engine, signed()], isGone ? [['remove platform:1'], []] : [[], ['platform:1']], access);
  }
  world.access = 'http_403';
  world.cloud = { ok: true, accounts: [PROTON] };
  accounts.refresh();
  assert.deepEqual(await told(), { windows: [windows[1], 'removed platform:2'], engine: [] });
  const list = world.cloud;
  world.cloud = { ok: false, reason: 'http', detail: 'http_503' };
  sign(tokenOf('bo'));
  const hidden = ['owner left', 'removed platform:3'];
  const bo = { windows: hidden, engine: ['remove platform:2'] };
  assert.deepEqual([await told(), accounts.isOwned('platform:3')], [bo, false]);
  sign(null, false);
  await told();
  for (const after of [accounts, run(profile).accounts]) {
    assert.deepEqual([after.owner(), after.isOwned('platform:3')], ['bo', false]);
  }
  sign(tokenOf('bo'));
  await told();
  world.cloud = list;
  accounts.refresh();
  assert.deepEqual([(await told()).engine, accounts.isOwned('platform:3')], [[], true]);
});

test('settings that cannot be read hide nothing, take nothing from the engine and bring nothing new there', async () => {
  const { profile } = await begin();
  const damaged = run({ ...profile, settings: new MemoryStore() }, 'unreadable');
  damaged.accounts.engineStarted();
  damaged.world.cloud = { ok: true, accounts: [GOOGLE, MICROSOFT, PROTON, row(4, 'google')] };
  damaged.sign('first');
  const { windows, engine } = await damaged.told();
  assert.equal(windows.length, 4);
  assert.deepEqual(engine, ['add platform:1', 'add platform:2']);
});
