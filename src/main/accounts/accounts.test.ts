/*
 * Runs the account operations against a fake store and a fake engine, and checks the answer, what
 * the engine was asked and what the store holds afterwards. Cases that differ just in data are
 * rows of two tables, one for adding and one for updating, which a loop turns into tests. The
 * tests after it change a fake midway, for example by swapping the cipher's key or removing a
 * mailbox during a probe. Passwords serve as markers: 'good' belongs to the usual fixture and
 * 'typo' to the mistyped one, so an entry such as 'test typo' tells which configuration reached
 * the engine.
 */
import assert from 'node:assert/strict';
import { readdirSync } from 'node:fs';
import { test } from 'vitest';
import type { AccountConfig } from '../../engine/accounts.ts';
import type { EngineEvent } from '../../engine/events.ts';
import type { AccountsTaskResult } from '../engine/ports.ts';
import { createAccounts } from './accounts.ts';
import { accountOf, createFakeEngine, createFakeStore } from './fakeAccounts.ts';

const ada = accountOf('ada');
/**
 * Shares its account id with ada, so storing it replaces ada's entry, and the password alone shows
 * which of the two is held.
 */
const mistyped = accountOf('ada', { password: 'typo' });
const summary = { account_id: ada.account_id, email: ada.email, display_name: null };
const added = { ok: true, summary };
const refused = (error: string) => ({ ok: false, error });

/**
 * The two legs fail in different ways, so a message that told of one leg alone would not match the
 * expected text.
 */
const wrongPassword: AccountsTaskResult = {
  ok: false,
  error: 'no',
  legs: [
    { leg: 'incoming', status: 'failed', kind: 'auth', detail: 'Invalid login' },
    { leg: 'outgoing', status: 'failed', kind: 'connect', detail: 'refused' },
  ],
};
/**
 * The words made from the legs win over the general error: 'no' from the answer above does not
 * appear here, because probeRejectMessage falls back to it only when the legs yield no text.
 */
const WRONG_PASSWORD = 'Incoming mail (IMAP): auth — Invalid login Outgoing mail (SMTP): connect — refused';
/**
 * This refusal comes from parsing the input, before any probe, which is why its case expects the
 * engine not to be asked at all.
 */
const PLAINTEXT = "smtp security 'none' is rejected — plaintext credentials are not configurable";

/**
 * Builds fresh fakes for one test. engineSays sets the engine's answers, and stored is what the
 * store holds at the start.
 */
function open(engineSays: Parameters<typeof createFakeEngine>[0], stored: AccountConfig[]) {
  const { store, cipher, dir } = createFakeStore(...stored);
  const { engine, asked } = createFakeEngine(engineSays);
  const woken: unknown[] = [];
  const accounts = createAccounts({
    store,
    engine,
    commands: {
      available: () => true,
      async sendCommand(command): Promise<EngineEvent> {
        woken.push(command);
        // The error is blank, so syncNow has to supply words of its own.
        return { event: 'task_result', request_id: 1, ok: false, error: ' ' };
      },
    },
    inventory: { knownIds: () => new Set([ada.account_id]) },
  });
  return { accounts, store, cipher, dir, asked, woken };
}

interface Case {
  name: string;
  stored?: AccountConfig[];
  engine?: Parameters<typeof createFakeEngine>[0];
  config?: AccountConfig;
  answer: object;
  /**
   * The engine's calls in order, as verb and password: 'test good' is a probe, 'add good' the
   * announcement after storing.
   */
  asked: string[];
  /** The password that is stored afterwards. */
  keeps: string | undefined;
}

/**
 * Adding goes through judging, probing, storing and telling the engine. The rows stop it at
 * different steps, and asked shows how far it came.
 */
const additions: Case[] = [
  { name: 'keeps one that its servers accept', answer: added, asked: ['test good', 'add good'], keeps: 'good' },
  {
    name: 'keeps none that its servers refuse, and says which',
    engine: { test: wrongPassword },
    answer: refused(WRONG_PASSWORD),
    asked: ['test good'],
    keeps: undefined,
  },
  {
    name: 'keeps none that could not be tested',
    engine: { test: new Error('engine stopped') },
    answer: refused('engine stopped'),
    asked: ['test good'],
    keeps: undefined,
  },
  {
    name: 'keeps none that the engine refuses',
    engine: { add: refused('store busy') as AccountsTaskResult },
    answer: refused('store busy'),
    asked: ['test good', 'add good'],
    keeps: undefined,
  },
  {
    name: 'a mistyped password does not replace the working one',
    stored: [ada],
    engine: { test: wrongPassword },
    config: mistyped,
    answer: refused(WRONG_PASSWORD),
    asked: ['test typo'],
    keeps: 'good',
  },
  {
    name: 'never asks a server without encryption',
    config: { ...ada, smtp: { ...ada.smtp, security: 'none' } },
    answer: refused(PLAINTEXT),
    asked: [],
    keeps: undefined,
  },
];

