// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, configure, fireEvent, render, renderHook, screen } from '@testing-library/react';
import { afterEach, beforeEach, test, vi } from 'vitest';
import { IPC, type MailViewPrefsSync } from '../../../../bridge/channels.ts';
import type { ThreadRowVM } from '../../message/viewModels.ts';
import { onSignInWanted } from '../../tavrenSession/OpenTavrenAccount.tsx';
import { installTestBridge } from '../../testBridge.ts';
import { hoistPinnedRows, readMutedThreads, toggleMutedThread, writeMutedThreads } from '../viewPrefs/threadPrefs.ts';
import { boostVipRows, filterVipRows, toggleVipSender } from '../viewPrefs/vipSenders.ts';
import { takesAway } from '../triage/mailActions.ts';
import { THREAD_DRAG_MIME } from '../triage/threadDrop.ts';
import { goOnWithout } from './goingOn.ts';
import { filterThreadRows, readFolderListFilter, type FolderListFilter } from './listFilters.ts';
import { memoryOfPage, useToldMarks } from './listPrefs.ts';
import { ListState, MailboxFailure, MissingRest } from './ListState.tsx';
import { createThreadListState } from './listState.ts';
import { steadyScrollTop } from './steadyRows.ts';
import { VirtualThreadList, type VirtualThreadListProps } from './VirtualThreadList.tsx';

// A busy computer draws late.
configure({ asyncUtilTimeout: 10_000 });

// The list asks how large it is, which no page without a window can tell.
beforeEach(() => {
  // Ten rows of 56 px and a little more fit into 600. The spy is set anew for each test, as
  // restoring the mocks afterwards puts the real getter back.
  vi.spyOn(Element.prototype, 'clientHeight', 'get').mockReturnValue(600);
});
// Lists are found by their role, of which the page may hold one at a time, so the last one has to
// go before the next test draws its own. Choices kept in localStorage would otherwise reach the
// next test too.
afterEach(() => {
  cleanup();
  vi.restoreAllMocks();
  localStorage.clear();
});

const row = (threadId: string, more: Partial<ThreadRowVM> = {}): ThreadRowVM => ({
  threadId,
  accountId: 'acc:a',
  from: `From ${threadId}`,
  fromEmail: `${threadId}@a.example`,
  monogram: 'F',
  subject: `About ${threadId}`,
  snippet: '',
  time: '12:00',
  iso: '2026-01-01T12:00:00Z',
  unread: false,
  starred: false,
  hasAttachment: false,
  importance: 'normal',
  messageCount: 1,
  labels: ['inbox'],
  inBrief: false,
  ...more,
});

/**
 * Draws the list with a real list state and writes down what it asks for, as words like `archive
 * a,c`, in the order of asking. Props in `more` are spread last, so an `onAction` given there
 * replaces the recording one, and with it the going on to the next row.
 */
function show(rows: ThreadRowVM[], more: Partial<VirtualThreadListProps> = {}) {
  const calls: string[] = [];
  const list = createThreadListState();
  const place = { list, open: ({ threadId }: ThreadRowVM) => calls.push(`open ${threadId}`), close() {} };
  // Props given to a rerender take the place of the first ones and are not merged with them. A
  // test that changes only `activeId` has to pass its `onAnswer` again, while a rerender without
  // props keeps those of the first drawing.
  const view = (shown: ThreadRowVM[], props = more) => (
    <VirtualThreadList
      list={list}
      rows={shown}
      activeId={null}
      gmailShortcuts
      onOpen={(threadId) => calls.push(`open ${threadId}`)}
      onAction={(action, threadIds) => {
        calls.push(`${action} ${threadIds.join(',')}`);
        // The rows are those of this drawing, with the one acted on still among them, since its
        // neighbour is found from where it stood. The action is written down before this, so
        // `archive b` comes ahead of `open c`.
        if (takesAway(action)) goOnWithout(threadIds, { ...place, rows: shown, openId: props.activeId ?? null });
        return takesAway(action);
      }}
      {...props}
    />
  );
  const { rerender } = render(view(rows));
  const listbox = screen.getByRole('listbox');
  return {
    calls,
    list,
    listbox,
    rerender: (next: ThreadRowVM[], props?: Partial<VirtualThreadListProps>) => rerender(view(next, props)),
    // Only a single capital letter is sent with Shift held. `Enter` and `ArrowUp` are longer than
    // the pattern allows, and `#` is no letter, so they go without it.
    press: (...keys: string[]) =>
      keys.forEach((key) => fireEvent.keyDown(listbox, { key, shiftKey: /^[A-Z]$/.test(key) })),
    // The letters come in the order in which a Set took them in, not in that of the list. An
    // expected `bca` therefore also says that `a` was added last.
    selected: () => [...list.snapshot().selected].join(''),
    // The subject of the row that `aria-activedescendant` names. It is undefined when the list
    // names none, and also when the row it names is not drawn.
    cursor: () =>
      document.getElementById(listbox.getAttribute('aria-activedescendant')!)?.querySelector('.thread-subject > span')
        ?.textContent,
  };
}

