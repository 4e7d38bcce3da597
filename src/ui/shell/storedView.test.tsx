// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, test } from 'vitest';
import type { ViewKind } from '../../../bridge/appearance.ts';
import { IPC } from '../../../bridge/channels.ts';
import { wireSummaryToUi } from '../accountsHub/accountRecord.ts';
import { useAccounts } from '../accountsHub/accountsHub.ts';
import { installTestBridge } from '../testBridge.ts';
import { createMailPeek } from './mailPeek.ts';
import { useStoredView } from './storedView.ts';

afterEach(cleanup);

const accounts = ['ada', 'bob', 'cy'].map((id) =>
  wireSummaryToUi({ account_id: id, email: `${id}@x.example`, display_name: id }),
);
const accountStore = { getAccounts: () => accounts, subscribe: () => () => {} };

/** A window on what the last one has stored. */
async function openWindow(views: Record<string, ViewKind>) {
  // Both handlers work on the object passed in, so a later window given the same one reads what
  // the earlier wrote; a mailbox without an entry gets the caller's fallback.
  installTestBridge({
    [IPC.getActiveView]: (accountId: string, fallback: ViewKind) => views[accountId] ?? fallback,
    [IPC.setActiveView]: (accountId: string, view: ViewKind) => void (views[accountId] = view),
  });
  const peek = createMailPeek();
  const { result, unmount } = renderHook(() => {
    const hub = useAccounts({ store: accountStore, prefsBridge: null });
    useStoredView({ peek, toView: peek.open }, hub, 'over');
    return hub;
  });
  // Lets the stored views be read and the Digest open before anything is asserted.
  await act(async () => {});
  return {
    peek,
    choose: (accountId: string) => act(async () => result.current.setActiveAccount(accountId)),
    shown: () => [result.current.activeAccountId, peek.snapshot()],
    close: () => act(async () => unmount()),
  };
}

test('the Digest comes back for the mailbox that it was last open for, until it is closed', async () => {
  // Two mailboxes are noted: bob comes first in the list and wins, and cy is set back to
  // 'classic'.
  const views: Record<string, ViewKind> = { bob: 'cockpit', cy: 'cockpit' };
  const first = await openWindow(views);
  assert.deepEqual(first.shown(), ['bob', 'digest']);
  // With the Digest still open the note moves along: bob becomes 'classic' and cy 'cockpit', which
  // the second window finds.
  await first.choose('cy');
  await first.close();

  const second = await openWindow(views);
  assert.deepEqual(second.shown(), ['cy', 'digest']);
  // Another view over the mail leaves cy's note as it is; only the close after it, when no view is
  // left, writes 'classic'.
  await act(async () => second.peek.open('calendar'));
  await act(async () => second.peek.close());
  await second.close();

  const third = await openWindow(views);
  // No mailbox is noted any more, so nothing opens and the first account stays active.
  assert.deepEqual(third.shown(), ['ada', null]);
});
