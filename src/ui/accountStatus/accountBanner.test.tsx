// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, fireEvent, render, screen, within } from '@testing-library/react';
import { afterEach, beforeEach, test, vi } from 'vitest';
import { IPC } from '../../../bridge/channels.ts';
import type { SyncState } from '../../engine/events.ts';
import { pushUnavailable, WITHOUT_PUSH } from '../../engine/failures.ts';
import { installTestBridge } from '../testBridge.ts';
import { classifySyncState, EMPTY_STICKY, toAccountHealth } from './accountHealth.ts';
import { AccountHealthBanner, type AccountHealthBannerProps } from './AccountHealthBanner.tsx';
import { AccountStatusLine } from './AccountStatusLine.tsx';

// The fake clock lets `bar` skip the five seconds that an outage waits, without slowing the tests.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  // Unmounting comes first, while the fake clock is still in place, so that effects clear their
  // timers on the clock that issued them.
  cleanup();
  vi.useRealTimers();
});

/**
 * Has neither a provider nor servers of its own, so a sign-in can't tell where to go. The test
 * about guessing depends on that.
 */
const account = (accountId: string) => ({ accountId, email: `${accountId}@work.example`, source: 'local' as const });
/**
 * Goes through the real classification instead of building a health by hand. It starts from
 * EMPTY_STICKY each time, so no call depends on the one before.
 */
const healthOf = (accountId: string, state: SyncState) =>
  toAccountHealth(accountId, classifySyncState(state, EMPTY_STICKY, 0), 0);

/**
 * Three of these four share the state 'error' and differ only in their message, so it is the text
 * that decides which fault they become.
 */
const EXPIRED: SyncState = { state: 'error', message: 'token expired' };
const OFFLINE: SyncState = { state: 'offline' };
const UNTRUSTED: SyncState = { state: 'error', message: 'invalid peer certificate: UnknownIssuer' };
const BUSY: SyncState = { state: 'error', message: '429 Too Many Requests' };

/**
 * Accounts are named 'a', 'b' and 'c' by position, which allows three states at most. The handlers
 * are spread last, so a test can also replace `accounts`.
 */
function Banner({ states, ...handlers }: { states: SyncState[] } & Partial<AccountHealthBannerProps>) {
  const names = states.map((_, index) => 'abc'[index]!);
  const statuses = Object.fromEntries(names.map((name, index) => [name, healthOf(name, states[index]!)]));
  return <AccountHealthBanner accounts={names.map(account)} statuses={statuses} {...handlers} />;
}

/** What the bar says, and its buttons. */
const bar = () => {
  // As long as the delay of an outage bar, and inside `act` so that the resulting render is done
  // before the search. Bars that don't wait are there already.
  act(() => void vi.advanceTimersByTime(5000));
  const shown = document.querySelector('[data-kind]');
  if (!(shown instanceof HTMLElement)) return null;
  const buttons = within(shown).queryAllByRole('button');
  // The title first, then each button by its label for screen readers or, without one, by its
  // text.
  return [
    shown.querySelector('strong')?.textContent,
    ...buttons.map((button) => button.ariaLabel ?? button.textContent),
  ];
};

/**
 * `says` holds the title followed by the buttons, or null for no bar. The mixed rows fix which
 * fault wins: a certificate before an expired sign-in, and either an expired sign-in or a slowed
 * provider before an outage.
 */
const bars: { name: string; states: SyncState[]; says: string[] | null }[] = [
  { name: 'nothing while all is well', states: [{ state: 'idle' }, { state: 'syncing' }], says: null },
  {
    name: 'one expired sign-in',
    states: [EXPIRED, OFFLINE],
    says: ['Session expired', 'Sign in again for a@work.example'],
  },
  { name: 'several in one', states: [EXPIRED, EXPIRED], says: ['Sessions expired', 'Open account settings'] },
  {
    name: 'a certificate fault before all others',
    states: [EXPIRED, OFFLINE, UNTRUSTED],
    says: ['Connection not secure', 'Open account settings'],
  },
  { name: 'a provider that slows down', states: [BUSY, OFFLINE], says: ['Sync limited', 'Open account settings'] },
  {
    name: 'working offline once nothing can be reached',
    states: [OFFLINE, OFFLINE],
    says: ['Working offline', 'Try now', 'Open account settings'],
  },
  {
    name: 'one server out of several',
    states: [OFFLINE, { state: 'idle' }],
    says: ['Mail server not reached', 'Try now', 'Open account settings'],
  },
];

