/** Lets Escape close what is open within a dialog, such as a form, and leave the dialog itself as it is. */
import { useEffect, useEffectEvent, type RefObject } from 'react';

export function useOwnEscape(ref: RefObject<HTMLElement | null>, close: () => void): void {
  const press = useEffectEvent((event: KeyboardEvent) => {
    const { target } = event;
    if (event.key !== 'Escape' || event.isComposing) return;
    // Also after a click beside it. What opens out of the dialog, such as a menu, lies outside and closes first.
    const place = ref.current?.closest('[role=dialog]') ?? ref.current;
    if (target !== document.body && !place?.contains(target as Node)) return;
    // An open list of choices closes alone.
    if (target instanceof HTMLOptionElement) return;
    event.preventDefault();
    event.stopPropagation();
    close();
  });
  useEffect(() => {
    const listener = (event: KeyboardEvent) => press(event);
    // The dialog listens at the document, and would be first anywhere below.
    window.addEventListener('keydown', listener, true);
    return () => window.removeEventListener('keydown', listener, true);
  }, []);
}
