/*
 * Plays sign-in through from login to shutdown against a trial cloud whose time moves only when a
 * test says so. `open` starts the program once with a window, and hands out the controls together
 * with what can be observed: lapses pushed to pages, what token listeners heard, files on disk,
 * questions asked of the cloud and timers still waiting. A test usually swaps an answer of the
 * cloud or the state of the keychain, lets time pass, and compares these. A second run of the
 * program is a new trial over the first one's `userData`, begun after the first was disposed of.
 */
import assert from 'node:assert/strict';
import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'vitest';
import { AUTH_IPC } from '../../../bridge/channels.ts';
import { createTrialSignIn, MINUTE, OFFLINE, type Say } from './trialCloud.ts';

const SESSION_FILE = 'tavren-mail-auth-session.enc';
const CREDENTIAL_FILE = 'tavren-mail-remembered-signin.enc';
/**
 * The lapse as pages get it, whether pushed or asked for. `retrying` separates an outage, in which
 * the user still counts as signed in, from an end that needs a new sign-in.
 */
const lapsed = (rail: string, reason: string, retrying: boolean) => ({ rail, reason, retrying });

/** Pushes to a window, and what a listener of the token heard together with the lapse that stood. */
async function open(trial = createTrialSignIn()) {
  const signIn = trial.start();
  signIn.registerChannels(trial.fake.desktop.channels as never);
  await trial.fake.desktop.createWindow({} as never);
  const pushes = trial.fake.windows.at(-1)!.pushes;
  const heard: string[] = [];
  signIn.runtime.onJwtChange((jwt) => {
    // Read inside the listener, so that a test sees whether the lapse already stood when the token
    // went. An expiry gives "none no_renewal_path false", while a plain sign-out gives only
    // "none".
    const lapse = signIn.runtime.currentSessionLapse();
    heard.push(`${jwt ? 'token' : 'none'}${lapse ? ` ${lapse.reason} ${lapse.retrying}` : ''}`);
  });
  // Sorted, so that comparisons don't depend on the order in which the directory lists its
  // entries.
  const files = () => readdirSync(trial.userData).sort();
  const login = (remember = false, password = 'right') =>
    trial.fake.call(AUTH_IPC.tavrenLogin, 'ann@x.example', password, remember);
  async function link() {
    await trial.fake.call(AUTH_IPC.tavrenLinkBegin);
    // Started but not awaited: the approval comes only with the five seconds that pass below, and
    // waiting for it here would keep that time from passing.
    const answer = trial.fake.call(AUTH_IPC.tavrenLinkAwait);
    await trial.settle();
    await trial.pass(5000);
    return answer;
  }
  // The order counts: the helpers named last win over anything of the same name that is spread in
  // before them.
  return {
    ...trial,
    ...signIn,
    call: trial.fake.call,
    // Mapped anew at each call, so it shows what has been pushed up to that moment. A null among
    // them tells pages that no lapse stands.
    pushes: () => pushes.map(([, lapse]) => lapse),
    heard,
    files,
    login,
    link,
  };
}

test('a password that is not remembered opens a quarter of an hour, and then says so', async () => {
  const { login, waiting, pass, call, pushes, heard, files, runtime } = await open();
  // The capital A comes from the cloud, whose spelling of the address wins over the typed one.
  assert.deepEqual(await login(), { ok: true, email: 'Ann@x.example', remembered: false });
  assert.deepEqual(await call(AUTH_IPC.tavrenAuthState), { signedIn: true, platformSessionUsable: true });
  // The one timer is for the end of the token, not for a renewal: without a remembered password
  // nothing could renew it, so the whole 15 minutes are used.
  assert.deepEqual([files(), waiting()], [[SESSION_FILE], [15 * MINUTE]]);
  await pass(15 * MINUTE);
  const over = lapsed('password', 'no_renewal_path', false);
  assert.deepEqual([pushes(), await call(AUTH_IPC.tavrenSessionLapse)], [[over], over]);
  assert.deepEqual(await call(AUTH_IPC.tavrenAuthState), { signedIn: false, platformSessionUsable: false });
  assert.deepEqual([heard, files(), waiting()], [['token', 'none no_renewal_path false'], [], []]);
  assert.equal(runtime.getCurrentJwt(), null);
});

