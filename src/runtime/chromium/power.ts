/** Notices that the computer slept, and gives the host its one slow pulse. */

/** Nothing tells a plain process of sleep, so each tick compares the clock with the time that should have passed. */
const TICK_MS = 30_000;
const LEAST_SLEEP_MS = 15_000;

export interface PowerPorts {
  onSuspended(): void;
  onTick(): void;
  now?: () => number;
}

export function watchPower({ onSuspended, onTick, now = Date.now }: PowerPorts): () => void {
  let last = now();
  const timer = setInterval(() => {
    const passed = now() - last;
    last = now();
    if (passed > TICK_MS + LEAST_SLEEP_MS) onSuspended();
    onTick();
  }, TICK_MS);
  timer.unref();
  return () => clearInterval(timer);
}
