/**
 * A clock that a test puts forward: what rests meanwhile has had its rest. Servers and other programs work on in real time,
 * so nothing that is due from them comes too late.
 */
import { systemClock, type Clock } from '../engine/system/clock.ts';

export interface TrialClock extends Clock {
  pass(ms: number): void;
}

export function createTrialClock(): TrialClock {
  let aheadMs = 0;
  const rests = new Set<{ untilMs: number; act(): void; cancel(): void }>();
  const steadyNow = () => systemClock.steadyNow() + aheadMs;
  return {
    now: () => systemClock.now() + aheadMs,
    steadyNow,
    after(ms, act) {
      const end = () => {
        rests.delete(rest);
        act();
      };
      const rest = { untilMs: steadyNow() + ms, act: end, cancel: systemClock.after(ms, end) };
      rests.add(rest);
      return () => {
        rests.delete(rest);
        rest.cancel();
      };
    },
    pass(ms) {
      aheadMs += ms;
      for (const rest of [...rests].sort((one, other) => one.untilMs - other.untilMs)) {
        rest.cancel();
        rest.cancel = systemClock.after(Math.max(0, rest.untilMs - steadyNow()), rest.act);
      }
    },
  };
}
