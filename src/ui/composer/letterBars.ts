/** Leads the keyboard to the letters of the window. */

import { moveFocus } from '../focus.ts';
import { typedAhead } from './typedAhead.ts';

const TEXT = '[aria-label="Message body"]';
const BAR = '.folded-letters [aria-expanded]';

/** From bar to bar, and round again. Without a bar there may still be the letter that was left for the list. */
export function goToNextBar(): void {
  const bars = [...document.querySelectorAll<HTMLElement>(BAR)];
  const at = bars.findIndex((bar) => bar === document.activeElement);
  if (bars.length > 0) moveFocus(bars[(at + 1) % bars.length]);
  // Whoever goes to a letter that has just left types what was to be changed in it.
  else if (!goToOpenText()) typedAhead.interrupt();
}

/** In a letter that can't be written in. The first one takes it back. */
const WAYS_ON = ['.composer-progress button', '[aria-label="Fold"]'];

/** Where one goes on in a letter: a review in its place covers the text, and where somebody wrote before. */
export function placeIn(letter: Element | null, written?: HTMLElement | null): HTMLElement | null {
  const find = (place: string) => letter?.querySelector<HTMLElement>(place);
  const text = find(TEXT);
  const isClosed = text?.matches('[contenteditable="false"], [readonly]');
  const way = isClosed ? WAYS_ON.map(find).find(Boolean) : undefined;
  return find('.domain-review') ?? way ?? written ?? text ?? null;
}

/** Into the letter that is unfolded, if there is one. */
export function goToOpenText(): boolean {
  const place = placeIn(document.querySelector('.letter-sheet:not([hidden])'));
  moveFocus(place);
  return place !== null;
}
