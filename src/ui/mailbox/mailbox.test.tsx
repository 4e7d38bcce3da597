// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, configure, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { afterEach, test } from 'vitest';
import { IPC } from '../../../bridge/channels.ts';
import type { ExecuteTaskCommand } from '../../../bridge/gates.ts';
import { exampleHeader } from '../../data/search/exampleHeader.ts';
import type { MessageModel } from '../../engine/mail.ts';
import { SETTINGS_DEFAULTS } from '../../shared/settings/settingsFields.ts';
import type { AccountSummary } from '../accountsHub/accountRecord.ts';
import { getBridge } from '../bridge/bridge.ts';
import { useInboundSelection } from './inboundSelection.ts';
import type { ComposeMode } from '../composer/draft.ts';
import { seedDraft } from '../composer/model/seedDraft.ts';
import { accountOf } from '../composer/testPost.ts';
import { createSettingsStore } from '../settingsStore.ts';
import { installTestBridge } from '../testBridge.ts';
import { AttachmentRail } from './attachments/AttachmentRail.tsx';
import { decideRailMode } from './attachments/railRows.ts';
import { replyMode, sourceFromReaderVM } from './composeSeeds.ts';
import { ConversationPane } from './ConversationPane.tsx';
import { UnsubscribeChip } from './conversation/UnsubscribeChip.tsx';
import { mockBodiesFor } from './data/demonstrationMail.ts';
import { createThreadMessageResolver } from './data/threadRefs.ts';
import { readerVmFromModel } from './data/threadMessages.ts';
import type { FolderTrees, UnifiedFolderItem } from './folders/folderModel.ts';
import { toasts } from '../toast/toasts.ts';
import { memoryOfPage } from './threadList/listPrefs.ts';
import type { DeviceMark } from './triage/mailActions.ts';
import { createMailbox, type Mailbox } from './mailbox.ts';
import { formatBytes } from '../../shared/formatBytes.ts';
import { readerMessageFromModel, relativeTime, threadRowFromHeader, type ThreadRowVM } from '../message/viewModels.ts';

// A busy computer draws late.
configure({ asyncUtilTimeout: 10_000 });

// Screen queries search the whole document, so a tree left over from the last test could give
// getByRole two buttons of one name, and it would throw.
afterEach(cleanup);

/**
 * The template for nearly every message below: tests spread it and replace just the fields they
 * are about. The cast tells the type checker that the list has a first entry.
 */
const [model] = mockBodiesFor('t') as [MessageModel];
const read = (more: Partial<MessageModel>) => readerMessageFromModel({ ...model, ...more });

/**
 * For a pane that needs folder trees to draw, while the test has no folders to show.
 */
const NO_TREES: FolderTrees = {
  byAccount: {},
  status: 'idle',
  statusByAccount: {},
  countsFailedAccountIds: [],
  refresh() {},
};

/**
 * Draws the pane for whatever the mailbox has open, now or later. Each request to compose is added
 * to modes in order, so a test can click first and read afterwards what was asked for.
 */
function showConversation(mailbox: Mailbox, accounts: AccountSummary[], modes?: ComposeMode[]): void {
  // Without a modes array this is undefined, and the pane is drawn as one that was given no way to
  // compose.
  const onCompose = modes && ((mode: ComposeMode) => void modes.push(mode));
  render(
    <ConversationPane
      mailbox={mailbox}
      accounts={accounts}
      trees={NO_TREES}
      now={0}
      gmailShortcuts
      isMarked={() => false}
      onCompose={onCompose}
    />,
  );
}

