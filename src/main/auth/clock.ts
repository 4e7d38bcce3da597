/** The time as the sign-in sees it; a test brings its own. */

export interface Clock {
  now(): number;
  setTimer(run: () => void, ms: number): unknown;
  clearTimer(timer: unknown): void;
}

/** The longest wait that a timer takes; a longer one would fire at once. */
const LONGEST_TIMER_MS = 2 ** 31 - 1;

interface Timer {
  timeout?: NodeJS.Timeout;
}

export const systemClock: Clock = {
  now: Date.now,
  setTimer(run, ms) {
    const timer: Timer = {};
    // A session may last for months.
    const wait = (leftMs: number) => {
      const stageMs = Math.min(leftMs, LONGEST_TIMER_MS);
      timer.timeout = setTimeout(() => (leftMs > stageMs ? wait(leftMs - stageMs) : run()), stageMs);
    };
    wait(ms);
    return timer;
  },
  clearTimer: (timer) => clearTimeout((timer as Timer | undefined)?.timeout),
};

/** Also ends when the signal fires. */
export function sleep(clock: Clock, ms: number, signal: AbortSignal): Promise<void> {
  const { promise, resolve } = Promise.withResolvers<void>();
  const timer = clock.setTimer(resolve, ms);
  signal.addEventListener('abort', () => resolve(), { once: true });
  if (signal.aborted) resolve();
  return promise.finally(() => clock.clearTimer(timer));
}
