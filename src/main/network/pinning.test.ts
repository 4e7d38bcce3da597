/** What reaches a server, and what does not, when its certificates are not the ones that the program knows. */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { createServer, type Server } from 'node:https';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, test } from 'vitest';
import { checkPins, type PinFailure, type PinSet, TAVREN_API_PIN_SET } from '../../engine/apiPins.ts';
import { readCertificate, spkiSha256 } from './certificateKeys.ts';
import { createPinnedFetch, createTavrenFetch, type Fetch } from './pinnedFetch.ts';
import { BROWSER_DECIDES, installSessionPinning, REFUSED } from './sessionPinning.ts';

const HOST = 'cloud.example';
/**
 * Only the age of the pins is measured by this day. The certificates are made and checked by the
 * real clock.
 */
const TODAY = Date.parse('2027-01-01');
const folder = mkdtempSync(join(tmpdir(), 'pinning-'));
const file = (name: string) => readFileSync(join(folder, name), 'utf8');
const openssl = (...args: string[]) => execFileSync('openssl', args, { cwd: folder, stdio: 'pipe' });
const keyOf = (name: string) => spkiSha256(readCertificate(file(`${name}.pem`))!);

interface Heard {
  request: string;
  token: string | undefined;
  body: string;
}

let heard: Heard[];
let reports: PinFailure[];
const servers: Server[] = [];
/**
 * Keyed by the path as requested, query included. A path without an entry gets 'hello'.
 */
let answers: Record<string, (response: ServerResponse) => unknown>;

async function hear(request: IncomingMessage, response: ServerResponse): Promise<void> {
  let body = '';
  // The body is read to its end and recorded before the answer starts, so a test that holds a
  // response finds its request in heard.
  for await (const chunk of request) body += String(chunk);
  heard.push({ request: `${request.method} ${request.url}`, token: request.headers.authorization, body });
  const answer = answers[request.url!];
  if (answer) answer(response);
  else response.end('hello');
}

/**
 * Takes the chain as PEM, the leaf first and whatever is to be shown beside it after. Port 0 lets
 * the system choose a free port, which is returned.
 */
async function serve(chain: string): Promise<number> {
  const server = createServer({ key: file('leaf.key'), cert: chain }, (request, response) => {
    void hear(request, response);
  });
  servers.push(server);
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  return (server.address() as AddressInfo).port;
}

/** Two authorities of the same name. The leaf is the impostor's. */
beforeAll(() => {
  const request = ['req', '-newkey', 'rsa:2048', '-nodes'];
  for (const name of ['known', 'impostor']) {
    openssl(...request, '-x509', '-days', '30', '-subj', '/CN=Root', '-keyout', `${name}.key`, '-out', `${name}.pem`);
  }
  openssl(...request, '-subj', `/CN=${HOST}`, '-keyout', 'leaf.key', '-out', 'leaf.csr');
  // Without an authority key identifier the leaf tells its issuer by name alone, and both roots
  // bear that name. So the known root looks like the issuer until the signature is checked.
  writeFileSync(join(folder, 'names'), `subjectAltName=DNS:${HOST}\nauthorityKeyIdentifier=none\n`);
  const signed = ['x509', '-req', '-in', 'leaf.csr', '-days', '30', '-extfile', 'names'];
  openssl(...signed, '-CA', 'impostor.pem', '-CAkey', 'impostor.key', '-out', 'leaf.pem');
});
// The servers are not part of this: they run on until the end, while the records and answers they
// use start empty for each test.
beforeEach(() => {
  heard = [];
  reports = [];
  answers = {};
});
afterAll(() => {
  for (const server of servers) {
    // Open connections are cut first, since close by itself waits for them.
    server.closeAllConnections();
    server.close();
  }
  rmSync(folder, { recursive: true });
});

/**
 * By default the pins are enforced until nine months after TODAY. A date before TODAY makes them
 * old.
 */
const pinsOn = (spki: string, enforceUntil = '2027-10-01T00:00:00Z'): PinSet => ({
  host: HOST,
  owner: 'test',
  verifiedAt: '2027-01-01',
  enforceUntil,
  pins: [{ spkiSha256: spki, label: 'Root', source: 'test' }],
});

