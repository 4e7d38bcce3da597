// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, test } from 'vitest';
import type { DismissOfflineOpResult, ListOfflineOpsResult } from '../../../bridge/reader.ts';
import type { EngineEvent, OfflineOpFailure } from '../../engine/events.ts';
import { OfflineOpsBanner } from './OfflineOpsBanner.tsx';
import { createOfflineOpsStore } from './offlineOpsStore.ts';

// Tests the store and its banner together against a bridge whose promises the test settles by
// hand. That makes the order of reads, engine events and acknowledgements part of each case, so
// that answers can arrive late, fail or cross with news. Some cases check the drawn text, others
// the snapshot alone.
afterEach(cleanup);

const failure = (op_id: number, fields: Partial<OfflineOpFailure> = {}): OfflineOpFailure => ({
  op_id,
  account_id: 'acc-1',
  kind: 'archive',
  message_id: 'm',
  status: 'failed',
  error: 'auth rejected: re-consent required',
  ...fields,
});
const listing = (...ids: number[]): ListOfflineOpsResult => ({ ok: true, ops: ids.map((id) => failure(id)) });
const NO_ENGINE: ListOfflineOpsResult = { ok: false, reason: 'no_engine', error: 'none' };
const UNREADABLE: ListOfflineOpsResult = { ok: false, reason: 'read_failed', error: 'engine unavailable' };

/** Every read and every acknowledgement waits for the test's answer. */
function open() {
  // Holds the resolver of each read in the order of asking, so its length also tells how often the
  // store has asked.
  const reads: ((answer: ListOfflineOpsResult) => void)[] = [];
  const dismissals: { args: unknown[]; answer(answer: DismissOfflineOpResult): void }[] = [];
  let push: (event: EngineEvent) => void = () => {};
  const store = createOfflineOpsStore({
    onEngineEvent(callback) {
      push = callback;
      // Unsubscribing swaps in an empty function, so events pushed after `dispose` reach nobody.
      return () => (push = () => {});
    },
    listOfflineOps: () => new Promise((done) => reads.push(done)),
    dismissOfflineOp: (...args) => new Promise((answer) => dismissals.push({ args, answer })),
  });
  return {
    store,
    reads,
    dismissals,
    // Answers the newest read only. An older one still pending stays unanswered.
    answer: (answer: ListOfflineOpsResult) => act(async () => reads.at(-1)!(answer)),
    tell: (event: EngineEvent) => act(async () => push(event)),
    announce: (failed: OfflineOpFailure) => act(async () => push({ event: 'offline_op_failed', ...failed })),
    ids: () => store.getSnapshot().rows.map(({ failure }) => failure.op_id),
  };
}
const SOMETHING: EngineEvent = { event: 'error', message: 'disk is slow' };

test('a lost change is told with its reason, until the user has put it away', async () => {
  const { store, dismissals, answer, announce } = open();
  render(<OfflineOpsBanner store={store} />);
  await answer(listing(7));
  const banner = () => screen.queryByRole('status')?.textContent ?? '';
  assert.match(banner(), /^1 change didn't reach your mail provider/);
  assert.match(banner(), /Archiving a message didn't apply, and won't be retried\. auth rejected: re-consent required/);
  assert.deepEqual(
    screen.getAllByRole('button').map(({ textContent }) => textContent),
    ['Dismiss'],
  );
  // Op 7 is already listed, so telling of it again adds no row. Op 8 is new and makes the count 2.
  await announce(failure(7));
  await announce(failure(8, { kind: 'set_starred', status: 'dead' }));
  assert.match(banner(), /^2 changes.*Starring a message didn't apply — the message no longer exists on the server\./);

  const dismiss = () => act(async () => void fireEvent.click(screen.getAllByText('Dismiss')[0]!));
  // The second click comes while the first acknowledgement is still waiting, so the bridge is
  // asked just once.
  await dismiss();
  await dismiss();
  assert.deepEqual(
    dismissals.map(({ args }) => args),
    [['acc-1', 7]],
  );
  // A refusal keeps the row and shows its reason. The next click then asks again, as
  // `dismissals[1]`, and its success leaves only op 8.
  await act(async () => dismissals[0]!.answer({ ok: false, error: 'dismiss offline op: unknown op 7' }));
  assert.match(banner(), /unknown op 7/);
  await dismiss();
  await act(async () => dismissals[1]!.answer({ ok: true }));
  assert.match(banner(), /^1 change /);
});

test('a list that can’t be read is never taken for an empty one', async () => {
  const { store, reads, answer, announce, tell } = open();
  render(<OfflineOpsBanner store={store} />);
  const banner = () => screen.queryByRole('status')?.textContent ?? '';
  await answer(UNREADABLE);
  assert.equal(banner(), "Couldn't check for unapplied changes engine unavailableTry again");

  // The first sign of life asks again, once.
  await announce(failure(9));
  await tell(SOMETHING);
  assert.equal(reads.length, 2);
  // The second failure does not renew the right to read unasked, so the count stays at 2. Row 9
  // survives, because a failed read leaves the rows as they are.
  await answer(UNREADABLE);
  await tell(SOMETHING);
  assert.equal(reads.length, 2);
  assert.match(banner(), /^1 change.*This list may be incomplete/);

  await act(async () => void fireEvent.click(screen.getByText('Try again')));
  // Row 9 was told before this third read began, so an empty list that was read successfully
  // removes it.
  await answer(listing());
  assert.equal(banner(), '');
  await tell(SOMETHING);
  assert.equal(reads.length, 3);
  // The good answer has renewed the one unasked read: this refresh is read 4, and the event after
  // its failure starts read 5.
  void store.refresh();
  await answer(UNREADABLE);
  await tell(SOMETHING);
  assert.equal(reads.length, 5);
});

test('without an engine nothing can have failed, unless one has spoken', async () => {
  const { store, answer, announce } = open();
  await answer(NO_ENGINE);
  assert.equal(store.getSnapshot().status, 'inert');
  await announce(failure(1));
  assert.equal(store.getSnapshot().status, 'ready');

  // Here the event overtakes the first read. The row it brought shows that there is an engine, so
  // the late `no_engine` ends in `ready` instead of `inert`.
  const early = open();
  await early.announce(failure(1));
  await early.answer(NO_ENGINE);
  assert.deepEqual([early.store.getSnapshot().status, early.ids()], ['ready', [1]]);
});

test('a new reading keeps what is under way and what is newer than itself', async () => {
  const { store, dismissals, answer, announce, ids } = open();
  await answer(listing(7, 8));
  void store.dismiss(7);
  void store.refresh();
  await announce(failure(9));
  // The empty list drops only row 8. Row 7 stays because its acknowledgement is under way, and row
  // 9 because it was told after this read began.
  await answer(listing());
  assert.deepEqual(ids(), [7, 9]);
  await act(async () => dismissals[0]!.answer({ ok: true }));
  assert.deepEqual(ids(), [9]);

  const closed = open();
  const before = closed.store.getSnapshot();
  closed.store.dispose();
  await closed.answer(listing(1));
  // Compares identity, not content: an answer after `dispose` must not publish even an equal
  // snapshot.
  assert.equal(closed.store.getSnapshot(), before);
});
