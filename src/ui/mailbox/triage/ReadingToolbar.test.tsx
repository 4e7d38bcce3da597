// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react';
import { afterEach, test } from 'vitest';
import { buildFolderTree } from '../../../data/live/folderNavigation.ts';
import { dispatchMenuIntent } from '../../menuIntents.ts';
import { ReadingToolbar, type ReadingToolbarProps } from './ReadingToolbar.tsx';
import { actionsWithoutRoom, type StripActionId } from './toolbarActions.ts';

afterEach(cleanup);

/**
 * Months count from 0, so this is noon on 11 November 2026 in local time.
 */
const NOON = new Date(2026, 10, 11, 12);

/**
 * Mounts a toolbar whose handlers write to a log, next to a field, a dialog and a folded letter
 * that serve as targets for keys and focus. Given actions are merged one by one over the defaults
 * and other props are spread last, so passing undefined takes a handler away.
 */
function show({ actions, ...more }: Partial<ReadingToolbarProps> = {}) {
  const calls: string[] = [];
  // A handler made here logs its name, followed by its first argument if there is one: a date as
  // an ISO string, anything else as JSON. Further arguments are dropped.
  const say = (name: string) => (what?: unknown) =>
    void calls.push(
      what === undefined ? name : `${name} ${what instanceof Date ? what.toISOString() : JSON.stringify(what)}`,
    );
  const { container } = render(
    <>
      <ReadingToolbar
        starred={false}
        read
        pinned={false}
        actions={{
          archive: say('archive'),
          star: say('star'),
          'mark-read': say('read'),
          'mark-unread': say('read'),
          delete: say('delete'),
          pin: say('pin'),
          spam: say('spam'),
          ...actions,
        }}
        onMove={say('move')}
        onReply={say('reply')}
        onReplyAll={say('reply all')}
        onForward={say('forward')}
        onSnooze={say('snooze')}
        onPrint={async () => ({ ok: false, reason: 'No printer is available.' })}
        now={() => NOON}
        {...more}
      />
      <input aria-label="Field" />
      <div role="dialog">
        <button>In a dialog</button>
      </div>
      <div className="folded-letters">
        <button>Folded letter</button>
      </div>
    </>,
  );
  return {
    // Reading the log also empties it, so each check sees only the calls made since the one
    // before.
    takeCalls: () => calls.splice(0).join(', '),
    // Without a target the key goes to the body and bubbles up to the window, where the toolbar
    // listens.
    press: (key: string, more: KeyboardEventInit = {}, target: Element = document.body) =>
      fireEvent.keyDown(target, { key, ...more }),
    strip: () =>
      within(screen.getByRole('toolbar'))
        .getAllByRole('button')
        .map((button) => button.getAttribute('aria-label'))
        .join(', '),
    openMore: () => fireEvent.click(screen.getByRole('button', { name: 'More actions' })),
    // Only direct children of the menu count, and a rule between them shows as a dash. A closed
    // menu gives an empty string.
    menu: () =>
      Array.from(container.querySelectorAll('[role="menu"] > *'), (entry) =>
        entry.tagName === 'HR' ? '—' : entry.getAttribute('aria-label'),
      ).join(', '),
  };
}

/**
 * These keys are present with the value undefined, which is what lets them replace the defaults in
 * show. Leaving them out would keep the defaults.
 */
const ABSENT = { actions: { delete: undefined, pin: undefined }, onSnooze: undefined, onPrint: undefined };
/**
 * Each row gives the toolbar's name, the props, and the labels expected in the strip and in the
 * menu, in the order they are drawn.
 */
const BARS: [name: string, props: Partial<ReadingToolbarProps>, strip: string, menu: string][] = [
  [
    'Triage actions',
    {},
    'Reply (r), Reply all (a), Forward (f), Archive (e), Delete (#), Snooze, More actions',
    'Star, Pin thread, Mark as unread, Move to folder, —, Print message',
  ],
  [
    'Triage actions',
    { ...ABSENT, onReplyAll: undefined, starred: true, read: false },
    'Reply (r), Forward (f), Archive (e), More actions',
    'Unstar, Mark as read, Move to folder',
  ],
  [
    'Compose actions',
    { composeOnly: true, pinned: true, onPrint: undefined },
    'Reply (r), Reply all (a), Forward (f), More actions',
    'Unpin thread',
  ],
];

test('offers what the mailbox can do, and nothing else', () => {
  for (const [name, props, strip, menu] of BARS) {
    const bar = show(props);
    assert.ok(screen.getByRole('toolbar', { name }));
    assert.equal(bar.strip(), strip);
    bar.openMore();
    assert.equal(bar.menu(), menu);
    // The next round looks up the one toolbar on the page, so the last one has to go first.
    cleanup();
  }
  // With composeOnly and neither pin nor print, the menu would have no entry, so its button is
  // missing too.
  const bare = show({ ...ABSENT, composeOnly: true });
  assert.equal(bare.strip(), 'Reply (r), Reply all (a), Forward (f)');
});

