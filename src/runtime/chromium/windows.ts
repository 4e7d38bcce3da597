/** The application's windows: where they stand, what becomes of them, and how they outlive the browser that shows them. */
import { randomUUID } from 'node:crypto';
import { pathToFileURL } from 'node:url';
import type { PressedKey } from '../../shared/commandKey.ts';
import type { AppWindow, FileDrag, PageContents, Rectangle, WindowEvents, WindowOptions } from '../desktop.ts';
import type { Browser } from './browser.ts';
import { ignoreGone } from './devtools.ts';
import { createEmitter } from './emitter.ts';
import type { ChooseFiles } from './fileChooser.ts';
import { startFileDrag } from './fileDrag.ts';
import { createPage, type Page, type PagePorts } from './page.ts';
import type { ScreenPlace, ShellMessage } from './shellWorld.ts';
import { createTargets, type Place, type Target } from './targets.ts';

export interface WindowPorts extends Omit<PagePorts, 'bridgeScript' | 'chooseFiles' | 'onShell' | 'onStay'> {
  isHeadless: boolean;
  bridgeScript: string;
  /** Signals that a window passes on: a menu choice, a key press, the system's appearance. */
  onShell(window: AppWindow, message: ShellMessage): void;
  /** For a file field of the window's page. */
  chooseFiles(window: AppWindow, ...asked: Parameters<ChooseFiles>): ReturnType<ChooseFiles>;
  onFocusChanged(): void;
  onBackgroundColor(window: AppWindow, color: string): void;
  onAllClosed(): void;
  /** The user came back while no window was open. */
  onReturn(): void;
}

interface OpenWindow {
  window: AppWindow;
  page: Page;
  target(): Target | undefined;
  /** Settles when it stands where it belongs. */
  placed(): Promise<void>;
  /** Shows it in the present browser, as it stood in the one before. */
  reopen(): Promise<void>;
  /** The browser that showed it has ended. */
  detach(): void;
  close(): void;
  minimize(): void;
  cover(onTurnedTo: (press?: PressedKey) => void): (clicked?: ScreenPlace) => Promise<unknown>;
}

export const DEFAULT_SIZE = { width: 1280, height: 800 };

const sameBounds = (a: Rectangle, b: Rectangle) =>
  a.x === b.x && a.y === b.y && a.width === b.width && a.height === b.height;

/** Enough of the window to see it and to take hold of it. */
const isReachable = (area: Rectangle, { x, y, width, height }: Rectangle) =>
  Math.min(area.x + area.width, x + width) - Math.max(area.x, x) > width / 2 &&
  Math.min(area.y + area.height, y + height) - Math.max(area.y, y) > height / 2 &&
  y >= area.y;

export type Windows = Awaited<ReturnType<typeof createWindows>>;

