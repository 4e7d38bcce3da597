/** Lets what comes by itself wait until nobody is in the middle of a word or a row of clicks. */
import type { AppWindow } from '../../runtime/desktop.ts';

const PAUSE_MS = 1000;

const UNTIL_PAUSE = `new Promise((done) => {
  const over = new AbortController();
  let timer;
  const wait = () => {
    clearTimeout(timer);
    timer = setTimeout(() => (over.abort(), done(0)), ${PAUSE_MS});
  };
  for (const name of ['keydown', 'input', 'pointerdown']) addEventListener(name, wait, { capture: true, signal: over.signal });
  wait();
})`;

/** Settles at the latest when `signal` is aborted. */
export async function untilInputPauses(
  windows: readonly Pick<AppWindow, 'contents' | 'isFocused'>[],
  signal: AbortSignal,
): Promise<void> {
  const focused = windows.find((window) => window.isFocused());
  if (!focused || signal.aborted) return;
  const withdrawn = Promise.withResolvers<void>();
  const giveUp = () => withdrawn.resolve();
  signal.addEventListener('abort', giveUp, { once: true });
  try {
    await Promise.race([focused.contents.runScript(UNTIL_PAUSE), withdrawn.promise]);
  } catch {
    // The page has gone, and with it whoever wrote there.
  } finally {
    signal.removeEventListener('abort', giveUp);
  }
}