test('the least important actions leave a narrow strip first', () => {
  const all: StripActionId[] = ['reply', 'reply-all', 'forward', 'archive', 'delete', 'snooze'];
  // Returns the actions that still fit a strip of that width, in their usual order.
  const left = (stripPx: number | undefined, hasMenu = true) => {
    const gone = actionsWithoutRoom(all, stripPx, hasMenu);
    return all.filter((id) => !gone.has(id)).join(' ');
  };
  // An undefined width means that nothing has been measured, and then every action stays.
  assert.equal(left(undefined), all.join(' '));
  assert.equal(left(252), all.join(' '));
  // One pixel below the 252 that hold all six, snooze leaves first.
  assert.equal(left(251), 'reply reply-all forward archive delete');
  // Without a menu the same six fit in 216, which is 36 less. At 200 with a menu, forward has gone
  // as well as snooze.
  assert.equal(left(216, false), all.join(' '));
  assert.equal(left(200), 'reply reply-all archive delete');
  assert.equal(left(110), 'reply archive');
  assert.equal(left(20), '');
});

test('keys act on the open conversation, once, and only where they are meant for it', () => {
  const { press, takeCalls } = show({ labelUnavailableReason: 'Labels unavailable right now' });
  const keys: [key: string, more: KeyboardEventInit, calls: string][] = [
    ['e', {}, 'archive'],
    ['e', { repeat: true }, ''],
    ['e', { ctrlKey: true }, ''],
    ['Backspace', {}, 'delete'],
    ['!', { shiftKey: true }, 'spam'],
    ['I', { shiftKey: true }, ''],
    ['U', { shiftKey: true }, 'read'],
    ['f', {}, 'forward'],
  ];
  for (const [key, more, calls] of keys) {
    press(key, more);
    assert.equal(takeCalls(), calls, key);
  }
  // There is no label handler here, so the key puts the reason into the status line instead of
  // staying silent.
  press('l');
  assert.equal(screen.getByRole('status').textContent, 'Labels unavailable right now');
  // The same kind of key means nothing to the mail when it comes from a field, a dialog or a
  // folded letter. The log is checked once for all of these, after the last press.
  press('e', {}, screen.getByLabelText('Field'));
  press('e', {}, screen.getByText('In a dialog'));
  press('Delete', {}, screen.getByText('Folded letter'));
  // Such as the "s" of "g s", whoever listened first
  document.addEventListener('keydown', (event) => event.preventDefault(), { once: true });
  // The listener on the document runs before the toolbar's on the window and has already prevented
  // the default, so the key counts as used.
  press('e');
  assert.equal(takeCalls(), '');
  // The first toolbar would otherwise go on listening at the window and answer the keys below as
  // well.
  cleanup();

  // Without the Gmail shortcuts "#" and "s" do nothing, while "e" and "r" still work.
  const few = show({ gmailShortcuts: false });
  for (const key of ['#', 's', 'e', 'r']) few.press(key);
  assert.equal(few.takeCalls(), 'archive, reply');
});

test('moves to a folder of the mailbox, and Escape leads back one level at a time', () => {
  const node = { parent: null, selectable: 1, sort_order: 0 };
  const moveFolders = buildFolderTree(
    [
      { ...node, scope_key: 'INBOX', role: 'inbox', display_name: 'INBOX' },
      { ...node, scope_key: 'Receipts', role: 'receipts', display_name: 'Receipts' },
    ],
    null,
  );
  const { menu, press, takeCalls } = show({ moveFolders });
  const more = screen.getByRole('button', { name: 'More actions' });
  const focused = () => document.activeElement?.getAttribute('aria-label');
  // ArrowUp on the button opens the menu at its last entry, and ArrowDown from there wraps round
  // to the first.
  fireEvent.keyDown(more, { key: 'ArrowUp' });
  assert.equal(focused(), 'Print message');
  press('ArrowDown', {}, document.activeElement!);
  assert.equal(focused(), 'Star');
  fireEvent.click(screen.getByRole('menuitem', { name: 'Move to folder' }));
  assert.equal(menu(), 'Back to more actions, Inbox, —, Receipts');
  assert.equal(focused(), 'Back to more actions');
  // The first Escape returns to the page before and to the entry that led here. The second closes
  // the menu and gives the focus back to its button.
  press('Escape', {}, document.activeElement!);
  assert.equal(focused(), 'Move to folder');
  press('Escape', {}, document.activeElement!);
  assert.ok(document.activeElement === more);
  assert.equal(menu(), '');

  // A click by mouse reports a detail of 1, one made by the keyboard reports 0. The keys that
  // follow are sent to the button, not to an entry.
  fireEvent.click(more, { detail: 1 });
  // "s" goes to Star. "e" begins no entry here, and it must not archive the conversation behind
  // the open menu.
  for (const key of 'se') press(key, {}, more);
  assert.deepEqual(
    [focused(), takeCalls()],
    ['Star', ''],
    'letters choose in the menu, and none means the mail behind it',
  );
  fireEvent.click(screen.getByRole('menuitem', { name: 'Move to folder' }));
  fireEvent.click(screen.getByRole('menuitem', { name: 'Receipts' }));
  // onMove also receives a name, but the log keeps the first argument only, which is the role.
  assert.equal(takeCalls(), 'move {"custom":"receipts"}');
  assert.equal(menu(), '');
});

