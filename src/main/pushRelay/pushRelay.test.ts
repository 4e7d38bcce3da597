import assert from 'node:assert/strict';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, test } from 'vitest';
import { createStandInCloud } from '../../../tools/cloud/cloud.ts';
import type { AccountConfig } from '../../engine/accounts.ts';
import type { ClientCommand } from '../../engine/commands.ts';
import type { EngineEvent } from '../../engine/events.ts';
import { pushUnavailable, RELAY_AUTH_FAILED_PREFIX } from '../../engine/failures.ts';
import { providerAccessTokenFor, type ProviderTokenResult } from './providerToken.ts';
import { resolvePushAccountConfig } from './pushRelay.ts';
import { PushRelayHost } from './pushRelayHost.ts';
import { resolvePushRelayOrigin } from './relayOrigin.ts';
import { relayAccountId } from './relayRequests.ts';

const ORIGIN = 'https://relay.test';
const PUSH = '/api/v1/tavren-mail/push/';
const ANN = 'ann@tavren.example';
const GOOGLE = 'acc:alice@gmail.com';
const MICROSOFT = 'acc:bob@contoso.com';
const IMAP = 'acc:me@mail.example';
/**
 * Belongs to the Microsoft account but has an address of its own after the double colon; its
 * `mailbox_address` is what excludes it from push.
 */
const SHARED = `${MICROSOFT}::team@contoso.com`;

const oauth = (provider: 'google' | 'm365') => ({ oauth: { mode: 'standalone', provider, client_id: 'us' } });
/**
 * An account without `oauth` stands for a plain IMAP one.
 */
const CONFIGS: Record<string, object> = {
  [GOOGLE]: oauth('google'),
  [MICROSOFT]: oauth('m365'),
  [IMAP]: {},
  [SHARED]: { ...oauth('m365'), mailbox_address: 'team@contoso.com' },
};
const tokenOf = (accountId: string) => `token-of-${accountId}`;

let close = () => {};
afterEach(() => close());

/** A host with the stand-in for the relay, and an engine that notes what it is told. */
async function open(accountIds = [GOOGLE, MICROSOFT]) {
  // It vouches for whoever comes with a token of these tests.
  const holder = async (token: string) =>
    token.startsWith('token-of-acc:') ? { address: token.slice(13), scopes: [], endsAtMs: Infinity } : undefined;
  // Both providers share this one, as only the check of the token's holder matters here.
  const provider = { authorizeUrl: '', identity: { holder } } as never;
  const cloud = createStandInCloud(ORIGIN, { google: provider, m365: provider });
  // Port 0 lets the system choose a free one, which is read back below once the server listens.
  const server = createServer(cloud.listener);
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  close = () => (server.closeAllConnections(), void server.close());
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

  // Changed by the tests while the host runs; the ports below read it anew at each call, so a
  // change takes effect at once.
  const session = { jwt: cloud.signIn.newSession(ANN) as string | null, isSignedOut: false, nowMs: Date.now() };
  const commands: ClientCommand[] = [];
  // Names of commands that the engine is to refuse.
  const refused = new Set<string>();
  const providerTokens: Record<string, ProviderTokenResult> = {};
  const log: string[] = [];
  let hear: (event: EngineEvent) => void = () => {};
  let isReachable = true;
  let lastId = 0;
  const host = new PushRelayHost({
    relay: { origin: ORIGIN },
    async fetch(url, init) {
      if (!isReachable) throw new Error('fetch failed');
      // The host believes in the https origin, and only here is it swapped for the local address.
      return fetch(url.replace(ORIGIN, address), init);
    },
    getJwt: () => session.jwt,
    isSignedOut: () => session.isSignedOut,
    engine: {
      async sendCommand(command) {
        const request_id = (command as { request_id: number }).request_id;
        // Answered but not recorded, so it does not show up in `told`.
        if (command.command === 'list_accounts') {
          const accounts = accountIds.map((account_id) => ({ account_id, email: '', display_name: null }));
          return { event: 'accounts', request_id, accounts };
        }
        commands.push(command);
        const isRefused = refused.has(command.command);
        // A refusal repeats the whole command, key included. The test about secrets relies on
        // this: a log line that quoted the engine's words would give the key away.
        return { event: 'task_result', request_id, ok: !isRefused, error: isRefused ? JSON.stringify(command) : null };
      },
      onEvent: (listener) => ((hear = listener), () => {}),
      nextRequestId: () => (lastId += 1),
    },
    resolveConfig: (account_id) => ({ account_id, ...CONFIGS[account_id] }) as AccountConfig,
    // A mailbox has a good token of its own unless a test has put another result in
    // `providerTokens`.
    providerAccessToken: async ({ account_id: id }) => providerTokens[id] ?? { ok: true, token: tokenOf(id) },
    log: (line) => log.push(line),
    // Neither timer ever fires, so no pass comes from the clock and the tests decide when to look.
    every: () => () => {},
    after: () => () => {},
    now: () => session.nowMs,
  });
  // Subscribes nothing that the tests must wait for; each of them waits for its own `reconcile`.
  host.start();
  /** What the relay was asked since the last look, and what the engine was told. */
  let seen = 0;
  // Moves the mark forward with each call. Calling it without using the answer discards the
  // requests so far.
  const asked = () => {
    const requests = cloud.requests.slice(seen);
    seen = cloud.requests.length;
    return requests.map(({ route, status }) => `${route.replace(PUSH, '')} ${status}`);
  };
  // Empties the record as it reads it. A test that wants the raw `commands` has to look before.
  const told = () =>
    commands.splice(0).map((command) => {
      if (command.command === 'start_cloud_push') return `start ${command.config.account_id}`;
      if (command.command === 'stop_cloud_push') return `${command.account_id}: ${command.reason}`;
      if (command.command === 'cloud_push_lifecycle') return `${command.account_id} ${command.event}`;
      // Commands without a case of their own appear by name only, so the key is not part of the
      // comparison.
      return command.command;
    });
  return {
    host,
    cloud,
    session,
    commands,
    refused,
    providerTokens,
    log,
    asked,
    told,
    hear: (event: object) => hear(event as EngineEvent),
    // While false, `fetch` throws as it would without a network, and the relay gives no HTTP
    // status.
    reach: (isSo: boolean) => void (isReachable = isSo),
  };
}

