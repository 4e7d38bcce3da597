/** Finds the Chromium that draws the windows, starts it on a pair of pipes and ends it with this process. */
import { spawn } from 'node:child_process';
import { accessSync, chmodSync, constants, lstatSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { setTimeout as wait } from 'node:timers/promises';
import type { Rectangle } from '../desktop.ts';
import { createConnection, LackingError, type Connection } from './devtools.ts';
import { refusePermissions } from './permissions.ts';
import { makeTempFolder, removeTempFolder } from './tempFolder.ts';

/** What the user must do before any window can open; the message is one sentence for them. */
export class CannotShowWindowsError extends Error {}

export interface BrowserPlace {
  platform: NodeJS.Platform;
  env: NodeJS.ProcessEnv;
  isPackaged: boolean;
  exists: (path: string) => boolean;
}

const PROGRAM_NAMES = [
  'chromium',
  'chromium-browser',
  'google-chrome-stable',
  'google-chrome',
  'microsoft-edge-stable',
  'microsoft-edge',
];

/** The browser's program. `CHROMIUM` names another one, but never in a packaged build. */
export function findBrowser({ platform, env, isPackaged, exists }: BrowserPlace): string {
  const named = isPackaged ? undefined : env['CHROMIUM'];
  if (named) return named;
  let places: string[];
  if (platform === 'darwin') {
    const apps = ['Google Chrome', 'Chromium', 'Microsoft Edge'];
    places = ['', env['HOME'] ?? ''].flatMap((root) =>
      apps.map((app) => `${root}/Applications/${app}.app/Contents/MacOS/${app}`),
    );
  } else if (platform === 'win32') {
    const programs = ['Google\\Chrome\\Application\\chrome.exe', 'Microsoft\\Edge\\Application\\msedge.exe'];
    const roots = [env['ProgramFiles'], env['ProgramFiles(x86)'], env['LOCALAPPDATA']].filter((root) => root);
    places = programs.flatMap((program) => roots.map((root) => `${root}\\${program}`));
  } else {
    const folders = (env['PATH'] ?? '').split(delimiter).filter(Boolean);
    places = PROGRAM_NAMES.flatMap((name) => folders.map((folder) => join(folder, name)));
  }
  const found = places.find(exists);
  if (found) return found;
  throw new CannotShowWindowsError(
    platform === 'linux'
      ? 'Chromium, which draws the windows, is missing: please install the package "chromium" and start again.'
      : 'Chrome, which draws the windows, is missing: please install Google Chrome and start again.',
  );
}

export function hasDisplay(platform: NodeJS.Platform, env: NodeJS.ProcessEnv): boolean {
  return platform !== 'linux' || Boolean(env['DISPLAY'] || env['WAYLAND_DISPLAY']);
}

/** What the browser itself would offer, keep or send; the application has its own or wants none. */
const UNWANTED_FEATURES = [
  'Translate',
  'MediaRouter',
  'OptimizationHints',
  'AutofillServerCommunication',
  'InterestFeedContentSuggestions',
  'GlobalMediaControls',
  // A frame in a process of its own would attach after its first request. Frames that show mail run no script.
  'IsolateSandboxedIframes',
];

const QUIET_SWITCHES = [
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-default-apps',
  '--disable-extensions',
  '--disable-sync',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-domain-reliability',
  '--disable-client-side-phishing-detection',
  '--disable-breakpad',
  '--disable-search-engine-choice-screen',
  '--hide-crash-restore-bubble',
  '--no-pings',
  // The operating system's own print dialog in place of the browser's preview.
  '--disable-print-preview',
  // The browser keeps no passwords here, so it need not ask for the user's keychain.
  '--password-store=basic',
  '--use-mock-keychain',
  // Otherwise the first error that a page makes, thrown or not, has its whole script compiled again: 80 ms at the start.
  // And a page that begins makes 8 MB at once: with less room it would stop several times to clear up, for 20 ms.
  '--js-flags=--no-enable-lazy-source-positions --min-semi-space-size=8',
  `--disable-features=${UNWANTED_FEATURES.join(',')}`,
];

/**
 * The last wall around pages, under the rules for single requests: it also holds for sockets, early connections and
 * media. No name resolves, and everything that needs none goes to a proxy that does not exist.
 */
function networkSwitches(developmentOrigin: string | undefined): string[] {
  const open = developmentOrigin ? new URL(developmentOrigin) : undefined;
  return [
    `--host-resolver-rules=MAP * ~NOTFOUND${open ? ` , EXCLUDE ${open.hostname}` : ''}`,
    '--proxy-server=http://no-network.invalid:1',
    `--proxy-bypass-list=<-loopback>${open ? `;${open.host}` : ''}`,
    '--disable-quic',
    '--webrtc-ip-handling-policy=disable_non_proxied_udp',
    '--force-webrtc-ip-handling-policy=disable_non_proxied_udp',
  ];
}

const PREFERENCES = {
  autofill: { enabled: false, profile_enabled: false, credit_card_enabled: false },
  credentials_enable_service: false,
  credentials_enable_autosignin: false,
  translate: { enabled: false },
  search: { suggest_enabled: false },
  safebrowsing: { enabled: false },
  signin: { allowed: false },
  alternate_error_pages: { enabled: false },
  net: { network_prediction_options: 2 },
  // The desktop's own window frame.
  browser: { custom_chrome_frame: false },
  spellcheck: { use_spelling_service: false },
  // After a crash the browser would offer to restore its windows; the application opens its own.
  profile: { exit_type: 'Normal', exited_cleanly: true, password_manager_enabled: false },
};

type Preferences = { [name: string]: unknown };

function merged(old: Preferences, wanted: Preferences): Preferences {
  const result = { ...old };
  for (const [name, value] of Object.entries(wanted)) {
    const before = result[name];
    const isGroup = typeof value === 'object' && value !== null && typeof before === 'object' && before !== null;
    result[name] = isGroup ? merged(before as Preferences, value as Preferences) : value;
  }
  return result;
}

/**
 * Here the browser would write down, for its next start, what its windows show and what was typed into their fields: the
 * words of a letter. What it encrypts there has a key that is the same everywhere.
 */
const SESSION_FOLDERS = ['Sessions', 'Sessions_Encrypted'];

/** Where a file takes the folder's place, the browser goes without. */
function closeSessions(profile: string) {
  for (const name of SESSION_FOLDERS) {
    rmSync(join(profile, name), { recursive: true, force: true });
    writeFileSync(join(profile, name), '', { mode: 0o600 });
  }
}

/**
 * Where the browser finds the place of the window. A size among its switches would hold for all windows that follow: a
 * question would begin as large as the program.
 */
function placementOf({ url, bounds: { x, y, width, height } }: FirstWindow): Preferences {
  const place: Preferences = { left: x, top: y, right: x + width, bottom: y + height, maximized: false };
  return { browser: { app_window_placement: { [`_${new URL(url).pathname}`]: place } } };
}

function prepareProfile(folder: string, firstWindow: FirstWindow | undefined) {
  mkdirSync(join(folder, 'Default'), { recursive: true, mode: 0o700 });
  chmodSync(folder, 0o700);
  closeSessions(join(folder, 'Default'));
  const file = join(folder, 'Default', 'Preferences');
  let old: Preferences = {};
  try {
    old = JSON.parse(readFileSync(file, 'utf8')) as Preferences;
  } catch {
    // None yet, or damaged: the browser would begin afresh as well.
  }
  const wanted = firstWindow ? merged(PREFERENCES, placementOf(firstWindow)) : PREFERENCES;
  writeFileSync(file, JSON.stringify(merged(old, wanted)), { mode: 0o600 });
}

/**
 * Of each of its processes that crashes the browser writes down pieces of memory, and so of mail. Without a folder for that
 * it keeps them for ever outside of the profile. What goes into the one that stands in for `wanted` goes with the next start.
 */
function dumpFolder(profileFolder: string, wanted: string | undefined): string {
  const makeFolder = (path: string) => mkdirSync(path, { recursive: true, mode: 0o700 });
  const found = wanted && lstatSync(wanted, { throwIfNoEntry: false });
  if (wanted && !found) makeFolder(wanted);
  // The browser would follow a link to wherever it leads.
  if (wanted && (!found || found.isDirectory())) return wanted;
  const standIn = join(profileFolder, 'unwanted-dumps');
  rmSync(standIn, { recursive: true, force: true });
  makeFolder(standIn);
  return standIn;
}

export interface FirstWindow {
  url: string;
  bounds: Rectangle;
}

export interface BrowserOptions {
  program: string;
  profileFolder: string;
  /** Without one, nobody keeps them. */
  crashDumpsFolder?: string | undefined;
  isHeadless: boolean;
  /** Groups the windows under one name in the task bar (Linux). */
  windowClass: string;
  developmentOrigin: string | undefined;
  /** The window that opens with the browser; without one the browser starts unseen. */
  firstWindow?: FirstWindow | undefined;
}

export interface Browser {
  connection: Connection;
  profileFolder: string;
  /** Whether a window opens with it. */
  hasFirstWindow: boolean;
  /** Settles when it answers. What it is told before waits for it, in order. */
  started: Promise<void>;
  /** Empty until it has started. */
  readonly version: string;
  /** Opens a window that is no browser window: without tabs and address bar. */
  openAppWindow(switches: string[]): void;
  readonly hasExited: boolean;
  /** True when it ended in good order, as when the user quits it or logs out. */
  exited: Promise<boolean>;
  end(): Promise<void>;
}

const GRACE_MS = 4000;
/** A browser that the system's administrator keeps from being worked by others opens, and never answers. */
const LONGEST_START_MS = 60_000;

/** Where the locale knows only ASCII, the browser would lose every file whose name has other letters. */
function browserEnvironment(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const { LC_ALL, LC_CTYPE, LANG } = env;
  if (process.platform !== 'linux' || /utf-?8/i.test(LC_ALL || LC_CTYPE || LANG || '')) return env;
  return { ...env, LC_ALL: '', LC_CTYPE: 'C.UTF-8', LANG: LC_ALL || LANG };
}

export async function startBrowser(options: BrowserOptions): Promise<Browser> {
  const browser = launchBrowser(options);
  await browser.started;
  return browser;
}

export function launchBrowser(options: BrowserOptions): Browser {
  const { program, profileFolder, isHeadless } = options;
  prepareProfile(profileFolder, options.firstWindow);
  const shared = [
    `--user-data-dir=${profileFolder}`,
    `--class=${options.windowClass}`,
    // Otherwise a bar above each page warns of switches that close the page's ways out.
    '--test-type',
    // Only root needs this: Chromium refuses to start its sandbox as root.
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    ...(isHeadless ? ['--headless=new'] : []),
  ];
  const env: NodeJS.ProcessEnv = {
    ...browserEnvironment(process.env),
    BREAKPAD_DUMP_LOCATION: dumpFolder(profileFolder, options.crashDumpsFolder),
  };
  const tempLink = join(profileFolder, 'temp');
  if (process.platform === 'linux') env['TMPDIR'] = makeTempFolder(tempLink);
  const { firstWindow } = options;
  const hasFirstWindow = firstWindow !== undefined;
  const child = spawn(
    program,
    [
      ...shared,
      ...QUIET_SWITCHES,
      ...networkSwitches(options.developmentOrigin),
      '--remote-debugging-pipe',
      '--keep-alive-for-test',
      firstWindow ? `--app=${firstWindow.url}` : '--no-startup-window',
    ],
    { stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'], env },
  );
  let hasExited = false;
  const exited = new Promise<boolean>((done) => {
    child.once('exit', (code) => {
      hasExited = true;
      done(code === 0);
    });
    child.once('error', () => {
      hasExited = true;
      done(false);
    });
  });
  void exited.then(() => removeTempFolder(tempLink));
  const connection = createConnection(child.stdio[3] as Writable, child.stdio[4] as Readable);
  let version = '';
  const answering = Promise.all([
    connection.browser.send('Browser.getVersion'),
    // Before any page begins, for the browser keeps to the order. One that does not obey may show none.
    refusePermissions(connection.browser),
  ]);
  const tooLate = wait(LONGEST_START_MS, undefined, { ref: false }).then(() => Promise.reject(new Error('no answer')));
  const started = Promise.race([answering, tooLate]).then(
    ([{ product }]) => void (version = product.replace(/^\D*/, '')),
    (error: unknown) => {
      child.kill();
      if (error instanceof LackingError) throw error;
      throw new CannotShowWindowsError(
        `The browser ${program}, which draws the windows, did not start: please check that it opens by itself, then start again.`,
      );
    },
  );
  // Files are saved by the main process, where the user says.
  connection.browser.tell('Browser.setDownloadBehavior', { behavior: 'deny' });
  return {
    connection,
    profileFolder,
    hasFirstWindow,
    started,
    get version() {
      return version;
    },
    openAppWindow(switches) {
      // The second start hands its switches to the running browser and ends.
      spawn(program, [...shared, ...switches], { stdio: 'ignore', env }).on('error', () => {});
    },
    get hasExited() {
      return hasExited;
    },
    exited,
    async end() {
      connection.browser.tell('Browser.close');
      const timer = setTimeout(() => child.kill('SIGKILL'), GRACE_MS);
      await exited;
      clearTimeout(timer);
    },
  };
}

export function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
