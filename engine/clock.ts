/**
 * Time as the engine knows it. All that rests for a while, to look or to try again later, rests by it. How long a server or
 * the user may be kept waiting is no rest: that is measured where it matters, in real time.
 */
import { uptime } from 'node:os';

export interface Clock {
  now(): number;
  /** Milliseconds by a clock that nobody can set, and that goes on while the computer sleeps. */
  steadyNow(): number;
  /** Returns what cancels it. */
  after(ms: number, act: () => void): () => void;
}

export const systemClock: Clock = {
  now: () => Date.now(),
  steadyNow: () => uptime() * 1000,
  after(ms, act) {
    const timer = setTimeout(act, ms).unref();
    return () => clearTimeout(timer);
  },
};
