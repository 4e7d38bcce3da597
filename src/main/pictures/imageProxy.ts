/** Fetches one picture that a message names, for a page that has no network, and hands it over as data. */
import type { FetchRemoteImageResult } from '../../../bridge/remote.ts';
import { isUntypedBinary, safeImageMime, sniffRasterMime } from '../../data/render/rasterType.ts';
import { followRedirects, readCapped, refuse, Refused, type DownloadResponse } from '../network/boundedDownload.ts';
import { isFetchableImageUrl, normaliseProxyUrl } from './pictureAddresses.ts';

/** What every request has in common: it says nothing about the user, and follows nobody by itself. */
const REQUEST = {
  redirect: 'manual',
  credentials: 'omit',
  referrerPolicy: 'no-referrer',
  headers: { Accept: 'image/*' },
} as const;

export type ProxyRequest = typeof REQUEST & { signal: AbortSignal };
/**
 * Must heed the signal: the time limit works through it alone.
 */
export type ProxyFetch = (url: string, request: ProxyRequest) => Promise<DownloadResponse>;

export interface RemoteImageProxyDeps {
  fetch: ProxyFetch;
  /**
   * Counts the bytes of the picture itself. Base64 makes four characters of three bytes, so 10 MiB
   * become a text of about 13.3 MiB.
   */
  maxBytes?: number;
  timeoutMs?: number;
}

export const DEFAULT_MAX_BYTES = 10 * 1024 * 1024;
export const DEFAULT_TIMEOUT_MS = 20_000;

/** Never throws. */
export async function fetchRemoteImageAsDataUri(
  rawUrl: string,
  { fetch, maxBytes = DEFAULT_MAX_BYTES, timeoutMs = DEFAULT_TIMEOUT_MS }: RemoteImageProxyDeps,
): Promise<FetchRemoteImageResult> {
  const url = normaliseProxyUrl(rawUrl);
  if (!isFetchableImageUrl(url)) return { ok: false, reason: 'bad_url' };
  const abort = new AbortController();
  // Set by the timer alone. `readPicture` is handed the same controller, so an aborted signal by
  // itself would not prove that time ran out.
  let isLate = false;
  const timer = setTimeout(() => {
    isLate = true;
    abort.abort();
  }, timeoutMs);
  try {
    const request = (next: string) => fetch(next, { ...REQUEST, signal: abort.signal });
    // `REQUEST` leaves redirects to this call, which gets the test that the first address had to
    // pass.
    const response = await followRedirects(url, request, isFetchableImageUrl);
    const { mime, bytes } = await readPicture(response, maxBytes, abort);
    return { ok: true, dataUri: `data:${mime};base64,${Buffer.from(bytes).toString('base64')}` };
  } catch (error) {
    // What was refused on purpose carries its reason as the message. Every other error becomes one
    // of two general reasons.
    if (error instanceof Refused) return { ok: false, reason: error.message };
    return { ok: false, reason: isLate ? 'timeout' : 'network' };
  } finally {
    // Cleared only here, so one limit spans all redirects and the reading of the body.
    clearTimeout(timer);
  }
}

async function readPicture(response: DownloadResponse, maxBytes: number, abort: AbortController) {
  // Status and type are judged before the body is read, so a page or a missing picture costs no
  // download.
  if (!response.ok) refuse(response, `http_${response.status}`);
  const contentType = response.headers.get('content-type');
  // Null means that the server named no real type, and the bytes decide below:
  // `application/octet-stream` with the bytes of a PNG becomes `image/png`, with `<html>` it ends
  // as `not_image`.
  const declared = isUntypedBinary(contentType)
    ? null
    : (safeImageMime(contentType ?? '') ?? refuse(response, 'not_image'));
  const bytes = await readCapped(response, maxBytes, abort);
  if (bytes.length === 0) throw new Refused('empty');
  const mime = declared ?? sniffRasterMime(bytes);
  if (!mime) throw new Refused('not_image');
  return { mime, bytes };
}
