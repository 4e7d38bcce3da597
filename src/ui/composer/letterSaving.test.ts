import assert from 'node:assert/strict';
import { afterEach, beforeEach, test, vi } from 'vitest';
import { createComposerSession } from './composerSession.ts';
import { accountOf, createTestPost, factsOf } from './testPost.ts';

beforeEach(() => void vi.useFakeTimers({ now: Date.UTC(2030, 0, 7) }));
afterEach(() => void vi.useRealTimers());

test('a letter that went to another mailbox and lost all its words leaves no draft in the first one', async () => {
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
    { mode: { kind: 'new' }, draftId: 'one', accountId: 'ann' },
    factsOf(accountOf('ann', 'ann@home.example'), accountOf('work', 'ann@work.example')),
  );
  session.writeSubject('Never mind');
  await vi.advanceTimersByTimeAsync(9000);
  assert.deepEqual(post.draftsIn('ann'), ['Never mind']);
  session.chooseSender('work', 'ann@work.example');
  session.writeSubject('');
  void session.close();
  await vi.advanceTimersByTimeAsync(500);
  assert.deepEqual([session.snapshot().ending, post.saved.size, post.kept.size], [{ kind: 'closed' }, 0, 0]);
});
