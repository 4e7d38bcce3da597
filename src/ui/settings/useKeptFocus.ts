/** Buttons come and go with what they do. When the one with the focus goes, the keyboard continues beside it. */
import { useLayoutEffect, useRef, type RefObject } from 'react';
import { leaveFocus } from '../focus.ts';

/** Without `heirs`, the place itself takes it over. */
export function useKeptFocus(
  placeRef: RefObject<HTMLElement | null>,
  state: unknown,
  heirs = '[role=group], button:enabled',
): void {
  const before = useRef(state);
  useLayoutEffect(() => {
    if (before.current === state) return;
    before.current = state;
    const heir = heirs && placeRef.current?.querySelector<HTMLElement>(heirs);
    leaveFocus(null, heir || placeRef.current);
  }, [placeRef, state, heirs]);
}
