/** One-shot timers as a port, so that tests decide when they fire. */
export interface TimerScheduler {
  setTimer(run: () => void, ms: number): unknown;
  clearTimer(timer: unknown): void;
}

export const SYSTEM_TIMERS: TimerScheduler = {
  setTimer: (run, ms) => setTimeout(run, ms),
  clearTimer: (timer) => clearTimeout(timer as NodeJS.Timeout),
};