test('keys walk the list, skip to what is unread, and act on the row that they stand on', () => {
  const rows = ['a', 'b', 'c', 'd'].map((id) => row(id, { unread: 'bd'.includes(id) }));
  const { press, cursor, calls, listbox } = show(rows);
  // The comma presses the key first and reads the cursor afterwards. With only `b` and `d` unread,
  // the third `n` finds nothing below `d` and the second `p` nothing above `b`, so both stay. The
  // last `k` stays at the top in the same way.
  const visited = ['n', 'n', 'n', 'p', 'p', 'j', 'ArrowUp', 'k', 'k'].map((key) => (press(key), cursor()));
  assert.deepEqual(
    visited,
    ['b', 'd', 'd', 'b', 'b', 'c', 'b', 'a', 'a'].map((id) => `About ${id}`),
  );
  // Nothing is drawn anew between these keys, so `a` is still among the rows when Enter is
  // pressed. That `b` opens shows that the cursor went on with the deletion itself and did not
  // wait for the row to vanish. No `open` follows the deletion, since no conversation was being
  // read.
  press('s', '#', 'Enter');
  assert.deepEqual([calls, cursor()], [['star a', 'delete a', 'open b'], 'About b']);
  fireEvent.keyDown(listbox, { key: 'e', metaKey: true });
  fireEvent.keyDown(listbox, { key: 'e', repeat: true });
  assert.equal(calls.length, 3, 'neither a shortcut of the system nor a key that is held down archives');
});

test('End and Home lead to the ends of the list, also where other rows have to come for it', () => {
  const named = (...ids: string[]) => ids.map((id) => row(id));
  const asked: string[] = [];
  // `push` returns the new length, which is above zero, so that half only records the question.
  // The answer is true when the wanted end is not the one shown: `last` while the rows are those
  // from the start, or `first` while they are those from the end. False means that the rows at
  // hand already reach it.
  const ends = (isFromEnd: boolean) => ({
    ends: { isFromEnd, goTo: (end: string) => asked.push(end) > 0 && isFromEnd === (end === 'first') },
  });
  const { press, cursor, rerender } = show(named('a', 'b', 'c'), ends(false));
  press('j', 'End');
  assert.equal(cursor(), 'About a', 'until they are there, nothing moves');
  rerender(named('x', 'y', 'z'), ends(true));
  assert.equal(cursor(), 'About z');
  press('k');
  // `y` was at index 1 and is now at 3. The cursor holds on to the conversation and not to its
  // place.
  rerender(named('v', 'w', 'x', 'y', 'z'), ends(true));
  assert.equal(cursor(), 'About y', 'and earlier ones come above');
  press('End');
  assert.equal(cursor(), 'About z');
  press('Home');
  rerender(named('a', 'b', 'c'), ends(false));
  assert.deepEqual([cursor(), asked], ['About a', ['last', 'last', 'first']]);
});

test('where a row is for writing on, a click still reads it, and Enter or a second click does more', () => {
  const { press, calls } = show([row('a'), row('b')], { onEnter: (threadId) => calls.push(`write ${threadId}`) });
  const second = screen.getAllByRole('option')[1]!;
  fireEvent.click(second);
  fireEvent.doubleClick(second);
  // A double click on a button within the row is meant for that button, so it adds no second
  // `write b`. Only the double click event is sent here, without the two clicks a browser sends
  // first, which is why `open b` stands in the result once.
  fireEvent.doubleClick(second.querySelector('[role=button]')!);
  press('k', 'Enter');
  assert.deepEqual(calls, ['open b', 'write b', 'write a']);
});

