// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, fireEvent, render, screen, within } from '@testing-library/react';
import { afterEach, test, vi } from 'vitest';
import { BulkActionBar, type BulkActionBarProps } from './BulkActionBar.tsx';
import { scopeChipLabel } from './bulkActions.ts';
import { LabelPicker } from './LabelPicker.tsx';

// Unmounting and unstubbing after each test keep one test's toolbar and its stubbed ResizeObserver
// out of the next. Spies are not undone here.
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

/**
 * Draws the bar beside a plain button that stands for the list, with handlers that only note their
 * names in order. Nothing changes a prop by itself, so a test plays the parent and calls `change`
 * after a click.
 */
function show(more: Partial<BulkActionBarProps> = {}) {
  const calls: string[] = [];
  const say = (name: string) => () => void calls.push(name);
  const bar = (props: Partial<BulkActionBarProps>) => (
    <>
      <button>The list</button>
      <BulkActionBar
        count={2}
        folderTotal={9953}
        loadedCount={200}
        folderScopeActive={false}
        onSelectAllInFolder={say('whole folder')}
        onSelectAllLoaded={say('loaded')}
        actions={{
          archive: say('archive'),
          star: say('star'),
          'mark-read': say('read'),
          'mark-unread': say('unread'),
          delete: say('delete'),
          move: say('move'),
        }}
        onMarkAllReadInFolder={say('all read')}
        onClear={say('clear')}
        {...props}
      />
    </>
  );
  const { rerender } = render(bar(more));
  return {
    // Emptying the array as it is read means that an assertion sees just the calls made since the
    // last one.
    takeCalls: () => calls.splice(0).join(', '),
    // Starts from the defaults again, not from the props of the last render: whatever a test wants
    // to keep, such as `actions`, it has to pass once more.
    change: (props: Partial<BulkActionBarProps>) => rerender(bar(props)),
    // Names come in document order, so the assertions check the order of the buttons as well as
    // their presence. Without a toolbar `getByRole` throws.
    buttons: () =>
      within(screen.getByRole('toolbar'))
        .getAllByRole('button')
        .map((button) => button.getAttribute('aria-label') ?? button.textContent)
        .join(', '),
  };
}

const LABEL_REASON = 'This mailbox has folders, not labels — use Move.';

test('a narrow bar keeps the main actions, and its menu has all of them', () => {
  let resize: ((widthPx: number) => void) | undefined;
  vi.stubGlobal(
    'ResizeObserver',
    class {
      constructor(report: ResizeObserverCallback) {
        // The stub hands over the one thing a test needs, a width, and `act` lets React draw the
        // result before the next assertion reads it.
        resize = (width) => act(() => report([{ contentRect: { width } } as ResizeObserverEntry], this));
      }
      observe() {}
      unobserve() {}
      disconnect() {}
    },
  );
  const { buttons, takeCalls } = show({ labelUnavailableReason: LABEL_REASON });
  const rest = 'More actions, Clear selection, Select all 9,953 in folder';
  // 440 lies above NARROW_BAR_PX (400) and 360 below it, so the second width drops Label, Star and
  // both Mark buttons, while the chip for the folder stays.
  resize?.(440);
  assert.equal(buttons(), `Archive 2, Delete 2, Move 2, Label 2, Star 2, Mark read 2, Mark unread 2, ${rest}`);
  resize?.(360);
  assert.equal(buttons(), `Archive 2, Delete 2, Move 2, ${rest}`);

  fireEvent.click(screen.getByRole('button', { name: 'More actions' }));
  const label = screen.getByRole('menuitem', { name: 'Label' });
  assert.equal(label.getAttribute('aria-disabled'), 'true');
  assert.ok(label.textContent.includes(LABEL_REASON));
  // An entry with a reason ignores the click and leaves the menu open, which is why the next line
  // still finds its entry there.
  fireEvent.click(label);
  fireEvent.click(screen.getByRole('menuitem', { name: 'Mark all 9,953 in folder read' }));
  assert.equal(takeCalls(), 'all read');
});

test('says whether the list or the whole folder is selected, and offers the other', () => {
  const { change, takeCalls } = show({
    onSelectBySender: () => {},
    selectBySenderLabel: scopeChipLabel('sender', 2, 'Ada'),
    selectSimilarDomainLabel: 'No function, no chip',
    beyondLoadedHint: '2 selected — 1,200 match this sender. Select all 1,200?',
    onSelectAllMatches: () => {},
  });
  // The chip draws a short text, but its accessible name is the longer title that `scopeChipLabel`
  // gives.
  assert.ok(screen.getByRole('button', { name: 'Select all from Ada — 2 conversations in this list' }));
  // No `selectAllMatchesLabel` is passed, so these words are cut from the end of the hint.
  assert.ok(screen.getByRole('button', { name: 'Select all 1,200' }));
  assert.equal(screen.queryByText('No function, no chip'), null);
  fireEvent.click(screen.getByText('Select all 9,953 in folder'));
  // Now the count is no less than the 200 loaded and the folder scope is on, so the offer turns
  // round to the loaded ones.
  change({ count: 9953, folderScopeActive: true });
  assert.ok(screen.getByRole('toolbar', { name: '9,953 selected' }));
  assert.equal(screen.queryByText('Select all 9,953 in folder'), null);
  fireEvent.click(screen.getByText('Only the 200 in this list'));
  assert.equal(takeCalls(), 'whole folder, loaded');
});

