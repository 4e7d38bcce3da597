/**
 * Events that were half written when something else was opened. They wait in the calendar for as long as the window is there,
 * whichever calendar store is.
 */
import { createStore } from '../../createStore.ts';
import type { OpenComposer } from './eventDesk.ts';

const { snapshot, subscribe, set } = createStore<readonly OpenComposer[]>([]);

export const waitingEvents = {
  snapshot,
  subscribe,
  add: (event: OpenComposer): void => set([...snapshot(), event]),
  remove: (event: OpenComposer): void => set(snapshot().filter((other) => other !== event)),
};