test('a remembered one is renewed a minute before each end, and is nowhere in the clear', async () => {
  const { login, waiting, pass, asked, pushes, userData, call } = await open();
  assert.deepEqual(await login(true), { ok: true, email: 'Ann@x.example', remembered: true });
  await pass(14 * MINUTE);
  await pass(14 * MINUTE);
  // One pair of questions for the sign-in and one for each of the two renewals. The timer stands
  // at 15 - 1 = 14 minutes again, and pages hear nothing of a renewal that works.
  assert.deepEqual([asked.join(' '), waiting(), pushes()], ['login session '.repeat(3).trim(), [14 * MINUTE], []]);
  for (const name of [SESSION_FILE, CREDENTIAL_FILE]) {
    const path = join(userData, name);
    // As latin1 every byte becomes one character, so encrypted bytes can be searched like text.
    // Case is ignored because the typed address and the cloud's differ in it.
    assert.ok(!/ann@x\.example|header\./i.test(readFileSync(path, 'latin1')), name);
    // The mask drops the bits for the file's type; what remains must let the owner read and write,
    // and nobody else.
    assert.equal(statSync(path).mode & 0o777, 0o600);
  }
  // Here the address is the typed one, as it will be sent again, and not the cloud's spelling.
  assert.deepEqual(await call(AUTH_IPC.tavrenRememberState), {
    available: true,
    remembered: true,
    email: 'ann@x.example',
  });
});

/**
 * Each row replaces one answer of the cloud. Reasons with "surface_mint:" arise after the password
 * was accepted, at the second question. Only a failure that may pass leaves the session file
 * behind; a refusal leaves nothing.
 */
const refusals: [name: string, change: Partial<Record<'login' | 'session', Say>>, answer: string, files: string[]][] = [
  ['a wrong password', { login: () => [403] }, 'invalid_credentials', []],
  ['a server that fails', { login: () => [502] }, 'server_error_502', []],
  ['a token outside its envelope', { login: () => [200, { token: 't' }] }, 'bad_response', []],
  ['a token that the cloud does not take itself', { session: () => [401] }, 'surface_mint:http_401', []],
  [
    'a cloud that can’t go on now',
    { session: () => [200, { data: { ok: false, error: { kind: 'upstream_error' } } }] },
    'surface_mint:upstream_error',
    [SESSION_FILE],
  ],
];
test.each(refusals)('%s is no sign-in', async (_name, change, reason, kept) => {
  const trial = createTrialSignIn();
  // Copied before the change goes in, so that the usual answers can be put back below.
  const usual = { ...trial.cloud };
  Object.assign(trial.cloud, change);
  const { login, files, pass, runtime } = await open(trial);
  assert.deepEqual(await login(), { ok: false, reason });
  assert.deepEqual([files(), runtime.getCurrentJwt()], [kept, null]);
  // What was accepted is taken up as soon as the cloud can, without a second password.
  Object.assign(trial.cloud, usual);
  // Five seconds is the wait before the first retry. Only the row that kept its file has something
  // to retry with; the others must stay without a token although the cloud is well again.
  await pass(5000);
  assert.equal(runtime.getCurrentJwt() !== null, kept.length > 0);
});

test('a session that was ended elsewhere ends here too, once the cloud refuses its token', async () => {
  for (const isRemembered of [false, true]) {
    const { login, cloud, runtime, pushes, asked, pass, settle } = await open();
    await login(isRemembered);
    const jwt = runtime.getCurrentJwt()!;
    // One question was refused, and the session is good.
    await runtime.doubt(jwt);
    await runtime.doubt(jwt);
    // One question belongs to the sign-in and one to the first doubt. The second doubt, coming
    // right after, must not ask again, or a burst of refused calls would become a burst of checks.
    assert.equal(asked.filter((name) => name === 'session').length, 2);
    assert.deepEqual([runtime.getCurrentJwt(), pushes()], [jwt, []]);

    // Later it is ended.
    await pass(10_000);
    cloud.session = () => [401];
    // The last check is ten seconds old by now, so this doubt does reach the cloud.
    await runtime.doubt(jwt);
    await settle();
    assert.deepEqual(pushes().at(-1), lapsed('password', 'grant_rejected', false));
    assert.equal(runtime.getCurrentJwt(), null);
  }
});

