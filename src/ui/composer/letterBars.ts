/** Leads the keyboard to the letters of the window. */

import { moveFocus } from '../focus.ts';
import { typedAhead } from './typedAhead.ts';

export const TEXT = '[aria-label="Message body"]';
const BAR = '.folded-letters [aria-expanded]';
/** For so long somebody may still mean to change a letter that has left. */
const MISSED_FOR_MS = 10_000;
let leftMs = -Infinity;

export const noteLeft = (): void => void (leftMs = performance.now());

/**
 * From bar to bar, and round again, beginning with the letter that was sent last: that one can't wait. Without a bar there
 * may still be the letter that was left for the list.
 */
export function goToNextBar(): void {
  const bars = [...document.querySelectorAll<HTMLElement>(BAR)];
  const at = bars.findIndex((bar) => bar === document.activeElement);
  const next = at === -1 ? bars.findLast((bar) => bar.closest('[data-held]')) : bars[at + 1];
  if (bars.length > 0) moveFocus(next ?? bars[0]);
  // Whoever goes to a letter that has just left types what was to be changed in it.
  else if (!goToOpenText()) typedAhead.interrupt(performance.now() - leftMs < MISSED_FOR_MS);
}

/** A letter that is about to leave can't be written in. What takes it back is one Tab away, where no blank presses it. */
const ON_ITS_WAY = '.composer-progress:not(.composer-progress--failed)';

/** Where one goes on in a letter: a review in its place covers the text, and where somebody wrote before. */
export function placeIn(letter: Element | null, written?: HTMLElement | null): HTMLElement | null {
  const find = (place: string) => letter?.querySelector<HTMLElement>(place);
  return find('.domain-review') ?? find(ON_ITS_WAY) ?? written ?? find(TEXT) ?? null;
}

/** Into the letter that is unfolded, if there is one. */
export function goToOpenText(): boolean {
  const place = placeIn(document.querySelector('.letter-sheet:not([hidden])'));
  moveFocus(place);
  return place !== null;
}
