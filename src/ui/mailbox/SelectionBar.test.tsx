// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, configure, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { afterEach, test } from 'vitest';
import { IPC } from '../../../bridge/channels.ts';
import type { ExecuteTaskCommand } from '../../../bridge/gates.ts';
import type { ThreadHeader } from '../../engine/mail.ts';
import { exampleHeader } from '../../data/search/exampleHeader.ts';
import { getBridge } from '../bridge/bridge.ts';
import { installTestBridge } from '../testBridge.ts';
import { createMailbox, type Mailbox } from './mailbox.ts';
import { SelectionBar } from './SelectionBar.tsx';
import { threadRowFromHeader, type ThreadRowVM } from '../message/viewModels.ts';

// A busy computer draws late.
configure({ asyncUtilTimeout: 10_000 });

// The queries search the whole document, so what one test drew would be found by the next.
afterEach(cleanup);

/** Below a list that has loaded these rows of 500. */
function draw(mailbox: Mailbox, rows: readonly ThreadRowVM[]): void {
  // The store and the prop get the same rows, so whoever reads either sees the same list. With two
  // rows and a total of 500, the folder is larger than what is loaded.
  mailbox.listed.set({ rows, shown: rows, statusByAccount: {} });
  render(
    <SelectionBar
      mailbox={mailbox}
      rows={rows}
      accountIds={['a']}
      trees={{ byAccount: {}, status: 'loaded', statusByAccount: {}, countsFailedAccountIds: [], refresh() {} }}
      query={{}}
      total={500}
      onAction={() => {}}
      gmailShortcuts
    />,
  );
}

// Listing the folder fails, so only the two loaded conversations of 500 are at hand. The first
// round cancels and the second agrees. Sent tasks are counted over both rounds, so exactly two of
// them show that cancelling sent nothing.
test('where only a part of a folder can be loaded, its user decides whether that part is marked read', async () => {
  installTestBridge({
    [IPC.listThreads]: () => Promise.reject(new Error('busy')),
    // Gives each conversation one unread message, named after it: t has m-t. That is where the ids
    // expected at the end come from.
    [IPC.threadRefs]: ({ threadIds }: { threadIds: string[] }) =>
      threadIds.map((threadId) => ({
        threadId,
        messages: [{ messageId: `m-${threadId}`, unread: true, starred: false, labels: ['inbox'], date: '' }],
      })),
  });
  const sent: ExecuteTaskCommand['task'][] = [];
  // Takes the place of sending: it records each task and accepts it.
  const mailbox = createMailbox(getBridge().live, async ({ request_id, task }) => {
    sent.push(task);
    return { accepted: true, requestId: request_id };
  });
  const rows = ['t', 'u'].map((id) => ({ ...threadRowFromHeader(exampleHeader(id)), accountId: 'a' }));
  draw(mailbox, rows);
  const markAll = async (answer: string) => {
    // The bar draws nothing without a selection, so each round has to begin with one.
    act(() => mailbox.list.selectAll(['t']));
    fireEvent.click(screen.getByLabelText('More actions'));
    fireEvent.click(await screen.findByText('Mark all 500 in folder read'));
    await screen.findByText('Only 2 of 500 conversations could be loaded');
    fireEvent.click(screen.getByText(answer));
  };
  await markAll('Cancel');
  await markAll('Mark 2 read');
  // The tasks are sent some time after the click, so the test waits for their number before it
  // compares them.
  await waitFor(() => assert.equal(sent.length, 2));
  assert.deepEqual(
    sent,
    ['m-t', 'm-u'].map((message_id) => ({ op: 'set_unread', message_id, unread: false })),
  );
});

// The pages are held back by hand. The whole folder is asked for, another selection takes the
// place of the first, and only then do the pages arrive. The late answer must leave u selected and
// nothing else.
test('a folder that is still being read selects nothing in the list that has taken its place', async () => {
  const { promise: pages, resolve: arrive } = Promise.withResolvers<ThreadHeader[]>();
  installTestBridge({
    [IPC.listThreads]: () => pages,
    [IPC.threadIdsMatching]: () => ({ total: 9, threadIds: ['x'] }),
  });
  const mailbox = createMailbox(getBridge().live);
  const { list } = mailbox;
  draw(
    mailbox,
    ['t', 'u'].map((id) => threadRowFromHeader(exampleHeader(id))),
  );
  act(() => list.selectAll(['t']));
  fireEvent.click(await screen.findByText('Select all 500 in folder'));
  act(() => list.reset());
  act(() => list.selectAll(['u']));
  // An asynchronous act lets the handlers of the promise run before the check. Otherwise the check
  // could pass merely because the answer had not been handled yet.
  await act(async () => arrive([exampleHeader('t')]));
  assert.deepEqual([...list.snapshot().selected], ['u']);

  // The same change of selection, now with the question for a folder open. The new selection must
  // not bring that question back.
  act(() => list.ask('folder'));
  act(() => list.reset());
  act(() => list.selectAll(['u']));
  assert.equal(screen.queryByLabelText('Folder name'), null, 'a question ends with its selection');
});