test('after an action the cursor is on the next row, and only who reads goes on reading', () => {
  const rows = ['a', 'b', 'c', 'd'].map((id) => row(id));
  const { press, cursor, calls, rerender, list } = show(rows, { activeId: 'b' });
  // `b` is open and the cursor is on `a`. Archiving `a` moves the cursor but opens nothing,
  // whereas archiving `b` in the next step takes away what is read, and `c` opens in its place.
  press('Home', 'e');
  assert.deepEqual([calls.splice(0), cursor()], [['archive a'], 'About b']);
  press('e');
  assert.deepEqual([calls.splice(0), cursor()], [['archive b', 'open c'], 'About c']);
  rerender([rows[0]!, rows[3]!]);
  // The wait begins while `b` is missing from the rows. The cursor can go to it only with the next
  // drawing, which brings it back.
  act(() => list.awaitReturn('b'));
  rerender(rows);
  assert.equal(cursor(), 'About b', 'what is taken back is gone on with');
});

test('what an action leaves where it is stays open, under the cursor', () => {
  // False tells the list that the row stays. This callback records nothing either, so the empty
  // `calls` below means that no row was opened, by key or by button.
  const onAction = () => false;
  const { press, cursor, calls } = show([row('a'), row('b')], { activeId: 'a', onAction });
  press('Home', 'e');
  fireEvent.click(screen.getByRole('button', { name: /^Archive.* About a/ }));
  assert.deepEqual([calls, cursor()], [[], 'About a']);
});

test('a row that goes by itself leaves its keys to no other', () => {
  const rows = ['a', 'b', 'c', 'd'].map((id) => row(id, { unread: 'bd'.includes(id) }));
  // Puts the cursor on a row, lets that row vanish while another arrives at the top, presses one
  // key, and tells in one string where the cursor is and what was asked for. With `isOpen` the
  // vanished conversation is still the one being read.
  const afterLeaving = (goneId: string, isOpen: boolean, key: string) => {
    const answers: string[] = [];
    const onAnswer = (threadId: string) => answers.push(threadId);
    const { press, cursor, calls, selected, rerender } = show(rows, { activeId: 'a', onAnswer });
    // Home leads to the first row and one `j` for each row before the wanted one does the rest:
    // two of them for `c`.
    press(
      'Home',
      ...rows
        .slice(
          0,
          rows.findIndex(({ threadId }) => threadId === goneId),
        )
        .map(() => 'j'),
    );
    const left = rows.filter(({ threadId }) => threadId !== goneId);
    rerender([row('new'), ...left], { activeId: isOpen ? goneId : 'a', onAnswer });
    assert.equal(cursor(), undefined);
    press(key);
    // Parts that are empty are left out. `e d` thus means that `e` put the cursor on `d` and did
    // nothing else, and a key with nothing after it neither moved the cursor nor caused a call.
    const now = [cursor()?.replace('About ', ''), ...calls, ...answers, selected()].filter(Boolean).join('; ');
    // Whoever clicks does not type on.
    fireEvent.pointerDown(document.body);
    cleanup();
    return now;
  };
  const shows = (goneId: string, isOpen: boolean, ...keys: string[]) =>
    keys.map((key) => `${key} ${afterLeaving(goneId, isOpen, key)}`).join(', ');
  // The rows are now new, a, b, d, with the gap between `b` and `d`. Keys that act or go down
  // point out `d`, and `k` points out `b`. `n` and `p` find the same two, as they are the unread
  // ones. No action follows any of the keys.
  assert.equal(
    shows('c', false, 'e', '#', 's', 'v', 'x', 'r', 'Enter', 'j', 'k', 'n', 'p'),
    'e d, # d, s d, v d, x d, r d, Enter d, j d, k b, n d, p b',
    'nobody has seen yet what took its place',
  );
  // With `c` still open, `e` and `#` take it away and go on to `d`, and `s` stars it without
  // moving the cursor. `x`, `j` and `k` belong to the rows, so they only point one out, as before.
  assert.equal(
    shows('c', true, 'e', '#', 's', 'r', 'v', 'x', 'j', 'k'),
    'e d; archive c; open d, # d; delete c; open d, s star c, r , v , x d, j d, k b',
    'what is still read is what they mean',
  );
  // Nothing stood below `d`, so even the keys that otherwise go down fall back to the row above
  // it.
  assert.equal(shows('d', false, '#', 'j', 'k'), '# c, j c, k c');
});