test('keys work in the bar; when it goes, the focus is back in the list', () => {
  const { change, takeCalls } = show();
  const list = screen.getByText('The list');
  const archive = screen.getByRole('button', { name: 'Archive 2' });
  // The list has the focus first, so that there is a place to go back to when the bar vanishes.
  list.focus();
  archive.focus();
  fireEvent.keyDown(archive, { key: 'e' });
  // Neither the repeat of a held key nor a letter whose action has no handler here may add a call:
  // one 'archive' is expected from three presses.
  fireEvent.keyDown(archive, { key: 'e', repeat: true });
  fireEvent.keyDown(archive, { key: 'l' });
  assert.equal(takeCalls(), 'archive');
  change({ count: 0 });
  assert.equal(screen.queryByRole('toolbar'), null);
  assert.ok(document.activeElement === list);
});

test('a click that was meant for the row below the new bar does nothing', () => {
  // The clock must stand still before the bar is drawn, because the bar notes its opening time in
  // its first render.
  const now = vi.spyOn(performance, 'now').mockReturnValue(1000);
  const { takeCalls } = show();
  const click = (how: MouseEventInit) => {
    fireEvent.click(screen.getByRole('button', { name: 'Archive 2' }), how);
    return takeCalls();
  };
  // All three clicks come 0 ms after the opening. The two with a modifier are swallowed, and the
  // plain one gets through.
  assert.deepEqual([click({ ctrlKey: true }), click({ shiftKey: true }), click({})], ['', '', 'archive']);
  // 600 ms after the opening the 500 ms are over, so Ctrl no longer matters.
  now.mockReturnValue(1600);
  assert.equal(click({ ctrlKey: true }), 'archive');
  now.mockRestore();
});

test('an action without a button in the bar is still done by its key, and to the selection', () => {
  const done: string[] = [];
  const { buttons } = show({ actions: { archive: () => {}, spam: () => done.push('spam') } });
  const archive = screen.getByRole('button', { name: 'Archive 2' });
  assert.ok(!buttons().includes('Junk'));
  // `fireEvent` returns false when the event's default was prevented, which shows that the bar
  // took the key for itself.
  const isLeftToOthers = fireEvent.keyDown(archive, { key: '!', shiftKey: true });
  assert.deepEqual([done, isLeftToOthers], [['spam'], false]);
});

test('a run stays in sight after its selection is gone, with those that failed', () => {
  const summary = '497 of 500 succeeded';
  const progress = { completed: 500, total: 500, failedCount: 1, failedIds: ['t7'], summary, status: 'done' } as const;
  // With nothing selected it is `progress` alone that keeps the bar on the page.
  const { buttons } = show({ count: 0, progress });
  assert.equal(screen.getByRole('status').textContent, '497 of 500 succeeded — failed: t7');
  assert.equal(buttons(), 'Clear selection');
});

test('a label is found by its first letters; closing the picker leads back to the bar', () => {
  const names = ['Berths', 'Crew', 'Crew / Winter', 'Yard'];
  const choices = names.map((name) => ({ key: name, name, role: { custom: name } }));
  const picked: string[] = [];
  const picker = (
    <LabelPicker title="Apply label" choices={choices} onPick={({ key }) => picked.push(key)} onClose={() => {}} />
  );
  const actions = { label: () => {} };
  const { change } = show({ actions });
  const label = screen.getByRole('button', { name: 'Label 2' });
  label.focus();
  change({ actions, picker });
  // Each press goes to whatever has the focus at that moment, so it starts from where the last one
  // led.
  const press = (key: string) => fireEvent.keyDown(document.activeElement!, { key });
  const focused = () => document.activeElement?.textContent;
  assert.equal(focused(), 'Berths');
  // Up from the first choice goes round to the last.
  press('ArrowUp');
  assert.equal(focused(), 'Yard');
  // From 'Yard' the first press leads to 'Crew' and the second goes on to the next name with that
  // letter.
  press('c');
  press('c');
  assert.equal(focused(), 'Crew / Winter');
  fireEvent.click(document.activeElement!);
  assert.deepEqual(picked, ['Crew / Winter']);
  change({ actions });
  assert.ok(document.activeElement === label);
});
