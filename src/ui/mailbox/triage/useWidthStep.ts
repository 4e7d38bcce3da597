/** Which of some widths an element has reached. It is known before the element is painted, and changes only with them. */
import { useEffect, useState, type RefObject } from 'react';
import { flushSync } from 'react-dom';

/** `steps` rise and stay the same. Undefined until the element was measured. */
export function useWidthStep(ref: RefObject<HTMLElement | null>, steps: readonly number[]): number | undefined {
  const [step, setStep] = useState<number>();
  useEffect(() => {
    const element = ref.current;
    if (!element || typeof ResizeObserver === 'undefined') return undefined;
    const observer = new ResizeObserver((entries) => {
      const width = entries.at(-1)!.contentRect.width;
      // What follows from the width has to stand before this frame is painted, or a button would show cut in half.
      flushSync(() => setStep(steps.findLast((from) => from <= width) ?? 0));
    });
    observer.observe(element);
    return () => observer.disconnect();
  }, [ref, steps]);
  return step;
}
