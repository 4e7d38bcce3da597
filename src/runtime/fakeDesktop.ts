/** A desktop for tests: it shows nothing, notes in order what it was asked, and lets a test play user and system. */
import type {
  AppWindow,
  ChannelEvent,
  ChannelHandler,
  Desktop,
  DesktopEvents,
  MenuItemTemplate,
  MessageBoxOptions,
  PageContents,
  PermissionRequest,
  Unsubscribe,
  WindowOptions,
} from './desktop.ts';

/**
 * Parameters of type `never` let a listener with any parameter list be stored here. The price is
 * that nothing can be passed without a cast, hence the one in `emit`.
 */
type Listener = (...args: never[]) => unknown;

/** Listeners by name, for windows, pages and the desktop alike. */
function createEvents() {
  // A name gets its set at the first registration and keeps it, even when the set runs empty.
  const listeners = new Map<string, Set<Listener>>();
  const on = (name: string, listener: Listener): Unsubscribe => {
    const all = listeners.get(name) ?? new Set();
    // `add` returns the set itself, so this stores a new set or puts the known one back. The same
    // function registered twice under one name counts once, and either answer ends it.
    listeners.set(name, all.add(listener));
    return () => void all.delete(listener);
  };
  const once = (name: string, listener: Listener): Unsubscribe => {
    const end = on(name, (...args) => {
      // Ending before the call means that a listener which emits the same name again is not called
      // a second time.
      end();
      return listener(...args);
    });
    return end;
  };
  const emit = async (name: string, ...args: unknown[]) => {
    // Listeners run one after another, each awaited, so the promise settles when their work is
    // done. The copy fixes who is called: one added or removed during the round changes only the
    // next round. A listener that throws stops the rest and rejects the emit.
    for (const listener of Array.from(listeners.get(name) ?? [])) await listener(...(args as never[]));
  };
  return { on, once, emit };
}

export type FakeWindow = ReturnType<typeof createFakeWindow>;

/**
 * Window and page have separate listeners, so one name can be used on both without mixing. Members
 * not listed below are undefined despite the casts, and calling one throws a TypeError.
 */
export function createFakeWindow(options: Partial<WindowOptions> = {}) {
  const page = createEvents();
  const frame = createEvents();
  const pushes: [channel: string, payload: unknown][] = [];
  // Shared by window and page: both `isDestroyed` answers turn true together.
  let isOpen = true;
  const contents: Partial<PageContents> = {
    isDestroyed: () => !isOpen,
    isLoading: () => false,
    runScript: async () => undefined,
    send: (channel, payload) => void pushes.push([channel, payload]),
    setNavigationPolicy: () => {},
    on: page.on,
    once: page.once,
  };
  const window: Partial<AppWindow> = {
    contents: contents as PageContents,
    // Nothing is read from disk. The load resolves after the page's `load-finished` listeners have
    // finished, so a test that awaits it sees their effects.
    loadFile: async () => page.emit('load-finished'),
    loadUrl: async () => page.emit('load-finished'),
    isFocused: () => false,
    show: () => {},
    focus: () => {},
    setBackgroundColor: () => {},
    isDestroyed: () => !isOpen,
    on: frame.on,
  };
  return {
    window: window as AppWindow,
    options,
    pushes,
    emitFromPage: page.emit,
    async close(): Promise<void> {
      // Set before the event, so that `closed` listeners already find the window destroyed.
      isOpen = false;
      await frame.emit('closed');
    },
  };
}

export interface FakeDesktopOptions {
  userData: string;
  platform?: NodeJS.Platform;
  isFirstInstance?: boolean;
  isPackaged?: boolean;
  /** The button that the user clicks. */
  answer?: (options: MessageBoxOptions) => number;
}

