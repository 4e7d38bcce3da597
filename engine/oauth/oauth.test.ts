/** Mailboxes at Google and Microsoft, against a real identity provider and a real mail server that asks it about each token. */
import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { afterAll, afterEach, beforeAll, test } from 'vitest';
import type { AccountConfig, OAuthDescriptor } from '../../src/engine/accounts.ts';
import type { OAuthTokensWire } from '../../src/engine/commands.ts';
import type { EngineEvent } from '../../src/engine/events.ts';
import type { EngineProcess } from '../../tools/engineProcess.ts';
import { accountAmong, endEngineAmong, startEngineAmong } from '../../tools/providers/engineAmong.ts';
import { startProviders, type MailProvider, type Providers } from '../../tools/providers/providers.ts';
import { until } from '../../tools/until.ts';
import { openKeyed } from '../store/open.ts';

/** So long after a token came, the engine wants the next one. */
const RENEWAL_MS = 57 * 60_000;

let providers: Providers;
/**
 * Set by begin() for each test. start() alone keeps it, so an engine begun after another has ended
 * finds the same database.
 */
let folder: string;
let engine: EngineProcess;
/** As the main process keeps them. */
const kept = new Map<string, OAuthTokensWire>();

// Started once for the whole file, so whatever a test changes in the providers lasts until
// afterEach puts it back.
beforeAll(async () => void (providers = await startProviders()));
// Nothing is there to close if the start itself failed.
afterAll(() => providers?.close());
afterEach(async () => {
  // The engine has its database open in the folder, so it must have ended before the folder goes.
  await endEngineAmong(engine);
  rmSync(folder, { recursive: true, force: true });
  kept.clear();
  for (const { identity } of [providers.google, providers.microsoft]) {
    Object.assign(identity.behaviour, { tokenSeconds: 3600, whoSignsIn: undefined, isDeclined: false });
    Object.assign(identity.behaviour, {
      forgesIdTokens: false,
      omitsEmail: false,
      insteadOfTokens: undefined,
    });
  }
  // Some tests leave the browser on 'ignore' or 'twice'; a later sign-in would then wait in vain
  // or come back two times.
  providers.browser.conduct('follow');
});

/**
 * Needs a folder, so begin() comes first in each test. It hands over the same kept map as before,
 * through which a second engine gets at the tokens of the first.
 */
function start(environment = providers.environment): void {
  engine = startEngineAmong(providers, join(folder, 'mail.sqlite'), kept, environment);
}

function begin(environment = providers.environment): void {
  folder = mkdtempSync(join(tmpdir(), 'oauth-engine-'));
  start(environment);
}

/**
 * The email is whoever signs in; the mailbox, where given, is the shared one that is opened with
 * that person's token.
 */
const account = (provider: 'google' | 'm365', email: string, mailbox?: string): AccountConfig =>
  accountAmong(providers, provider, email, { mailbox });

/**
 * Gives null when the sign-in ended well, else the words of the error. A failed sign-in does not
 * throw, so each caller has to compare the answer.
 */
async function signIn(config: AccountConfig): Promise<string | null> {
  const answer = await engine.ask({ command: 'begin_standalone_oauth', config });
  assert.equal(answer.event, 'task_result');
  return answer.error;
}

const letter = (subject: string) =>
  `From: Bo <bo@two.test>\r\nTo: you\r\nSubject: ${subject}\r\nMessage-ID: <${subject.replaceAll(' ', '')}@two.test>\r\n\r\nHello\r\n`;

/**
 * Opens the database beside the running engine for one look and closes it again, so that no
 * connection of the test outlives the call.
 */
function subjects(accountId: string): string[] {
  const db = openKeyed(join(folder, 'mail.sqlite'), 'ab'.repeat(32));
  try {
    const sql = 'SELECT subject FROM message WHERE account_id = ? ORDER BY subject';
    return db.prepare<[string], string>(sql).pluck().all(accountId);
  } finally {
    db.close();
  }
}

/**
 * A placeholder cannot stand for a column name, so the column goes into the SQL as text; pass only
 * fixed names here. Gives undefined when no such message is stored.
 */
function stored(accountId: string, column: string, subject: string): any {
  const db = openKeyed(join(folder, 'mail.sqlite'), 'ab'.repeat(32));
  try {
    return db
      .prepare(`SELECT ${column} FROM message WHERE account_id = ? AND subject = ?`)
      .pluck()
      .get(accountId, subject);
  } finally {
    db.close();
  }
}