test('without a keychain nothing is written, and the user learns it', async () => {
  const { login, cipher, files, call } = await open();
  cipher.isAvailable = false;
  // The right password doesn't help: a sign-in that can't be kept on the disk counts as none.
  assert.deepEqual(await login(true), { ok: false, reason: 'store_unavailable' });
  // Refused at the beginning, before anybody is asked to approve on a phone.
  assert.deepEqual(await call(AUTH_IPC.tavrenLinkBegin), { ok: false, reason: 'store_unavailable' });
  assert.deepEqual(await call(AUTH_IPC.tavrenRememberState), { available: false, remembered: false, email: null });
  assert.deepEqual(files(), []);
});

test('an outage is retried without end and is no sign-out; the token goes when it is over', async () => {
  const { link, cloud, pass, waiting, pushes, heard, runtime, call } = await open();
  assert.deepEqual(await link(), { ok: true });
  assert.deepEqual(waiting(), [14 * MINUTE]);
  const { refresh } = cloud;
  cloud.refresh = OFFLINE;
  await pass(14 * MINUTE);
  const waits: (number | undefined)[] = [];
  // The wait doubles from 5 seconds and stops at 300: the seventh would be 320. The eight waits
  // add up to 915 seconds, far more than the last minute the token had left.
  for (let tries = 0; tries < 8; tries += 1) {
    waits.push(waiting()[0]);
    // A failed attempt leaves exactly one successor; two would multiply with every round.
    assert.equal(waiting().length, 1);
    await pass(waiting()[0]!);
  }
  assert.deepEqual(
    waits,
    [5, 10, 20, 40, 80, 160, 300, 300].map((seconds) => seconds * 1000),
  );
  // Listeners hear of the lost token once, however many attempts fail after it.
  assert.deepEqual(heard, ['token', 'none renewal_unreachable true']);
  assert.deepEqual(await call(AUTH_IPC.tavrenAuthState), { signedIn: true, platformSessionUsable: false });

  // The user comes back, and so does the cloud.
  cloud.refresh = refresh;
  // Waking tries at once, where the timer would still have waited five minutes.
  runtime.wake();
  await pass(0);
  // Each time, for pages tell when it was last tried.
  assert.deepEqual(pushes(), [...Array(9).fill(lapsed('device', 'renewal_unreachable', true)), null]);
  // A success ends the row of failures: the next timer is an ordinary renewal, not a retry.
  assert.deepEqual([runtime.getCurrentJwt() !== null, waiting()], [true, [14 * MINUTE]]);
});

test('whoever needs the cloud in an outage has it tried at once, but not by each question', async () => {
  const { link, cloud, pass, asked, api, runtime } = await open();
  await link();
  const { refresh } = cloud;
  cloud.refresh = OFFLINE;
  await pass(30 * MINUTE);
  // Emptied in place, because the trial goes on writing into this same array.
  asked.length = 0;
  const refused = { ok: false, reason: 'network:sign-in' };
  const ask = () => Promise.all([api.get('/api/v1/x'), api.get('/api/v1/y')]);
  assert.deepEqual(
    [await ask(), await ask()],
    [
      [refused, refused],
      [refused, refused],
    ],
  );
  // Four questions share one attempt at a renewal, and none of the four is sent itself, since
  // there is no token to send with it.
  assert.equal(asked.length, 1);
  cloud.refresh = refresh;
  // Long enough for a question to cause a new attempt, and much shorter than the 300 seconds
  // between retries at this stage, so the token comes from the asking and not from a timer.
  await pass(10_000);
  await ask();
  assert.ok(runtime.getCurrentJwt());
});

