// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { setTimeout as delay } from 'node:timers/promises';
import { fireEvent, render, screen } from '@testing-library/react';
import { useRef, useState } from 'react';
import { onTestFinished, test } from 'vitest';
import { followSteps, moveFocus } from '../focus.ts';
import { useOwnEscape } from './useOwnEscape.ts';

/**
 * The input takes the keyboard when it mounts. The button isn't in the page until close has set
 * the state and React has drawn again, so it can take the keyboard only after the Escape is
 * handled.
 */
function Form() {
  const ref = useRef<HTMLFormElement>(null);
  const [isAsking, setAsking] = useState(false);
  useOwnEscape(ref, () => setAsking(true));
  return (
    <form ref={ref}>
      <input aria-label="Name" ref={moveFocus} />
      {isAsking && (
        <button type="button" ref={moveFocus}>
          Keep
        </button>
      )}
    </form>
  );
}

test('what Escape asks has the keyboard', async () => {
  // What followSteps returns is run when the test ends, also when an assertion fails.
  onTestFinished(followSteps(document));
  render(<Form />);
  fireEvent.keyDown(screen.getByLabelText('Name'), { key: 'a' });
  await delay(20);
  fireEvent.keyDown(screen.getByLabelText('Name'), { key: 'Escape' });
  // Focus still in the input would give an empty text here.
  assert.equal(document.activeElement?.textContent, 'Keep');
});