test('where words follow a key that cannot act yet, they act on no mail', () => {
  const rows = ['a', 'b', 'c'].map((id) => row(id));
  // Types `words` while `shown` is in the list, then brings all rows back. With `goneId` the list
  // stays the same and has lost the row under its cursor; without it the list is another one, in
  // which no key has been pressed yet.
  const typed = (words: string, shown: ThreadRowVM[], goneId?: string) => {
    const onAnswer = (threadId: string, response: string) => calls.push(`${response} ${threadId}`);
    const { press, calls, rerender, listbox } = show(rows, { onAnswer });
    if (goneId) press('Home');
    rerender(shown, { onAnswer, ...(!goneId && { listKey: 'another folder' }) });
    press(...Array.from(words));
    rerender(rows, { onAnswer, ...(!goneId && { listKey: 'another folder' }) });
    // If the words have done nothing, three more keys follow now that the rows are there. They
    // must not act either, as they may belong to the same run of typing. Where the first key has
    // already acted they are left out, since they would rightly act on the next mail.
    if (calls.length === 0) press('e', 'e', '#');
    fireEvent.pointerDown(listbox);
    cleanup();
    return calls.join();
  };
  assert.deepEqual(
    [typed('r', rows), typed('f', rows), typed('v', rows)],
    ['reply a', 'forward a', 'move a'],
    'in another folder its first row is meant',
  );
  // The first key, `r` or `v`, finds no row to act on. The `e`s after it would archive two
  // conversations if they were taken for shortcuts.
  assert.deepEqual([typed('ree', []), typed('vee', [])], ['', ''], 'which may not be there yet');
  assert.deepEqual([typed('ree', rows.slice(1), 'a'), typed('lee', rows.slice(1), 'a')], ['', '']);
});

test('what a question has marked is marked no longer than that is open', () => {
  const list = createThreadListState();
  const marked = () => [...list.snapshot().selected].join('');
  list.askAbout(['a'], 'folder');
  assert.equal(marked(), 'a');
  list.stopAsking();
  assert.equal(marked(), '');
  list.selectAll(['b', 'c']);
  list.askAbout(['a'], 'folder');
  list.stopAsking();
  assert.equal(marked(), 'bc', 'what the user has selected stays so');
  // The question is about rows that were already selected, and `a` is added by hand while it is
  // open. Closing it takes back only marks that it made itself, so all three stay.
  list.askAbout(['b', 'c'], 'label');
  list.toggleId('a');
  list.stopAsking();
  assert.equal(marked(), 'bca');
});

test('whose answered conversation has gone to the top goes on where they were', () => {
  const rows = ['a', 'b', 'c', 'd', 'e'].map((id) => row(id, { unread: 'ae'.includes(id) }));
  // `c` has gone from the third place to the first: c, a, b, d, e.
  const moved = [rows[2]!, rows[0]!, rows[1]!, rows[3]!, rows[4]!];
  const after = (key: string, shown = moved) => {
    const { press, cursor, rerender } = show(rows, { activeId: 'c' });
    press('Home', 'j', 'j');
    rerender(shown);
    assert.equal(cursor(), 'About c');
    press(key);
    const there = cursor();
    cleanup();
    return there;
  };
  // By its new place, `j` would lead from `c` to `a`, and `k` nowhere. The cursor goes on from the
  // old place instead, between `b` and `d`. The unread `e` and `a` are found from there too, and
  // archiving goes on to `d`.
  assert.deepEqual(
    ['j', 'k', 'n', 'p', 'e'].map((key) => after(key)),
    ['d', 'b', 'e', 'a', 'd'].map((id) => `About ${id}`),
  );
  assert.equal(after('j', [row('new'), ...rows]), 'About d');
  // Reversed, the rows are e, d, c, b, a. Here `c` has not moved past the others, all of them have
  // changed places, so its neighbour below is now `b`.
  assert.equal(after('j', [...rows].reverse()), 'About b', 'another order is another way through the list');
});