/**
 * Ends once the engine has written the letter to its database. The subject must be new to the
 * account, or the wait is over before anything has arrived.
 */
async function receive({ mail }: MailProvider, accountId: string, user: string, subject: string): Promise<void> {
  await mail.deliver(user, letter(subject));
  await until(`${subject} is here`, () => subjects(accountId).includes(subject));
}

const troubles = () => engine.events.filter((event) => event.event === 'sync_status' && event.state.state === 'error');

test('mail arrives while tokens run out, and nobody is told of it', async () => {
  begin();
  const { google, microsoft } = providers;
  microsoft.shared['team@contoso.com'] = ['bob@contoso.com'];
  const mailboxes = [
    { provider: google, user: 'alice', config: account('google', 'alice@gmail.com') },
    { provider: microsoft, user: 'bob', config: account('m365', 'bob@contoso.com') },
    { provider: microsoft, user: 'team', config: account('m365', 'bob@contoso.com', 'team@contoso.com') },
  ];
  const startMs = performance.now();
  // Measured while tokens still last an hour, so that the sign-in itself cannot fail on a short
  // life.
  assert.equal(await signIn(mailboxes[0]!.config), null);
  // No mailbox can be read with tokens that end while somebody signs in with them, which takes a busy computer long.
  const tokenSeconds = Math.max(4, Math.ceil((performance.now() - startMs) / 250));
  // Four times as long as the sign-in took, and at least 4 seconds: 2000 ms / 250 gives 8 seconds.
  // A renewed token then has a lead of a quarter of its life, 2 seconds, instead of the usual five
  // minutes.
  for (const { identity } of [google, microsoft]) identity.behaviour.tokenSeconds = tokenSeconds;
  // The first mailbox signs in again, as its earlier tokens were given for an hour.
  for (const { config } of mailboxes) assert.equal(await signIn(config), null);
  const connected = () =>
    engine.events.filter((event) => event.event === 'sync_status' && event.state.state === 'connecting');
  // Counted after all the sign-ins, so that the loop below can show that a renewal brings no new
  // 'connecting'.
  const before = connected().length;
  // Three lives of a token: with 8 seconds, letters keep coming for 24 seconds, and no mailbox
  // gets through on its first token.
  const endsAt = Date.now() + 3000 * tokenSeconds;
  for (let number = 0; Date.now() < endsAt; number++) {
    for (const { provider, user, config } of mailboxes) {
      await receive(provider, config.account_id, user, `Letter ${number}`);
    }
  }
  assert.deepEqual(troubles(), []);
  assert.equal(connected().length, before);

  // An engine that begins anew asks for what was kept, and what was kept is what the provider takes.
  engine.kill();
  // The next engine opens the same database, so the killed one has to be gone first.
  await engine.ended;
  start();
  for (const { config } of mailboxes) {
    // The account is added without its login_hint and without a sign-in, so only kept tokens can
    // open the mailbox.
    const { login_hint: _, ...oauth } = config.oauth as Extract<OAuthDescriptor, { mode: 'standalone' }>;
    await engine.ask({ command: 'add_account', config: { ...config, oauth } });
  }
  for (const { provider, user, config } of mailboxes)
    await receive(provider, config.account_id, user, 'After the start');
  assert.deepEqual(troubles(), []);

  google.identity.revokeAccess('alice@gmail.com');
  // Other mailboxes are still at work in the same engine, so the account is compared too.
  const isRefused = (event: EngineEvent) =>
    event.event === 'sync_status' && event.state.state === 'error' && event.account_id === 'acc:alice@gmail.com';
  const refused = (await engine.until(isRefused)) as Extract<EngineEvent, { event: 'sync_status' }>;
  // These are the words that toProviderFailure has for the errors in ENDED, such as invalid_grant.
  // Other refusals become 'busy' in renew and would not ask for a sign-in.
  assert.deepEqual(refused.state, { state: 'error', message: 'auth_required: Google asks to sign in again' });
  // Then it goes on, and has nothing to fetch anew.
  const known = subjects('acc:alice@gmail.com').length;
  // This is expected not to happen: the wait begins before the sign-in, so as to miss nothing, and
  // the last line of the test wants it to run out after 5000 ms.
  const startedAnew = engine.until(
    (event) => event.event === 'sync_status' && event.state.state === 'connecting' && event.state.starts_over === true,
    5000,
  );
  assert.equal(await signIn(mailboxes[0]!.config), null);
  await receive(google, 'acc:alice@gmail.com', 'alice', 'After the yes');
  // Exactly one more: the old letters are neither lost nor stored a second time.
  assert.equal(subjects('acc:alice@gmail.com').length, known + 1);
  await assert.rejects(startedAnew);
});

