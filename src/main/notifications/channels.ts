/** What pages may ask of the preferences for notifications. Each answer is all of them as they are stored. */
import { IPC } from '../../../bridge/channels.ts';
import type { Channels } from '../channels/channels.ts';
import type { NotificationPrefsStore } from './notificationPrefs.ts';

export function registerNotificationChannels(channels: Channels, prefs: NotificationPrefsStore): void {
  channels.handle(IPC.notificationsGetAll, () => prefs.getAll());
  channels.handle(IPC.notificationsSet, (_event, patch) => prefs.set(patch));
  channels.handle(IPC.notificationsSetAccountLevel, (_event, accountId, level) =>
    prefs.setAccountLevel(accountId, level),
  );
}
