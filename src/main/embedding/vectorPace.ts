/** Work on many vectors holds up the main process, so between its turns others are answered. */
import { createPace } from '../pace/pace.ts';

const LONGEST_TURN_MS = 4;

export const createVectorPace = () => createPace(LONGEST_TURN_MS);
