// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, test, vi } from 'vitest';
import type { TavrenSessionLapse } from '../../../bridge/auth.ts';
import { AUTH_IPC } from '../../../bridge/channels.ts';
import { reportReadThroughResult } from '../readThroughSignal.ts';
import { createTavrenSession } from '../tavrenSession/tavrenSession.ts';
import { getBridge } from '../bridge/bridge.ts';
import { installTestBridge } from '../testBridge.ts';
import { ConnectionStatusBanner, type ConnectionStatusBannerProps } from './ConnectionStatusBanner.tsx';

/**
 * Built from local parts, so the 09:07 expected below holds in whichever time zone the tests run.
 */
const TIME = new Date(2030, 0, 7, 9, 7).getTime();
let isNetworkUp = true;

beforeEach(() => {
  isNetworkUp = true;
  // A getter that looks at the flag on each read: the hook asks `navigator.onLine` when it mounts
  // and again after each failed read, so a test can switch the network midway.
  vi.spyOn(navigator, 'onLine', 'get').mockImplementation(() => isNetworkUp);
  // Must stand before anything is rendered, so that the hook's debounce runs on the fake clock.
  vi.useFakeTimers({ now: TIME });
});
afterEach(() => {
  // Unmounts while the fake clock is still in place, so timers are cleared by the same clock that
  // set them.
  cleanup();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/**
 * The async variant also lets promises settle between timers, so `pass(0)` delivers pending
 * answers without moving the clock.
 */
const pass = (ms: number) =>
  act(async () => {
    await vi.advanceTimersByTimeAsync(ms);
  });
const shown = () => screen.queryByRole('status')?.dataset['state'] ?? null;

/**
 * `isSignedIn` is a function because the bridge asks it anew each time: a test can change the
 * answer after the banner is up.
 */
async function open(props: ConnectionStatusBannerProps = {}, isSignedIn = () => false) {
  const signOuts: boolean[] = [];
  const { push } = installTestBridge({
    [AUTH_IPC.tavrenAuthState]: () => ({ signedIn: isSignedIn() }),
    [AUTH_IPC.tavrenSessionLapse]: () => null,
    [AUTH_IPC.tavrenLogout]: (forget: boolean) => signOuts.push(forget),
  });
  render(<ConnectionStatusBanner session={createTavrenSession(() => getBridge().auth)} {...props} />);
  await pass(0);
  return {
    signOuts,
    lapse: (reason: TavrenSessionLapse['reason'], retrying: boolean) =>
      act(() => push(AUTH_IPC.tavrenSessionLapseEvent, { rail: 'device', reason, retrying })),
  };
}

/** A read that succeeds or fails, the network that comes or goes, or a time that passes. */
type Happening = 'reached' | 'failed' | 'network' | 'no network' | number;

async function happen(happening: Happening): Promise<void> {
  if (typeof happening === 'number') return pass(happening);
  if (happening === 'reached' || happening === 'failed') {
    return act(async () => reportReadThroughResult(happening === 'reached'));
  }
  // Flag and event change together: the hook learns of a change from the event, but asks the flag
  // when a read fails.
  isNetworkUp = happening === 'network';
  await act(async () => void window.dispatchEvent(new Event(isNetworkUp ? 'online' : 'offline')));
}

/**
 * One expected state for each happening, looked at right after it. In the third story the second
 * failure does not restart the wait: 1000 + 500 ms reaches the default 1500 ms counted from the
 * first. In the second, the read that succeeds at 100 ms cancels the 200 ms timer, so nothing
 * shows even 400 ms later.
 */
const stories: [name: string, props: ConnectionStatusBannerProps, happenings: Happening[], states: unknown[]][] = [
  ['a failure that stays', { debounceMs: 200 }, ['failed', 150, 100, 'reached'], [null, null, 'reconnecting', null]],
  ['a failure that passes', { debounceMs: 200 }, ['failed', 100, 'reached', 400], [null, null, null, null]],
  ['failures in a row', {}, ['failed', 1000, 'failed', 500], [null, null, null, 'reconnecting']],
  ['no network', {}, ['no network', 'network', 'reached'], ['offline', 'reconnecting', null]],
  ['no mail in the cloud', { hasPlatformAccounts: false }, ['no network', 'network'], ['offline', null]],
];

for (const [name, props, happenings, states] of stories) {
  test(`the connection’s line through ${name}`, async () => {
    await open(props);
    assert.equal(shown(), null);
    const seen: unknown[] = [];
    for (const happening of happenings) {
      await happen(happening);
      seen.push(shown());
    }
    assert.deepEqual(seen, states);
  });
}

test('an outage never asks to sign in, and a sign-in that has ended does', async () => {
  const { lapse, signOuts } = await open();
  lapse('renewal_unreachable', true);
  assert.equal(
    screen.getByRole('status').textContent,
    "Signed in to Tavren, but can't reach it — retrying (last try 09:07)",
  );
  assert.equal(screen.queryByRole('button'), null);
  for (const reason of ['grant_rejected', 'no_renewal_path'] as const) {
    lapse(reason, false);
    assert.deepEqual([shown(), screen.queryByText('Signed out of Tavren') !== null], ['rejected', true]);
  }
  // No `onSignInToTavren` was given, so the click is expected to reach the logout channel, once
  // and with `false`, and the line to go.
  fireEvent.click(screen.getByRole('button', { name: 'Sign in' }));
  await pass(0);
  assert.deepEqual([signOuts, shown()], [[false], null]);
});

test('only who was signed in before is told of being signed out, and a sign-in that can’t be opened says why', async () => {
  let isSignedIn = false;
  const onSignInToTavren = () => Promise.reject(new Error('logout failed'));
  await open({ hasPlatformAccounts: true, onSignInToTavren }, () => isSignedIn);
  await happen('failed');
  await pass(1500);
  assert.equal(shown(), 'reconnecting');
  // The first banner has to go, or `queryByRole` could find two status regions and throw.
  cleanup();

  isSignedIn = true;
  await open({ hasPlatformAccounts: true, onSignInToTavren }, () => isSignedIn);
  await happen('failed');
  // The answer changes only after the session was seen as signed in. By 1500 ms the failed read
  // alone would give 'reconnecting', but `bannerStateOf` puts being signed out before that.
  isSignedIn = false;
  await pass(1500);
  assert.equal(shown(), 'rejected');
  assert.ok(screen.getByText(/Mailboxes linked there get no new mail/));
  fireEvent.click(screen.getByRole('button', { name: 'Sign in' }));
  await pass(0);
  assert.ok(screen.getByText(/Couldn’t open sign-in: logout failed/));
});
