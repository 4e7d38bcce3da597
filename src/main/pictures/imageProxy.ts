/** Fetches one picture that a message names, for a page that has no network, and hands it over as data. */
import type { FetchRemoteImageResult } from '../../../bridge/remote.ts';
import { isFetchableImageUrl, normaliseProxyUrl } from './blockedHosts.ts';
import { isUntypedBinary, safeImageMime, sniffRasterMime } from '../../data/render/rasterType.ts';

export interface ProxyStreamReader {
  read(): Promise<{ done: boolean; value?: Uint8Array | undefined }>;
  releaseLock(): void;
}

export interface ProxyBody {
  getReader(): ProxyStreamReader;
  cancel?(): unknown;
}

export interface ProxyResponse {
  ok: boolean;
  status: number;
  headers: { get(name: string): string | null };
  body: ProxyBody | null;
}

/** What every request has in common: it says nothing about the user, and follows nobody by itself. */
const REQUEST = {
  redirect: 'manual',
  credentials: 'omit',
  referrerPolicy: 'no-referrer',
  headers: { Accept: 'image/*' },
} as const;

export type ProxyRequest = typeof REQUEST & { signal: AbortSignal };
export type ProxyFetch = (url: string, request: ProxyRequest) => Promise<ProxyResponse>;

export interface RemoteImageProxyDeps {
  fetch: ProxyFetch;
  maxBytes?: number;
  timeoutMs?: number;
}

export const DEFAULT_MAX_BYTES = 10 * 1024 * 1024;
export const DEFAULT_TIMEOUT_MS = 20_000;
const MAX_REDIRECTS = 5;

class Refused extends Error {}

/** Never throws. */
export async function fetchRemoteImageAsDataUri(
  rawUrl: string,
  { fetch, maxBytes = DEFAULT_MAX_BYTES, timeoutMs = DEFAULT_TIMEOUT_MS }: RemoteImageProxyDeps,
): Promise<FetchRemoteImageResult> {
  const url = normaliseProxyUrl(rawUrl);
  if (!isFetchableImageUrl(url)) return { ok: false, reason: 'bad_url' };
  const abort = new AbortController();
  let isLate = false;
  const timer = setTimeout(() => {
    isLate = true;
    abort.abort();
  }, timeoutMs);
  try {
    const response = await followRedirects(url, (next) => fetch(next, { ...REQUEST, signal: abort.signal }));
    const { mime, bytes } = await readPicture(response, maxBytes, abort);
    return { ok: true, dataUri: `data:${mime};base64,${Buffer.from(bytes).toString('base64')}` };
  } catch (error) {
    if (error instanceof Refused) return { ok: false, reason: error.message };
    return { ok: false, reason: isLate ? 'timeout' : 'network' };
  } finally {
    clearTimeout(timer);
  }
}

async function followRedirects(start: string, request: (url: string) => Promise<ProxyResponse>) {
  let url = start;
  for (let followed = 0; ; followed++) {
    const response = await request(url);
    if (response.status < 300 || response.status > 399) return response;
    discard(response);
    if (followed === MAX_REDIRECTS) throw new Refused('too_many_redirects');
    const location = response.headers.get('location')?.trim();
    const next = location ? URL.parse(location, url)?.href : undefined;
    if (!isFetchableImageUrl(next)) throw new Refused('blocked_redirect');
    url = next;
  }
}

async function readPicture(response: ProxyResponse, maxBytes: number, abort: AbortController) {
  const refuse = (reason: string): never => {
    discard(response);
    throw new Refused(reason);
  };
  if (!response.ok) refuse(`http_${response.status}`);
  const contentType = response.headers.get('content-type');
  const declared = isUntypedBinary(contentType) ? null : (safeImageMime(contentType ?? '') ?? refuse('not_image'));
  if (Number(response.headers.get('content-length') ?? Number.NaN) > maxBytes) refuse('too_large');
  const bytes = await readBodyCapped(response.body, maxBytes, abort);
  if (bytes.length === 0) throw new Refused('empty');
  const mime = declared ?? sniffRasterMime(bytes);
  if (!mime) throw new Refused('not_image');
  return { mime, bytes };
}

/** What crosses the limit is not kept. */
async function readBodyCapped(body: ProxyBody | null, maxBytes: number, abort: AbortController): Promise<Uint8Array> {
  const reader = body?.getReader();
  const chunks: Uint8Array[] = [];
  let total = 0;
  try {
    for (let next = await reader?.read(); next && !next.done; next = await reader?.read()) {
      if (!next.value?.length) continue;
      total += next.value.length;
      if (total > maxBytes) {
        abort.abort();
        throw new Refused('too_large');
      }
      chunks.push(next.value);
    }
  } finally {
    reader?.releaseLock();
  }
  return Buffer.concat(chunks);
}

function discard({ body }: ProxyResponse): void {
  try {
    void Promise.resolve(body?.cancel?.()).catch(() => {});
  } catch {
    // It ends with its connection.
  }
}
