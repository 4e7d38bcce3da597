// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, fireEvent, render, screen, within } from '@testing-library/react';
import { afterEach, beforeEach, test, vi } from 'vitest';
import type { ExecuteTaskCommand } from '../../../bridge/gates.ts';
import { disconnectedConnector, type CommandInterpretResponse } from '../../connector/connector.ts';
import { exampleHeader } from '../../data/search/exampleHeader.ts';
import { PARTLY_EMPTIED } from '../../engine/failures.ts';
import type { CommandSink } from '../mailTasks.ts';
import { installTestBridge } from '../testBridge.ts';
import { toasts } from '../toast/toasts.ts';
import { CommandBar, type CommandBarProps } from './CommandBar.tsx';
import { commandBar, useCommandBarHotkey } from './commandBarStore.ts';
import { publishInboundSelection } from '../mailbox/inboundSelection.ts';
import { mailboxListScope } from '../mailbox/mailboxListScope.ts';
import { emptyTrash } from './mailChanges.ts';
import { navBus, type NavBusEvent } from './navBus.ts';

/**
 * The bar falls back on the account of the first header when no accountId is passed, so this has
 * to be the account_id that exampleHeader gives; the Trash test expects it in the sent command.
 */
const ME = 'acc:me@mail.example';
/**
 * "boards" finds only t1 here and "series b" only t2, which the tests below count on when they
 * press Enter or count rows.
 */
const headers = [
  exampleHeader('t1', { subject: 'Winter boards', unread_count: 1 }),
  exampleHeader('t2', { subject: 'Series B', snippet: 'Terms of the series' }),
];

/**
 * Calls to the window and events of navBus go into this one list, so that a test can check their
 * order as well.
 */
let calls: unknown[][];
let sent: ExecuteTaskCommand[];
/**
 * Only this sink records what it gets. The failing ones further down leave sent empty, which is
 * why their expected count is 0.
 */
const sink: CommandSink = async (command) => {
  sent.push(command);
  return { accepted: true, requestId: command.request_id };
};
/**
 * The void drops the number that push returns, so the callbacks give nothing back, as real ones
 * would.
 */
const called =
  (name: string) =>
  (...args: unknown[]) =>
    void calls.push([name, ...args]);
/**
 * It has no changeThread, so changes to a message go out through the sink instead of the window,
 * and nothing for an outbox, so that command is not offered.
 */
const ctx = {
  setView: called('setView'),
  cycleTheme: called('cycleTheme'),
  composeNew: called('composeNew'),
  runSearch: called('runSearch'),
  openThread: called('openThread'),
  askTavren: called('askTavren'),
};

beforeEach(() => {
  // New arrays are assigned rather than the old ones emptied. The closures above read the
  // variables when they are called, so they write to the new ones.
  [calls, sent] = [[], []];
  // The list measures itself, which nothing here can answer.
  Object.assign(globalThis, {
    ResizeObserver: class {
      observe() {}
      unobserve() {}
      disconnect() {}
    },
  });
  // jsdom has no scrollIntoView, and cmdk calls it on the row that becomes selected.
  Element.prototype.scrollIntoView = () => {};
  // The routes are read when the bridge is asked, so a test can set them just before it opens the
  // bar. The thread "archived" is known only here, not among the loaded headers.
  installTestBridge({
    'tavren:live:account-routes': () => routes,
    'tavren:live:get-thread': ({ threadId }: { threadId: string }) =>
      threadId === 'archived' ? exampleHeader('archived', { subject: 'Quay rent' }) : null,
  });
  // Opening a thread also passes a search expression along. The thread's id comes first, so such
  // an event is noted as its id and a plain search as its term.
  navBus.subscribe((event: NavBusEvent) => void calls.push(['navBus', event.threadId ?? event.searchTerm]));
});
afterEach(() => {
  cleanup();
  // These stores live in modules and outlast the unmounted tree, so each has to be put back by
  // hand or the next test starts with an open bar or an old selection.
  act(() => {
    commandBar.close();
    publishInboundSelection(null);
  });
  navBus.reset();
  mailboxListScope.reset();
  toasts.clear();
  routes = {};
});
/**
 * The hooks above name this variable before its declaration, which works because they run only
 * after the whole module has been evaluated.
 */
