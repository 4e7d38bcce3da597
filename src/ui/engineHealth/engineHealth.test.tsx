// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, test, vi } from 'vitest';
import type { EngineEvent } from '../../engine/events.ts';
import {
  ACCOUNTS_REPLAYING_NOTICE_KEY,
  engineRecoveredMessage,
  engineStoppedMessage,
  keyedNoticeMessage,
  keyedRetractionMessage,
  MAIL_STORE_REBUILDING_NEEDLE,
  offlineQueueDamagedMessage,
  sidecarUnavailableMessage,
  storeTooNewMessage,
  storeUnavailableMessage,
} from '../../engine/notices.ts';
import { EngineHealthBanner, PASSES_WITHIN_MS } from './EngineHealthBanner.tsx';
import { createEngineHealthStore } from './engineHealthStore.ts';

afterEach(cleanup);

/**
 * The store subscribes while it is being created, which puts its listener into `push`; `say` then
 * plays the engine. Each message goes through act, so a rendered banner has caught up by the time
 * `say` returns.
 */
function openStore() {
  let push: (event: EngineEvent) => void = () => {};
  const store = createEngineHealthStore({
    onEngineEvent(listener) {
      push = listener;
      return () => {};
    },
  });
  return { store, say: (message: string) => act(() => push({ event: 'error', message })) };
}

const replaying = keyedNoticeMessage(ACCOUNTS_REPLAYING_NOTICE_KEY, 'Restoring your mailboxes.');
const rebuilding = `${MAIL_STORE_REBUILDING_NEEDLE}…`;

/**
 * The third row carries two causes in one text, an unavailable store and a stopped engine: the
 * stopped engine has to win, since it is the fatal one.
 */
const notices: [message: string, kind: string, fatal: boolean, label: string][] = [
  ['disk is slow', 'error', false, 'Tavren Mail reported a problem'],
  [engineStoppedMessage(9), 'stopped', true, 'Mail engine stopped'],
  [`${storeUnavailableMessage('locked')} ${engineStoppedMessage(9)}`, 'stopped', true, 'Mail engine stopped'],
  [storeTooNewMessage(), 'store-too-new', true, 'This mailbox was created by a newer Tavren Mail — update the app'],
  [sidecarUnavailableMessage('unrunnable', 'EACCES'), 'sidecar-unavailable', true, 'Mail engine unavailable'],
  [storeUnavailableMessage('locked'), 'store-unavailable', false, 'Mailbox temporarily unavailable'],
  [rebuilding, 'rebuilding', false, 'Rebuilding your mailbox from the server…'],
  [replaying, 'replaying', false, 'Restoring mailboxes'],
  ['wake_account: unknown account acc-z', 'error', false, 'A request didn’t go through'],
  [offlineQueueDamagedMessage(false), 'error', false, 'Changes you made offline were lost'],
  ['lost: push teardown incomplete', 'error', false, 'Tavren Mail reported a problem'],
];

/**
 * For these labels the raw message is kept as the detail, which is what makes the banner offer its
 * Details button; for the others the detail has to be null.
 */
const explained = new Set(['A request didn’t go through', 'Changes you made offline were lost']);

test('each notice is told by its mark, which is never shown', () => {
  for (const [message, kind, fatal, label] of notices) {
    const { store, say } = openStore();
    say(message);
    const notice = store.getNotice()!;
    assert.deepEqual([notice.kind, notice.fatal, notice.label], [kind, fatal, label]);
    assert.doesNotMatch(notice.message, /\[/);
    assert.equal(notice.detail, explained.has(label) ? message : null);
  }
});

test('a notice stays until its own cause is gone', () => {
  const { store, say } = openStore();
  const shown = () => store.getNotice()?.kind;
  say(engineRecoveredMessage());
  assert.equal(shown(), undefined);

  say(replaying);
  // A retraction counts only for the notice with the same key, so this one changes nothing.
  say(keyedRetractionMessage('another'));
  assert.equal(shown(), 'replaying');
  say(keyedRetractionMessage(ACCOUNTS_REPLAYING_NOTICE_KEY));
  assert.equal(shown(), undefined);

  say('disk is slow');
  const first = store.getNotice()!;
  say('disk is slow');
  // Strict equality compares identity here: a repeated message must keep the very same object, and
  // with it the id by which the banner keys its bar.
  assert.equal(store.getNotice(), first);
  say('disk is full');
  // This id belongs to the notice before, so a late dismissal must not take away the newer one.
  store.dismiss(first.id);
  assert.equal(store.getNotice()?.message, 'disk is full');

  say(engineStoppedMessage(9));
  say(rebuilding);
  // Whichever of the two is on top, dismissing it has to leave the stopped engine on show; only
  // the recovery message ends that.
  store.dismiss(store.getNotice()!.id);
  assert.equal(shown(), 'stopped');
  say(engineRecoveredMessage());
  assert.equal(shown(), undefined);
});

test('mailboxes that are back in a moment move nothing, and those that take longer are told', () => {
  vi.useFakeTimers();
  try {
    const { store, say } = openStore();
    render(<EngineHealthBanner store={store} />);
    // Advancing inside act lets the state set by the banner's timer reach the page before the next
    // assertion.
    const wait = (ms: number) => act(() => void vi.advanceTimersByTime(ms));
    say(replaying);
    wait(PASSES_WITHIN_MS - 1);
    assert.ok(!screen.queryByRole('alert'));
    // The retraction clears the running timer, and the second notice starts its wait from zero. So
    // 2999 ms and another 2999 ms pass without an alert, and one more millisecond completes the
    // 3000 of the second.
    say(keyedRetractionMessage(ACCOUNTS_REPLAYING_NOTICE_KEY));
    say(replaying);
    wait(PASSES_WITHIN_MS - 1);
    assert.ok(!screen.queryByRole('alert'));
    wait(1);
    assert.match(screen.getByRole('alert').textContent, /Restoring your mailboxes/);
  } finally {
    // In `finally`, so that a failed assertion doesn't leave the next test with a clock that
    // stands still.
    vi.useRealTimers();
  }
});

test('a stopped engine can be started again, and only its return ends the notice', async () => {
  const { store, say } = openStore();
  // The first restart fails and the second succeeds. The rejected promise exists from here on, but
  // everything up to the first click runs synchronously, so the banner's catch is attached in
  // time; an await in between could have it reported as unhandled.
  const answers = [Promise.reject(new Error('no')), Promise.resolve()];
  render(<EngineHealthBanner store={store} restartEngine={() => answers.shift()!} />);
  say('disk is slow');
  assert.ok(!screen.queryByText('Restart engine'));
  assert.ok(screen.getByLabelText('Dismiss'));

  say(engineStoppedMessage(9));
  // A fatal notice gets no onDismiss, so there is nothing to close it with.
  assert.ok(!screen.queryByLabelText('Dismiss'));
  // The async act also waits for the restart's promise to settle and for the state that follows
  // from it.
  const restart = () => act(async () => void fireEvent.click(screen.getByText('Restart engine')));
  await restart();
  assert.ok(screen.getByText('Restart failed — quit and reopen Tavren Mail.'));
  await restart();
  // The end of the pattern proves that the failure line is gone, as it would stand between the
  // message and the button. The notice itself is still there, although the restart has succeeded.
  assert.match(screen.getByRole('alert').textContent, /9 times in a row.*Quit and reopen Tavren Mail\.Restart engine$/);
  say(engineRecoveredMessage());
  assert.ok(!screen.queryByRole('alert'));
});
