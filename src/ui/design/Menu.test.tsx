// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { setTimeout as delay } from 'node:timers/promises';
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { useState } from 'react';
import { afterEach, beforeEach, test } from 'vitest';
import { followSteps } from '../focus.ts';
import { Dialog } from './Dialog.tsx';
import { Menu } from './Menu.tsx';

let stop: () => void;
beforeEach(() => void (stop = followSteps(document)));
// Unmounting comes first, so the steps are still followed while the page is taken down.
afterEach(() => {
  cleanup();
  stop();
});

/**
 * Both ways out of a menu are here: Pin leaves the focus to the menu, Rename… opens a dialog that
 * wants it. The input stands for whatever lies beside.
 */
function Page() {
  const [isAsked, setAsked] = useState(false);
  return (
    <>
      <Menu
        trigger={<button type="button">Actions</button>}
        entries={[
          { label: 'Pin', onSelect: () => {} },
          { label: 'Rename…', onSelect: () => setAsked(true) },
        ]}
      />
      <input aria-label="Beside" />
      {isAsked && (
        <Dialog title="Rename" onClose={() => setAsked(false)}>
          <input aria-label="Name" />
        </Dialog>
      )}
    </>
  );
}

/**
 * The fields are known by their aria-label; the button has none and is known by its text.
 */
const focused = () => document.activeElement?.ariaLabel ?? document.activeElement?.textContent;

/**
 * Opened by key, the menu starts with the focus on Pin, so a single ArrowDown leads to Rename….
 */
async function openMenu(): Promise<HTMLElement> {
  render(<Page />);
  const button = screen.getByRole('button', { name: 'Actions' });
  button.focus();
  fireEvent.keyDown(button, { key: 'Enter' });
  return screen.findByRole('menu');
}

test('what is chosen in a menu gets the very next letter, and gives the focus back to the menu’s button', async () => {
  await openMenu();
  // No task lies between keys that wait already.
  for (const key of ['ArrowDown', 'Enter']) fireEvent.keyDown(document.activeElement!, { key });
  // The choice is carried out in a queued microtask. This one turn lets it run, with no timer in
  // between, so the dialog must have the focus already.
  await Promise.resolve();
  assert.equal(focused(), 'Name');
  // Time for the menu's own late return of focus, which must not take it from the dialog.
  await delay(20);
  assert.equal(focused(), 'Name');
  fireEvent.keyDown(screen.getByLabelText('Name'), { key: 'Escape' });
  assert.equal(focused(), 'Actions');
});

test('a click beside an open menu is meant for what lies there', async () => {
  await openMenu();
  const field = screen.getByLabelText('Beside');
  // A modal menu would set this to none on the body and swallow the click.
  assert.equal(getComputedStyle(document.body).pointerEvents, 'auto');
  fireEvent.pointerDown(field);
  // A dispatched pointerdown moves no focus in jsdom, so the browser's part is done by hand.
  field.focus();
  await delay(20);
  assert.equal(screen.queryByRole('menu'), null);
  assert.equal(focused(), 'Beside');
});

test('who opens a menu with the mouse while writing goes on writing once it is closed', async () => {
  render(<Page />);
  const field = screen.getByLabelText('Beside');
  // Once closed without a choice, once with one. Opened by mouse, no entry has the focus yet, so
  // ArrowDown leads to Pin, which opens nothing that could take it.
  for (const keys of [['Escape'], ['ArrowDown', 'Enter']]) {
    field.focus();
    // A real one leaves the focus in the field.
    fireEvent.pointerDown(screen.getByRole('button', { name: 'Actions' }), { button: 0, ctrlKey: false });
    await screen.findByRole('menu');
    for (const key of keys) fireEvent.keyDown(document.activeElement!, { key });
    await delay(20);
    assert.equal(focused(), 'Beside');
  }
});
