import assert from 'node:assert/strict';
import { readdirSync } from 'node:fs';
import { test, vi } from 'vitest';
import type { AccountsTaskResult } from '../engine/ports.ts';
import { MemoryStore } from '../settings/persistentStore.ts';
import { accountOf, createFakeEngine, createFakeStore, type Verdict } from './fakeAccounts.ts';
import { createPendingRemovals } from './pendingRemovals.ts';
import { purgeAccountArtifacts, type RevokeRequest } from './purge.ts';
import { createAccountRemoval } from './removal.ts';
import { StandaloneAccountStore } from './standaloneStore.ts';

const ada = accountOf('ada');
const ID = ada.account_id;
const refused = (error: string) => ({ ok: false, error });
const mailLeft = (why: string) =>
  refused(
    `The mailbox was removed. Its mail is still on this device, and is deleted as soon as the mail engine can do it (${why}).`,
  );
const says = (error: string) => refused(error) as AccountsTaskResult;

interface Setting {
  engine?: AccountsTaskResult | Error;
  /** Of the provider that is asked to forget the sign-in. */
  revocation?: number | Error | 'silent';
  tokenStoreFails?: boolean;
  /** The mailbox has a password alone. */
  hasNoSignIn?: boolean;
  indexFails?: boolean;
  cloudAddress?: string | null;
  isLetterLeaving?: boolean;
}

/** Ada's mailbox with a password and a sign-in, and a note of everything that is done to it. */
function open(setting: Setting = {}) {
  const { engine: verdict, revocation = 200, tokenStoreFails, indexFails, cloudAddress = null } = setting;
  const { store, cipher, dir } = createFakeStore(ada);
  const verdicts: Record<string, Verdict> = verdict ? { remove: verdict } : {};
  const { engine, asked } = createFakeEngine(verdicts);
  const standalone = new StandaloneAccountStore(new MemoryStore());
  if (!setting.hasNoSignIn) {
    standalone.put({
      accountId: ID,
      email: ada.email,
      displayName: null,
      provider: 'google',
      mailboxAddress: 'Team@mail.example',
    });
  }
  const tokens = new Map([[ID, { refresh_token: 'to/ken' }]]);
  const requests: Parameters<RevokeRequest>[] = [];
  const issues: string[] = [];
  const log: string[] = [];
  const settings = new MemoryStore();
  const removal = createAccountRemoval({
    store,
    engine,
    standalone,
    inventory: {
      platformRowEmail: async () => cloudAddress,
      forgetLastSynced: (accountId) => void asked.push(`forget ${accountId}`),
    },
    purger: {
      purge: (accountId) =>
        purgeAccountArtifacts(accountId, {
          tokens: {
            get: (id) => tokens.get(id) ?? null,
            remove(id) {
              if (tokenStoreFails) throw new Error('disk is read-only');
              return tokens.delete(id);
            },
          },
          identities: standalone,
          async request(...request) {
            requests.push(request);
            assert.equal(tokens.size, tokenStoreFails ? 1 : 0);
            if (revocation instanceof Error) throw revocation;
            if (revocation === 'silent') return new Promise(() => {});
            return { status: revocation };
          },
          log: (line) => log.push(line),
        }),
    },
    pruner: {
      pruneAccount(accountId) {
        if (indexFails) throw new Error('database is locked');
        asked.push(`prune ${accountId}`);
      },
    },
    exclusions: {
      add: (platformId, replacedBy) => asked.push(`hide ${platformId} behind ${replacedBy}`) > 0,
      releaseReplacedBy: (accountId) => asked.push(`release ${accountId}`),
    },
    pending: createPendingRemovals(settings),
    letters: {
      isAnyLeaving: () => setting.isLetterLeaving === true,
      forgetWaiting: (accountId) => void asked.push(`empty the outbox of ${accountId}`),
    },
    forgetChoices: (accountId) => settings.delete(`signature of ${accountId}`),
    forgetSettings: (accountId) => settings.delete(`view of ${accountId}`),
    reportRemoved: (accountId) => asked.push(`take ${accountId} off the screen`),
    reportIssue: (message) => issues.push(message),
  });
  settings.set(`signature of ${ID}`, 'Ada');
  settings.set(`view of ${ID}`, 'compact');
  return {
    ...removal,
    settings,
    verdicts,
    store,
    cipher,
    dir,
    standalone,
    tokens,
    asked,
    requests,
    issues,
    log,
  };
}

