/**
 * What is said above the mail comes and goes by itself, and moves all of the mail, perhaps under somebody's finger. A click
 * that was on its way then means what stood there before, and so it does nothing.
 */
import { useLayoutEffect, type RefObject } from 'react';

/** From the decision to click until the click. */
const ON_ITS_WAY_MS = 350;
const PARTS_OF_CLICKS = ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click', 'dblclick'];

export function useSteadyClicks(placeRef: RefObject<HTMLElement | null>): void {
  useLayoutEffect(() => {
    const place = placeRef.current;
    if (!place || typeof ResizeObserver === 'undefined') return undefined;
    const topOf = () => Math.round(place.getBoundingClientRect().top);
    let topPx = topOf();
    let movedAtMs = -Infinity;
    let isDropped = false;
    // It has the height that the notices leave it.
    const observer = new ResizeObserver(() => {
      if (topOf() !== topPx) movedAtMs = performance.now();
      topPx = topOf();
    });
    observer.observe(place);
    const drop = (event: Event) => {
      if (event.type === 'pointerdown') isDropped = performance.now() - movedAtMs < ON_ITS_WAY_MS;
      // Who presses a button by key causes a click without a pointer.
      if (!isDropped || (event.type === 'click' && (event as MouseEvent).detail === 0)) return;
      event.preventDefault();
      event.stopPropagation();
    };
    for (const type of PARTS_OF_CLICKS) place.addEventListener(type, drop, true);
    return () => {
      observer.disconnect();
      for (const type of PARTS_OF_CLICKS) place.removeEventListener(type, drop, true);
    };
  }, [placeRef]);
}