test('rows and messages say what the mail says, and no more', () => {
  // Local noon on Wednesday, 7 January 2026. The times below are also built from local parts, so
  // the expected words hold in whatever time zone the test runs.
  const now = new Date(2026, 0, 7, 12).getTime();
  const at = (day: number, hour = 9) => new Date(2026, 0, day, hour, 5).toISOString();
  // Calendar days count, not hours: 23:05 on the 6th is less than 13 hours before noon on the 7th,
  // yet reads as Yesterday. Day -20 of January rolls back to 11 December, and a date that cannot
  // be parsed gives an empty text.
  assert.deepEqual(
    [at(7), at(6, 23), at(5), at(-20), 'never'].map((iso) => relativeTime(iso, now)),
    ['09:05', 'Yesterday', 'Mon', '11 Dec', ''],
  );
  // The unit is chosen before rounding. 1,048,575 bytes are one short of a megabyte, so they stay
  // in KB and round up to 1024, while 2,415,919 / 1,048,576 is about 2.304 and shows as 2.3 MB.
  assert.deepEqual([0, 1023, 1024, 1_048_575, 2_415_919].map(formatBytes), [
    '0 B',
    '1023 B',
    '1 KB',
    '1024 KB',
    '2.3 MB',
  ]);
  const row = threadRowFromHeader(
    exampleHeader('t', {
      message_count: 30,
      unread_count: 4,
      participants: [{ display_name: null, email: 'ada@a.example' }],
    }),
  );
  // A participant without a display name is called by the part of the address before the @, and an
  // unread count of 4 becomes a plain true.
  assert.deepEqual([row.from, row.unread, row.messageCount, row.subject], ['ada', true, 30, '']);
  const people = ['me', 'bo', 'cy'].map((name) => ({ display_name: null, email: `${name}@mail.example` }));
  // The first participant is the mailbox's own address. With others after it the row names the
  // recipients instead, and with nobody else it falls back to the own name.
  const sent = threadRowFromHeader(exampleHeader('t', { participants: people }));
  const note = threadRowFromHeader(exampleHeader('t', { participants: people.slice(0, 1) }));
  assert.deepEqual([sent.from, sent.fromEmail, sent.monogram[0], note.from], ['To bo, cy', undefined, 'B', 'me']);
  // This id holds the address of a recipient as well as the owner's. Looking for an address just
  // anywhere in the id would take bo for the owner and drop him from the row.
  const account_id = 'acc:bo@mail.example::me@mail.example';
  assert.equal(threadRowFromHeader(exampleHeader('t', { account_id, participants: people })).from, 'To bo, cy');
  const message = read({ in_reply_to: ' <a@b> ', subject: '  ', reply_to: { display_name: 'x', email: '' } });
  // The id is trimmed before it becomes a reference. A blank subject and a reply address without
  // an email leave their fields out altogether, which is why the test asks with "in" and not for
  // undefined.
  assert.deepEqual([message.references, 'subject' in message, 'replyTo' in message], [['<a@b>'], false, false]);
  // U+202E and U+2067 change the direction in which text is drawn, so a name could read
  // differently from what it holds. They are taken out, and the letters keep their stored order.
  const turned = read({ from: { display_name: '\u202eknaB', email: 'eve@a.example' }, subject: 'a\u2067b' });
  assert.deepEqual([turned.fromName, turned.subject], ['knaB', 'ab']);
  const offers = (list_unsubscribe: string | null) =>
    readerVmFromModel({ ...model, list_unsubscribe }, 0).listUnsubscribe;
  // A header of blanks counts as none, but one with content is handed on as it came, spaces
  // included.
  assert.deepEqual([offers('  '), offers(null), offers(' <mailto:x@y> ')], [undefined, undefined, ' <mailto:x@y> ']);
});

test('an answer begins with what was read', () => {
  const source = sourceFromReaderVM(
    read({
      body_html: '  ',
      body_text: 'a < b\r\nhttps://a.example',
      message_id_header: ' <b@x> ',
      in_reply_to: '<a@x>',
      subject: null,
    }),
    'Thread',
    ['me@a.example'],
  );
  // HTML of nothing but blanks counts as missing, so the quote is made from the plain text: the
  // angle bracket is escaped, the CRLF becomes one line break and the address becomes a link.
  assert.match(source.bodyHtml, /^a &lt; b<br><a href="https:\/\/a\.example"/);
  const { subject, sourceHadBody, rfcMessageId, rfcReferences } = source;
  // The message has no subject, so the one passed for the thread stands in. Both ids lose the
  // spaces around them.
  assert.deepEqual([subject, sourceHadBody, rfcMessageId, rfcReferences], ['Thread', true, '<b@x>', ['<a@x>']]);
  const bare = sourceFromReaderVM(read({ body_html: null, body_text: ' ' }), 'Thread');
  // With neither body holding anything but blanks, these fields must be absent and not merely
  // undefined, since "in" finds a key whatever its value.
  assert.deepEqual(
    ['sourceHadBody', 'rfcMessageId', 'rfcReferences', 'inlineAttachments'].filter((field) => field in bare),
    [],
  );
  assert.deepEqual(replyMode(bare, true, 'acc:a'), { kind: 'reply', toAll: true, source: bare, accountId: 'acc:a' });
});

