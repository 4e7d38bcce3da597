// @vitest-environment jsdom
/** What arrives late in the open conversation belongs to the letter that it was asked for. */
import assert from 'node:assert/strict';
import { act, cleanup, configure, fireEvent, render, screen, waitFor, within } from '@testing-library/react';
import { afterEach, test, vi } from 'vitest';
import { IPC, MESSAGE_EXPORT_IPC, MESSAGE_EXPORT_RAW_IPC } from '../../../bridge/channels.ts';
import { exampleHeader } from '../../data/search/exampleHeader.ts';
import type { MessageModel } from '../../engine/mail.ts';
import { getBridge } from '../bridge/bridge.ts';
import { threadRowFromHeader } from '../message/viewModels.ts';
import { installTestBridge } from '../testBridge.ts';
import { toasts } from '../toast/toasts.ts';
import { ConversationPane } from './ConversationPane.tsx';
import { mockBodiesFor } from './data/demonstrationMail.ts';
import { createMailbox } from './mailbox.ts';

// A busy computer draws late.
configure({ asyncUtilTimeout: 10_000 });

// The toasts live in a store that all tests here share. One left behind would be the first that
// the next test finds in the snapshot.
afterEach(() => {
  cleanup();
  toasts.clear();
});

const [model] = mockBodiesFor('t') as [MessageModel];
/**
 * The id is the conversation's with a 1 behind it, so "t" holds "t1". What a test passes in comes
 * last and wins over these defaults, which leave a letter without files.
 */
const messageOf = (threadId: string, more: Partial<MessageModel> = {}): MessageModel => ({
  ...model,
  account_id: 'acc:one',
  thread_id: threadId,
  message_id: `${threadId}1`,
  labels: ['inbox'],
  attachments: [],
  inline_attachments: [],
  ...more,
});

/**
 * Installs the answers before the mailbox is made, because the mailbox takes its live bridge from
 * there. Only the reading pane is drawn, so there is no list beside it, and a test moves between
 * letters with the returned open.
 */
function show(answers: Parameters<typeof installTestBridge>[0]) {
  installTestBridge(answers);
  const mailbox = createMailbox(getBridge().live);
  render(
    <ConversationPane
      mailbox={mailbox}
      accounts={[]}
      trees={{ byAccount: {}, status: 'idle', statusByAccount: {}, countsFailedAccountIds: [], refresh() {} }}
      now={0}
      gmailShortcuts
      isMarked={() => false}
    />,
  );
  // Awaiting the async act lets answers that are ready at once reach the page before the test goes
  // on.
  const open = (threadId: string) =>
    act(async () => mailbox.state.open({ threadId, accountId: 'acc:one', subject: threadId, isByUser: true }));
  return { mailbox, open };
}

const letter = () => document.querySelector('iframe')?.contentDocument;
/**
 * Only short sources count. The two expected in the first test have 26 and 46 characters, well
 * below 60. Without a letter on the page this is an empty list.
 */
const pictures = () => Array.from(letter()?.images ?? [], ({ src }) => src).filter((src) => src.length < 60);

// The first reading has neither text nor pictures. Asking for the bodies turns hasText on, so a
// later reading gives the whole letter. Three pictures then test how the type is found: from a
// proper name, from the content, and not at all.
test('a letter whose text arrives late has its pictures, also one whose program calls every file the same', async () => {
  const picture = (id: string, mime_type: string) => ({
    attachment_id: id,
    filename: id,
    mime_type,
    size_bytes: 9,
    content_id: `<${id}>`,
  });
  const whole = messageOf('t', {
    body_text: null,
    body_html: '<p>Boats</p><img src="cid:one"><img src="cid:two"><img src="cid:three">',
    inline_attachments: [picture('one', 'image/png'), picture('two', 'application/octet-stream'), picture('three', '')],
  });
  let hasText = false;
  // The second is called octet-stream, but its bytes begin with GIF89a, so it is expected as
  // image/gif. The third has no type and begins as SVG, and is expected to fail.
  const contents: Record<string, string> = { one: 'AAAA', two: btoa('GIF89a with points'), three: btoa('<svg>') };
  const { open } = show({
    [IPC.getThreadMessages]: () => [
      hasText ? whole : { ...whole, body_html: null, inline_attachments: [], attachments: [] },
    ],
    [IPC.ensureThreadBodies]: () => {
      hasText = true;
      return { ok: true, fetched: 1, pending: 0 };
    },
    [IPC.fetchAttachmentContent]: ({ attachmentId }: { attachmentId: string }) => ({
      ok: true,
      contentBase64: contents[attachmentId],
    }),
  });
  await open('t');
  await waitFor(() => assert.ok(letter()?.querySelector('img')));
  // Kept to compare by identity at the end: pictures have to be put into the document that stands
  // there. A redrawn one would look the same but lose the reader's place and selection.
  const [drawn, words] = [letter(), letter()!.querySelector('p')];
  await screen.findByText('1 image couldn’t be loaded');
  assert.deepEqual(pictures(), ['data:image/png;base64,AAAA', `data:image/gif;base64,${contents['two']}`]);
  assert.deepEqual(letter()!.querySelector('[data-tavren-ph]')?.getAttribute('data-tavren-ph'), 'failed');
  assert.ok(letter() === drawn && drawn!.contains(words), 'whoever reads or marks its words goes on');
});

