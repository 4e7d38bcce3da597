/** Turns a burst of reports that the address book has changed into one reading of it. */

export const CONTACTS_REFRESH_COALESCE_MS = 750;

export interface CoalescerClock<Timer = unknown> {
  setTimeout(work: () => void, ms: number): Timer;
  clearTimeout(timer: Timer): void;
}

export interface ContactsRefreshCoalescer {
  notify(): void;
  dispose(): void;
}

const RUNTIME_CLOCK: CoalescerClock<ReturnType<typeof setTimeout>> = {
  setTimeout: (work, ms) => setTimeout(work, ms),
  clearTimeout: (timer) => clearTimeout(timer),
};

export function createContactsRefreshCoalescer<Timer = ReturnType<typeof setTimeout>>({
  run,
  clock = RUNTIME_CLOCK as unknown as CoalescerClock<Timer>,
}: {
  run(): unknown;
  clock?: CoalescerClock<Timer>;
}): ContactsRefreshCoalescer {
  let pending: { timer: Timer } | null = null;
  let isRunning = false;
  let isDirty = false;
  let isDisposed = false;

  function stopWaiting(): void {
    if (pending) clock.clearTimeout(pending.timer);
    pending = null;
  }

  async function start(): Promise<void> {
    pending = null;
    isRunning = true;
    try {
      await run();
    } catch {
      // Whoever reads shows the failure; the next change is heard all the same.
    }
    isRunning = false;
    if (isDirty) notify();
  }

  function notify(): void {
    if (isDisposed) return;
    isDirty = isRunning;
    if (isRunning) return;
    stopWaiting();
    pending = { timer: clock.setTimeout(() => void start(), CONTACTS_REFRESH_COALESCE_MS) };
  }

  return {
    notify,
    dispose() {
      isDisposed = true;
      stopWaiting();
    },
  };
}
