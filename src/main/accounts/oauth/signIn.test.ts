/** Signing in on this device: the real stores and services of the mailboxes, an engine that says what a test wants. */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, test, vi } from 'vitest';
import type { ConnectStandaloneResult } from '../../../../bridge/accounts.ts';
import { IPC } from '../../../../bridge/channels.ts';
import type { AccountConfig } from '../../../engine/accounts.ts';
import type { ClientCommand } from '../../../engine/commands.ts';
import type { EngineEvent } from '../../../engine/events.ts';
import { createFakeDesktop } from '../../../runtime/fakeDesktop.ts';
import { EngineEventFeed } from '../../engine/eventFeed.ts';
import { EngineDied } from '../../engine/requests.ts';
import type { EngineSupervisor } from '../../engine/supervisor.ts';
import { createFakeCipher } from '../../secrets/fakeCipher.ts';
import { buildPersistentStore } from '../../settings/persistentStore.ts';
import { SettingsStore } from '../../settings/settingsStore.ts';
import { accountOf } from '../fakeAccounts.ts';
import { createMailAccounts } from '../mailAccounts.ts';
import { StandaloneTokenStore } from './tokenStore.ts';

const ADA = 'ada@mail.example';
const ID = `acc:${ADA}`;
const PAGE = 'https://login.microsoftonline.com/common/authorize';
const MICROSOFT = { provider: 'm365', email: ADA };
const CONNECTED = { ok: true, provider: 'm365', accountId: ID };
/**
 * The detail key is left out rather than set to undefined, because the strict deepEqual tells the
 * two apart.
 */
const refused = (reason: string, detail?: string) => ({
  ok: false,
  provider: 'm365',
  reason,
  ...(detail && { detail }),
});

/**
 * Holds the stop function of each app a test opened, so that none of them outlives its test.
 */
const sweep: (() => void)[] = [];
beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => {
  // splice(0) empties the list while handing it over. The apps stop while the fake timers are
  // still in place, since their own timers were made with those.
  sweep.splice(0).forEach((end) => end());
  vi.useRealTimers();
  vi.restoreAllMocks();
});

type Begin = Extract<ClientCommand, { command: 'begin_standalone_oauth' }>;

/**
 * Builds one running app over a folder. Passing the folder of an earlier app plays a restart:
 * settings and tokens are found again, while the engine, its rounds and the list of sent commands
 * start empty.
 */
