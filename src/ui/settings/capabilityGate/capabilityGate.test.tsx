// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, describe, test } from 'vitest';
import type { ConnectStandaloneResult } from '../../../../bridge/accounts.ts';
import { IPC } from '../../../../bridge/channels.ts';
import type { EventOf } from '../../../engine/events.ts';
import { createCapabilityStore } from '../../accountsHub/providerCapabilities.ts';
import { classifyCapabilityError, type MailboxCapabilityState } from './capability.ts';
import { ProviderCapabilityRows } from './ProviderCapabilityPanel.tsx';
import { grantProviderCapability, type CapabilityGrantResult } from './readGrant.ts';
import { ScopeGate } from './ScopeGate.tsx';
import { grantMailboxSettingsScope } from './settingsGrant.ts';
import { done, installTestMailbox, refused, SCOPE_REFUSAL } from './testMailbox.ts';

// The test functions are imported and not global, and Testing Library registers its own cleanup
// only with a global afterEach. Without this line the buttons of an earlier test would still be
// found.
afterEach(cleanup);

/**
 * These sentences are combined below to pin down which one wins when a message holds several.
 */
const ENGINE_GATE = 'scope not granted: this capability needs the opt-in mailbox-settings scope';
const PROVIDER_REFUSAL = 're-consent for this account to enable it';
const UNSUPPORTED = 'unsupported by this provider: server rules are not supported by this provider';

test('the engine’s sentences tell why a mailbox has no rules', () => {
  // The first case holds both sentences, and the engine's own flag wins over the provider's
  // refusal. In the third, the call for new consent wins over the prefix that otherwise means
  // 'unsupported'. Letter case does not matter, and "inactive" is what separates a mailbox that is
  // offline from one that is unknown.
  const cases: [error: string | null, state: MailboxCapabilityState][] = [
    [`${ENGINE_GATE}; ${PROVIDER_REFUSAL}`, { kind: 'needs_consent_flag' }],
    [ENGINE_GATE.toUpperCase(), { kind: 'needs_consent_flag' }],
    [`unsupported by this provider: ${PROVIDER_REFUSAL}`, { kind: 'needs_oauth_grant' }],
    [UNSUPPORTED, { kind: 'unsupported', detail: UNSUPPORTED }],
    ['Unknown Or Inactive Account: acct-1', { kind: 'account_offline' }],
    ['unknown account: acct-1', { kind: 'unknown_account' }],
    ['provider rejected the request: 500', { kind: 'unknown', detail: 'provider rejected the request: 500' }],
    [null, { kind: 'unknown', detail: '' }],
  ];
  // The strict deepEqual also fails on a surplus property, so the kinds without a detail are
  // proven to have none.
  for (const [error, state] of cases) assert.deepEqual(classifyCapabilityError(error), state);
});

test('controls appear only where they work, and a button only where it does something', async () => {
  // Returns whether the child control is visible, followed by the text of each button: [false,
  // 'Retry'] means a closed gate with one button. It cleans up first because screen searches the
  // whole document and this test renders many times.
  const show = (state: MailboxCapabilityState, handlers: object = {}) => {
    cleanup();
    render(
      <ScopeGate state={state} capabilityLabel="mail rules" {...handlers}>
        <input aria-label="a control" />
      </ScopeGate>,
    );
    return [
      screen.queryByLabelText('a control') !== null,
      ...screen.queryAllByRole('button').map(({ textContent }) => textContent),
    ];
  };
  const onRetry = () => {};
  const onGrant = async () => ({ ok: false, reason: 'grant_not_effective', detail: 'and why' }) as const;
  // Both handlers are passed although neither is needed, which shows that the state decides about
  // the buttons and not the mere presence of a handler.
  assert.deepEqual(show({ kind: 'ready' }, { onGrant, onRetry }), [true]);
  assert.deepEqual(show({ kind: 'no_engine', detail: '' }, { onGrant, onRetry }), [false, 'Retry']);
  // The opposite case: the state would allow a retry, but without a handler there is no button.
  assert.deepEqual(show({ kind: 'unknown', detail: '' }), [false]);
  assert.deepEqual(show({ kind: 'unsupported', detail: UNSUPPORTED }, { onGrant, onRetry }), [false]);
  assert.ok(screen.getByText('Not available for this mailbox'));
  assert.ok(screen.getByText('Tavren Mail can’t manage mail rules at this provider. Its website may.'));
  assert.deepEqual(show({ kind: 'needs_oauth_grant' }), [false]);
  assert.deepEqual(show({ kind: 'needs_consent_flag' }, { onGrant, onRetry }), [
    false,
    'Allow Tavren to manage mail rules',
  ]);
  // The async act waits until the grant has resolved and its state updates are rendered; the alert
  // is not there before that.
  await act(async () => fireEvent.click(screen.getByRole('button')));
  // The reason and the detail are two paragraphs, and textContent joins them without a space.
  assert.equal(
    screen.getByRole('alert').textContent,
    'Your provider didn’t grant the extra permission, so nothing changed.and why',
  );
});

