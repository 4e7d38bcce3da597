// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { useRef } from 'react';
import { afterEach, test, vi } from 'vitest';
import { LIST_DEFAULT_PX, PaneResizer, STEP_PX, useResizableColumns } from './PaneResizer.tsx';
import { useSteadyClicks } from './steadyClicks.ts';

// Checks column resizing and the dropping of late clicks in jsdom, which lays nothing out:
// measured sizes are 0 unless a test supplies them. Grid mounts the resizer inside the element
// that carries the width and counts its own renders, while width and separator read the outcome
// from the page. Unmounting writes a width that still waits to be saved, so the storage is cleared
// after cleanup; otherwise the next Grid would begin with that width.
afterEach(() => {
  cleanup();
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
  localStorage.clear();
});

let timesDrawn = 0;

function Grid() {
  const gridRef = useRef<HTMLDivElement>(null);
  const column = useResizableColumns(gridRef);
  timesDrawn++;
  return (
    <div ref={gridRef} data-testid="grid">
      <PaneResizer {...column} />
    </div>
  );
}

const width = () => screen.getByTestId('grid').style.getPropertyValue('--classic-list-w');
const separator = () => screen.getByRole('separator', { name: 'Resize message list' });

test('keys move the line within its bounds, and the next window begins there', () => {
  vi.useFakeTimers();
  render(<Grid />);
  assert.deepEqual([width(), separator().ariaValueNow], ['', String(LIST_DEFAULT_PX)]);
  // 400 + 16 gives 416. End gives 680, and the 696 after it is cut back to 680. Home gives 280,
  // and 264 is raised to 280. The x changes nothing.
  const widths = ['ArrowRight', 'End', 'ArrowRight', 'Home', 'ArrowLeft', 'x', 'End'].map((key) => {
    fireEvent.keyDown(separator(), { key });
    return width();
  });
  assert.deepEqual(widths, [`${LIST_DEFAULT_PX + STEP_PX}px`, '680px', '680px', '280px', '280px', '280px', '680px']);
  // Outlasts the 150 ms that the hook waits after the last change before it saves.
  act(() => void vi.advanceTimersByTime(200));
  assert.equal(localStorage.getItem('tavren.classic.listWidth'), '680');
  cleanup();
  render(<Grid />);
  assert.deepEqual([width(), separator().ariaValueNow], ['680px', '680']);
});

test('the pointer moves the line without drawing a single row', () => {
  render(<Grid />);
  // No pointer is held here that could be captured.
  separator().setPointerCapture = () => {};
  fireEvent.pointerDown(separator(), { button: 0, clientX: 400 });
  const before = timesDrawn;
  for (let clientX = 400; clientX <= 450; clientX++) fireEvent.pointerMove(separator(), { clientX });
  assert.deepEqual([width(), timesDrawn], [`${LIST_DEFAULT_PX + 50}px`, before]);
  fireEvent.pointerUp(separator());
  assert.equal(separator().ariaValueNow, String(LIST_DEFAULT_PX + 50));
  // The listeners went with the pointerup; one that was left would draw 500 px here.
  fireEvent.pointerMove(separator(), { clientX: 500 });
  assert.equal(width(), `${LIST_DEFAULT_PX + 50}px`);
});

test('a click that was on its way while a notice moved the mail does nothing', () => {
  let report = () => {};
  // Has to stand before the render, because the hook looks for ResizeObserver when it mounts and
  // does nothing without it.
  vi.stubGlobal(
    'ResizeObserver',
    class {
      constructor(tell: () => void) {
        report = tell;
      }
      observe() {}
      disconnect() {}
    },
  );
  const clicks: number[] = [];
  function Mail() {
    const ref = useRef<HTMLDivElement>(null);
    useSteadyClicks(ref);
    return (
      <div ref={ref}>
        <button type="button" onClick={() => clicks.push(clicks.length)}>
          Archive
        </button>
      </div>
    );
  }
  const { container } = render(<Mail />);
  const button = screen.getByRole('button');
  const click = () => {
    fireEvent.pointerDown(button);
    fireEvent.click(button, { detail: 1 });
  };
  click();
  // The hook noted a top of 0 when it mounted. The report now finds 56, and the next pointerdown
  // comes well within 350 ms of that.
  vi.spyOn(container.firstElementChild!, 'getBoundingClientRect').mockReturnValue(new DOMRect(0, 56));
  report();
  click();
  assert.equal(clicks.length, 1);
  // The last pointerdown still counts as dropped, and detail 0 alone lets this click through.
  fireEvent.click(button, { detail: 0 });
  assert.equal(clicks.length, 2, 'a key presses it all the same');
});
