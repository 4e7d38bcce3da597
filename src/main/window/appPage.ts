/** What holds in every window that shows the application's page: where it may go, its right click, and help if it hangs. */
import { pathToFileURL } from 'node:url';
import type { AppWindow, Desktop, PageContents } from '../../runtime/desktop.ts';
import { contextMenuFor } from './contextMenu.ts';
import type { RendererEntry } from './rendererEntry.ts';
import { attachRendererLiveness } from './rendererLiveness.ts';

export interface AppPagePorts {
  desktop: Pick<Desktop, 'clipboard' | 'dialogs' | 'menus'>;
  isAppDocument(url: string): boolean;
  /** Gets every address that the page tried to go to or to open in a window. */
  routeLink(url: string): void;
  /** Decides whether a window closes whose page asked to stay. */
  mayClose(page: PageContents): Promise<boolean>;
}

export const appPageUrl = (entry: RendererEntry): string =>
  entry.kind === 'file' ? pathToFileURL(entry.path).href : entry.url;

export function guardAppPage(window: AppWindow, { desktop, isAppDocument, routeLink, mayClose }: AppPagePorts): void {
  const { contents } = window;
  contents.setNavigationPolicy({ mayNavigate: isAppDocument, refused: routeLink });
  window.on('close-refused', () => {
    void mayClose(contents).then((isAllowed) => {
      if (isAllowed && !window.isDestroyed()) window.close();
    });
  });
  contents.on('context-menu', (facts) => {
    const items = contextMenuFor(facts, {
      replaceMisspelling: (word) => contents.replaceMisspelling(word),
      copyText: (text) => void desktop.clipboard.writeText(text),
    });
    if (items.length > 0) desktop.menus.popup(items, window, facts);
  });
  attachRendererLiveness(contents, {
    log: (line) => console.warn(`[tavren-mail][window][${line.split(' ', 1)[0]}] ${line}`),
    confirmReload: async (message, signal) => {
      // It comes while somebody writes, whose next space or Enter must not cost the letter.
      const { response } = await desktop.dialogs.showMessageBox(
        {
          type: 'question',
          // By this it is found among the open windows when a click on the one that hangs has brought that in front of it.
          title: 'Reload Tavren Mail?',
          message,
          buttons: ['Reload', 'Not Now'],
          defaultId: 1,
          cancelId: 1,
          signal,
        },
        window,
      );
      return response === 0;
    },
    reload: () => contents.reload(),
  });
}
