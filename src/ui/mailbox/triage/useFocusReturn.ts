/** A bar that disappears under the focus gives it back to where it came from, so that the next key still has a place. */
import { useLayoutEffect, type RefObject } from 'react';
import { leaveFocus } from '../../focus.ts';

export function useFocusReturn(ref: RefObject<HTMLElement | null>): void {
  useLayoutEffect(() => {
    const bar = ref.current;
    if (!bar) return undefined;
    let origin: HTMLElement | undefined;
    const remember = ({ relatedTarget: from }: FocusEvent) => {
      if (from instanceof HTMLElement && !bar.contains(from)) origin = from;
    };
    bar.addEventListener('focusin', remember);
    return () => {
      bar.removeEventListener('focusin', remember);
      if (bar.contains(document.activeElement) && origin?.isConnected) leaveFocus(bar, origin, { preventScroll: true });
    };
  }, [ref]);
}
