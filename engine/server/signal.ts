import type { Clock } from '../system/clock.ts';

/** Lets a loop sleep until there is something to do. */
export function createSignal({ after }: Pick<Clock, 'after'>) {
  let isRaised = false;
  let wake = () => {};
  return {
    /** Ends the wait that is going on, if there is one. */
    wake: () => wake(),
    /** Ends the wait that is going on, or else the next one. */
    raise() {
      isRaised = true;
      wake();
    },
    async wait(limitMs: number): Promise<void> {
      if (!isRaised) {
        await new Promise<void>((resolve) => {
          const cancel = after(limitMs, resolve);
          wake = () => (cancel(), resolve());
        });
      }
      isRaised = false;
    },
  };
}
