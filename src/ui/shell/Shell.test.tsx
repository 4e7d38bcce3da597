// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, configure, fireEvent, render, screen, waitFor, within } from '@testing-library/react';
import { afterEach, test, vi } from 'vitest';
import { AUTH_IPC, IPC } from '../../../bridge/channels.ts';
import type { EngineEvent, SyncState } from '../../engine/events.ts';
import {
  engineStoppedMessage,
  sidecarUnavailableMessage,
  storeKeyUnavailableMessage,
  storeTooNewMessage,
} from '../../engine/notices.ts';
import { wantedEvent } from '../calendar/wantedEvent.ts';
import { requestCompose } from '../composer/composeBus.ts';
import { typedAhead } from '../composer/typedAhead.ts';
import { navBus } from '../commandBar/navBus.ts';
import { mailboxOfPage } from '../mailbox/mailbox.ts';
import { installTestBridge } from '../testBridge.ts';
import { toasts } from '../toast/toasts.ts';
import { unreadMail } from './loadedHeaders.ts';
import { Shell } from './Shell.tsx';

/**
 * The factory of vi.mock runs before the plain constants of this module are set, so the counter it
 * uses has to be made by vi.hoisted.
 */
const mailDrawn = vi.hoisted(() => vi.fn<() => void>());
// The rest of the module passes through as it is. The real ClassicView is called as a function
// instead of being drawn as an element, so its hooks belong to Counted and one drawing of the mail
// is one call of mailDrawn.
vi.mock(import('../mailbox/ClassicView.tsx'), async (original) => {
  const { ClassicView, ...rest } = await original();
  const Counted: typeof ClassicView = (props) => {
    mailDrawn();
    return ClassicView(props);
  };
  return { ...rest, ClassicView: Counted };
});

// A busy computer draws late.
configure({ asyncUtilTimeout: 10_000 });

// The toasts live in a store outside React, so unmounting the window does not take them along, and
// the next test would find them in its snapshot.
afterEach(() => {
  cleanup();
  toasts.clear();
});

const row = (name: string) => ({
  account_id: name,
  email: `${name}@x.example`,
  display_name: name,
  source: 'local',
});

/**
 * The one file the attachment listing answers with. Its threadId 'plans' and messageId 'second'
 * are what the mailbox must have open once the source message was chosen.
 */
const PLAN = {
  accountId: 'ada',
  threadId: 'plans',
  messageId: 'second',
  attachmentId: '2',
  filename: 'plan.pdf',
  mimeType: 'application/pdf',
  sizeBytes: 1,
  subject: 'Plans',
  fromEmail: 'bob@x.example',
  fromName: null,
  dateMs: 0,
};

/**
 * Draws the window over a bridge with canned answers and walks through the account menu to the
 * mailboxes, so a test starts there and not at the mail. One that needs the mail presses Ctrl+2
 * first. A test that passes its own removal promise decides when accountsRemove goes on, and with
 * what answer.
 */
async function openShell(names: string[], removal: Promise<object> = Promise.resolve({ ok: true })) {
  // Reassigned by accountsRemove, so a later accountsList no longer has the removed mailbox.
  let rows = names.map(row);
  const { push } = installTestBridge({
    [IPC.accountsList]: () => ({ accounts: rows }),
    [IPC.accountsGetDisplayNameOverrides]: () => ({}),
    [IPC.countThreads]: () => 7,
    [IPC.offlineOpsList]: () => ({ ok: true, ops: [] }),
    [IPC.listUnfiledSends]: () => ({ ok: false, reason: 'no_local_store', error: '' }),
    [IPC.exportListAttachments]: () => ({ ok: true, items: [PLAN], nextCursor: null }),
    [IPC.getThread]: ({ threadId }: { threadId: string }) => ({
      thread_id: threadId,
      account_id: 'ada',
      participants: [],
      labels: [],
      unread_count: 0,
    }),
    // Nothing happens until the removal promise settles. Then the row goes and the 'removed' event
    // is pushed before the answer returns, also when that answer is a failure: a mailbox can be
    // gone from the list while something of it was left behind.
    async [IPC.accountsRemove](name: string) {
      const answer = await removal;
      rows = rows.filter(({ account_id }) => account_id !== name);
      push(IPC.engineEvent, { event: 'account_state', account_id: name, state: { state: 'removed' } });
      return answer;
    },
  });
  render(<Shell platform="linux" />);
  await waitFor(() => assert.ok(screen.queryByLabelText(/^Account: /)));
  // Has to be checked before the clicks below, which take the keyboard away from the list.
  assert.ok(document.activeElement?.matches('[role="listbox"]'), 'the keyboard begins elsewhere than in the list');
  fireEvent.click(screen.getByLabelText(/^Account: /));
  fireEvent.click(await screen.findByText('Manage mailboxes'));
  await screen.findByText('Mailboxes');
  // The push is wrapped in act, so React has drawn its effects by the time this returns, and a
  // test can read healths() on the next line without waiting.
  const emit = (event: EngineEvent) => act(() => push(IPC.engineEvent, event));
  return {
    emit,
    report: (account_id: string, state: SyncState) => emit({ event: 'sync_status', account_id, state }),
    /** What the main process says of the Tavren session. */
    tellLapse: (lapse: object | null) => act(() => push(AUTH_IPC.tavrenSessionLapseEvent, lapse)),
    // Stands for a click on a system notification, which reaches the window as a mailNavigate
    // message with the conversation and its mailbox.
    clickBanner: (thread_id: string, account_id: string) =>
      act(() => push(IPC.mailNavigate, { thread_id, account_id })),
  };
}

