/**
 * What has helped goes away, and would take the focus of whoever pressed it along: the keyboard would start again at the
 * window's edge. The nearest control that is left takes it over.
 */
import { useLayoutEffect, type RefObject } from 'react';
import { leaveFocus } from '../focus.ts';

/** `heirs` selects the controls that come into question. */
export function useFocusHeir(ref: RefObject<HTMLElement | null>, heirs: string): void {
  useLayoutEffect(() => {
    const own = ref.current!;
    return () => {
      if (!own.contains(document.activeElement)) return;
      for (let around = own.parentElement; around; around = around.parentElement) {
        const heir = [...around.querySelectorAll<HTMLElement>(heirs)].find((each) => !own.contains(each));
        if (heir) return leaveFocus(own, heir);
      }
    };
  }, [ref, heirs]);
}
