// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, configure, fireEvent, render, screen, waitFor, within } from '@testing-library/react';
import { afterEach, beforeEach, test, vi } from 'vitest';
import { IPC, MESSAGE_EXPORT_IPC } from '../../../bridge/channels.ts';
import type { AttachmentIndexEntry, AttachmentIndexResult, ListAttachmentsRequest } from '../../../bridge/export.ts';
import { PageDataSource } from '../../data/live/DataSourceProvider.tsx';
import { MAX_FILE_BYTES } from '../../engine/frames.ts';
import { getBridge } from '../bridge/bridge.ts';
import { subscribeComposeRequests } from '../composer/composeBus.ts';
import type { ComingFiles, ComposeMode } from '../composer/draft.ts';
import { installTestBridge } from '../testBridge.ts';
import { toasts } from '../toast/toasts.ts';
import { harvestAttachmentsForAccounts, resolveAttachmentsIndex } from './attachmentsData.ts';
import { arrangeFiles, NO_CHOICES, rowOfFile, toggleChoice, type AttachmentSourceRef } from './attachmentsModel.ts';
import { createAttachmentsStore } from './attachmentsStore.ts';
import { AttachmentsView, type AttachmentsViewProps } from './AttachmentsView.tsx';
import { filesCursor, filesPlace, FIRST_FILES_PLACE } from './filesPlace.ts';

// A busy computer draws late.
configure({ asyncUtilTimeout: 10_000 });

// The list asks how large it is, which no page without a window can tell.
beforeEach(() => {
  // jsdom does no layout and answers 0 for every height, which would leave the list no room for
  // rows. The getter sits on the prototype, so each element claims 600 pixels until
  // `restoreAllMocks` puts the original back.
  vi.spyOn(Element.prototype, 'clientHeight', 'get').mockReturnValue(600);
});
afterEach(() => {
  // Unmounting comes first, so that no view is still listening when the stores are emptied. Those
  // stores belong to modules and outlive a test; without the resets a filter or cursor of one test
  // would greet the next.
  cleanup();
  toasts.clear();
  filesPlace.set(FIRST_FILES_PLACE);
  filesCursor.reset();
  vi.restoreAllMocks();
});

/**
 * Local time and not UTC, because the date filters count from local midnight. At noon, whole days
 * can be subtracted without landing near the edge of a day.
 */
const NOON = new Date(2030, 5, 15, 12).getTime();
const DAY_MS = 86_400_000;

/**
 * The thread and message ids are made from the filename, so files with different names get
 * different row ids, and two with the same name in one account would share one.
 */
const entry = (filename: string, more: Partial<AttachmentIndexEntry> = {}): AttachmentIndexEntry => ({
  accountId: 'a',
  threadId: `thread ${filename}`,
  messageId: `message ${filename}`,
  attachmentId: '2',
  filename,
  mimeType: 'application/octet-stream',
  sizeBytes: 2048,
  subject: 'Papers',
  fromEmail: 'ada@x.example',
  fromName: 'Ada',
  dateMs: NOON,
  ...more,
});
/**
 * The label is the account id in capitals, 'a' becoming 'A', so an expectation shows whether the
 * label or the id was used.
 */
const rowOf = ({ mimeType, dateMs, ...file }: AttachmentIndexEntry) =>
  rowOfFile({ ...file, mime: mimeType, date: dateMs, accountLabel: file.accountId.toUpperCase() });