for (const { name, states, says } of bars) {
  test(`the bar shows ${name}`, () => {
    // The handler does nothing but has to be there, because 'Open account settings' is only
    // rendered when there is one.
    render(<Banner states={states} onOpenAccounts={() => {}} />);
    assert.deepEqual(bar(), says);
  });
}

test('an outage gets its bar only when it lasts, and loses it as soon as mail arrives', () => {
  const { rerender } = render(<Banner states={[OFFLINE]} />);
  // Two seconds short of the delay, so nothing may show yet.
  act(() => void vi.advanceTimersByTime(3000));
  assert.ok(!document.querySelector('[data-kind]'));
  // Recovery unmounts the waiting bar and clears its timer. `bar` then moves the clock to 8000 ms,
  // past the moment when the old timer would have fired.
  rerender(<Banner states={[{ state: 'idle' }]} />);
  assert.equal(bar(), null);
  // A new outage waits its full five seconds again; the three that the first one had used don't
  // count.
  rerender(<Banner states={[OFFLINE]} />);
  assert.deepEqual(bar(), ['Working offline', 'Try now']);
  rerender(<Banner states={[{ state: 'idle' }]} />);
  // Searches directly instead of through `bar`, which would move the clock: the notice must be
  // gone at once.
  assert.ok(!document.querySelector('[data-kind]'));
});

test('a notice that goes while its button has the focus gives it to the list, or to its row', () => {
  // The list has a `tabIndex`, without which a `div` could not take the focus.
  const shown = (state: SyncState) => (
    <div>
      <div role="listbox" tabIndex={0} />
      <Banner states={[state]} />
    </div>
  );
  const { rerender } = render(shown(EXPIRED));
  screen.getByText('Sign in again').focus();
  rerender(shown({ state: 'idle' }));
  // Without an heir the focus would fall back to the body when the button is removed.
  assert.equal(document.activeElement, screen.getByRole('listbox'));
  cleanup();

  // Here there is no list, only another button in the same section, and that one has to inherit.
  const row = (state: SyncState) => (
    <section>
      <button type="button">More</button>
      <AccountStatusLine account={account('a')} health={healthOf('a', state)} />
    </section>
  );
  const { rerender: rerenderRow } = render(row(EXPIRED));
  screen.getByText('Sign in again').focus();
  rerenderRow(row({ state: 'idle' }));
  assert.equal(document.activeElement, screen.getByText('More'));
});

test('trying again counts as requested only when every account was woken', async () => {
  const woken: string[] = [];
  // Read at the time of each call, so changing it between two presses changes who refuses.
  let refused = 'b';
  installTestBridge({
    [IPC.accountsSyncNow](accountId: string) {
      woken.push(accountId);
      return accountId === refused ? { ok: false, error: 'engine unavailable' } : { ok: true };
    },
  });
  render(<Banner states={[OFFLINE, OFFLINE]} />);
  // Called for its effect on the clock: before the five seconds are over there is no 'Try now' to
  // press.
  bar();
  const tryNow = () => act(async () => void fireEvent.click(screen.getByText('Try now')));
  await tryNow();
  // One refusal is enough to withhold the success, even though 'a' was woken.
  assert.ok(screen.getByText('engine unavailable'));
  assert.ok(!screen.queryByText(/Sync requested/));
  refused = '';
  await tryNow();
  assert.ok(screen.getByText('Sync requested…'));
  // Every press asks both accounts. The refusal of 'b' doesn't make the second press skip 'a',
  // which had already agreed.
  assert.deepEqual(woken, ['a', 'b', 'a', 'b']);
});

test('signing in again starts nothing on a guess: it leads to where the user can say how', async () => {
  const opened: string[] = [];
  const signIn = () => act(async () => void fireEvent.click(screen.getByText('Sign in again')));
  const { rerender } = render(<Banner states={[EXPIRED]} onOpenAccounts={() => opened.push('accounts')} />);
  await signIn();
  // The account names no provider, so no browser page is opened and the bar points to Settings
  // instead.
  assert.ok(screen.getByText(/Open Settings to reconnect this account/));
  const withPassword = [{ ...account('a'), hasOwnServers: true }];
  // `onOpenAccounts` is left out this time, so the 'a' in the list can only have come from
  // `onEditAccount`.
  rerender(<Banner states={[EXPIRED]} accounts={withPassword} onEditAccount={(accountId) => opened.push(accountId)} />);
  await signIn();
  assert.deepEqual(opened, ['accounts', 'a']);
});