test('a grant that is revoked ends the sign-in', async () => {
  const { link, cloud, pass, waiting, files, heard, call } = await open();
  await link();
  // An answer, unlike OFFLINE: the cloud has decided, so there is nothing to retry and the stored
  // grant goes.
  cloud.refresh = () => [401, { error: 'invalid_grant' }];
  await pass(14 * MINUTE);
  assert.deepEqual(await call(AUTH_IPC.tavrenSessionLapse), lapsed('device', 'grant_rejected', false));
  assert.deepEqual([files(), waiting(), heard.at(-1)], [[], [], 'none grant_rejected false']);
});

test('a computer that slept through the end of a token renews it on waking', async () => {
  const { link, sleepThrough, settle, runtime, asked } = await open();
  await link();
  runtime.wake();
  sleepThrough(60 * MINUTE);
  runtime.wake();
  await settle();
  // Only the last two count; what the link itself asked comes before them.
  assert.deepEqual(asked.slice(-2), ['refresh refresh-1', 'session']);
});

test('a start takes up what was stored; an outage then costs neither the grant nor the session', async () => {
  for (const [way, file] of [
    ['link', 'device'],
    ['login', 'password'],
  ] as const) {
    const first = await open();
    await (way === 'link' ? first.link() : first.login());
    await first.dispose();
    assert.deepEqual(first.waiting(), []);

    // The same directory with a new cloud and new timers: the next start of the program.
    const trial = createTrialSignIn(first.userData);
    const { refresh, session } = trial.cloud;
    Object.assign(trial.cloud, { refresh: OFFLINE, login: OFFLINE, session: OFFLINE });
    const { resumeSoon, pass, call, waiting, runtime } = await open(trial);
    resumeSoon();
    await pass(MINUTE);
    assert.deepEqual(await call(AUTH_IPC.tavrenSessionLapse), lapsed(file, 'renewal_unreachable', true));
    assert.ok(existsSync(join(first.userData, SESSION_FILE)));
    // `login` stays offline, so the password way has to come back from its stored token alone.
    Object.assign(trial.cloud, { refresh, session });
    await pass(waiting()[0]!);
    assert.deepEqual([await call(AUTH_IPC.tavrenSessionLapse), runtime.getCurrentJwt() !== null], [null, true]);
  }
});

test('a keychain that opens only after the start still brings the sign-in back', async () => {
  const first = await open();
  await first.link();
  await first.dispose();
  const trial = createTrialSignIn(first.userData);
  const { key } = trial.cipher;
  // With another key the file is there but can't be read. The right key is kept aside for later.
  trial.cipher.key = 'locked';
  const { runtime, settle, call, asked, pushes } = await open(trial);
  assert.equal(await runtime.bootstrapSession(), false);
  runtime.wake();
  await settle();
  // An unreadable file is neither an end nor an outage: the cloud isn't asked and no lapse is
  // pushed.
  assert.deepEqual([asked, pushes()], [[], []]);
  trial.cipher.key = key;
  runtime.wake();
  await settle();
  // A page that showed no sign-in asks again.
  assert.deepEqual(pushes(), [null]);
  assert.deepEqual(await call(AUTH_IPC.tavrenAuthState), { signedIn: true, platformSessionUsable: true });
  assert.deepEqual(asked, ['refresh refresh-1', 'session']);
});

test('a keychain that locks while the program runs ends no sign-in', async () => {
  for (const isByPhone of [true, false]) {
    const { login, link, cipher, pass, pushes, files, runtime } = await open();
    await (isByPhone ? link() : login(true));
    const { key } = cipher;
    const before = files();
    Object.assign(cipher, { isAvailable: false, key: 'none' });
    // A minute past the end of the token, so it is gone, while the files must be untouched.
    await pass(16 * MINUTE);
    assert.deepEqual([files(), runtime.getCurrentJwt()], [before, null]);
    Object.assign(cipher, { isAvailable: true, key });
    // Five minutes is the longest wait between two attempts, so one falls within it however many
    // have failed.
    await pass(5 * MINUTE);
    assert.ok(runtime.getCurrentJwt());
    assert.deepEqual(pushes().at(-1), null);
  }
});

test('pages hear of it when the sign-in of the last run can be used', async () => {
  const first = await open();
  await first.link();
  await first.dispose();
  const { runtime, pushes } = await open(createTrialSignIn(first.userData));
  assert.equal(await runtime.bootstrapSession(), true);
  assert.deepEqual(pushes(), [null]);
});

