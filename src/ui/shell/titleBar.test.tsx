// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react';
import { afterEach, test } from 'vitest';
import type { SyncState } from '../../engine/events.ts';
import { classifySyncState, EMPTY_STICKY, toAccountHealth } from '../accountStatus/accountHealth.ts';
import { wireSummaryToUi } from '../accountsHub/accountRecord.ts';
import { deriveConnectionStatus, type ConnectionStatusInputs } from './connectionStatus.ts';
import { outboxButtonLabel, outboxButtonTitle } from './outboxLabels.ts';
import { ShellConnectionStatusProvider } from './ShellAccountMenu.tsx';
import { TitleBar, type TitleBarProps } from './TitleBar.tsx';

// Unmounts what a test rendered, so that `screen` finds only the page of the test that runs.
afterEach(cleanup);

const NOW = Date.UTC(2030, 0, 7, 12);
/**
 * The name serves as id, mailbox name and display name, so an expected line can say `b needs
 * re-authorising`. `rest` is spread last and may replace these.
 */
const account = (name: string, rest = {}) =>
  wireSummaryToUi({ account_id: name, email: `${name}@x.example`, display_name: name, ...rest });
/**
 * Sends raw sync states through the real classifier instead of writing the results by hand. The
 * keys must equal the names given to `account`, or a status belongs to no account.
 */
const statusesOf = (states: Record<string, SyncState>) =>
  Object.fromEntries(
    Object.entries(states).map(([name, state]) => [
      name,
      toAccountHealth(name, classifySyncState(state, EMPTY_STICKY, NOW), NOW),
    ]),
  );
/**
 * The ground from which a row changes only the fields it is about. `accountsLoaded` is true here,
 * which is why an empty list reads `off` and not `unknown`.
 */
const NOTHING: ConnectionStatusInputs = {
  accounts: [],
  statuses: {},
  accountsLoaded: true,
  tavrenSignedIn: false,
  platformSessionUsable: false,
  localClaudeAvailable: false,
  tavrenAiAvailable: false,
  now: NOW,
};

/**
 * In the sign-in row `a` has no status at all while `b` failed: the fault outranks the silence.
 */
const mailLines: [name: string, Partial<ConnectionStatusInputs>, line: string][] = [
  ['a list not yet read', { accountsLoaded: false }, 'unknown: Checking mail accounts'],
  ['no accounts', {}, 'off: No mail accounts → add-mail'],
  [
    'cloud accounts alone',
    { accounts: [account('c', { source: 'platform' })] },
    'unknown: Tavren-linked mail has no sync health',
  ],
  ['silence', { accounts: [account('a')] }, 'unknown: Waiting for mail sync health'],
  [
    'an expired sign-in',
    { accounts: [account('a'), account('b')], statuses: statusesOf({ b: { state: 'error', message: '401' } }) },
    'attention: b needs re-authorising → open-accounts',
  ],
  [
    'one at work, one done',
    { accounts: [account('a'), account('b')], statuses: statusesOf({ a: { state: 'syncing' }, b: { state: 'idle' } }) },
    'ok: 1 syncing · 1 connected',
  ],
];

test('the mail line names what is wrong first, and claims nothing that it has not heard', () => {
  for (const [name, inputs, expected] of mailLines) {
    const { state, reason, action } = deriveConnectionStatus({ ...NOTHING, ...inputs }).mail;
    // The arrow is added only for an action, so a row without one also proves that no step is
    // offered: `off`, `No mail accounts` and `add-mail` give `off: No mail accounts → add-mail`.
    assert.equal(`${state}: ${reason}${action ? ` → ${action}` : ''}`, expected, name);
  }
  // `tavrenSignedIn` is false here too, but while that isn't known, the state must not pass for
  // signed out.
  assert.equal(deriveConnectionStatus({ ...NOTHING, isTavrenKnown: false }).tavren.state, 'unknown');
});