export function createFakeDesktop({
  userData,
  platform = 'linux',
  isFirstInstance = true,
  isPackaged = true,
  answer = ({ cancelId }) => cancelId,
}: FakeDesktopOptions) {
  const system = createEvents();
  // One word for each noted call, in order: a test can check, for example, that 'lock' comes
  // before 'ready' and 'window'.
  const log: string[] = [];
  const handlers = new Map<string, ChannelHandler>();
  const windows: FakeWindow[] = [];
  const boxes: MessageBoxOptions[] = [];
  const clipboard: string[] = [];
  const ended = Promise.withResolvers<void>();
  let menu: MenuItemTemplate[] = [];
  // Refuses every request until `setPermissionPolicy` puts the program's own decision here.
  let mayPage: (request: PermissionRequest) => boolean = () => false;
  const snapshots: string[] = [];
  // All four ways to register share one map, so a later handler for a channel replaces the earlier
  // one, and each stays until `removeHandler`.
  const register = (channel: string, handler: ChannelHandler) => {
    log.push('channel');
    handlers.set(channel, handler);
  };

  const desktop: Partial<Desktop> = {
    host: { name: 'fakehost', version: '1.2.3' },
    platform,
    isPackaged,
    paths: {
      userData,
      logs: `${userData}/logs`,
      temp: `${userData}/temp`,
      downloads: userData,
      resources: undefined,
    },
    channels: {
      handle: register,
      handleOnce: register,
      on: register,
      once: register,
      removeHandler: (channel) => void handlers.delete(channel),
      provideSnapshot: (channel) => void snapshots.push(channel),
      refreshSnapshot: () => {},
      // The questions start, but what they ask never settles, so code behind the first awaited
      // answer does not run. The catch keeps an earlier rejection from surfacing as unhandled.
      askAhead: (questions) => void questions(() => new Promise(() => {})).catch(() => {}),
    },
    session: {
      setPermissionPolicy(decide) {
        log.push('permissions');
        mayPage = decide;
      },
    },
    appearance: { isDarkMode: () => false, prefersReducedMotion: () => false, onChanged: () => () => {} },
    keychain: {
      isEncryptionAvailable: () => false,
      backend: () => 'unavailable',
      encryptString: () => Buffer.alloc(0),
      decryptString: () => '',
    },
    protocolClients: { isDefaultFor: async () => false, setDefaultFor: async () => false },
    clipboard: { writeText: async (text) => void clipboard.push(text) },
    notifications: { isSupported: () => false, show: () => {}, setBadgeCount: () => {} },
    dialogs: {
      async showMessageBox(options) {
        // Noted before `answer` runs, so the box is on record even if that function throws. By
        // default the user clicks the button at `cancelId`.
        boxes.push(options);
        return { response: answer(options), checkboxChecked: false };
      },
      untilPause: async () => {},
      showOpenDialog: async () => null,
      showSaveDialog: async () => `${userData}/saved.json`,
    },
    menus: {
      setApplicationMenu(template) {
        log.push('menu');
        menu = template;
      },
      popup: () => {},
    },
    displays: () => [],
    setQuitPolicy: () => {},
    windows: () => windows.map(({ window }) => window),
    async requestSingleInstanceLock() {
      log.push('lock');
      return isFirstInstance;
    },
    unlockAgain: async () => {},
    async whenUnlocked() {
      log.push('unlocked');
    },
    async whenReady() {
      log.push('ready');
    },
    async createWindow(options) {
      log.push('window');
      const created = createFakeWindow(options);
      // Keeps the whole fake, with `pushes` and `close`, for the test, while the program gets the
      // bare window.
      windows.push(created);
      return created.window;
    },
    on: system.on,
    async quit() {
      // Listeners of `before-quit` finish first. If one rejects, 'quit' is not noted and `ended`
      // stays pending.
      await system.emit('before-quit');
      log.push('quit');
      ended.resolve();
    },
  };

  async function callFrom(url: string, channel: string, ...args: unknown[]): Promise<unknown> {
    const handler = handlers.get(channel);
    // Thrown inside an async function, so the caller gets a rejected promise, with the message
    // that the bridge's `invoke` documents.
    if (!handler) throw new Error(`No handler registered for '${channel}'`);
    // A null `parent` makes the sender a top frame; the handler can judge it by `url`.
    return handler({ senderFrame: { url, parent: null } } as ChannelEvent, ...args);
  }

  return {
    desktop: desktop as Desktop,
    log,
    windows,
    boxes,
    clipboard,
    ended: ended.promise,
    // A function, because `setApplicationMenu` replaces the array: a plain property would keep the
    // empty list from the start.
    menu: () => menu,
    mayPage: (request: PermissionRequest) => mayPage(request),
    /** Every channel on which the main process hears or answers. */
    servedChannels: () => [...handlers.keys(), ...snapshots],
    emit: <Name extends keyof DesktopEvents>(name: Name, ...args: DesktopEvents[Name]) => system.emit(name, ...args),
    /** A page's call, from the frame at `url`. */
    callFrom,
    /** The same where no guard asks who calls. */
    call: (channel: string, ...args: unknown[]) => callFrom('', channel, ...args),
  };
}
