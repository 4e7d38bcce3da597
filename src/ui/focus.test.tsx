// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { setTimeout as delay } from 'node:timers/promises';
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { useEffect, useState } from 'react';
import { afterAll, afterEach, beforeAll, test } from 'vitest';
import { asStep, claimFocus, focusModal, followSteps, leaveFocus, moveFocus, onTornWord } from './focus.ts';

let stop: () => void;
// `void` keeps the function from being returned: Vitest would run it as a teardown of its own,
// besides the `afterAll` below.
beforeAll(() => void (stop = followSteps(document)));
afterAll(() => stop());
afterEach(cleanup);

/** What an answer draws when it is there at last: a field that wants the focus. */
let arrive: () => void;
/**
 * What "Begin" does at a key. Entries outlast the test that sets them.
 */
const atKey: Record<string, () => void> = {};

/**
 * `moveFocus` is the field's `ref`, so it runs at the moment the field is drawn. Whether the focus
 * moves then depends on whose doing the drawing is, which is what the cases vary.
 */
function Page() {
  const [isThere, setThere] = useState(false);
  useEffect(() => void (arrive = () => setThere(true)), []);
  return (
    <div tabIndex={-1} data-testid="dialog">
      <input aria-label="Elsewhere" />
      <button type="button" onKeyDown={({ key }) => atKey[key]?.()} onClick={() => setThere(true)}>
        Begin
      </button>
      {isThere && <input aria-label="Arrived" ref={moveFocus} />}
    </div>
  );
}

const press = (key: string) => fireEvent.keyDown(document.activeElement!, { key });
const focused = () => document.activeElement?.ariaLabel ?? document.activeElement?.textContent;

/** The keyboard is on "Begin", and what led there is over. */
async function begin(): Promise<void> {
  // Tab counts as a step but not as a letter, so no word is under way afterwards. `moveFocus`
  // still belongs to that step; the delay lets it end, or all that a test does next would pass for
  // the user's doing.
  render(<Page />);
  press('Tab');
  moveFocus(screen.getByText('Begin'));
  await delay(20);
}

const cases: { name: string; act: () => void | Promise<void>; focus: string }[] = [
  {
    name: 'a click takes the focus along',
    act: () => void fireEvent.click(screen.getByText('Begin')),
    focus: 'Arrived',
  },
  { name: 'what comes by itself does not', act: () => asItself(arrive), focus: 'Begin' },
  {
    name: 'what comes by itself gets a focus that nobody has',
    // With the focus on nothing, `moveFocus` gives it to the field although no step is under way.
    act: () => ((document.activeElement as HTMLElement).blur(), asItself(arrive)),
    focus: 'Arrived',
  },
  { name: 'an answer to the last key takes it', act: () => answerTo('a'), focus: 'Arrived' },
  { name: 'Shift leads nowhere else', act: () => answerTo('a', 'Shift'), focus: 'Arrived' },
  { name: 'an answer to an earlier key does not', act: () => answerTo('a', 'b'), focus: 'Begin' },
  { name: 'a command of the application’s menu takes it', act: () => asStep(arrive), focus: 'Arrived' },
];

async function asItself(draw: () => void): Promise<void> {
  // This only asks for the drawing. Waiting for the field makes sure that its `ref` has run before
  // the focus is compared.
  draw();
  await screen.findByLabelText('Arrived');
}

async function answerTo(...keys: string[]): Promise<void> {
  let claim = claimFocus();
  // The claim is taken anew while the key is being handled, and so belongs to its step. If `a` is
  // step 5, Shift leaves the count at 5 and the claim holds; `b` makes it 6, and the claim is
  // void.
  atKey['a'] = () => void (claim = claimFocus());
  keys.forEach(press);
  // The key's own step has to be over, so that only the claim can carry the focus.
  await delay(20);
  claim.fulfil(arrive);
}

for (const { name, act, focus } of cases) {
  // `act` is the case's own here, not the one from the testing library.
  test(name, async () => {
    await begin();
    await act();
    assert.equal(focused(), focus);
  });
}

test('a dialog that nobody asked for has the keyboard, and none of its buttons does', async () => {
  await begin();
  const dialog = screen.getByTestId('dialog');
  focusModal(dialog, screen.getByLabelText('Elsewhere'));
  assert.equal(document.activeElement, dialog);
});

