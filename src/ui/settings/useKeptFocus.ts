/** Buttons come and go with what they do. When the one with the focus goes, the keyboard continues beside it. */
import { useLayoutEffect, useRef, type RefObject } from 'react';
import { leaveFocus } from '../focus.ts';

export function useKeptFocus(placeRef: RefObject<HTMLElement | null>, state: unknown): void {
  const before = useRef(state);
  useLayoutEffect(() => {
    if (before.current === state) return;
    before.current = state;
    const heir = placeRef.current?.querySelector<HTMLElement>('[role=group], button:enabled');
    leaveFocus(null, heir ?? placeRef.current);
  }, [placeRef, state]);
}
