/** The application's windows: how they open in the browser, where they stand and what becomes of them. */
import { randomUUID } from 'node:crypto';
import { pathToFileURL } from 'node:url';
import type { AppWindow, Display, Rectangle, WindowEvents, WindowOptions } from '../desktop.ts';
import { CannotShowWindowsError, type Browser } from './browser.ts';
import { ignoreGone, type Json, type Session } from './devtools.ts';
import { createEmitter } from './emitter.ts';
import { createPage, type Page, type PagePorts } from './page.ts';
import type { ShellMessage } from './shellWorld.ts';
import { startFile, startPage, startTokenOf, type StartLook } from './startPage.ts';

export interface WindowPorts extends Omit<PagePorts, 'bridgeScript' | 'onShell'> {
  bridgeScript: string;
  /** Signals that a window passes on: a menu choice, a key press, the system's appearance. */
  onShell(window: AppWindow, message: ShellMessage): void;
  onFocusChanged(): void;
  onBackgroundColor(window: AppWindow, color: string): void;
  onAllClosed(): void;
}

/** An open page target with the browser window around it. */
export interface Target {
  session: Session;
  targetId: string;
  windowId: number | undefined;
}

interface Place extends StartLook {
  size: { width: number; height: number };
  position?: { x: number; y: number } | undefined;
  /** Where the start page of a window lies whose own page comes from a file. */
  startFolder?: string;
}

const OPEN_TIMEOUT_MS = 15_000;
export const DEFAULT_SIZE = { width: 1280, height: 800 };

const sameBounds = (a: Rectangle, b: Rectangle) =>
  a.x === b.x && a.y === b.y && a.width === b.width && a.height === b.height;

/** Enough of the window to see it and to take hold of it. */
const isReachable = (area: Rectangle, { x, y, width, height }: Rectangle) =>
  Math.min(area.x + area.width, x + width) - Math.max(area.x, x) > width / 2 &&
  Math.min(area.y + area.height, y + height) - Math.max(area.y, y) > height / 2 &&
  y >= area.y;

const placeSwitches = ({ size, position }: Place) => [
  `--window-size=${size.width},${size.height}`,
  ...(position ? [`--window-position=${position.x},${position.y}`] : []),
];

export const FIRST_WINDOW = 'first-window';

/** The switches with which the browser brings up its first window, so that no second start is needed for it. */
export function firstWindowSwitches(profileFolder: string, place: Place): string[] {
  return [`--app=${startFile(profileFolder, FIRST_WINDOW, place)}`, ...placeSwitches(place)];
}

export type Windows = Awaited<ReturnType<typeof createWindows>>;

