/** What pages may ask of the senders' pictures. */
import { IPC } from '../../../bridge/channels.ts';
import { isFilledText } from '../../../bridge/values.ts';
import type { Channels } from '../channels/channels.ts';
import { createGuardedFetch } from './guardedFetch.ts';
import { fetchRemoteImageCached, type RemoteImageCache } from './imageCache.ts';

export const REMOTE_IMAGE_CACHE_FOLDER = 'remote-image-cache';

export function registerPictureChannels(channels: Channels, cache: RemoteImageCache): void {
  const fetch = createGuardedFetch();
  channels.handle(IPC.fetchRemoteImage, (_event, url) =>
    fetchRemoteImageCached(isFilledText(url) ? url : '', { fetch }, cache),
  );
}
