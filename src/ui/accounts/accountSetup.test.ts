/*
 * Drives the account setup through a fake bridge whose sign-ins stay open until a test resolves
 * them, so a test decides in what order answers and user moves arrive. `begin` builds a fresh
 * setup with its own recorded calls, and `shown` reduces the current step to what is compared. A
 * connection is started without being awaited, `settle` lets the code reach the bridge, and after
 * an answer is resolved `settle` must run again before the snapshot is read. The last two tests
 * need no bridge and check `firstStep` and the failure texts as plain functions.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { ConnectStandaloneResult } from '../../../bridge/accounts.ts';
import { createAccountSetup, type EditedAccount, firstStep, type SetupBridge, type SetupStep } from './accountSetup.ts';
import { reasonCopy, standaloneReasonCopy } from './connectFailures.ts';

const TYPED = { email: 'ann@gmail.com', displayName: 'Ann', sharedMailbox: '' };

/** A sign-in that ends when the test says so. */
function begin(accounts: Partial<SetupBridge['accounts']> = {}) {
  // Both lists grow by one a call, so answers[1] settles the request recorded in calls[1].
  const calls: unknown[] = [];
  const answers: PromiseWithResolvers<ConnectStandaloneResult>[] = [];
  const bridge = {
    accounts: {
      connectStandalone(input: unknown) {
        calls.push(input);
        const answer = Promise.withResolvers<ConnectStandaloneResult>();
        answers.push(answer);
        return answer.promise;
      },
      ...accounts,
    },
  } as SetupBridge;
  const setup = createAccountSetup(bridge);
  // A timer fires only after the waiting promise callbacks have run, so one call carries the setup
  // through its chained awaits up to the next open answer.
  const settle = () => new Promise((done) => setTimeout(done, 0));
  return { setup, calls, answers, settle };
}

/**
 * Steps without a phase come back whole. The others become a triple whose last item is the
 * message, or else the label, or else null.
 */
const shown = (step: SetupStep) =>
  'phase' in step
    ? [step.step, step.phase, step.message ?? ('connectedLabel' in step ? step.connectedLabel : null)]
    : step;
const OK: ConnectStandaloneResult = { ok: true, provider: 'google', accountId: 'acc:ann@gmail.com' };
const refused = (reason: string, detail?: string) =>
  ({ ok: false, provider: 'google', reason, detail }) as ConnectStandaloneResult;

test('a direct connection is settled once, by the first answer', async () => {
  const one = begin();
  // Not awaited, because the promise ends only after answers[0] is resolved further down.
  void one.setup.connectDirectly('google', TYPED);
  await one.settle();
  assert.deepEqual(one.calls, [{ provider: 'google', email: TYPED.email, displayName: 'Ann', mailboxAddress: null }]);
  assert.deepEqual(shown(one.setup.snapshot()), ['standalone', 'connecting', null]);
  one.answers[0]?.resolve(OK);
  await one.settle();
  assert.deepEqual(shown(one.setup.snapshot()), ['standalone', 'connected', TYPED.email]);

  const two = begin();
  void two.setup.connectDirectly('google', TYPED);
  await two.settle();
  // Asks the bridge again for the same step, so two requests are open and the refusal, which comes
  // first, settles it.
  void two.setup.reopenSignIn();
  two.answers[0]?.resolve(refused('auth_failed', ' access_denied '));
  await two.settle();
  // The step was replaced when the error was shown, so this success finds nothing left to advance.
  two.answers[1]?.resolve(OK);
  await two.settle();
  assert.equal(two.calls.length, 2);
  assert.deepEqual(shown(two.setup.snapshot()), ['standalone', 'error', 'Sign-in didn’t complete: access_denied']);
});

