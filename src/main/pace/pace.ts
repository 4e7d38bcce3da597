/** Lets long work go on without holding up the main process: between its turns others are answered. */
import { setImmediate as nextTurn } from 'node:timers/promises';

export function createPace(longestTurnMs: number) {
  let beganAt = performance.now();
  return {
    isSpent: () => performance.now() - beganAt >= longestTurnMs,
    async rest(): Promise<void> {
      await nextTurn();
      beganAt = performance.now();
    },
  };
}
