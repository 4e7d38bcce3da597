/** What pages may ask of the senders' pictures. */
import { join } from 'node:path';
import { IPC } from '../../../bridge/channels.ts';
import { isFilledText } from '../../../bridge/values.ts';
import type { Channels } from '../channels/channels.ts';
import { createGuardedFetch } from './guardedFetch.ts';
import { createDiskRemoteImageCache, fetchRemoteImageCached } from './imageCache.ts';

export const REMOTE_IMAGE_CACHE_FOLDER = 'remote-image-cache';

export function registerPictureChannels(channels: Channels, userData: string): void {
  const cache = createDiskRemoteImageCache({ dir: join(userData, REMOTE_IMAGE_CACHE_FOLDER) });
  const fetch = createGuardedFetch();
  channels.handle(IPC.fetchRemoteImage, (_event, url) =>
    fetchRemoteImageCached(isFilledText(url) ? url : '', { fetch }, cache),
  );
}
