// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, test } from 'vitest';
import type { BrokeredMigrationRunResult } from '../../../bridge/accounts.ts';
import { IPC } from '../../../bridge/channels.ts';
import { installTestBridge } from '../testBridge.ts';
import { AccountEditButton, type AccountEditButtonProps } from './AccountEditButton.tsx';
import { invokeAccountsUpdate, rekeyThroughMigration } from './accountEdits.ts';

afterEach(cleanup);

/** Shows the button of one row and tells which channels it used. */
function show(props: Partial<AccountEditButtonProps>, answers: Record<string, (...args: never[]) => unknown> = {}) {
  // The calls of the bridge and of both callbacks go into one list, so a test can check their
  // order as well as their arguments.
  const calls: unknown[][] = [];
  const heard = Object.entries(answers).map(([channel, answer]) => [
    channel,
    (...args: never[]) => {
      // Noted before the answer is worked out, so a call is listed even if its answer throws.
      calls.push([channel, ...args]);
      return answer(...args);
    },
  ]);
  // The bridge is in place before the button is rendered. Only the channels in answers are given
  // to it; the props of the test are spread last and override the defaults of the row.
  installTestBridge(Object.fromEntries(heard));
  render(
    <AccountEditButton
      accountId="platform:7"
      displayName="Ann"
      source="platform"
      onEdit={(accountId) => calls.push(['edit', accountId])}
      onSwitched={(accountId) => calls.push(['switched', accountId])}
      {...props}
    />,
  );
  // This is the live array, not a copy: what later presses cause turns up in it after show has
  // returned.
  return calls;
}

async function press(...names: string[]) {
  for (const name of names) {
    fireEvent.click(screen.getByRole('button', { name }));
    // Waiting for a timer inside act lets promises started by the click settle and React render
    // the outcome, so that the next name can be a button which only the previous click brought up.
    await act(() => new Promise((done) => setTimeout(done, 0)));
  }
}

/**
 * Switching takes two presses, and the second button is looked up only after the first was
 * clicked. The names include the displayName that show sets by default.
 */
const SWITCH = ['Switch Ann to on-device', 'Confirm switch Ann to on-device'];
const migrated: BrokeredMigrationRunResult = { ok: true, outcome: 'migrated' };

test('each kind of mailbox offers the one change that it can take', async () => {
  const password = show({ accountId: 'acc:a', source: 'local' });
  await press('Edit Ann');
  assert.deepEqual(password, [['edit', 'acc:a']]);
  // Clears the first row before the second is shown in the same test; cleanup otherwise runs only
  // after the test ends.
  cleanup();

  // The refusal lets one press show two things: what was asked of the channel, and that reason and
  // detail both reach the alert.
  const connectStandalone = () => ({ ok: false, provider: 'google', reason: 'auth_failed', detail: 'denied' });
  const signedIn = show(
    { accountId: 'acc:a', source: 'local', oauthProvider: 'google', email: 'ann@gmail.com' },
    { [IPC.accountsConnectStandalone]: connectStandalone },
  );
  await press('Reconnect Ann');
  // The full comparison also proves that neither onEdit nor onSwitched was called.
  assert.deepEqual(signedIn, [[IPC.accountsConnectStandalone, { reconsentAccountId: 'acc:a' }]]);
  assert.match(screen.getByRole('alert').textContent ?? '', /auth_failed: denied/);
});

test('a mailbox of the cloud moves in place, or stays as it was and says why', async () => {
  const email = 'ann@company.example';
  const moved = show({ email, oauthProvider: 'm365' }, { [IPC.accountsMigrationRun]: () => migrated });
  await press(...SWITCH);
  // The mailbox has a new id after the move: platform:7 is what the migration is asked for, and
  // acc: with the address is what onSwitched receives.
  assert.deepEqual(moved, [
    [IPC.accountsMigrationRun, 'platform:7'],
    ['switched', `acc:${email}`],
  ]);
  cleanup();

  const row = { account_id: 'platform:7', email: 'ann@gmail.com', display_name: null };
  // Each row holds the props, the bridge's answers and the exact alert. Rows without an
  // oauthProvider answer the list of accounts instead: a list without the account or with the
  // provider yahoo leaves the provider undecided, while a 7 is no list and is reported as such.
  const failures: [Partial<AccountEditButtonProps>, Parameters<typeof show>[1], string][] = [
    [
      { email, oauthProvider: 'm365' },
      { [IPC.accountsMigrationRun]: () => ({ ok: false, outcome: 'failed', detail: 'rekey_failed: rekey_timeout' }) },
      'Could not switch this mailbox: rekey_failed: rekey_timeout',
    ],
    [
      { email },
      { [IPC.accountsList]: () => ({ accounts: [] }) },
      'Could not tell which provider this mailbox uses. Nothing was changed.',
    ],
    [
      {},
      { [IPC.accountsList]: () => ({ accounts: [{ ...row, oauth_provider: 'yahoo' }] }) },
      'Could not tell which provider this mailbox uses. Nothing was changed.',
    ],
    [
      { email },
      { [IPC.accountsList]: () => 7 },
      'Could not switch this mailbox: account inventory unavailable: unrecognised list shape',
    ],
  ];
  for (const [props, answers, words] of failures) {
    const calls = show(props, answers);
    await press(...SWITCH);
    assert.equal(screen.getByRole('alert').textContent, words);
    // onSwitched must stay silent on failure, since its caller would take the mailbox to have a
    // new id.
    assert.equal(
      calls.some(([channel]) => channel === 'switched'),
      false,
    );
    // The rows share one test, and a button left over from the previous row would make the lookup
    // by name ambiguous and throw.
    cleanup();
  }
});

test('a mailbox that was re-keyed has moved, whatever failed after that', async () => {
  // Pairs what the migration reports with what the caller is told. A pending revocation or a
  // failed verification comes with ok: false and still counts as moved, because the re-keying came
  // before it; rekey_failed in the test above does not. A declined run moved nothing and stays a
  // refusal.
  const cases: [BrokeredMigrationRunResult, unknown][] = [
    [migrated, { ok: true }],
    [{ ok: false, outcome: 'verified_pending_revoke' }, { ok: true }],
    [{ ok: false, outcome: 'failed', detail: 'verify_failed: x' }, { ok: true }],
    [
      { ok: false, outcome: 'declined' },
      { ok: false, reason: 'declined' },
    ],
  ];
  for (const [run, result] of cases) {
    assert.deepEqual(await rekeyThroughMigration({ migrationRun: async () => run })('platform:7'), result);
  }
  // Without a migrationRun the promise still resolves, to a refusal with a reason, so callers need
  // no separate path for a missing migration.
  assert.deepEqual(await rekeyThroughMigration({})('platform:7'), {
    ok: false,
    reason: 'rekey_unavailable',
    detail: 'migration_not_wired',
  });

  // The bridge has no methods here, and the cast only quiets the compiler. The call has to resolve
  // to an answer with an error text instead of rejecting.
  const answer = await invokeAccountsUpdate({} as never, {});
  assert.match(answer.ok ? '' : answer.error, /^Editing a mailbox is not available in this build/);
});