test('who asks the assistant right after the start is answered', async () => {
  const first = await open();
  await first.link();
  await first.dispose();
  const { thinkingApi, api } = createTrialSignIn(first.userData).start();
  // This has to come first: once `thinkingApi` has been answered, there is a token and the refusal
  // could no longer be seen.
  assert.deepEqual(await api.postText('/session', '{}'), { ok: false, reason: 'network:sign-in' });
  assert.equal((await thinkingApi.postText('/session', '{}')).ok, true);
});

test('a remembered password signs in at the start, but never over a phone’s approval', async () => {
  const first = await open();
  await first.login(true);
  await first.dispose();
  const second = await open(createTrialSignIn(first.userData));
  // The stored token is over after an hour, so only the password can open a session.
  second.sleepThrough(60 * MINUTE);
  assert.equal(await second.runtime.bootstrapSession(), true);
  assert.deepEqual(second.asked, ['login', 'session']);
  await second.link();
  await second.dispose();

  const trial = createTrialSignIn(first.userData);
  trial.cloud.refresh = OFFLINE;
  const third = await open(trial);
  assert.equal(await third.runtime.bootstrapSession(), false);
  // In an outage the grant may still be good, so the password isn't tried in its place.
  assert.deepEqual(third.asked, ['refresh refresh-1']);
  await third.dispose();

  const revoked = createTrialSignIn(first.userData);
  revoked.cloud.refresh = () => [401, { error: 'invalid_grant' }];
  const fourth = await open(revoked);
  // The cloud has refused the grant for good, and only now does the password take its turn.
  assert.equal(await fourth.runtime.bootstrapSession(), true);
  assert.deepEqual(fourth.asked, ['refresh refresh-1', 'login', 'session']);
});

test('whoever signs in over somebody else’s remembered password is never followed by them', async () => {
  const byPhone = async ({ cloud, link }: Awaited<ReturnType<typeof open>>) => {
    cloud.approves = 'bob@x.example';
    await link();
    cloud.refresh = () => [401, { error: 'invalid_grant' }];
  };
  // His program ends before the cloud has given him all that he needs.
  const byPassword = async ({ cloud, call, settle }: Awaited<ReturnType<typeof open>>) => {
    // This never settles, so the login below can't be awaited; the program ends with it half done.
    cloud.session = () => new Promise(() => {});
    void call(AUTH_IPC.tavrenLogin, 'bob@x.example', 'right', false);
    await settle();
  };
  for (const signIn of [byPhone, byPassword]) {
    const first = await open();
    await first.login(true);
    // With false the password stays remembered, which sets the trap: Ann's file lies there while
    // Bob signs in.
    await first.call(AUTH_IPC.tavrenLogout, false);
    assert.equal(first.files().includes(CREDENTIAL_FILE), true);
    await signIn(first);
    await first.dispose();
    const trial = createTrialSignIn(first.userData);
    trial.sleepThrough(60 * MINUTE);
    // Bob's token is over and a grant is refused, so Ann's password would be the only way left. It
    // must not be used.
    trial.cloud.refresh = () => [401, { error: 'invalid_grant' }];
    const next = await open(trial);
    assert.equal(await next.runtime.bootstrapSession(), false);
    assert.equal(next.asked.includes('login'), false);
  }
});

test('a session that ended while nothing ran is no sign-out before the cloud has answered', async () => {
  const first = await open();
  await first.login(true);
  await first.dispose();
  const trial = createTrialSignIn(first.userData);
  trial.sleepThrough(60 * MINUTE);
  const { login } = trial.cloud;
  // Lets the test look twice: while the question is still open, and after it has failed.
  const { promise: outage, reject } = Promise.withResolvers<never>();
  trial.cloud.login = () => outage;
  const { runtime, settle, call, waiting, pass } = await open(trial);
  void runtime.bootstrapSession();
  await settle();
  const signedIn = { signedIn: true, platformSessionUsable: false };
  assert.deepEqual(await call(AUTH_IPC.tavrenAuthState), signedIn);
  reject(new Error('fetch failed'));
  await settle();
  assert.deepEqual(await call(AUTH_IPC.tavrenAuthState), signedIn);
  trial.cloud.login = login;
  await pass(waiting()[0]!);
  assert.deepEqual(await call(AUTH_IPC.tavrenAuthState), { signedIn: true, platformSessionUsable: true });
});

