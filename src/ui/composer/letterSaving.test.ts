/*
 * Drives a whole composer session against a test post and a fake clock, to check where a letter's
 * copies lie once saves fail, succeed or become needless. Each test begins a session, writes a
 * subject, moves the clock past the pauses and compares what the session shows with what the post
 * holds.
 */
import assert from 'node:assert/strict';
import { afterEach, beforeEach, test, vi } from 'vitest';
import { createComposerSession } from './composerSession.ts';
import { accountOf, createTestPost, factsOf } from './testPost.ts';

// Saving reads Date.now() as well as setting timers, so both must move together.
beforeEach(() => void vi.useFakeTimers({ now: Date.UTC(2030, 0, 7) }));
afterEach(() => void vi.useRealTimers());

function begin(accountId = 'ann') {
  const post = createTestPost();
  const session = createComposerSession(
    {
      ...post.portsOf('window', () => {}),
      sanitize: (html) => html,
      writerId: 'window',
      onDirty: () => {},
      onRenamed: () => {},
      onClosed: () => {},
    },
    { mode: { kind: 'new' }, draftId: 'one', accountId },
    factsOf(
      accountOf('ann', 'ann@home.example'),
      accountOf('work', 'ann@work.example'),
      accountOf('platform:7', 'ann@cloud.example'),
    ),
  );
  return { post, session };
}

test('a letter that went to another mailbox and lost all its words leaves no draft in the first one', async () => {
  const { post, session } = begin();
  session.writeSubject('Never mind');
  // Past the 8000 ms after which the mailbox gets its first copy.
  await vi.advanceTimersByTimeAsync(9000);
  assert.deepEqual(post.draftsIn('ann'), ['Never mind']);
  // The move only queues the discard of the first draft, which normally waits for a save in the
  // new mailbox. Closing a blank letter must carry it out without one.
  session.chooseSender('work', 'ann@work.example');
  session.writeSubject('');
  void session.close();
  await vi.advanceTimersByTimeAsync(500);
  assert.deepEqual([session.snapshot().ending, post.saved.size, post.kept.size], [{ kind: 'closed' }, 0, 0]);
});

for (const accountId of ['ann', 'platform:7']) {
  test(`what a full disk did not take is saved by itself once there is room, for ${accountId}`, async () => {
    const { post, session } = begin(accountId);
    const shown = () => [session.snapshot().saveState, session.snapshot().saveFailure];
    post.refusals = { keep: true, save: 'database or disk is full' };
    session.writeSubject('Tide');
    await vi.advanceTimersByTimeAsync(60_000);
    const reason =
      accountId === 'ann'
        ? 'database or disk is full. It could not be kept on this computer either'
        : 'this computer could not write it to its disk';
    assert.deepEqual(shown(), ['failed', reason]);
    const { length: tries } = post.tasks;
    // Saves fall at about 8, 13, 23 and 43 seconds; the next would come at 83.
    assert.ok(tries <= 5, 'the pauses grow');
    post.refusals = {};
    await vi.advanceTimersByTimeAsync(60_000);
    assert.deepEqual(shown(), [accountId === 'ann' ? 'saved' : 'journaled', null]);
    assert.equal(post.kept.get('one')?.subject, 'Tide');
  });
}

test('what a provider has refused is not sent there again by itself', async () => {
  const { post, session } = begin();
  post.refusals = { save: 'provider rejected the request: Graph HTTP 400 (too long)' };
  session.writeSubject('Tide');
  // Long enough for several retries, had the refusal not counted as lasting.
  await vi.advanceTimersByTimeAsync(300_000);
  assert.deepEqual(post.tasks, ['save_draft']);
  // The reason ends there because the copy on this computer was kept.
  assert.match(session.snapshot().saveFailure!, /400 \(too long\)$/);
});