/**
 * An update needs a mailbox that is already stored, and a failure must leave the earlier password
 * in place. In the last row 'typo' is stored before the engine is told, so 'good' is there
 * afterwards because the rollback wrote it back.
 */
const changes: Case[] = [
  {
    name: 'stores what the servers accept',
    stored: [mistyped],
    answer: added,
    asked: ['test good', 'add good'],
    keeps: 'good',
  },
  {
    name: 'changes nothing of a mailbox that is not connected',
    answer: refused('No mailbox with that id is connected — nothing was changed.'),
    asked: [],
    keeps: undefined,
  },
  {
    name: 'keeps the working password when the servers refuse the new one',
    stored: [ada],
    engine: { test: wrongPassword },
    config: mistyped,
    answer: refused(WRONG_PASSWORD),
    asked: ['test typo'],
    keeps: 'good',
  },
  {
    name: 'puts the old password back when the engine cannot be told',
    stored: [ada],
    engine: { add: new Error('') },
    config: mistyped,
    answer: refused('engine add_account dispatch failed'),
    asked: ['test typo', 'add typo'],
    keeps: 'good',
  },
];

// The const assertion keeps 'add' and 'update' as literal types, so that accounts[kind] below is a
// callable method to the compiler.
for (const [kind, cases] of [
  ['add', additions],
  ['update', changes],
] as const) {
  // A row that names no config sends ada, and one that names nothing stored starts with an empty
  // store.
  for (const { name, stored = [], engine, config = ada, answer, asked, keeps } of cases) {
    test(`${kind}: ${name}`, async () => {
      const opened = open(engine, stored);
      assert.deepEqual(await opened.accounts[kind](config), answer);
      assert.deepEqual(opened.asked, asked);
      assert.equal(opened.store.get(ada.account_id)?.imap.password, keeps);
      // Where no password may remain, the directory must be empty too. This matters when the
      // engine refuses an addition: the mailbox was already written by then and has to vanish from
      // disk again.
      if (keeps === undefined) assert.deepEqual(readdirSync(opened.dir), []);
    });
  }
}

// With another key the stored file can no longer be read. save asks for writeRefusal before it
// looks for the mailbox or probes, so an update gets this message and not the one about a mailbox
// that is not connected.
test('a store that cannot be read refuses an addition and a change in its own words', async () => {
  const { accounts, cipher, asked, store } = open({}, [ada]);
  cipher.key = 'another';
  for (const kind of ['add', 'update'] as const) {
    const answer = await accounts[kind](ada);
    assert.match(
      answer.ok ? '' : answer.error,
      /^refusing to write: the existing credential file at .*NOT been changed/,
    );
  }
  assert.deepEqual(asked, []);
  // With the first key back, the entry can be read again, which shows that neither attempt
  // overwrote the file.
  cipher.key = 'key of this computer';
  assert.equal(store.list().length, 1);
});