/**
 * Names the focused element by its aria-label, or by its text where it has none: a labelled button
 * gives 'Edit bob', an element without a label gives its words.
 */
const focused = () => document.activeElement?.ariaLabel ?? document.activeElement?.textContent;
/**
 * One entry for each status line, in page order. A mailbox without such a line is absent from the
 * result, not listed as unknown: with ada, bob and cleo open and cleo unreported, there are two
 * entries.
 */
const healths = () =>
  [...document.querySelectorAll<HTMLElement>('.tavren-status')].map((line) => line.dataset['health']);

// No key for the mail is pressed here, so both texts must appear while the mailboxes are shown:
// one in the window, a shorter one in the account menu. A lapse of null means that the trouble is
// over, and the line in the menu has to go.
test('the window tells what becomes of the Tavren session also while no mail is shown', async () => {
  const { tellLapse } = await openShell(['ada']);
  tellLapse({ rail: 'password', reason: 'renewal_unreachable', retrying: true });
  await screen.findByText("Signed in to Tavren, but can't reach it — retrying");
  fireEvent.click(screen.getByLabelText(/^Account: /));
  await screen.findByText('Can’t be reached — retrying');
  tellLapse(null);
  await waitFor(() => assert.equal(screen.queryByText('Can’t be reached — retrying'), null));
});

test('the mail is as it was left when another place has covered it', async () => {
  await openShell(['ada']);
  const { state } = mailboxOfPage();
  act(() => navBus.openSearch('lantern'));
  assert.equal(state.snapshot().term, 'lantern');
  // The search is emptied by hand after it was asked for through navBus. If coming back to the
  // mail carried out the old request once more, the term would be 'lantern' again and the last
  // assertion would fail.
  act(() => state.search(''));
  fireEvent.click(screen.getByLabelText(/^Account: /));
  fireEvent.click(await screen.findByText('Manage mailboxes'));
  // The list has to be out of the page before Ctrl+2 is pressed, otherwise the search for it below
  // would find the old one and prove nothing about the return.
  await waitFor(() => assert.ok(!screen.queryByLabelText('Message list')));
  act(() => void fireEvent.keyDown(document.body, { key: '2', ctrlKey: true }));
  await screen.findByLabelText('Message list');
  assert.equal(state.snapshot().term, '');
});

