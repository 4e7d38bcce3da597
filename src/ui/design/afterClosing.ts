/**
 * Carries out what was chosen in a menu within the same key or click. By then the menu is gone and its button has the focus
 * again, or the field in which somebody was writing: a dialog that opens gives it back there, and the next letter is typed
 * into its field.
 */
import { flushSync } from 'react-dom';
import { claimFocus, moveFocus, placeBeforeMenu } from '../focus.ts';

/** A button in a row that can be chosen has no focus of its own: the row's list has it. */
const holderOf = (button: Element | null | undefined) => button?.closest<HTMLElement>('button, [tabindex]');

/** The button that has opened what the focus is in. */
const openerOfFocused = () =>
  holderOf(
    [...document.querySelectorAll('[aria-expanded="true"][aria-controls]')].find((button) =>
      document.getElementById(button.getAttribute('aria-controls')!)?.contains(document.activeElement),
    ),
  );

export function useAfterClosing() {
  return {
    choose(action: () => void): void {
      const opener = placeBeforeMenu() ?? openerOfFocused();
      const { fulfil } = claimFocus();
      // Only after this call does the menu hear that it is to close.
      queueMicrotask(() => {
        flushSync(() => {});
        fulfil(() => {
          moveFocus(opener);
          action();
        });
      });
    },
    /** The menu would give the focus to its button a moment later, whoever has it by then. */
    onCloseAutoFocus(event: Event): void {
      const place = placeBeforeMenu();
      if (place || document.activeElement !== document.body) event.preventDefault();
      if (document.activeElement !== document.body) return;
      const openerId = (event.currentTarget as Element).getAttribute('aria-labelledby');
      moveFocus(place ?? holderOf(openerId === null ? null : document.getElementById(openerId)));
    },
  };
}