const UNCONFIRMED = [`empty the outbox of ${ID}`, `remove ${ID}`, `take ${ID} off the screen`];
const REST = [`forget ${ID}`, `release ${ID}`, `prune ${ID}`];
const EVERYTHING = [...UNCONFIRMED, ...REST];

const cases: { name: string; setting?: Setting; answer: object; asked?: string[]; issue?: RegExp }[] = [
  { name: 'removes everything', answer: { ok: true } },
  {
    name: 'a lost answer to an earlier removal counts',
    setting: { engine: says(`unknown account: ${ID}`) },
    answer: { ok: true },
  },
  {
    name: 'an engine that refuses keeps what hangs on it',
    setting: { engine: says('unknown account: acc:bob') },
    answer: mailLeft('unknown account: acc:bob'),
    asked: UNCONFIRMED,
  },
  {
    name: 'an engine that cannot be asked does not save the secrets',
    setting: { engine: new Error('engine stopped') },
    answer: mailLeft('engine stopped'),
    asked: UNCONFIRMED,
  },
  {
    name: 'a provider that does not revoke is reported aside',
    setting: { revocation: 503 },
    answer: { ok: true },
    issue: /grant NOT revoked — revoke responded 503/,
  },
  {
    name: 'a provider that cannot be reached is reported aside',
    setting: { revocation: new Error('no route') },
    answer: { ok: true },
    issue: /grant NOT revoked — no route/,
  },
  {
    name: 'a search index that stays is a failure',
    setting: { indexFails: true },
    answer: refused('The mailbox was removed, but its local search index was not erased: database is locked'),
    asked: EVERYTHING.slice(0, 5),
    issue: /search index/,
  },
];

for (const { name, setting, answer, asked = EVERYTHING, issue } of cases) {
  test(name, async () => {
    const opened = open(setting);
    assert.deepEqual(await opened.remove(ID), answer);
    assert.deepEqual(opened.asked, asked);
    assert.deepEqual([readdirSync(opened.dir), opened.standalone.list(), opened.tokens.size], [[], [], 0]);
    assert.match(opened.issues.join(), issue ?? /^$/);
    assert.deepEqual(
      opened.requests.map(([, { body }]) => body),
      ['token=to%2Fken'],
    );
    assert.doesNotMatch(opened.log.join() + opened.issues.join(), /to.*ken/);
  });
}

test('a removal that the engine did not hear of ends with the next engine', async () => {
  const noted = [`view of ${ID}`, 'accounts.pendingRemovals'];
  const opened = open({ engine: new Error('engine stopped') });
  const present = () => [`signature of ${ID}`, ...noted].filter((key) => opened.settings.get(key, null) !== null);
  await opened.remove(ID);
  await opened.finishPending();
  assert.deepEqual(present(), noted);
  assert.match(opened.issues.join(), /its mail is still on this device — engine stopped/);

  opened.asked.length = 0;
  opened.verdicts.remove = { ok: true, error: null };
  await opened.finishPending();
  assert.deepEqual([opened.asked, present()], [[`remove ${ID}`, ...REST], []]);
});

test('a provider that is silent keeps nothing on this device, should the program end before it answers', async () => {
  const { remove, asked, settings } = open({ revocation: 'silent' });
  void remove(ID);
  await vi.waitFor(() => assert.deepEqual(asked, EVERYTHING));
  assert.deepEqual(createPendingRemovals(settings).list(), []);
});