test('whoever has left a sign-in is not called back, not even to the same step', async () => {
  const { setup, answers, settle } = begin();
  void setup.connectDirectly('google', TYPED);
  await settle();
  setup.go({ step: 'pick' });
  // Same step name and phase as before but another object, which is what keeps out the answer to
  // the first sign-in.
  void setup.connectDirectly('google', { ...TYPED, email: 'bob@gmail.com' });
  await settle();
  answers[0]?.resolve(OK);
  await settle();
  assert.deepEqual(shown(setup.snapshot()), ['standalone', 'connecting', null]);
});

test('a mailbox that is connected already is not connected again, and an unreadable list forbids nothing', async () => {
  const rows = [{ account_id: 'acc:a', email: 'Ann@gmail.com', display_name: null }];
  const known = begin({ list: async () => ({ accounts: rows }) });
  // Can be awaited, since the duplicate is found before any sign-in is asked for.
  await known.setup.connectDirectly('google', TYPED);
  assert.deepEqual(shown(known.setup.snapshot()), ['standalone', 'error', 'This mailbox is already connected.']);
  assert.deepEqual(known.calls, []);

  // Her sign-in opens a shared mailbox, and her own is not there yet.
  const shared = begin({ list: async () => ({ accounts: [{ ...rows[0]!, mailbox_address: 'team@work.example' }] }) });
  void shared.setup.connectDirectly('google', TYPED);
  await shared.settle();
  assert.equal(shared.calls.length, 1);

  // A string has no accounts array, so reading it throws and the duplicate check answers false.
  const unreadable = begin({ list: async () => 'nonsense' });
  void unreadable.setup.connectDirectly('google', TYPED);
  await unreadable.settle();
  assert.equal(unreadable.calls.length, 1);
});

test('an edit opens where the mailbox can be changed', () => {
  const account = { accountId: 'x', email: 'ann@gmail.com', displayName: null } as const;
  const cases: [Partial<EditedAccount>, SetupStep][] = [
    [{ source: 'platform' }, { step: 'switch', provider: 'google', phase: 'ask' }],
    [
      { source: 'platform', oauthProvider: 'm365' },
      { step: 'switch', provider: 'm365', phase: 'ask' },
    ],
    [{ source: 'platform', email: 'ann@company.example' }, { step: 'imap' }],
    [
      { source: 'local', oauthProvider: 'google' },
      { step: 'reconnect', provider: 'google', phase: 'ask' },
    ],
    [{ source: 'local' }, { step: 'imap' }],
  ];
  // Later spreads win, so a case's source replaces the local default and its email, where given,
  // replaces the shared one.
  for (const [edited, step] of cases) assert.deepEqual(firstStep({ source: 'local', ...account, ...edited }), step);
  assert.deepEqual(firstStep(), { step: 'pick' });
});

test('a failure is blamed on what failed, and no code is ever shown', () => {
  const cases: [text: string, words: RegExp][] = [
    [
      reasonCopy('connect_failed', 'shared_mailbox_not_supported_on_this_path'),
      /Go back and choose “Connect directly”/,
    ],
    [reasonCopy('connect_failed', 'invalid_mailbox_address'), /doesn’t look like an email address/],
    [reasonCopy('connect_failed', 'network:ECONNREFUSED'), /Check your connection/],
    [reasonCopy('connect_failed', 'http_503'), /this is not your connection/],
    [reasonCopy('connect_failed', 'http_401'), /Sign out of Tavren and back in/],
    [reasonCopy('connect_failed', 'http_422'), /contact support/],
    [reasonCopy('connect_failed', 'connector_unavailable'), /isn’t available right now/],
    [reasonCopy('connect_failed', 'http_5021'), /Check your connection/],
    [reasonCopy('unknown_provider'), /That provider is not available/],
    [standaloneReasonCopy('not_configured', undefined, 'ann@gmail.com'), /Check that you allowed Tavren Mail access/],
    [standaloneReasonCopy('not_configured', undefined, 'ann@company.example'), /Ask your admin, or use IMAP below/],
    [standaloneReasonCopy('consent_timeout'), /Nothing was changed/],
  ];
  for (const [text, words] of cases) {
    assert.match(text, words);
    assert.doesNotMatch(text, /http_|ECONN|_/);
  }
});