export async function createWindows(browser: Browser, ports: WindowPorts) {
  const open = new Set<OpenWindow>();
  let hasShown = false;
  /** Windows of questions, by the browser's names. */
  const questions = new Set<string>();
  let hasAsked = false;
  const entryOf = (window: AppWindow) => [...open].find((one) => one.window === window);
  const showing = (targetId: string) => [...open].find((one) => one.target()?.targetId === targetId);
  const connect = (to: Browser) =>
    createTargets(to, {
      isHeadless: ports.isHeadless,
      onCrashed: (targetId, reason, exitCode) => showing(targetId)?.page.processGone(reason, exitCode),
      onClosed: (targetId) => showing(targetId)?.close(),
      // That is how the browser takes a click on its icon in the dock.
      onUnasked() {
        if (!hasVisible()) ports.onReturn();
      },
    });
  let targets = await connect(browser);

  /** The browser or the desktop draws the frame: it has no inset title bar, so `titleBar` changes nothing here. */
  async function createWindow(options: WindowOptions): Promise<AppWindow> {
    const events = createEmitter<WindowEvents>();
    const { bounds: wanted, title, backgroundColor } = options;
    const size = wanted ?? options.size ?? DEFAULT_SIZE;
    let target: Target | undefined;
    let windowId: number | undefined;
    let placing = Promise.resolve();
    let bounds: Rectangle = { x: wanted?.x ?? 0, y: wanted?.y ?? 0, width: size.width, height: size.height };
    let reported = bounds;
    let isFocused = false;
    let isMinimized = false;
    let isDestroyed = false;
    let onTurnedTo: ((press?: PressedKey) => void) | undefined;
    let devTools: Promise<string | undefined> | undefined;

    async function setBounds(change: object) {
      if (windowId !== undefined) await targets.browser.send('Browser.setWindowBounds', { windowId, bounds: change });
    }

    async function readBounds() {
      if (windowId === undefined) return;
      const { bounds: now } = await targets.browser.send('Browser.getWindowBounds', { windowId });
      isMinimized = now.windowState === 'minimized';
      if (!isMinimized) bounds = { x: now.left, y: now.top, width: now.width, height: now.height };
    }

    async function afterMove() {
      await placing;
      await readBounds();
      const { width: minWidth = 0, height: minHeight = 0 } = options.minimumSize ?? {};
      if (!isMinimized && (bounds.width < minWidth || bounds.height < minHeight)) {
        // The browser knows no smallest size, so a window that was made too small grows once it has come to rest.
        await setBounds({ width: Math.max(bounds.width, minWidth), height: Math.max(bounds.height, minHeight) });
        await readBounds();
      }
      if (target) await targets.readDisplays(target.session);
      if (isDestroyed || sameBounds(bounds, reported)) return;
      reported = bounds;
      events.emit('bounds-changed', bounds);
    }

    function onShell(message: ShellMessage) {
      if (message.kind === 'moved') afterMove().catch(ignoreGone);
      else if (message.kind === 'visible') readBounds().catch(ignoreGone);
      else if (message.kind === 'focus') {
        if (message.isFocused === isFocused) return;
        isFocused = message.isFocused;
        events.emit(isFocused ? 'focus' : 'blur');
        ports.onFocusChanged();
        if (isFocused) onTurnedTo?.();
      } else if (message.kind === 'covered') onTurnedTo?.(message.press);
      else ports.onShell(window, message);
    }

    const page = createPage(randomUUID(), {
      ...ports,
      bridgeScript: options.bridge ? ports.bridgeScript : null,
      menuBar: () => (options.isMain ? ports.menuBar() : null),
      onShell,
      onStay: () => void events.emit('close-refused'),
      chooseFiles: (options) => ports.chooseFiles(window, options),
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
        const isAllowed = ['file:', 'about:'].includes(protocol) || origin === ports.developmentOrigin;
        if (!isAllowed) throw new Error(`A window may not load ${origin}`);
        await page.load(url);
      },
      show() {
        if (isMinimized) setBounds({ windowState: 'normal' }).then(readBounds).catch(ignoreGone);
      },
      focus() {
        window.show();
        targets.browser.tell('Target.activateTarget', { targetId: target?.targetId });
        // A page that hangs does not tell that somebody turned to it, and would lie over the question about it.
        onTurnedTo?.();
      },
      close() {
        if (!target || target.session.isClosed) entry.close();
        else targets.browser.tell('Target.closeTarget', { targetId: target.targetId });
      },
      isDestroyed: () => isDestroyed,
      isFocused: () => isFocused,
      isVisible: () => !isDestroyed && !isMinimized,
      bounds: () => bounds,
      openDevTools() {
        const opening = targets.browser.send('Target.openDevTools', { targetId: target?.targetId });
        devTools = opening.then(
          (answer) => answer.targetId as string,
          () => undefined,
        );
      },
      closeDevTools() {
        void devTools?.then((targetId) => targetId && targets.browser.tell('Target.closeTarget', { targetId }));
        devTools = undefined;
      },
      setBackgroundColor: (color) => ports.onBackgroundColor(window, color),
      on: events.on,
    };

    /** Gives the window its page, which may load while the window still finds its place. */
    async function appear(position: { x: number; y: number } | undefined) {
      const { width, height } = bounds;
      const place = { size: { width, height }, position, title, backgroundColor };
      const startFolder = targets.profileFolder;
      windowId = undefined;
      target = await targets.openTarget({ ...place, startFolder });
      placing = settle(target, position).catch(ignoreGone);
      page.attach(target.session, target.targetId).catch(ignoreGone);
    }

    async function settle(own: Target, position: { x: number; y: number } | undefined) {
      const { width, height } = bounds;
      windowId = await targets.windowOf(own);
      await setBounds({ width, height, ...(position ? { left: position.x, top: position.y } : {}) });
      await readBounds();
      const displays = targets.displays();
      if (!displays.some(({ workArea }) => isReachable(workArea, bounds))) {
        // It stood on a display that is gone.
        const area = displays[0]?.workArea ?? bounds;
        const left = Math.round(area.x + Math.max(0, area.width - bounds.width) / 2);
        const top = Math.round(area.y + Math.max(0, area.height - bounds.height) / 2);
        await setBounds({ left, top });
        await readBounds();
      }
      reported = bounds;
    }

    function loseFocus() {
      if (!isFocused) return;
      isFocused = false;
      ports.onFocusChanged();
    }

    const entry: OpenWindow = {
      window,
      page,
      target: () => target,
      placed: () => placing,
      async reopen() {
        await appear(bounds);
        page.resume();
      },
      detach() {
        loseFocus();
        page.detach();
      },
      minimize: () => void setBounds({ windowState: 'minimized' }).then(readBounds).catch(ignoreGone),
      cover(listener) {
        // A page that goes or comes meanwhile is not covered.
        const show = (...how: [isCovered: boolean, clicked?: ScreenPlace]) =>
          page.shell('cover', ...how).catch(() => {});
        onTurnedTo = listener;
        void show(true);
        return (clicked) => {
          onTurnedTo = undefined;
          return show(false, clicked);
        };
      },
      close() {
        if (isDestroyed) return;
        isDestroyed = true;
        open.delete(entry);
        page.destroy();
        loseFocus();
        events.emit('closed');
        if (!hasVisible()) ports.onAllClosed();
      },
    };
    open.add(entry);
    hasShown = true;
    try {
      await appear(wanted);
    } catch (error) {
      // Its owner never gets it, so no later browser may show it.
      open.delete(entry);
      page.destroy();
      throw error;
    }
    return window;
  }

  /** Also when they are minimized. */
  const hasVisible = () => open.size > 0;

  return {
    get browser() {
      return targets.browser;
    },
    /** Settles when the present browser has ended. */
    ended: () => targets.ended,
    createWindow,
    /** For a question. */
    async openTarget(place: Place): Promise<Target> {
      const target = await targets.openTarget(place);
      questions.add(target.targetId);
      hasAsked = true;
      return target;
    },
    closeTarget(targetId: string): void {
      questions.delete(targetId);
      targets.browser.tell('Target.closeTarget', { targetId });
    },
    /** It has only asked something, before there was any window of the application. */
    hasOnlyAsked: () => hasAsked && !hasShown,
    /** The last window in it has closed. */
    isDeserted: () => (hasShown || hasAsked) && open.size + questions.size === 0,
    windowOf: (target: Target) => targets.windowOf(target),
    openHiddenTarget: (place: Place) => targets.openHiddenTarget(place),
    openPrivateTarget: (size: Place['size'], over?: Rectangle) => targets.openPrivateTarget(size, over),
    all: () => [...open].map(({ window }) => window),
    hasVisible,
    pageOf: (window: AppWindow) => entryOf(window)?.page,
    placed: async (window: AppWindow) => entryOf(window)?.placed(),
    displays: () => targets.displays(),
    minimize: (window: AppWindow) => entryOf(window)?.minimize(),
    /** Until the returned function is called, the window takes no input and says when the user turns to it, and by which key. */
    cover: (window: AppWindow, onTurnedTo: (press?: PressedKey) => void) => entryOf(window)?.cover(onTurnedTo),
    async startFileDrag(contents: PageContents, drag: FileDrag): Promise<boolean> {
      const { page, target } = [...open].find(({ window }) => window.contents === contents) ?? {};
      const session = page?.session();
      const contextId = page?.runtimeContext();
      const targetId = target?.()?.targetId;
      if (!session || contextId === undefined || !targetId) throw new Error('The page is gone');
      const sendOnce = (method: string, params: object) => targets.sendOnce(targetId, method, params);
      return startFileDrag({ session, contextId, sendOnce }, drag);
    },
    spare: () => targets.spare(),
    /** The browser has ended and another one is to take its place. */
    detach() {
      for (const one of open) one.detach();
    },
    async moveTo(next: Browser) {
      targets = await connect(next);
      for (const one of open) await one.reopen();
    },
    closeAll() {
      for (const one of open) one.close();
    },
  };
}