// Each case runs the whole grant against a test mailbox and compares three things: the result, the
// flag writes in their order, and what the provider was asked.
describe('the permission to manage what a provider keeps', () => {
  const flag = (granted: boolean) => ({ command: 'set_settings', patch: { rules_scope_granted: granted } });
  const kept = { event: 'settings' };
  const cases = [
    {
      name: 'counts once the rules can be read',
      rules: { event: 'rules', rules: [] },
      result: { ok: true },
      writes: [flag(true)],
    },
    {
      name: 'is taken back when the provider still refuses',
      rules: SCOPE_REFUSAL,
      result: { ok: false, reason: 'grant_not_effective' },
      writes: [flag(true), flag(false)],
    },
    {
      name: 'says so when it could not be taken back',
      rules: SCOPE_REFUSAL,
      isStuck: true,
      result: {
        ok: false,
        reason: 'grant_not_effective',
        detail: 'Tavren Mail could not switch its own permission flag back off: disk full',
      },
      writes: [flag(true), flag(false)],
    },
    {
      name: 'is not asked for where nobody can',
      google: false,
      result: { ok: false, reason: 'gmail_pending_verification' },
      rounds: 0,
    },
    {
      name: 'changes nothing when the user refuses',
      round: {
        ok: false,
        provider: 'google',
        reason: 'auth_failed',
        detail: 'denied',
      } satisfies ConnectStandaloneResult,
      result: { ok: false, reason: 'oauth_failed', detail: 'denied' },
    },
    {
      name: 'needs to know the provider',
      email: 'ada@company.example',
      result: { ok: false, reason: 'unknown' },
      rounds: 0,
    },
  ];
  // The defaults describe a run with Google configured, one successful round and no flag writes,
  // so a case names only what differs. With rounds set to 0 the sign-in must not be opened at all.
  for (const {
    name,
    rules = done,
    isStuck,
    google = true,
    round = { ok: true },
    email,
    result,
    writes = [],
    rounds = 1,
  } of cases) {
    test(name, async () => {
      const asked: unknown[] = [];
      const mailbox = installTestMailbox(
        {
          list_rules: rules,
          // A stuck case refuses only the write that sets the flag back to false. The first write,
          // which sets it to true, still succeeds, so the run gets as far as the rollback.
          set_settings: (command) =>
            isStuck && 'patch' in command && !command.patch.rules_scope_granted ? refused('disk full') : kept,
        },
        {
          answers: {
            [IPC.accountsStandaloneConfigured]: () => ({ google, m365: true }),
            // The comma expression records the input and then answers with the round of this case.
            [IPC.accountsConnectStandalone]: (input: unknown) => (asked.push(input), round),
          },
        },
      );
      // Neither a provider nor a login address is given, so the provider has to follow from the
      // email: a gmail.com address resolves to Google, while company.example resolves to nothing
      // and ends as 'unknown'.
      const account = { accountId: 'acc:ada', displayName: 'Ada', email: email ?? 'ada@gmail.com' };
      assert.deepEqual(await grantMailboxSettingsScope(account), result);
      assert.deepEqual(mailbox.writes(), writes);
      assert.deepEqual(
        asked,
        rounds === 0 ? [] : [{ reconsentAccountId: 'acc:ada', capabilities: ['mailbox_settings'] }],
      );
    });
  }
});