test('a key acts on what can be seen to be meant', () => {
  const rows = ['a', 'b', 'c', 'd'].map((id) => row(id));
  // No key has been pressed in this list yet, so the open conversation is what a key means, even
  // after `a` and `b` have come in above it.
  const { press, cursor, calls, rerender } = show(rows.slice(2), { activeId: 'c' });
  rerender(rows, { activeId: 'c' });
  press('#');
  assert.deepEqual(calls.splice(0), ['delete c', 'open d'], 'the open one, not the mail that has come above it');

  rerender(rows, { activeId: 'elsewhere', listKey: 'another folder' });
  assert.equal(cursor(), 'About a');
  fireEvent.pointerDown(screen.getByRole('listbox'));
  // `a` is missing here and the open conversation is in no row. Nothing has shown the user that
  // `b` would be meant, so the first `#` is spent on showing it and only the second one deletes.
  rerender(rows.slice(1), { activeId: 'elsewhere', listKey: 'a third' });
  press('#');
  assert.deepEqual([calls.splice(0), cursor()], [[], 'About b'], 'the first key shows where the cursor is');
  press('#');
  assert.deepEqual(calls.splice(0), ['delete b']);

  fireEvent.pointerDown(screen.getByRole('listbox'));
  rerender(rows, { activeId: 'd', listKey: 'a fourth' });
  press('Home', 'Enter');
  assert.deepEqual(calls, ['open a'], 'the first key moves the cursor away from the open one');
});

test('at the top of the list an answer is for the conversation that is read, and any other key points out the first row', () => {
  const { press, cursor, calls, listbox, list } = show([row('a'), row('b')], { activeId: 'b', onAnswer: () => {} });
  act(list.startAtTop);
  // `fireEvent` returns false when a handler has called `preventDefault`. True shows that the list
  // left `r` alone, so that it can reach the open conversation `b` and does not answer the first
  // row.
  assert.equal(fireEvent.keyDown(listbox, { key: 'r' }), true, 'the conversation has this key');
  press('#');
  assert.deepEqual([calls, cursor()], [[], 'About a']);
});

test('whoever searches by keys is led to the first row that was found, not to the first that was here already', () => {
  const rows = Array.from('abcd', (id) => row(id));
  const { press, calls, cursor, rerender } = show(rows);
  press('j');
  for (const [name, searched] of [
    ['a row that was not found after all', rows.slice(2)],
    ['one that others were found above', rows],
  ] as const) {
    // While the search runs, the list shows `b` and `c`, which were here already. The `e` falls
    // into that time and must archive neither of them.
    rerender(rows.slice(1, 3), { listKey: name, isSearching: true });
    press('e');
    rerender(rows.slice(1, 3), { listKey: `${name} again`, isSearching: true });
    // The key of the list stays the same and only `isSearching` changes. The first result is `c`
    // in one case, where `b` has dropped out, and `a` in the other, where it has come in above
    // `b`.
    rerender(searched, { listKey: `${name} again`, isSearching: false });
    assert.deepEqual([calls, cursor()], [[], `About ${searched[0]!.threadId}`], name);
  }
});

test('a row that was scrolled away comes back into view before a key acts on it, unless it is open', () => {
  const rows = Array.from({ length: 100 }, (_, index) => row(`r${index}`));
  const { press, calls, listbox, rerender } = show(rows);
  // Elements in jsdom have no `scrollTo`, and the list does not scroll where that is missing. This
  // one sets the offset but sends no event, as a browser too tells of it only later.
  Object.assign(listbox, { scrollTo: ({ top = 0 }: ScrollToOptions) => void (listbox.scrollTop = top) });
  const scrollAway = () => fireEvent.scroll(listbox, { target: { scrollTop: 3000 } });
  press('j');
  // Each of these keys is used up by scrolling back to `r0`, so `calls` stays empty after all
  // three. The list is then left at the top, which is why the `s` that follows acts at once.
  for (const key of ['#', 'Enter', 'x']) {
    scrollAway();
    press(key);
    assert.deepEqual([calls, listbox.scrollTop < 600], [[], true], key);
  }
  press('s');
  assert.deepEqual(calls, ['star r0']);
  // Now `r0` is what is being read. Its row is out of view again, but whoever presses `s` can see
  // what is meant, so the star is set without another key.
  rerender(rows, { activeId: 'r0' });
  scrollAway();
  press('s');
  assert.equal(calls.length, 2);
});

