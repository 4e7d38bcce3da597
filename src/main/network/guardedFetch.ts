/**
 * Requests to addresses that a message or the cloud has named. Whether a name may be reached is judged by the address to
 * which it resolves at the moment of the connection, so a name that changes its mind in between gains nothing.
 */
import { lookup } from 'node:dns';
import { Agent as HttpAgent, request as httpRequest, type IncomingMessage } from 'node:http';
import { Agent as HttpsAgent, request as httpsRequest } from 'node:https';
import type { LookupFunction } from 'node:net';
import { Readable } from 'node:stream';
import { isBlockedHost } from './blockedHosts.ts';
import type { DownloadBody, DownloadResponse } from './boundedDownload.ts';
import { judgedLookup, type ResolveHost } from './judgedLookup.ts';

export const resolveBySystem: ResolveHost = (host) =>
  new Promise((resolve, reject) =>
    lookup(host, { all: true }, (error, addresses) => (error ? reject(error) : resolve(addresses))),
  );

export const guardedLookup = (resolve: ResolveHost): LookupFunction =>
  judgedLookup(resolve, (host, addresses) => {
    const allowed = addresses.filter(({ address }) => !isBlockedHost(address));
    if (allowed.length === 0) throw new Error(`refusing to connect: ${host} is no public address`);
    return allowed;
  });

const CONNECTIONS_PER_HOST = 6;

/** Follows nobody by itself. */
export type GuardedFetch = (
  url: string,
  request: { headers: Record<string, string>; signal: AbortSignal },
) => Promise<DownloadResponse>;

export function createGuardedFetch(resolve: ResolveHost = resolveBySystem): GuardedFetch {
  const options = { keepAlive: true, maxSockets: CONNECTIONS_PER_HOST, lookup: guardedLookup(resolve) };
  const agents = { 'http:': new HttpAgent(options), 'https:': new HttpsAgent(options) };
  return (url, { headers, signal }) =>
    new Promise((answer, reject) => {
      const { protocol } = new URL(url);
      const isSecure = protocol === 'https:';
      const request = (isSecure ? httpsRequest : httpRequest)(url, {
        agent: agents[isSecure ? 'https:' : 'http:'],
        // Many servers refuse whoever does not say what it is.
        headers: { ...headers, 'User-Agent': 'Mozilla/5.0' },
        // A name and password in the address stay unsaid.
        auth: null,
        signal,
      });
      request.on('error', reject);
      // An answer that changes the protocol is neither a response nor an error.
      request.on('close', () => reject(new Error('the server answers in another protocol')));
      request.on('response', (response: IncomingMessage) => {
        const status = response.statusCode ?? 0;
        answer({
          ok: status >= 200 && status < 300,
          status,
          headers: { get: (name) => [response.headers[name.toLowerCase()]].flat()[0] ?? null },
          body: Readable.toWeb(response) as DownloadBody,
        });
      });
      request.end();
    });
}
