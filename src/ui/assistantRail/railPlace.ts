/** Whether the assistant stands beside the mail. Whoever closes it goes on with the keyboard where they came from. */
import { flushSync } from 'react-dom';
import { createStore } from '../createStore.ts';
import { leaveFocus, moveFocus } from '../focus.ts';
import { settingsPlace } from '../settings/settingsPlace.ts';

const place = createStore({ isOpen: false, wasOpened: false });
let opener: Element | null = null;

const rail = () => document.querySelector<HTMLElement>('.assistant-rail');
/** Where one begins to write in it; the rail itself while that is not there yet. */
const start = () => rail()?.querySelector<HTMLElement>('input') ?? rail();

export const goToRail = (): void => moveFocus(start());
/** What has come into it goes on with the keyboard that waits there, or that was left nowhere. */
export function goOnInRail(): void {
  const waiting = document.activeElement === rail() ? rail() : null;
  leaveFocus(waiting, start());
}

export const railPlace = {
  snapshot: place.snapshot,
  subscribe: place.subscribe,
  isOpen: (): boolean => place.snapshot().isOpen,
  open(): void {
    const { activeElement } = document;
    if (!rail()?.contains(activeElement)) opener = activeElement;
    flushSync(() => {
      settingsPlace.close();
      place.set({ isOpen: true, wasOpened: true });
    });
    goToRail();
  },
  /** Meanwhile one may have gone on elsewhere in the mail. A button that was clicked there gets no further keys. */
  comeFrom(place: EventTarget | null): void {
    if (place instanceof HTMLElement && place.closest('.tavren-main') && !place.matches('button')) opener = place;
  },
  close(): void {
    if (opener instanceof HTMLElement) leaveFocus(rail(), opener);
    // Where that is gone or covered, the window decides.
    const { activeElement } = document;
    if (activeElement instanceof HTMLElement && rail()?.contains(activeElement)) activeElement.blur();
    place.set({ isOpen: false, wasOpened: true });
  },
  /** Below the settings nobody sees that it is open. */
  toggle: (): void => (railPlace.isOpen() && settingsPlace.snapshot() === null ? railPlace.close() : railPlace.open()),
};
