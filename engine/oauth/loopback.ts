/**
 * Waits on this computer for the browser to come back from a provider. Any program here can call; only who brings the word
 * that the provider was given is heard. The page that the browser ends on repeats nothing of its address.
 */
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';

/** A page that was opened twice comes back twice. */
const LINGER_MS = 60_000;

const HEADERS = {
  'content-type': 'text/html; charset=utf-8',
  'cache-control': 'no-store',
  'content-security-policy': "default-src 'none'; style-src 'unsafe-inline'",
  'referrer-policy': 'no-referrer',
  'x-content-type-options': 'nosniff',
  connection: 'close',
};

const pageOf = (title: string, words: string) => `<!doctype html>
<html lang="en">
<meta name="viewport" content="width=device-width">
<title>${title}</title>
<style>
:root { color-scheme: light dark }
body { display: grid; place-content: center; min-height: 90vh; margin: 0 24px; font: 16px/1.5 system-ui, sans-serif; text-align: center }
h1 { font-size: 20px; margin: 0 0 8px }
p { margin: 0 }
</style>
<h1>${title}</h1>
<p>${words}</p>
`;

const DONE = pageOf('Back to Tavren Mail', 'You can close this page. Tavren Mail goes on by itself.');
const DECLINED = pageOf('Nothing was connected', 'You can close this page and return to Tavren Mail.');
const OVER = pageOf(
  'Nothing was connected',
  'This sign-in is over. Go on in the page that Tavren Mail opened after it, or begin again there.',
);
const NOTHING = pageOf('Nothing here', 'This page belongs to a sign-in that is over.');

export interface Loopback {
  port: number;
  /** The address with which the browser came back. */
  returned: Promise<URL>;
  /** Nothing is heard any more. */
  close(): void;
}

export async function openLoopback(state: string): Promise<Loopback> {
  const { promise: returned, resolve } = Promise.withResolvers<URL>();
  let isHeard = false;
  let isClosed = false;
  const server = createServer((request, response) => {
    const url = URL.parse(request.url ?? '', 'http://127.0.0.1');
    const isOurs = request.method === 'GET' && url?.pathname === '/' && url.searchParams.get('state') === state;
    if (!url || !isOurs) return answer(response, 404, NOTHING);
    isHeard ||= !isClosed;
    answer(response, 200, !isHeard ? OVER : url.searchParams.has('error') ? DECLINED : DONE);
    resolve(url);
  });
  await new Promise<void>((done, fail) => {
    server.once('error', fail);
    server.listen(0, '127.0.0.1', done);
  });
  return {
    port: (server.address() as AddressInfo).port,
    returned,
    close() {
      isClosed = true;
      server.unref();
      setTimeout(() => server.close(), LINGER_MS).unref();
    },
  };
}

function answer(response: ServerResponse, status: number, page: string): void {
  response.writeHead(status, HEADERS).end(page);
}
