/** Mailboxes at Google and Microsoft, and the Tavren account: signed in to, kept alive, refused, and signed out of. */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, afterEach, beforeAll, beforeEach, test } from 'vitest';
import { StandaloneTokenStore } from '../src/main/accounts/oauth/tokenStore.ts';
import { openKeychain } from '../src/runtime/chromium/keychain.ts';
import { Application } from '../tools/application.ts';
import { enginePid } from '../tools/processes.ts';
import { openWithKey, profileKey } from '../tools/profileStore.ts';
import { startProviders, type MailProvider, type Providers } from '../tools/providers/providers.ts';
import { type SecretWatch, watchForSecrets } from '../tools/secretWatch.ts';
import { until } from '../tools/until.ts';

const TAVREN = { email: 'ann@tavren.example', password: 'correct horse' };

interface Mailbox {
  provider: 'google' | 'microsoft';
  email: string;
  /** Opened with the sign-in of `email`. */
  shared?: string;
}

const GOOGLE: Mailbox = { provider: 'google', email: 'alice@gmail.com' };
const MICROSOFT: Mailbox = { provider: 'microsoft', email: 'bob@contoso.com' };
const TEAM: Mailbox = { ...MICROSOFT, shared: 'team@contoso.com' };
const addressOf = ({ email, shared }: Mailbox) => shared ?? email;
/**
 * The part before the @, under which the mail peer takes deliveries: 'alice' for GOOGLE, 'team'
 * for TEAM.
 */
const userOf = (mailbox: Mailbox) => addressOf(mailbox).split('@')[0]!;
const accountIdOf = ({ email, shared }: Mailbox) => `acc:${email}${shared ? `::${shared}` : ''}`;

/**
 * Labels as they stand in the window. askToConnect() finds its way by them, so a changed wording
 * there has to be changed here too.
 */
const WAYS = {
  google: { row: 'Google Workspace / Gmail', direct: 'Connect directly with Google' },
  microsoft: { row: 'Microsoft 365 / Outlook', direct: 'Connect directly with Microsoft' },
};

let providers: Providers;
let secretWatch: SecretWatch;
let folder: string;
let application: Application;
/** How long a short token lives. None can be read with one that ends while a busy computer signs in with it. */
let tokenSeconds = 4;

/**
 * A function and not a constant, because `folder` is another one for each test.
 */
const userData = () => join(folder, 'profile');
const toldFile = () => join(folder, 'told');
const peerOf = ({ provider }: Mailbox): MailProvider => providers[provider];

const open = async () => {
  const startMs = performance.now();
  application = await Application.open({
    userData: userData(),
    among: providers.forkOptions,
    toldFile: toldFile(),
  });
  await application.ready();
  // Twice the time that the start took, in whole seconds and at least 4: a start of 3 s gives 6,
  // one of 1.2 s would give 3 and is raised to 4. A test has to hand the number to a provider
  // itself, as a later change here does not reach a behaviour that is already set.
  tokenSeconds = Math.max(4, Math.ceil((performance.now() - startMs) / 500));
};

beforeAll(async () => {
  providers = await startProviders();
  // Lets bob open the team mailbox; TEAM relies on this entry.
  providers.microsoft.shared['team@contoso.com'] = ['bob@contoso.com'];
  secretWatch = watchForSecrets();
});
afterAll(async () => {
  secretWatch?.stop();
  await providers?.close();
});
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'sign-in-journey-'));
  for (const { identity } of [providers.google, providers.microsoft]) {
    // The providers live as long as the whole file and the tests change how they behave, so
    // everything is put back here. This comes before open(), so that the program already meets
    // well-behaved servers when it starts.
    Object.assign(identity.behaviour, { tokenSeconds: 3600, renewsOnce: true, codeSeconds: 60, whoSignsIn: undefined });
    Object.assign(identity.behaviour, { isDeclined: false, delayMs: 0, forgesIdTokens: false, omitsEmail: false });
  }
  Object.assign(providers.cloud.behaviour, { conduct: 'well', delayMs: 0, tokenSeconds: 900, linkPage: 'approve' });
  providers.browser.conduct('follow');
  await open();
});
afterEach(async () => {
  // The order counts: the program quits first, so that what it writes on its way out is searched
  // too, and the folder is deleted only after the search.
  await application?.quit();
  assert.deepEqual(secretWatch.findIn([folder], secretsOfRun()), []);
  // It would find them: this is no secret, and lies in all those places.
  assert.ok(secretWatch.findIn([folder], [userData()]).length > 1);
  rmSync(folder, { recursive: true, force: true });
});

