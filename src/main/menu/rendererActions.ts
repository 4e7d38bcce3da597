/** Menu clicks that the main window's page carries out: each becomes exactly one message to it. */
import { MAILTO_CHANNELS, MENU_ACTION_CHANNEL } from '../../../bridge/channels.ts';
import { EMPTY_MAILTO_COMPOSE_SEED } from '../../../bridge/compose.ts';
import type { MenuActionName, MenuActionPayload } from '../../../bridge/menu.ts';

export const APP_MENU_COMPOSE_OPEN_CHANNEL = MAILTO_CHANNELS.openCompose;
export const APP_MENU_NEW_MESSAGE_SEED = EMPTY_MAILTO_COMPOSE_SEED;

export interface AppMenuPageHandle {
  send(channel: string, ...args: unknown[]): void;
  isDestroyed(): boolean;
  isLoading?(): boolean;
  once?(event: 'load-finished', listener: () => void): unknown;
}

export interface AppMenuRendererPorts {
  getPage(): AppMenuPageHandle | null;
  focusWindow?(): void;
}

export type AppMenuRendererActions = ReturnType<typeof buildAppMenuRendererActions>;

export function buildAppMenuRendererActions({ getPage, focusWindow }: AppMenuRendererPorts) {
  function push(channel: string, payload: unknown): void {
    try {
      focusWindow?.();
    } catch {
      // The command matters more than the focus.
    }
    const page = getPage();
    if (!page || page.isDestroyed()) return;
    if (page.isLoading?.() && page.once) {
      // Before the end of loading no bridge listens, and the message would be lost.
      page.once('load-finished', () => {
        if (!page.isDestroyed()) page.send(channel, payload);
      });
      return;
    }
    page.send(channel, payload);
  }
  const action = (name: MenuActionName) => () =>
    push(MENU_ACTION_CHANNEL, { action: name } satisfies MenuActionPayload);

  return {
    newMessage: () => push(APP_MENU_COMPOSE_OPEN_CHANNEL, APP_MENU_NEW_MESSAGE_SEED),
    reply: action('reply'),
    replyAll: action('replyAll'),
    forward: action('forward'),
    markAsRead: action('markAsRead'),
    print: action('print'),
    openPreferences: action('preferences'),
    keyboardShortcuts: action('keyboardShortcuts'),
  };
}