test('filters stack, and each says how many files it would leave', () => {
  // The capital ending must count like a small one, `scan` has no ending and is known by its MIME
  // type alone, and `data.qqq` has neither a known type nor a valid date.
  const files = [
    entry('plan.PDF', { dateMs: NOON }),
    entry('scan', { mimeType: 'application/pdf', dateMs: NOON - 3 * DAY_MS, accountId: 'b' }),
    entry('tour.jpeg', { dateMs: NOON - 40 * DAY_MS, fromEmail: 'Bob@x.example', fromName: null }),
    entry('sums.xlsx', { dateMs: NOON - 800 * DAY_MS }),
    entry('data.qqq', { dateMs: Number.NaN, accountId: 'b' }),
  ].map(rowOf);
  // Gives the visible files as the first text and each filter group as a further one. The choices
  // are folded through `toggleChoice`, so naming the same pair twice would take it back.
  const shown = (...chosen: ['type' | 'date' | 'sender' | 'account', string][]) => {
    const choices = chosen.reduce((all, [name, value]) => toggleChoice(all, name, value), NO_CHOICES);
    const { visible, groups } = arrangeFiles(files, choices, 'newest', NOON);
    const options = groups.map(({ title, options: all }) => [
      title,
      ...all.map(({ label, count }) => `${label} ${count}`),
    ]);
    return [
      visible.map(({ filename, typeLabel }) => `${filename}:${typeLabel}`).join(' '),
      ...options.map((all) => all.join(', ')),
    ];
  };
  // The date spans overlap, so their counts add up to 10 for 5 files: `plan.PDF` is in four of
  // them and `scan` in three. `tour.jpeg`, 40 days old, is only in the last twelve months, and the
  // file without a date counts as older.
  assert.deepEqual(shown(), [
    'plan.PDF:PDF scan:PDF tour.jpeg:JPEG sums.xlsx:XLSX data.qqq:QQQ',
    'Type, PDFs 2, Images 1, Spreadsheets 1, Other files 1',
    'Date, Today 1, Last 7 days 2, Last 30 days 2, Last 12 months 3, Older 2',
    'Mailbox, A 3, B 2',
    'From, Ada 4, Bob@x.example 1',
  ]);
  // A file that misses one group still counts within that group: `scan` is only in the wrong
  // mailbox and gives B its 1, `sums.xlsx` is only of the wrong type and gives Spreadsheets its 1.
  // `data.qqq` misses both and counts nowhere, so Other files is gone.
  assert.deepEqual(shown(['type', 'pdf'], ['type', 'image'], ['account', 'a']), [
    'plan.PDF:PDF tour.jpeg:JPEG',
    'Type, PDFs 1, Images 1, Spreadsheets 1',
    'Date, Today 1, Last 7 days 1, Last 30 days 1, Last 12 months 2',
    'Mailbox, A 2, B 1',
    'From, Ada 1, Bob@x.example 1',
  ]);
});

test('of a long list of senders the chosen one stays in sight', () => {
  // Twenty senders with two files each stand before the rare one, which has a single file and so
  // comes last by count.
  const files = Array.from({ length: 40 }, (_, at) =>
    entry(`${at}.pdf`, { fromEmail: `${at % 20}`, fromName: `${at % 20}` }),
  );
  const last = entry('last.pdf', { fromEmail: 'rare', fromName: 'Rare' });
  const { groups } = arrangeFiles(
    [...files, last].map(rowOf),
    toggleChoice(NO_CHOICES, 'sender', 'rare'),
    'newest',
    NOON,
  );
  const senders = groups.find(({ name }) => name === 'sender')!.options.map(({ label }) => label);
  // Of 21 senders 12 are shown. The chosen one takes a place from the more frequent ones, yet
  // stays at the end, because choosing does not change the order.
  assert.deepEqual([senders.length, senders.at(-1)], [12, 'Rare']);
});

const header = (threadId: string, has_attachment = true) => ({ thread_id: threadId, has_attachment });
const message = (accountId: string, threadId: string) => ({
  account_id: accountId,
  thread_id: threadId,
  message_id: `m ${threadId}`,
  subject: null,
  from: { email: 'ada@x.example', display_name: null },
  date: '2030-01-01T12:00:00Z',
  attachments: [{ attachment_id: '2', filename: `${threadId}.pdf`, mime_type: 'application/pdf', size_bytes: 1 }],
});