test('the files of all mailboxes lie over the mail, which is as it was below them, and lead to their message', async () => {
  // jsdom lays nothing out and gives every element a clientHeight of 0. With 600, code that
  // measures its room has a height to fill with rows.
  vi.spyOn(Element.prototype, 'clientHeight', 'get').mockReturnValue(600);
  await openShell(['ada']);
  act(() => void fireEvent.keyDown(document.body, { key: '2', ctrlKey: true }));
  // Kept in a variable and clicked a second time after the layer has closed. That works because
  // the mail below stays mounted and the button remains the same element.
  const entry = (await screen.findByText('Attachments')).closest('button')!;
  act(() => entry.focus());
  fireEvent.click(entry);
  await screen.findByRole('option', { name: /^plan\.pdf/ });
  // The mail is still in the page, but inside an inert element, so neither keys nor clicks reach
  // it while the files lie over it.
  assert.ok(screen.getByLabelText('Message list').closest('[inert]'));
  act(() => void fireEvent.keyDown(document.activeElement!, { key: 'Escape' }));
  // The mailboxes lay over the list in so small a window, and went when something was chosen there.
  assert.deepEqual([document.querySelector('.tavren-peek') === null, focused()], [true, 'Inbox']);

  fireEvent.click(entry);
  fireEvent.click(await screen.findByTitle('Open source message'));
  const { state } = mailboxOfPage();
  await waitFor(() => assert.equal(state.snapshot().open?.messageId, 'second'));
  assert.deepEqual([state.snapshot().open?.threadId, document.querySelector('.tavren-peek') === null], ['plans', true]);
  assert.ok(document.activeElement?.closest('.reading-pane'), 'keys act on what was opened');
  vi.restoreAllMocks();
  // The mailbox state belongs to the page and not to the drawn window, so a message left open
  // would still be open in the next test.
  act(() => state.close());
});

test('a view that comes or goes over the mail does not draw it anew', async () => {
  await openShell(['ada']);
  // The target is looked up at each press, because a view that opens or closes moves the focus.
  const press = (key: string) => act(() => void fireEvent.keyDown(document.activeElement!, { key, ctrlKey: true }));
  press('2');
  await screen.findByLabelText('Message list');
  // Drawings up to here belong to opening the mail. Those counted from now on could come only from
  // the three key presses below, and there must be none.
  mailDrawn.mockClear();
  // Each entry is read right after its key: 4 lays the calendar over the mail, 5 puts the
  // attachments in its place, and 2 takes the layer away, which leaves undefined.
  const shown = ['4', '5', '2'].map((key) => {
    press(key);
    return document.querySelector<HTMLElement>('.tavren-peek')?.dataset['peek'];
  });
  assert.deepEqual([shown, mailDrawn.mock.calls.length], [['calendar', 'attachments', undefined], 0]);
});

test('whoever opens the calendar by its key begins an event there, also right after words that came to nothing', async () => {
  await openShell(['ada']);
  const press = (key: string, ctrlKey = false) =>
    act(() => void fireEvent.keyDown(document.activeElement!, { key, ctrlKey }));
  press('2', true);
  await screen.findByLabelText('Message list');
  // Sets up the words that came to nothing: typing is interrupted and a stray x follows. The n
  // pressed after Ctrl+4 must still count as a wish for an event and not as more of that text.
  typedAhead.interrupt();
  press('x');
  press('4', true);
  press('n');
  assert.notEqual(wantedEvent.snapshot(), null);
  typedAhead.goElsewhere();
});

test('from the middle of a letter the keyboard finds to the list, and back', async () => {
  await openShell(['ada']);
  act(() => void fireEvent.keyDown(document.body, { key: '2', ctrlKey: true }));
  await screen.findByLabelText('Message list');
  act(() => void requestCompose({ kind: 'new' }));
  const text = await screen.findByLabelText('Message body');
  act(() => text.focus());
  // Two ways lead back from the list to the letter, w and Escape. Each round begins in the letter,
  // so the second also shows that the first brought the keyboard back properly.
  for (const key of ['w', 'Escape']) {
    act(() => void fireEvent.keyDown(text, { key: '2', ctrlKey: true }));
    assert.equal(focused(), 'Inbox');
    act(() => void fireEvent.keyDown(document.activeElement!, { key }));
    assert.equal(focused(), 'Message body');
  }
  // A look at another place is no reason to leave the letter.
  for (const key of ['5', '2']) act(() => void fireEvent.keyDown(document.activeElement!, { key, ctrlKey: true }));
  // With the attachments open, Ctrl+2 takes them away and returns the keyboard to the letter. In
  // the loop above nothing lay over the mail, and the same key went to the list.
  assert.equal(focused(), 'Message body');
});

test('the notice of a fault leads to the mailbox that has it', async () => {
  const { report } = await openShell(['ada', 'bob']);
  act(() => void fireEvent.keyDown(document.body, { key: '2', ctrlKey: true }));
  const list = await screen.findByLabelText('Message list');
  report('ada', { state: 'idle' });
  report('bob', { state: 'error', message: 'provider rejected the request: mailbox not understood' });
  // It comes at the foot of the list, where nothing moves for it.
  fireEvent.click(within(list).getByText('Open account settings'));
  // The faulty mailbox is the second of two, so a link that merely led to the first one would be
  // noticed.
  assert.equal(focused(), 'Edit bob');
});

