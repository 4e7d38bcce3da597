/** Windows that nobody sees, for printing and rendering: a browser of their own starts for the first and ends with the last. */
import type { AppWindow, WindowOptions } from '../desktop.ts';

export interface UnseenBrowser {
  createWindow(options: WindowOptions): Promise<AppWindow>;
  end(): Promise<void>;
}

export function createUnseenWindows(start: () => Promise<UnseenBrowser>) {
  /** Open ones and those that are about to be. */
  let count = 0;
  let browser: UnseenBrowser | undefined;
  let ending: Promise<void> | undefined;

  function leave(): void {
    count--;
    if (count === 0) ending = browser?.end();
  }

  return async function createUnseenWindow(options: WindowOptions): Promise<AppWindow> {
    count++;
    try {
      // Two browsers cannot share one profile.
      await ending;
      browser = await start();
      const window = await browser.createWindow(options);
      window.on('closed', leave);
      return window;
    } catch (error) {
      leave();
      throw error;
    }
  };
}
