/** Repeats a costly read while things change, but neither twice at a time nor more often than every so many seconds. */

/** Counting a large mailbox takes the main process a second or more, and a synchronisation tells of changes all the time. */
export const META_REFRESH_MIN_INTERVAL_MS = 15_000;
/** A mailbox that was just added has little to count, and somebody looks at it. */
export const NEW_MAILBOX_INTERVAL_MS = 1000;

export interface ThrottledRefresher {
  /** Whatever was asked for before a run begins is answered by that run. */
  request(): void;
  dispose(): void;
}

export interface ThrottledRefresherOptions<Timer = unknown> {
  /** From the start of one run to that of the next. */
  minIntervalMs?: number;
  now?(): number;
  setTimer?(callback: () => void, delayMs: number): Timer;
  clearTimer?(timer: Timer): void;
}

/** `run` answers true while a mailbox is so new that its first news are still to come. */
export function createThrottledRefresher(
  run: () => Promise<unknown>,
  {
    minIntervalMs = META_REFRESH_MIN_INTERVAL_MS,
    now = Date.now,
    setTimer = (callback, delayMs) => window.setTimeout(callback, delayMs),
    clearTimer = (timer) => window.clearTimeout(timer as number),
  }: ThrottledRefresherOptions = {},
): ThrottledRefresher {
  let lastStartMs = -Infinity;
  let intervalMs = minIntervalMs;
  let isRunning = false;
  let isPending = false;
  let isDisposed = false;
  let booked: { timer: unknown } | null = null;

  function book(): void {
    if (isDisposed || booked) return;
    const timer = setTimer(
      () => {
        booked = null;
        void start();
      },
      Math.max(0, lastStartMs + intervalMs - now()),
    );
    booked = { timer };
  }

  async function start(): Promise<void> {
    if (isDisposed) return;
    isRunning = true;
    isPending = false;
    lastStartMs = now();
    intervalMs = minIntervalMs;
    try {
      if ((await run()) === true) intervalMs = Math.min(minIntervalMs, NEW_MAILBOX_INTERVAL_MS);
    } catch {
      // Whoever reads shows that it failed; the next request tries again.
    }
    isRunning = false;
    if (isPending) book();
  }

  return {
    request() {
      if (isRunning) isPending = true;
      else book();
    },
    dispose() {
      isDisposed = true;
      isPending = false;
      if (booked) clearTimer(booked.timer);
      booked = null;
    },
  };
}
