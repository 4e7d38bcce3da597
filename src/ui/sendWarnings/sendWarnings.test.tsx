// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, test, vi } from 'vitest';
import type { ListUnfiledSendsResult, UnfiledSendRow } from '../../data/sendJournal.ts';
import type { EngineEvent } from '../../engine/events.ts';
import { SendWarningsBanner } from './SendWarningsBanner.tsx';
import { createSendWarningsStore } from './sendWarningsStore.ts';

afterEach(cleanup);

/**
 * The headings asserted below rest on these words: the first counts as a refused recipient, the
 * second as a missing copy.
 */
const REFUSED = 'di@x.example: the mail server REJECTED a recipient, who did not receive the message';
const UNFILED = 'message WAS SENT; post-send bookkeeping failed: APPEND refused';
const rowOf = (draftId: string, change: Partial<UnfiledSendRow> = {}): UnfiledSendRow => ({
  accountId: 'acc:a',
  draftId,
  messageIdHeader: `<${draftId}>`,
  submittedAt: '2020-01-07T00:00:00Z',
  phase: 'unconfirmed',
  ...change,
});
const journalOf = (...rows: UnfiledSendRow[]): ListUnfiledSendsResult => ({
  ok: true,
  rows,
  retainedAfterFiling: [],
  resendFailures: [],
});

/**
 * Puts a store over a bridge made by hand: a test swaps `world.journal` to change what the next
 * read finds, and `reads` counts the reads. `push` holds the store's callback, so events go in
 * through `tell`.
 */
async function open(first: ListUnfiledSendsResult) {
  let push: (event: EngineEvent) => void = () => {};
  const world = { journal: first, reads: 0 };
  const store = createSendWarningsStore({
    onEngineEvent(callback) {
      push = callback;
      return () => {};
    },
    async listUnfiledSends() {
      world.reads++;
      return world.journal;
    },
  });
  render(<SendWarningsBanner store={store} />);
  // Lets the first read finish and be drawn before a test looks.
  await act(async () => {});
  const tell = (event: object) => act(async () => push(event as EngineEvent));
  const warn = (request_id: number, ...warnings: unknown[]) =>
    tell({ event: 'send_warnings', request_id, account_id: 'acc:a', warnings });
  // Gives back `world` itself and not a copy, so assigning `journal` later still reaches
  // `listUnfiledSends`.
  return Object.assign(world, { tell, warn, text: () => screen.queryByRole('status')?.textContent ?? '' });
}

test('a refused recipient is never told as a missing copy, and nothing offers to send again', async () => {
  const { tell, warn, text } = await open(journalOf());
  // Neither an empty list nor a warning that is no text makes a row.
  await warn(1);
  await warn(1, 7);
  assert.equal(text(), '');
  await warn(1, REFUSED);
  // The same warning again for request 1 stays one message, or the heading would speak of 2.
  await warn(1, REFUSED);
  assert.match(text(), /^A message you sent did not reach every recipient.*REJECTED/);
  assert.doesNotMatch(text(), /missing from Sent/);
  await tell({ event: 'send_warnings', request_id: 2, account_id: 'acc:a', warnings: [UNFILED], subject: 'Boats' });
  assert.match(text(), /“Boats”message WAS SENT; post-send/);
  assert.match(text(), /^2 messages you sent need your attention/);
  const buttons = screen.getAllByRole('button');
  assert.deepEqual(
    buttons.map(({ textContent }) => textContent),
    ['Dismiss', 'Dismiss'],
  );
  // Takes away the refusal of request 1. Only the missing copy is left, so the heading is no
  // longer mixed.
  fireEvent.click(buttons[0]!);
  assert.match(text(), /^A message you sent may be missing from Sent/);
});

test('what the journal knows is told by what it is, once it is settled and until it is put away', async () => {
  const world = await open(journalOf(rowOf('one', { inFlight: true })));
  const { tell, text } = world;
  await tell({ event: 'sync_status', account_id: 'b', state: { state: 'idle' } });
  // Read once at the start and once for the idle sync; a letter still in flight is not told.
  assert.deepEqual([text(), world.reads], ['', 2]);
  world.journal = journalOf(rowOf('one'), rowOf('two', { phase: 'accepted' }));
  await tell({ event: 'task_result', request_id: 1, ok: false, error: '' });
  assert.match(text(), /may not have been delivered.*was sent .*Its copy for the Sent folder is still waiting/);
  fireEvent.click(document.querySelector('[data-draft-id=one] button')!);
  world.journal = { ok: false, reason: 'read_failed', error: 'database is locked' };
  await tell({ event: 'sync_status', account_id: 'b', state: { state: 'idle' } });
  // A failed read adds its error but keeps `two` from the read before.
  assert.match(text(), /could not be read: database is locked.*was sent/);
  // `one` is still in the journal but was dismissed, so a successful read must not bring it back.
  world.journal = journalOf(rowOf('one'));
  fireEvent.click(screen.getByRole('button', { name: 'Try again' }));
  await act(async () => {});
  assert.equal(text(), '');
  world.journal = journalOf();
  await tell({ event: 'sync_status', account_id: 'b', state: { state: 'idle' } });
  // Keeps the number as it is now, since `world.reads` goes on counting.
  const { reads } = world;
  await tell({ event: 'task_result', request_id: 1, ok: true, error: null });
  assert.equal(world.reads, reads, 'there is nothing to look for');
});

test('a journal that can be read again is no longer called unreadable', async () => {
  // Set before `open`, so that the timers of the store are faked too; no event follows, and time
  // alone has to bring the next read.
  vi.useFakeTimers();
  try {
    const world = await open({ ok: false, reason: 'read_failed', error: 'The local copy can’t be read.' });
    assert.match(world.text(), /could not be read/);
    world.journal = journalOf();
    await act(() => vi.advanceTimersByTimeAsync(20_000));
    assert.equal(world.text(), '');
  } finally {
    vi.useRealTimers();
  }
});