test('the Outbox names what waits, what failed and what may be out apart from each other', () => {
  // A count of zero leaves its part out. The words `to send` stand only where waiting mail is
  // alone: 2 and 0 give `2 waiting to send`, 1 and 1 give `1 waiting · 1 failed`.
  assert.deepEqual(
    [outboxButtonLabel(2, 0), outboxButtonLabel(1, 1), outboxButtonLabel(0, 0, 1), outboxButtonLabel(0, 0)],
    ['Outbox (2 waiting to send)', 'Outbox (1 waiting · 1 failed)', 'Outbox (1 may already have been sent)', 'Outbox'],
  );
  assert.equal(outboxButtonTitle(2, 0), 'Outbox · 2 waiting');
  // Null is not zero: zero leaves the bare name, null says that there is no count to show.
  assert.equal(outboxButtonLabel(null, 0), 'Outbox (it can’t be read)');
  assert.equal(outboxButtonLabel(1, 0, 0, 2), 'Outbox (1 waiting · 2 changed and not sent)');
});

test('the account menu is worked with the keyboard, and offers no step that leads nowhere', async () => {
  // Its place is measured, which this page can't do.
  Object.assign(globalThis, {
    ResizeObserver: class {
      observe() {}
      unobserve() {}
      disconnect() {}
    },
  });
  // One log for all callbacks: its order and length show that a step called its own handler and no
  // other.
  const chosen: string[] = [];
  const props: TitleBarProps = {
    platform: 'linux',
    layer: 'none',
    assistantOpen: false,
    unread: 0,
    accounts: [account('ada'), account('bob')],
    activeAccountId: 'ada',
    accountStatuses: {},
    userInitials: '',
    onSelectAccount: (accountId) => chosen.push(accountId),
    onAddAccount: () => chosen.push('add'),
  };
  render(
    <ShellConnectionStatusProvider
      status={deriveConnectionStatus({ ...NOTHING, accounts: props.accounts })}
      actions={{ onOpenAiSettings: () => chosen.push('ai') }}
    >
      <TitleBar {...props} />
    </ShellConnectionStatusProvider>,
  );
  const trigger = screen.getByRole('button', { name: /Account: ada.*Switch account or mailbox/ });
  // With these props the title bar has no button but the trigger.
  assert.equal(screen.getAllByRole('button').length, 1);
  const open = () => act(async () => void fireEvent.click(trigger));
  await open();

  const summary = screen.getByRole('list', { name: 'Connection status' });
  // `textContent` joins name, reason and button without a space, so `AI`, `No AI connection` and
  // its step run together.
  assert.deepEqual(
    within(summary)
      .getAllByRole('listitem')
      .map((line) => line.textContent),
    ['MailWaiting for mail sync health', 'TavrenSigned out', 'AINo AI connectionConnect in Settings › AI'],
  );
  const rows = screen.getByRole('menu').textContent;
  assert.equal(rows.match(/Primary/g)?.length, 1);
  assert.equal(rows.match(/Sync unknown/g)?.length, 2);

  const focused = () => document.activeElement?.textContent;
  // The empty first key only reads where the focus lands on opening. The arrows wrap round: up
  // from `ada` reaches `Add`, down from there `ada` again. The last step leaves the focus on
  // `bob`, which is chosen below.
  const steps = ['', 'ArrowUp', 'ArrowDown', 'End', 'Home', 'ArrowDown'].map((key) => {
    if (key) fireEvent.keyDown(document.activeElement!, { key });
    return focused()?.match(/ada|bob|Add/)?.[0];
  });
  assert.deepEqual(steps, ['ada', 'Add', 'ada', 'Add', 'ada', 'bob']);
  /** A step begins once the menu has closed. */
  const choose = async (item: Element, ...expected: string[]) => {
    // `expected` is the whole log so far, not just the newest entry.
    fireEvent.click(item);
    await waitFor(() => assert.deepEqual(chosen, expected));
  };
  await choose(document.activeElement!, 'bob');
  assert.ok(!screen.queryByRole('menu'));
  await open();
  await choose(screen.getByText('Connect in Settings › AI'), 'bob', 'ai');
});
