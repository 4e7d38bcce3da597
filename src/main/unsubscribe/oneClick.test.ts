/*
 * Follows the way out of a mailing list from the message headers down to the socket, without any
 * network. Names resolve through one small table of hosts, which serves both the judging before
 * each request and the second look at connection time. Requests go to a fake server that reads its
 * own answer from the address it is asked for, so a row of the table holds both what happens and
 * what must come of it.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { resolveUnsubscribe } from '../../shared/unsubscribe.ts';
import { guardedSocketLookup, postOneClick, type UnsubscribeFetch } from './oneClick.ts';
import { isPrivateIp } from './publicAddress.ts';

test('only a header that offers it leads out of a list', () => {
  const both = '<https://l.example/u>, text <mailto:leave@l.example>';
  // Odd case and spaces around the value must not matter. Without this header the https address is
  // passed over and the mailto one is taken.
  const post = ' list-unsubscribe=ONE-CLICK ';
  const found = (listUnsubscribe?: string | null, listUnsubscribePost?: string) =>
    Object.values(resolveUnsubscribe({ listUnsubscribe, listUnsubscribePost })).join(' ');
  assert.equal(found(both, post), 'https-oneclick https://l.example/u');
  assert.equal(found(both), 'mailto mailto:leave@l.example');
  assert.equal(found('<https://l.example/u>'), 'none');
  assert.equal(found('<http://l.example/u>', post), 'none');
  assert.equal(found(null, post), 'none');
});

test('public addresses are told from all others', () => {
  const open = '8.8.8.8 93.184.216.34 2606:4700::1111 2a00:1450:4001:82a::200e 2001:4860:4860::8888';
  const closed =
    '10.0.0.1 127.0.0.1 169.254.169.254 100.64.0.1 172.16.0.1 192.168.1.1 0.0.0.0 224.0.0.1 255.255.255.255 198.19.0.1 192.0.0.8 ' +
    ':: ::1 0:0:0:0:0:0:0:1 ::ffff:8.8.8.8 ::ffff:7f00:1 fc00::1 fe80::1 ff02::1 2001:db8::1 64:ff9b::a00:1 ::a00:1 ' +
    '2002:a00:1::1 2001:0:4136:e378::1 1234::1 4000::1 fe80::1%en0 gggg::1 2606:4700::1111::1 256.1.1.1 a.example';
  // Filtering for the misjudged ones makes a failure name the addresses that are wrong.
  assert.deepEqual(open.split(' ').filter(isPrivateIp), []);
  assert.deepEqual(
    closed.split(' ').filter((address) => !isPrivateIp(address)),
    [],
  );
});

const HOSTS: Record<string, string[]> = {
  'list.example': ['93.184.216.34', '2606:4700::1111'],
  'mixed.example': ['93.184.216.34', '10.0.0.1'],
  'inside.example': ['192.168.0.9'],
  'nobody.example': [],
};
const lookup = async (host: string) => HOSTS[host]!;

/**
 * The last column counts what reached the server: 0 means refused before any request, and 4 is the
 * first request plus the three redirects that are followed.
 */
const posts: [url: string, outcome: string | number, requests: number][] = [
  ['https://list.example/200', 200, 1],
  ['https://list.example/500', 'http_500', 1],
  ['https://list.example/303?to=https://list.example/204', 204, 2],
  ['https://list.example/302?to=https://inside.example/', 'private_ip', 1],
  ['https://list.example/307', 'http_307', 1],
  ['https://list.example/301?to=/301', 'too_many_redirects', 4],
  ['https://list.example/0', 'network', 1],
  ['http://list.example/200', 'not_https', 0],
  ['https://ada@list.example/200', 'userinfo', 0],
  ['https://mixed.example/200', 'private_ip', 0],
  ['https://nobody.example/200', 'dns_failed', 0],
  ['https://8.8.8.8/', 'ip_literal', 0],
  ['https://[::1]/', 'private_ip', 0],
  ['no address', 'bad_url', 0],
];
for (const [url, outcome, requests] of posts) {
  test(`a request to ${url} ends as ${outcome}`, async () => {
    const bodies: string[] = [];
    const fetch: UnsubscribeFetch = async (to, { method, body }) => {
      bodies.push(`${method} ${body}`);
      const { pathname, searchParams } = new URL(to);
      const status = Number(pathname.slice(1));
      if (status === 0) throw new Error('gone');
      // Path 301 points at itself with its own parameter again. Handing back the bare parameter
      // would end the loop at the second request, which has no target left, as http_301.
      const target = pathname === '/301' ? '/301?to=/301' : searchParams.get('to');
      return { status, headers: { get: (name) => (name === 'location' ? target : null) } };
    };
    const answer = await postOneClick(url, { fetch, lookup });
    assert.equal(answer.ok ? answer.status : answer.reason, outcome);
    // A redirect repeats method and body unchanged, even after a 303.
    assert.deepEqual(bodies, Array(requests).fill('POST List-Unsubscribe=One-Click'));
  });
}

test('a name that has changed its answer since is refused at the connection', async () => {
  const ask = (host: string) =>
    new Promise((done) =>
      guardedSocketLookup(lookup)(host, { all: true }, (error, addresses) => done(error?.code ?? addresses)),
    );
  assert.deepEqual(await ask('list.example'), [
    { address: '93.184.216.34', family: 4 },
    { address: '2606:4700::1111', family: 6 },
  ]);
  assert.equal(await ask('mixed.example'), 'EPRIVATEADDR');
});
