/** What downloads from an address have in common that somebody else has named: each step is judged, and so is the size. */

export interface DownloadStreamReader {
  read(): Promise<{ done: boolean; value?: Uint8Array | undefined }>;
  releaseLock(): void;
}

export interface DownloadBody {
  getReader(): DownloadStreamReader;
  cancel?(): unknown;
}

export interface DownloadResponse {
  ok: boolean;
  status: number;
  headers: { get(name: string): string | null };
  body: DownloadBody | null;
}

/**
 * Five redirects are followed, so at most six requests go out; a sixth redirect is refused.
 */
const MAX_REDIRECTS = 5;

/** The message is the reason. */
export class Refused extends Error {}

export function refuse(response: DownloadResponse, reason: string): never {
  discard(response);
  throw new Refused(reason);
}

export async function followRedirects(
  start: string,
  request: (url: string) => Promise<DownloadResponse>,
  mayFetch: (url: unknown) => url is string,
): Promise<DownloadResponse> {
  let url = start;
  for (let followed = 0; ; followed++) {
    const response = await request(url);
    if (response.status < 300 || response.status > 399) return response;
    // The body of a redirect is not read, so it is given up before the next request.
    discard(response);
    if (followed === MAX_REDIRECTS) throw new Refused('too_many_redirects');
    const location = response.headers.get('location')?.trim();
    // A relative location is resolved against the address just requested. A missing or unreadable
    // one becomes undefined, which is left to mayFetch to turn down.
    const next = location ? URL.parse(location, url)?.href : undefined;
    if (!mayFetch(next)) throw new Refused('blocked_redirect');
    url = next;
  }
}

/** What crosses the limit is not kept. `onData` hears of each piece. */
export async function readCapped(
  response: DownloadResponse,
  maxBytes: number,
  abort: AbortController,
  onData: () => void = () => {},
): Promise<Uint8Array> {
  // Without the header the value is NaN, which is never greater than the limit, so the count below
  // decides.
  if (Number(response.headers.get('content-length') ?? Number.NaN) > maxBytes) refuse(response, 'too_large');
  const reader = response.body?.getReader();
  const chunks: Uint8Array[] = [];
  let total = 0;
  try {
    for (let next = await reader?.read(); next && !next.done; next = await reader?.read()) {
      // Empty pieces are neither counted nor reported as progress.
      if (!next.value?.length) continue;
      onData();
      total += next.value.length;
      if (total > maxBytes) {
        // A body locked by its reader cannot be cancelled directly, so the transfer is ended
        // through the caller's controller.
        abort.abort();
        throw new Refused('too_large');
      }
      chunks.push(next.value);
    }
  } finally {
    reader?.releaseLock();
  }
  // A response without a body gives an empty result.
  return Buffer.concat(chunks);
}

function discard({ body }: DownloadResponse): void {
  try {
    // Cancelling may throw at once or reject later; neither may replace the reason for which the
    // response is dropped.
    void Promise.resolve(body?.cancel?.()).catch(() => {});
  } catch {
    // It ends with its connection.
  }
}