function open(userData = mkdtempSync(join(tmpdir(), 'sign-in-'))) {
  const { desktop, call } = createFakeDesktop({ userData });
  const cipher = createFakeCipher();
  const pages: string[] = [];
  let browser = async () => {};
  const feed = new EngineEventFeed(10);
  const sent: string[] = [];
  // Sign-in rounds that the fake engine has been asked to begin, oldest first. Their promise can
  // only be made to fail; a verdict comes through the feed, as an event with the request id of the
  // round.
  const begun: (Begin & { fail(error: Error): void })[] = [];
  let lastId = 0;
  const supervisor = {
    nextRequestId: () => (lastId += 1),
    onEvent: (listener: (event: EngineEvent) => void) => feed.subscribe(listener),
    status: () => ({ phase: 'running' }),
    async sendCommand(command: ClientCommand): Promise<EngineEvent> {
      if (command.command === 'begin_standalone_oauth') {
        return new Promise((_, fail) => begun.push({ ...command, fail }));
      }
      const named = 'config' in command ? command.config.account_id : 'account_id' in command ? command.account_id : '';
      const login = command.command === 'add_account' ? (command.config.oauth ? ' by sign-in' : ' by password') : '';
      sent.push(`${command.command} ${String(named)}${login}`);
      // All commands but the beginning of a sign-in succeed at once.
      return { event: 'task_result', request_id: 0, ok: true, error: null };
    },
  };
  const settings = buildPersistentStore(userData);
  const published: EngineEvent[] = [];
  const accounts = createMailAccounts({
    desktop: {
      ...desktop,
      keychain: { ...cipher, backend: () => 'key_file', isEncryptionAvailable: () => cipher.isAvailable },
      shell: {
        ...desktop.shell,
        async openExternal(url) {
          // Noted before the browser is tried, so a page counts as asked for even when opening it
          // fails. browser is looked up at each call, which lets breakBrowser work after the app
          // was built.
          pages.push(url);
          await browser();
        },
      },
    },
    settings,
    supervisor: supervisor as unknown as EngineSupervisor,
    publish: (event) => published.push(event),
    forgetDrafts: async () => {},
    moveDrafts: async () => {},
    forgetPictures: async () => {},
    forgetCopies() {},
    letters: { isAnyLeaving: () => false, isAnyWaiting: () => false, forgetWaiting: () => {} },
  });
  accounts.registerChannels(desktop.channels);
  accounts.signIns.start();
  sweep.push(accounts.signIns.stop);
  // A second store over the same folder and cipher, so that tests see what the app's own store has
  // written there.
  const store = new StandaloneTokenStore(userData, cipher);
  // The default of -1 takes the latest round and 0 the first. Without a round the helpers that
  // read its request id throw, so a test has to let the begin command go out first.
  const round = (index = -1) => begun.at(index)!;
  return {
    userData,
    accounts,
    cipher,
    settings,
    pages,
    sent,
    begun,
    store,
    published,
    round,
    breakBrowser: () => (browser = () => Promise.reject(new Error('no browser'))),
    connect: (input: object) => call(IPC.accountsConnectStandalone, input) as Promise<ConnectStandaloneResult>,
    call,
    showPage: (url = PAGE, index = -1) =>
      feed.publish({ event: 'oauth_authorize_url', request_id: round(index).request_id, url }),
    // This event names the account and no request, so a test that signs in anybody but Ada has to
    // pass the id. The name becomes the refresh token, by which one set of tokens can be told from
    // another.
    saveTokens: (accountId = ID, name = 'new') =>
      feed.publish({
        event: 'persist_oauth_tokens',
        account_id: accountId,
        tokens: { access_token: `access-${name}`, refresh_token: name, expires_at: '2027-01-01T01:00:00Z' },
      }),
    judge: (error: string | null = null, index = -1) =>
      feed.publish({ event: 'task_result', request_id: round(index).request_id, ok: error === null, error }),
    tell: (event: EngineEvent) => feed.publish(event),
    // Two lists of ids: the mailboxes on record, then the accounts with stored tokens. They should
    // agree; [[], [ID]] would be tokens without a mailbox.
    kept: () => [accounts.standalone.list().map(({ accountId }) => accountId), [...store.read().accounts.keys()]],
  };
}

/** Until everything that needs no time has happened. */
const settle = () => vi.advanceTimersByTimeAsync(0);

/**
 * A whole round that goes well. The order is that of the engine: page, tokens, verdict. The tokens
 * come while the sign-in is still running, because the verdict ends it.
 */
async function signIn(
  app: ReturnType<typeof open>,
  input: object = MICROSOFT,
  id = ID,
): Promise<ConnectStandaloneResult> {
  const answer = app.connect(input);
  await settle();
  app.showPage();
  app.saveTokens(id);
  app.judge();
  return answer;
}

test('a mailbox signs in, is kept with its tokens, comes back with every engine, and goes without a trace', async () => {
  const app = open();
  assert.deepEqual(await app.call(IPC.accountsStandaloneConfigured), { google: false, m365: true });
  // Blanks and a capital letter in the address, and a scopes field no page may set. The blanks go,
  // the capital stays in the email but not in the id, and the scopes are not taken over.
  const typed = { ...MICROSOFT, email: ' Ada@mail.example ', displayName: 'Ada', scopes: ['everything'] };
  const answer = app.connect(typed);
  await settle();
  app.showPage();
  // The second event finds a page already open, so the browser is asked once.
  app.showPage();
  app.saveTokens();
  app.judge();
  assert.deepEqual(await answer, CONNECTED);
  assert.deepEqual(app.pages, [PAGE]);
  const { config } = app.round();
  const server = { host: '', port: 0, security: 'none', username: '', password: '' } as const;
  // The scopes are emptied before comparing, so this pins everything in the config but their list.
  assert.deepEqual({ ...config, oauth: { ...config.oauth, scopes: [] } }, {
    account_id: ID,
    email: 'Ada@mail.example',
    display_name: 'Ada',
    imap: server,
    smtp: server,
    oauth: {
      mode: 'standalone',
      provider: 'm365',
      client_id: '00000000-0000-0000-0000-000000000000',
      tenant: 'common',
      scopes: [],
      login_hint: 'Ada@mail.example',
    },
  } satisfies AccountConfig);
  assert.deepEqual(app.kept(), [[ID], [ID]]);
  assert.equal(app.accounts.nativeAccounts()[0]?.account_id, ID);

  // Plays the start of another engine: the stored mailbox is sent to it again, by sign-in, without
  // a new consent.
  app.accounts.replay();
  await settle();
  assert.deepEqual(app.sent, [`add_account ${ID} by sign-in`]);

  // While it goes, the engine may still renew it.
  const removed = app.call(IPC.accountsRemove, ID);
  app.saveTokens();
  assert.deepEqual(await removed, { ok: true });
  assert.deepEqual(app.kept(), [[], []]);
});

