/**
 * Notifications on macOS and Windows, shown by the browser for a page of its own that nobody sees, and with the user's
 * click. The page has an address, because permissions belong to one, but no server: the host answers.
 */
import type { NotificationOptions, Notifications } from '../desktop.ts';
import { evaluate, type Session } from './devtools.ts';
import { navigate } from './navigate.ts';
import { callSource } from './source.ts';
import type { Windows } from './windows.ts';

export interface NotificationPorts {
  /** Stands beside each notification as its sender. */
  senderName: string;
  isHeadless: boolean;
  open(): Promise<Windows>;
}

declare global {
  var __tavrenClicked: (id: string) => void;
}

/** Runs in the unseen page. */
function showNotification(id: string, title: string, body: string, silent: boolean) {
  const shown = new Notification(title, { body, silent });
  shown.addEventListener('click', () => {
    __tavrenClicked(id);
    shown.close();
  });
}

async function openSender(windows: Windows, senderName: string, onClick: (id: string) => void): Promise<Session> {
  const origin = `https://${senderName}`;
  await windows.browser.send('Browser.grantPermissions', { origin, permissions: ['notifications'] });
  const { session } = await windows.openHiddenTarget({
    title: '',
    backgroundColor: '',
    size: { width: 100, height: 100 },
  });
  session.on('Fetch.requestPaused', ({ requestId }) => {
    const responseHeaders = [{ name: 'content-type', value: 'text/html' }];
    session.tell('Fetch.fulfillRequest', { requestId, responseCode: 200, responseHeaders, body: '' });
  });
  session.on('Runtime.bindingCalled', ({ payload }) => onClick(payload as string));
  await Promise.all([
    session.send('Runtime.enable'),
    session.send('Runtime.addBinding', { name: '__tavrenClicked' }),
    session.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] }),
  ]);
  await navigate(session, `${origin}/`);
  return session;
}

export function createNotifications({ senderName, isHeadless, open }: NotificationPorts): Notifications {
  const clicks = new Map<string, () => void>();
  let sender: Promise<Session> | undefined;
  let lastId = 0;

  async function show({ title, body, silent = false, onClick }: NotificationOptions) {
    const id = String(++lastId);
    if (onClick) clicks.set(id, onClick);
    if (sender && (await sender).isClosed) sender = undefined;
    sender ??= openSender(await open(), senderName, (clicked) => {
      clicks.get(clicked)?.();
      clicks.delete(clicked);
    });
    await evaluate(await sender, callSource(showNotification, id, title, body, silent));
  }

  return {
    isSupported: () => !isHeadless,
    show(options) {
      if (isHeadless) return;
      show(options).catch((error: unknown) => {
        sender = undefined;
        console.error('A notification could not be shown:', error);
      });
    },
    // There the icon belongs to the browser, and only its owner may put a count on it.
    setBadgeCount: () => {},
  };
}