/** What somebody could sign in with who finds it. */
function secretsOfRun(): string[] {
  // One-time codes are taken from the addresses on which visits of the browser ended. A visit
  // without such an address, or with one that cannot be parsed, adds nothing.
  const codes = providers.browser.visits().flatMap(({ endedOn }) => {
    const code = endedOn && URL.parse(endedOn)?.searchParams.get('code');
    // The code of a link by phone is on the screen for the user to compare.
    return code && code.length > 20 ? [code] : [];
  });
  const { google, microsoft, cloud } = providers;
  // The cloud keeps its secrets directly on itself, the two mail providers keep them under
  // `identity`. Wrapping the cloud in an object of that shape lets one expression gather all
  // three.
  return [
    ...[google, microsoft, { identity: cloud }].flatMap(({ identity }) => [...identity.secrets]),
    ...codes,
    google.identity.client.secret!,
    TAVREN.password,
  ];
}

/**
 * Returns only once the focus is inside the menu. Keys pressed earlier would go to whatever had
 * the focus before.
 */
async function openAccountMenu(): Promise<void> {
  await application.act({ do: 'click', selector: '.tavren-account-trigger' });
  await application.until(`!!document.activeElement.closest('[role=menu]')`);
}

async function chooseInAccountMenu(item: string): Promise<void> {
  await openAccountMenu();
  await application.goTo(item, 'ArrowDown');
  await application.press('Enter');
}

/** As far as the key that opens the browser. */
async function askToConnect({ provider, email, shared }: Mailbox): Promise<void> {
  // Each step waits for a text of the next page before it moves the focus, since the pages follow
  // one another while keys are being sent. Nothing is awaited after the last Enter: connect()
  // waits for success, while other tests wait for an error or for the browser.
  await chooseInAccountMenu('Add account');
  await application.untilShown('How would you like to connect?');
  await application.goTo(WAYS[provider].row);
  await application.press('Enter');
  await application.untilShown(WAYS[provider].direct);
  await application.goTo(WAYS[provider].direct);
  await application.press('Enter');
  await application.untilShown('Your name (optional)');
  await application.goTo('Email address');
  await application.type(email);
  // `email` stays the one who signs in; the shared address goes into a field of its own.
  if (shared) {
    await application.goTo('Shared / delegated mailbox');
    await application.type(shared);
  }
  await application.press('Enter');
}

/**
 * Needs a browser that follows the sign-in to its end, which is how beforeEach leaves it.
 */
async function connect(mailbox: Mailbox): Promise<void> {
  await askToConnect(mailbox);
  await application.untilShown(`${addressOf(mailbox)} is connected.`);
  await application.goTo('Done');
  await application.press('Enter');
}

/**
 * Counts on through all tests of the file. The mail peers are not started anew between them, so
 * with a number used twice receive() could take an old letter for the one it has just delivered.
 */
let letters = 0;
/** Delivers a letter and waits until it is here. */
async function receive(mailbox: Mailbox, padding = ''): Promise<string> {
  const subject = `Letter ${++letters}`;
  // The head ends in a line break because the Message-ID is put right behind it. The empty line
  // after that ends the headers, and `padding` makes the body as long as a test needs.
  const head = `From: Bo <bo@two.example>\nTo: ${addressOf(mailbox)}\nSubject: ${subject}\n`;
  await peerOf(mailbox).mail.deliver(
    userOf(mailbox),
    `${head}Message-ID: <${letters}@two.example>\n\nHello\n${padding}`,
  );
  // Looks into the store on the disk and not into the window, so it works for a mailbox that is
  // not the one on show.
  await until(`${subject} is in ${addressOf(mailbox)}`, async () => (await subjectsIn(mailbox)).includes(subject));
  return subject;
}