test('a shared mailbox signs in as its delegate, also the second time, when a page names nothing but the account', async () => {
  const app = open();
  const id = `${ID}::team@mail.example`;
  assert.equal((await signIn(app, { ...MICROSOFT, mailboxAddress: 'Team@mail.example' }, id)).ok, true);
  // The unknown capability drops out instead of failing the request. Address, provider and shared
  // mailbox are not named, so they have to come from the record.
  const again = { reconsentAccountId: id, capabilities: ['mailbox_settings', 'everything'] };
  assert.equal((await signIn(app, again, id)).ok, true);
  for (const { config } of app.begun) {
    assert.ok(config.oauth?.mode === 'standalone' && config.oauth.scopes?.includes('Mail.ReadWrite.Shared'));
    // The config carries the address of the shared mailbox, while the login hint stays with Ada,
    // who signs in for it. That has to hold for both rounds.
    assert.deepEqual([config.account_id, config.email, config.oauth.login_hint], [id, 'team@mail.example', ADA]);
  }
  // The first three contradict the stored record, and the fourth names an account that is not
  // stored, since only the shared one is. "ada" is text with a known provider, so
  // connectRequests.ts lets it through and the refusal comes from further down. The last has a
  // provider that is neither known nor replaced by a stored one.
  const foreign = [
    { ...again, email: 'eve@mail.example' },
    { ...again, mailboxAddress: 'boss@mail.example' },
    { ...again, provider: 'google' },
    { reconsentAccountId: ID },
    { ...MICROSOFT, email: '  ' },
    { ...MICROSOFT, email: 'ada' },
    { provider: 'other', email: 'eve@mail.example' },
  ];
  for (const request of foreign) {
    const answer = await app.connect(request);
    assert.ok(!answer.ok && answer.reason === 'invalid_request', JSON.stringify(request));
  }
  // Still the two rounds from above: no refused request reached the engine.
  assert.equal(app.begun.length, 2);
});

const MISMATCH = 'exchange failed: [identity-mismatch] You signed in as eve@mail.example.';
/**
 * Each fail runs once the round has begun, and answer is what the page then gets. Whatever went
 * wrong, neither a mailbox nor tokens may remain.
 */
const failures: [name: string, fail: (app: ReturnType<typeof open>) => unknown, answer: object][] = [
  ['declined', (app) => app.judge('consent_declined'), refused('auth_failed', 'consent_declined')],
  ['somebody else', (app) => app.judge(MISMATCH), refused('auth_failed', 'You signed in as eve@mail.example.')],
  ['a foreign page', (app) => app.showPage('https://evil.example/'), refused('bad_authorize_url')],
  [
    'no browser',
    (app) => {
      app.breakBrowser();
      app.showPage();
    },
    refused('bad_authorize_url', 'No browser could be opened.'),
  ],
  [
    'an engine that is not there',
    (app) => app.round().fail(new Error('no live engine')),
    refused('engine_unavailable', 'The mail engine did not answer'),
  ],
  [
    'an engine that dies behind the page',
    (app) => {
      // The page has to be open first: from then on an ordinary error from the command is ignored,
      // and the death of the engine still ends the round.
      app.showPage();
      app.round().fail(new EngineDied());
    },
    refused('engine_unavailable', 'The mail engine did not answer'),
  ],
  [
    'an engine that dies right after it saved the tokens',
    (app) => {
      app.showPage();
      // The tokens are already stored when the engine dies, so here something has to be taken
      // back.
      app.saveTokens();
      app.round().fail(new EngineDied());
    },
    refused('engine_unavailable', 'The mail engine did not answer'),
  ],
  [
    'a keychain that locks in between',
    (app) => {
      // Locked after the round began, so the check made beforehand cannot catch it. The engine
      // says yes, and the answer is a refusal all the same.
      app.cipher.isAvailable = false;
      app.saveTokens();
      app.judge();
    },
    refused('auth_failed', 'The sign-in could not be kept on this device, so the mailbox was not connected.'),
  ],
  [
    'settings that cannot be written',
    (app) => {
      app.saveTokens();
      // Replaced after the tokens are stored, so that the second half of keeping a mailbox fails
      // and the first has to be undone.
      app.accounts.standalone.put = () => {
        throw new Error('disk full');
      };
      app.judge();
    },
    refused('auth_failed', 'The sign-in could not be kept on this device, so the mailbox was not connected.'),
  ],
];
test.each(failures)('nothing is kept after: %s', async (_name, fail, answer) => {
  const app = open();
  const connecting = app.connect(MICROSOFT);
  await settle();
  fail(app);
  assert.deepEqual(await connecting, answer);
  // Unlocked again so that tokens left behind could be read and would show up in kept().
  app.cipher.isAvailable = true;
  // A minute passes before the check, so that work put off for less than that has run as well.
  await vi.advanceTimersByTimeAsync(60_000);
  assert.deepEqual(app.kept(), [[], []]);
});