/**
 * The default for tests in which no request may leave the pinned host: a call fails the test.
 */
const refuseElsewhere: Fetch = async (url) => assert.fail(`nobody asked for ${String(url)}`);

/**
 * The authority named by trusted takes the place of the system's own, because sendSecurely does
 * not read those when ca is given. The impostor is the default, as it signed the leaf.
 */
const open = (pinSet: PinSet, { trusted = 'impostor', baseFetch = refuseElsewhere } = {}) =>
  createPinnedFetch({
    pinSet,
    baseFetch,
    report: (failure) => reports.push(failure),
    now: () => TODAY,
    tlsOptions: {
      ca: file(`${trusted}.pem`),
      // Leads every name to this computer, as cloud.example has no server. Node.js asks for a list
      // or for a single address, depending on how it connects, so both forms are answered.
      lookup: (_host, { all }, found) =>
        all ? found(null, [{ address: '127.0.0.1', family: 4 }]) : found(null, '127.0.0.1', 4),
    },
  });

test('a server with a pinned key gets the request whole, and its answer comes back whole', async () => {
  const port = await serve(file('leaf.pem'));
  const url = `https://${HOST}:${port}`;
  const fetchPinned = open(pinsOn(keyOf('impostor')));
  // Names http on the port of the https server. The request for /there can arrive only if the
  // redirect was lifted to https and kept its port.
  answers['/moved'] = (response) => response.writeHead(302, { location: `http://${HOST}:${port}/there` }).end();
  answers['/cookies'] = (response) => response.writeHead(200, { 'set-cookie': ['a=1', 'b=2'] }).end();
  answers['/none'] = (response) => response.writeHead(204).end();
  // A 101 brings no response event, so the call must fail when the socket closes instead of
  // waiting forever.
  answers['/odd'] = (response) => response.writeHead(101, { connection: 'upgrade', upgrade: 'x' }).end();

  const headers = { authorization: 'Bearer t' };
  // Three things change on the way: the method becomes upper case, the fragment stays behind, and
  // the ä travels as UTF-8.
  const posted = await fetchPinned(`${url}/a?b=1#c`, { method: 'post', headers, body: '{"ä":1}' });
  assert.deepEqual([posted.status, await posted.text()], [200, 'hello']);
  assert.equal(await (await fetchPinned(`${url}/moved`, { method: 'POST', headers, body: 'x' })).text(), 'hello');
  // 3000 pieces of 1000 characters make 3,000,000 bytes, which go out as a stream because the body
  // is a Blob.
  const long = new Blob(Array<string>(3000).fill('0123456789'.repeat(100)));
  assert.equal((await fetchPinned(`${url}/long`, { method: 'POST', body: long })).status, 200);
  assert.equal(heard.pop()!.body, await long.text());
  assert.equal((await fetchPinned(`${url}/cookies`)).headers.get('set-cookie'), 'a=1, b=2');
  assert.equal((await fetchPinned(`${url}/none`)).body, null);
  await assert.rejects(fetchPinned(`${url}/odd`), /another protocol/);
  assert.deepEqual(heard.slice(0, 3), [
    { request: 'POST /a?b=1', token: 'Bearer t', body: '{"ä":1}' },
    { request: 'POST /moved', token: 'Bearer t', body: 'x' },
    { request: 'GET /there', token: 'Bearer t', body: '' },
  ]);
  assert.deepEqual(reports, []);
});

