/**
 * The composer's own window. A page names a kept draft and nothing else: the address of the window is made here, its page
 * is guarded as the main one, and it hears what the mail engine says.
 */
import { COMPOSE_OPEN_POPOUT_CHANNEL } from '../../../bridge/channels.ts';
import type { ComposerPopoutOpenResult } from '../../../bridge/compose.ts';
import type { AccountId } from '../../engine/accounts.ts';
import type { AppWindow, Desktop, PageContents, Unsubscribe } from '../../runtime/desktop.ts';
import type { ComposerDraftSnapshot } from '../../shared/compose/draftSnapshot.ts';
import {
  composerPopoutUrl,
  POPOUT_BAD_ID,
  POPOUT_NO_ACCOUNT,
  POPOUT_NO_SNAPSHOT,
  POPOUT_OPEN_FAILED,
} from '../../shared/compose/popout.ts';
import { isEngineDraftId } from '../../shared/sending/draftIds.ts';
import type { Channels } from '../channels/channels.ts';
import { guardAppPage, type AppPagePorts } from './appPage.ts';

export const POPOUT_WIDTH = 760;
export const POPOUT_HEIGHT = 720;
const BACKGROUND = { dark: '#09090B', light: '#FBFAFC' };

export interface ComposerWindowPorts extends AppPagePorts {
  desktop: AppPagePorts['desktop'] & Pick<Desktop, 'createWindow'>;
  /** The address of the application's page. */
  appEntryHref(): string;
  theme(): 'dark' | 'light';
  findDraft(draftId: string): Promise<ComposerDraftSnapshot | null>;
  /** Keeps other windows from showing the letter too, until the returned function is called. */
  giveDraftTo(page: PageContents, draftId: string): () => void;
  hasAccount(accountId: AccountId): boolean;
  onClosed(draftId: string): void;
  /** Brings the engine's events to the window for as long as it lives. */
  publishTo(window: AppWindow): Unsubscribe;
}

const refuse = (reason: string): ComposerPopoutOpenResult => ({ ok: false, reason });

export function createComposerWindows(ports: ComposerWindowPorts) {
  const { desktop, appEntryHref, isAppDocument, theme, findDraft, giveDraftTo, hasAccount, onClosed, publishTo } =
    ports;

  async function show(url: string, draftId: string): Promise<void> {
    const window = await desktop.createWindow({
      title: 'New message',
      size: { width: POPOUT_WIDTH, height: POPOUT_HEIGHT },
      backgroundColor: BACKGROUND[theme()],
      bridge: true,
    });
    try {
      guardAppPage(window, ports);
      window.on('closed', publishTo(window));
      const giveBack = giveDraftTo(window.contents, draftId);
      window.on('closed', () => {
        giveBack();
        onClosed(draftId);
      });
      await window.loadUrl(url);
    } catch (error) {
      if (!window.isDestroyed()) window.close();
      throw error;
    }
  }

  return {
    async open(draftId: unknown): Promise<ComposerPopoutOpenResult> {
      if (!isEngineDraftId(draftId)) return refuse(POPOUT_BAD_ID);
      try {
        const url = composerPopoutUrl(appEntryHref(), draftId);
        if (!url || !isAppDocument(url)) return refuse(POPOUT_OPEN_FAILED);
        const draft = await findDraft(draftId);
        if (!draft) return refuse(POPOUT_NO_SNAPSHOT);
        if (!hasAccount(draft.accountId)) return refuse(POPOUT_NO_ACCOUNT);
        await show(url, draftId);
        return { ok: true };
      } catch (error) {
        console.warn('[tavren-mail][composer-popout] the window did not open', error);
        return refuse(POPOUT_OPEN_FAILED);
      }
    },
  };
}

export function registerComposerPopoutIpc(channels: Channels, windows: ReturnType<typeof createComposerWindows>): void {
  channels.handle(COMPOSE_OPEN_POPOUT_CHANNEL, (_event, draftId) => windows.open(draftId));
}