test('an action reaches real messages of its own mailbox, read once for two that come together', async () => {
  let reads = 0;
  // Asking for folder counts fails the test at once: finding the messages of a thread must not
  // need them.
  const reader = (answer: () => unknown) =>
    ({ reader: { getThreadMessages: answer, folderCounts: () => assert.fail() } }) as never;
  // Makes a new resolver on each call, so no read is shared between the cases below. Sharing can
  // be seen just in the one kept as "both".
  const resolve = (answer: () => unknown, allowMock = false) =>
    createThreadMessageResolver({ source: reader(answer), allowMock, headerOf: () => undefined });
  // The answer holds two messages, one of them under another account. The resolver must drop that
  // one, or an action would reach into a mailbox it was not meant for.
  const both = resolve(async () => (reads++, [model, { ...model, account_id: 'other' }]));
  const [first, second] = await Promise.all([both('t', 'demonstration'), both('t', 'demonstration')]);
  // Both calls start before the read has answered and get the same result from it, so the counter
  // stands at 1 and not at 2.
  assert.deepEqual([first?.length, second, reads], [1, first, 1]);
  // The null comes back directly and not as a promise, so a caller must be ready for both kinds of
  // answer.
  assert.equal(resolve(() => assert.fail())('t', 'acc:a'), null);
  // A read that fails and an answer that is no list both end as null, so the caller has one case
  // to handle and no rejection to catch.
  assert.deepEqual(
    await Promise.all([resolve(() => Promise.reject(new Error('x')))('t', 'a'), resolve(async () => 'x')('t', 'a')]),
    [null, null],
  );
  // For this kind of account the thread id itself serves as the message id, and the list is there
  // without waiting.
  const [cloud] = resolve(() => assert.fail())('platform:1::x', 'platform:1') as { messageId: string }[];
  assert.equal(cloud?.messageId, 'platform:1::x');
  assert.equal(
    createThreadMessageResolver({ source: null, allowMock: false, headerOf: () => undefined })('t1', 'a'),
    null,
  );
});

test('files open in a drawer, beside the message only where they are pinned and fit', async () => {
  // Pinning drives two inputs at once: a pinned drawer is open by default and sits beside the
  // message, an unpinned one starts closed and lies over it.
  const mode = (widthPx: number | undefined, isPinned: boolean, userChoice: boolean | null) =>
    decideRailMode({ widthPx, isOpenByDefault: isPinned, userChoice, opensOverMessage: !isPinned });
  // The user's choice beats the default both ways. Without one, a pinned drawer gives way at 404
  // pixels, but a width of 0 is not taken for too narrow: it yields expanded.
  assert.deepEqual(
    [
      mode(900, false, null),
      mode(900, false, true),
      mode(900, true, null),
      mode(404, true, null),
      mode(900, true, false),
      mode(0, true, null),
    ],
    ['collapsed', 'overlay', 'expanded', 'collapsed', 'collapsed', 'expanded'],
  );
  const messages = mockBodiesFor('t2').map((one) => readerMessageFromModel(one));
  const failed: string[] = [];
  render(
    <AttachmentRail
      messages={messages}
      now={0}
      pinned={false}
      userChoice
      onUserChoiceChange={() => {}}
      onOpenAttachment={async () => false}
      onOpenFailed={(name) => void failed.push(name)}
    />,
  );
  // The opener answers false instead of throwing. That must show on the screen and also reach
  // onOpenFailed with the file's name.
  fireEvent.click(screen.getByRole('button', { name: /^Open offer\.pdf/ }));
  await screen.findByText('Couldn’t open');
  assert.deepEqual(failed, ['offer.pdf']);
});

test('a drawer that was left open takes no focus when its conversation is shown, only when it is asked for', () => {
  const messages = mockBodiesFor('t2').map((one) => readerMessageFromModel(one));
  const drawer = (focusRequest: number) => (
    <AttachmentRail
      messages={messages}
      now={0}
      pinned
      userChoice={null}
      onUserChoiceChange={() => {}}
      onOpenAttachment={async () => true}
      focusRequest={focusRequest}
    />
  );
  // The number is already 1 when the drawer is first drawn. That counts as where it starts and not
  // as a request, so focus stays on the body.
  const { rerender } = render(drawer(1));
  assert.equal(document.activeElement, document.body);
  // A change of the number while the drawer is mounted is the request, and it moves focus to the
  // button that hides the drawer.
  rerender(drawer(2));
  assert.equal(document.activeElement, screen.getByRole('button', { name: /^Hide attachments/ }));
});