test('no mailbox looks connected once the engine has stopped for good', async () => {
  const { emit, report } = await openShell(['ada', 'bob', 'cleo']);
  report('bob', { state: 'error', message: 'authentication failed' });
  for (const message of [
    engineStoppedMessage(9),
    storeKeyUnavailableMessage('key-missing'),
    sidecarUnavailableMessage('missing', ''),
    storeTooNewMessage(),
  ]) {
    // Brings ada back to connected before each of the four messages, so that every one of them has
    // to cause the change to unconfirmed itself. The failure of bob is already known and must
    // outlast them all.
    report('ada', { state: 'idle' });
    assert.deepEqual(healths(), ['connected', 'auth_expired']);
    emit({ event: 'error', message });
    assert.deepEqual(healths(), ['unconfirmed', 'auth_expired']);
  }
});

async function remove(name: string) {
  const opener = screen.getByRole('button', { name: `Remove ${name}` });
  // fireEvent.click does not move the focus as a real click would. Without this line the question
  // would have no opener to give the keyboard back to when it is closed.
  opener.focus();
  fireEvent.click(opener);
  fireEvent.click(await screen.findByText('Remove'));
}

test('a slow removal is shown as one when its question is closed, and what it leaves is told without its mailbox', async () => {
  // Leaves the removal pending until the test resolves it, which gives time to close the question
  // in between.
  const removal = Promise.withResolvers<object>();
  const { report } = await openShell(['ada', 'bob'], removal.promise);
  report('ada', { state: 'idle' });
  await remove('ada');
  fireEvent.click(await screen.findByText('Close'));
  assert.equal(screen.getByRole('status').textContent, 'Removing…');
  // While the removal runs no status line is shown, although ada was reported idle before, and the
  // keyboard is back on the button that asked the question.
  assert.deepEqual([healths(), focused()], [[], 'Remove ada']);

  removal.resolve({ ok: false, error: 'Its mail is still here.' });
  await waitFor(() =>
    assert.deepEqual(
      toasts.snapshot().map(({ message }) => message),
      ['ada: Its mail is still here.'],
    ),
  );
  // The text has to match as a whole, so the toast that begins with 'ada: ' does not count, but a
  // row still named ada would.
  assert.equal(screen.queryByText('ada'), null);
});

test('the keyboard stays with the list when a mailbox is removed, and with what follows the last one', async () => {
  await openShell(['ada', 'bob']);
  await remove('ada');
  await waitFor(() => assert.equal(focused(), 'Mailboxes'));
  // Leaves traces of the mail behind: three unread messages and a search. Once the last mailbox
  // has gone they must be back at 0 and at no term.
  act(() => {
    unreadMail.set(3);
    mailboxOfPage().state.search('boats');
  });
  await remove('bob');
  await waitFor(() => assert.equal(focused(), 'No mailbox connected yet'));
  assert.deepEqual([unreadMail.snapshot(), mailboxOfPage().state.snapshot().term], [0, '']);
});

test('a click on a notification leads to its conversation, out of another place and another mailbox', async () => {
  const { clickBanner } = await openShell(['ada', 'bob']);
  const { state } = mailboxOfPage();
  // Narrows the mail to bob, so that the notification for ada has to change the filter as well as
  // leave the mailboxes.
  act(() => state.filterAccount('bob', []));
  clickBanner('fresh', 'ada');
  await waitFor(() => assert.equal(state.snapshot().open?.threadId, 'fresh'));
  assert.equal(state.snapshot().accountFilter, 'ada');
  assert.ok(document.querySelector('.mail'), 'the mail is not shown');

  // The second notification arrives while someone is typing a search. The u that follows goes to
  // whatever has the focus by then, and must not close the conversation that has just opened.
  screen.getByLabelText('Search mail in this view').focus();
  clickBanner('next', 'ada');
  await waitFor(() => assert.equal(state.snapshot().open?.threadId, 'next'));
  act(() => void fireEvent.keyDown(document.activeElement!, { key: 'u' }));
  assert.ok(state.snapshot().open, 'the end of a sentence acts on the mail');
});