/** As any program on this computer can. */
async function call(url: string): Promise<string> {
  // With -e there is no script path, so the address is argv[1]. Passed as an argument, it needs no
  // quoting inside the script.
  const fetching = 'fetch(process.argv[1]).then(async (answer) => console.log(answer.status, await answer.text()))';
  const [program, ...args] = [...providers.command, process.execPath, '-e', fetching, url];
  return (await promisify(execFile)(program, args)).stdout;
}

/**
 * What toProviderFailure says of a ClientError whose code is set and is not OAUTH_TIMEOUT, if no
 * status of 429 or from 500 up came with it.
 */
const PROVIDER_SAYS = 'provider rejected the request: Google gave an answer that cannot be trusted';
const refusals: { name: string; arrange(): void; email?: string; says: string }[] = [
  {
    name: 'consent is declined',
    arrange: () => void (providers.google.identity.behaviour.isDeclined = true),
    says: 'You did not give Tavren Mail access at Google.',
  },
  {
    name: 'somebody else signs in',
    arrange: () => void (providers.google.identity.behaviour.whoSignsIn = 'eve@gmail.com'),
    says:
      '[identity-mismatch] You signed in as eve@gmail.com, not as alice@gmail.com. Nothing was connected. ' +
      'Please try again and choose alice@gmail.com.',
  },
  {
    name: 'the word on who signed in is forged',
    // Noticed because clientOf turns on enableNonRepudiationChecks, with which the library checks
    // the signature of the ID token against the provider's keys.
    arrange: () => void (providers.google.identity.behaviour.forgesIdTokens = true),
    says: PROVIDER_SAYS,
  },
];

test('a sign-in that fails keeps nothing and says why', async () => {
  begin();
  for (const { name, arrange, says } of refusals) {
    arrange();
    assert.equal(await signIn(account('google', 'alice@gmail.com')), says, name);
    // Put back after each round, or a declined consent would also decide the rounds after it.
    Object.assign(providers.google.identity.behaviour, {
      isDeclined: false,
      whoSignsIn: undefined,
      forgesIdTokens: false,
    });
  }
  // Bob may sign in, but not open this mailbox.
  const strange = account('m365', 'bob@contoso.com', 'board@contoso.com');
  assert.match((await signIn(strange)) ?? '', /^Microsoft signed you in, but did not open board@contoso\.com: /);
  // All four attempts share this map, so one look at the end covers the three refusals and the
  // mailbox that did not open.
  assert.deepEqual([...kept], []);
  assert.deepEqual(
    engine.events.filter(({ event }) => event === 'account_state'),
    [],
  );
});

test('the waiting port hears only the browser that was sent, also when the page is open twice', async () => {
  begin();
  // The browser stays away at first, so the sign-in goes on waiting while the port is tried by
  // others.
  providers.browser.conduct('ignore');
  const config = account('google', 'alice@gmail.com');
  // Listened for before the sign-in begins. The sign-in is not awaited here, since it ends only
  // when the browser has come back.
  const asked = engine.until(({ event }) => event === 'oauth_authorize_url');
  const signedIn = signIn(config);
  const { url } = (await asked) as Extract<EngineEvent, { event: 'oauth_authorize_url' }>;
  // openLoopback lets the system choose the port, so it can be learned only from the address that
  // the provider is given.
  const back = new URL(new URL(url).searchParams.get('redirect_uri')!);
  // A wrong state, an error without a state, no query at all, and another path: openLoopback
  // answers each with 404 and goes on waiting. If the second were heard, any program could end the
  // sign-in as declined.
  for (const query of ['?code=stolen&state=guessed', '?error=access_denied', '', '/favicon.ico']) {
    const told = await call(new URL(query, back).href);
    assert.match(told, /^404 /);
    assert.doesNotMatch(told, /stolen|guessed/);
  }
  providers.browser.conduct('twice');
  // Not awaited, and its own outcome is ignored: whether the browser did its part shows in the
  // sign-in and in the pages below.
  execFile(
    providers.command[0]!,
    [...providers.command.slice(1), 'xdg-open', url],
    { env: providers.environment },
    () => {},
  );
  assert.equal(await signedIn, null);
  assert.equal(kept.size, 1);
  const pages = () => providers.browser.visits().filter(({ endedOn }) => endedOn?.startsWith(back.href));
  // The second page may come after the sign-in has closed the port. The server lingers for
  // LINGER_MS, and as isHeard is already true, that page gets the same words as the first.
  await until('both pages came back', () => pages().length === 2);
  for (const { text, status } of pages()) {
    assert.equal(status, 200);
    assert.match(text!, /You can close this page/);
    assert.doesNotMatch(text!, /code|state/);
  }
});