test('without an index the mailboxes are looked through, and one that fails takes nothing from the others', async () => {
  // `a` has a conversation without files that must not be read, `b` has one of two that fails,
  // `silent` has only one that fails, and `down` cannot even be listed.
  const lists: Record<string, () => unknown> = {
    a: () => [header('a1'), header('a2', false)],
    b: () => [header('b1'), header('broken')],
    silent: () => [header('broken')],
    down: () => Promise.reject(new Error('down')),
  };
  installTestBridge({
    [IPC.listThreads]: ({ accountId }: { accountId: string }) => lists[accountId]!(),
    // The first letter of a thread id is the account it belongs to: 'a1' gives a message of
    // account 'a' with the file 'a1.pdf'.
    [IPC.getThreadMessages]: (id: string) => (id === 'broken' ? Promise.reject(new Error()) : [message(id[0]!, id)]),
  });
  // `b` has no label and is shown by its id. `silent` counts as failed just like `down`, so the
  // two together leave nothing to answer with. A blank id is dropped before anything is asked,
  // which is a missing source and not a bad response.
  const cases: [accountIds: string[], answer: string][] = [
    [['a', 'b'], 'A: a1.pdf, b: b1.pdf'],
    [['down', 'silent', 'b'], 'b: b1.pdf'],
    [['down', 'silent'], 'bad_response'],
    [[' '], 'no_source'],
  ];
  for (const [accountIds, answer] of cases) {
    const result = await harvestAttachmentsForAccounts({ accountIds, accountLabels: { a: 'A' } });
    const told = result.ok
      ? result.items.map(({ accountLabel, filename }) => `${accountLabel}: ${filename}`).join(', ')
      : result.reason;
    assert.equal(told, answer);
  }
  // A rejecting loader must come back as an answer with the error's text, not as an exception.
  const failing = { loadItems: () => Promise.reject(new Error('the host is gone')) };
  assert.deepEqual(await resolveAttachmentsIndex(failing), { ok: false, reason: 'the host is gone' });
  // With the bridge gone, and neither a loader nor a source given, there is nothing left to read
  // from.
  Object.assign(globalThis, { tavren: undefined });
  assert.deepEqual(await resolveAttachmentsIndex({}), { ok: false, reason: 'no_source' });
});

test('with neither an index nor a list of mailboxes, the files are those of the page’s own source', async () => {
  installTestBridge({
    // No accounts are listed, so the view has no mailboxes of its own to go through and must turn
    // to the source that surrounds it.
    [IPC.accountsList]: () => ({ accounts: [] }),
    [IPC.getInitialPageForAccount]: (accountId: string) => ({ accountId, folder: 'inbox', headers: [], total: 1 }),
    [IPC.listThreads]: ({ accountId }: { accountId: string }) => [header(`${accountId}1`)],
    [IPC.getThreadMessages]: (id: string) => [message(id[0]!, id)],
  });
  const bridge = getBridge();
  // Only the index function is taken away, in a copy of the bridge. The index counts as present
  // when `listAttachments` is a function, so this alone sends the view to the conversations.
  Object.assign(globalThis, { tavren: { ...bridge, live: { ...bridge.live, listAttachments: undefined } } });
  render(
    <PageDataSource deps={{ readerBridge: bridge.live }} activeAccountId="a">
      <AttachmentsView />
    </PageDataSource>,
  );
  assert.ok(await screen.findByRole('option', { name: /a1\.pdf/ }));
});

test('a slow answer never covers a newer one', async () => {
  const store = createAttachmentsStore();
  // This promise stays open until the test settles it by hand, which fixes the order of the two
  // answers without timers.
  const slow = Promise.withResolvers<{ ok: false; reason: string }>();
  const readMore = () => slow.promise;
  // Not awaited here: it cannot finish before `slow` is resolved, and the second load has to
  // overtake it.
  const first = store.load({ readFirst: () => slow.promise, readMore });
  await store.load({ readFirst: async () => ({ ok: true, items: [rowOf(entry('new.pdf'))] }), readMore });
  // The late answer is a failure on purpose. Had the store taken it, the state would no longer be
  // 'ready'.
  slow.resolve({ ok: false, reason: 'late' });
  await first;
  assert.equal(store.snapshot().load.kind, 'ready');
});

/**
 * Parameters of type `never` let handlers with any parameter list be assigned, so each test can
 * type its own request.
 */
type Answer = (...args: never[]) => unknown;

/**
 * Draws the view over a bridge with one account, 'a', whose index answers through `list`. `more`
 * is spread last, so it can add channels or replace the ones set here.
 */
function show(
  list: (request: ListAttachmentsRequest) => AttachmentIndexResult,
  props: AttachmentsViewProps = {},
  more: Record<string, Answer> = {},
) {
  installTestBridge({
    [IPC.accountsList]: () => ({
      accounts: [{ account_id: 'a', email: 'me@a.example', display_name: 'Work', source: 'local' }],
    }),
    [IPC.accountsGetDisplayNameOverrides]: () => ({}),
    [IPC.exportListAttachments]: list,
    ...more,
  });
  render(<AttachmentsView {...props} />);
}
/**
 * A null cursor marks the last page, so nothing older is asked for afterwards.
 */
const page = (...files: AttachmentIndexEntry[]) => ({ ok: true, items: files, nextCursor: null }) as const;
const rows = () => screen.getAllByRole('option');
/**
 * The key goes to whatever has the focus, so a test must focus the list first. The result is false
 * when a handler prevented the default, which means the view took the key, and true when it let
 * the key pass.
 */