test('the answer of a patient user counts after the engine was given up, and not after the time is over', async () => {
  const app = open();
  const first = app.connect(MICROSOFT);
  await settle();
  app.showPage();
  // The command gave up waiting, but the page is open, so the round goes on. The 299 seconds that
  // follow stay within the 330 of the consent window.
  app.round().fail(new Error('request 1 timed out after 30000ms'));
  await vi.advanceTimersByTimeAsync(299_000);
  app.saveTokens();
  app.judge();
  assert.deepEqual(await first, CONNECTED);

  const second = app.connect({ ...MICROSOFT, email: 'bo@mail.example' });
  await settle();
  app.showPage();
  // Exactly the length of the window, so its timer fires and the round is answered as timed out.
  await vi.advanceTimersByTimeAsync(330_000);
  assert.deepEqual(await second, refused('consent_timeout'));
  // He says yes after all.
  app.saveTokens('acc:bo@mail.example');
  // The round still listens for one more window after its answer, so this yes is heard. Nobody
  // waits for it, so the engine is told to remove the mailbox it connected, and Ada's stays
  // untouched.
  app.judge();
  await settle();
  assert.deepEqual(app.kept(), [[ID], [ID]]);
  assert.deepEqual(app.sent, ['remove_account acc:bo@mail.example']);
});

test('what was set for an alias goes with its mailbox, unless another one writes from it too', async () => {
  const app = open();
  const BO = 'acc:bo@mail.example';
  await signIn(app);
  await signIn(app, { ...MICROSOFT, email: 'bo@mail.example' }, BO);
  // Reports the addresses an account may send from, the first being its own. This is how the app
  // learns of aliases.
  const mayWriteFrom = (account_id: string, emails: string[]) => {
    const send_as_identities = emails.map((email) => ({
      address: { email },
      is_default: false,
      send_on_behalf: false,
    }));
    const summary = { account_id, email: emails[0]!, display_name: null, send_as_identities };
    app.tell({ event: 'account_state', account_id, state: { state: 'updated', summary } });
  };
  // Sales is spelled with a capital here and in lower case among the signatures, so the match must
  // not depend on case. The team address is shared with Bo.
  mayWriteFrom(ID, [ADA, 'Sales@mail.example', 'team@mail.example']);
  mayWriteFrom(BO, ['bo@mail.example', 'team@mail.example']);
  const signature = { html: 'Best', text: 'Best' };
  const addresses = ['sales@mail.example', 'team@mail.example'];
  const settings = new SettingsStore(app.settings);
  settings.setPartial({ signatures: { identities: Object.fromEntries(addresses.map((each) => [each, signature])) } });
  assert.deepEqual(await app.call(IPC.accountsRemove, ID), { ok: true });
  // The signature for sales goes with Ada's mailbox; the one for team stays, because Bo still
  // writes from it.
  assert.deepEqual(Object.keys(settings.getAll().signatures.identities), ['team@mail.example']);
  // Looks at the file itself, in any case of letters, so that no trace survives in a part of the
  // settings that getAll does not show.
  assert.doesNotMatch(readFileSync(app.settings.path, 'utf8'), /sales@|ada@/i);
});