test('a page of a sign-in that was begun anew does not say that all is well', async () => {
  begin();
  const config = account('google', 'alice@gmail.com');
  providers.browser.conduct('ignore');
  // The sign-in is returned inside an object because an async function that returned the promise
  // itself would wait for its end.
  const addresses = async () => {
    const asked = engine.until(({ event }) => event === 'oauth_authorize_url');
    const signedIn = signIn(config);
    return { signedIn, url: ((await asked) as Extract<EngineEvent, { event: 'oauth_authorize_url' }>).url };
  };
  const first = await addresses();
  const second = await addresses();
  // The first sign-in has to be over before its page is opened; that order is what the test is
  // about.
  assert.match((await first.signedIn) ?? '', /Another sign-in took the place of this one/);
  providers.browser.conduct('follow');
  const say = async (url: string) => {
    const [program, ...args] = [...providers.command, 'xdg-open', url];
    execFile(program, args, { env: providers.environment }, () => {});
    // A visit counts only once it has a text, so the wait goes on while the page is still loading.
    const page = () => providers.browser.visits().find(({ address, text }) => address === url && text);
    await until('the page came back', page);
    return page()!.text!;
  };
  // The first port was closed before any matching call, so isHeard stays false and the page is
  // OVER, although state and path are right. The second port is still open and answers DONE.
  assert.match(await say(first.url), /Nothing was connected/);
  assert.match(await say(second.url), /Back to Tavren Mail/);
  assert.equal(await second.signedIn, null);
});

test('a computer whose clock is hours wrong signs in too', async () => {
  for (const hours of [-10, 10]) {
    // Replaces Date.now before the engine's own code loads. Ten hours are 36,000,000 ms, well
    // within the 24 hours of CLOCK_TOLERANCE_S.
    const wrongClock = `data:text/javascript,const{now}=Date;Date.now=()=>now()+${hours * 3_600_000}`;
    begin({ ...providers.environment, NODE_OPTIONS: `--import=${wrongClock}` });
    const config = account('google', 'alice@gmail.com');
    assert.equal(await signIn(config), null, `${hours} hours`);
    await receive(providers.google, config.account_id, 'alice', `Hours ${hours}`);
    // afterEach ends only the engine that the variable holds last, so this one must end before the
    // next round replaces it.
    engine.kill();
    await engine.ended;
  }
});

test('whoever else signs in with the tokens of a mailbox leaves them whole', async () => {
  begin();
  const { google } = providers;
  const config = account('google', 'alice@gmail.com');
  assert.equal(await signIn(config), null);
  // The probe uses the same account as the running engine. Had it spent the refresh token without
  // handing on the new one, the renewal below would fail.
  const probe = await engine.ask({ command: 'test_account', config });
  assert.ok(probe.event === 'account_probe_result' && probe.ok, JSON.stringify(probe));
  // A token of 60 minutes has a lead of 5, so it is due for renewal after 55; 57 minutes are past
  // that and short of its end.
  await engine.pass(RENEWAL_MS);
  google.endTokens();
  await receive(google, config.account_id, 'alice', 'After the test');
  assert.deepEqual(troubles(), []);
});

