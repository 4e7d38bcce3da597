/** Message boxes that answer "cancel" by themselves once their deadline has passed, or their question is withdrawn. */
import type { AppWindow, Dialogs, MessageBoxOptions, MessageBoxResult } from '../../runtime/desktop.ts';

/** The longest wait that a timer takes; a longer one would fire at once. */
const MAX_TIMER_MS = 2 ** 31 - 1;

export type ShowAbortableBox = ReturnType<typeof createAbortableBox>;

export function createAbortableBox(dialogs: Pick<Dialogs, 'showMessageBox'>, mainWindow: () => AppWindow | null) {
  return async function showAbortableBox(
    options: MessageBoxOptions,
    /** Milliseconds since the epoch. */
    deadlineMs?: number,
  ): Promise<MessageBoxResult> {
    const window = mainWindow();
    const parent = window && !window.isDestroyed() ? window : undefined;
    if (deadlineMs === undefined) return dialogs.showMessageBox(options, parent);
    const expiry = new AbortController();
    const leftMs = Math.min(Math.max(0, deadlineMs - Date.now()), MAX_TIMER_MS);
    const timer = setTimeout(() => expiry.abort(), leftMs);
    try {
      const signal = options.signal ? AbortSignal.any([options.signal, expiry.signal]) : expiry.signal;
      return await dialogs.showMessageBox({ ...options, signal }, parent);
    } finally {
      clearTimeout(timer);
    }
  };
}
