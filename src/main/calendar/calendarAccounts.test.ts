import assert from 'node:assert/strict';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'vitest';
import { CALENDAR_IPC } from '../../../bridge/channels.ts';
import type { ClientCommand, Command } from '../../engine/commands.ts';
import { calendarAddConfig } from './calendarAddConfig.ts';
import { CalendarCredentialStore, parseStoredCalendarAccount } from './calendarCredentialStore.ts';
import { setUpCalendars } from './fakeCalendarEngine.ts';

const ANN = 'cal:caldav:ann@one.example';
const PASSWORD = 'lantern-4471-quay';
const VAULT = 'tavren-mail-calendar-credentials.enc';
const REFUSED = { event: 'task_result', ok: false, error: 'auth_required: dav.example does not know this password' };
const addition = (change: object = {}) => ({
  provider: 'caldav',
  calendarUrl: ' https://dav.example/ann ',
  email: 'ann@one.example',
  credential: PASSWORD,
  ...change,
});
const refusal = (reason: string) => ({ ok: false, reason });

const isUpsert = (command: ClientCommand): command is Command<'upsert_calendar_account'> =>
  command.command === 'upsert_calendar_account';

/** What a restarted engine is told. */
async function replayed({ heard, open }: ReturnType<typeof setUpCalendars>) {
  heard();
  const failures = await open().replay();
  assert.deepEqual(failures, []);
  return heard()
    .filter(isUpsert)
    .map(({ account, config_json, credential }) => ({ ...account, config: JSON.parse(config_json), credential }));
}

test('an account is checked by the engine, kept encrypted, and told to every new engine until it is removed', async () => {
  const set = setUpCalendars();
  const { call, userData, heard, published } = set;
  const account = {
    accountId: ANN,
    provider: 'caldav',
    writeEnabled: true,
    email: 'ann@one.example',
    displayName: null,
    readOnlyProvider: false,
  };
  assert.deepEqual(await call(CALENDAR_IPC.addAccount, addition({ writeEnabled: true })), { ok: true, account });
  const asked = heard().find(isUpsert);
  assert.equal(asked?.is_new, true);
  const config = { calendar_url: 'https://dav.example/ann' };
  const credential = { username: 'ann@one.example', password: PASSWORD };
  const row = {
    account_id: ANN,
    provider: 'caldav',
    write_enabled: true,
    email: 'ann@one.example',
    display_name: null,
  };
  assert.deepEqual(await replayed(set), [{ ...row, config, credential }]);
  for (const name of readdirSync(userData)) assert.ok(!readFileSync(join(userData, name)).includes(PASSWORD), name);

  const feed = addition({ provider: 'proton-ics', calendarUrl: 'https://p.example/x?Key=1', writeEnabled: true });
  await call(CALENDAR_IPC.addAccount, feed);
  const proton = (await replayed(set))[1];
  assert.deepEqual(
    [proton?.write_enabled, proton?.config, proton?.credential?.auth_header],
    [false, { ics_feed_url: 'https://p.example/x?Key=1' }, `Bearer ${PASSWORD}`],
  );

  assert.deepEqual(await call(CALENDAR_IPC.removeAccount, { accountId: ANN }), { ok: true, accountId: ANN });
  assert.deepEqual(
    (await replayed(set)).map(({ account_id }) => account_id),
    ['cal:proton:ann@one.example'],
  );
  await call(CALENDAR_IPC.removeAccount, { account_id: 'cal:proton:ann@one.example' });
  assert.deepEqual([await replayed(set), existsSync(join(userData, VAULT))], [[], false]);
  // Four changes and four new engines: after each, pages ask again.
  assert.equal(published.length, 8);
});

test.for<[name: string, change: object, reason: string]>([
  ['no address', { calendarUrl: ' ' }, 'calendar_url_required'],
  ['an address without encryption', { calendarUrl: 'http://dav.example' }, 'invalid_url'],
  ['an address with a password in it', { calendarUrl: 'https://ann:secret@dav.example' }, 'invalid_url'],
  ['no password', { credential: '' }, 'credential_required'],
  ['nobody', { email: 'ann' }, 'email_required'],
  ['another provider', { provider: 'exchange' }, 'unknown_provider'],
])('%s is refused before anybody hears of it', async ([, change, reason]) => {
  const { call, heard, userData } = setUpCalendars();
  assert.deepEqual(await call(CALENDAR_IPC.addAccount, addition(change)), refusal(reason));
  assert.deepEqual([heard(), readdirSync(userData)], [[], []]);
});