test('what goes away leaves the focus behind only if it has it', async () => {
  await begin();
  const [button, field] = [screen.getByText('Begin'), screen.getByLabelText('Elsewhere')];
  leaveFocus(field, field);
  assert.equal(document.activeElement, button);
  leaveFocus(button, field);
  assert.equal(document.activeElement, field);
});

test('a field that goes by itself says so where somebody is in the middle of a word', async () => {
  await begin();
  let torn = 0;
  let isForWords: boolean | undefined;
  onTornWord((isWriting) => {
    torn++;
    isForWords = isWriting;
  });
  const field = screen.getByLabelText('Elsewhere');
  const counts: number[] = [];
  for (const key of ['a', 'Enter']) {
    field.focus();
    press(key);
    // Within the step of the key, the field's going would count as the user's doing, and no
    // listener would be told.
    await delay(20);
    leaveFocus(field, screen.getByText('Begin'));
    counts.push(torn);
  }
  // In a dialog, a letter is one wherever the focus is, but a blank presses a button.
  const dialog = screen.getByTestId('dialog');
  // `leaveFocus` takes what goes for a dialog only by this property. Without it, a letter typed on
  // "Begin" would tell nobody.
  dialog.ariaModal = 'true';
  for (const key of [' ', 'a']) {
    screen.getByText('Begin').focus();
    press(key);
    await delay(20);
    leaveFocus(dialog, field);
    counts.push(torn);
  }
  // In the field `a` tells once and Enter adds nothing; on the button the blank adds nothing and
  // `a` makes it 2.
  assert.deepEqual([counts, isForWords], [[1, 1, 1, 2], true]);
  // Without a field, nobody has written there.
  dialog.querySelector('input')!.remove();
  screen.getByText('Begin').focus();
  press('e');
  await delay(20);
  leaveFocus(dialog, null);
  assert.deepEqual([torn, isForWords], [3, false]);
});

test('a button that is clicked in passing leaves the keyboard where somebody writes, or is at work at all', () => {
  render(
    <>
      <input aria-label="Letter" />
      <ul aria-label="List" tabIndex={-1} />
      <header data-in-passing="always">
        <button type="button">Search</button>
      </header>
      <div data-in-passing>
        <button type="button">Undo</button> <i>Archived</i>
      </div>
      <div role="dialog" aria-label="Port">
        <input aria-label="Port" />
        <p data-in-passing>
          <button type="button">New token</button>
        </p>
      </div>
    </>,
  );
  // False means that the default of `mousedown` was prevented, so a browser would leave the focus
  // where it is. The selector picks the field, since its dialog has the label "Port" too.
  const takesFocus = (place: string, target: string) => {
    act(() => screen.getByLabelText(place, { selector: ':not([role])' }).focus());
    return fireEvent.mouseDown(screen.getByText(target));
  };
  assert.deepEqual(
    [
      takesFocus('Letter', 'Undo'),
      takesFocus('Letter', 'Archived'),
      takesFocus('Port', 'New token'),
      takesFocus('List', 'Undo'),
      takesFocus('List', 'Search'),
    ],
    [false, true, true, true, false],
  );
});

test('a click on an empty place of a dialog leaves the keyboard in the field where somebody writes', () => {
  render(
    <div role="dialog" aria-label="New folder" tabIndex={-1}>
      <h2>New folder</h2>
      <input aria-label="Name" />
      <button type="button">Cancel</button>
    </div>,
  );
  const field = screen.getByRole('textbox', { name: 'Name' });
  /** As a browser does it. */
  const click = (target: HTMLElement, focused: HTMLElement) => {
    act(() => field.focus());
    // The order matters: `pointerdown` notes the field as the place of work while it still has the
    // focus, and `click` compares that with where the focus went.
    fireEvent.pointerDown(target);
    act(() => focused.focus());
    fireEvent.click(target);
    return document.activeElement;
  };
  const cancel = screen.getByRole('button');
  // The frame contains the field, so the focus returns to it. "Cancel" does not, and keeps the
  // focus.
  assert.equal(click(screen.getByRole('heading'), screen.getByRole('dialog')), field);
  assert.equal(click(cancel, cancel), cancel);
});