export async function createWindows(browser: Browser, ports: WindowPorts) {
  const { connection } = browser;
  const opening = new Map<string, (target: Target) => void>();
  const open = new Map<string, { window: AppWindow; page: Page; close(): void; minimize(): void }>();
  let displays: Display[] = [];
  let spare: Target | undefined;
  const firstAttached = Promise.withResolvers<void>();

  connection.browser.on('Target.attachedToTarget', ({ sessionId, targetInfo }: Json) => {
    const session = connection.session(sessionId);
    const target = { session, targetId: targetInfo.targetId as string, windowId: undefined };
    const token = startTokenOf(targetInfo.url) ?? '';
    const claim = opening.get(token);
    opening.delete(token);
    if (claim) return claim(target);
    if (token === FIRST_WINDOW && !spare) {
      spare = target;
      return firstAttached.resolve();
    }
    // Nobody asked for it: a page or a shortcut of the browser did. It is still paused and has requested nothing.
    connection.browser.tell('Target.closeTarget', { targetId: targetInfo.targetId });
    // The page that opened it stands still for as long as it is paused.
    session.tell('Runtime.runIfWaitingForDebugger');
  });
  connection.browser.on('Target.targetCrashed', ({ targetId, status, errorCode }) => {
    open.get(targetId)?.page.processGone(status, errorCode);
  });
  connection.browser.on('Target.targetDestroyed', ({ targetId }) => open.get(targetId)?.close());
  void browser.exited.then(() => {
    for (const { close } of open.values()) close();
  });

  const pagesOnly = [{ type: 'page' }];
  await connection.browser.send('Target.setDiscoverTargets', { discover: true, filter: pagesOnly });
  await connection.browser.send('Target.setAutoAttach', {
    autoAttach: true,
    waitForDebuggerOnStart: true,
    flatten: true,
    filter: pagesOnly,
  });

  async function readDisplays(session: Session) {
    const { screenInfos } = await session.send('Emulation.getScreenInfos');
    displays = screenInfos.map((info: Json) => ({
      bounds: { x: info.left, y: info.top, width: info.width, height: info.height },
      workArea: { x: info.availLeft, y: info.availTop, width: info.availWidth, height: info.availHeight },
    }));
  }

  /** The target that shows the address given to `ask`, once it has attached. */
  async function nextTarget(place: Place, ask: (url: string) => Promise<unknown>): Promise<Target> {
    const token = randomUUID();
    const { promise, resolve, reject } = Promise.withResolvers<Target>();
    const timer = setTimeout(() => reject(new Error('The browser opened no window')), OPEN_TIMEOUT_MS);
    opening.set(token, resolve);
    try {
      await ask(place.startFolder ? startFile(place.startFolder, token, place) : startPage(token, place));
      return await promise;
    } finally {
      clearTimeout(timer);
      opening.delete(token);
    }
  }

  /** Opens a visible window that shows nothing yet. */
  async function openTarget(place: Place): Promise<Target> {
    const ready = spare?.session.isClosed ? undefined : spare;
    spare = undefined;
    const target =
      ready ??
      (await nextTarget(place, async (url) => {
        if (!ports.isHeadless) return browser.openAppWindow([`--app=${url}`, ...placeSwitches(place)]);
        const { x: left, y: top } = place.position ?? {};
        return connection.browser.send('Target.createTarget', { url, newWindow: true, ...place.size, left, top });
      }));
    const { windowId } = await connection.browser.send('Browser.getWindowForTarget', { targetId: target.targetId });
    return { ...target, windowId };
  }

  /** A page without a window; the browser can make one as soon as it has shown any window. */
  function openHiddenTarget(place: Place): Promise<Target> {
    return nextTarget(place, async (url) => {
      const hidden = ports.isHeadless ? {} : { hidden: true, background: true };
      const { targetId } = await connection.browser.send('Target.createTarget', { url, ...hidden });
      // Unlike a window's page it does not attach by itself.
      if (!ports.isHeadless) await connection.browser.send('Target.attachToTarget', { targetId, flatten: true });
    });
  }

  /** The browser or the desktop draws the frame: it has no inset title bar, so `titleBar` changes nothing here. */
  async function createWindow(options: WindowOptions): Promise<AppWindow> {
    const events = createEmitter<WindowEvents>();
    const { bounds: wanted, title, backgroundColor } = options;
    const size = wanted ?? options.size ?? DEFAULT_SIZE;
    const place = { size, position: wanted, title, backgroundColor };
    const isHidden = Boolean(options.hidden);
    const startFolder = browser.profileFolder;
    const target = await (isHidden ? openHiddenTarget(place) : openTarget({ ...place, startFolder }));
    const { targetId, windowId } = target;
    let bounds: Rectangle = { x: wanted?.x ?? 0, y: wanted?.y ?? 0, width: size.width, height: size.height };
    let reported = bounds;
    let isFocused = false;
    let isMinimized = false;
    let isDestroyed = false;

    const setBounds = (change: object) =>
      windowId === undefined
        ? Promise.resolve()
        : connection.browser.send('Browser.setWindowBounds', { windowId, bounds: change });

    async function readBounds() {
      if (windowId === undefined) return;
      const { bounds: now } = await connection.browser.send('Browser.getWindowBounds', { windowId });
      isMinimized = now.windowState === 'minimized';
      if (!isMinimized) bounds = { x: now.left, y: now.top, width: now.width, height: now.height };
    }

    async function afterMove() {
      await readBounds();
      const { width: minWidth = 0, height: minHeight = 0 } = options.minimumSize ?? {};
      if (!isMinimized && (bounds.width < minWidth || bounds.height < minHeight)) {
        // The browser knows no smallest size, so a window that was made too small grows once it has come to rest.
        await setBounds({ width: Math.max(bounds.width, minWidth), height: Math.max(bounds.height, minHeight) });
        await readBounds();
      }
      await readDisplays(target.session);
      if (isDestroyed || sameBounds(bounds, reported)) return;
      reported = bounds;
      events.emit('bounds-changed', bounds);
    }

    function onShell(message: ShellMessage) {
      if (message.kind === 'moved') afterMove().catch(ignoreGone);
      else if (message.kind === 'visible') readBounds().catch(ignoreGone);
      else if (message.kind === 'focus') {
        if (message.isFocused === isFocused || isHidden) return;
        isFocused = message.isFocused;
        events.emit(isFocused ? 'focus' : 'blur');
        ports.onFocusChanged();
      } else ports.onShell(window, message);
    }

    const page = createPage(targetId, {
      ...ports,
      bridgeScript: options.bridge ? ports.bridgeScript : null,
      menuBar: () => (options.isMain ? ports.menuBar() : null),
      onShell,
    });

    const window: AppWindow = {
      contents: page.contents,
      loadFile(path, query) {
        const url = pathToFileURL(path);
        if (query) url.search = new URLSearchParams(query).toString();
        return page.load(url.href);
      },
      async loadUrl(url) {
        const { protocol, origin } = new URL(url);
        const isAllowed = ['file:', 'data:', 'about:'].includes(protocol) || origin === ports.developmentOrigin;
        if (!isAllowed) throw new Error(`A window may not load ${origin}`);
        await page.load(url);
      },
      show() {
        if (isMinimized) setBounds({ windowState: 'normal' }).then(readBounds).catch(ignoreGone);
      },
      focus() {
        window.show();
        if (!isHidden) connection.browser.tell('Target.activateTarget', { targetId });
      },
      close: () => connection.browser.tell('Target.closeTarget', { targetId }),
      isDestroyed: () => isDestroyed,
      isFocused: () => isFocused,
      isVisible: () => !isHidden && !isDestroyed && !isMinimized,
      isMinimized: () => isMinimized,
      bounds: () => bounds,
      setTitle(text) {
        page.contents.runScript(`document.title = ${JSON.stringify(text)}`).catch(ignoreGone);
      },
      setBackgroundColor: (color) => ports.onBackgroundColor(window, color),
      on: events.on,
    };

    open.set(targetId, {
      window,
      page,
      minimize: () => void setBounds({ windowState: 'minimized' }).then(readBounds).catch(ignoreGone),
      close() {
        if (isDestroyed) return;
        isDestroyed = true;
        open.delete(targetId);
        page.destroy();
        if (isFocused) {
          isFocused = false;
          ports.onFocusChanged();
        }
        events.emit('closed');
        if (!isHidden && !allWindows().some((other) => other.isVisible() || other.isMinimized())) ports.onAllClosed();
      },
    });
    await page.attach(target.session, targetId);
    if (wanted) await setBounds({ left: wanted.x, top: wanted.y, width: wanted.width, height: wanted.height });
    else await setBounds({ width: size.width, height: size.height });
    await readBounds();
    if (!displays.some(({ workArea }) => isReachable(workArea, bounds))) {
      // It stood on a display that is gone.
      const { x, y, width, height } = displays[0]?.workArea ?? bounds;
      const left = Math.round(x + Math.max(0, width - bounds.width) / 2);
      const top = Math.round(y + Math.max(0, height - bounds.height) / 2);
      await setBounds({ left, top });
      await readBounds();
    }
    reported = bounds;
    return window;
  }

  const allWindows = () => [...open.values()].map(({ window }) => window);

  if (!ports.isHeadless) {
    await Promise.race([firstAttached.promise, browser.exited]);
    if (!spare) {
      throw new CannotShowWindowsError(
        'The browser, which draws the windows, ended before it had opened one: please check that it opens by itself, then start again.',
      );
    }
    await readDisplays(spare.session);
  } else {
    const size = { width: 1920, height: 1080 };
    displays = [{ bounds: { x: 0, y: 0, ...size }, workArea: { x: 0, y: 0, ...size } }];
  }

  return {
    browser: connection.browser,
    createWindow,
    openTarget,
    openHiddenTarget,
    all: allWindows,
    pageOf: (window: AppWindow) => open.get(window.contents.id)?.page,
    displays: () => displays,
    minimize(window: AppWindow) {
      open.get(window.contents.id)?.minimize();
    },
    /** The window that the browser opened and nobody has taken yet. */
    spare: () => spare,
  };
}
