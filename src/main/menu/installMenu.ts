/** Gives the application its menu bar and each item its work. */
import type { AppWindow, Desktop } from '../../runtime/desktop.ts';
import { PRODUCT_LINKS, RELEASE_NOTES_URL } from '../../shared/productLinks.ts';
import { showAboutDialog } from './aboutDialog.ts';
import { buildAppMenuTemplate } from './appMenu.ts';
import type { AppMenuAction } from './appMenu.ts';
import { buildAppMenuRendererActions } from './rendererActions.ts';

const APP_NAME = 'Tavren Mail';

export interface AppMenuPorts {
  desktop: Pick<Desktop, 'dialogs' | 'isPackaged' | 'menus' | 'platform'>;
  version: string;
  mainWindow: { current(): AppWindow | null; show(): Promise<void> };
  openPage(url: string): unknown;
  /**
   * Both are passed on as bare functions, so they must not rely on being called as methods of this
   * object.
   */
  diagnostics: { offerDiagnosticsBundle(): Promise<void>; revealLogsFolder(): Promise<void> };
  /** Null while automatic updates are off. */
  checkForUpdates: AppMenuAction;
  lastUpdateCheckLine(): string;
}

/**
 * Joins the page's actions with those that run in this process, then hands over the finished
 * template. A checkForUpdates of null leaves its item disabled until the menu is installed again.
 */
export function installAppMenu(ports: AppMenuPorts): void {
  const { desktop, version, mainWindow, openPage, diagnostics, checkForUpdates, lastUpdateCheckLine } = ports;
  const about = { appName: APP_NAME, version, lastUpdateCheckLine };
  const template = buildAppMenuTemplate({
    isPackaged: desktop.isPackaged,
    isMac: desktop.platform === 'darwin',
    appName: APP_NAME,
    version,
    showAbout: () => showAboutDialog(desktop.dialogs, about),
    checkForUpdates,
    ...buildAppMenuRendererActions({
      // Asked at each click, because the window may have been closed and opened again. It has to
      // be the same contents object that a click reports, since the actions compare the two by
      // identity.
      getPage: () => mainWindow.current()?.contents ?? null,
      // The promise is returned because an action that found no page waits for it before looking
      // again.
      focusWindow: () => mainWindow.show(),
    }),
    support: () => openPage(PRODUCT_LINKS.support),
    releaseNotes: () => openPage(RELEASE_NOTES_URL),
    website: () => openPage(PRODUCT_LINKS.website),
    copyDiagnostics: diagnostics.offerDiagnosticsBundle,
    revealLogs: diagnostics.revealLogsFolder,
  });
  desktop.menus.setApplicationMenu(template);
}
