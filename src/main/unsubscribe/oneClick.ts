/** Tells a mailing list, after a click, that the user leaves it. Says yes only when the list's server did. */
import { lookup } from 'node:dns/promises';
import { isIP, type LookupFunction } from 'node:net';
import { IPC } from '../../../bridge/channels.ts';
import type { UnsubscribeOneClickResult } from '../../../bridge/remote.ts';
import { isFilledText } from '../../../bridge/values.ts';
import { ONE_CLICK_BODY } from '../../shared/unsubscribe.ts';
import type { Channels } from '../channels/channels.ts';
import { judgedLookup } from '../network/judgedLookup.ts';
import { isPrivateIp } from './publicAddress.ts';

/** Every address that the resolver knows. */
export type UnsubscribeLookup = (host: string) => Promise<string[]>;

/**
 * Redirects stay manual because postOneClick has to judge each new address before anything is sent
 * to it.
 */
export interface UnsubscribeRequest {
  method: 'POST';
  headers: Record<string, string>;
  body: string;
  redirect: 'manual';
  signal: AbortSignal;
}

export type UnsubscribeFetch = (
  url: string,
  request: UnsubscribeRequest,
) => Promise<{ status: number; headers: { get(name: string): string | null } }>;

export interface UnsubscribeDeps {
  fetch: UnsubscribeFetch;
  lookup: UnsubscribeLookup;
}

const ONE_CLICK_MAX_REDIRECTS = 3;
/**
 * Counts for one request, not for the whole way: four requests may take up to 40 seconds together,
 * without the lookups that judge each address.
 */
const ONE_CLICK_TIMEOUT_MS = 10_000;
const REDIRECTS = new Set([301, 302, 303, 307, 308]);

/**
 * Goes from what the text alone tells to what needs the resolver, so a malformed address costs no
 * lookup. The reasons are codes that postOneClick hands on as they are.
 */
export async function validateOneClickUrl(
  raw: string,
  resolve: UnsubscribeLookup,
): Promise<{ ok: true; url: URL } | { ok: false; reason: string }> {
  const refuse = (reason: string) => ({ ok: false, reason }) as const;
  const url = URL.parse(raw);
  if (!url) return refuse('bad_url');
  if (url.protocol !== 'https:') return refuse('not_https');
  if (url.username || url.password) return refuse('userinfo');
  // An IPv6 host keeps its brackets in a URL, and isIP knows it only without them: [::1] becomes
  // ::1.
  const host = url.hostname.replace(/^\[|\]$/g, '');
  if (!host) return refuse('bad_url');
  if (isIP(host)) return refuse(isPrivateIp(host) ? 'private_ip' : 'ip_literal');
  const addresses = await resolve(host).catch((): string[] => []);
  if (addresses.length === 0) return refuse('dns_failed');
  return addresses.some(isPrivateIp) ? refuse('private_ip') : { ok: true, url };
}

export async function postOneClick(
  rawUrl: string,
  { fetch, lookup: resolve }: UnsubscribeDeps,
): Promise<UnsubscribeOneClickResult> {
  let next = rawUrl;
  // Runs at most four times: the first request and three redirects. Each round judges its address
  // afresh, so a redirect to http or to a private host is refused like a first address.
  for (let followed = 0; followed <= ONE_CLICK_MAX_REDIRECTS; followed++) {
    const target = await validateOneClickUrl(next, resolve);
    if (!target.ok) return target;
    let answer: Awaited<ReturnType<UnsubscribeFetch>>;
    try {
      answer = await fetch(target.url.href, {
        method: 'POST',
        headers: { 'Content-Type': 'application/x-www-form-urlencoded' },
        body: ONE_CLICK_BODY,
        redirect: 'manual',
        signal: AbortSignal.timeout(ONE_CLICK_TIMEOUT_MS),
      });
    } catch {
      return { ok: false, reason: 'network' };
    }
    const { status, headers } = answer;
    if (status >= 200 && status < 300) return { ok: true, status };
    // A redirect without a Location, or with a blank one, is reported by its status, as is a code
    // outside the set such as 304.
    const location = REDIRECTS.has(status) ? headers.get('location')?.trim() : undefined;
    if (!location) return { ok: false, reason: `http_${status}` };
    const moved = URL.parse(location, target.url);
    if (!moved) return { ok: false, reason: 'bad_url' };
    next = moved.href;
  }
  return { ok: false, reason: 'too_many_redirects' };
}

/** Looks again at the moment of the connection: a name may have changed its answer since it was judged. */
export function guardedSocketLookup(resolve: UnsubscribeLookup): LookupFunction {
  const resolveWithFamily = async (host: string) =>
    (await resolve(host)).map((address) => ({ address, family: address.includes(':') ? 6 : 4 }));
  return judgedLookup(resolveWithFamily, (host, addresses) => {
    // One private address spoils the whole list, and an empty list is refused too.
    if (addresses.length > 0 && !addresses.some(({ address }) => isPrivateIp(address))) return addresses;
    const refusal = new Error(`refusing to connect: ${host} resolved to a non-public address`);
    throw Object.assign(refusal, { code: 'EPRIVATEADDR' });
  });
}

export function pinnedHttpsPost(resolve: UnsubscribeLookup): UnsubscribeFetch {
  return async (url, { method, headers, body, signal }) => {
    // Not before somebody clicks: every start would wait for it.
    const https = await import('node:https');
    return new Promise((answer, reject) => {
      const request = https.request(url, {
        method,
        headers: { ...headers, 'Content-Length': String(Buffer.byteLength(body)) },
        signal,
        lookup: guardedSocketLookup(resolve),
      });
      request.on('error', reject);
      // An answer that changes the protocol is neither a response nor an error.
      request.on('close', () => reject(new Error('the server answers in another protocol')));
      // Comes before close, whose reject then has no effect, because a promise settles once.
      request.on('response', (response) => {
        // Only status and headers count, but the body must still be drained, or it would hold the
        // connection.
        response.resume();
        // A connection that breaks within the body would otherwise raise an unhandled error event,
        // although the answer is already given.
        response.on('error', () => {});
        answer({
          status: response.statusCode ?? 0,
          headers: { get: (name) => [response.headers[name.toLowerCase()]].flat()[0] ?? null },
        });
      });
      request.end(body);
    });
  };
}

/**
 * Asks for all addresses, because a single one could hide a private one beside it.
 */
const systemLookup: UnsubscribeLookup = async (host) =>
  (await lookup(host, { all: true })).map(({ address }) => address);

/**
 * The same resolver judges the address and serves the socket, unless a fetch is passed in, which
 * then connects in its own way.
 */
export function registerUnsubscribeIpc(channels: Channels, deps: Partial<UnsubscribeDeps> = {}): void {
  const resolve = deps.lookup ?? systemLookup;
  const fetch = deps.fetch ?? pinnedHttpsPost(resolve);
  channels.handle(IPC.unsubscribeOneClickPost, (_event, url) =>
    postOneClick(isFilledText(url) ? url.trim() : '', { fetch, lookup: resolve }),
  );
}
