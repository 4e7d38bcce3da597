import type { MouseEvent } from 'react';
import { moveFocus } from '../focus.ts';

/** For a button that may go with what it stands in: the keyboard stays in the Digest, and on none of the buttons to come. */
export function keepFocus({ currentTarget }: MouseEvent<HTMLElement>): void {
  const place = currentTarget.closest<HTMLElement>('.digest [tabindex="-1"]');
  // From beside the brief too, the next keys scroll it.
  moveFocus(place ?? document.querySelector<HTMLElement>('.brief'), { preventScroll: true });
}