async function subjectsIn(mailbox: Mailbox): Promise<string[]> {
  // Opened anew for each look and closed in any case, beside the engine that may be writing to the
  // same file. Nothing is held open over a kill or a restart of the program.
  const db = openWithKey(join(userData(), 'tavren-mail-store.sqlite'), await profileKey(userData()));
  try {
    // Narrowed to one account, so that a letter for the team mailbox that ended up with bob, who
    // shares its sign-in, would not count.
    const sql = 'SELECT subject FROM message WHERE account_id = ?';
    return db.prepare<[string], string>(sql).pluck().all(accountIdOf(mailbox));
  } finally {
    db.close();
  }
}

async function readAndAnswer(mailbox: Mailbox): Promise<void> {
  const subject = await receive(mailbox);
  await openAccountMenu();
  // Finds the mailbox and clicks it within one evaluation: `some` stops at the first item with the
  // address, and the comma expression turns the click into true, which ends the waiting.
  await application.until(
    `[...document.querySelectorAll('[role=menuitemradio]')].some((item) =>
      item.innerText.includes('${addressOf(mailbox)}') && (item.click(), true))`,
  );
  await application.untilShown(subject);
  // The list needs the focus for the two keys that follow. Home goes to its first row and r
  // answers that one; were it another letter, the wait for `Re: ${subject}` below would fail.
  await application.evaluate(`document.querySelector('[role=listbox]').focus()`);
  await application.press('Home', 'r');
  await application.untilFocusOn('Message body');
  await application.act({ do: 'type', text: 'Thank you' });
  await application.press('Ctrl+Enter');
  // Ctrl+Enter does not send yet. The focus has to be on this button before Tab and Enter can
  // reach the one after it; pressed sooner, they would still land in the message.
  await application.untilFocusOn('Back to editing');
  await application.press('Tab', 'Enter');
  await application.untilAsked(/To: bo@two\.example/);
  await application.act({ do: 'answerDialog', button: 'Send' });
  await application.untilShown('Your message is on its way.');
  await application.goTo('Done');
  await application.press('Enter');
  const { sent } = peerOf(mailbox).mail;
  await until(`the answer from ${addressOf(mailbox)} left`, () =>
    sent.some(({ data }) => data.includes(`Re: ${subject}`)),
  );
  assert.equal(sent.at(-1)!.from, addressOf(mailbox));
}

/** From now on, notes what the window says of a connection that is away or a sign-in that has ended. */
const beginToRead = () =>
  application.evaluate(`globalThis.complaints = new Set();
    new MutationObserver(() => {
      const found = /offline|expired|sign in again|reconnecting|can’t be/i.exec(document.body.innerText);
      if (found) complaints.add(found[0]);
    }).observe(document.body, { subtree: true, childList: true, characterData: true }); 0`);
/**
 * The set lives in the page, so beginToRead() must have run in the same page, and the set has to
 * be read before the program is quit. It is spread into an array to come back as a plain list.
 */
const complaints = () => application.evaluate<string[]>('[...complaints]');

