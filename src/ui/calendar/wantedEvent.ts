/** What somebody wants of the calendar before it can show it: an event, or the composer for a new one. */
import { commandKey, type PressedKey } from '../../shared/commandKey.ts';
import { typedAhead } from '../composer/typedAhead.ts';
import { createStore } from '../createStore.ts';
import { claimFocus, type FocusClaim } from '../focus.ts';
import type { DisplayEvent } from './types.ts';

export interface NewEventWish {
  /** Of the key that asked for it. */
  focus: FocusClaim;
  /** At which the keyboard was. */
  day: string | undefined;
}

export const wantedEvent = createStore<DisplayEvent | NewEventWish | null>(null);

interface KeyPress extends PressedKey {
  ctrlKey: boolean;
  metaKey: boolean;
  altKey: boolean;
  defaultPrevented: boolean;
  preventDefault(): void;
}

/** N, also while nothing of the calendar is there yet: what is typed after it arrives in the new event. */
export function takeNewEventKey(press: KeyPress, day?: string): void {
  if (commandKey(press) !== 'n' || press.ctrlKey || press.metaKey || press.altKey || press.defaultPrevented) return;
  press.preventDefault();
  typedAhead.await();
  wantedEvent.set({ focus: claimFocus(), day });
}