const press = (key: string, more: object = {}) => fireEvent.keyDown(document.activeElement!, { key, ...more });
const toastTexts = () => toasts.snapshot().map(({ variant, message: text }) => `${variant}: ${text}`);

test('older files join by themselves, and a failure of theirs stands beside those that are there', async () => {
  // Holds one failure that is popped when used, so the first request for the last page fails and
  // the retry succeeds.
  const failures = ['index_failed'];
  show(({ cursor = '0' }) => {
    // The cursor is compared first, so the failure is not used up by the pages '0' and '1'. Those
    // give two files, then page '2' fails, and after the retry its file makes three.
    const reason = cursor === '2' && failures.pop();
    if (reason) return { ok: false, reason };
    return { ok: true, items: [entry(`${cursor}.pdf`)], nextCursor: cursor === '2' ? null : `${Number(cursor) + 1}` };
  });
  await screen.findByText(/Older files couldn’t be read/);
  assert.equal(rows().length, 2);
  assert.ok(screen.getByText('2 files so far'));
  fireEvent.click(screen.getByText('Try again'));
  await screen.findByText('3 files');
  assert.ok(!screen.queryByText(/Older files/));
});

test('no files, and a list that could not be read, never look alike', async () => {
  show(() => page());
  assert.ok(await screen.findByText('No attachments'));
  // The first view has to go before the second is drawn, or the queries would find both.
  cleanup();
  // The first read pops the failure; from then on `pop` gives undefined and the page with the file
  // is the answer.
  const answers: AttachmentIndexResult[] = [{ ok: false, reason: 'engine_unavailable' }];
  show(() => answers.pop() ?? page(entry('back.pdf')));
  const failure = await screen.findByRole('alert');
  assert.match(failure.textContent, /^Couldn’t load your attachments.*engine isn’t running/);
  fireEvent.click(screen.getByText('Try again'));
  assert.ok(await screen.findByRole('option', { name: /^back\.pdf/ }));
});

test('the keyboard moves, selects and looks closer', async () => {
  show(() => page(entry('a.pdf'), entry('b.pdf'), entry('c.pdf')));
  await screen.findAllByRole('option');
  act(() => screen.getByRole('listbox').focus());
  // Sums up the view as the cursor's letter, the selected letters in brackets and the file in the
  // details. 'c [b] c.pdf' means the cursor is on c, b is selected and c is open beside the list.
  const state = () => {
    const cursor = document.getElementById(screen.getByRole('listbox').getAttribute('aria-activedescendant') ?? '');
    // The selection is looked for both as a property and as an attribute, because a DOM may not
    // reflect the one in the other.
    const selected = rows().filter(
      (row) => row.ariaSelected === 'true' || row.getAttribute('aria-selected') === 'true',
    );
    const peek = document.querySelector('.file-peek')?.getAttribute('aria-label');
    const name = (row: Element | null) => row?.getAttribute('aria-label')?.[0];
    return `${name(cursor)} [${selected.map(name).join('')}]${peek ? ` ${peek}` : ''}`;
  };
  // The steps build on each other, so their order matters. The cursor stops at both ends, Shift
  // takes the file it leaves and the one it reaches, and the open details follow the cursor.
  // Escape closes the details first and only then drops the selection.
  const steps: [key: string, more: object, after: string][] = [
    ['ArrowUp', {}, 'a []'],
    ['j', {}, 'b []'],
    ['ArrowDown', { shiftKey: true }, 'c [bc]'],
    ['ArrowDown', {}, 'c [bc]'],
    ['x', {}, 'c [b]'],
    ['Enter', {}, 'c [b] c.pdf'],
    ['k', {}, 'b [b] b.pdf'],
    ['Escape', {}, 'b [b]'],
    ['Escape', {}, 'b []'],
    ['a', { ctrlKey: true }, 'b [abc]'],
  ];
  for (const [key, more, after] of steps) {
    // False means that the view took the key, which must hold for every step, also where the
    // cursor has nowhere to go.
    assert.equal(press(key, more), false, key);
    assert.equal(state(), after, key);
  }
  // The last step left all three files selected. This Escape clears them; the next finds nothing
  // to undo and must pass on to whatever lies around the view.
  press('Escape');
  assert.equal(press('Escape'), true);

  const [filter] = screen.getAllByRole('button', { name: /^PDFs/ });
  act(() => filter!.focus());
  // A space on a focused button belongs to the button, so the list must leave it alone.
  // `fireEvent` makes no click out of a key, hence the click that follows.
  assert.equal(press(' '), true);
  fireEvent.click(filter!);
  // From a filter beside the list, an arrow brings the focus back to the list.
  press('ArrowDown');
  assert.ok(document.activeElement === screen.getByRole('listbox'));
});