test('a provider that has fallen silent holds up no removal, and a late renewal replaces no newer sign-in', async () => {
  begin();
  const { google } = providers;
  const { behaviour } = google.identity;
  const config = account('google', 'alice@gmail.com');
  assert.equal(await signIn(config), null);
  await receive(google, config.account_id, 'alice', 'Before the silence');
  const silence = Promise.withResolvers<void>();
  behaviour.silence = silence.promise;
  await engine.pass(RENEWAL_MS);
  // Makes sure that the renewal is under way before the account is removed; otherwise the test
  // would pass without any late answer.
  await until('it is asked for a token', () => google.identity.waiting === 1);
  await engine.ask({ command: 'remove_account', account_id: config.account_id });

  // Only the request that already hangs stays silent; the new sign-in gets its answer at once.
  behaviour.silence = undefined;
  assert.equal(await signIn(config), null);
  const newest = kept.get(config.account_id);
  assert.equal(google.identity.waiting, 1);
  silence.resolve();
  await receive(google, config.account_id, 'alice', 'After the silence');
  // The late answer belongs to the removed account's renewal. Saved now, it would put older tokens
  // over those of the newer sign-in.
  assert.deepEqual(kept.get(config.account_id), newest);
});

test('an engine that ends while a sign-in is being renewed still hands over the new tokens', async () => {
  begin();
  const { google } = providers;
  const { behaviour } = google.identity;
  const config = account('google', 'alice@gmail.com');
  assert.equal(await signIn(config), null);
  const before = kept.get(config.account_id);
  const silence = Promise.withResolvers<void>();
  behaviour.silence = silence.promise;
  await engine.pass(RENEWAL_MS);
  await until('it is asked for a token', () => google.identity.waiting === 1);
  // Not awaited yet: the engine cannot end before the provider answers, and the answer is released
  // only further down.
  const ended = engine.stop();
  // SQLite removes the -wal file when the last connection closes in good order, so its absence
  // shows that the database is closed while the renewal still hangs.
  await until('its mail is closed', () => !existsSync(join(folder, 'mail.sqlite-wal')));
  assert.deepEqual(kept.get(config.account_id), before);
  silence.resolve();
  await ended;
  assert.notDeepEqual(kept.get(config.account_id), before);

  behaviour.silence = undefined;
  // The next engine has to manage with what was handed over at the end, as it is given the account
  // without a new sign-in.
  google.endTokens();
  start();
  await engine.ask({ command: 'add_account', config });
  await receive(google, config.account_id, 'alice', 'After the end');
});

test('a change made while the provider gives no token waits, and is not lost', async () => {
  begin();
  const { microsoft } = providers;
  const { behaviour } = microsoft.identity;
  const config = account('m365', 'bob@contoso.com');
  const accountId = config.account_id;
  assert.equal(await signIn(config), null);
  // A broken JSON body, a page in place of JSON, an OAuth error and an empty failure. The third is
  // outside ENDED and becomes 'refused' in toProviderFailure; renew turns that into 'busy', so
  // that the change waits.
  const answers = [
    { status: 200, body: '{"access_token": "ha' },
    { status: 403, body: '<html>Blocked</html>' },
    { status: 400, body: '{"error":"temporarily_unavailable"}' },
    { status: 500, body: '' },
  ];
  // One letter for each answer, brought in while tokens can still be had.
  for (const [number] of answers.entries()) await receive(microsoft, accountId, 'bob', `Star ${number}`);
  // Set before the time passes, or the renewal could get a good token first.
  behaviour.insteadOfTokens = answers[0];
  await engine.pass(RENEWAL_MS);
  for (const [number, answer] of answers.entries()) {
    behaviour.insteadOfTokens = answer;
    const message_id = stored(accountId, 'message_id', `Star ${number}`);
    const task = { op: 'set_starred', message_id, starred: true } as const;
    await engine.ask({ command: 'execute_task', account_id: accountId, task });
  }
  behaviour.insteadOfTokens = undefined;
  const waiting = async () => {
    const answer = await engine.ask({ command: 'list_offline_ops' });
    return answer.event === 'offline_ops' ? answer.ops : [];
  };
  // An empty list alone would also fit changes that were given up, so the failures and the stored
  // stars are looked at as well.
  await engine.afterRests('the changes are done', async () => (await waiting()).length === 0);
  assert.deepEqual(
    engine.events.filter(({ event }) => event === 'offline_op_failed'),
    [],
  );
  for (const [number] of answers.entries()) assert.equal(stored(accountId, 'is_starred', `Star ${number}`), 1);
});