let routes: Record<string, { route: string; writable: boolean }> = {};

/**
 * There is a combobox only while the input is shown: not when the bar is closed, and not while it
 * asks for a confirmation.
 */
const input = () => screen.getByRole<HTMLInputElement>('combobox');
/**
 * The whole value is set in one change, not key by key. The async act also lets promises that are
 * already settled take effect before the test goes on.
 */
const type = (value: string) => act(async () => void fireEvent.change(input(), { target: { value } }));
/**
 * The key goes to whatever has the focus, so a test that presses Enter also depends on the focus
 * being where a user would have it.
 */
const press = (key: string, held = {}) =>
  act(async () => void fireEvent.keyDown(document.activeElement ?? document.body, { key, ...held }));
const choose = (text: string | RegExp) => act(async () => void fireEvent.click(screen.getByText(text)));
const toastTexts = () => toasts.snapshot().map(({ message }) => message);

/** The window has the key, which works before the bar's code is there. */
function HotKey() {
  useCommandBarHotkey();
  return null;
}

/**
 * The props are spread last, so a test can replace the sink, the connector or the account.
 */
async function open(props: Partial<CommandBarProps> = {}): Promise<void> {
  render(
    <>
      <HotKey />
      <button type="button">Before</button>
      <CommandBar connector={disconnectedConnector()} headers={headers} ctx={ctx} emptyTrashSink={sink} {...props} />
    </>,
  );
  // The focus starts on a button outside the bar, so that its return there after closing can be
  // told from never having moved.
  screen.getByText('Before').focus();
  await press('k', { ctrlKey: true });
}

test('one key opens it, typing and Enter are enough, and the focus returns', async () => {
  await open();
  assert.ok(document.activeElement === input());
  assert.match(document.body.textContent, /pick an action/);
  assert.ok(screen.getByText('Compose new message'));
  // The window has no outbox yet.
  assert.ok(!screen.queryByText('Open Outbox'));

  await type('boards');
  await press('Enter');
  // The window is told first and navBus second, and both get the same thread.
  assert.deepEqual(calls, [
    ['openThread', 't1'],
    ['navBus', 't1'],
  ]);
  assert.ok(!screen.queryByRole('combobox'));
  assert.ok(document.activeElement === screen.getByText('Before'));

  await press('K', { metaKey: true });
  await press('Escape');
  assert.ok(!commandBar.isOpen());
});

test('a text leads to commands, to all mail and to the assistant', async () => {
  await open();
  await type('/theme');
  assert.ok(screen.getByText('Actions'));
  assert.ok(!screen.queryByText('Compose new message'));
  await type('?');
  assert.ok(within(screen.getByRole('region', { name: 'Command bar help' })).getByText('Search'));

  await type('series b');
  await choose('Ask Tavren: series b');
  assert.match(document.body.textContent, /Tavren isn’t connected/);
  // The typed words may stand in elements of their own within the snippet, and getByText compares
  // the text directly inside one element, so only the part before "series" is looked for.
  assert.ok(screen.getByText('Terms of the', { exact: false }));
  // This row can still be chosen because asking the assistant leaves the bar open, while searching
  // all mail closes it.
  await choose('Search all mail for "series b"');
  assert.deepEqual(calls, [
    ['askTavren', 'series b'],
    ['runSearch', 'series b'],
    ['navBus', 'series b'],
  ]);
});