test('a list is left after a click, and never said to be left without its word', async () => {
  const calls: string[] = [];
  // Serves both ways of leaving: it notes the address it was called with, then returns the given
  // answer through the comma expression.
  const say = (answer: boolean) => async (uri: string) => (calls.push(uri), answer);
  const chip = (post: string | null, answer: boolean) =>
    render(
      <UnsubscribeChip
        listUnsubscribe="<https://l.example/u>, <mailto:leave@l.example>"
        listUnsubscribePost={post}
        fromName="The List"
        openExternal={say(answer)}
        postOneClick={say(answer)}
      />,
    );
  // With the one-click header the web address is used, and the answer decides between accepted and
  // still subscribed. Without it the mail address is opened, and success means just that a letter
  // is ready, so the chip asks the user to send it.
  for (const [post, answer, outcome] of [
    ['List-Unsubscribe=One-Click', true, /accepted/],
    ['List-Unsubscribe=One-Click', false, /still subscribed/],
    [null, true, /Send it to leave/],
  ] as const) {
    chip(post, answer);
    fireEvent.click(screen.getByRole('button', { name: 'Unsubscribe from The List' }));
    assert.match((await screen.findByRole('status')).textContent, outcome);
    // Each round draws another chip into the same document; without this the second round would
    // find two buttons of the same name.
    cleanup();
  }
  assert.deepEqual(calls, ['https://l.example/u', 'https://l.example/u', 'mailto:leave@l.example']);
});

test('settings show what is stored, and a change made of defaults never replaces it', async () => {
  // The stored rule for sender a is not among the defaults. It is what would be lost if a change
  // were built on defaults and then saved.
  let stored = { ...SETTINGS_DEFAULTS, remoteImageRules: { senders: { a: 'allow' as const }, domains: {} } };
  let isUp = false;
  const store = createSettingsStore(() => ({
    getAll: async () => (isUp ? stored : Promise.reject(new Error('disk'))),
    set: async (patch) => {
      if (!isUp) throw new Error(' disk full ');
      stored = { ...stored, ...patch } as typeof stored;
      return stored;
    },
  }));
  // The new rules are built from whatever settings the store hands in, so the result is just as
  // complete as those are.
  const addRule = () =>
    store.update(({ remoteImageRules: { senders, domains } }) => ({
      remoteImageRules: { senders: { ...senders, b: 'allow' }, domains },
    }));
  // Nothing could be read yet, so the update reports false and rule a stays untouched.
  assert.equal(await act(addRule), false);
  assert.equal(await store.set({ gmailShortcuts: false }), undefined);
  // The reason is trimmed before it goes into the brackets, and the setting shown stays at its old
  // value, since the change was not stored.
  assert.match(store.snapshot().writeFailure!, /^Couldn’t save that change \(disk full\)\. The setting shows/);
  assert.equal(store.snapshot().settings.gmailShortcuts, true);
  isUp = true;
  // Now the stored settings can be read, and the same update adds b next to a instead of replacing
  // it.
  assert.equal(await act(addRule), true);
  assert.deepEqual(stored.remoteImageRules.senders, { a: 'allow', b: 'allow' });
});

test('what was put away is no longer selected, so that the next key leaves it alone', () => {
  installTestBridge();
  const { list, triage, listed } = createMailbox(getBridge().live);
  const rows = ['t', 'u', 'v'].map((threadId) => threadRowFromHeader(exampleHeader(threadId)));
  // The triage and the selection work on the rows published here; the test stands in for the list
  // that would do this on the screen.
  listed.set({ rows, shown: rows, statusByAccount: {} });
  list.selectAll(['t', 'u']);
  triage.run('archive', ['t']);
  assert.deepEqual([...list.snapshot().selected], ['u']);
  // A star leaves the conversation in its place, so unlike archiving it keeps the selection.
  triage.run('star', ['u']);
  assert.deepEqual([...list.snapshot().selected], ['u']);
});

test('the rest of the window never takes the last conversation for the one that is open now', async () => {
  // Holds back the messages of the second conversation, so the test can look at the moment when it
  // is open but not yet read.
  const { promise: laterAnswer, resolve: answer } = Promise.withResolvers<MessageModel[]>();
  const messagesOf = (threadId: string) => [{ ...model, message_id: `${threadId}1`, account_id: 'acc:one' }];
  installTestBridge({
    [IPC.getThreadMessages]: (threadId: string) => (threadId === 't' ? messagesOf(threadId) : laterAnswer),
  });
  const mailbox = createMailbox(getBridge().live);
  const trees = {
    byAccount: {},
    status: 'idle',
    statusByAccount: {},
    countsFailedAccountIds: [],
    refresh() {},
  } as const;
  const selected: (string | undefined)[] = [];
  function Watcher() {
    // Notes the value at every draw, so the last entry is what the rest of the window sees now.
    selected.push(useInboundSelection()?.messageId);
    return null;
  }
  render(
    <>
      <Watcher />
      <ConversationPane mailbox={mailbox} accounts={[]} trees={trees} now={0} gmailShortcuts isMarked={() => false} />
    </>,
  );
  const open = (threadId: string) =>
    act(async () => mailbox.state.open({ threadId, accountId: 'acc:one', subject: '', isByUser: true }));
  await open('t');
  await waitFor(() => assert.equal(selected.at(-1), 't1'));
  await open('u');
  // Between opening and the answer there must be no selection. If t1 were still here, an action
  // elsewhere in the window would hit the letter just left.
  assert.equal(selected.at(-1), undefined);
  await act(async () => answer(messagesOf('u')));
  await waitFor(() => assert.equal(selected.at(-1), 'u1'));
});

