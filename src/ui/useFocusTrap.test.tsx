// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { setTimeout as delay } from 'node:timers/promises';
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { StrictMode, useEffect, useRef, useState } from 'react';
import { afterEach, test } from 'vitest';
import { followSteps } from './focus.ts';
import { useFocusTrap } from './useFocusTrap.ts';

// Renders small dialogs in jsdom and sends them key events, to fix where the focus stands while a
// trap opens, holds it, is covered and closes. jsdom doesn't move the focus for Tab itself, so a
// move seen here was made by the trap, and `pressTab` reads from the cancelled event whether there
// was one. The traps share a module-wide list of which the last has the keyboard. Cleaning up
// after each test unmounts its dialogs and so takes their traps off that list; one left there
// would answer the keys of the next test.
afterEach(cleanup);

/**
 * The disabled button stands first so that a trap which failed to skip it would land there. When
 * no name equals `landsOn`, `landingRef` stays null and the trap falls back to the first enabled
 * button, or to the dialog itself.
 */
function TestDialog({ buttons, landsOn, onClose }: { buttons: string[]; landsOn?: string; onClose?: () => void }) {
  const containerRef = useRef<HTMLDivElement>(null);
  const landingRef = useRef<HTMLButtonElement>(null);
  useFocusTrap(containerRef, { onClose, initialFocus: landingRef });
  return (
    <div ref={containerRef} role="dialog" tabIndex={-1}>
      <button type="button" disabled>
        Disabled
      </button>
      {buttons.map((name) => (
        <button type="button" key={name} ref={name === landsOn ? landingRef : undefined}>
          {name}
        </button>
      ))}
    </div>
  );
}

test('leaves Escape to a list of choices that is open', () => {
  let closed = 0;
  function Choice() {
    const containerRef = useRef<HTMLDivElement>(null);
    useFocusTrap(containerRef, { onClose: () => closed++ });
    return (
      <div ref={containerRef}>
        <select>
          <option>One</option>
        </select>
      </div>
    );
  }
  render(<Choice />);
  // This Escape comes from an option, as in an open list, and doesn't count. The next one comes
  // from the select itself and closes, so `closed` ends at 1 and not 2.
  fireEvent.keyDown(screen.getByText('One'), { key: 'Escape' });
  fireEvent.keyDown(screen.getByRole('combobox'), { key: 'Escape' });
  assert.equal(closed, 1);
});

/**
 * StrictMode runs the trap's effect, its cleanup and the effect again on mounting. The focus must
 * be back on the opener in between, or the second run would note a button inside the dialog as the
 * place to return to.
 */
function Opener(props: { buttons: string[]; landsOn?: string }) {
  const [isOpen, setOpen] = useState(false);
  return (
    <StrictMode>
      <button type="button" onClick={() => setOpen(true)}>
        Open
      </button>
      {isOpen && <TestDialog {...props} onClose={() => setOpen(false)} />}
    </StrictMode>
  );
}

const focused = () => document.activeElement?.textContent;

/** Presses Tab where the focus is, and says whether the trap moved it instead of the browser. */
const pressTab = (shiftKey = false) => !fireEvent.keyDown(document.activeElement!, { key: 'Tab', shiftKey });

test('holds the focus while a dialog is open and gives it back to the opener', () => {
  render(<Opener buttons={['One', 'Two', 'Three']} />);
  const opener = screen.getByText('Open');
  opener.focus();
  fireEvent.click(opener);
  assert.equal(focused(), 'One');

  assert.ok(pressTab(true));
  assert.equal(focused(), 'Three');
  assert.ok(pressTab());
  assert.equal(focused(), 'One');
  // From One, Tab is left alone because only the last button, Three, is the edge in that
  // direction.
  assert.ok(!pressTab(), 'between the edges the browser moves the focus');

  // As when the focused button is disabled or taken away.
  screen.getByText('One').blur();
  assert.ok(pressTab());
  assert.equal(focused(), 'One');

  fireEvent.keyDown(document.activeElement!, { key: 'Escape' });
  assert.equal(screen.queryByRole('dialog'), null);
  assert.equal(focused(), 'Open');
});

test('lands where it is told, or on a dialog that holds nothing to focus', () => {
  render(<TestDialog buttons={['One', 'Two']} landsOn="Two" />);
  assert.equal(focused(), 'Two');
  // Without `onClose` the trap leaves the event uncancelled, and `fireEvent` then returns true.
  assert.ok(fireEvent.keyDown(document.activeElement!, { key: 'Escape' }), 'a dialog may handle Escape itself');
  // The first dialog has to go now: `getByRole` throws when it finds two.
  cleanup();

  render(<TestDialog buttons={[]} />);
  assert.ok(document.activeElement === screen.getByRole('dialog'));
  assert.ok(pressTab());
  assert.ok(document.activeElement === screen.getByRole('dialog'));
});

