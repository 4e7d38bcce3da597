/** What one browser has open: its pages attach here, are told apart and go to whoever asked for them. */
import { randomUUID } from 'node:crypto';
import { setTimeout as wait } from 'node:timers/promises';
import type { Display } from '../desktop.ts';
import { CannotShowWindowsError, type Browser, type FirstWindow } from './browser.ts';
import { evaluate, type Json, type Session } from './devtools.ts';
import { noPage, startFile, startPage, startTokenOf, type StartLook } from './startPage.ts';

/** An open page. */
export interface Target {
  session: Session;
  targetId: string;
}

export interface Place extends StartLook {
  size: { width: number; height: number };
  position?: { x: number; y: number } | undefined;
  /** Where the start page of a window lies whose own page comes from a file. Without one a visible window begins empty. */
  startFolder?: string;
}

export interface TargetPorts {
  isHeadless: boolean;
  onCrashed(targetId: string, reason: string, exitCode: number): void;
  onClosed(targetId: string): void;
  /** The user, and no page, made the browser open a window of its own; it never shows. */
  onUnasked(): void;
}

const OPEN_TIMEOUT_MS = 15_000;
/** A browser that has just begun may have much to read first. */
const LONGEST_FIRST_MS = 60_000;
const FIRST_WINDOW = 'first-window';
const LONGEST_BEGIN_MS = 300;

/**
 * Until its start page has loaded, a window is named by the path of that. The next page must not be asked for before: it
 * would take the start page's place, and the path would stand there for as long as it needs.
 */
async function untilStartPage(session: Session): Promise<void> {
  const loaded = new Promise<void>((done) => session.on('Page.frameStoppedLoading', () => done()));
  session.tell('Page.enable');
  session.tell('Runtime.runIfWaitingForDebugger');
  const isThere = `document.URL !== 'about:blank' && document.readyState === 'complete'`;
  // Who asks at the moment at which it comes gets no answer.
  if (await evaluate(session, isThere).catch(() => false)) return;
  await Promise.race([loaded, wait(LONGEST_BEGIN_MS, undefined, { ref: false })]);
}

const placeSwitches = ({ size, position }: Place) => [
  `--window-size=${size.width},${size.height}`,
  ...(position ? [`--window-position=${position.x},${position.y}`] : []),
];

/** The window that the browser brings up by itself, so that no second start is needed for it. */
export const firstWindow = (profileFolder: string, place: Place): FirstWindow => ({
  url: startFile(profileFolder, FIRST_WINDOW, place),
  bounds: { x: 40, y: 40, ...place.position, width: place.size.width, height: place.size.height },
});