test('the end waits a moment for a grant that is being renewed, and the next start goes on with it', async () => {
  const { link, cloud, dispose, waiting, pass, tokens, userData } = await open();
  await link();
  const renewed = Promise.withResolvers<never>();
  cloud.refresh = () => renewed.promise;
  await pass(14 * MINUTE);
  // Not awaited yet: the end is waiting for the renewal, which is answered only in the next line.
  const ending = dispose();
  renewed.resolve([200, tokens('refresh-2')] as never);
  await ending;
  assert.deepEqual(waiting(), []);
  const next = await open(createTrialSignIn(userData));
  assert.equal(await next.runtime.bootstrapSession(), true);
  // "refresh-1" here would mean that the new grant was lost when the program ended.
  assert.equal(next.asked[0], 'refresh refresh-2');

  // A silent cloud holds nobody up for long.
  next.cloud.refresh = () => new Promise(() => {});
  await next.pass(14 * MINUTE);
  let isOver = false;
  void Promise.resolve(next.dispose()).then(() => (isOver = true));
  await next.pass(2000);
  assert.deepEqual([isOver, next.waiting()], [true, []]);
});

test('a refused remembered password is forgotten, and a new profile tells nothing', async () => {
  const first = await open();
  await first.login(true);
  await first.dispose();
  const trial = createTrialSignIn(first.userData);
  trial.cloud.login = () => [401];
  trial.sleepThrough(60 * MINUTE);
  const second = await open(trial);
  assert.equal(await second.runtime.bootstrapSession(), false);
  // Both files go, the session's and the password's, so the next start won't try the refused
  // password again.
  assert.deepEqual([second.pushes(), second.files()], [[lapsed('password', 'grant_rejected', false)], []]);

  const fresh = await open();
  assert.equal(await fresh.runtime.bootstrapSession(), false);
  // Where nothing was stored there is nothing to lapse, so the cloud isn't asked and pages get no
  // message.
  assert.deepEqual([fresh.pushes(), fresh.asked], [[], []]);
});

test('signing out ends also what is on its way, and forgets the password only when asked', async () => {
  const { login, call, cloud, pass, files, heard, settle, waiting, runtime } = await open();
  await login(true);
  const late = Promise.withResolvers<void>();
  const { login: usual } = cloud;
  // Holds the renewal's answer back until the user has signed out, and then gives a good one,
  // which must not bring the session back.
  cloud.login = (async (...args: Parameters<Say>) => {
    await late.promise;
    return usual(...args);
  }) as never;
  await pass(14 * MINUTE);
  assert.deepEqual(await call(AUTH_IPC.tavrenLogout), { ok: true });
  late.resolve();
  await settle();
  assert.deepEqual([files(), waiting(), runtime.getCurrentJwt()], [[CREDENTIAL_FILE], [], null]);
  // "none" without a reason: leaving on purpose is no lapse.
  assert.deepEqual(heard, ['token', 'none']);
  await call(AUTH_IPC.tavrenLogout, true);
  assert.deepEqual(files(), []);
});

test('a cloud that never answers holds up neither a sign-out nor the end', async () => {
  const { login, cloud, runtime, dispose, waiting, call } = await open();
  await login(true);
  const silence = () => new Promise<never>(() => {});
  Object.assign(cloud, { login: silence, session: silence });
  const pending = login();
  await call(AUTH_IPC.tavrenLogout);
  assert.equal(runtime.getCurrentJwt(), null);
  await dispose();
  // The login that the cloud never answered still gets a result, so no caller is left hanging.
  assert.deepEqual([await pending, waiting()], [{ ok: false, reason: 'network:ended' }, []]);
});

test('a chat needs a sign-in', async () => {
  const { call } = await open();
  assert.deepEqual(await call(AUTH_IPC.tavrenChat, '', 'hello', null), { ok: false, reason: 'not_signed_in' });
});
