/** The desktop on the system's Chromium: this file puts the host's parts together. */
import { mkdirSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { lookForTimeZone } from '../../engine/timeZone.ts';
import type { AppWindow, Desktop, DesktopEvents, MenuRole, PermissionRequest, WindowOptions } from '../desktop.ts';
import { createBusNotifications } from '../dbus/notifications.ts';
import { createSessionBus } from '../dbus/sessionBus.ts';
import { CannotShowWindowsError, findBrowser, hasDisplay, isProgram, launchBrowser } from './browser.ts';
import { createChannels } from './channels.ts';
import { installDesktopEntry } from './desktopEntry.ts';
import { createDialogs, type ShownDialog } from './dialogs.ts';
import { evaluate, ignoreGone, LackingError, type Session } from './devtools.ts';
import { createDriver, type WindowDriver } from './driver.ts';
import { createEmitter } from './emitter.ts';
import { createFirstPlace, type SystemLook } from './firstPlace.ts';
import { createHosts } from './hosts.ts';
import { createKeychain, openKeychain, takeKeychain } from './keychain.ts';
import { refusedStart, sayLastWords } from './lastWords.ts';
import { createMenus } from './menus.ts';
import { createNotifications } from './notifications.ts';
import { grantPermissions } from './permissions.ts';
import { watchPower } from './power.ts';
import { createPrinting } from './printing.ts';
import { runProgram, startAgain } from './programs.ts';
import type { ShellMessage } from './shellWorld.ts';
import { lockInstance, socketPath, type InstanceLock } from './singleInstance.ts';
import { createProtocolClients, createSystemShell } from './systemShell.ts';
import { createUnseenBrowser } from './unseenBrowser.ts';
import { userFolder } from './userFolders.ts';
import { createWindows } from './windows.ts';

export type { ShownDialog } from './dialogs.ts';
export type { WindowDriver } from './driver.ts';

export interface ChromiumOptions {
  appName: string;
  userDataDir: string;
  logsDir: string;
  /** Takes the memory dumps of processes that crash. Without one they are deleted at the next start. */
  crashDumpsDir?: string | undefined;
  resourcesDir?: string | undefined;
  /** Stands beside notifications. */
  iconPath?: string | undefined;
  isPackaged: boolean;
  /** What starts the application, where that is not Node.js with its main program. */
  launcher?: string | undefined;
  /** The program tries itself out on a profile that is nobody's: a packaged build then takes a key file and unseen windows. */
  isTrial?: boolean;
  /** The bundled bridge layer: one classic script that takes its transport as `transport.ts` says. */
  bridgeScript: string;
  /** What a second start hands over to the first. */
  argv: string[];
  /** Draws windows that nobody sees. Without a display an unpackaged build does so by itself. */
  headless?: boolean;
  /** Scheme, host and port of the one server that pages may use while they are developed. */
  developmentOrigin?: string | undefined;
  /** A file in place of the keychain, for try-out and tests. Refused in a packaged build. */
  keyFile?: string | undefined;
  /** Sees each dialog that opens and may work it as a user would. Refused in a packaged build. */
  onDialog?: (dialog: ShownDialog) => void;
  platform?: NodeJS.Platform;
  env?: NodeJS.ProcessEnv;
  exitProcess?: (code: number) => void;
}

export interface ChromiumDesktop extends Desktop {
  /**
   * Opens the browser while the rest of the program still loads, unless another instance runs. Loading holds this
   * process up, so it had better begin when this resolves: the browser is then on its way.
   */
  startEarly(): Promise<void>;
  /** Tells the user why the application cannot go on. */
  sayWhy(reason: unknown): void;
  /** Works a window as a user would. Refused in a packaged build. */
  drive(window: AppWindow): WindowDriver;
}

const LONGEST_READ_MS = 1000;

/** A process does not end by itself before its last read, which a share that is gone never answers. */
async function isReadHanging(): Promise<boolean> {
  const isReading = () => process.getActiveResourcesInfo().some((name) => name.startsWith('FSReq'));
  const deadline = Date.now() + LONGEST_READ_MS;
  while (isReading() && Date.now() < deadline) await delay(20);
  return isReading();
}

export function createChromiumDesktop(options: ChromiumOptions): ChromiumDesktop {
  const { appName, userDataDir, isPackaged } = options;
  const platform = options.platform ?? process.platform;
  const env = options.env ?? process.env;
  const exitProcess = options.exitProcess ?? ((code) => process.exit(code));
  if (
    isPackaged &&
    !options.isTrial &&
    (options.keyFile ?? options.onDialog ?? options.developmentOrigin ?? options.headless)
  ) {
    throw new Error(
      'A packaged build takes no key file, no dialog driver, no development server and no unseen windows',
    );
  }
  const isHeadless = options.headless ?? (!isPackaged && !hasDisplay(platform, env));
  // On macOS the browser leaves the files of a page out of the system's drag, and unseen windows have nowhere to drag to.
  const canDragFiles = platform !== 'darwin' && !isHeadless;
  const slug = appName.toLowerCase().replaceAll(/[^a-z0-9]+/g, '-');

  const events = createEmitter<DesktopEvents>();
  const appearance = createEmitter<{ changed: [] }>();
  let system: SystemLook = { isDark: false, isReducedMotion: false };
  let keychain = createKeychain('unavailable');
  let permissionPolicy: ((request: PermissionRequest) => boolean) | undefined;
  let quitPolicy = () => Promise.resolve(true);
  let lock: InstanceLock | undefined;
  let quitting: Promise<void> | undefined;
  let isActive = false;

  const channels = createChannels((channel, value) => {
    for (const window of windows()) pageOf(window)?.sendSnapshot(channel, value);
  });
  const windows = () => hosts.all().flatMap((one) => one.windows.all());
  const focusedWindow = () => windows().find((window) => window.isFocused());
  const hostOf = (window: AppWindow) => hosts.all().find((one) => one.windows.pageOf(window))?.windows;
  const pageOf = (window: AppWindow) => hostOf(window)?.pageOf(window);
  const firstPlace = createFirstPlace(join(userDataDir, 'windows'), appName, () => system);

  const menus = createMenus({
    platform,
    perform,
    barChanged: () => windows().forEach(drawBar),
    drawPopup(window, menu, entries, { x, y }) {
      pageOf(window)?.shell('popup', menu, entries, x, y).catch(ignoreGone);
    },
  });

  function drawBar(window: AppWindow) {
    const { menu, entries } = menus.bar();
    pageOf(window)?.shell('setMenuBar', menu, entries).catch(ignoreGone);
  }

  function perform(role: MenuRole, window: AppWindow) {
    switch (role) {
      case 'reload':
      case 'forceReload':
        window.contents.reload();
        break;
      case 'toggleDevTools':
        window.openDevTools();
        break;
      case 'minimize':
        hostOf(window)?.minimize(window);
        break;
      case 'close':
        if (pageOf(window)?.leave()?.catch(ignoreGone) === undefined) window.close();
        break;
      case 'quit':
        void quitPolicy().then((mayQuit) => (mayQuit ? quit() : undefined));
        break;
      default:
        window.contents.edit(role);
    }
  }

  let lastUsedAt = -Infinity;
  function onShell(window: AppWindow, message: ShellMessage) {
    if (message.kind === 'chosen') menus.choose(message.menu, message.id, window);
    else if (message.kind === 'key') menus.press(message.press, window);
    else if (message.kind === 'used') lastUsedAt = performance.now();
    else if (message.kind === 'appearance') setAppearance(message);
    else if (message.kind === 'lacking') lose(new LackingError(message.what));
    // A document that began while the menu changed has the one before.
    else if (message.kind === 'bar' && message.menu !== menus.bar().menu) drawBar(window);
  }

  function setAppearance({ isDark, isReducedMotion }: SystemLook) {
    if (isDark === system.isDark && isReducedMotion === system.isReducedMotion) return;
    system = { isDark, isReducedMotion };
    firstPlace.systemLookChanged();
    appearance.emit('changed');
  }

  function onFocusChanged() {
    // From one window to the next the focus is nowhere for a moment; the application keeps it.
    setTimeout(() => {
      const isNowActive = dialogs.isOpen() || windows().some((window) => window.isFocused());
      if (isNowActive === isActive) return;
      isActive = isNowActive;
      if (isActive) lookForTimeZone();
      events.emit(isActive ? 'focus' : 'blur');
    }, 50);
  }

  function lose(error: unknown) {
    if (quitting) return;
    sayWhy(error);
    void quit(1);
  }

  let program = '';
  const hosts = createHosts({
    isHeadless,
    endsWithLastWindow: platform !== 'darwin' && !isHeadless,
    isQuitting: () => quitting !== undefined,
    async launch(isUnseen) {
      if (!isUnseen && !hasDisplay(platform, env)) {
        throw new CannotShowWindowsError(
          `${appName} needs a display: please start it from a graphical desktop session.`,
        );
      }
      program = findBrowser({ platform, env, isPackaged, exists: isProgram });
      return launchBrowser({
        program,
        profileFolder: join(userDataDir, isUnseen === isHeadless ? 'windows' : 'unseen-windows'),
        crashDumpsFolder: options.crashDumpsDir,
        isHeadless: isUnseen,
        windowClass: slug,
        developmentOrigin: options.developmentOrigin,
        ...(isUnseen === isHeadless && { firstWindow: firstPlace.window() }),
      });
    },
    async createWindows(browser, isUnseen) {
      const created = await createWindows(browser, {
        channels,
        platform,
        isHeadless: isUnseen,
        bridgeScript: options.bridgeScript,
        developmentOrigin: options.developmentOrigin,
        menuBar: menus.bar,
        onShell,
        chooseFiles: (window, asked) => dialogs.showOpenDialog(asked, window),
        onFocusChanged,
        mayStay: () => !quitting,
        onBackgroundColor: firstPlace.recolor,
        onAllClosed() {
          if (!quitting) events.emit('window-all-closed');
        },
        onReturn: () => void events.emit('activate'),
        onDocument(url) {
          grantPermissions(created.browser, url, permissionPolicy).catch(ignoreGone);
        },
      });
      const spare = created.spare();
      // A browser that has just begun takes its time to answer.
      if (spare) setAppearance(firstPlace.lastSystemLook() ?? (await readAppearance(spare.session)));
      return created;
    },
    onQuit: () => void quit(),
    onLost: lose,
  });

  function sayWhy(error: unknown) {
    const reason =
      error instanceof LackingError
        ? new CannotShowWindowsError(
            `The browser ${program} can’t do all that ${appName} needs to draw its windows: please update it, then start again.`,
          )
        : error;
    const isKnown = reason instanceof CannotShowWindowsError;
    console.error(isKnown ? reason.message : reason);
    if (!isHeadless) sayLastWords(appName, refusedStart(reason, appName, userDataDir), platform, env);
  }
  const open = async () => (await hosts.get()).windows;

  const useUnseenBrowser = createUnseenBrowser(async () => {
    const { browser, windows: own } = await hosts.get(true);
    return { windows: own, end: browser.end };
  });

  const printing = createPrinting({
    isHeadless,
    open,
    useUnseen: async (job) => (isHeadless ? job(await open()) : useUnseenBrowser((unseen) => job(unseen.windows))),
    focused: focusedWindow,
    appName,
    platform,
    run: runProgram,
    choose: (queues, parent) => dialogs.showPrintDialog(queues, parent),
  });

  async function createWindow(windowOptions: WindowOptions) {
    const host = await open();
    const window = await host.createWindow(windowOptions);
    if (windowOptions.isMain) firstPlace.follow(window, windowOptions, host.placed(window));
    return window;
  }

  const dialogs = createDialogs({
    appName,
    platform,
    env,
    isHeadless,
    lastFolderFile: join(userDataDir, 'windows', 'last-folder'),
    run: runProgram,
    windowInFront: () => focusedWindow() ?? windows()[0],
    isDark: (parent) => (parent && pageOf(parent)?.showsDark()) ?? system.isDark,
    open,
    lastUsedAt: () => lastUsedAt,
    onDialog: options.onDialog,
  });

  const stopPower = watchPower({
    onSuspended() {
      events.emit('suspend');
      events.emit('resume');
    },
    onTick() {
      lookForTimeZone();
      for (const window of windows()) if (window.isFocused()) pageOf(window)?.ping();
    },
  });

  function quit(exitCode = 0) {
    quitting ??= (async () => {
      lock?.leave();
      for (const listener of events.listeners('before-quit')) {
        try {
          await listener();
        } catch (error) {
          // The others must still save what they hold.
          console.error('A step of quitting failed:', error);
          exitCode = 1;
        }
      }
      stopPower();
      for (const signal of SIGNALS) process.off(signal, onSignal);
      await hosts.end();
      lock?.release();
      if (await isReadHanging()) process.on('exit', () => process.kill(process.pid, 'SIGKILL'));
      exitProcess(exitCode);
    })();
    return quitting;
  }
  const onSignal = () => void quit();
  for (const signal of SIGNALS) process.on(signal, onSignal);

  /** Other starts that came before anybody listened. */
  const earlyStarts: string[][] = [];
  let locking: Promise<boolean> | undefined;
  const requestLock = () =>
    (locking ??= lockInstance(socketPath(userDataDir, platform), options.argv, (argv) => {
      dialogs.raise();
      if (events.listeners('second-instance').length === 0) earlyStarts.push(argv);
      else events.emit('second-instance', argv);
    }).then((held) => {
      lock = held;
      return held !== undefined;
    }));

  let unlocking: Promise<void> | undefined;
  const unlock = () =>
    (unlocking ??= (async () => {
      mkdirSync(userDataDir, { recursive: true, mode: 0o700 });
      const opening = openKeychain({ platform, env, service: appName, keyFile: options.keyFile });
      let isLate = false;
      await takeKeychain(opening, (opened) => {
        keychain = opened;
        if (isLate && opened.isEncryptionAvailable()) events.emit('unlocked');
      });
      isLate = true;
    })());
  async function unlockAgain(): Promise<void> {
    const before = unlocking;
    await before;
    // Whoever asks twice gets one question.
    if (!keychain.isEncryptionAvailable() && unlocking === before) unlocking = undefined;
    await unlock();
  }
  let readying: Promise<unknown> | undefined;
  const getReady = async () => {
    await (readying ??= Promise.all([unlock(), open().then(() => introduce())]));
  };

  const systemPorts = { platform, env, run: runProgram };

  /** Makes the program known to the desktop. Answers where. */
  function introduce(scheme?: string): string | undefined {
    const { launcher, iconPath } = options;
    if (platform !== 'linux' || options.isTrial || !launcher || !iconPath) return undefined;
    try {
      return installDesktopEntry({ id: slug, appName, launcher, iconPath }, env, scheme);
    } catch (error) {
      console.warn('[tavren-mail][desktop-entry] not written', error);
      return undefined;
    }
  }

  return {
    host: {
      name: 'chromium',
      get version() {
        return hosts.shown()?.browser.version ?? '';
      },
    },
    platform,
    isPackaged,
    paths: {
      userData: userDataDir,
      logs: options.logsDir,
      temp: tmpdir(),
      downloads: userFolder('Downloads'),
      resources: options.resourcesDir,
    },
    channels,
    session: {
      setPermissionPolicy: (decide) => void (permissionPolicy = decide),
    },
    dialogs,
    menus: menus.menus,
    printing,
    startFileDrag: canDragFiles ? async (page, drag) => (await open()).startFileDrag(page, drag) : undefined,
    notifications:
      platform === 'linux' && !isHeadless
        ? createBusNotifications({
            bus: createSessionBus(env),
            appName,
            desktopEntry: slug,
            iconPath: options.iconPath,
          })
        : createNotifications({ senderName: slug, isHeadless, open }),
    clipboard: {
      async writeText(text) {
        const all = windows().filter((window) => !window.isDestroyed());
        const window = all.find((candidate) => candidate.isFocused()) ?? all[0];
        const isCopied = window && (await pageOf(window)?.shell('copy', text));
        if (!isCopied) throw new Error('The clipboard could not be written');
      },
    },
    shell: createSystemShell(systemPorts),
    keychain: {
      backend: () => keychain.backend(),
      isEncryptionAvailable: () => keychain.isEncryptionAvailable(),
      encryptString: (text) => keychain.encryptString(text),
      decryptString: (encrypted) => keychain.decryptString(encrypted),
    },
    appearance: {
      isDarkMode: () => system.isDark,
      prefersReducedMotion: () => system.isReducedMotion,
      onChanged: (listener) => appearance.on('changed', listener),
    },
    protocolClients: createProtocolClients(systemPorts, `${slug}.desktop`, introduce),
    async startEarly() {
      // Whoever asks for the lock and for readiness later gets these same answers, a failure included.
      const isFirst = await requestLock().catch(() => false);
      if (isFirst) getReady().catch(() => {});
    },
    sayWhy,
    requestSingleInstanceLock: requestLock,
    whenUnlocked: unlock,
    unlockAgain,
    whenReady: getReady,
    drive(window) {
      const session = pageOf(window)?.session();
      if (isPackaged || !session) throw new Error('This window cannot be driven');
      return createDriver(session, platform);
    },
    displays: () => hosts.shown()?.windows.displays() ?? [],
    createWindow,
    windows,
    on(name, listener) {
      const end = events.on(name, listener);
      if (name === 'second-instance') for (const argv of earlyStarts.splice(0)) events.emit('second-instance', argv);
      return end;
    },
    setQuitPolicy: (mayQuit) => void (quitPolicy = mayQuit),
    async relaunch(argv) {
      await startAgain(options.launcher, argv);
      lock?.leave();
    },
    quit: () => quit(),
    exit(code) {
      // The browser ends by itself when its pipe closes.
      exitProcess(code);
      throw new Error('The process should have ended');
    },
  };
}

const SIGNALS = ['SIGINT', 'SIGTERM', 'SIGHUP'] as const;

async function readAppearance(session: Session): Promise<SystemLook> {
  const query = (text: string) => `matchMedia('(${text})').matches`;
  const expression = `[${query('prefers-color-scheme: dark')}, ${query('prefers-reduced-motion: reduce')}]`;
  const [isDark, isReducedMotion] = (await evaluate(session, expression)) as [boolean, boolean];
  return { isDark, isReducedMotion };
}
