/** What pages may ask of the preferences for notifications. Each answer is all of them as they are stored. */
import * as z from 'zod';
import { IPC } from '../../../bridge/channels.ts';
import type { EventReminder } from '../../../bridge/notifications.ts';
import type { Channels } from '../channels/channels.ts';
import { lenientObject } from '../channels/schemas.ts';
import type { NotificationPrefsStore } from './notificationPrefs.ts';

/**
 * Anything that is not a string, such as 5 or undefined, becomes '' instead of an error.
 */
const anyText = z.string().catch('');
const reminderSchema = lenientObject({ title: anyText, body: anyText });

/**
 * Must be called once the store can be read, as each handler goes straight to it and keeps no
 * copy.
 */
export function registerNotificationChannels(
  channels: Channels,
  prefs: NotificationPrefsStore,
  remind: (reminder: EventReminder) => Promise<boolean>,
): void {
  channels.handle(IPC.notificationsGetAll, () => prefs.getAll());
  channels.handle(IPC.notificationsSet, (_event, patch) => prefs.set(patch));
  channels.handle(IPC.notificationsSetAccountLevel, (_event, accountId, level) =>
    prefs.setAccountLevel(accountId, level),
  );
  // The exception among these answers: it gives the boolean of remind, not the preferences. The
  // reminder is parsed first, so remind receives text for title and body.
  channels.handle(IPC.notificationsRemind, (_event, reminder) => remind(reminderSchema.parse(reminder)));
}