test('mailboxes at Google and Microsoft outlive their tokens, a crash and a restart, and end only when access does', async () => {
  const mailboxes = [GOOGLE, MICROSOFT, TEAM];
  // Set before anything connects, so that already the first tokens are short-lived.
  for (const { identity } of [providers.google, providers.microsoft]) identity.behaviour.tokenSeconds = tokenSeconds;
  await application.evaluate(`localStorage.setItem('tavren.compose.preferences', '{"undoSendDelayMs":0}')`);
  for (const mailbox of mailboxes) await connect(mailbox);
  for (const mailbox of mailboxes) await readAndAnswer(mailbox);

  await beginToRead();
  // At least 40 seconds and at least three lives of a token: with 4 seconds the 40 hold, which is
  // ten lives, with 20 seconds it becomes 60. Mail must keep coming to all three throughout.
  for (const end = Date.now() + Math.max(40, 3 * tokenSeconds) * 1000; Date.now() < end;) {
    for (const mailbox of mailboxes) await receive(mailbox);
  }
  assert.deepEqual(await complaints(), []);

  // A new refresh token that is lost with the engine must not be the only one that is good.
  for (const { identity } of [providers.google, providers.microsoft]) identity.behaviour.renewsOnce = false;
  // Leaves a second for a renewal that began under the former rule to be finished and stored
  // before the engine dies.
  await sleep(1000);
  // Kills the engine alone, without a chance to tidy up. The program is not started again before
  // the next letters, so it has to bring the engine back itself.
  process.kill(enginePid(userData())!, 'SIGKILL');
  for (const mailbox of mailboxes) await receive(mailbox);
  await application.quit();
  await open();
  for (const mailbox of mailboxes) await receive(mailbox);

  // 25 characters 8000 times are 200,000, so the ten letters come to about two million bytes. That
  // makes a mailbox that is read again from the start easy to tell from one that goes on where it
  // was.
  const longText = 'The boats leave at noon.\n'.repeat(8000);
  for (let count = 0; count < 10; count++) await receive(GOOGLE, longText);
  providers.google.identity.revokeAccess(GOOGLE.email);
  const again = `[aria-label="Sign in again for ${GOOGLE.email}"]`;
  await application.until(`!!document.querySelector('${again}')`);
  // Copies the number as it stands before the new sign-in; the difference taken below is what
  // Google sent since then.
  const { saidBytes } = providers.google;
  await application.act({ do: 'click', selector: again });
  await receive(GOOGLE);
  const anewBytes = providers.google.saidBytes - saidBytes;
  // Allows 1,000,000 bytes, half of what the ten long letters hold. Signing in again must keep the
  // mail that is already here.
  assert.ok(anewBytes < 5 * longText.length, `${anewBytes} bytes were read again`);
  await application.until(`!document.querySelector('${again}')`);

  await chooseInAccountMenu('Manage mailboxes');
  await application.goTo(`Remove ${GOOGLE.email}`);
  await application.press('Enter');
  await application.goTo('Remove');
  await application.press('Enter');
  // Removing a mailbox has to give the access back at Google as well, not just drop it from this
  // computer.
  await until('Google has forgotten the grant', () => providers.google.identity.grants().length === 0);
  // TEAM hangs on bob's sign-in, so both show that removing one account has not touched what the
  // others use.
  for (const mailbox of [MICROSOFT, TEAM]) await receive(mailbox);
});

test('beside a file of mailboxes that cannot be read, a refused removal keeps its sign-in, until the file is set aside', async () => {
  await connect(GOOGLE);
  await application.quit();
  // Written while the program is stopped, so that it meets the damage when it next reads the file
  // at its start.
  writeFileSync(join(userData(), 'tavren-mail-accounts.enc'), 'damaged');
  await open();
  await application.untilShown('Mailboxes may be missing, or get no new mail.');
  await application.goTo('Open account settings');
  await application.press('Enter');
  // The first Enter only brings up the question; the second `Remove` confirms it. The same steps
  // are taken twice, once to be refused and once to succeed.
  const remove = async () => {
    await application.goTo(`Remove ${GOOGLE.email}`);
    await application.press('Enter');
    await application.goTo('Remove');
    await application.press('Enter');
  };
  await remove();
  await application.untilShown('The mailbox was not removed');
  // A removal that failed halfway, with the grant gone and the mailbox still listed, would show
  // here. The letter that follows proves that the kept sign-in still works.
  assert.equal(providers.google.identity.grants().length, 1);
  await receive(GOOGLE);

  await application.goTo('Cancel');
  await application.press('Enter');
  // This choice clears the way: once the message about the unreadable file is gone, the same
  // removal goes through and the grant ends with it.
  await application.goTo('Connect anew');
  await application.press('Enter');
  await application.until(`!document.body.innerText.includes('can’t be read')`);
  await remove();
  await application.untilShown('No mailbox connected yet');
  await until('Google has forgotten the grant', () => providers.google.identity.grants().length === 0);
});

