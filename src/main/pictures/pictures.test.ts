/*
 * Runs the fetching of pictures against a local HTTP server and the disk cache against a temporary
 * folder. The server looks up each path in `answers` and notes it in `asked`, so a test can tell
 * both how a fetch ended and how many requests it took. Tests share that list and empty it before
 * they count. `throughServer` leads made-up public names to the local server, while the cache test
 * moves its own clock by hand.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, readdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { createServer, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, test } from 'vitest';
import { isBlockedHost } from '../network/blockedHosts.ts';
import { createGuardedFetch } from '../network/guardedFetch.ts';
import { createDiskRemoteImageCache, fetchRemoteImageCached } from './imageCache.ts';
import { fetchRemoteImageAsDataUri, type ProxyFetch } from './imageProxy.ts';
import { isFetchableImageUrl } from './pictureAddresses.ts';

/**
 * Enough for the signature check in the `/untyped` case; nothing here decodes the picture.
 */
const PNG = Buffer.from('89504e470d0a1a0a0000', 'hex');
const PICTURE = `data:image/png;base64,${PNG.toString('base64')}`;

test('this computer and its network are out of reach, however they are written', () => {
  const refused =
    'localhost app.localhost printer.local 127.0.0.1 0.0.0.0 10.0.0.5 169.254.169.254 172.31.0.1 192.168.1.1 ::1 :: ' +
    'fe80::1 fd12:3456::1 ::ffff:10.0.0.1 [::ffff:7f00:1] ::ffff:a9fe:a9fe';
  // Neighbours of what is refused: 172.15 and 172.32 lie just outside the private range 172.16 to
  // 172.31, and the last two are names that merely begin like private IPv6 addresses.
  const allowed = '8.8.8.8 172.15.0.1 172.32.0.1 2606:4700::1 ::ffff:8.8.8.8 fcbank.example fd.example';
  // Filtering for the wrong ones makes a failure name the hosts concerned.
  assert.deepEqual(
    refused.split(' ').filter((host) => !isBlockedHost(host)),
    [],
  );
  assert.deepEqual(allowed.split(' ').filter(isBlockedHost), []);
  const urls = ['http://2130706433/', 'https://[::ffff:127.0.0.1]/', 'ftp://a.example/', 'data:image/png,x', 'x', ''];
  assert.deepEqual(urls.filter(isFetchableImageUrl), []);
});

interface Answer {
  status?: number;
  headers?: Record<string, string>;
  body?: Buffer | string;
  /** Never answers. */
  isSilent?: boolean;
}

/**
 * Keyed by path. A path that is asked for must stand here, since the server takes its answer apart
 * unchecked.
 */
const answers: Record<string, Answer> = {
  '/other-protocol': { status: 101, headers: { connection: 'upgrade', upgrade: 'x' } },
  '/ok': { headers: { 'content-type': 'image/png; charset=binary' }, body: PNG },
  '/untyped': { headers: { 'content-type': 'application/octet-stream' }, body: PNG },
  '/untyped-page': { headers: { 'content-type': 'application/octet-stream' }, body: '<html>' },
  '/drawing': { headers: { 'content-type': 'image/svg+xml' }, body: '<svg/>' },
  '/page': { headers: { 'content-type': 'text/html' }, body: PNG },
  '/empty': { headers: { 'content-type': 'image/png' }, body: '' },
  '/gone': { status: 404, body: 'x' },
  '/large': { headers: { 'content-type': 'image/png' }, body: Buffer.alloc(5000) },
  '/moved': { status: 302, headers: { location: '/ok' } },
  '/inside': { status: 302, headers: { location: 'http://127.0.0.1:8080/' } },
  '/file': { status: 301, headers: { location: 'file:///etc/passwd' } },
  '/for-ever': { status: 302, headers: { location: '/for-ever' } },
  '/silent': { isSilent: true },
};

let server: Server;
let port: number;
const asked: string[] = [];
let lastHeaders: Record<string, unknown> = {};

beforeAll(async () => {
  server = createServer((request, response: ServerResponse) => {
    asked.push(request.url!);
    lastHeaders = request.headers;
    // Without a status the answer is a 200.
    const { status = 200, headers, body, isSilent } = answers[request.url!]!;
    if (isSilent) return;
    response.writeHead(status, headers);
    response.end(body);
  });
  // Port 0 lets the system choose a free one, which is read back below.
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  ({ port } = server.address() as AddressInfo);
});
afterAll(() => {
  // `close` alone would wait for connections that are still open.
  server.closeAllConnections();
  server.close();
});

/** The server stands for a public one: its name is judged, its address is let through. */
const throughServer: ProxyFetch = (url, request) => {
  // Only the path is kept. A redirect wrongly followed to another host would thus also arrive at
  // this server and show in `asked`.
  const { pathname } = new URL(url);
  return createGuardedFetch(async () => [{ address: '127.0.0.1', family: 4 }])(
    `http://127.0.0.1:${port}${pathname}`,
    request,
  );
};
const fetched = (path: string) =>
  fetchRemoteImageAsDataUri(`//pictures.example${path}`, { fetch: throughServer, maxBytes: 4096, timeoutMs: 300 });