export async function createTargets(browser: Browser, ports: TargetPorts) {
  const { connection } = browser;
  const opening = new Map<string, (target: Target) => void>();
  let displays: Display[] = [];
  let spare: Target | undefined;
  const firstAttached = Promise.withResolvers<void>();
  /** Pages that get one more session. */
  const visited = new Set<string>();

  connection.browser.on('Target.attachedToTarget', ({ sessionId, targetInfo }: Json) => {
    if (visited.has(targetInfo.targetId)) return;
    const session = connection.session(sessionId);
    const target = { session, targetId: targetInfo.targetId as string };
    const token = startTokenOf(targetInfo.url) ?? '';
    const claim = opening.get(token);
    opening.delete(token);
    if (claim) return claim(target);
    if (token === FIRST_WINDOW && !spare) {
      spare = target;
      return firstAttached.resolve(untilStartPage(session));
    }
    // Nobody asked for it: a page or a shortcut of the browser did. It is still paused, and gets nothing that it requests.
    session.tell('Fetch.enable', { patterns: [{ urlPattern: '*' }] });
    // Closed while it is paused, it would have the page that opened it stand still for good.
    session.tell('Runtime.runIfWaitingForDebugger');
    connection.browser.tell('Target.closeTarget', { targetId: targetInfo.targetId });
    if (!targetInfo.openerId) ports.onUnasked();
  });
  connection.browser.on('Target.targetCrashed', ({ targetId, status, errorCode }) => {
    ports.onCrashed(targetId, status, errorCode);
  });
  connection.browser.on('Target.targetDestroyed', ({ targetId }) => ports.onClosed(targetId));

  const pagesOnly = [{ type: 'page' }];
  const watching = Promise.all([
    connection.browser.send('Target.setDiscoverTargets', { discover: true, filter: pagesOnly }),
    connection.browser.send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: pagesOnly,
    }),
  ]);
  // Of a browser that never starts, it tells the reason.
  watching.catch(() => {});
  await browser.started;
  await watching;

  async function readDisplays(session: Session) {
    const { screenInfos } = await session.send('Emulation.getScreenInfos');
    displays = screenInfos.map((info: Json) => ({
      bounds: { x: info.left, y: info.top, width: info.width, height: info.height },
      workArea: { x: info.availLeft, y: info.availTop, width: info.availWidth, height: info.availHeight },
    }));
  }

  /** The target that shows the address given to `ask`, once it has attached. */
  async function nextTarget(
    place: Place,
    ask: (url: string) => Promise<unknown>,
    addressOf: (token: string, place: Place) => string = startPage,
  ): Promise<Target> {
    const token = randomUUID();
    const { promise, resolve, reject } = Promise.withResolvers<Target>();
    const timer = setTimeout(() => reject(new Error('The browser opened no window')), OPEN_TIMEOUT_MS);
    opening.set(token, resolve);
    try {
      // Together: a browser that is stuck answers neither.
      const [target] = await Promise.all([promise, ask(addressOf(token, place))]);
      return target;
    } finally {
      clearTimeout(timer);
      opening.delete(token);
    }
  }

  /** Opens a visible window that shows nothing yet. */
  async function openTarget(place: Place): Promise<Target> {
    const ready = spare?.session.isClosed ? undefined : spare;
    spare = undefined;
    if (ready) return ready;
    const open = async (url: string) => {
      if (!ports.isHeadless) return browser.openAppWindow([`--app=${url}`, ...placeSwitches(place)]);
      const { x: left, y: top } = place.position ?? {};
      return connection.browser.send('Target.createTarget', { url, newWindow: true, ...place.size, left, top });
    };
    const { startFolder } = place;
    return nextTarget(place, open, startFolder ? (token) => startFile(startFolder, token, place) : noPage);
  }

  /** The browser's window around a page. */
  async function windowOf({ targetId }: Target): Promise<number> {
    const { windowId } = await connection.browser.send('Browser.getWindowForTarget', { targetId });
    return windowId as number;
  }

  /** A page without a window; the browser can make one as soon as it has shown any window. */
  function openHiddenTarget(place: Place): Promise<Target> {
    return nextTarget(place, async (url) => {
      const hidden = { hidden: true, background: true };
      const { targetId } = await connection.browser.send('Target.createTarget', { url, ...hidden });
      // Unlike a window's page it does not attach by itself.
      await connection.browser.send('Target.attachToTarget', { targetId, flatten: true });
    });
  }

  /** Tells a page one thing through a session that ends with it. */
  async function sendOnce(targetId: string, method: string, params: object): Promise<void> {
    visited.add(targetId);
    try {
      const { sessionId } = await connection.browser.send('Target.attachToTarget', { targetId, flatten: true });
      try {
        await connection.session(sessionId).send(method, params);
      } finally {
        await connection.browser.send('Target.detachFromTarget', { sessionId });
      }
    } finally {
      visited.delete(targetId);
    }
  }

  /** A page in a session of its own, of which the browser keeps neither address nor title nor content. */
  async function openPrivateTarget({ width, height }: Place['size'], over = displays[0]!.workArea) {
    const { browserContextId } = await connection.browser.send('Target.createBrowserContext', {
      disposeOnDetach: true,
    });
    const close = () => connection.browser.tell('Target.disposeBrowserContext', { browserContextId });
    const left = Math.round(over.x + (over.width - width) / 2);
    const top = Math.round(over.y + (over.height - height) / 2);
    const shape = { newWindow: true, background: true, width, height, left, top };
    try {
      const target = await nextTarget({ title: '', backgroundColor: '#fff', size: { width, height } }, (url) =>
        connection.browser.send('Target.createTarget', { url, browserContextId, ...shape }),
      );
      return { ...target, close };
    } catch (error) {
      close();
      throw error;
    }
  }

  if (browser.hasFirstWindow) {
    await Promise.race([firstAttached.promise, browser.exited, wait(LONGEST_FIRST_MS, undefined, { ref: false })]);
    if (!spare) {
      throw new CannotShowWindowsError(
        'The browser, which draws the windows, has opened none: please check that it opens by itself, then start again.',
      );
    }
  }
  if (spare && !ports.isHeadless) await readDisplays(spare.session);
  else {
    const size = { width: 1920, height: 1080 };
    displays = [{ bounds: { x: 0, y: 0, ...size }, workArea: { x: 0, y: 0, ...size } }];
  }

  return {
    browser: connection.browser,
    profileFolder: browser.profileFolder,
    ended: browser.exited,
    openTarget,
    windowOf,
    openHiddenTarget,
    openPrivateTarget,
    sendOnce,
    readDisplays,
    displays: () => displays,
    /** The window that the browser opened and nobody has taken yet. */
    spare: () => spare,
  };
}