test('a list that becomes lower keeps the row in view that the next key means', () => {
  let heightPx = 600;
  const hear: (() => void)[] = [];
  // Stands in for the browser's observer and keeps a way to call each listener. The report it
  // passes on is empty, so the new height has to come from the element itself, whose
  // `clientHeight` follows `heightPx`.
  class Observer {
    constructor(report: ResizeObserverCallback) {
      hear.push(() => report([], this));
    }
    observe() {}
    unobserve() {}
    disconnect() {}
  }
  vi.stubGlobal('ResizeObserver', Observer);
  vi.spyOn(Element.prototype, 'clientHeight', 'get').mockImplementation(() => heightPx);
  const { press, calls, listbox } = show(Array.from({ length: 100 }, (_, index) => row(`r${index}`)));
  Object.assign(listbox, { scrollTo: ({ top = 0 }: ScrollToOptions) => void (listbox.scrollTop = top) });
  press(...Array.from({ length: 10 }, () => 'j'));
  // The first `j` points out `r0`, so ten of them lead to `r9`. With rows of 56 px it ends at 560,
  // which is within 600 but below 300. Had the list not scrolled along, the `s` would only bring
  // the row back and no star would be recorded.
  heightPx = 300;
  act(() => hear.forEach((report) => report()));
  press('s');
  assert.deepEqual(calls, ['star r9']);
  // Restoring mocks, as is done after each test, does not put back globals that were stubbed.
  vi.unstubAllGlobals();
});

test('what is selected is changed together, in the order of the list', () => {
  const rows = [row('a', { messageCount: 3 }), row('b'), row('c'), row('d', { subject: '' })];
  const { press, calls, selected, listbox, rerender } = show(rows);
  fireEvent.click(screen.getByRole('button', { name: 'Select About c' }));
  // `c` was selected first and `a` second, yet the action names `a,c`: the order comes from the
  // rows. The selection is empty afterwards, as its mail has gone.
  press('x', '!');
  assert.deepEqual([calls.splice(0), selected()], [['spam a,c'], '']);
  assert.ok(screen.getByRole('button', { name: 'Archive conversation About a (3 messages)' }));

  fireEvent.click(screen.getByText('About b'));
  // Clicking `b` put the cursor there, so two steps down with Shift reach `d`, and the one step
  // back gives `d` up again.
  press('J', 'J');
  assert.equal(selected(), 'bcd');
  press('K', 'v');
  assert.deepEqual(
    [calls.splice(0), selected()],
    [['open b', 'move b,c'], 'bc'],
    'they stay selected for the question',
  );
  press('Escape');
  assert.equal(selected(), '');
  fireEvent.keyDown(listbox, { key: 'a', ctrlKey: true });
  assert.equal(selected(), 'abcd');
  rerender(rows, { listKey: 'another folder' });
  assert.equal(selected(), '');
  // With Shift, the circle of a row reaches as far as the row itself.
  fireEvent.click(screen.getByRole('button', { name: 'Select About b' }));
  fireEvent.click(screen.getByRole('button', { name: 'Select (no subject)' }), { shiftKey: true });
  assert.equal(selected(), 'bcd');
});

test('a range leaves selected what was selected before it, and can become shorter again', () => {
  const list = createThreadListState();
  const rowIds = Array.from('abcdef');
  const selected = () => [...list.snapshot().selected].toSorted().join('');
  for (const threadId of ['a', 'c']) list.toggleId(threadId);
  // The range begins at `c`, which was toggled last. Up to `f` it covers c to f, and then up to
  // `d` it lets go of `e` and `f` again. `a` lies outside it and stays selected through both.
  for (const [threadId, expected] of [
    ['f', 'acdef'],
    ['d', 'acd'],
  ] as const) {
    list.selectRange(rowIds, threadId);
    assert.equal(selected(), expected);
  }
  list.clearSelection();
  // Clearing the selection also forgets where a range began, so the next one starts at the cursor:
  // from `e`, not from `c`.
  list.moveTo('e', false);
  list.selectRange(rowIds, 'f');
  assert.equal(selected(), 'ef');
});

test('what was taken out of the selection again begins no range', () => {
  const list = createThreadListState();
  const rowIds = Array.from('abcde');
  for (const threadId of ['a', 'a']) list.toggleId(threadId);
  // `a` was put in and taken out again. If it still counted as the start, the range would reach
  // from `a` to `e` and not from `d`.
  list.moveTo('d', true);
  list.selectRange(rowIds, 'e');
  assert.deepEqual([...list.snapshot().selected], ['d', 'e']);
});

