/** What pages may ask of the senders' pictures. */
import { IPC } from '../../../bridge/channels.ts';
import { isFilledText } from '../../../bridge/values.ts';
import type { Channels } from '../channels/channels.ts';
import { fetchRemoteImageCached, type RemoteImageCache } from './imageCache.ts';
import type { ProxyFetch } from './imageProxy.ts';

export const REMOTE_IMAGE_CACHE_FOLDER = 'remote-image-cache';

export function registerPictureChannels(channels: Channels, cache: RemoteImageCache): void {
  let loading: Promise<ProxyFetch> | undefined;
  // Node.js loads a browser's whole way of fetching along with `node:http`, for which no start should wait.
  const load = () =>
    (loading ??= import('../network/guardedFetch.ts').then(({ createGuardedFetch }) => createGuardedFetch()));
  channels.handle(IPC.fetchRemoteImage, async (_event, url) =>
    fetchRemoteImageCached(isFilledText(url) ? url : '', { fetch: await load() }, cache),
  );
}