/** Those whose tokens are kept. */
async function signedInAccounts(): Promise<string[]> {
  // Reads the token store from the disk with the program's own class and a keychain on the key
  // file in the profile. The answer is therefore what is really kept, whatever the window says.
  const keyFile = join(userData(), 'key');
  const keychain = await openKeychain({ platform: process.platform, env: {}, service: '', keyFile });
  return [...new StandaloneTokenStore(userData(), keychain).read().accounts.keys()];
}

/** What goes wrong, and what the user reads of it. */
const refusals: { name: string; begin(): void; says: RegExp }[] = [
  {
    name: 'consent declined',
    begin: () => void (providers.google.identity.behaviour.isDeclined = true),
    says: /You did not give Tavren Mail access at Google/,
  },
  {
    name: 'another address signed in',
    begin: () => void (providers.google.identity.behaviour.whoSignsIn = 'eve@gmail.com'),
    says: /You signed in as eve@gmail\.com, not as carol@gmail\.com/,
  },
  {
    name: 'a browser that does not open',
    begin: () => providers.browser.conduct('fail'),
    says: /Could not open the provider sign-in/,
  },
  {
    name: 'a forged ID token',
    begin: () => void (providers.google.identity.behaviour.forgesIdTokens = true),
    says: /Google gave an answer that cannot be trusted/,
  },
  {
    name: 'a code that expired',
    // The code lives for 1 second while the provider takes 2.5 seconds to answer, so it is past
    // its end when it is exchanged.
    begin: () => void Object.assign(providers.google.identity.behaviour, { codeSeconds: 1, delayMs: 2500 }),
    says: /Sign-in didn’t complete/,
  },
];

test('a sign-in that goes wrong tells why in a sentence, keeps no token, and leaves the other mailbox alone', async () => {
  await connect(GOOGLE);
  const carol: Mailbox = { provider: 'google', email: 'carol@gmail.com' };
  const { behaviour } = providers.google.identity;
  // A copy from before the first refusal. It is written back into the same object after each one,
  // so that no fault carries over into the next case; the browser is put back separately.
  const usual = { ...behaviour };
  for (const { name, begin, says } of refusals) {
    begin();
    await askToConnect(carol);
    // Waits for any complaint and not for the expected sentence, so that a wrong sentence fails at
    // once in the match below, with the name of the case.
    await application.until(
      `document.querySelector('[role=dialog] [role=alert], [role=dialog] .tavren-banner') !== null`,
    );
    assert.match(await application.text(), says, name);
    await application.press('Escape');
    Object.assign(behaviour, usual);
    providers.browser.conduct('follow');
    // The list has to be exact: a token left behind for carol would be a second entry, and a lost
    // one for alice would leave it empty.
    assert.deepEqual(await signedInAccounts(), [accountIdOf(GOOGLE)], name);
    await receive(GOOGLE);
  }
});

test('the waiting port listens only to the answer that it waits for, and its page repeats nothing', async () => {
  // Visits of earlier tests are still in the list, so a new one can only be told by the count.
  const earlier = providers.browser.visits().length;
  // The browser is opened but does nothing, which keeps the program waiting at its port while
  // others knock there.
  providers.browser.conduct('ignore');
  await askToConnect(GOOGLE);
  await until('the browser was opened', () => providers.browser.visits().length > earlier);
  const address = new URL(providers.browser.visits().at(-1)!.address);
  // The address given to the browser names the port to come back to. That is all another program
  // needs in order to call it.
  const back = new URL(address.searchParams.get('redirect_uri')!);
  for (const [state, code] of [
    ['made-up', 'stolen-code'],
    ['', '<script>alert(1)</script>'],
  ]) {
    // Replaces the whole query, with a state that was made up and then with an empty one. The
    // markup is encoded on its way, so a page that repeated it would have had to decode it first.
    back.search = new URLSearchParams({ state: state!, code: code! }).toString();
    const page = await askFromOtherProgram(back.href);
    assert.doesNotMatch(page, /made-up|stolen|script/);
  }
  // Whoever has the page in two tabs says yes twice.
  providers.browser.conduct('twice');
  const browser = spawn(providers.command[0]!, [...providers.command.slice(1), 'xdg-open', address.href], {
    env: providers.environment,
  });
  await once(browser, 'exit');
  // That it still connects shows that the two false answers neither closed the port nor used up
  // the attempt.
  await application.untilShown(`${GOOGLE.email} is connected.`);
  // Gives the second yes time to arrive and its page time to be shown before the texts of the
  // pages are looked through.
  await sleep(1000);
  for (const { text = '' } of providers.browser.visits()) assert.doesNotMatch(text, /code=|state=/);
  await receive(GOOGLE);
});

