/** Keeps the keyboard where it was working in the Outbox when the letter or the button under it goes away. */
import { useEffect, type RefObject } from 'react';
import { moveFocus } from '../focus.ts';

interface Place {
  /** Null beside the lists. */
  row: Element | null;
  list: Element | null;
  index: number;
  heading: HTMLElement | null;
}

function placeOf(target: Element, dialog: HTMLElement): Place {
  const row = target.closest('li');
  const list = row?.parentElement ?? null;
  return {
    row,
    list,
    index: list ? [...list.children].indexOf(row!) : 0,
    heading: (target.closest('section') ?? dialog).querySelector('h2, h3'),
  };
}

/** The first thing that can be done with the same letter, else with the next one, else with the one before. */
function nearestTo({ row, list, index, heading }: Place): HTMLElement | null {
  const rows = list?.isConnected ? [...list.children] : [];
  const at = row?.isConnected ? rows.indexOf(row) : index;
  for (const one of [...rows.slice(at), ...rows.slice(0, at).reverse()]) {
    const action = one.querySelector<HTMLElement>('button:enabled');
    if (action) return action;
  }
  return heading;
}

export function useLastingFocus(dialogRef: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const dialog = dialogRef.current;
    if (!dialog) return;
    let place: Place | undefined;
    const note = ({ target }: FocusEvent) => (place = placeOf(target as Element, dialog));
    const observer = new MutationObserver(() => {
      if (place && document.activeElement === document.body) moveFocus(nearestTo(place));
    });
    dialog.addEventListener('focusin', note);
    observer.observe(dialog, { childList: true, subtree: true });
    return () => {
      dialog.removeEventListener('focusin', note);
      observer.disconnect();
    };
  }, [dialogRef]);
}