test('whoever comes back finds the filters, the order, the cursor and the details as they were', async () => {
  const files = [entry('b.pdf'), entry('a.pdf'), entry('c.pdf'), entry('d.png')];
  const names = () => rows().map((row) => row.getAttribute('aria-label')!.split(',')[0]);
  const cursorName = () => document.querySelector('.file-row.cursor')!.getAttribute('aria-label')!.split(',')[0];
  show(() => page(...files));
  fireEvent.click(await screen.findByRole('button', { name: /^PDFs/ }));
  fireEvent.keyDown(screen.getByRole('button', { name: /^Sort/ }), { key: 'Enter' });
  fireEvent.click(await screen.findByRole('menuitemcheckbox', { name: 'Name' }));
  await screen.findByRole('button', { name: 'Sort: Name' });
  act(() => screen.getByRole('listbox').focus());
  // By name and with PDFs only, the order is a, b, c, so one step from the top puts the cursor on
  // b. Enter then opens its details.
  press('j');
  press('Enter');
  press('x');
  // Only the view is unmounted. The module's state stays, as it does when somebody leaves this
  // view and returns.
  cleanup();

  // A new file arrives at the front of the answer, so a cursor remembered only as a position in
  // the loaded files would point at a different one.
  show(() => page(entry('new.pdf'), ...files));
  await screen.findAllByRole('option');
  assert.deepEqual([names(), cursorName()], [['a.pdf', 'b.pdf', 'c.pdf', 'new.pdf'], 'b.pdf']);
  assert.ok(screen.getByRole('complementary', { name: 'b.pdf' }));
  // Five files are loaded and four are counted: `d.png` is still held back by the filter that was
  // chosen before leaving.
  assert.ok(screen.getByText('4 files'));
});

test('Escape leaves the filters before it leaves the view', async () => {
  show(() => page(entry('a.pdf'), entry('b.png')));
  const button = await screen.findByRole('button', { name: 'Filters' });
  const list = screen.getByRole('listbox');
  const isShown = () => button.getAttribute('aria-expanded') === 'true';
  const filter = (name: RegExp) => screen.getByRole('button', { name });
  // Opening the filters moves the focus to the first of them, so the keys that follow go there and
  // not to the list.
  fireEvent.click(button);
  assert.ok(isShown() && document.activeElement === filter(/^PDFs/));
  // What lies below them must not move.
  assert.equal(press('ArrowDown'), true);
  // Closing must hand the focus back to the button, or it would be lost together with the hidden
  // filters.
  assert.equal(press('Escape'), false);
  assert.ok(!isShown() && document.activeElement === button);
  fireEvent.click(button);
  // Moving the focus to the list closes the filters as well, without Escape.
  act(() => list.focus());
  assert.ok(!isShown());

  // Where they stand beside the list
  act(() => filter(/^PDFs/).focus());
  // Nothing is chosen and nothing is opened over the list, so Escape has nothing to do here and
  // passes on. Once a filter is chosen, the same key is taken and leads to the list, and only the
  // one after it passes.
  assert.equal(press('Escape'), true);
  fireEvent.click(filter(/^PDFs/));
  assert.equal(press('Escape'), false);
  assert.ok(document.activeElement === list);
  assert.equal(press('Escape'), true);
});