test('a draft is written on, and its conversation answered below it, and not what was forwarded', async () => {
  // The draft is the newest message of the three, so taking simply the latest one as the thing to
  // answer would pick it.
  const draft = {
    ...model,
    account_id: 'acc:one',
    message_id: 'draft',
    message_id_header: '<tavren-draft-id.d@x.example>',
    labels: ['drafts' as const],
    date: '2031-01-01T00:00:00Z',
  };
  const letter = { ...model, account_id: 'acc:one', message_id: 'letter', date: '2030-01-01T00:00:00Z' };
  const me = { email: 'me@x.example', sendAsIdentities: [], accountId: 'acc:one' } as Partial<AccountSummary>;
  // Sent by the user and newer than the letter, this would be the next wrong choice for a reply
  // once the draft is passed over.
  const forwarded = {
    ...letter,
    message_id: 'forwarded',
    from: { email: 'me@x.example', display_name: null },
    subject: 'Fwd: Boats',
    date: '2030-06-01T00:00:00Z',
  };
  const saved = { draftId: 'd', accountId: 'acc:one', revision: 7 };
  installTestBridge({
    [IPC.getThreadMessages]: () => [letter, forwarded, draft],
    [IPC.listUnfiledSends]: () => ({ ok: false, reason: 'no_local_store', error: '' }),
    // Just the id of the draft finds a saved one, so the expected mode shows that the right
    // message was looked up.
    [IPC.composeReadSavedDraft]: ({ messageId }: { messageId: string }) => ({
      ok: messageId === 'draft',
      draft: saved,
    }),
  });
  const mailbox = createMailbox(getBridge().live);
  const modes: ComposeMode[] = [];
  showConversation(mailbox, [me as AccountSummary], modes);
  act(() => mailbox.openRow({ ...threadRowFromHeader(exampleHeader('t')), accountId: 'acc:one' }));
  const offers = () => screen.getAllByRole('button', { name: 'Edit draft' });
  await waitFor(() => assert.equal(offers().length, 2, 'above the conversation and on the message'));
  for (const offer of offers()) {
    fireEvent.click(offer);
    // The splice empties the array as it reads it: a try that comes too early takes nothing away,
    // each offer is judged alone, and the reply further down is the first entry.
    await waitFor(() => assert.deepEqual(modes.splice(0), [{ kind: 'draft', ...saved, seed: {} }]));
  }
  fireEvent.click(screen.getByRole('button', { name: 'Reply (r)' }));
  const [reply] = modes;
  assert.equal(reply?.kind === 'reply' && reply.source.messageId, 'letter');
});

test('who wrote from another mailbox of this computer gets the answer', async () => {
  const hans = { display_name: 'Hans', email: 'hans@home.example' };
  const others = ['ann@club.example', 'bo@x.example'].map((email) => ({ display_name: null, email }));
  // The sender's address belongs to the second mailbox of this computer, and the letter lies in
  // the first, whose own address is among the recipients.
  const letter = { ...model, account_id: 'acc:one', from: hans, to: others, cc: [], reply_to: null };
  installTestBridge({
    [IPC.getThreadMessages]: () => [letter],
    [IPC.listUnfiledSends]: () => ({ ok: false, reason: 'no_local_store', error: '' }),
  });
  const mailbox = createMailbox(getBridge().live);
  const modes: ComposeMode[] = [];
  showConversation(mailbox, [accountOf('acc:one', 'ann@club.example'), accountOf('acc:two', hans.email)], modes);
  act(() => mailbox.openRow({ ...threadRowFromHeader(exampleHeader('t')), accountId: 'acc:one' }));
  await waitFor(() => assert.ok(document.querySelector('article')));
  for (const name of ['Reply (r)', 'Reply all (a)']) fireEvent.click(screen.getByRole('button', { name }));
  const recipients = modes.map((mode) => {
    // The mode alone does not name the recipients; seeding a draft from it shows who would really
    // be written to.
    const { to, cc } = seedDraft('d', mode);
    return [...to, ...cc].map(({ email }) => email);
  });
  // Only the address of the answering mailbox is left out. Dropping every address known on this
  // computer would leave the plain reply without a recipient.
  assert.deepEqual(recipients, [[hans.email], [hans.email, 'bo@x.example']]);
});

