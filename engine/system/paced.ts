/** For what is wanted often and answered by somebody else's server. */
import type { Clock } from './clock.ts';

/** Does at once what is wanted. What is wanted in the pause after it is done once more, at its end. */
export function createPaced({ after }: Pick<Clock, 'after'>, pauseMs: number, act: () => void) {
  let isResting = false;
  let isWanted = false;
  let cancel = () => {};

  function begin(): void {
    isResting = true;
    isWanted = false;
    cancel = after(pauseMs, () => {
      isResting = false;
      if (isWanted) begin();
    });
    act();
  }

  return {
    want(): void {
      if (isResting) isWanted = true;
      else begin();
    },
    stop: (): void => cancel(),
  };
}
