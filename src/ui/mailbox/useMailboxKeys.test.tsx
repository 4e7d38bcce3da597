// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { fireEvent, render } from '@testing-library/react';
import { test, vi } from 'vitest';
import { useMailboxKeys, type MailboxKeys, isOfWords } from './useMailboxKeys.ts';

// Mounts the hook on a small page whose callbacks all write into one list, so each assertion shows
// which handler took a key, and in what order. The steps share that list, the fake clock and the
// isReading flag, so their order matters. The second test asks isOfWords directly, without a page.
test('a letter after g leads somewhere, also from the list, and the list has its keys from beside it too', () => {
  vi.useFakeTimers();
  const done: string[] = [];
  let isReading = true;
  const note = (what: string) => () => void done.push(what);
  const keys: MailboxKeys = {
    onGoToInbox: note('Inbox'),
    onGoToStarred: note('Starred'),
    onShowShortcuts: note('shortcuts'),
    onSearch: note('search'),
    onUndo: note('undo'),
    onFoldedLetters: note('letters'),
    onBackToList: note('back'),
    isReading: () => isReading,
    onListKey: ({ key }) => void done.push(`${key} in the list`),
  };
  function Window() {
    useMailboxKeys(keys, true);
    return (
      <>
        <nav>
          <button type="button">Work</button>
        </nav>
        <article />
        <div role="listbox" tabIndex={0} onKeyDown={(event) => event.defaultPrevented || done.push(event.key)} />
      </>
    );
  }
  const { getByRole, unmount } = render(<Window />);
  const press = (...pressed: string[]) => {
    for (const key of pressed) fireEvent.keyDown(getByRole('listbox'), { key });
    return done.splice(0).join(' ');
  };
  // The list notes the g before the document's handler arms the wait. The s is then taken in the
  // capture phase and default-prevented, so the list leaves it out.
  assert.equal(press('g', 's'), 'g Starred');
  assert.equal(press('g', 'g', 'i'), 'g g Inbox');
  // The j uses up the wait without leading anywhere, so the s after it reaches the list as usual.
  assert.equal(press('g', 'j', 's'), 'g j s');
  const russian = [
    { key: 'п', code: 'KeyG' },
    { key: 'ы', code: 'KeyS' },
  ];
  for (const pressed of russian) fireEvent.keyDown(getByRole('listbox'), pressed);
  assert.equal(press(), 'п Starred');
  press('g');
  // 1300 ms is past the 1200 that g waits, so the i leads nowhere.
  vi.advanceTimersByTime(1300);
  assert.equal(press('i', 'z'), 'i z undo');
  fireEvent.keyDown(document.body, { key: 'j' });
  for (const key of ['k', '#']) fireEvent.keyDown(getByRole('article'), { key });
  assert.deepEqual(done.splice(0), ['j in the list', 'k in the list'], 'what is read is put away by the toolbar');
  for (const key of ['x', '#', 'Delete']) fireEvent.keyDown(getByRole('button'), { key });
  assert.deepEqual(done.splice(0), ['x in the list', '# in the list']);
  // The loop assigns the outer flag, which the hook asks anew at each key.
  for (isReading of [true, false]) fireEvent.keyDown(getByRole('button'), { key: 'r' });
  assert.deepEqual(done.splice(0), ['r in the list'], 'what is read is answered by the toolbar');
  // Something lies over the mail, and the focus is beside it.
  const covered = document.body.appendChild(document.createElement('div'));
  covered.className = 'tavren-under-peek';
  covered.setAttribute('inert', '');
  for (const at of [document.body, getByRole('button')]) fireEvent.keyDown(at, { key: '#' });
  assert.deepEqual(done.splice(0), []);
  covered.remove();
  unmount();
  vi.useRealTimers();
});

test('only what leads to words, or means nothing to the mail, tells that somebody writes', () => {
  const pressed = Array.from('ejkn#zgi ?racf/lvthyd', (key) => new KeyboardEvent('keydown', { key }));
  const words = [...pressed, new KeyboardEvent('keydown', { key: 'ArrowDown' })].filter(isOfWords);
  // The first ten signs drop out as commands. ArrowDown would stand at the end by its name if it
  // counted.
  assert.equal(words.map(({ key }) => key).join(''), 'racf/lvthyd');
});