test('goes round past a list of tabs that has the focus, and past what is not chosen', () => {
  function Settings() {
    const containerRef = useRef<HTMLDivElement>(null);
    useFocusTrap(containerRef);
    return (
      <div ref={containerRef}>
        <div role="tablist" tabIndex={0}>
          <button type="button">Tab</button>
        </div>
        <div role="radiogroup">
          <input type="radio" name="view" aria-label="Chosen" defaultChecked />
          <input type="radio" name="view" aria-label="Other" />
        </div>
      </div>
    );
  }
  render(<Settings />);
  screen.getByText('Tab').focus();
  // With the focus on the inner button the tab list is passed over, so that button is the first
  // stop and Shift+Tab wraps to Chosen. Were Other counted, it would be the last stop, and the Tab
  // that follows would be left to the browser.
  assert.ok(pressTab(true));
  assert.equal(document.activeElement, screen.getByLabelText('Chosen'));
  assert.ok(pressTab());
});

test('only the dialog on top has the keyboard, and each gives it back to what it covered', () => {
  function Stack({ open }: { open: string[] }) {
    return (
      <>
        <button type="button">Page</button>
        {['lower', 'upper'].map(
          (name) => open.includes(name) && <TestDialog key={name} buttons={[name]} onClose={() => closed.push(name)} />,
        )}
      </>
    );
  }
  const closed: string[] = [];
  const { rerender } = render(<Stack open={[]} />);
  const show = (...open: string[]) => rerender(<Stack open={open} />);
  const page = screen.getByText('Page');
  page.focus();
  show('lower');
  show('lower', 'upper');
  // As when something that was under way below comes to its end.
  screen.getByText('lower').focus();
  // Page stands before both dialogs in the document, so the upper trap notes it as the latest
  // place to return to and takes the focus back.
  page.focus();
  assert.equal(focused(), 'upper');
  screen.getByText('upper').blur();
  // With nothing focused the keys go to the body. It contains the dialog and so counts as below
  // it, and the trap on top still answers.
  fireEvent.keyDown(document.body, { key: 'Escape' });
  assert.deepEqual(closed, ['upper']);
  show('lower');
  // Page asked last, but it lies below the lower dialog too, whose trap is on top again and keeps
  // the focus on its own button.
  assert.equal(focused(), 'lower');
  show();
  assert.equal(focused(), 'Page');

  show('lower');
  show('lower', 'upper');
  // The lower trap closes under the upper one and hands its return places up. When the upper
  // closes, the lower button is no longer in the document, and Page is the latest place left.
  show('upper');
  assert.equal(focused(), 'upper', 'the one below goes first');
  show();
  assert.equal(focused(), 'Page');
});

test('when the dialog has made its opener needless, the keyboard goes on around it', () => {
  function Place() {
    const [isOpen, setOpen] = useState(false);
    const [isMissing, setMissing] = useState(true);
    // The first Escape takes the Add button away while the dialog stays open, the second closes
    // the dialog. The section around Add has a tabindex, so it was noted as a place to return to
    // as well.
    const close = () => (isMissing ? setMissing(false) : setOpen(false));
    return (
      <>
        <section tabIndex={-1} data-testid="place">
          {isMissing && (
            <button type="button" onClick={() => setOpen(true)}>
              Add
            </button>
          )}
        </section>
        {isOpen && <TestDialog buttons={['Yes']} onClose={close} />}
      </>
    );
  }
  render(<Place />);
  screen.getByText('Add').focus();
  fireEvent.click(screen.getByText('Add'));
  for (let presses = 0; presses < 2; presses++) fireEvent.keyDown(screen.getByText('Yes'), { key: 'Escape' });
  assert.equal(document.activeElement, screen.getByTestId('place'));
});

test('a dialog that nobody asked for holds the keys back from what it covers, and gives them to none of its buttons', async () => {
  const stop = followSteps(document);
  let arrive = () => {};
  function Page() {
    const [isThere, setThere] = useState(false);
    // `void` keeps the effect from returning the new function, which React would otherwise call as
    // its cleanup.
    useEffect(() => void (arrive = () => setThere(true)), []);
    return (
      <>
        <button type="button">Below</button>
        {isThere && <Late />}
      </>
    );
  }
  // The section has no tabindex of its own. The trap has to add one, or the dialog couldn't take
  // the focus itself.
  function Late() {
    const ref = useRef<HTMLElement>(null);
    useFocusTrap(ref);
    return (
      <section ref={ref} role="dialog">
        <button type="button">Delete</button>
      </section>
    );
  }
  render(<Page />);
  fireEvent.keyDown(screen.getByText('Below'), { key: 'j' });
  screen.getByText('Below').focus();
  await delay(20);
  act(arrive);
  assert.equal(document.activeElement, screen.getByRole('dialog'));
  stop();
});