test('a removal during which the engine dies is answered as soon as the next one has ended it', async () => {
  const opened = open();
  opened.verdicts.remove = new Promise(() => {});
  const answer = opened.remove(ID);
  await vi.waitFor(() => assert.equal(opened.asked.at(-1), `remove ${ID}`));
  opened.verdicts.remove = { ok: true, error: null };
  await opened.finishPending();
  assert.deepEqual(await answer, { ok: true });
});

test('the mail of a mailbox that was removed and set up again stays, whatever happens to the file of mailboxes', async () => {
  const opened = open({ engine: new Error('engine stopped') });
  await opened.remove(ID);
  opened.verdicts.remove = { ok: true, error: null };
  opened.asked.length = 0;

  // The program ended before the engine had taken the mailbox.
  opened.store.add(ada);
  await opened.finishPending();
  const { key } = opened.cipher;
  opened.cipher.key = 'another';
  await opened.finishPending();
  opened.cipher.key = key;

  opened.keep(ID);
  opened.store.clear();
  await opened.finishPending();
  assert.deepEqual(opened.asked, []);

  // An answer to an earlier addition that comes late brings nothing back.
  opened.verdicts.remove = new Error('engine stopped');
  await opened.remove(ID);
  opened.keep(ID);
  opened.verdicts.remove = { ok: true, error: null };
  opened.asked.length = 0;
  await opened.finishPending();
  assert.deepEqual(opened.asked, [`remove ${ID}`, ...REST]);
});

test('a removal that leaves a credential behind is a failure', async () => {
  const signIn = open({ tokenStoreFails: true });
  assert.deepEqual(
    await signIn.remove(ID),
    refused(
      'The mailbox was removed, but its sign-in may still be on this device: token purge failed: disk is read-only',
    ),
  );
  assert.match(signIn.issues.join(), /at-rest artifacts may remain/);
  assert.equal(signIn.standalone.list().length, 0);

  const other = open({ tokenStoreFails: true, hasNoSignIn: true });
  assert.deepEqual(await other.remove(ID), { ok: true });
});

test('a mailbox whose password cannot be deleted keeps everything, its sign-in too', async () => {
  const opened = open();
  opened.cipher.key = 'another';
  const answer = await opened.remove(ID);
  assert.match(answer.error ?? '', /^The mailbox was not removed, because its password may still be on this device: /);
  assert.deepEqual(
    [opened.asked, opened.requests, opened.tokens.size, opened.standalone.list().length],
    [[], [], 1, 1],
  );
});

test('a mailbox stays while a letter is leaving it', async () => {
  const opened = open({ isLetterLeaving: true });
  assert.match(
    (await opened.remove(ID)).error ?? '',
    /^The mailbox was not removed, because a message is just leaving it/,
  );
  assert.deepEqual([opened.asked, opened.tokens.size], [[], 1]);
});

test('only the same mailbox takes the place of one in the cloud', async () => {
  const cases: [cloudAddress: string | null, onDevice: string, error: RegExp | undefined][] = [
    ['TEAM@mail.example', ID, undefined],
    ['eve@mail.example', ID, /eve@mail\.example and team@mail\.example/],
    [null, ID, /could not be read/],
    [ada.email, 'acc:nobody', /no account on this device/],
  ];
  for (const [cloudAddress, switchedToOnDevice, error] of cases) {
    const { remove, asked } = open({ cloudAddress });
    const answer = await remove('platform:7', { switchedToOnDevice });
    assert.equal(answer.ok, error === undefined);
    assert.match(answer.error ?? '', error ?? /^$/);
    assert.deepEqual(asked.slice(0, 2), error ? [] : [`hide platform:7 behind ${ID}`, 'remove platform:7']);
  }
  assert.equal((await open().remove('   ')).ok, false);
});
