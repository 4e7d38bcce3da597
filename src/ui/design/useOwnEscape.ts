/** Lets Escape close what is open within a page or a dialog, such as a form, and leave everything around it as it is. */
import { useEffect, useEffectEvent, type RefObject } from 'react';
import { asStep } from '../focus.ts';

/** What is open, the innermost last: it alone closes. */
const open: object[] = [];

export function useOwnEscape(ref: RefObject<HTMLElement | null>, close: () => void): void {
  const press = useEffectEvent((event: KeyboardEvent) => {
    const { target } = event;
    if (event.key !== 'Escape') return;
    // Also after a click beside it. What opens out of the dialog, such as a menu, lies outside and closes first.
    const place = ref.current?.closest('[role=dialog]') ?? ref.current;
    if (target !== document.body && !place?.contains(target as Node)) return;
    // An open list of choices closes alone.
    if (target instanceof HTMLOptionElement) return;
    event.preventDefault();
    event.stopPropagation();
    // No other listener hears of this key.
    asStep(close);
  });
  useEffect(() => {
    const own = {};
    open.push(own);
    const listener = (event: KeyboardEvent) => {
      if (open.at(-1) === own) press(event);
    };
    // The dialog listens at the document, and would be first anywhere below.
    window.addEventListener('keydown', listener, true);
    return () => {
      open.splice(open.indexOf(own), 1);
      window.removeEventListener('keydown', listener, true);
    };
  }, []);
}
