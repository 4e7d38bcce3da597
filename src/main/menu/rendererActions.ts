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
  /** Also brings back a window that was closed. Settles when its page listens. */
  focusWindow?(): Promise<void> | void;
}

const ABOUT_OPEN_MAIL: ReadonlySet<MenuActionName> = new Set(['reply', 'replyAll', 'forward', 'markAsRead', 'print']);

export type AppMenuRendererActions = ReturnType<typeof buildAppMenuRendererActions>;

export function buildAppMenuRendererActions({ getPage, focusWindow }: AppMenuRendererPorts) {
  const livePage = () => {
    const page = getPage();
    return page?.isDestroyed() ? null : page;
  };

  async function show(): Promise<void> {
    try {
      await focusWindow?.();
    } catch {
      // The command matters more than the focus.
    }
  }

  function deliver(page: AppMenuPageHandle, channel: string, payload: unknown): void {
    if (page.isLoading?.() && page.once) {
      // Before the end of loading no bridge listens, and the message would be lost.
      page.once('load-finished', () => {
        if (!page.isDestroyed()) page.send(channel, payload);
      });
      return;
    }
    page.send(channel, payload);
  }

  async function push(channel: string, payload: unknown, isAboutOpenMail = false): Promise<void> {
    const page = livePage();
    const shown = show();
    if (page) return deliver(page, channel, payload);
    await shown;
    // Nobody has chosen the mail that a new window opens.
    const opened = isAboutOpenMail ? null : livePage();
    if (opened) deliver(opened, channel, payload);
  }
  const action = (name: MenuActionName) => async (chosenIn?: { contents: unknown }) => {
    const isAboutOpenMail = ABOUT_OPEN_MAIL.has(name);
    // A letter's own window shows none of the mail that this would change, answer or print.
    if (isAboutOpenMail && chosenIn && chosenIn.contents !== getPage()) return;
    await push(MENU_ACTION_CHANNEL, { action: name } satisfies MenuActionPayload, isAboutOpenMail);
  };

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