test('the Trash is emptied after a yes that names its mailbox', async () => {
  const accounts = [
    { accountId: ME, displayName: 'Private' },
    { accountId: 'b', displayName: 'Work' },
  ];
  // With two mailboxes the question has to name one. No accountId is passed, so it is that of the
  // first header, ME, shown as "Private".
  mailboxListScope.publish({ filter: null, accounts });
  await open();
  await type('/trash');
  await press('Enter');
  assert.match(
    screen.getByRole('alertdialog', { name: 'Confirm: Empty trash' }).textContent,
    /Mailbox: Private.*This permanently deletes everything in Trash/,
  );
  await choose('Cancel');
  // The text is kept by the panel and not by the input, which was unmounted while the question
  // stood there.
  assert.equal(input().value, '/trash');
  assert.ok(document.activeElement === input());
  assert.deepEqual(sent, []);

  // The same command is still highlighted after the cancel, so Enter alone leads back to the
  // question.
  await press('Enter');
  await act(async () => void fireEvent.click(screen.getByRole('button', { name: 'Empty trash' })));
  assert.deepEqual(
    sent.map(({ account_id, task }) => [account_id, task]),
    [[ME, { op: 'empty_trash' }]],
  );
  assert.ok(!commandBar.isOpen());
  assert.deepEqual(toastTexts(), []);
});

const READ_ONLY = 'Read-only — connected via Tavren. Add it as a native account to change mail from here.';
/**
 * This sink resolves with a refusal, whereas the later rows reject. Both ways have to end in a
 * toast.
 */
const refusing: CommandSink = async () => ({
  accepted: false,
  rejection: { code: 'unknown_account', message: 'engine refused: folder locked' },
});
/**
 * The first two rows differ only in their route: an account "platform:7" is written to when its
 * route says writable, and counts as read-only when it has none.
 */
const endings: [accountId: string, sink: CommandSink, route: object | null, sentCount: number, toast: string[]][] = [
  ['platform:7', sink, { route: 'engine', writable: true }, 1, []],
  ['platform:7', sink, null, 0, [READ_ONLY]],
  [ME, sink, { route: 'platform', writable: false }, 0, [READ_ONLY]],
  [ME, refusing, null, 0, ['That change was not applied: engine refused: folder locked']],
  [ME, () => Promise.reject(new Error(' ')), null, 0, ['That change was not applied.']],
  [
    ME,
    () => Promise.reject(new Error(`${PARTLY_EMPTIED}some are on their way`)),
    null,
    0,
    ['Not everything was deleted: some are on their way'],
  ],
];

test('what can’t be changed is said, and nothing is sent to a read-only mailbox', async () => {
  for (const [accountId, emptyTrashSink, route, sentCount, toast] of endings) {
    // This has to come before open, since the routes are asked for when the bar is rendered.
    routes = route ? { [accountId]: route as { route: string; writable: boolean } } : {};
    await open({ accountId, emptyTrashSink });
    await type('/trash');
    await press('Enter');
    await act(async () => void fireEvent.click(screen.getByRole('button', { name: 'Empty trash' })));
    assert.deepEqual([sent.length, toastTexts()], [sentCount, toast]);
    cleanup();
    toasts.clear();
    // The count is per row, so what the first row sent must not be counted in the second.
    sent = [];
  }
});

test('a Trash that takes long to empty is said to be on its way', async () => {
  vi.useFakeTimers();
  const emptied = Promise.withResolvers<{ accepted: true; requestId: number }>();
  // The function is called without the bar, and its sink stays pending until the test resolves it,
  // so the toast can only come from the waiting itself.
  const work = emptyTrash(ME, { sink: () => emptied.promise, routes: {} });
  await vi.advanceTimersByTimeAsync(6000);
  vi.useRealTimers();
  assert.match(toastTexts().join(), /takes long.*It goes on/);
  // The work is brought to its end and awaited, so that nothing of it reaches into the next test.
  emptied.resolve({ accepted: true, requestId: 1 });
  await work;
});

test('"archive this" archives the open message in its own mailbox', async () => {
  // The open message belongs to "b" while the bar's own account is ME. The command must go to the
  // message's mailbox, or the wrong account would be asked for m9.
  publishInboundSelection({ messageId: 'm9', purifiedHtml: '', threadId: 't2', accountId: 'b' });
  await open();
  await type('archive this');
  await press('Enter');
  assert.deepEqual(
    sent.map(({ account_id, task }) => [account_id, task]),
    [['b', { op: 'archive', message_id: 'm9' }]],
  );
});