test('of a mailbox that was removed nothing stays open', () => {
  installTestBridge();
  const { know, openRow, state } = createMailbox(getBridge().live);
  const row = threadRowFromHeader(exampleHeader('t'));
  const accounts = [row.accountId, 'other'].map((accountId) => ({ accountId }) as AccountSummary);
  openRow(row);
  // Being absent is not the same as being removed. While the row's account has not been known yet
  // its conversation stays open; once it was known and is missing from the next list, the
  // conversation closes.
  const isOpenWith = (known: AccountSummary[]) => (know(known, null), state.snapshot().open !== null);
  // At the start they become known one after the other.
  assert.deepEqual([accounts.slice(1), accounts, accounts.slice(1)].map(isOpenWith), [true, true, false]);
});

test('whoever puts away what is open reads on, however they did it, and comes back to it by undo', () => {
  installTestBridge();
  const { list, triage, listed, state, openRow } = createMailbox(getBridge().live);
  const rows = ['t', 'u', 'v'].map((threadId) => threadRowFromHeader(exampleHeader(threadId)));
  listed.set({ rows, shown: rows, statusByAccount: {} });
  openRow(rows[1]!);
  // Nothing is left below u once v goes with it, so reading goes on upwards, at t.
  triage.run('move', ['u', 'v'], { to: 'archive', toName: 'Archive' });
  assert.equal(state.snapshot().open?.threadId, 't');
  openRow(rows[1]!);
  // The test does not publish a new list after the move, so v still counts as the row below u and
  // is opened next. The cursor follows.
  triage.run('delete', ['u']);
  assert.deepEqual([state.snapshot().open?.threadId, list.snapshot().cursorId], ['v', 'v']);
  triage.undoLast();
  // Undo opens what was open before, not just putting it back in the list, and marks it as the row
  // that is returning.
  assert.deepEqual([state.snapshot().open?.threadId, list.snapshot().returningId], ['u', 'u']);
});

test('what follows is the same whatever put the mail away, and nothing follows what was opened from elsewhere', () => {
  installTestBridge();
  const rows = ['a', 'b', 'c', 'd', 'e'].map((threadId) => threadRowFromHeader(exampleHeader(threadId)));
  // Each case gives the open letter, the cursor and the ids put away, then what is open and where
  // the cursor stands afterwards. With b open, the cursor on d and both gone, both go on to e,
  // after the cursor; if just d goes, b stays open and the cursor alone moves to e.
  const cases: [openId: string, cursorId: string | null, goneIds: string, open: string | undefined, cursor: string][] =
    [
      ['b', 'b', 'b', 'c', 'c'],
      ['e', 'e', 'de', 'c', 'c'],
      ['b', 'd', 'b', 'c', 'c'],
      ['b', 'd', 'bd', 'e', 'e'],
      ['b', 'd', 'd', 'b', 'e'],
      ['b', 'd', 'a', 'b', 'd'],
      ['far', 'd', 'far', undefined, 'd'],
    ];
  for (const [openId, cursorId, goneIds, open, cursor] of cases) {
    const { list, triage, listed, state, openRow } = createMailbox(getBridge().live);
    listed.set({ rows, shown: rows, statusByAccount: {} });
    openRow(threadRowFromHeader(exampleHeader(openId)));
    // Comes after opening, so the cursor can stand on another row than the open letter.
    if (cursorId) list.moveTo(cursorId, true);
    // Splits the text into ids of one letter, "de" into d and e. The id "far" has three letters
    // and must stay whole.
    triage.run('archive', openId === 'far' ? ['far'] : Array.from(goneIds));
    const now = [state.snapshot().open?.threadId, list.snapshot().cursorId];
    assert.deepEqual(now, [open, cursor], `${goneIds} of ${openId} with the cursor on ${cursorId}`);
  }
});