test('a late yes takes nothing away that was there before', async () => {
  const app = open();
  await signIn(app);
  const again = app.connect({ reconsentAccountId: ID });
  await settle();
  assert.deepEqual(app.accounts.signIns.connector.cancelInflightStandaloneConnect(), { ok: true });
  assert.deepEqual(await again, refused('cancelled'));
  // The first call ended the round, so there is nothing left to cancel.
  assert.deepEqual(app.accounts.signIns.connector.cancelInflightStandaloneConnect(), { ok: false });
  app.saveTokens(ID, 'newer');
  app.judge();
  await settle();
  // The mailbox was connected before this round, so the late yes renews its tokens and no
  // remove_account is sent. Compare the late yes of a new mailbox, which is taken back.
  assert.deepEqual([app.kept(), app.store.get(ID)?.refresh_token, app.sent], [[[ID], [ID]], 'newer', []]);

  // Bo adds his mailbox with a password while the page for the sign-in is still open.
  const bo = accountOf('bo');
  const signingIn = app.connect({ ...MICROSOFT, email: bo.email });
  await settle();
  // Added behind the back of the running round, under the same account id. The yes that follows
  // must neither replace it nor send a remove_account, which would take away the mailbox with the
  // password.
  app.accounts.native.add(bo);
  app.saveTokens(bo.account_id);
  app.judge();
  const already = refused('auth_failed', 'This mailbox is already connected.');
  assert.deepEqual(await signingIn, already);
  assert.deepEqual(app.sent, [`add_account ${bo.account_id} by password`]);
  // This time no page is shown and no verdict given, so the refusal has to come without waiting
  // for the engine.
  assert.deepEqual(await app.connect({ ...MICROSOFT, email: bo.email }), already);
  assert.deepEqual(app.kept(), [[ID], [ID]]);
});

test('a new sign-in of the same mailbox takes the place of the one before', async () => {
  const app = open();
  const first = app.connect(MICROSOFT);
  await settle();
  const second = app.connect(MICROSOFT);
  await settle();
  assert.deepEqual(await first, refused('cancelled'));
  // The verdict on the first round arrives after it was replaced. It carries the old request id,
  // so it must not end the second one.
  app.judge('another round has begun', 0);
  app.saveTokens();
  app.judge();
  assert.deepEqual([await second, app.kept()], [CONNECTED, [[ID], [ID]]]);
});

test('tokens that a crash left without their mailbox go at the next start, unless the settings cannot be read', async () => {
  const app = open();
  await signIn(app);
  // Tokens without a mailbox on record, as a crash between the two writes would leave them.
  app.store.put('acc:left@mail.example', { access_token: 'a', expires_at: 'b' });
  app.accounts.signIns.stop();
  // Opening the folder again runs start, which sweeps the leftover tokens and leaves Ada's alone.
  assert.deepEqual(open(app.userData).kept(), [[ID], [ID]]);

  // Not valid JSON, so the settings cannot be read. No mailbox is known then, and a sweep would
  // take Ada's tokens for leftovers; they have to stay.
  writeFileSync(app.settings.path, '{');
  const broken = open(app.userData);
  assert.deepEqual(broken.kept(), [[], [ID]]);
  // Refused up front, because a new sign-in could not be kept either.
  const answer = await broken.connect({ ...MICROSOFT, email: 'bo@mail.example' });
  assert.match(JSON.stringify(answer), /can’t read its settings/);
});

test('each new engine gets a mailbox once: by its password where it has one, and not without a client', async () => {
  const app = open();
  await signIn(app);
  // Ada now has both a password and a sign-in under one id, and the password has to win.
  app.accounts.native.add(accountOf('ada'));
  const gil = 'gil@mail.example';
  // No client is configured for Google in this setup, so Gil's mailbox cannot be handed to an
  // engine.
  app.accounts.standalone.put({ accountId: `acc:${gil}`, email: gil, displayName: null, provider: 'google' });
  app.accounts.replay();
  await settle();
  app.accounts.replay();
  await settle();
  // Two replays stand for two engines, and each gets Ada once. Gil appears in neither.
  assert.deepEqual(app.sent, [`add_account ${ID} by password`, `add_account ${ID} by password`]);
  // One warning for two replays: the same mailbox is not complained about again.
  assert.deepEqual(vi.mocked(console.warn).mock.calls, [
    [`[tavren-mail] standalone account ${gil} was not re-added: provider is not configured`],
  ]);
});