describe('the permission to read an address book', () => {
  // Partial, because each report is laid over a default for the contacts of 'ada'. A case that
  // sets account_id or capability thereby makes a report that belongs to something else.
  type Report = Partial<EventOf<'provider_capability_status'>>;
  const connected: ConnectStandaloneResult = { ok: true, provider: 'google', accountId: 'ada' };
  // In the first case an early 'not_connected' must not end the wait, since 'ok' follows it. In
  // the last one an 'ok' was reported, yet the failed round decides.
  const cases: { name: string; reports: Report[]; round?: ConnectStandaloneResult; result: CapabilityGrantResult }[] = [
    {
      name: 'counts once the engine reads',
      reports: [{ state: 'not_connected' }, { state: 'ok' }],
      result: { ok: true },
    },
    {
      name: 'is not believed without a report of this very mailbox',
      reports: [
        { state: 'ok', account_id: 'bob' },
        { state: 'ok', capability: 'calendar' },
      ],
      result: { ok: false, reason: 'no_answer', detail: 'Tavren Mail’s engine did not report back' },
    },
    {
      name: 'was left out by the provider',
      reports: [{ state: 'error', error_class: 'auth' }],
      result: { ok: false, reason: 'not_granted', detail: 'your provider did not grant the permission' },
    },
    {
      name: 'fails at once with its round',
      reports: [{ state: 'ok' }],
      round: { ok: false, provider: 'google', reason: 'engine_unavailable' },
      result: { ok: false, reason: 'no_engine' },
    },
  ];
  for (const { name, reports, round = connected, result } of cases) {
    test(name, async () => {
      // A store of its own for each case, so that no report carries over into the next.
      const store = createCapabilityStore();
      // Pushes the reports before the round resolves, which is the early order that the watch in
      // grantProviderCapability has to catch.
      const connect = async () => {
        for (const report of reports) {
          const event = { event: 'provider_capability_status', account_id: 'ada', capability: 'contacts', ...report };
          store.push(event as EventOf<'provider_capability_status'>);
        }
        return round;
      };
      // Five milliseconds are enough because the reports are already in; the case without a
      // fitting report would otherwise wait for the full default time.
      const ports = { store, connect, verifyWithinMs: 5 };
      assert.deepEqual(await grantProviderCapability({ accountId: 'ada' }, 'contacts', ports), result);
    });
  }
});

test('each mailbox that was reported has a row, which says what came of its button', async () => {
  const status = (state: 'ok' | 'error' | 'not_connected', errorClass: string | null = null) => ({
    contacts: { state, errorClass, lastOkMs: null },
  });
  // Bob stands before Ada to show the sorting. Eve's network error gives a row without a button,
  // and Kim, who has only a calendar, gives no row, so two buttons remain.
  const statuses = {
    'acc:bob@x.example': status('error', 'auth'),
    'acc:ada@x.example': status('not_connected'),
    'acc:eve@x.example': status('error', 'network'),
    'acc:kim@x.example': { calendar: status('ok').contacts },
  };
  // Held open by hand, so the waiting label can be checked between the click and the answer.
  const round = Promise.withResolvers<CapabilityGrantResult>();
  const rowsOf = (shown: typeof statuses) => (
    <ProviderCapabilityRows capability="contacts" statuses={shown} onConnect={() => round.promise} />
  );
  const { rerender } = render(rowsOf(statuses));
  const buttons = () => screen.getAllByRole('button');
  assert.deepEqual(
    buttons().map(({ ariaLabel }) => ariaLabel),
    ['Connect contacts for ada@x.example', 'Reconnect contacts for bob@x.example'],
  );
  buttons()[0]!.focus();
  fireEvent.click(buttons()[0]!);
  assert.equal(buttons()[0]!.textContent, 'Waiting for your provider…');
  // The busy button has to keep the focus, or a keyboard user would lose their place during the
  // round.
  assert.equal(document.activeElement, buttons()[0]);
  await act(async () => round.resolve({ ok: false, reason: 'not_granted' }));
  assert.equal(
    screen.getByRole('alert').textContent,
    'Your provider didn’t grant permission to read your contacts, so nothing changed.',
  );
  // Once it is connected, the next key presses no button of another mailbox.
  rerender(rowsOf({ ...statuses, 'acc:ada@x.example': status('ok') }));
  // Bob's button is now the first. The focus must lie on an element around it but not on the
  // button itself, and the next check rules out the body, which would contain it as well.
  assert.ok(document.activeElement?.contains(buttons()[0]!) && document.activeElement !== buttons()[0]);
  assert.notEqual(document.activeElement, document.body);
});
