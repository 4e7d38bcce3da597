/** Buttons come and go with what they do. When the one with the focus goes, the keyboard continues beside it. */
import { useLayoutEffect, useRef, type RefObject } from 'react';

export function useKeptFocus(placeRef: RefObject<HTMLElement | null>, state: unknown): void {
  const before = useRef(state);
  useLayoutEffect(() => {
    if (before.current === state) return;
    before.current = state;
    if (document.activeElement !== document.body) return;
    (placeRef.current?.querySelector<HTMLElement>('[role=group], button:enabled') ?? placeRef.current)?.focus();
  }, [placeRef, state]);
}
