/**
 * The browsers that run: one shows the windows, another one without a display may hold pages that nobody is to see.
 * When the first one crashes, a new browser takes its windows over.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { CannotShowWindowsError, type Browser } from './browser.ts';
import { LackingError } from './devtools.ts';
import type { Windows } from './windows.ts';

export interface Host {
  isUnseen: boolean;
  browser: Browser;
  windows: Windows;
}

export interface HostPorts {
  /** Nobody sees any window, so one browser does for all. */
  isHeadless: boolean;
  /** Whether a browser that shows its windows ends by itself with the last of them. */
  endsWithLastWindow: boolean;
  launch(isUnseen: boolean): Promise<Browser>;
  createWindows(browser: Browser, isUnseen: boolean): Promise<Windows>;
  isQuitting(): boolean;
  /** The user has ended the browser that shows the windows, or logs out. */
  onQuit(): void;
  /** The windows are gone for good. */
  onLost(error: unknown): void;
  now?(): number;
}

/** Crashes so close together have one cause. */
const ONE_CAUSE_MS = 60_000;
const MOST_RESTARTS = 2;
/** It ends within a moment. One that stays is of use after all. */
const LONGEST_END_MS = 3000;

export function createHosts(ports: HostPorts) {
  const { isHeadless, now = Date.now } = ports;
  const running = new Set<Host>();
  const starting = new Map<boolean, Promise<Host>>();
  let restarts: number[] = [];

  async function start(isUnseen: boolean): Promise<Host> {
    const browser = await ports.launch(isUnseen);
    const host = { isUnseen, browser, windows: await ports.createWindows(browser, isUnseen) };
    running.add(host);
    watch(host);
    return host;
  }

  function keep(isUnseen: boolean, started: Promise<Host>): Promise<Host> {
    starting.set(isUnseen, started);
    // One that did not start may do so the next time.
    started.catch(() => starting.delete(isUnseen));
    return started;
  }

  function watch(host: Host): void {
    const { isUnseen, windows } = host;
    const isShown = isUnseen === isHeadless;
    void host.browser.exited.then((isOrderly) => {
      if (isShown && !isOrderly && !ports.isQuitting() && windows.hasVisible()) {
        keep(isUnseen, revive(host)).catch((error: unknown) => {
          ports.onLost(error);
          drop(host);
        });
        return;
      }
      // The next window starts a new one.
      starting.delete(isUnseen);
      drop(host);
      // With the answer to a question before the first window it has nothing left to show, and nobody has quit.
      if (isShown && isOrderly && !windows.hasOnlyAsked()) ports.onQuit();
    });
  }

  function drop(host: Host): void {
    running.delete(host);
    host.windows.closeAll();
  }

  async function revive(host: Host): Promise<Host> {
    host.windows.detach();
    let failure: unknown = new CannotShowWindowsError(
      'The browser, which draws the windows, keeps crashing: please check that it opens by itself, then start again.',
    );
    for (;;) {
      restarts = restarts.filter((time) => now() - time < ONE_CAUSE_MS);
      if (restarts.length === MOST_RESTARTS || ports.isQuitting()) throw failure;
      restarts.push(now());
      console.warn('[tavren-mail][browser-crashed] a new one opens the windows again');
      try {
        host.browser = await ports.launch(host.isUnseen);
        await host.windows.moveTo(host.browser);
        watch(host);
        return host;
      } catch (error) {
        if (error instanceof CannotShowWindowsError || error instanceof LackingError) failure = error;
        await host.browser.end();
      }
    }
  }

  /** Whoever asked it for another window now would get none. */
  async function isEnding({ isUnseen, browser, windows }: Host): Promise<boolean> {
    if (!ports.endsWithLastWindow || isUnseen || !windows.isDeserted()) return false;
    return Promise.race([browser.exited.then(() => true), wait(LONGEST_END_MS, false, { ref: false })]);
  }

  return {
    all: () => [...running],
    /** The one that shows the windows. */
    shown: () => [...running].find((one) => one.isUnseen === isHeadless),
    async get(isUnseen = isHeadless): Promise<Host> {
      const known = starting.get(isUnseen);
      const host = await known;
      if (host && !(await isEnding(host))) return host;
      // Somebody else may have waited for the same, and started another one.
      const next = starting.get(isUnseen);
      if (next && next !== known) return next;
      if (ports.isQuitting()) return Promise.reject(new Error('The application is quitting'));
      return keep(isUnseen, start(isUnseen));
    },
    async end(): Promise<void> {
      await Promise.allSettled(starting.values());
      await Promise.all([...running].map(({ browser }) => browser.end()));
    },
  };
}