async function askFromOtherProgram(url: string): Promise<string> {
  // With -e no script file takes a place among the arguments, so the address is argv[1]. A fetch
  // that fails is printed as text instead of ending in an error.
  const script = `fetch(process.argv[1]).then((answer) => answer.text(), String).then(console.log)`;
  const [program, ...args] = [...providers.command, process.execPath, '-e', script, url];
  const other = spawn(program, args, { stdio: ['ignore', 'pipe', 'inherit'] });
  let said = '';
  other.stdout.on('data', (chunk: Buffer) => (said += chunk.toString()));
  // 'close' comes after the output has ended, whereas 'exit' may come while some of it is still on
  // its way.
  await once(other, 'close');
  return said;
}

test('a keychain that locks in between keeps nobody from the mail, and no token lies open', async () => {
  providers.google.identity.behaviour.tokenSeconds = tokenSeconds;
  await connect(GOOGLE);
  await application.act({ do: 'lockKeychain', isLocked: true });
  // Three lives of a token, 12 seconds at the least, so it has to be renewed while the keychain is
  // locked.
  for (const end = Date.now() + 3000 * tokenSeconds; Date.now() < end;) await receive(GOOGLE);
  await application.act({ do: 'lockKeychain', isLocked: false });
  // Two more lives with the keychain open, in which the current tokens can be stored. After the
  // restart the mailbox has nothing but what was stored by then.
  await sleep(2000 * tokenSeconds);
  await application.quit();
  await open();
  await receive(GOOGLE);
});

async function openTavrenAccount(button: string): Promise<void> {
  await openAccountMenu();
  await application.goTo(button, 'Shift+Tab');
  await application.press('Enter');
}

/**
 * The second entry of the list of connections is Tavren's. Without an open menu this is an empty
 * string, which fits none of the states asked for, so the waiting simply goes on.
 */
const tavrenLine = () =>
  application.evaluate<string>(`[...document.querySelectorAll('.tavren-connections li')][1]?.innerText ?? ''`);

/**
 * Leaves the menu closed and the focus back on its button, so that the next step starts from a
 * known place.
 */
async function untilTavrenIs(state: RegExp): Promise<void> {
  await openAccountMenu();
  await until(`Tavren is ${state}`, async () => state.test(await tavrenLine()));
  await application.press('Escape');
  await application.until(`document.activeElement.matches('.tavren-account-trigger')`);
}

