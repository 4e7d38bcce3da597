/**
 * Tells the engine whether the user works in the application: it asks the mail servers often then, and seldom
 * otherwise. Whenever that is in doubt, the user does.
 */
import type { AppWindow, Desktop, Unsubscribe } from '../../runtime/desktop.ts';

export type AppActivityState = 'active' | 'idle';

/** Another application for a moment, a notification or a menu is no absence. */
export const DEFAULT_IDLE_GRACE_MS = 2000;

type SystemEvents = Pick<Desktop, 'on'>;
export type TrackedWindow = Pick<AppWindow, 'on'>;

export interface AppActivityDeps {
  /** Focus and blur of the whole application: its other windows and dialogs are no absence either. */
  appEvents?: SystemEvents;
  /** Suspend and resume of the computer. */
  powerEvents?: SystemEvents;
  idleGraceMs?: number;
  scheduler?: {
    setTimeout(callback: () => void, delayMs: number): unknown;
    clearTimeout(timer: unknown): void;
  };
}

export type AppActivityTracker = ReturnType<typeof createAppActivityTracker>;

const realScheduler: NonNullable<AppActivityDeps['scheduler']> = {
  setTimeout: (callback, delayMs) => setTimeout(callback, delayMs),
  clearTimeout: (timer) => clearTimeout(timer as NodeJS.Timeout),
};

export function createAppActivityTracker({
  appEvents,
  powerEvents,
  idleGraceMs = DEFAULT_IDLE_GRACE_MS,
  scheduler = realScheduler,
}: AppActivityDeps = {}) {
  let state: AppActivityState = 'active';
  let endRun = () => {};

  function stop(): void {
    endRun();
    endRun = () => {};
    state = 'active';
  }

  return {
    stop,
    getState: () => state,

    /** Reports the state at once, so that the engine never keeps an old one, and then each change. */
    start(window: TrackedWindow, onActivityChange: (state: AppActivityState) => void): void {
      stop();
      let idleTimer: unknown;
      const disarm = () => {
        if (idleTimer !== undefined) scheduler.clearTimeout(idleTimer);
        idleTimer = undefined;
      };
      const enter = (next: AppActivityState) => {
        disarm();
        if (next === state) return;
        state = next;
        onActivityChange(next);
      };
      const focused = () => enter('active');
      const blurred = () => {
        if (state === 'idle' || idleTimer !== undefined) return;
        idleTimer = scheduler.setTimeout(() => enter('idle'), idleGraceMs);
      };
      const listeners = [
        window.on('focus', focused),
        window.on('closed', stop),
        appEvents?.on('focus', focused),
        // A window that loses the focus may lose it to another of the application.
        appEvents ? appEvents.on('blur', blurred) : window.on('blur', blurred),
        powerEvents?.on('suspend', () => enter('idle')),
        powerEvents?.on('resume', focused),
      ];
      endRun = () => {
        disarm();
        for (const unsubscribe of listeners) unsubscribe?.();
      };
      onActivityChange(state);
    },
  };
}

/** A companion of the main window that keeps the engine informed. */
export function reportAppActivity(
  tracker: AppActivityTracker,
  engine: { setAppActivity(active: boolean): Promise<void> },
): (window: TrackedWindow) => Unsubscribe {
  return (window) => {
    tracker.start(window, (state) => {
      engine.setAppActivity(state === 'active').catch(() => {
        // The engine may be restarting; it hears of the next change.
      });
    });
    return tracker.stop;
  };
}