test('each outcome of opening and saving names the file', async () => {
  // Reassigned for each case. The bridge is installed once, so its handlers must look these up at
  // the moment of the call; handing over the functions themselves would fix the first answers for
  // good.
  let open: Answer = () => ({});
  let save: Answer = () => ({});
  show(
    () => page(entry('invoice.pdf')),
    {},
    {
      [IPC.engineDownloadAttachment]: (...args) => open(...args),
      [MESSAGE_EXPORT_IPC.saveAttachment]: (...args) => save(...args),
    },
  );
  await screen.findAllByRole('option');
  // The technical tail of an offline reason is not shown, and an unknown reason adds nothing to
  // the sentence. The name in a successful answer replaces the row's own, an error without text
  // gets a general one, and of a saved path only the last folder is named. Cancelling is no
  // failure and stays silent.
  const cases: [button: string, answer: Answer, toast: string | undefined][] = [
    [
      'Open',
      () => ({ ok: false, reason: 'offline: 127.0.0.1: connection refused' }),
      "danger: Couldn't open invoice.pdf (the mail server can’t be reached, and only it has this).",
    ],
    [
      'Open',
      () => ({ ok: false, reason: 'open_failed' }),
      "danger: Couldn't open invoice.pdf (no program on this computer could open it).",
    ],
    ['Open', () => ({ ok: false, reason: 'unexpected_event:x' }), "danger: Couldn't open invoice.pdf."],
    ['Open', () => ({ ok: true, opened: true, filename: 'invoice-final.pdf' }), 'success: Opened invoice-final.pdf.'],
    ['Open', () => Promise.reject(new Error('gone')), 'danger: Couldn’t open “invoice.pdf” — gone.'],
    ['Open', () => Promise.reject(new Error('')), 'danger: Couldn’t open “invoice.pdf” — the download failed.'],
    ['Save', () => ({ ok: true, path: '/home/ada/Papers/invoice.pdf' }), 'success: Saved invoice.pdf in Papers.'],
    ['Save', () => ({ ok: false, reason: 'canceled' }), undefined],
    ['Save', () => ({ ok: false, reason: 'disk_full' }), 'danger: Couldn’t save “invoice.pdf”. The disk is full.'],
  ];
  for (const [button, answer, toast] of cases) {
    toasts.clear();
    // Both get the answer, since only the button named by the case is pressed.
    open = save = answer;
    fireEvent.click(screen.getByLabelText(`${button} invoice.pdf`));
    // A fixed short wait lets the pending promises finish. Waiting for a toast would not do,
    // because the cancelled save must show none.
    await act(() => new Promise((done) => setTimeout(done, 5)));
    assert.deepEqual(toastTexts(), toast === undefined ? [] : [toast]);
  }
});

test('a file is forwarded from the mailbox that received it, and one that cannot come along is missed', async () => {
  const asked: unknown[] = [];
  const staged = { fileName: 'plan.pdf', mimeType: 'application/pdf', sizeBytes: 3, sha256: 'f'.repeat(64) };
  show(
    () => page(entry('plan.pdf'), entry('gone.pdf'), entry('huge.pdf', { sizeBytes: 30_000_000 })),
    {},
    {
      [IPC.composeStageMessageFiles]: (request: { files: { filename: string }[] }) => {
        // Keeps a record of what the host was asked for, so the test can show that the huge file
        // never got that far.
        asked.push(request.files[0]!.filename);
        // An empty list is how the host says that it could not provide the file.
        return request.files[0]!.filename === 'gone.pdf' ? [] : [{ ...staged, attachmentId: '2' }];
      },
    },
  );
  await screen.findAllByRole('option');
  const opened: [mode: ComposeMode, coming?: ComingFiles][] = [];
  // The listener is removed right after the clicks, so the composer must be asked for during each
  // click. The files themselves may come later, through `arrived`.
  const stop = subscribeComposeRequests((mode, coming) => opened.push([mode, coming]));
  for (const name of ['plan', 'gone', 'huge']) fireEvent.click(screen.getByLabelText(`Forward ${name}.pdf`));
  stop();
  // No letter comes for the next keys.
  fireEvent.pointerDown(document.body);
  const told = await Promise.all(
    opened.map(async ([mode, coming]) => {
      assert.ok(mode.kind === 'forward');
      const arrived = await coming?.arrived;
      // What the mode says about omitted files goes first; only where it says nothing does the
      // result of the arrival decide.
      const isMissed = mode.source.originalAttachmentsOmitted ?? arrived?.areSomeMissing;
      return [mode.accountId, mode.source.from, arrived?.attachments.map(({ name }) => name) ?? [], isMissed];
    }),
  );
  assert.deepEqual(told, [
    ['a', 'Ada <ada@x.example>', ['plan.pdf'], false],
    ['a', 'Ada <ada@x.example>', [], true],
    ['a', 'Ada <ada@x.example>', [], true],
  ]);
  // 30,000,000 bytes are refused by size alone, before the host is asked.
  assert.deepEqual(asked, ['plan.pdf', 'gone.pdf']);
  // Sorted because one toast depends on an answer from the host and the other does not, so their
  // order is no part of the promise.
  assert.deepEqual(toastTexts().sort(), [
    'danger: Couldn’t fetch “gone.pdf”. This message is without it.',
    'danger: “huge.pdf” is too large to be sent. This message is without it.',
  ]);
});