test('a Tavren account stays signed in through a restart and an outage, until the server rejects it', async () => {
  const { cloud } = providers;
  await openTavrenAccount('Sign in to Tavren');
  await application.goTo('Email');
  await application.type(TAVREN.email);
  await application.goTo('Password');
  await application.type('a wrong one');
  await application.press('Enter');
  await application.untilShown("Couldn't sign in. Check your email and password and try again.");
  // The email address is not typed again: the form has to keep it after a failure.
  await application.goTo('Password');
  await application.type(TAVREN.password);
  await application.press('Enter');
  await application.untilFocusOn('Ask Tavren');
  await application.press('Escape');
  await untilTavrenIs(/Connected/);

  // Through it, the providers' own pages open.
  await chooseInAccountMenu('Add account');
  await application.goTo('Proton Mail');
  await application.press('Enter');
  await application.untilShown('ann-7f3k@in.tavren.example');
  await application.untilShown('Forward your mail to this address.');
  await application.goTo('Back');
  await application.press('Enter');
  await application.goTo('Google Workspace / Gmail');
  await application.press('Enter');
  await application.goTo('Other options');
  await application.press('Enter');
  const googlesOwn = cloud.mailboxes.authorizeUrls.google;
  // The host now starts with Google's name but belongs to another domain. The program must refuse
  // to open it, and the visits are searched for it further down.
  cloud.mailboxes.authorizeUrls.google = googlesOwn.replace('google.com', 'google.com.harbour.example');
  await application.goTo('Connect through Tavren');
  await application.press('Enter');
  await application.untilShown('Could not open the provider sign-in. Please try again.');
  cloud.mailboxes.authorizeUrls.google = googlesOwn;
  await application.goTo('Try again');
  await application.press('Enter');
  await application.untilShown('Continue in your browser to sign in with Google');
  // The slash after the host matters: without it, accounts.google.com.harbour.example would pass
  // as Google too.
  const isGoogle = ({ address, text }: { address: string; text?: string }) =>
    address.startsWith('https://accounts.google.com/') && text === 'The mailbox is connected.';
  await until('Google has signed the user in for the cloud', () => providers.browser.visits().some(isGoogle));
  assert.ok(!providers.browser.visits().some(({ address }) => address.includes('harbour.example')));
  await application.press('Escape');
  await application.quit();

  // A session of a phone link that needs to be renewed every few seconds.
  await open();
  await untilTavrenIs(/Connected/);
  await openTavrenAccountToSignOut();
  // Set after signing out and before signing in, so that it is the new session that gets tokens of
  // 8 seconds.
  cloud.behaviour.tokenSeconds = 8;
  await openTavrenAccount('Sign in to Tavren');
  await application.goTo('Sign in with browser');
  await application.press('Enter');
  await application.untilFocusOn('Ask Tavren');
  await application.press('Escape');
  // Below its mail the window tells of the connection.
  await connect(GOOGLE);
  await application.quit();
  // The program starts against a cloud that does not answer. Once that one is well again, the
  // session has to become usable without anybody signing in.
  cloud.behaviour.conduct = 'silent';
  await open();
  await sleep(2000);
  cloud.behaviour.conduct = 'well';
  await untilSessionIs('usable');
  cloud.behaviour.conduct = 'failing';
  await application.untilShown("Signed in to Tavren, but can't reach it — retrying");
  // Takes until the last token has run out, as no new one is to be had. Even then the window must
  // say that it retries, and not ask for the password.
  await untilSessionIs('unusable');
  assert.doesNotMatch(await application.text(), /Signed out|Password/);
  cloud.behaviour.conduct = 'well';
  await untilSessionIs('usable');
  await application.until(`!document.body.innerText.includes('retrying')`);

  cloud.signIn.revokeSessions();
  await application.quit();
  await open();
  await application.untilShown('Signed out of Tavren');
  // A rejected session must leave no file behind, or the next start would try it again.
  assert.deepEqual(
    readdirSync(userData()).filter((name) => name.includes('auth-session')),
    [],
  );
});

/** Whether the main process holds a token that the cloud would take. */
const untilSessionIs = (state: 'usable' | 'unusable') =>
  application.until(
    `tavren.auth.authState().then((now) => now.signedIn && now.platformSessionUsable === ${state === 'usable'})`,
  );

/**
 * Ends with the menu closed and its button focused, through untilTavrenIs(), which is where
 * openTavrenAccount() can begin.
 */
async function openTavrenAccountToSignOut(): Promise<void> {
  await application.press('Ctrl+,');
  await application.goTo('Appearance');
  await application.goTo('Tavren', 'ArrowDown');
  await application.press('Enter');
  await application.goTo('Sign out');
  await application.press('Enter');
  await application.untilShown('Your mail works without a Tavren account too.');
  await application.press('Escape');
  await untilTavrenIs(/Signed out/);
}
