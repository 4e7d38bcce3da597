/**
 * Fetches from the Tavren cloud, and only over a connection whose certificates carry one of the pinned keys. That comes on
 * top of the system's own judgement, before the first byte of a request is written.
 */
import { checkServerIdentity, type ConnectionOptions, type DetailedPeerCertificate } from 'node:tls';
import { checkPins, isPinnedHost, type PinFailure, type PinSet, TAVREN_API_PIN_SET } from '../../engine/apiPins.ts';
import { keysOfChain } from './certificateKeys.ts';
import { type SecureMessage, sendSecurely } from './secureRequest.ts';

export type Fetch = (url: string | URL, init?: RequestInit) => Promise<Response>;

export interface PinnedFetchPorts {
  pinSet: PinSet;
  /** For every other host. */
  baseFetch: Fetch;
  report(failure: PinFailure): void;
  now?(): number;
  /** Leads a test to its own server. */
  tlsOptions?: ConnectionOptions;
}

/**
 * Hops count from 0, so five redirects are followed and the sixth is refused, after six requests
 * in all.
 */
export const MAX_REDIRECTS = 5;
/** All that a foreign host may learn of a request. A token can stand in a header of any name. */
const HARMLESS_HEADERS = ['accept', 'accept-language', 'range'];

export const logPinFailure = ({ host, verdict }: PinFailure) =>
  console.error(`[tavren-mail][pins] ${host}: ${verdict.reason}`);

/**
 * The overrides replace the defaults before them, while baseFetch comes last and stays the one
 * that was passed.
 */
export const createTavrenFetch = (baseFetch: Fetch, overrides: Partial<Omit<PinnedFetchPorts, 'baseFetch'>> = {}) =>
  createPinnedFetch({ pinSet: TAVREN_API_PIN_SET, report: logPinFailure, ...overrides, baseFetch });

export function createPinnedFetch(ports: PinnedFetchPorts): Fetch {
  const { pinSet, baseFetch, report, now = Date.now, tlsOptions } = ports;
  const isPinned = ({ hostname }: URL) => isPinnedHost(pinSet, hostname);

  // Undefined accepts the server. The name is compared here because a checkServerIdentity of one's
  // own replaces that of Node.js; without it a trusted certificate for another host would pass. A
  // mismatch that is not enforced is reported and still accepted.
  function judgeServer(host: string, certificate: DetailedPeerCertificate): Error | undefined {
    const fault = checkServerIdentity(host, certificate);
    if (fault) return fault;
    const verdict = checkPins(pinSet, host, keysOfChain(chainOf(certificate)), now());
    if (verdict.kind !== 'mismatch') return undefined;
    report({ host, verdict });
    return verdict.enforced ? new Error(verdict.reason) : undefined;
  }
  const sendPinned = (url: URL, message: SecureMessage) =>
    sendSecurely(url, message, {
      ...tlsOptions,
      // Stands after the spread, so that tlsOptions cannot put another judgement in its place.
      checkServerIdentity: (host, certificate) => judgeServer(host, certificate as DetailedPeerCertificate),
    });
  // Passes no body on, and asks for redirects by hand so that each one comes back to the loop
  // below and is judged there.
  const sendElsewhere = (url: URL, { method, headers, signal }: SecureMessage) =>
    baseFetch(url, { method, headers, signal: signal ?? null, redirect: 'manual' });

  return async (target, init = {}) => {
    let url = new URL(target);
    // Passed on untouched, so another host may be sent bodies that bodyBytes refuses, and
    // baseFetch handles its redirects itself.
    if (!isPinned(url)) return baseFetch(target, init);
    if (url.protocol !== 'https:') throw new TypeError(`pinned fetch: ${pinSet.host} is only reachable over https`);
    const { redirect = 'follow' } = init;
    let message: SecureMessage = {
      method: init.method?.toUpperCase() ?? 'GET',
      headers: new Headers(init.headers),
      body: bodyBytes(init.body),
      signal: init.signal ?? undefined,
    };
    for (let hop = 0; ; hop += 1) {
      const response = await (isPinned(url) ? sendPinned : sendElsewhere)(url, message);
      const location = response.headers.get('location');
      // A 3xx without a location, such as 304, is an ordinary answer.
      if (response.status < 300 || response.status > 399 || location === null || redirect === 'manual') return response;
      await response.body?.cancel();
      // Without its query, which may hold what no log should.
      const from = `redirect from ${url.origin}${url.pathname}`;
      if (redirect === 'error') throw new TypeError(`pinned fetch: ${from}`);
      if (hop === MAX_REDIRECTS) throw new TypeError('pinned fetch: too many redirects');

      url = new URL(location, url);
      if (isPinned(url)) url.protocol = 'https:';
      if (url.protocol !== 'https:') throw new TypeError(`pinned fetch: ${from} leads away from https`);
      message = afterRedirect(response.status, message);
      if (isPinned(url)) continue;
      // A body is still here after a 307 or 308, or after a 301 or 302 to a PUT. Even an empty
      // string counts, since it became a Buffer of length 0, which is truthy.
      if (message.body) throw new TypeError(`pinned fetch: ${from} leads what was sent to another host`);
      // What is dropped stays dropped, also when a later hop leads back to the pinned host.
      message = { ...message, headers: only(HARMLESS_HEADERS, message.headers) };
    }
  };
}

function afterRedirect(status: number, message: SecureMessage): SecureMessage {
  // A 303 turns any method into GET, a 301 or 302 just a POST; a PUT met with 302 goes out again
  // with its body.
  const becomesGet = status === 303 || (message.method === 'POST' && (status === 301 || status === 302));
  if (!becomesGet) return message;
  const headers = new Headers(message.headers);
  headers.delete('content-type');
  return { ...message, method: 'GET', headers, body: undefined };
}

/**
 * Iterating Headers gives names in lower case, so the names asked for must be in lower case as
 * well.
 */
const only = (names: readonly string[], headers: Headers) =>
  new Headers([...headers].filter(([name]) => names.includes(name)));

/** From the server's own certificate up; a root names itself as its issuer. */
function* chainOf(leaf: DetailedPeerCertificate): Iterable<Uint8Array> {
  const seen = new Set<DetailedPeerCertificate>();
  for (let each: DetailedPeerCertificate | undefined = leaf; each && !seen.has(each); each = each.issuerCertificate) {
    seen.add(each);
    yield each.raw;
  }
}

export function bodyBytes(body: unknown): Uint8Array | Blob | undefined {
  if (body === undefined || body === null) return undefined;
  if (body instanceof Blob) return body;
  if (typeof body === 'string') return Buffer.from(body);
  if (body instanceof URLSearchParams) return Buffer.from(body.toString());
  if (body instanceof ArrayBuffer) return new Uint8Array(body);
  // A view may cover part of a larger buffer, as small Buffers of Node.js do. Without offset and
  // length the bytes of its neighbours would be sent too.
  if (ArrayBuffer.isView(body)) return new Uint8Array(body.buffer, body.byteOffset, body.byteLength);
  throw new TypeError('pinned fetch: unsupported request body type (string, bytes or URLSearchParams only)');
}
