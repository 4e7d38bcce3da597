/** In a small window the side lies over the events for as long as it is used. */
import { useRef, useState, type FocusEvent, type KeyboardEvent } from 'react';
import { flushSync } from 'react-dom';
import { moveFocus } from '../focus.ts';

export function useSideDrawer() {
  const [isShown, setShown] = useState(false);
  const sideRef = useRef<HTMLElement>(null);
  const toggleRef = useRef<HTMLButtonElement>(null);
  const isOfSide = (target: Element) => target === toggleRef.current || sideRef.current?.contains(target) === true;
  const close = () => {
    setShown(false);
    moveFocus(toggleRef.current);
  };
  return {
    isShown,
    sideRef,
    toggleRef,
    toggle(): void {
      if (isShown) return close();
      // Only what is shown takes the focus.
      flushSync(() => setShown(true));
      moveFocus(sideRef.current?.querySelector<HTMLElement>(':is(button, input, select):enabled'));
    },
    /** Whoever goes on elsewhere must see what is there. */
    followFocus({ target }: FocusEvent<HTMLElement>): void {
      if (isShown && !isOfSide(target)) setShown(false);
    },
    /** True when the key was its own. */
    takesKey({ key, target }: KeyboardEvent<HTMLElement>): boolean {
      const isOwn = isShown && key === 'Escape' && isOfSide(target as Element);
      if (isOwn) close();
      return isOwn;
    },
  };
}
