// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, render } from '@testing-library/react';
import { afterEach, test } from 'vitest';
import { IPC } from '../../../bridge/channels.ts';
import { commandBar } from '../commandBar/commandBarStore.ts';
import { createMailboxState } from '../mailbox/mailboxState.ts';
import { installTestBridge } from '../testBridge.ts';
import { UiStatePosts } from './UiStatePosts.tsx';

afterEach(cleanup);

test('what the user looks at is posted when it changes, a layer when it opens and closes, and no word of a letter', () => {
  let posts: object[] = [];
  installTestBridge({ [IPC.diagUiState]: (post: object) => posts.push(post) });
  // Empties the list first, so that it returns just what this one change caused. `act` runs the
  // effects before it returns. The bridge stub reads the variable `posts` at each call and so
  // fills the new array.
  const told = (change: () => void) => {
    posts = [];
    act(change);
    return posts;
  };
  const mailbox = createMailboxState();
  const view = (route: string, settings = false) => (
    <UiStatePosts route={route} activeAccountId="ada" accountCount={2} layers={{ settings }} mailbox={mailbox} />
  );
  // Changed in place as the test goes on: the thread that is set below is still expected in the
  // last post.
  const state = {
    route: 'classic',
    selectedAccountId: 'ada',
    selectedFolder: null,
    selectedThreadId: null as string | null,
    accountCount: 2,
    theme: 'light',
  };
  const { rerender } = render(view('classic'));
  assert.deepEqual(posts, [state]);
  state.selectedThreadId = 't1';
  const thread = { threadId: 't1', accountId: 'ada', subject: 'Secret', isByUser: true };
  assert.deepEqual(
    told(() => mailbox.open(thread)),
    [state],
  );
  // A search touches none of the posted fields, so the serialised state stays the same and nothing
  // is sent.
  assert.deepEqual(
    told(() => mailbox.search('secret')),
    [],
  );
  assert.deepEqual(
    told(() => rerender(view('classic', true))),
    [{ overlay: 'settings' }],
  );
  // The old overlay is taken back before the new one is told. Settings stay open beneath the
  // command bar and are told again once it closes.
  assert.deepEqual(told(commandBar.open), [{ overlay: null }, { overlay: 'command-bar' }]);
  assert.deepEqual(told(commandBar.close), [{ overlay: null }, { overlay: 'settings' }]);
  assert.deepEqual(
    told(() => rerender(view('accounts'))),
    [{ overlay: null }, { ...state, route: 'accounts' }],
  );
});
