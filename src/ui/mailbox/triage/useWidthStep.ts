/** Which of some widths an element has reached. It is known before the element is painted, and changes only with them. */
import { useEffect, useState, type RefObject } from 'react';
import { flushSync } from 'react-dom';

/** An element that takes the place of another mostly has its width, and need not be drawn twice. */
const lastSteps = new WeakMap<readonly number[], number>();

/** `steps` rise and stay the same. Undefined until such an element was measured. */
export function useWidthStep(ref: RefObject<HTMLElement | null>, steps: readonly number[]): number | undefined {
  const [step, setStep] = useState(() =>
    // Only where a wrong one is corrected before it is painted
    typeof ResizeObserver === 'undefined' ? undefined : lastSteps.get(steps),
  );
  useEffect(() => {
    const element = ref.current;
    if (!element || typeof ResizeObserver === 'undefined') return undefined;
    const observer = new ResizeObserver((entries) => {
      const width = entries.at(-1)!.contentRect.width;
      // What follows from the width has to stand before this frame is painted, or a button would show cut in half.
      const reached = steps.findLast((from) => from <= width) ?? 0;
      lastSteps.set(steps, reached);
      flushSync(() => setStep(reached));
    });
    observer.observe(element);
    return () => observer.disconnect();
  }, [ref, steps]);
  return step;
}