test('a dragged row takes the selection along when it belongs to it, and a read-only mailbox keeps its mail', () => {
  const isReadOnly = (accountId: string) => accountId === 'acc:b';
  show([row('a'), row('b'), row('c', { accountId: 'acc:b' })], { isReadOnly });
  const drag = (subject: string) => {
    // Takes the place of the browser's drag data. The text of the picture is read at the moment it
    // is handed over, so it does not matter whether that element stays on the page.
    const data = new Map<string, string>();
    const setDragImage = (picture: Element) => data.set('picture', picture.textContent);
    const dataTransfer = { setData: (type: string, text: string) => data.set(type, text), setDragImage };
    fireEvent.dragStart(screen.getByText(subject).closest('[role=option]')!, { dataTransfer });
    return [data.get(THREAD_DRAG_MIME), data.get('picture')];
  };
  for (const id of ['a', 'b']) fireEvent.click(screen.getByRole('button', { name: `Select About ${id}` }));
  assert.deepEqual(drag('About b'), ['a\nb', '2 conversations']);
  // `c` is not part of the selection, so it is dragged alone and the two selected rows stay
  // behind. Its mailbox is read-only, and a browser would start no drag on it. The event is sent
  // here regardless of the `draggable` attribute, which is checked below.
  assert.deepEqual(drag('About c'), ['c', 'About c']);
  const draggable = screen.getAllByRole('option').map((option) => option.getAttribute('draggable'));
  assert.deepEqual(draggable, ['true', 'true', 'false']);
});

test('what someone reads stays where it is while rows come and go above it', () => {
  const rows = Array.from({ length: 50 }, (_, index) => row(String(index)));
  const arrived = [row('new'), ...rows];
  // At 565 with rows of 56 px, row 10 is the first in view, with 5 px of it hidden. One row more
  // above it gives 565 + 56 = 621, and five fewer give 565 − 280 = 285. When row 10 itself goes to
  // the top, row 11 is still at place 11, right after the gap, and the offset stays.
  const cases: [after: ThreadRowVM[], scrollTop: number, expected: number][] = [
    [arrived, 565, 621],
    [arrived, 0, 0],
    [rows.slice(5), 565, 285],
    // The first row in view has gone itself: the next one takes its place.
    [rows.filter(({ threadId }) => threadId !== '10'), 565, 565],
    // It has had news, and is at the top now.
    [[rows[10]!, ...rows.toSpliced(10, 1)], 565, 565],
    [[], 565, 565],
  ];
  for (const [after, scrollTop, expected] of cases) {
    assert.equal(steadyScrollTop(rows, after, scrollTop, 56), expected);
  }
});

test('the last row stays in view while those before it come faster than the browser draws', () => {
  const rows = Array.from({ length: 400 }, (_, index) => row(`r${index}`));
  const goTo = () => true;
  const { listbox, rerender } = show(rows.slice(0, 30), { ends: { isFromEnd: false, goTo } });
  Object.assign(listbox, { scrollTo: ({ top = 0 }: ScrollToOptions) => void (listbox.scrollTop = top) });
  // The lists are the last 30, 230 and 300 rows, so `r399` ends each of them while its index grows
  // by hundreds. No scroll event comes in between, so each step has to reckon from the offset set
  // by the one before and not from the last one the virtualizer has heard of.
  for (const count of [30, 230, 300]) rerender(rows.slice(-count), { ends: { isFromEnd: true, goTo } });
  fireEvent.scroll(listbox);
  assert.ok(screen.queryByText('About r399'));
});

test('of a thousand rows only those in view exist', () => {
  show(
    Array.from({ length: 1000 }, (_, index) => row(String(index))),
    { estimateRowHeight: 72 },
  );
  // Nine rows of 72 px are enough to fill 600. The bounds are wide, since some rows outside the
  // view may be drawn as well.
  const shown = screen.getAllByRole('option').length;
  assert.ok(shown > 5 && shown < 100, String(shown));
});

test('an empty filter says what is missing', () => {
  show([], { listFilter: 'unread' });
  assert.ok(screen.getByText('No unread messages in this folder'));
  assert.equal(screen.getByRole('button', { name: 'Unread' }).getAttribute('aria-pressed'), 'true');
});

test('filters, pins and VIPs keep the order of the rest', () => {
  const rows = [
    row('a', { unread: true }),
    row('b', { starred: true }),
    row('c', { hasAttachment: true }),
    row('d', { fromEmail: null }),
  ];
  const ids = (list: readonly ThreadRowVM[]) => list.map(({ threadId }) => threadId).join('');
  const vips = toggleVipSender([], ' C@A.example ');
  const kept = (filter: FolderListFilter) => ids(filterThreadRows(rows, filter, vips));
  assert.deepEqual((['all', 'unread', 'flagged', 'has-attachment', 'vip'] as const).map(kept), [
    'abcd',
    'a',
    'b',
    'c',
    'c',
  ]);
  // Pinned rows come first in the order of the list, not in that of the pins: `b` before `d`. The
  // pin `x` has no row here and changes nothing.
  assert.equal(ids(hoistPinnedRows(rows, ['d', 'b', 'x'])), 'bdac');
  assert.equal(ids(boostVipRows(rows, vips, ({ fromEmail }) => fromEmail)), 'cabd');
  // Without any VIPs the filter shows no rows. It does not fall back to showing all of them.
  assert.deepEqual(
    filterVipRows(rows, [], ({ fromEmail }) => fromEmail),
    [],
  );
  assert.deepEqual(toggleVipSender(vips, 'c@a.EXAMPLE'), []);
});