test('snoozes until the chosen time', () => {
  const { takeCalls } = show();
  fireEvent.click(screen.getByRole('button', { name: 'Snooze' }));
  fireEvent.click(within(screen.getByRole('menu', { name: 'Snooze until' })).getByText('Tomorrow'));
  // Tomorrow is counted from the clock passed in as now: noon on the 11th gives 8:00 on the 12th.
  // Both sides are built in local time, so the time zone of the machine makes no difference.
  assert.equal(takeCalls(), `snooze ${new Date(2026, 10, 12, 8).toISOString()}`);
});

test('what the mailbox would refuse says why before anything is chosen', () => {
  const { takeCalls, openMore, menu } = show({ placesUnavailableReason: 'Only the Inbox' });
  const snooze = () => fireEvent.click(screen.getByRole('button', { name: 'Snooze' }));
  snooze();
  assert.equal(menu(), 'Snooze');
  snooze();
  openMore();
  fireEvent.click(screen.getByRole('menuitem', { name: 'Move to folder' }));
  assert.equal(menu(), 'Back to more actions, Move');
  const refused = screen.getByRole('menuitem', { name: 'Move' });
  // The refused entry can still be found and clicked. It carries the reason as its description,
  // and the click calls nothing.
  fireEvent.click(refused);
  assert.deepEqual([refused.getAttribute('aria-description'), takeCalls()], ['Only the Inbox', '']);
});

test('an entry whose words change while the menu is open keeps the keyboard', () => {
  const bar = (read: boolean) => (
    <ReadingToolbar
      starred={false}
      pinned={false}
      read={read}
      actions={{ 'mark-read': () => {}, 'mark-unread': () => {}, pin: () => {} }}
    />
  );
  const { rerender } = render(bar(false));
  fireEvent.click(screen.getByRole('button', { name: 'More actions' }));
  screen.getByRole('menuitem', { name: 'Mark as read' }).focus();
  // With read switched to true the entry turns from "Mark as read" into "Mark as unread". The
  // focus belongs to a DOM element, so it would fall back to the body if that element were removed
  // and nothing took over.
  rerender(bar(true));
  // The attribute is asked where the DOM does not offer ariaLabel as a property.
  assert.equal(
    document.activeElement?.ariaLabel ?? document.activeElement?.getAttribute('aria-label'),
    'Mark as unread',
  );
});

test('the application’s menu reaches the open conversation; a failed export is said in the strip', async () => {
  const { openMore, takeCalls } = show({
    onSaveAsEml: () => {
      // This text must not reach the user: the status line shows a fixed sentence in its place.
      throw new Error('a path of the user');
    },
  });
  // Exports finish asynchronously, so the status is polled until it has the expected text.
  const says = (text: string) => waitFor(() => assert.equal(screen.getByRole('status').textContent, text));
  // The conversation is already read, so this intent falls through to marking it unread. Both
  // handlers log "read".
  dispatchMenuIntent('markAsRead');
  assert.equal(takeCalls(), 'read');
  dispatchMenuIntent('print');
  await says('No printer is available.');
  openMore();
  fireEvent.click(screen.getByRole('menuitem', { name: 'Save message as eml' }));
  await says('The export did not work. Please try again.');
  // With the focus inside a dialog, the same intent that worked above is ignored.
  screen.getByText('In a dialog').focus();
  dispatchMenuIntent('markAsRead');
  assert.equal(takeCalls(), '');
});

// Each row is a description for the test's title and the markup laid over the mail. In the rows
// without an autofocus the focus stays on the body.
test.for([
  ['settings over the mail, with the focus nowhere', '<div aria-modal="true"></div>'],
  ['a place that covers the mail', '<div data-over-mail><button autofocus></button></div>'],
  ['a letter that is written', '<div class="letter-sheet"><div data-over-mail><input autofocus></div></div>'],
  ['a letter, with the focus nowhere', '<div class="letter-sheet"></div>'],
])('the application’s menu and keys leave the conversation alone behind %s', ([, markup]) => {
  const { takeCalls } = show();
  const over = document.body.appendChild(document.createElement('div'));
  over.innerHTML = markup!;
  // The focus is set by hand, so the test does not depend on autofocus working for markup that is
  // inserted later.
  over.querySelector<HTMLElement>('[autofocus]')?.focus();
  for (const intent of ['markAsRead', 'reply', 'print'] as const) dispatchMenuIntent(intent);
  for (const key of 'eu#') fireEvent.keyDown(document.activeElement!, { key });
  over.remove();
  assert.equal(takeCalls(), '');
  // Once the cover is gone the same toolbar answers again, which shows that it was the cover that
  // held it back.
  dispatchMenuIntent('reply');
  assert.equal(takeCalls(), 'reply');
});