/**
 * The count tells where a fetch stopped: a blocked redirect costs one request because its target
 * is never asked, and `/for-ever` costs six, the first and five redirects. `/large` has 5000 bytes
 * against the 4096 allowed.
 */
const outcomes: [path: string, outcome: string, requests: number][] = [
  ['/ok', PICTURE, 1],
  ['/untyped', PICTURE, 1],
  ['/untyped-page', 'not_image', 1],
  ['/drawing', 'not_image', 1],
  ['/page', 'not_image', 1],
  ['/empty', 'empty', 1],
  ['/gone', 'http_404', 1],
  ['/large', 'too_large', 1],
  ['/moved', PICTURE, 2],
  ['/inside', 'blocked_redirect', 1],
  ['/file', 'blocked_redirect', 1],
  ['/for-ever', 'too_many_redirects', 6],
  ['/silent', 'timeout', 1],
  ['/other-protocol', 'network', 1],
];
for (const [path, outcome, requests] of outcomes) {
  test(`${path} ends as ${outcome.slice(0, 22)}`, async () => {
    // Emptied in place, as the server holds on to this very array.
    asked.length = 0;
    const answer = await fetched(path);
    assert.deepEqual([answer.ok ? answer.dataUri : answer.reason, asked.length], [outcome, requests]);
    // Checks the request that arrived last, so for `/moved` the one after the redirect.
    assert.deepEqual(
      Object.keys(lastHeaders).filter((name) => /cookie|authorization|referer/.test(name)),
      [],
    );
    assert.equal(lastHeaders['accept'], 'image/*');
  });
}

test('a public name that resolves to this network is refused when it is connected to', async () => {
  for (const address of ['127.0.0.1', '192.168.1.9', 'fd00::1']) {
    // The resolver is replaced, so the name looks public and only the address found for it is
    // private.
    const fetch = createGuardedFetch(async () => [{ address, family: address.includes(':') ? 6 : 4 }]);
    asked.length = 0;
    const answer = await fetchRemoteImageAsDataUri(`http://rebind.example:${port}/ok`, { fetch });
    assert.deepEqual([answer, asked], [{ ok: false, reason: 'network' }, []]);
  }
});

test('pictures are kept within their room and time, the least used go first, and nothing else is touched', async () => {
  const dir = mkdtempSync(join(tmpdir(), 'pictures-'));
  try {
    writeFileSync(join(dir, 'left.tmp'), 'x');
    // The cache stamps its files by this clock too, so their ages come out right although the date
    // is far from the real one.
    let now = Date.UTC(2030, 0, 1);
    const open = () =>
      createDiskRemoteImageCache({ dir, maxBytes: PICTURE.length * 2, maxAgeMs: 1000, now: () => now });
    const cache = open();
    const url = (name: string) => `https://a.example/${name}`;
    for (const name of ['a', 'b']) {
      await cache.put(url(name), PICTURE);
      // Different times give the entries a clear order of use.
      now += 10;
    }
    // Reading `a` makes `b` the least recently used, so `b` has to go when `c` needs room.
    assert.equal(await cache.get(url('a')), PICTURE);
    now += 10;
    await cache.put(url('c'), PICTURE);
    assert.deepEqual(await Promise.all(['a', 'b', 'c'].map((name) => cache.get(url(name)))), [PICTURE, null, PICTURE]);
    // Neither a refused address nor a text that is no picture leaves a file: the three are
    // `left.tmp`, `a` and `c`.
    await cache.put('http://127.0.0.1/x', PICTURE);
    await cache.put(url('d'), 'data:text/html;base64,AAAA');
    assert.equal(readdirSync(dir).length, 3);

    // A later start finds them, judges their age and what is in them.
    const [first, second] = readdirSync(dir).filter((name) => name.endsWith('.img'));
    writeFileSync(join(dir, first!), 'https://a.example/x');
    // 5000 ms old against the 1000 allowed, while the other file is young but holds no picture.
    utimesSync(join(dir, second!), new Date(now - 5000), new Date(now - 5000));
    const later = open();
    assert.deepEqual(await Promise.all(['a', 'c'].map((name) => later.get(url(name)))), [null, null]);
    // `get` has erased both files, not merely passed over them.
    assert.deepEqual(readdirSync(dir), ['left.tmp']);

    const asks = { fetch: throughServer };
    asked.length = 0;
    // One after the other, so the second finds what the first has kept.
    for (let time = 0; time < 2; time++) await fetchRemoteImageCached('https://a.example/ok', asks, later);
    assert.deepEqual(asked, ['/ok']);
    await later.clear();
    assert.equal(existsSync(dir), false);
    await later.put(url('a'), PICTURE);
    // A single file means that the folder was made again and no unfinished one stayed behind.
    assert.deepEqual([await later.get(url('a')), readdirSync(dir).length], [PICTURE, 1]);
  } finally {
    rmSync(dir, { recursive: true, force: true });
  }
});