// Pictures are fetched one after another: the second is asked for once the first is there. Leaving
// during the second must stop the third, and coming back must ask for the third alone.
test('pictures of a letter that was left are not fetched on, and those that were there are there again', async () => {
  const names = ['one', 'two', 'three'];
  const asked: string[] = [];
  const arrive: (() => void)[] = [];
  const { open } = show({
    // The other letter carries the same inline files but shows none of them in its text, so
    // opening it must add nothing to what was asked.
    [IPC.getThreadMessages]: (threadId: string) => [
      messageOf(threadId, {
        body_html: threadId === 't' ? names.map((name) => `<img src="cid:${name}">`).join('') : '<p>Other</p>',
        inline_attachments: names.map((name) => ({
          attachment_id: name,
          filename: name,
          mime_type: 'image/png',
          size_bytes: 9,
          content_id: name,
        })),
      }),
    ],
    [IPC.fetchAttachmentContent]: ({ attachmentId }: { attachmentId: string }) => {
      asked.push(attachmentId);
      // Each request waits until the test calls its entry in arrive, which decides what comes
      // before and what after the letter is left.
      return new Promise((answer) => arrive.push(() => answer({ ok: true, contentBase64: 'AAAA' })));
    },
  });
  await open('t');
  await waitFor(() => assert.equal(arrive.length, 1));
  await act(async () => arrive[0]!());
  await waitFor(() => assert.equal(arrive.length, 2));
  await open('u');
  // The second picture arrives while the other letter is open. It is kept for later, but the third
  // is not asked for.
  await act(async () => arrive[1]!());
  assert.deepEqual(asked, ['one', 'two']);
  await open('t');
  // Equal to the three names in order, so neither of the first two was asked for again. The third
  // is never answered, which leaves two pictures to count.
  await waitFor(() => assert.deepEqual(asked, names));
  assert.equal(pictures().length, 2);
});

test('the source of a message has its dialog at once, and none over another letter', async () => {
  const answers: ((text: string) => void)[] = [];
  const { open } = show({
    [IPC.getThreadMessages]: (threadId: string) => [messageOf(threadId)],
    [MESSAGE_EXPORT_RAW_IPC]: () =>
      new Promise((answer) => answers.push((text) => answer({ ok: true, bytes: new TextEncoder().encode(text) }))),
  });
  // The button for the source is looked for only after the details have been opened.
  const ask = async () => {
    fireEvent.click(await screen.findByRole('button', { name: 'Details' }));
    fireEvent.click(screen.getByRole('button', { name: 'View source' }));
  };
  await open('t');
  await ask();
  // No answer has been given yet, so the dialog has to stand there with its waiting line.
  const dialog = within(screen.getByRole('dialog', { name: 'Message source' }));
  assert.ok(dialog.getByText(/^Getting the source/));
  await open('u');
  assert.equal(screen.queryByRole('dialog'), null);
  // The first answer comes while another letter is open. It must open nothing there, nor when its
  // own letter is opened again.
  await act(async () => answers[0]!('Late'));
  await open('t');
  assert.equal(screen.queryByRole('dialog'), null);
  await ask();
  // Asking again sent a second request, and its text is what the dialog shows, not the late one.
  await act(async () => answers[1]!('Received: by sea'));
  assert.equal(screen.getByLabelText('Raw message source').textContent, 'Received: by sea');
});

test('a question about a conversation goes with it, and does not come back with it', async () => {
  const { mailbox, open } = show({ [IPC.getThreadMessages]: (threadId: string) => [messageOf(threadId)] });
  for (const threadId of ['t', 'u', 't']) {
    mailbox.visitor.set(threadRowFromHeader(exampleHeader(threadId, { account_id: 'acc:one' })));
    await open(threadId);
    // Checked before the key is pressed. In the third round this proves that the question put to
    // "t" in the first did not wait for its return.
    assert.ok(!screen.queryByLabelText('Folder name'));
    if (threadId === 't') fireEvent.keyDown(document.body, { key: 'v' });
    if (threadId === 't') assert.ok(await screen.findByLabelText('Folder name'));
  }
});