test('a device remembers a bounded number of choices, and a broken storage costs nothing else', () => {
  // The ids run from 0 to 200, one more than is kept. The oldest choice, `0`, drops out, so the
  // list that is read back begins with `1`.
  const muted = Array.from({ length: 201 }, (_, index) => String(index)).reduce<string[]>(
    (list, id) => toggleMutedThread(list, id),
    [],
  );
  writeMutedThreads('acc:a', muted);
  assert.deepEqual([readMutedThreads('acc:a').length, readMutedThreads('acc:a')[0]], [200, '1']);
  localStorage.setItem('tavren.classic.folderListFilter.acc:a::inbox', 'nope');
  assert.equal(readFolderListFilter('acc:a', 'inbox'), 'all');
  // Both methods throw as soon as they are called. Writing has to swallow that, and reading has to
  // answer with an empty list.
  const broken = { getItem: () => assert.fail(), setItem: () => assert.fail() };
  writeMutedThreads('acc:a', muted, broken);
  assert.deepEqual(readMutedThreads('acc:a', broken), []);
});

test('a choice in a row’s menu changes that row and opens nothing', async () => {
  const { calls } = show([row('a'), row('b')]);
  fireEvent.click(screen.getByRole('button', { name: 'More actions for About b' }));
  const item = await screen.findByRole('menuitem', { name: 'Mute About b' });
  // The menu belongs to a row, and React passes events on from a child to its parents in the tree
  // of components, wherever it is drawn. An `e` that got through to the list would archive a
  // conversation, and the click would open one.
  fireEvent.keyDown(item, { key: 'e' });
  fireEvent.click(item);
  await vi.waitFor(() => assert.deepEqual(calls, ['mute b']));
});

test('the main process hears of marks in every mailbox at once, whatever list is open', () => {
  const told: MailViewPrefsSync[] = [];
  installTestBridge({ [IPC.mailViewPrefsSync]: (prefs: MailViewPrefsSync) => told.push(prefs) });
  const accounts = [{ accountId: 'acc:a' }, { accountId: 'acc:b' }];
  renderHook(() => useToldMarks(accounts));
  // Mounting the hook may already have told something. Only what the mark itself causes shall
  // count.
  told.length = 0;
  act(() => void memoryOfPage().mark([row('t', { accountId: 'acc:b' })], 'muted', true, 'inbox'));
  assert.deepEqual(told.at(-1), { accountId: 'acc:b', mutedThreadIds: ['t'], vipSenders: [] });
});

test('whoever is signed out of the cloud is led to where one signs in, and not to another try', () => {
  const wanted = vi.fn();
  const stop = onSignInWanted(wanted);
  const facts = {
    accounts: [{ accountId: 'platform:1', displayName: 'Ann', email: 'ann@a.example', source: 'platform' }],
    inventory: 'unknown',
    statusByAccount: { 'platform:1': 'error' },
    failureKindByAccount: { 'platform:1': 'signed_out' },
    folder: { label: 'Inbox', role: 'inbox' },
  } as const;
  // For an account that is signed out another try would fail in the same way, so this must not be
  // called from any of the three places.
  const onRetry = () => assert.fail();
  render(
    <>
      <ListState {...facts} onRetry={onRetry} onClearSearch={onRetry} />
      <MailboxFailure {...facts} rows={[]} onRetry={onRetry} />
      <MissingRest {...facts} restFailureByAccount={facts.failureKindByAccount} onRetry={onRetry} />
    </>,
  );
  screen.getAllByRole('button', { name: 'Sign in to Tavren' }).forEach((button) => fireEvent.click(button));
  stop();
  // The list in its empty state, the notice of a failed mailbox and that of the missing rest each
  // offer one button, and each click has to reach the listener.
  assert.equal(wanted.mock.calls.length, 3);
});
