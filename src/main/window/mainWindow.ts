/** The one main window: how it is built and secured, what accompanies it, and where it stood last. */
import type { AppWindow, Desktop, Unsubscribe, WindowOptions } from '../../runtime/desktop.ts';
import { WINDOW_BACKGROUND } from '../settings/appearanceStore.ts';
import type { PersistentStore } from '../settings/persistentStore.ts';
import { guardAppPage, type AppPagePorts } from './appPage.ts';
import type { RendererEntry } from './rendererEntry.ts';
import { MINIMUM_SIZE, validateWindowBounds } from './windowPlacement.ts';

const BOUNDS_KEY = 'window.bounds';
const DEFAULT_SIZE = { width: 1280, height: 800 };

export interface MainWindowPorts extends Omit<AppPagePorts, 'mayClose'> {
  desktop: AppPagePorts['desktop'] & Pick<Desktop, 'createWindow' | 'displays' | 'platform'>;
  rendererEntry(): RendererEntry;
  settings: PersistentStore;
  theme(): 'dark' | 'light';
  /** The page's bridge listens, or does so no longer: also around each reload. */
  onPageReady(): void;
  onPageGone(): void;
}

/** Who goes with the window, each time that it opens. */
export interface WindowCompany extends Pick<AppPagePorts, 'mayClose'> {
  /** Services that live as long as the window; each returns what ends it. */
  companions: ((window: AppWindow) => Unsubscribe)[];
}

export type MainWindow = ReturnType<typeof createMainWindow>;

export function createMainWindow(ports: MainWindowPorts) {
  const { desktop, settings } = ports;
  let mainWindow: AppWindow | null = null;
  let opening: Promise<void> | undefined;
  /** Since the first opening. */
  let company: WindowCompany | undefined;
  let pageReady: Promise<void> | undefined;

  function windowOptions(): WindowOptions {
    const bounds = validateWindowBounds(settings.get(BOUNDS_KEY, null), desktop.displays());
    return {
      title: 'Tavren Mail',
      ...(bounds ? { bounds } : { size: DEFAULT_SIZE }),
      minimumSize: MINIMUM_SIZE,
      backgroundColor: WINDOW_BACKGROUND[ports.theme()],
      titleBar: desktop.platform === 'darwin' ? 'inset' : 'native',
      bridge: true,
      isMain: true,
    };
  }

  function followPage({ contents }: AppWindow): void {
    contents.on('load-started', ports.onPageGone);
    contents.on('process-gone', ports.onPageGone);
    contents.on('load-finished', ports.onPageReady);
  }

  function rememberBounds(bounds: unknown): void {
    try {
      settings.set(BOUNDS_KEY, bounds);
    } catch (error) {
      console.warn('[tavren-mail][window] its placement could not be saved', error);
    }
  }

  async function createWindow({ companions, mayClose }: WindowCompany): Promise<void> {
    const window = await desktop.createWindow(windowOptions());
    mainWindow = window;
    pageReady = new Promise((done) => {
      window.contents.on('load-finished', () => done());
      window.on('closed', () => done());
    });
    guardAppPage(window, { ...ports, mayClose });
    followPage(window);
    const endings = companions.map((accompany) => accompany(window));
    window.on('bounds-changed', rememberBounds);
    window.on('closed', () => {
      for (const end of endings) end();
      ports.onPageGone();
      mainWindow = null;
    });
    const entry = ports.rendererEntry();
    const loading = entry.kind === 'file' ? window.loadFile(entry.path) : window.loadUrl(entry.url);
    // The rest of the start need not wait, and a failure is told by the page's own event.
    loading.catch(() => {});
  }

  /** Does nothing while the window is open or about to be. */
  async function open(whoComes: WindowCompany): Promise<void> {
    if (mainWindow) return;
    opening ??= createWindow(whoComes).finally(() => (opening = undefined));
    await opening;
    company = whoComes;
  }

  return {
    current: () => mainWindow,
    open,
    /**
     * To the front, and back if it was closed. During the start it comes by itself. Settles when its page listens, and
     * never rejects.
     */
    async show(): Promise<void> {
      mainWindow?.show();
      mainWindow?.focus();
      if (!company) return;
      await open(company).catch((error: unknown) => console.error('[tavren-mail][window] it did not open', error));
      await pageReady;
    },
  };
}