test('pins, mutes and VIPs are turned on for all, and off where all have them', async () => {
  const sent: string[] = [];
  const labels = ['sent' as const, { custom: 'Projects' }];
  installTestBridge({ [IPC.getThread]: () => exampleHeader('far', { labels }) });
  // The second argument takes the place of what carries out tasks. It notes each one, so the end
  // of the test can show that these marks sent none.
  const { triage, listed, state, visit, pinFolderOf } = createMailbox(
    getBridge().live,
    async ({ request_id, task }) => {
      sent.push(task.op);
      return { accepted: true, requestId: request_id };
    },
  );
  const participants = [{ display_name: null, email: 'ada@a.example' }];
  const rows = ['t', 'u'].map((threadId) => threadRowFromHeader(exampleHeader(threadId, { participants })));
  listed.set({ rows, shown: rows, statusByAccount: {} });
  // Joins the ids of the marked rows, so "tu" means both and an empty text means neither.
  const marked = (mark: DeviceMark, folderKey = 'inbox') =>
    rows.flatMap((row) => (memoryOfPage().isMarked(row, mark, folderKey) ? [row.threadId] : [])).join('');
  const after = (mark: DeviceMark, ...run: Parameters<typeof triage.run>) => (triage.run(...run), marked(mark));

  // First u alone is pinned. With t and u together one is still unpinned, so the second run pins
  // both instead of turning each one round.
  assert.deepEqual([after('pinned', 'pin', ['u']), after('pinned', 'pin', ['t', 'u'])], ['u', 'tu']);
  // An explicit isOn sets the mark and does not toggle it, so turning off what is already off
  // changes nothing.
  assert.deepEqual([after('pinned', 'pin', ['t', 'u']), after('pinned', 'pin', ['t'], { isOn: false })], ['', '']);
  assert.deepEqual([after('muted', 'mute', ['t']), after('muted', 'mute', ['t'], { isOn: true })], ['t', 't']);
  // The mark belongs to the sender, so taking it from t takes it from u too. A run over both must
  // also count the sender once, or the second would undo the first.
  assert.deepEqual([after('vip', 'vip', ['t', 'u']), after('vip', 'vip', ['t'])], ['tu', ''], 'both are of one sender');
  state.select({ item: { role: 'archive', key: 'archive' } as UnifiedFolderItem, accountId: null });
  triage.run('pin', ['t']);
  assert.deepEqual([marked('pinned', 'archive'), marked('pinned')], ['t', ''], 'a pin is its folder’s');
  // This conversation is not in the published rows, so its pin cannot go by the chosen folder. It
  // goes by the labels, here the custom one, although archive is selected.
  await visit('far');
  triage.run('pin', ['far']);
  const far = threadRowFromHeader(exampleHeader('far'));
  const places = ['archive', 'Projects'].map((folderKey) => memoryOfPage().isMarked(far, 'pinned', folderKey));
  assert.deepEqual([...places, pinFolderOf('far')], [false, true, 'Projects'], 'where the list does not have it');
  triage.run('vip', ['far'], { isOn: true });
  assert.equal(toasts.snapshot().at(-1)?.message, 'This mail names no sender.');
  assert.deepEqual(sent, []);
});

test('the list’s keys never stand on what was read before something was opened from elsewhere', async () => {
  // Keeps the answer function of each request, so the test decides in which order the two visits
  // are answered.
  const asked = new Map<string, (header: unknown) => void>();
  installTestBridge({
    [IPC.getThread]: ({ threadId }: { threadId: string }) => new Promise((answer) => asked.set(threadId, answer)),
  });
  const { list, listed, openRow, state, visit } = createMailbox(getBridge().live);
  const rows = ['t', 'u'].map((threadId) => threadRowFromHeader(exampleHeader(threadId)));
  listed.set({ rows, shown: rows, statusByAccount: {} });
  const arrive = (threadId: string) => asked.get(threadId)!(exampleHeader(threadId));
  const place = () => [state.snapshot().open?.threadId, list.snapshot().cursorId];

  list.moveTo('t', true);
  openRow(rows[0]!);
  const visits = [visit('far'), visit('u')];
  await waitFor(() => assert.equal(asked.size, 2));
  // The later wish is answered first and the earlier one last, the order in which a late answer
  // could take the place of what is open.
  arrive('u');
  arrive('far');
  assert.deepEqual(await Promise.all(visits), [true, true]);
  assert.deepEqual(place(), ['u', 'u'], 'the later wish counts, whichever answer comes last');
  const farther = visit('far');
  await waitFor(() => arrive('far'));
  await farther;
  // The visited conversation has no row in the list, so the cursor is cleared. Left on u, the next
  // key would act on a letter no longer being read.
  assert.deepEqual(place(), ['far', null]);
});

test('what a search has found opens at the message that holds it, and from a list as ever', async () => {
  // The ids are the positions 0 to 2, and just the message with id 1 contains the word searched
  // for.
  const letters = ['The boat house', 'The key', 'Thanks'].map((text, at) => ({
    ...model,
    message_id: `${at}`,
    body_text: text,
  }));
  installTestBridge({ [IPC.getThreadMessages]: async () => letters });
  const { openRow, pool, state } = createMailbox(getBridge().live);
  const [found, known] = ['t', 'u'].map((threadId) => threadRowFromHeader(exampleHeader(threadId)));
  const place = () => state.snapshot().open?.messageId;
  state.search('key');
  openRow(found!);
  // The texts have not arrived yet, so the conversation opens without a place and gets it once
  // they can be searched.
  assert.equal(place(), undefined);
  await waitFor(() => assert.equal(place(), '1'));
  // With the messages read beforehand, the place is already known in the same step as the opening.
  await pool.readAhead('u', known!.accountId);
  openRow(known!);
  assert.equal(place(), '1');
  state.search('');
  openRow(found!);
  assert.equal(place(), undefined);
});

