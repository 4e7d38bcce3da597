/** Notifications as the running application has them: with its window, its settings and what its pages say of mutes and VIPs. */
import { type ContractPushes, IPC } from '../../../bridge/channels.ts';
import type { EventReminder } from '../../../bridge/notifications.ts';
import type { AccountId } from '../../engine/accounts.ts';
import type { ThreadHeader } from '../../engine/mail.ts';
import type { AppWindow, Desktop, Unsubscribe } from '../../runtime/desktop.ts';
import type { Channels } from '../channels/channels.ts';
import type { EngineCommandPort } from '../engine/ports.ts';
import type { PersistentStore } from '../settings/persistentStore.ts';
import type { ViewPrefs } from '../settings/viewPrefs.ts';
import type { MainWindow } from '../window/mainWindow.ts';
import { registerNotificationChannels } from './channels.ts';
import { NotificationPrefsStore } from './notificationPrefs.ts';
import { NotificationService } from './notificationService.ts';
import { untilMutesAreKnown } from './untilMutesAreKnown.ts';
import { createFileWatermarkStore } from './watermarkStore.ts';

export interface MailNotificationPorts {
  desktop: Pick<Desktop, 'notifications' | 'paths'>;
  engine: Pick<EngineCommandPort, 'onEvent'>;
  settings: PersistentStore;
  viewPrefs: ViewPrefs;
  mainWindow: Pick<MainWindow, 'current' | 'show'>;
}

export type MailNotifications = ReturnType<typeof createMailNotifications>;

/**
 * The service asks `prefs.getAll()` anew at every event, so a choice that a page makes through the
 * channels holds from the next mail on, without anyone telling the service.
 */
export function createMailNotifications({ desktop, engine, settings, viewPrefs, mainWindow }: MailNotificationPorts) {
  const prefs = new NotificationPrefsStore(settings);
  const service = new NotificationService({
    getPrefs: () => prefs.getAll(),
    notification: desktop.notifications,
    badge: desktop.notifications,
    // A banner's click has nobody to wait for it, so the promise is dropped here.
    navigateFn: (threadId, accountId) => void navigateFn(threadId, accountId),
    openWindow: () => void mainWindow.show(),
    getMutedThreadIds: viewPrefs.mutedThreadIds,
    getVipSenders: viewPrefs.vipSenders,
    watermarkStore: createFileWatermarkStore(desktop.paths.userData),
  });
  // Does nothing until `start` replaces it, so that `stop` may also come first.
  let detach: Unsubscribe = () => {};

  async function navigateFn(threadId: string, accountId: AccountId): Promise<void> {
    // With no window open, a click on a banner for mail opens none, unlike a reminder or the
    // banner that counts the rest.
    if (!mainWindow.current()) return;
    // Until its page listens, as after a reload.
    await mainWindow.show();
    // Asked again after the wait, since the window may have closed meanwhile. Then nothing is
    // sent.
    const page: ContractPushes | undefined = mainWindow.current()?.contents;
    page?.send(IPC.mailNavigate, { thread_id: threadId, account_id: accountId });
  }

  /** Whoever looks at the window sees it there. */
  async function remind(reminder: EventReminder): Promise<boolean> {
    // With a focused window the service is not even asked, so no banner appears. With no window at
    // all it is. The answer comes with the click, so a banner that is never clicked leaves this
    // promise open.
    const isFollowed = !mainWindow.current()?.isFocused() && (await service.remind(reminder));
    if (isFollowed) await mainWindow.show();
    return isFollowed;
  }

  return {
    registerChannels: (channels: Channels) => registerNotificationChannels(channels, prefs, remind),
    // Keeps the one function that ends listening, so call `stop` before starting again.
    start: () => void (detach = service.attach(untilMutesAreKnown(engine, viewPrefs))),
    /** Whoever looks at the window has seen what is new. */
    followWindow(window: AppWindow): Unsubscribe {
      service.resetBadge();
      return window.on('focus', () => service.resetBadge());
    },
    handleReadThroughArrivals: (accountId: AccountId, headers: readonly ThreadHeader[]) =>
      service.handleReadThroughArrivals(accountId, headers),
    forgetReadThrough: (accountId: AccountId) => service.forgetReadThrough(accountId),
    // Listening ends first, so that no further event raises the count after it is set to zero.
    stop(): void {
      detach();
      service.resetBadge();
    },
  };
}