// The certificate is refused while the input is judged, a step that add, update and test share.
// The input carries 'typo', so a wrongly stored change would show against ada.
test('an authority that cannot be trusted is refused before anything is stored or sent', async () => {
  const custom_ca_pem = '-----BEGIN CERTIFICATE-----\nAAAA\n-----END CERTIFICATE-----';
  const { accounts, asked, store } = open({}, [ada]);
  for (const kind of ['add', 'update', 'test'] as const) {
    const answer = await accounts[kind]({ ...mistyped, trust: { custom_ca_pem } });
    assert.match(answer.ok ? '' : answer.error, /custom certificate authority was refused: certificate #1 could not/);
  }
  assert.deepEqual([asked, store.get(ada.account_id)], [[], ada]);
});

test('a refused password that cannot be taken back is owned up to', async () => {
  const { accounts, cipher, store } = open(
    {
      // A getter, so that its effect comes when the fake engine looks up its answer to add. By
      // then save has stored ada, and the cipher fails just for the taking back.
      get add() {
        cipher.isAvailable = false;
        return refused('store busy') as AccountsTaskResult;
      },
    },
    [accountOf('bob')],
  );
  const answer = await accounts.add(ada);
  assert.match(answer.ok ? '' : answer.error, /^store busy \(The refused sign-in is still on this device: /);
  assert.equal(store.has(ada.account_id), true);
});

// The getter notes the stored password during each probe and then removes the mailbox. The
// addition sees undefined, since nothing is stored yet, and still succeeds. The update sees
// 'good', but its second look after the probe finds no mailbox, so it is refused and does not
// bring the removed one back.
test('nothing is kept while the servers are asked, and a mailbox that goes meanwhile stays away', async () => {
  const kept: unknown[] = [];
  const { accounts, store } = open(
    {
      get test() {
        kept.push(store.get(ada.account_id)?.imap.password);
        store.remove(ada.account_id);
        return { ok: true, error: null };
      },
    },
    [],
  );
  assert.deepEqual(await accounts.add(ada), added);
  const answer = await accounts.update(mistyped);
  assert.match(answer.ok ? '' : answer.error, /^No mailbox with that id/);
  assert.deepEqual([kept, store.list()], [[undefined, 'good'], []]);
});

const proxy = { kind: 'socks5', host: 'proxy.example', port: 1080, username: 'ada' } as const;
/**
 * The stored configuration has the proxy's password, while what blank sends has none. The renaming
 * below can succeed only if that password is filled in before the two are compared.
 */
const behindProxy = accountOf('ada', { trust: { proxy: { ...proxy, password: 'tunnel' } } });
/** As a page sends it that knows no password. */
const blank = ({ imap, smtp, ...rest }: AccountConfig, changes: Partial<AccountConfig> = {}): AccountConfig => ({
  ...rest,
  imap: { ...imap, password: '' },
  smtp: { ...smtp, password: '' },
  trust: { proxy },
  ...changes,
});
/**
 * Differs from the stored incoming server in the host alone, so that the host is what causes the
 * refusal.
 */
const elsewhere = { ...blank(behindProxy).imap, host: 'mail.thief.example' };

// The engine would refuse any probe here, so success proves that none was made. The engine is
// still told of the new name, with the stored password filled in: 'add good'.
test('the stored password serves another name of the user, without asking a server', async () => {
  const { accounts, asked, store } = open({ test: wrongPassword }, [behindProxy]);
  const named = await accounts.update(blank(behindProxy, { display_name: 'Ada' }));
  assert.deepEqual(named, { ok: true, summary: { ...summary, display_name: 'Ada' } });
  assert.deepEqual([asked, store.get(ada.account_id)], [['add good'], { ...behindProxy, display_name: 'Ada' }]);
});

/**
 * Each row changes something that decides where or how the password travels, or whose it is.
 * Leaving out trust counts as well, because the connection would then go without the proxy.
 */
const misuses: [string, Partial<AccountConfig>][] = [
  ['incoming server', { imap: elsewhere }],
  ['outgoing server', { smtp: { ...elsewhere, port: 465 } }],
  ['port', { imap: { ...blank(behindProxy).imap, port: 994 } }],
  ['encryption', { imap: { ...blank(behindProxy).imap, security: 'starttls' } }],
  ['login', { smtp: { ...blank(behindProxy).smtp, username: 'eve' } }],
  ['address', { email: 'eve@mail.example' }],
  ['proxy', { trust: { proxy: { kind: 'socks5', host: 'thief.example', port: 1080 } } }],
  ['trust', { trust: undefined }],
];

// test.for hands over a row as one array, hence the destructuring. Update and test compare the
// input with the stored mailbox; add skips that comparison, so the empty password itself has to be
// refused there.
test.for(misuses)('the stored password never goes along with another %s', async ([, changes]) => {
  const { accounts, asked, store } = open({}, [behindProxy]);
  for (const kind of ['update', 'test', 'add'] as const) {
    assert.equal((await accounts[kind](blank(behindProxy, changes))).ok, false);
  }
  assert.deepEqual([asked, store.get(ada.account_id)], [[], behindProxy]);
});

// The legs come back unchanged for the page to show. An engine that gives no legs yields a bare
// verdict, without an empty list.
test('a test tells what each server said and stores nothing', async () => {
  const { accounts, dir } = open({ test: wrongPassword }, []);
  assert.deepEqual(await accounts.test(ada), wrongPassword);
  assert.deepEqual(await open({}, []).accounts.test(ada), { ok: true });
  assert.deepEqual(readdirSync(dir), []);
});

// A blank id and an unknown one stop before the engine, so woken holds a single command. Its id
// has lost the spaces around it.
test('only a known account is synchronised, and a silent refusal still has words', async () => {
  const { accounts, woken } = open({}, []);
  assert.deepEqual(await accounts.syncNow(' '), refused('accountId is required'));
  assert.deepEqual(await accounts.syncNow('acc:eve'), refused('unknown account'));
  assert.deepEqual(await accounts.syncNow(` ${ada.account_id} `), refused('wake_account failed'));
  assert.deepEqual(woken, [{ command: 'wake_account', account_id: ada.account_id }]);
});
