/** The time for texts such as "2 min ago". All views share one timer, which runs only while one of them is shown. */
import { useSyncExternalStore } from 'react';
import { createStore } from './createStore.ts';

/** So much may the clock be behind. */
export const TICK_MS = 10_000;

const clock = createStore(Date.now());
let watchers = 0;
let timer: ReturnType<typeof setInterval> | undefined;

function watch(onTick: () => void): () => void {
  const leave = clock.subscribe(onTick);
  if (watchers++ === 0) {
    clock.set(Date.now());
    timer = setInterval(() => clock.set(Date.now()), TICK_MS);
  }
  return () => {
    leave();
    if (--watchers === 0) clearInterval(timer);
  };
}

/** Up to ten seconds behind. */
export const useClock = (): number => useSyncExternalStore(watch, clock.snapshot);
