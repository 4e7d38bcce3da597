/**
 * The desktop as the rest of the program sees it: windows, channels to their pages, dialogs, menus,
 * notifications, the keychain and the signals of the operating system. `chromium/` is the one host;
 * nothing outside `src/runtime` knows more than this file.
 */

export interface Rectangle {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface Display {
  bounds: Rectangle;
  workArea: Rectangle;
}

/** A listener's registration; calling it ends it. Calling it twice does nothing more. */
export type Unsubscribe = () => void;

// ---------------------------------------------------------------------------------------- channels

/** The frame that a call came from, taken from the browser's own record and never from the message. */
export interface SenderFrame {
  readonly url: string;
  readonly parent: SenderFrame | null;
}

export interface ChannelEvent {
  readonly sender: PageContents;
  /** Null when the frame was gone or had navigated by the time its call arrived. */
  readonly senderFrame: SenderFrame | null;
}

export type ChannelHandler = (event: ChannelEvent, ...args: unknown[]) => unknown;

/** Where the main process registers what pages may ask. Answers and pushes reach a page in the order sent. */
export interface ChannelRegistrar {
  /** Request and reply. A throw, and a channel without a handler, reject the page's call. */
  handle(channel: string, handler: ChannelHandler): void;
  handleOnce(channel: string, handler: ChannelHandler): void;
  removeHandler(channel: string): void;
  /** One-way messages. */
  on(channel: string, listener: ChannelHandler): void;
  once(channel: string, listener: ChannelHandler): void;
  /**
   * A value that a page reads without waiting, before its first paint. It travels with each page load;
   * `refreshSnapshot` renews it for windows that are open and for every later load.
   */
  provideSnapshot(channel: string, read: () => unknown): void;
  refreshSnapshot(channel: string): void;
  /**
   * Asks, for each page that begins, what that page is going to ask first. While it loads it gets the answers, which it
   * then takes without waiting, so that they are in its first picture.
   */
  askAhead(questions: (ask: AskAhead) => Promise<unknown>): void;
}

/** The handlers meet the question as if the page had asked. The contract of the channels has the type of each answer. */
export type AskAhead = (channel: string, ...args: unknown[]) => Promise<never>;

// ----------------------------------------------------------------------------------------- windows

export interface ContextMenuFacts {
  x: number;
  y: number;
  isEditable: boolean;
  selectionText: string;
  linkUrl: string;
  misspelledWord: string;
  spellingSuggestions: string[];
  editFlags: { canCut: boolean; canCopy: boolean; canPaste: boolean };
}

export interface ConsoleMessage {
  /** 0 log or verbose, 1 info, 2 warning, 3 error. */
  level: 0 | 1 | 2 | 3;
  message: string;
  source?: string;
  line?: number;
}

export interface PageEvents {
  'load-started': [];
  /** The top frame has loaded and its bridge listens. */
  'load-finished': [];
  'load-failed': [failure: { code: number; description: string; isMainFrame: boolean }];
  'process-gone': [details: { reason: string; exitCode: number }];
  unresponsive: [];
  responsive: [];
  'context-menu': [facts: ContextMenuFacts];
  console: [message: ConsoleMessage];
  /** A frame was painted after `invalidate`. */
  paint: [];
  destroyed: [];
}

export interface PageContents {
  readonly id: string;
  url(): string;
  isDestroyed(): boolean;
  isLoading(): boolean;
  /** Pushes to this page's bridge; dropped when the page is gone. */
  send(channel: string, ...args: unknown[]): void;
  reload(): void;
  invalidate(): void;
  /** Runs an expression in the page's top frame and gives its value, awaited and as JSON. */
  runScript(expression: string): Promise<unknown>;
  /**
   * The same for a script that is not the program's own: beside the page, whose document it shares and nothing else. One that
   * runs longer is ended, and rejects with "eval_timeout".
   */
  runBeside(script: string, longestMs: number): Promise<unknown>;
  /** The visible page as PNG. */
  capturePage(): Promise<Buffer>;
  edit(command: 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'selectAll'): void;
  replaceMisspelling(word: string): void;
  /** Decides every navigation of the page; a refused one never leaves the window and is only reported. */
  setNavigationPolicy(policy: NavigationPolicy): void;
  on<Name extends keyof PageEvents>(name: Name, listener: (...args: PageEvents[Name]) => void): Unsubscribe;
  once<Name extends keyof PageEvents>(name: Name, listener: (...args: PageEvents[Name]) => void): Unsubscribe;
}

export interface NavigationPolicy {
  mayNavigate(url: string): boolean;
  /** A refused navigation, or a window that the page asked for: it never opens, its address comes here. */
  refused(url: string): void;
}

export interface WindowOptions {
  title: string;
  bounds?: Rectangle;
  size?: { width: number; height: number };
  minimumSize?: { width: number; height: number };
  /** Shown until the page has painted. */
  backgroundColor: string;
  /** macOS: the page draws its own title bar around the window's buttons. */
  titleBar?: 'native' | 'inset';
  /** Pages without it get no bridge at all. */
  bridge: boolean;
  /** The one with the menu bar. It comes up first at the next start, where it stood and as it looked. */
  isMain?: boolean;
}

export interface WindowEvents {
  focus: [];
  blur: [];
  /** The user moved or resized it; sent once it has come to rest. */
  'bounds-changed': [bounds: Rectangle];
  /** The user closed it while its page asked to stay ('beforeunload'). It is still open; `close` closes it for good. */
  'close-refused': [];
  closed: [];
}

/**
 * Every window has its page isolated from the main process, sandboxed and without any network of its own:
 * only the application's own files and `data:` addresses load. A page can never open a window.
 */
export interface AppWindow {
  readonly contents: PageContents;
  /** Both wait for 'load-finished', and reject when the page does not load or closes. */
  loadFile(path: string, query?: Record<string, string>): Promise<void>;
  loadUrl(url: string): Promise<void>;
  show(): void;
  focus(): void;
  close(): void;
  isDestroyed(): boolean;
  isFocused(): boolean;
  isVisible(): boolean;
  bounds(): Rectangle;
  openDevTools(): void;
  closeDevTools(): void;
  /** For the next start: the main window then opens in this colour, until its page has painted. */
  setBackgroundColor(color: string): void;
  on<Name extends keyof WindowEvents>(name: Name, listener: (...args: WindowEvents[Name]) => void): Unsubscribe;
}

// ----------------------------------------------------------------------------- dialogs and menus

export interface MessageBoxOptions {
  type: 'none' | 'info' | 'question' | 'warning' | 'error';
  title?: string;
  message: string;
  detail?: string;
  buttons: string[];
  defaultId?: number;
  /** The answer of Escape, of closing the box, of a box that could not be shown and of `signal`. */
  cancelId: number;
  checkboxLabel?: string;
  checkboxChecked?: boolean;
  /** Closes the box as if the user had cancelled it. */
  signal?: AbortSignal;
  /** Takes the place of all this in a box that is still open, which stays where it is and takes no focus. */
  next?: Promise<MessageBoxOptions>;
  /**
   * No act of the user's has led to it. It takes no click in its first half second and no key of somebody who goes on
   * typing, and is cancelled at once where another dialog is open.
   */
  isUnexpected?: boolean;
}

export interface MessageBoxResult {
  response: number;
  checkboxChecked: boolean;
  /** Another dialog was open, so an unexpected question was not shown. */
  isUnasked?: true;
}

export interface FileFilter {
  name: string;
  extensions: string[];
}

export interface OpenDialogOptions {
  title?: string;
  /** Shown where the system's dialog has a place for it. */
  message?: string;
  defaultPath?: string;
  filters?: FileFilter[];
  files: boolean;
  folders: boolean;
  multiple?: boolean;
}

export interface SaveDialogOptions {
  title?: string;
  defaultPath?: string;
  filters?: FileFilter[];
}

/**
 * Dialogs are windows of the main process: no page can reach, cover or click them. One is open at a time,
 * the next waits for it. A dialog whose parent closes is cancelled.
 */
export interface Dialogs {
  showMessageBox(options: MessageBoxOptions, parent?: AppWindow): Promise<MessageBoxResult>;
  /**
   * Settles once nobody has typed or clicked in a window for two seconds, at the latest with the signal: an unexpected
   * question would take the keyboard from them.
   */
  untilPause(signal: AbortSignal): Promise<void>;
  /** The chosen paths, or null when the user cancelled; rejects when the dialog could not be shown. */
  showOpenDialog(options: OpenDialogOptions, parent?: AppWindow): Promise<string[] | null>;
  showSaveDialog(options: SaveDialogOptions, parent?: AppWindow): Promise<string | null>;
}

export type MenuRole =
  | 'undo'
  | 'redo'
  | 'cut'
  | 'copy'
  | 'paste'
  | 'selectAll'
  | 'reload'
  | 'forceReload'
  | 'toggleDevTools'
  | 'minimize'
  | 'close'
  | 'quit';

export interface MenuItemTemplate {
  role?: MenuRole;
  label?: string;
  type?: 'normal' | 'separator' | 'submenu' | 'checkbox' | 'radio';
  /** For example "CmdOrCtrl+N" or "Shift+CmdOrCtrl+U". */
  accelerator?: string;
  enabled?: boolean;
  checked?: boolean;
  id?: string;
  /** Told in which window it was chosen, or its key pressed. */
  click?: (window?: AppWindow) => void;
  submenu?: MenuItemTemplate[];
}

export interface Menus {
  /** The menu bar of the main window; its keyboard shortcuts work in every window. */
  setApplicationMenu(template: MenuItemTemplate[]): void;
  popup(items: MenuItemTemplate[], window: AppWindow, at: { x: number; y: number }): void;
}

// -------------------------------------------------------------------------- files out of a window

export interface FileDrag {
  /** Absolute paths. */
  files: string[];
  /** What is seen under the pointer: the `data:` address of a PNG. */
  image: string;
}

/**
 * Lets the user, who has begun to drag something in the page, carry these files to wherever the system takes them.
 * Answers when the drag has begun; false when the user has let go before. Nobody learns where the files went.
 */
export type StartFileDrag = (page: PageContents, drag: FileDrag) => Promise<boolean>;

// ---------------------------------------------------------------------------------------- printing

/**
 * HTML of any size, or a script that makes it of the data, beside the page and with its parser. The script leaves a
 * function `makePrintDocument` on its global object.
 */
export type PrintDocument = string | { script: string; data: string };

export interface MadeDocument {
  html: string;
  /** Called before the document is laid out for the first time. */
  onParsed(): void;
  /** Called once it is there with all its pictures. */
  onLoaded(): void;
}

declare global {
  var makePrintDocument: (data: string) => MadeDocument;
}

export type PrintResult = { ok: true } | { ok: false; reason: 'canceled' | 'no_printer' | 'print_failed' };

/**
 * Prints documents that the program made. They never appear in a window, run no script, load nothing
 * but `data:` addresses and leave nothing on the disk. Backgrounds are printed; margins are those of the document.
 * One of more pages than the browser can lay out rejects with the message `too_long`.
 */
export interface Printing {
  /**
   * Opens the operating system's print dialog, or one over its print queues where there is none, and answers what the
   * user chose; the printer works on by itself.
   */
  print(document: PrintDocument): Promise<PrintResult>;
  /** On the paper that the document's own page rules name, else on that of the user's country. */
  toPdf(document: PrintDocument): Promise<Buffer>;
}

// -------------------------------------------------------------------------------- the system around

export interface NotificationOptions {
  title: string;
  body: string;
  silent?: boolean;
  onClick?: () => void;
}

export interface Notifications {
  isSupported(): boolean;
  show(options: NotificationOptions): void;
  /** The unread count on the application's icon; 0 takes it away. */
  setBadgeCount(count: number): void;
}

export interface Clipboard {
  writeText(text: string): Promise<void>;
}

export interface SystemShell {
  /** Hands an address to the operating system; callers judge it first. */
  openExternal(url: string): Promise<void>;
  /** The operating system's refusal as text, or the empty string. */
  openPath(path: string): Promise<string>;
}

/**
 * Encryption of short strings by the operating system's keychain. `backend` is 'basic_text' where only an
 * unencrypted store exists; a desktop without any keyring reports itself unavailable.
 */
export interface Keychain {
  isEncryptionAvailable(): boolean;
  backend(): 'keychain' | 'dpapi' | 'secret_service' | 'kwallet' | 'basic_text' | 'key_file' | 'unavailable';
  /** Throws when encryption is unavailable or was refused. */
  encryptString(text: string): Buffer;
  decryptString(encrypted: Buffer): string;
}

export interface SystemAppearance {
  isDarkMode(): boolean;
  prefersReducedMotion(): boolean;
  onChanged(listener: () => void): Unsubscribe;
}

export interface PermissionRequest {
  permission: string;
  requestingUrl: string | undefined;
  isMainFrame: boolean;
  mediaTypes?: string[];
}

export interface WebSession {
  /** One decision for requests and checks alike; without a policy everything is refused. */
  setPermissionPolicy(decide: (request: PermissionRequest) => boolean): void;
}

export interface ProtocolClients {
  isDefaultFor(scheme: string): Promise<boolean>;
  /** False when the operating system refused. */
  setDefaultFor(scheme: string, isDefault: boolean): Promise<boolean>;
}

export interface DesktopPaths {
  userData: string;
  logs: string;
  temp: string;
  downloads: string;
  /** What was shipped beside the program: the engine, models. Absent in a development checkout. */
  resources: string | undefined;
}

export interface DesktopEvents {
  /** Another start of the application ended itself and handed over its arguments. */
  'second-instance': [argv: string[]];
  'open-url': [url: string];
  /** The user came back to the application while no window was open (macOS). */
  activate: [];
  'window-all-closed': [];
  'before-quit': [];
  focus: [];
  blur: [];
  suspend: [];
  resume: [];
  /** The keychain is there after all, though nobody waited for it any more. */
  unlocked: [];
}

export interface Desktop {
  /** The host's name in lower case and its version, for diagnostics. */
  readonly host: { name: string; version: string };
  readonly platform: NodeJS.Platform;
  readonly isPackaged: boolean;
  readonly paths: DesktopPaths;
  readonly channels: ChannelRegistrar;
  readonly session: WebSession;
  readonly dialogs: Dialogs;
  readonly menus: Menus;
  readonly printing: Printing;
  /** Undefined where files can't leave a window this way. */
  readonly startFileDrag: StartFileDrag | undefined;
  readonly notifications: Notifications;
  readonly clipboard: Clipboard;
  readonly shell: SystemShell;
  readonly keychain: Keychain;
  readonly appearance: SystemAppearance;
  readonly protocolClients: ProtocolClients;
  /** False when another instance holds it; that instance then gets 'second-instance'. Waits for one that is quitting. */
  requestSingleInstanceLock(): Promise<boolean>;
  /** Settles once the keychain is there, or has kept everybody waiting for long enough. */
  whenUnlocked(): Promise<void>;
  /** Asks for the keychain once more where it was locked or missing, which may ask the user. Settles in the same way. */
  unlockAgain(): Promise<void>;
  /** Settles once windows can open. What needs none had better not wait for it. */
  whenReady(): Promise<void>;
  displays(): Display[];
  createWindow(options: WindowOptions): Promise<AppWindow>;
  windows(): AppWindow[];
  on<Name extends keyof DesktopEvents>(
    name: Name,
    listener: (...args: DesktopEvents[Name]) => void | Promise<void>,
  ): Unsubscribe;
  /** Decides whether the menu may end the application. A signal, and the end of the last window, ask nobody. */
  setQuitPolicy(mayQuit: () => Promise<boolean>): void;
  /**
   * Starts the application again as soon as this process has ended, for which the caller cares, and hands it `argv`.
   * Rejects if it cannot.
   */
  relaunch(argv?: readonly string[]): Promise<void>;
  /** Runs the 'before-quit' listeners in order, awaits them, closes every window and ends the process. */
  quit(): Promise<void>;
  /** Ends the process at once. */
  exit(code: number): never;
}