test('a sign-in page that was closed can be opened again, and what came of it is told in a sentence', async () => {
  // Holds the resolver of each sign-in that has begun, so the test decides when it ends. Both
  // views share it, and each must leave it empty for the counts of the next to be right.
  const rounds: ((answer: object) => void)[] = [];
  installTestBridge({
    [IPC.accountsConnectStandalone]: () => new Promise((resolve) => void rounds.push(resolve)),
  });
  const accounts = [{ ...account('a'), oauthProvider: 'google' as const }];
  const views = [
    <Banner key="banner" states={[EXPIRED]} accounts={accounts} />,
    <AccountStatusLine key="line" account={accounts[0]!} health={healthOf('a', EXPIRED)} />,
  ];
  for (const view of views) {
    render(view);
    const press = () => act(async () => void fireEvent.click(screen.getByText('Sign in again')));
    // Ends the oldest open round first.
    const end = (answer: object) => act(async () => rounds.shift()!({ ok: false, provider: 'google', ...answer }));
    await press();
    await press();
    // The second press came right after the first and opened no further page.
    assert.equal(rounds.length, 1);
    assert.ok(screen.getByText('Continue in your browser to sign in.'));
    // Five seconds on, with the first round still unanswered, a press may open another page.
    act(() => void vi.advanceTimersByTime(5000));
    await press();
    assert.equal(rounds.length, 2);
    // This ends the first round, which the second has overtaken. Its cancellation must not replace
    // the text that belongs to the page now open.
    await end({ reason: 'cancelled' });
    assert.ok(screen.getByText('Continue in your browser to sign in.'));
    // The answer of the current round does count, and its detail is shown as it came.
    await end({ reason: 'auth_failed', detail: 'You did not give access.' });
    assert.ok(screen.getByText('You did not give access.'));
    cleanup();
  }
});

test('a mailbox of the cloud is not called signed in because its page has opened', async () => {
  // For this account `ok` says only that the page was opened, so the text must go on asking the
  // user to continue there.
  installTestBridge({ [IPC.accountsConnectProvider]: () => ({ ok: true }) });
  const inCloud = { ...account('a'), source: 'platform' as const, oauthProvider: 'google' as const };
  const views = [
    <Banner key="banner" states={[EXPIRED]} accounts={[inCloud]} />,
    <AccountStatusLine key="line" account={inCloud} health={healthOf('a', EXPIRED)} />,
  ];
  for (const view of views) {
    render(view);
    await act(async () => void fireEvent.click(screen.getByText('Sign in again')));
    assert.ok(screen.getByText('Continue in your browser to sign in.'));
    cleanup();
  }
});

test('a certificate fault offers its details and nothing else, and claims no copy that was not made', async () => {
  let copied = '';
  const clipboard = { writeText: async (text: string) => void (copied = text) };
  render(<AccountStatusLine account={account('a')} health={healthOf('a', UNTRUSTED)} />);
  const line = screen.getByRole('alert');
  assert.match(line.textContent, /^Connection not secure.*Signing in again won’t help.*UnknownIssuer/);
  // Whatever else the alert offers lands in `others`, which must be empty: a button to sign in
  // would be of no help here.
  const [copy, ...others] = within(line).getAllByRole('button');
  assert.deepEqual([copy?.ariaLabel, others], ['Copy connection security details for a@work.example', []]);

  // jsdom has no clipboard of its own, so this press fails. The fake one is put in place only
  // afterwards, for the second press.
  await act(async () => void fireEvent.click(copy!));
  assert.ok(screen.getByText(/^Could not copy/));
  Object.assign(navigator, { clipboard });
  await act(async () => void fireEvent.click(copy!));
  assert.ok(screen.getByText('Copied'));
  // `[^]*` also matches a line break, which `.` doesn't, and the copied text puts the account and
  // the reason on separate lines.
  assert.match(copied, /a@work\.example[^]*invalid peer certificate: UnknownIssuer/);
});

test('only a push that is missing is told, and none that nobody needs', () => {
  // Lays a push fault over a healthy account, so nothing else adds to the line. It unmounts before
  // answering, or the next search could find the element of this round.
  const labelFor = (reason: string) => {
    const push = { state: 'unavailable' as const, message: pushUnavailable(reason) };
    render(<AccountStatusLine account={account('a')} health={{ ...healthOf('a', { state: 'idle' }), push }} />);
    const label = document.querySelector('.tavren-status-push')?.textContent;
    cleanup();
    return label;
  };
  // Undefined means that no label was rendered. The three entries also fix how many reasons there
  // are, so adding one to WITHOUT_PUSH means adding one here.
  assert.deepEqual(Object.values(WITHOUT_PUSH).map(labelFor), [undefined, undefined, undefined]);
  assert.equal(labelFor('Tavren push service unreachable'), 'Push off: Tavren push service unreachable');
});
