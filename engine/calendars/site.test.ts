/*
 * Checks how requests to a calendar's server end: by a named failure, by a limit on size or time,
 * with the login that was accepted, or at the target of a redirect. A local https server plays the
 * misbehaving side, with a listener set by the test. Only the redirect test replaces fetch
 * instead, so its example hosts are never contacted.
 */
import assert from 'node:assert/strict';
import type { RequestListener } from 'node:http';
import { afterAll, afterEach, beforeAll, test, vi } from 'vitest';
import { type SecureSite, startSecureSite } from '../../tools/secureSite.ts';
import { isStrangeAnswer } from '../server/failures.ts';
import { createCaldavSource } from './caldav.ts';
import { openSite, readWhole } from './site.ts';

let site: SecureSite;

beforeAll(async () => {
  site = await startSecureSite();
});
afterAll(() => site.close());
// If an assertion fails in the middle of the redirect test, its own restore is not reached, and
// later tests would get the replaced fetch.
afterEach(() => void vi.restoreAllMocks());

const saying =
  (status: number, text = '', headers: Record<string, string> = {}): RequestListener =>
  (_, response) =>
    void response.writeHead(status, headers).end(text);
const leadingTo = (location: string) => saying(302, '', { location });

test('each way in which a server fails has its name, and none of them tells a secret', async () => {
  // A server in trouble and an answer that makes no sense are both 'busy', so the last field tells
  // them apart. The circle ends as 'refused' because following stops after six requests: the first
  // and five redirects.
  const cases: [string, RequestListener, kind: string, isStrange?: boolean][] = [
    ['refuses the password', saying(401), 'auth_required'],
    ['gives no permission', saying(403), 'refused'],
    ['has nothing there', saying(404), 'not_found'],
    ['is asked too often', saying(429), 'throttled'],
    ['is in trouble', saying(503), 'busy'],
    ['is full', saying(507), 'full'],
    ['shows a login page', saying(200, '<!doctype html><title>Sign in</title><p>Hello'), 'busy', true],
    ['breaks off', saying(207, '<multistatus xmlns="DAV:"><response><href>/'), 'busy', true],
    ['says nothing', () => {}, 'offline'],
    ['falls silent', (_, response) => void response.writeHead(207).write('<multistatus xmlns="DAV:">'), 'offline'],
    ['hangs up', (request) => void request.socket.destroy(), 'offline'],
    ['leads to an open connection', leadingTo('http://localhost/dav/'), 'refused'],
    ['leads to somebody else', leadingTo('https://eve.test/dav/'), 'refused'],
    ['leads in a circle', leadingTo('/dav/'), 'refused'],
  ];
  for (const [name, listener, kind, isStrange = false] of cases) {
    site.listener = listener;
    const address = `${site.url}dav/secret-key/`;
    // Silence is normally borne for 15 seconds, so the cases that end as 'offline' get a shorter
    // patience.
    const patience = kind === 'offline' ? { patienceMs: 150 } : {};
    const source = createCaldavSource({ address, logins: ['alice'], password: 'pw1', ...patience });
    const failure: unknown = await source.list().catch((error: unknown) => error);
    assert.ok(failure instanceof Error);
    assert.deepEqual([(failure as { kind?: string }).kind, isStrangeAnswer(failure)], [kind, isStrange], name);
    // Messages may name the host, but not the user, the password, the path with its key or the
    // status.
    assert.doesNotMatch(failure.message, /alice|pw1|secret|dav|http|40\d/i, name);
  }

  const stranger = await startSecureSite({ isTrusted: false });
  await assert.rejects(openSite({ address: stranger.url }).ask(stranger.url), { kind: 'tls' });
  stranger.close();
  await assert.rejects(openSite({ address: stranger.url }).ask(stranger.url), { kind: 'offline' });
});

test('an answer without end is given up', async () => {
  site.listener = (_, response) => {
    // Each write waits for the one before, and the chain ends with the error that comes once the
    // reader hangs up. That happens with the first byte beyond 64 MiB.
    const more = () => response.write(Buffer.alloc(2 ** 20, 'x'), (error) => (error ? undefined : more()));
    more();
  };
  await assert.rejects(openSite({ address: site.url }).ask(site.url).then(readWhole), { kind: 'busy' });

  site.listener = (_, response) => {
    // A byte every 30 ms never breaks the patience of 100 ms for a single read. What ends it is
    // the limit for the whole answer, 4 × 100 ms plus 1 ms for each byte received, which is
    // reached after roughly 414 ms.
    const drip = setInterval(() => response.write('x'), 30);
    response.on('close', () => clearInterval(drip));
  };
  const impatient = openSite({ address: site.url, patienceMs: 100 });
  await assert.rejects(impatient.ask(site.url).then(readWhole), { kind: 'offline' });
});

test('a user name is only tried when the one before it was refused, and then no more', async () => {
  const tried: string[] = [];
  site.listener = ({ headers }, response) => {
    const [login] = atob(headers.authorization!.slice('Basic '.length)).split(':');
    tried.push(login!);
    response.writeHead(login === 'alice' ? 207 : 401).end('<multistatus xmlns="DAV:"/>');
  };
  const authorizations = ['alice@localhost', 'alice', 'al'].map((login) => `Basic ${btoa(`${login}:pw1`)}`);
  const { ask } = openSite({ address: site.url, authorizations });
  // The first round is refused once and then accepted as alice, so 'al' is never tried. The second
  // starts with alice at once, which makes three requests in all.
  for (let times = 0; times < 2; times++) await readWhole(await ask(site.url));
  assert.deepEqual(tried, ['alice@localhost', 'alice', 'alice']);
});

test('a redirect leads to another host of the same domain, and to no other domain', async () => {
  // Hosts are compared by their registrable domain, and ports do not count. Under co.uk and
  // github.io each name has an owner of its own, and IP addresses have no domain, so they must be
  // equal.
  const cases = [
    ['https://caldav.example.com/', 'https://p42.example.com/', true],
    ['https://example.com/', 'https://dav.example.com:8443/', true],
    ['https://caldav.example.com/', 'http://caldav.example.com/', false],
    ['https://example.co.uk/', 'https://other.co.uk/', false],
    ['https://alice.github.io/', 'https://eve.github.io/', false],
    ['https://192.168.0.7/', 'https://192.168.0.8/', false],
    ['https://example.com/', 'https://example.com.eve.test/', false],
  ] as const;
  for (const [from, to, isFollowed] of cases) {
    const fetched = vi
      .spyOn(globalThis, 'fetch')
      .mockImplementation(async (url) =>
        (url as URL).href === from
          ? new Response(null, { status: 301, headers: { location: to } })
          : new Response('there'),
      );
    const answer = await openSite({ address: from, authorizations: ['Basic x'] })
      .ask(from)
      .then(readWhole, () => '');
    // The number of calls proves that a refused target was not even asked: the check comes before
    // the request that would carry the password.
    assert.deepEqual([answer, fetched.mock.calls.length], isFollowed ? ['there', 2] : ['', 1], to);
    // Gives the next case a fresh spy, whose calls count from zero.
    vi.restoreAllMocks();
  }
});