/**
 * The key comes first and then the starts, in the order in which the engine lists the accounts.
 */
const STARTED = ['set_push_relay_credential', `start ${GOOGLE}`, `start ${MICROSOFT}`];

test('each mailbox is made known with its own token, and the engine gets the key before the first start', async () => {
  const { host, cloud, session, commands, asked, told } = await open();
  await host.reconcile();
  assert.deepEqual(asked(), ['GET status 200', 'POST accounts 201', 'POST accounts 201', 'POST token 201']);
  // The status request is number 0, so 1 and 2 are the two registrations.
  const sent = cloud.requests.slice(1, 3).map(({ body }) => JSON.parse(body) as object);
  assert.deepEqual(sent, [
    { account_id: relayAccountId(GOOGLE), provider: 'gmail', access_token: tokenOf(GOOGLE) },
    { account_id: relayAccountId(MICROSOFT), provider: 'graph', access_token: tokenOf(MICROSOFT) },
  ]);
  assert.ok(cloud.requests.every(({ headers }) => headers.authorization === `Bearer ${session.jwt}`));
  // Has to come before `told`, which takes the commands away.
  assert.match(JSON.stringify(commands[0]), /"relay_origin":"https:\/\/relay.test","relay_bearer":"tvpush_/);
  assert.deepEqual(told(), STARTED);

  // Passes that are wanted during one are one more.
  await Promise.all([host.reconcile(), host.reconcile(), host.reconcile()]);
  // Three calls give two passes: the first runs, and the two that come meanwhile share one after
  // it. As nothing has changed, each asks for the status alone and the engine hears nothing.
  assert.deepEqual([asked(), told()], [['GET status 200', 'GET status 200'], []]);

  // Both mailboxes are known and covered by the key, so only its approaching end can cause the new
  // mint. The engine gets the new key without another start, since both channels run already.
  session.nowMs += 11.9 * 3_600_000;
  await host.reconcile();
  assert.deepEqual([asked(), told()], [['GET status 200', 'POST token 201'], ['set_push_relay_credential']]);
});

type Opened = Awaited<ReturnType<typeof open>>;
/**
 * The first entry meets the request for Gmail, which comes first, and `none` leaves the one for
 * Microsoft alone.
 */
const provision = (fault: Opened['cloud']['faults'][string]) => (opened: Opened) => {
  opened.cloud.faults[`POST ${PUSH}accounts`] = [fault as never, 'none'];
};
/**
 * Each row breaks one thing for the Gmail account and names the reason that the engine must
 * receive. The first three fail before or at the check of the token, the others by the relay's
 * answer.
 */
const obstacles: [name: string, change: (opened: Opened) => void, reason: string][] = [
  [
    'a provider that the relay does not know',
    ({ cloud }) => (cloud.pushRelay.providers.gmail = 'gmail topic not configured'),
    'Tavren push for Gmail is not set up (gmail topic not configured)',
  ],
  [
    'a sign-in that gives no token',
    ({ providerTokens }) => (providerTokens[GOOGLE] = { ok: false, reason: 'broker http_401' }),
    'waiting to verify this mailbox for push (broker http_401)',
  ],
  [
    'a token of somebody else',
    ({ providerTokens }) => (providerTokens[GOOGLE] = { ok: true, token: 'foreign' }),
    'Tavren could not verify this mailbox for push',
  ],
  ['a silent provider', provision({ status: 502 }), 'Gmail did not answer the mailbox check — will retry'],
  ['a provider without push', provision({ status: 503 }), 'Tavren push for Gmail is not set up'],
  ['a line that breaks', provision('cut_before'), 'Tavren push service unreachable'],
  ['a refusal', provision({ status: 429 }), 'Tavren push service refused this mailbox (HTTP 429, on_order)'],
];
test.each(obstacles)('%s keeps push from its own mailbox alone, and says why once', async (_name, change, reason) => {
  const opened = await open();
  change(opened);
  await opened.host.reconcile();
  // Gmail's reason comes before the key, because mailboxes are registered before any key is asked
  // for. Microsoft starts as usual.
  assert.deepEqual(opened.told(), [`${GOOGLE}: ${reason}`, 'set_push_relay_credential', `start ${MICROSOFT}`]);
});

test('mailboxes that have no push ask nobody, and neither does a program without a session', async () => {
  const { host, asked, told } = await open([IMAP, SHARED]);
  await host.reconcile();
  // The second pass must add nothing to the two lines below, as an unchanged reason is not sent
  // again.
  await host.reconcile();
  assert.deepEqual(told(), [
    `${IMAP}: IMAP accounts use IDLE instead of cloud push`,
    `${SHARED}: shared and delegated mailboxes stay on polling`,
  ]);
  const other = await open([GOOGLE]);
  // A missing session alone would count as an outage; together with `isSignedOut` it gives the
  // request to sign in.
  Object.assign(other.session, { jwt: null, isSignedOut: true });
  await other.host.reconcile();
  await other.host.reconcile();
  assert.deepEqual(other.told(), [`${GOOGLE}: sign in to Tavren to turn on push`]);
  // Not even the status was asked for, in either setup.
  assert.deepEqual([asked(), other.asked()], [[], []]);
});

test('an outage stops nothing that runs, whether the relay or the session is away', async () => {
  const { host, session, log, told, reach, cloud } = await open([GOOGLE]);
  reach(false);
  await host.reconcile();
  // No key exists yet, so nothing can be kept running and the engine is told the reason.
  assert.deepEqual(told(), [`${GOOGLE}: Tavren push service unreachable`]);
  reach(true);
  await host.reconcile();
  assert.deepEqual(told(), ['set_push_relay_credential', `start ${GOOGLE}`]);

  // From here on a usable key exists. The same outage now leaves only a line in the log.
  reach(false);
  await host.reconcile();
  assert.match(log.join(), /existing push channels continue/);
  reach(true);
  // An answer that arrives but cannot be read is treated like silence as long as the key is good.
  cloud.faults[`GET ${PUSH}status`] = 'garbled';
  await host.reconcile();
  // `isSignedOut` stays false, so this is a session that is away for a while and not a sign-out.
  session.jwt = null;
  await host.reconcile();
  // Covers all three outages since the start: none of them may stop or restart the channel.
  assert.deepEqual(told(), []);
});

test('a key that the relay refuses is replaced; a removed mailbox is gone there; an engine that is new hears all again', async () => {
  const { host, cloud, hear, asked, told } = await open();
  await host.reconcile();
  const before = told();
  // Built with the engine's own helpers, so that the host meets the wording it would get from the
  // engine.
  const message = pushUnavailable(`${RELAY_AUTH_FAILED_PREFIX} (HTTP 401)`);
  hear({ event: 'push_status', account_id: GOOGLE, state: 'unavailable', message });
  asked();
  await host.reconcile();
  // A new key is minted although the old one had not expired. Neither mailbox is registered or
  // started again.
  assert.deepEqual([asked(), told()], [['GET status 200', 'POST token 201'], ['set_push_relay_credential']]);

  // An account reported as added is one of which a fresh engine knows nothing. What it was told
  // earlier is forgotten, and the next pass sends the key and both starts again.
  for (const account_id of [GOOGLE, MICROSOFT]) {
    hear({ event: 'account_state', account_id, state: { state: 'added' } });
  }
  await host.reconcile();
  assert.deepEqual(told(), before);

  hear({ event: 'account_state', account_id: GOOGLE, state: { state: 'removed' } });
  // The removal at the relay runs without a pass to wait for, so the loop yields until only one
  // registration is left.
  while (cloud.pushRelay.registered.length > 1) await new Promise(setImmediate);
  assert.equal(asked().at(-1)?.startsWith('DELETE accounts/:id'), true);
});

test('what Microsoft wants of its subscription reaches the engine', async () => {
  const { host, cloud, told } = await open([MICROSOFT]);
  await host.reconcile();
  told();
  const [registration] = cloud.pushRelay.registered;
  registration!.reauthorizationRequiredAt = '2030-01-07T12:00:00Z';
  await host.reconcile();
  registration!.grantRemoved = true;
  await host.reconcile();
  await host.reconcile();
  // Three passes follow the start. The request for a new sign-in is told once, because its time is
  // remembered, while the removed subscription is told in both passes that see it.
  assert.deepEqual(told(), [
    `${MICROSOFT} reauthorization_required`,
    `${MICROSOFT} subscription_removed`,
    `${MICROSOFT} subscription_removed`,
  ]);
});

test('after a sign-out nothing is left at the relay, also of a pass that was under way', async () => {
  const { host, cloud, session, asked, told } = await open();
  await host.reconcile();
  told();
  // The token is handed over explicitly, as the relay must still be asked with it while the
  // session ends.
  await host.signOut(session.jwt);
  assert.deepEqual(
    told(),
    [GOOGLE, MICROSOFT].map((id) => `${id}: signed out of Tavren — mail keeps syncing by polling`),
  );

  // Holds the answer back for 200 ms, which leaves room for a sign-out in the middle of the pass.
  cloud.faults[`POST ${PUSH}accounts`] = { slowMs: 200 };
  asked();
  const pass = host.reconcile();
  // Waits until the registration has reached the relay; signing out earlier would not test a pass
  // that is under way.
  while (cloud.requests.at(-1)?.route !== `POST ${PUSH}accounts`) await new Promise(setImmediate);
  // Kept aside because the next line clears the session.
  const ending = session.jwt;
  Object.assign(session, { jwt: null, isSignedOut: true });
  await host.signOut(ending);
  await pass;
  // Only one registration was sent: the pass stops before the second mailbox and asks for no key.
  // The sign-out comes last, so it also clears the mailbox that was just registered.
  assert.deepEqual(asked(), ['GET status 200', 'POST accounts 201', 'POST sign-out 200']);
  assert.deepEqual([cloud.pushRelay.registered, cloud.pushRelay.bearerCount, host.tokenUsable()], [[], 0, false]);
  assert.ok(!told().some((line) => line.startsWith('start')));
});

test('no secret is logged, and only the one command carries one', async () => {
  const { host, cloud, session, refused, commands, log } = await open();
  refused.add('set_push_relay_credential');
  await host.reconcile();
  // A refused key ends the pass, so neither start is attempted.
  assert.deepEqual(
    commands.map(({ command }) => command),
    ['set_push_relay_credential'],
  );
  refused.clear();
  // Makes the sign-out fail at the relay, to see what is logged then.
  cloud.faults[`POST ${PUSH}sign-out`] = { status: 500 };
  await host.reconcile();
  await host.signOut(session.jwt);
  // One line comes from the refused key and one from the failed sign-out. The pass between them
  // goes well and logs nothing.
  assert.equal(log.length, 2);
  // The command that has to carry the key is left out; in everything else neither a secret of the
  // cloud nor the provider token may occur.
  const others = commands.filter(({ command }) => command !== 'set_push_relay_credential');
  const inTheOpen = JSON.stringify([log, others]);
  for (const secret of [...cloud.secrets, tokenOf(GOOGLE)]) assert.ok(!inTheOpen.includes(secret));
});

/**
 * The slash at the end of the API address must not make it differ from the same origin without
 * one.
 */
const api = { env: {}, isPackaged: true, tavrenApiUrl: 'https://api.tavren.example/', buildConfigUrl: null };
const TO_OTHERS = 'push relay origin differs from the Tavren API origin';
/**
 * Each input is laid over `api`, and the answer is either the origin or the reason why there is
 * none.
 */
const origins: [name: string, input: object, answer: string][] = [
  ['the cloud’s own', { buildConfigUrl: 'https://api.tavren.example' }, 'https://api.tavren.example'],
  ['none', {}, 'push relay is not configured in this build'],
  ['another', { buildConfigUrl: 'https://relay.tavren.example' }, TO_OTHERS],
  ['an open one', { buildConfigUrl: 'http://api.tavren.example' }, 'push relay URL is not an https origin'],
  ['one with a path', { buildConfigUrl: 'https://api.tavren.example/push' }, 'push relay URL is not an https origin'],
  [
    'a cloud without an address',
    { buildConfigUrl: 'https://a.example', tavrenApiUrl: '' },
    'Tavren API URL is invalid',
  ],
];
/**
 * The spaces around the address must be ignored. The variable counts only in development; a
 * packaged program acts as if it were not set.
 */
const named = { env: { TAVREN_MAIL_PUSH_RELAY_URL: ' https://api.tavren.example ' } };
test.each([
  ...origins,
  ['the environment in a package', named, 'push relay is not configured in this build'],
  ['the environment in development', { ...named, isPackaged: false }, 'https://api.tavren.example'],
] as typeof origins)('the address of the relay: %s', (_name, input, answer) => {
  const { origin, ...rest } = resolvePushRelayOrigin({ ...api, ...input });
  // Without an origin the reason is compared, so one column serves both outcomes.
  assert.equal(origin ?? (rest as { reason: string }).reason, answer);
});

test('whose token shows that a mailbox is the user’s own', async () => {
  const NOW = Date.UTC(2030, 0, 7, 12);
  // Times are counted from the fixed `NOW`, so the result does not depend on when the test runs.
  const inMinutes = (minutes: number) => ({
    access_token: 'stored',
    expires_at: new Date(NOW + minutes * 60_000).toISOString(),
  });
  const brokeredConfig = { oauth: { mode: 'platform_brokered', provider: 'google' } };
  // The limit is five minutes: a token with 30 left is used and one with 1 left is not. The date
  // `soon` parses to no number, fails the comparison and counts as not fresh, and a token of one
  // space counts as none.
  const cases: [object, ReturnType<typeof inMinutes> | null, string][] = [
    [brokeredConfig, null, 'brokered'],
    [CONFIGS[GOOGLE]!, inMinutes(30), 'stored'],
    [CONFIGS[GOOGLE]!, inMinutes(1), 'mail sign-in token is refreshing'],
    [CONFIGS[GOOGLE]!, { ...inMinutes(30), expires_at: 'soon' }, 'mail sign-in token is refreshing'],
    [CONFIGS[GOOGLE]!, { ...inMinutes(30), access_token: ' ' }, 'no stored sign-in'],
    [CONFIGS[GOOGLE]!, null, 'no stored sign-in'],
    [CONFIGS[IMAP]!, null, 'not an OAuth account'],
  ];
  for (const [config, stored, answer] of cases) {
    const found = await providerAccessTokenFor(config as AccountConfig, {
      brokered: async () => ({ ok: true, token: 'brokered' }),
      storedStandalone: () => stored,
      now: () => NOW,
    });
    // Token and reason are both texts, so each case needs only one expected value.
    assert.equal(found.ok ? found.token : found.reason, answer);
  }
});

test('a mailbox of this computer is described as it signs in here', () => {
  const config = (account_id: string) => ({ account_id }) as AccountConfig;
  // Three kinds of source, each of which knows only its own ids; `platform:8` is known to none and
  // must give null.
  const sources = {
    native: { get: (id: string) => (id === IMAP ? config(id) : null) },
    cloudConfig: (id: string) => (id === 'platform:7' ? config(id) : null),
    standalone: { get: (accountId: string) => (accountId.startsWith('acc:') ? ({ accountId } as never) : null) },
    // Gives nothing for the Microsoft account, which shows that a stored sign-in without a
    // configuration also ends in null.
    standaloneConfig: ({ accountId }: { accountId: string }) => (accountId === MICROSOFT ? null : config(GOOGLE)),
  };
  const found = [IMAP, 'platform:7', GOOGLE, MICROSOFT, SHARED, 'platform:8'].map(
    (id) => resolvePushAccountConfig(id, sources as never)?.account_id ?? null,
  );
  assert.deepEqual(found, [IMAP, 'platform:7', GOOGLE, null, null, null]);
});