test('an incomplete search keeps its rows and says what is missing', async () => {
  const found = {
    headers: [exampleHeader('far', { subject: 'Far boards' })],
    serverWarning: 'The server took too long.',
  };
  await open({ accountLabel: 'Work', searchPort: { search: async () => found } });
  await type('boards');
  const chip = await screen.findByText('local only');
  // No unsearched folders are named in the answer, so the chip falls back on "local only" and
  // keeps the server's words for its title.
  assert.equal(chip.title, found.serverWarning);
  assert.match(chip.getAttribute('aria-label')!, /^Search is incomplete/);
  assert.ok(screen.getByText('Work · All folders'));
  const mail = document.querySelector('[data-search-source="fts"]')!;
  // The two rows are t1 from the loaded headers and "far" from the port: the warning removes
  // neither.
  assert.equal(within(mail as HTMLElement).getAllByRole('option').length, 2);
});

/**
 * Opens the bar with a connector that gives the same answer to everything, asks, and returns all
 * text on the page once that answer is drawn.
 */
async function ask(value: CommandInterpretResponse, props: Partial<CommandBarProps> = {}): Promise<string> {
  await open({ connector: { commandInterpret: async () => ({ ok: true, value }) }, ...props });
  await type('book a table');
  await choose('Ask Tavren: book a table');
  return document.body.textContent;
}

test('what can’t be drawn takes neither the bar nor its keys along', async () => {
  // React reports an error that a boundary catches on the console too, which would clutter the
  // output of a passing test.
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // An object is no valid child in React, so drawing this answer throws. The cast gets it past the
  // type check.
  const broken = { kind: 'answer', text: {} } as unknown as CommandInterpretResponse;
  assert.match(await ask(broken), /The list stopped unexpectedly/);
  assert.ok(document.activeElement === input());
  // A new text both resets the answer and changes what the boundary is told is shown, so the list
  // comes back.
  await type('series b');
  assert.ok(screen.getByText('Ask Tavren: series b'));
  vi.restoreAllMocks();
});

test('what the assistant finds can be opened, and what it proposes is not run here', async () => {
  const preview = {
    intent: 'signed',
    intentExpiresAt: '2030-01-01T00:00:00Z',
    humanSummary: 'Book a table for two',
    steps: [],
    reversibility: { kind: 'irreversible' as const },
    requiredEntitlement: 'tavren' as const,
  };
  const proposal: CommandInterpretResponse = { kind: 'previewed_action', preview };
  assert.match(await ask(proposal), /Book a table for two.*Connected actions are confirmed in Cockpit/);
  cleanup();
  // Asking leaves the bar open, and unmounting does not change the store, so it is closed here
  // before the next ask opens it again.
  act(commandBar.close);
  assert.match(await ask(proposal, { canCommitActions: true }), /Review & confirm in Cockpit before anything runs/);
  cleanup();
  act(commandBar.close);
  assert.match(await ask({ kind: 'search_results', threadIds: [] }), /Tavren found no matching threads/);
  cleanup();
  act(commandBar.close);

  // Each id gets its subject in another way: "unknown" is found nowhere and falls back on
  // "Conversation", "archived" comes from the bridge, and t2 from the loaded headers. The order of
  // the answer is kept.
  await ask({ kind: 'search_results', threadIds: ['unknown', 'archived', 't2'] });
  const items = [...document.querySelectorAll<HTMLElement>('[data-interpret-thread]')];
  assert.deepEqual(
    items.map(({ dataset, textContent }) => [dataset['interpretThread'], textContent]),
    [
      ['unknown', 'Conversation'],
      ['archived', 'Quay rent'],
      ['t2', 'Series B'],
    ],
  );
  // The question itself was noted as askTavren, so the list is emptied to leave only what the
  // click does.
  calls = [];
  await act(async () => void fireEvent.click(items[0]!));
  assert.deepEqual(calls, [
    ['openThread', 'unknown'],
    ['navBus', 'unknown'],
  ]);
  assert.ok(!commandBar.isOpen());
});
