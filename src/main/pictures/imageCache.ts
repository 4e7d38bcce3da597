/** Keeps fetched pictures on the disk, within a limit, so that a message opened again needs no network. */
import { createHash } from 'node:crypto';
import { mkdir, readdir, readFile, rename, rm, stat, utimes, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { FetchRemoteImageResult } from '../../../bridge/remote.ts';
import { isFetchableImageUrl, normaliseProxyUrl } from './pictureAddresses.ts';
import { fetchRemoteImageAsDataUri, type RemoteImageProxyDeps } from './imageProxy.ts';

/** None of them ever fails for its caller. */
export interface RemoteImageCache {
  /**
   * A picture put earlier comes back only while it is young enough and its file still holds a
   * picture's data URI; every other case is null, as for an address that was never kept.
   */
  get(url: string): Promise<string | null>;
  /**
   * Resolves without a word about whether anything was kept: a refused address, a text that is no
   * picture's data URI, one longer than the whole limit or a failed write all end alike.
   */
  put(url: string, dataUri: string): Promise<void>;
  /** Answers whether nothing is left. */
  clear(): Promise<boolean>;
}

export interface DiskRemoteImageCacheOptions {
  dir: string;
  maxBytes?: number;
  maxAgeMs?: number;
  now?: () => number;
}

export const REMOTE_IMAGE_CACHE_MAX_BYTES = 200 * 1024 * 1024;
export const REMOTE_IMAGE_CACHE_MAX_AGE_MS = 14 * 86_400_000;
/**
 * Names that `placeOf` makes. Whatever else lies in the folder is neither counted nor pruned.
 */
const CACHE_ENTRY_RE = /^[\da-f]{64}\.img$/;
/**
 * Tested before writing and again after reading, so a file changed on the disk is not handed out.
 */
const CACHED_DATA_URI = /^data:image\/[a-z\d.+-]+;base64,[A-Za-z\d+/]+={0,2}$/;

interface Entry {
  bytes: number;
  usedMs: number;
}

export function createDiskRemoteImageCache({
  dir,
  maxBytes = REMOTE_IMAGE_CACHE_MAX_BYTES,
  maxAgeMs = REMOTE_IMAGE_CACHE_MAX_AGE_MS,
  now = Date.now,
}: DiskRemoteImageCacheOptions): RemoteImageCache {
  /** The folder is listed once; from then on its sum is kept here. The least recently used comes first. */
  let entries: Promise<Map<string, Entry>> | undefined;
  // Holds only once `open` has resolved, which sets it anew. After that `remember` alone changes
  // it, in step with the map.
  let totalBytes = 0;

  async function open(): Promise<Map<string, Entry>> {
    await mkdir(dir, { recursive: true, mode: 0o700 });
    const found: [string, Entry][] = [];
    for (const name of (await readdir(dir)).filter((one) => CACHE_ENTRY_RE.test(one))) {
      // A file that vanished between the listing and this call is left out.
      const facts = await stat(join(dir, name)).catch(() => undefined);
      if (facts) found.push([name, { bytes: facts.size, usedMs: facts.mtimeMs }]);
    }
    totalBytes = found.reduce((sum, [, { bytes }]) => sum + bytes, 0);
    return new Map(found.sort(([, a], [, b]) => a.usedMs - b.usedMs));
  }

  async function remember(name: string, entry: Entry | undefined): Promise<Map<string, Entry>> {
    const known = await (entries ??= open());
    // Adds the difference, so a name kept twice counts once: 500 bytes in place of 300 add 200,
    // and dropping them takes 500 off. If `open` has just listed a file that `put` renamed into
    // place, the difference is 0.
    totalBytes += (entry?.bytes ?? 0) - (known.get(name)?.bytes ?? 0);
    // A map keeps a name's old place when it is set again. Deleting it first moves it to the end,
    // among the most recently used, and `prune` relies on that order.
    known.delete(name);
    if (entry) known.set(name, entry);
    return known;
  }

  async function drop(name: string): Promise<void> {
    await remember(name, undefined);
    await rm(join(dir, name), { force: true }).catch(() => {});
  }

  async function prune(known: Map<string, Entry>): Promise<void> {
    // Starts with the longest unused, so the first entry that is young enough, with the sum within
    // the limit, ends the work: those behind it are younger still. Deleting the current entry
    // while walking a map is allowed.
    for (const [name, { usedMs }] of known) {
      if (totalBytes <= maxBytes && now() - usedMs <= maxAgeMs) return;
      await drop(name);
    }
  }

  const placeOf = (url: string) => {
    const normalised = normaliseProxyUrl(url);
    return isFetchableImageUrl(normalised) ? `${createHash('sha256').update(normalised).digest('hex')}.img` : undefined;
  };

  return {
    async get(url) {
      const name = placeOf(url);
      if (!name) return null;
      const path = join(dir, name);
      try {
        const { mtimeMs, size } = await stat(path);
        const isExpired = now() - mtimeMs > maxAgeMs;
        const text = isExpired ? '' : await readFile(path, 'utf8');
        if (!CACHED_DATA_URI.test(text)) {
          await drop(name);
          return null;
        }
        const used = new Date(now());
        // The file's time stands for its last use, and a later start sorts by it. The age limit
        // therefore counts from the last use, not from the fetch. If setting it fails, the picture
        // is still answered.
        await utimes(path, used, used).catch(() => {});
        await remember(name, { bytes: size, usedMs: now() });
        return text;
      } catch {
        return null;
      }
    },
    async put(url, dataUri) {
      const name = placeOf(url);
      if (!name || dataUri.length > maxBytes || !CACHED_DATA_URI.test(dataUri)) return;
      const path = join(dir, name);
      // Ends in `.tmp`, so a file left behind half written is never taken for an entry. The rename
      // puts the whole text in place at once.
      const unfinished = `${path}.${now()}.tmp`;
      try {
        // The folder may have been erased since.
        await mkdir(dir, { recursive: true, mode: 0o700 });
        await writeFile(unfinished, dataUri, { mode: 0o600 });
        const written = new Date(now());
        await utimes(unfinished, written, written);
        await rename(unfinished, path);
        // The pattern admits ASCII alone, so the length in characters is also the size in bytes.
        await prune(await remember(name, { bytes: dataUri.length, usedMs: now() }));
      } catch {
        await rm(unfinished, { force: true }).catch(() => {});
      }
    },
    async clear() {
      // Makes the next use list the folder again, which also corrects the sum.
      entries = undefined;
      try {
        await rm(dir, { recursive: true, force: true, maxRetries: 3 });
        return true;
      } catch (error) {
        console.warn('[tavren-mail][pictures] kept pictures stay on this device', error);
        return false;
      }
    },
  };
}

export async function fetchRemoteImageCached(
  url: string,
  deps: RemoteImageProxyDeps,
  cache: Pick<RemoteImageCache, 'get' | 'put'> | null,
): Promise<FetchRemoteImageResult> {
  // A cache that fails counts as one that holds nothing, and the network is asked.
  const cached = await cache?.get(url).catch(() => null);
  if (cached) return { ok: true, dataUri: cached };
  const fetched = await fetchRemoteImageAsDataUri(url, deps);
  // Failures are not kept, so the next opening tries again.
  if (fetched.ok) await cache?.put(url, fetched.dataUri).catch(() => {});
  return fetched;
}