test('what the host cannot do says so; what it can gets the file', async () => {
  const row = rowOf(entry('plan.pdf'));
  // The index is empty, so the row on the page can only come from `items`.
  show(() => page(), { items: [row] });
  const unwired = await screen.findByTitle('Open-in-thread isn’t wired yet');
  // The button is marked with `aria-disabled`, which leaves its explaining title within reach. The
  // row cannot be dragged as long as no host handles the drag.
  assert.deepEqual([unwired.ariaDisabled, rows()[0]!.draggable], ['true', false]);
  cleanup();

  const calls: string[] = [];
  // Writes down which handler ran and for which thread and message, so one comparison covers both
  // the call and the reference it was given.
  const note = (what: string) => (file: AttachmentSourceRef) =>
    calls.push(`${what} ${file.threadId}, ${file.messageId}`);
  show(() => page(), { items: [row], onOpenInThread: note('mail'), onDragStartAttachment: note('drag') });
  fireEvent.click(await screen.findByTitle('Open source message'));
  fireEvent.dragStart(rows()[0]!);
  assert.deepEqual(calls, ['mail thread plan.pdf, message plan.pdf', 'drag thread plan.pdf, message plan.pdf']);
  const { accountId, messageId, attachmentId } = rows()[0]!.dataset;
  assert.deepEqual([accountId, messageId, attachmentId], ['a', 'message plan.pdf', '2']);
  // Other elements in the row may carry the same title, so the last of them is the one checked.
  // The wait allows for a row that is still being drawn.
  await waitFor(() =>
    assert.equal(within(rows()[0]!).getAllByTitle('plan.pdf').at(-1)!.className, 'att2-row-filename'),
  );
});

test('a file too large to be fetched says so before anybody asks for it', async () => {
  // Two sizes on either side of the limit: exactly `MAX_FILE_BYTES` is still fetched, one byte
  // more is not.
  const items = [MAX_FILE_BYTES, MAX_FILE_BYTES + 1].map((sizeBytes, at) => rowOf(entry(`${at}.mp4`, { sizeBytes })));
  show(() => page(), { items, onDragStartAttachment() {} });
  // Three answers for each file, for Open, Save and dragging, which must agree with one another.
  const able = (name: string) => [
    ...['Open', 'Save'].map((what) => !screen.getByLabelText(`${what} ${name}`).ariaDisabled),
    screen.getByRole('option', { name: new RegExp(`^${name}`) }).draggable,
  ];
  await screen.findAllByRole('option');
  assert.deepEqual([able('0.mp4'), able('1.mp4')], [Array(3).fill(true), Array(3).fill(false)]);
  // Choosing the row brings up the reason in words, where the buttons alone show only that they
  // are off.
  fireEvent.click(screen.getByRole('option', { name: /^1\.mp4/ }));
  assert.ok(screen.getByText('Too large to be fetched from here'));
});

test('a drag finds all that is selected in the page, also what is out of view', async () => {
  // Each file is a millisecond older than the one before, so with the newest first the order is
  // that of the numbers and 1999 comes last.
  const items = Array.from({ length: 2000 }, (_, at) => rowOf(entry(`${at}.pdf`, { dateMs: NOON - at })));
  show(() => page(), { items, onDragStartAttachment() {} });
  await screen.findAllByRole('option');
  act(() => screen.getByRole('listbox').focus());
  press('x');
  press('End');
  press('x');
  // The first file has long left the view when the last one is selected. It must still be in the
  // page, because whoever handles the drag looks for selected rows there.
  const selected = rows().filter((row) => row.getAttribute('aria-selected') === 'true');
  assert.deepEqual(
    selected.map((row) => row.querySelector<HTMLElement>('.att2-row-filename')!.title),
    ['0.pdf', '1999.pdf'],
  );
  // Keeping selected rows must not mean drawing all 2,000 of them.
  assert.ok(rows().length < 100);
  assert.ok(screen.getByText('2 selected · drag them out together'));
  // Now everything is selected, more than one drag can carry, so the text has to name the limit of
  // 25.
  press('a');
  assert.ok(screen.getByText('2,000 selected · drag up to 25 of them out together'));
});
