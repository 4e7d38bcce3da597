/**
 * Time as the engine knows it: whatever is put off until later comes by it. How long a server, the user or a thread may keep
 * others waiting is measured where it matters, in real time.
 */
import { uptime } from 'node:os';

export interface Clock {
  now(): number;
  /** Milliseconds by a clock that nobody can set, and that goes on while the computer sleeps. */
  steadyNow(): number;
  /** Returns what cancels it. */
  after(ms: number, act: () => void): () => void;
}

/** A timer for longer ends at once. */
const LONGEST_TIMER_MS = 2 ** 31 - 1;

export const systemClock: Clock = {
  now: () => Date.now(),
  steadyNow: () => uptime() * 1000,
  after(ms, act) {
    const timer = setTimeout(act, Math.min(ms, LONGEST_TIMER_MS)).unref();
    return () => clearTimeout(timer);
  },
};