test('a refused addition leaves nothing, and one that was to mend an account leaves it as it was', async () => {
  const set = setUpCalendars();
  const { call, engine } = set;
  engine.answer = (command) => (isUpsert(command) && command.is_new ? REFUSED : undefined);
  assert.deepEqual(await call(CALENDAR_IPC.addAccount, addition()), refusal(REFUSED.error));
  assert.deepEqual(await replayed(set), []);

  engine.answer = () => undefined;
  const withLogin = { displayName: 'Crew', writeEnabled: true, calendarUrl: 'https://n%C3%B8ra@dav.example/ann' };
  await call(CALENDAR_IPC.addAccount, addition(withLogin));
  const before = await replayed(set);
  assert.deepEqual(
    before.map(({ config, credential }) => [config, credential]),
    [[{ calendar_url: 'https://dav.example/ann' }, { username: 'nøra', password: PASSWORD }]],
  );
  engine.answer = (command) => (isUpsert(command) && command.is_new ? new Error('timed out') : undefined);
  const wrong = addition({ credential: 'wrong' });
  assert.deepEqual(await call(CALENDAR_IPC.addAccount, wrong), refusal('engine_unavailable'));
  assert.deepEqual(await replayed(set), before);

  // What the form leaves blank stays.
  engine.answer = () => undefined;
  await call(
    CALENDAR_IPC.addAccount,
    addition({ calendarUrl: 'https://dav.example/ann/#tavren-full', credential: 'new' }),
  );
  assert.deepEqual(
    (await replayed(set)).map(({ account_id, display_name, write_enabled, credential }) => [
      account_id,
      display_name,
      write_enabled,
      credential?.username,
      credential?.password,
    ]),
    [[ANN, 'Crew', true, 'nøra', 'new']],
  );
});

test('several calendars under one address are accounts of their own, which can be told apart', async () => {
  const set = setUpCalendars();
  const add = async (calendarUrl: string) => {
    const answer = await set.call(CALENDAR_IPC.addAccount, addition({ calendarUrl }));
    const { accountId, displayName } = (answer as { account: { accountId: string; displayName: string } }).account;
    return [accountId, displayName];
  };
  assert.deepEqual(await add('https://dav.example/work'), [ANN, null]);
  const home = [`${ANN}:2`, 'ann@one.example (2)'];
  assert.deepEqual(await add('https://dav.example/home'), home);
  const team = [`${ANN}:3`, 'ann@one.example (3)'];
  for (let time = 0; time < 2; time++) assert.deepEqual(await add('https://team@dav.example/work'), team);
  assert.deepEqual(await add('https://ann@dav.example/work'), [ANN, null]);
  assert.deepEqual(await add('https://dav.example/work'), [ANN, null]);
  for (const accountId of [ANN, `${ANN}:3`]) await set.call(CALENDAR_IPC.removeAccount, { accountId });
  assert.deepEqual(await add('https://dav.example/home/'), home);
  assert.deepEqual((await replayed(set)).length, 1);
  assert.deepEqual(
    [`${ANN}:2`, ANN].map((accountId) => set.calendars.nameOf(accountId)),
    ['ann@one.example (2)', null],
  );
});

test('nothing is removed where the password may stay, and nothing without an engine', async () => {
  const set = setUpCalendars();
  const { call, engine, keychain, heard } = set;
  await call(CALENDAR_IPC.addAccount, addition());
  await call(CALENDAR_IPC.addAccount, addition({ email: 'bo@one.example' }));
  const remove = () => call(CALENDAR_IPC.removeAccount, { accountId: ANN });
  heard();

  engine.phase = 'stopped';
  assert.deepEqual(await remove(), refusal('engine_unavailable'));
  engine.phase = 'running';
  const kept = refusal('credential_not_removed: the encrypted calendar credential store could not be rewritten');
  keychain.isEncryptionAvailable = () => false;
  assert.deepEqual(await remove(), kept);
  keychain.isEncryptionAvailable = () => true;
  const { decryptString } = keychain;
  keychain.decryptString = () => {
    throw new Error('locked');
  };
  assert.deepEqual(await remove(), kept);
  keychain.decryptString = decryptString;
  assert.deepEqual([heard(), (await replayed(set)).length], [[], 2]);

  engine.answer = (command) =>
    command.command === 'remove_calendar_account' ? { ...REFUSED, error: 'store locked' } : undefined;
  assert.deepEqual(await remove(), refusal('store locked'));
  assert.equal((await replayed(set)).length, 1);
});

const switchOf = async (set: ReturnType<typeof setUpCalendars>) => {
  const [stored] = await replayed(set);
  return stored?.write_enabled;
};