test('a conversation that an undo opens again does not count as read by that', () => {
  installTestBridge();
  const { triage, listed, openRow, state } = createMailbox(getBridge().live);
  const row = threadRowFromHeader(exampleHeader('t', { unread_count: 1 }));
  listed.set({ rows: [row], shown: [row], statusByAccount: {} });
  openRow(row);
  triage.run('archive', ['t']);
  // The row was the only one in the list, so nothing follows it and the pane is empty.
  assert.equal(state.snapshot().open, null);
  triage.undoLast();
  // The flag tells an opening by the user's own hand from one that came with the undo, which must
  // not mark unread mail as read.
  assert.deepEqual([state.snapshot().open?.threadId, state.snapshot().open?.isByUser], ['t', false]);
});

test('whoever chooses another list leaves the letter that is not in it, and whatever was about to open', async () => {
  const { promise: found, resolve: find } = Promise.withResolvers<unknown>();
  installTestBridge({ [IPC.getThread]: () => found });
  const { enterList, listed, openRow, state, visit } = createMailbox(getBridge().live);
  const openId = () => state.snapshot().open?.threadId;
  const [inBoth, onlyHere] = ['t', 'u'].map((threadId) => threadRowFromHeader(exampleHeader(threadId)));
  const openAfter = (row: ThreadRowVM) => {
    openRow(row);
    enterList();
    return openId();
  };
  listed.set({ rows: [inBoth!], shown: [inBoth!], statusByAccount: {} });
  // The first row is in the list that is entered and stays open; the second is not in it and is
  // closed.
  assert.deepEqual([openAfter(inBoth!), openAfter(onlyHere!)], ['t', undefined]);
  // The visit is still waiting for its answer when the list is entered. That gives it up, so the
  // late answer opens nothing.
  const visited = visit('far');
  enterList();
  find(exampleHeader('far'));
  await visited;
  assert.equal(openId(), undefined);

  await visit('far');
  enterList();
  assert.equal(openId(), 'far', 'what was looked for belongs to no list');
});

test('a letter from elsewhere is put away wherever it lies, and not as one of the folder beside it', async () => {
  const sent: ExecuteTaskCommand['task'][] = [];
  installTestBridge({
    [IPC.getThread]: () => exampleHeader('far'),
    // The message still lies in the inbox, while the folder selected below is the archive. Judged
    // by that folder there would be nothing to archive; judged by its own labels there is one
    // message to send.
    [IPC.threadRefs]: () => [
      { threadId: 'far', messages: [{ messageId: 'm', unread: false, starred: false, labels: ['inbox'], date: '' }] },
    ],
  });
  const { state, triage, visit } = createMailbox(getBridge().live, async ({ request_id, task }) => {
    sent.push(task);
    return { accepted: true, requestId: request_id };
  });
  state.select({ item: { role: 'archive', key: 'archive' } as UnifiedFolderItem, accountId: null });
  await visit('far');
  triage.run('archive', ['far']);
  // The messages of the conversation have to be looked up first, so the task is sent some time
  // after the run.
  await waitFor(() => assert.deepEqual(sent, [{ op: 'archive', message_id: 'm' }]));
});

test('while something is selected, the buttons above the open letter mean that', () => {
  installTestBridge({ [IPC.getThreadMessages]: () => [] });
  const mailbox = createMailbox(getBridge().live);
  const { list, listed, triage } = mailbox;
  const rows = ['t', 'u', 'v'].map((threadId) => threadRowFromHeader(exampleHeader(threadId)));
  listed.set({ rows, shown: rows, statusByAccount: {} });
  mailbox.openRow(rows[0]!);
  list.selectAll(['u', 'v']);
  showConversation(mailbox, []);
  const archive = () => fireEvent.click(screen.getByRole('button', { name: 'Archive (e)' }));
  archive();
  // The open letter t is not among them: the selection comes before it for the same button.
  assert.deepEqual([...triage.snapshot().hidden.keys()], ['u', 'v']);
  archive();
  // The first click emptied the selection, so the second one means the open letter. The map keeps
  // the order of insertion, which puts t last.
  assert.deepEqual([...triage.snapshot().hidden.keys()], ['u', 'v', 't']);
});