test('another key ends the connection before a byte is sent; once the pins are old it is only reported', async () => {
  // The known root is public. Shown beside a foreign certificate it proves nothing.
  const port = await serve(file('leaf.pem') + file('known.pem'));
  const ask = (fetchPinned: Fetch) =>
    fetchPinned(`https://${HOST}:${port}/`, { headers: { authorization: 'Bearer t' } });
  // The impostor is trusted here and the name fits, so TLS alone would accept this server. The
  // refusal comes from the pins.
  await assert.rejects(ask(open(pinsOn(keyOf('known')))), /^Error: tls pin mismatch for cloud\.example: .*refused$/);
  // Neither does a pinned key make up for an authority that the system does not trust.
  await assert.rejects(ask(open(pinsOn(keyOf('leaf')), { trusted: 'known' })), /certificate|signature/);
  // Both servers were refused during the handshake, so neither call left a request. Just the first
  // is in reports: the second failed on trust, before the pins were looked at.
  assert.deepEqual(heard, []);
  assert.deepEqual(
    reports.map(({ host, verdict }) => [host, verdict.enforced]),
    [[HOST, true]],
  );

  // These pins ran out the day before TODAY. The mismatch is reported as before, now as the second
  // report, but the request goes through.
  assert.equal((await ask(open(pinsOn(keyOf('known'), '2026-12-31T00:00:00Z')))).status, 200);
  assert.match(reports[1]!.verdict.reason, /EXPIRED 2026-12-31T00:00:00Z, report-only$/);
});

test('a redirect takes neither token nor body elsewhere, and never to an open line', async () => {
  const port = await serve(file('leaf.pem'));
  const asked: { url: string; headers: object; init: RequestInit }[] = [];
  const fetchPinned = open(pinsOn(keyOf('impostor')), {
    async baseFetch(url, init = {}) {
      asked.push({ url: String(url), headers: Object.fromEntries(new Headers(init.headers)), init });
      // An address with 'hop' in it leads on to an open line, which tests a redirect given by the
      // foreign host itself.
      return String(url).includes('hop')
        ? new Response(null, { status: 302, headers: { location: 'http://files.example/' } })
        : new Response('file');
    },
  });
  // The default is 307 because it keeps method and body, so a POST carries its body up to the
  // point where it must be stopped.
  const lead = (location: string, status = 307) => {
    answers['/'] = (response) => response.writeHead(status, { location }).end();
  };
  const headers = { authorization: 'Bearer t', 'x-surface': 'secret', accept: 'image/png' };
  const ask = (init: RequestInit = {}) => fetchPinned(`https://${HOST}:${port}/`, { headers, ...init });

  lead('https://files.example/a');
  assert.equal(await (await ask()).text(), 'file');
  // The token and x-surface are gone; accept is on the list of harmless headers and passes.
  assert.deepEqual([asked[0]!.url, asked[0]!.headers], ['https://files.example/a', { accept: 'image/png' }]);
  await assert.rejects(ask({ method: 'POST', body: 'private' }), /leads what was sent to another host/);
  assert.equal(await (await ask({ redirect: 'manual' })).text(), '');
  await assert.rejects(ask({ redirect: 'error' }), /redirect from https:\/\/cloud\.example/);
  lead('http://files.example/a');
  await assert.rejects(ask(), /leads away from https/);
  // The first hop is over https and is made; its answer then names http, and the second is
  // refused.
  lead('https://files.example/hop');
  await assert.rejects(ask(), /leads away from https/);
  // Leads to itself on the pinned host, so nothing but the count of hops can end it.
  lead('/');
  await assert.rejects(ask(), /too many redirects/);
  // One call for /a and one for /hop. The POST, the two other redirect modes and the http target
  // were stopped before baseFetch was asked.
  assert.equal(asked.length, 2);
});