test('changes that were switched off stay off, whenever the program ends', async () => {
  const set = setUpCalendars();
  const { call, engine, keychain } = set;
  const turn = (writeEnabled: boolean, accountId = ANN) =>
    call(CALENDAR_IPC.setWriteEnabled, { accountId, writeEnabled });
  await call(CALENDAR_IPC.addAccount, addition());
  assert.equal(((await turn(true)) as { account: { writeEnabled: boolean } }).account.writeEnabled, true);
  assert.equal(await switchOf(set), true);

  // The program ends while the engine is being told: what is kept by then counts.
  const keptMeanwhile: unknown[] = [];
  engine.answer = (command) => {
    if (isUpsert(command)) {
      const store = new CalendarCredentialStore(set.userData, keychain);
      keptMeanwhile.push(store.get(ANN)?.account.write_enabled);
      assert.equal(command.config_json, '');
    }
    return undefined;
  };
  await turn(false);
  await turn(true);
  assert.deepEqual(keptMeanwhile, [false, false]);

  engine.answer = (command) => (isUpsert(command) ? REFUSED : undefined);
  await turn(false);
  assert.deepEqual(await turn(true), refusal(REFUSED.error));
  engine.answer = () => undefined;
  assert.equal(await switchOf(set), false);

  // What can't be kept is not switched on either.
  keychain.isEncryptionAvailable = () => false;
  assert.match(JSON.stringify(await turn(true)), /OS encryption is unavailable/);
  assert.equal(engine.rows.get(ANN)?.write_enabled, false);
  keychain.isEncryptionAvailable = () => true;

  await call(CALENDAR_IPC.addAccount, addition({ provider: 'proton', calendarUrl: 'https://p.example' }));
  const proton = 'cal:proton:ann@one.example';
  assert.deepEqual(await turn(true, proton), refusal('provider_read_only'));
  assert.equal(((await turn(false, proton)) as { ok: boolean }).ok, true);
  assert.deepEqual(await turn(true, 'cal:caldav:nobody'), refusal('unknown_account'));
});

test('a new engine is told of an account as it is when its turn comes', async () => {
  const set = setUpCalendars();
  const { call, calendars, engine, heard } = set;
  await call(CALENDAR_IPC.addAccount, addition({ email: 'aa@one.example' }));
  await call(CALENDAR_IPC.addAccount, addition({ writeEnabled: true }));
  await call(CALENDAR_IPC.addAccount, addition({ email: 'bo@one.example' }));
  heard();
  let changes: Promise<unknown> | undefined;
  engine.answer = (command) => {
    changes ??= Promise.all([
      call(CALENDAR_IPC.setWriteEnabled, { accountId: ANN, writeEnabled: false }),
      call(CALENDAR_IPC.removeAccount, { accountId: 'cal:caldav:bo@one.example' }),
    ]);
    // An engine may take one and still refuse another.
    return isUpsert(command) && command.account.account_id.includes('aa@') ? REFUSED : undefined;
  };
  const failures = await calendars.replay();
  await changes;
  assert.deepEqual(failures, [{ accountId: 'cal:caldav:aa@one.example', ok: false, reason: REFUSED.error }]);
  assert.deepEqual([engine.rows.get(ANN)?.write_enabled, engine.rows.has('cal:caldav:bo@one.example')], [false, false]);
});

test('accounts that a locked keychain hid from the engine are told to it once they can be read', async () => {
  const set = setUpCalendars();
  const { call, keychain, heard, open } = set;
  await call(CALENDAR_IPC.addAccount, addition());
  const { decryptString } = keychain;
  keychain.decryptString = () => {
    throw new Error('locked');
  };
  assert.deepEqual([heard().length, await open().replay(), heard()], [1, [], []]);
  keychain.decryptString = decryptString;
  for (const _ of [1, 2]) await call(CALENDAR_IPC.listAccounts);
  assert.deepEqual(
    heard().map((command) => isUpsert(command) && command.credential?.password),
    [PASSWORD],
  );
});

const record = (change: { account?: object; config?: object; credential?: object }) => ({
  account: { account_id: 'a', provider: 'caldav', ...change.account },
  config_json: JSON.stringify({ calendar_url: 'https://dav.example', ...change.config }),
  credential: { username: 'ann', password: PASSWORD, ...change.credential },
});

test.for<[name: string, value: unknown, isGood: boolean]>([
  ['a calendar with its password', record({}), true],
  ['one without encryption', record({ config: { calendar_url: 'http://dav.example' } }), false],
  ['one without a password', record({ credential: { password: '' } }), false],
  ['one without a name', record({ credential: { username: ' ' } }), false],
  ['one without an id', record({ account: { account_id: ' ' } }), false],
  ['one of another provider', record({ account: { provider: 'exchange' } }), false],
  ['a feed with a password alone', record({ account: { provider: 'proton' }, credential: { username: '' } }), true],
  ['a feed without any', record({ account: { provider: 'proton' }, credential: { password: '' } }), false],
  ['a list', [record({})], false],
])('what is kept can be told to an engine: %s', ([, value, isGood]) => {
  assert.equal(parseStoredCalendarAccount(value) !== null, isGood);
});

test('an early record of a feed gets the key that the engine reads there', () => {
  const early = record({ account: { provider: 'proton', write_enabled: true } });
  assert.deepEqual(parseStoredCalendarAccount(early), {
    account: { account_id: 'a', provider: 'proton', write_enabled: false, email: null, display_name: null },
    config_json: '{"ics_feed_url":"https://dav.example"}',
    credential: { username: 'ann', password: PASSWORD },
  });
  assert.throws(() => calendarAddConfig('proton', ' '), /empty calendar URL/);
  assert.throws(() => calendarAddConfig('exchange', 'https://dav.example'), /unknown provider 'exchange'/);
});