// The saving is answered only after the other letter is open, so the toast cannot depend on the
// letter's own view still being there. The reason disk_full has to reach the user in words.
test('a file that could not be saved is told of also when its letter was left', async () => {
  const { promise, resolve } = Promise.withResolvers<{ ok: false; reason: string }>();
  const plan = {
    attachment_id: '2',
    filename: 'plan.pdf',
    mime_type: 'application/pdf',
    size_bytes: 9,
    content_id: null,
  };
  const { open } = show({
    [IPC.getThreadMessages]: (threadId: string) => [messageOf(threadId, { attachments: [plan] })],
    [MESSAGE_EXPORT_IPC.saveAttachment]: () => promise,
  });
  await open('t');
  fireEvent.click(await screen.findByRole('button', { name: 'Save plan.pdf' }));
  await open('u');
  await act(async () => resolve({ ok: false, reason: 'disk_full' }));
  await waitFor(() =>
    assert.deepEqual(
      toasts.snapshot().map(({ message }) => message),
      ['plan.pdf couldn’t be saved. The disk is full.'],
    ),
  );
});

test('a mailing list that did not let go says so also when its letter was left', async () => {
  const { promise, resolve } = Promise.withResolvers<{ ok: boolean }>();
  // One-click unsubscribing takes both headers: the address, and the one that allows a single POST
  // to it.
  const list = { list_unsubscribe: '<https://l.example/u>', list_unsubscribe_post: 'List-Unsubscribe=One-Click' };
  const { open } = show({
    [IPC.getThreadMessages]: (threadId: string) => [messageOf(threadId, list)],
    [IPC.unsubscribeOneClickPost]: () => promise,
  });
  await open('t');
  fireEvent.click(await screen.findByRole('button', { name: /^Unsubscribe from/ }));
  await open('u');
  await act(async () => resolve({ ok: false }));
  await waitFor(() => assert.match(toasts.snapshot()[0]?.message ?? '', /You are probably still subscribed/));
});

// With one message the server answers that it is not found. Once a second has joined, the request
// never settles, so the pane has to show a download under way in place of the earlier refusal.
test('a message that joins is on its way, whatever was said of the one before it', async () => {
  const bare = { body_html: null, body_text: null };
  let messages = [messageOf('t', bare)];
  const { open, mailbox } = show({
    [IPC.getThreadMessages]: () => messages,
    [IPC.ensureThreadBodies]: () =>
      messages.length > 1 ? new Promise(() => {}) : { ok: false, reason: 'not_found', message: '' },
  });
  await open('t');
  await screen.findByText('This message is no longer on the server');
  messages = [...messages, messageOf('t', { ...bare, message_id: 'new', is_read: false })];
  // Reads the conversation again through the pool, which now yields both messages.
  await act(() => mailbox.pool.of('t', 'acc:one').refresh());
  assert.equal(screen.queryByText('This message is no longer on the server'), null);
  assert.ok(screen.getAllByText('Downloading this message…').length > 0);
});

test('a conversation that cannot be read says so also to whoever answers it', async () => {
  const { mailbox } = show({ [IPC.getThreadMessages]: () => Promise.reject(new Error('busy')) });
  const row = { ...threadRowFromHeader(exampleHeader('t')), accountId: 'acc:one' };
  // No list is drawn here, so its row is put in by hand before the answer is asked for.
  mailbox.listed.set({ rows: [row], shown: [row], statusByAccount: {} });
  act(() => mailbox.answer('t', 'reply'));
  await screen.findByText('Couldn’t load this message');
});

test('whoever waits in vain for an answer to open hears of it, without a word typed for it', () => {
  // The clock is replaced before the answer is asked for, so that the waiting runs on it. The
  // messages never arrive, and twelve seconds pass at once.
  vi.useFakeTimers();
  const { mailbox } = show({ [IPC.getThreadMessages]: () => new Promise(() => {}) });
  const row = { ...threadRowFromHeader(exampleHeader('t')), accountId: 'acc:one' };
  mailbox.listed.set({ rows: [row], shown: [row], statusByAccount: {} });
  act(() => mailbox.answer('t', 'reply'));
  act(() => void vi.advanceTimersByTime(12_000));
  vi.useRealTimers();
  assert.match(toasts.snapshot()[0]?.message ?? '', /can’t be answered yet/);
});
