// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, fireEvent, render, screen, within } from '@testing-library/react';
import { afterEach, beforeEach, test, vi } from 'vitest';
import { IPC } from '../../../bridge/channels.ts';
import type { FilesBeingSaved } from '../../../bridge/export.ts';
import { installTestBridge } from '../testBridge.ts';
import { LocalRuleToastListener, localRuleErrorToastMessage } from './LocalRuleToastListener.tsx';
import { followSaves } from './savesToast.ts';
import { ToastHost } from './ToastHost.tsx';
import { DEFAULT_TOAST_MS, DEFAULT_UNDO_WINDOW_MS, toasts } from './toasts.ts';

// The fake clock also drives Date.now, so expiry times and the countdown move together.
beforeEach(() => vi.useFakeTimers());
afterEach(() => {
  // The toasts live in a module shared by all tests, so an endless one would show up in the next
  // test. They go while the host is still mounted, hence the act.
  act(() => toasts.clear());
  cleanup();
  vi.useRealTimers();
});

const messages = () => toasts.snapshot().map(({ message }) => message);
const undo = { onUndo() {} };

/**
 * Each shownMs is checked twice: as the distance from creation to expiry, and as the time after
 * which the toast is gone.
 */
const durations = [
  { name: 'a notice for the usual time', input: {}, shownMs: DEFAULT_TOAST_MS },
  { name: 'an undo for its longer window', input: { undo }, shownMs: DEFAULT_UNDO_WINDOW_MS },
  { name: 'a chosen time, whatever it offers', input: { undo, durationMs: 700 }, shownMs: 700 },
  { name: 'a negative time until the next turn', input: { durationMs: -5 }, shownMs: 0 },
  { name: 'an endless one until it is dismissed', input: { durationMs: Infinity }, shownMs: Infinity },
  { name: 'one with a senseless time likewise', input: { durationMs: Number.NaN }, shownMs: Infinity },
];

for (const { name, input, shownMs } of durations) {
  test(`shows ${name}`, () => {
    const id = toasts.show({ ...input, message: 'Moved' });
    const [toast] = toasts.snapshot();
    assert.equal(toast!.expiresAt - toast!.createdAt, shownMs);
    assert.deepEqual(messages(), ['Moved']);
    // The clock cannot advance by Infinity, so endless toasts are tried with 1e9 ms, about eleven
    // days. For the negative duration it advances by 0, which still runs the timers that are due.
    vi.advanceTimersByTime(Math.min(shownMs, 1e9));
    assert.deepEqual(messages(), shownMs === Infinity ? ['Moved'] : []);
    // For most rows the toast has already expired, so this also shows that dismissing an unknown
    // id does no harm.
    toasts.dismiss(id);
    assert.deepEqual(messages(), []);
  });
}

test('undoes once by its button, counts down, and leaves a dismissed toast undone', async () => {
  // Fails on purpose: an undo that rejects must not surface as an unhandled rejection, which would
  // fail the run.
  const onUndo = vi.fn(async () => {
    throw new Error('the folder is gone');
  });
  render(
    <>
      <ul aria-label="List" tabIndex={-1} />
      <ToastHost />
    </>,
  );
  const list = screen.getByRole('list');
  act(() => {
    toasts.success('Archived', { undo: { onUndo }, durationMs: 5000 });
    toasts.danger('Not sent');
  });
  assert.ok(within(screen.getByRole('alert')).getByText('Not sent'));

  const button = screen.getByRole('button', { name: /^Undo, available/ });
  assert.equal(button.textContent, 'Undo · 5s');
  // Six ticks of 250 ms land exactly here. 3500 ms are left, which rounds up to 4s.
  act(() => void vi.advanceTimersByTime(1500));
  assert.equal(button.textContent, 'Undo · 4s');
  const { id } = toasts.snapshot()[0]!;
  // The list gets the focus first, so that the host sees it as the place the button's focus came
  // from.
  const reachByKeys = () => act(() => [list, button].forEach((each) => each.focus()));
  reachByKeys();
  fireEvent.keyDown(button, { key: 'Escape' });
  assert.equal(document.activeElement, list);
  // Escape has moved the focus out and left the toast standing. It has to be inside again to show
  // that a toast which goes gives it back as well.
  reachByKeys();
  fireEvent.click(button);
  assert.equal(document.activeElement, list);
  // The click has used up this id, so a second undo must not call the handler again.
  toasts.undo(id);
  // Lets the rejection settle and the other toast run out, so that a single dismiss button is
  // found below.
  await vi.runAllTimersAsync();
  assert.equal(onUndo.mock.calls.length, 1);

  act(() => void toasts.info('Deleted', { undo: { onUndo } }));
  fireEvent.click(screen.getByRole('button', { name: 'Dismiss notification' }));
  assert.equal(onUndo.mock.calls.length, 1);
  assert.deepEqual(messages(), []);
});

test('another action than undoing takes the place of its toast', () => {
  render(<ToastHost />);
  // The action shows a toast of its own, so the check proves both that it ran and that the toast
  // offering it has gone.
  const run = () => void toasts.info('The server said no', { durationMs: Infinity });
  act(() => void toasts.danger('Not archived', { action: { label: 'Details', run } }));
  fireEvent.click(screen.getByRole('button', { name: 'Details' }));
  assert.deepEqual(messages(), ['The server said no']);
});

const failures = [
  {
    event: { rule_id: 7, message_id: 'm-1', error: 'move target folder is gone' },
    text: 'A rule failed to run. Rule 7 on message m-1: move target folder is gone',
  },
  {
    event: { rule_id: null, message_id: null, error: 'ledger unreadable' },
    text: 'A rule failed to run. Rules: ledger unreadable',
  },
];

test('reports every failed rule, in the engine’s words and without the account', () => {
  const { push } = installTestBridge();
  const { unmount } = render(<LocalRuleToastListener />);
  // An event of another kind must leave no toast, or the list compared below would be one longer.
  push(IPC.engineEvent, { event: 'sync_status', account_id: 'ada@example.org', state: { state: 'idle' } });
  for (const { event, text } of failures) {
    assert.equal(localRuleErrorToastMessage(event), text);
    push(IPC.engineEvent, { event: 'local_rule_error', account_id: 'ada@example.org', ...event });
  }
  assert.deepEqual(
    messages(),
    failures.map(({ text }) => text),
  );
  unmount();
  // After unmounting nobody listens, so the count stays at two.
  push(IPC.engineEvent, { event: 'local_rule_error', ...failures[0]!.event });
  assert.equal(messages().length, failures.length);
});

test('a window asks before it goes for as long as a file is being saved, also one from before it was there', async () => {
  let tell: (files: FilesBeingSaved) => void = () => {};
  const stop = followSaves({
    // Nothing is told here, so no toast is due, yet the count alone must hold the window.
    getFilesBeingSaved: async () => ({ count: 1, told: [] }),
    onFilesBeingSaved: (listener) => ((tell = listener), () => {}),
  });
  // Lets the first answer arrive before the window is asked.
  await vi.advanceTimersByTimeAsync(0);
  // Dispatching returns false once a listener has prevented the default, so false means that the
  // window asks first.
  const mayGo = () => window.dispatchEvent(new Event('beforeunload', { cancelable: true }));
  const went = [mayGo()];
  for (const count of [0, 1, 0]) {
    tell({ count, told: [] });
    went.push(mayGo());
  }
  assert.deepEqual(went, [false, true, false, true]);
  stop();
});
