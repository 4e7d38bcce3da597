/** An event that somebody outside the calendar wants to see there. */
import { createStore } from '../createStore.ts';
import type { DisplayEvent } from './types.ts';

export const wantedEvent = createStore<DisplayEvent | null>(null);
