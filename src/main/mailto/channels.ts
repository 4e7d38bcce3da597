/*
 * Connects two request channels to the mail client preference, one to read it and one to change
 * it.
 */
import { MAILTO_IPC } from '../../../bridge/channels.ts';
import type { Channels } from '../channels/channels.ts';
import type { DefaultMailClient } from './defaultMailClient.ts';

export function registerMailtoChannels(channels: Channels, client: DefaultMailClient): void {
  channels.handle(MAILTO_IPC.getDefaultClient, () => client.readMailtoDefaultClientState());
  // Anything but a literal true counts as false.
  channels.handle(MAILTO_IPC.setDefaultClient, (_event, preferred) => client.setPreferred(preferred === true));
}