test('only the pinned host is held to the pins, never over an open line, and a call can be given up', async () => {
  // FormData is a body that bodyBytes does not take. It shows which way a call went: the foreign
  // host gets it as it is, the pinned one throws.
  const init = { method: 'POST', body: new FormData() };
  const asked: unknown[] = [];
  const fetchTavren = createTavrenFetch(async (...call) => {
    asked.push(call);
    return new Response('there');
  });
  assert.equal(await (await fetchTavren('http://else.example/', init)).text(), 'there');
  const { host } = TAVREN_API_PIN_SET;
  await assert.rejects(fetchTavren(`http://${host}/`), {
    message: `pinned fetch: ${host} is only reachable over https`,
  });
  await assert.rejects(fetchTavren(`https://${host}/`, init), /unsupported request body type/);
  // A signal that is already aborted ends the call before a connection is opened, so this needs no
  // server.
  await assert.rejects(fetchTavren(`https://${host}/`, { signal: AbortSignal.abort() }), { name: 'AbortError' });
  assert.deepEqual(asked, [['http://else.example/', init]]);

  const port = await serve(file('leaf.pem'));
  // Written but not ended, so the body stays open and reading it could not finish by itself.
  answers['/endless'] = (response) => response.write('first');
  const given = new AbortController();
  const response = await open(pinsOn(keyOf('impostor')))(`https://${HOST}:${port}/endless`, { signal: given.signal });
  // Reading starts before the abort, after the headers have come: giving up must also break a body
  // that is under way.
  const reading = response.text();
  given.abort(new Error('enough'));
  await assert.rejects(reading, /enough/);
});

test('the list of pins knows its host in every spelling, and no other', () => {
  const { host, pins } = TAVREN_API_PIN_SET;
  const check = (name: string, ...keys: string[]) => checkPins(TAVREN_API_PIN_SET, name, keys, TODAY).kind;
  // No key is shown, so a host that is recognised gives 'mismatch' and one that is not gives
  // 'unpinned'. Capitals and a final dot must not change that.
  assert.equal(check(`${host.toUpperCase()}.`), 'mismatch');
  // One pinned key is enough, even beside a key that is unknown.
  assert.equal(check(host, 'other', pins[8]!.spkiSha256), 'match');
  // Cuts off the first label, as a.b.c becomes b.c: the parent domain is not held to the pins.
  assert.equal(check(host.replace(/^\w+\./, '')), 'unpinned');
  // Compared as decoded bytes, so two spellings of one key in base64 would not pass for two pins.
  assert.equal(new Set(pins.map(({ spkiSha256 }) => Buffer.from(spkiSha256, 'base64').toString('hex'))).size, 9);
});

test('sessions of windows, also later ones, can only refuse what the browser believes', () => {
  // Holds one function for each time a session was given its proc; it plays the browser and
  // returns the verdict.
  const pinned: ((hostname: string, root: string, result?: string) => number)[] = [];
  const session = {
    verifyCertificates(proc: Parameters<Parameters<typeof later>[0]['verifyCertificates']>[0]) {
      pinned.push((hostname, root, verificationResult = 'net::OK') => {
        // Zero is neither of the two answers, so a proc that stayed silent would be noticed.
        let verdict = 0;
        const certificate = { data: file('leaf.pem'), issuerCert: { data: file(`${root}.pem`) } };
        proc({ hostname, certificate, verificationResult }, (said) => (verdict = said));
        return verdict;
      });
    },
  };
  // Does nothing until installSessionPinning hands its listener to onSession; calling it then
  // stands for a new session.
  let later: Parameters<NonNullable<Parameters<typeof installSessionPinning>[0]['app']>['onSession']>[0] = () => {};
  const ports = {
    pinSet: pinsOn(keyOf('impostor')),
    report: (failure: PinFailure) => reports.push(failure),
    now: () => TODAY,
  };
  const app = { onSession: (listener: typeof later) => void (later = listener) };
  // Answers 1 because only existing sessions are counted. The call of later below adds the second
  // entry to pinned.
  assert.equal(installSessionPinning({ app, existing: () => [session], ...ports }), 1);
  later(session);
  for (const ask of pinned) {
    // In order: the pinned root, a wrong root, a wrong root for a host without pins, and a
    // certificate that the browser itself refuses. The last is left to the browser, whose refusal
    // stands.
    assert.deepEqual(
      [ask(HOST, 'impostor'), ask(HOST, 'known'), ask('else.example', 'known'), ask(HOST, 'known', 'net::ERR_EXPIRED')],
      [BROWSER_DECIDES, REFUSED, BROWSER_DECIDES, BROWSER_DECIDES],
    );
  }
  // One mismatch for each of the two sessions; the certificate that the browser refused is not
  // reported.
  assert.equal(reports.length, 2);
});
