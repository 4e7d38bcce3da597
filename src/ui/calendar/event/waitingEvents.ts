/**
 * Events that were half written when something else was opened. They wait in the calendar for as long as the window is there,
 * whichever calendar store is.
 */
import { createStore } from '../../createStore.ts';
import { watchUnsaved } from '../../unsavedWork.ts';
import type { OpenComposer } from './eventDesk.ts';

const { snapshot, subscribe, set } = createStore<readonly OpenComposer[]>([]);

export const nameOfBegun = ({ written, initial }: OpenComposer): string =>
  (written.fields?.draft ?? initial).title?.trim() || '(no title)';

const names = () => snapshot().map(nameOfBegun);

export const waitingEvents = {
  snapshot,
  subscribe,
  add(event: OpenComposer): void {
    watchUnsaved(names);
    set([...snapshot(), event]);
  },
  remove: (event: OpenComposer): void => set(snapshot().filter((other) => other !== event)),
};
