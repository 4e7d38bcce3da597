/*
 * Runs the connection through the cloud against canned answers, and compares both the result and
 * the order of requests and page openings. One table covers Google, where a page is opened, and
 * Proton, where an alias and steps come back. A second test holds the check of sign-in addresses
 * against good and bad ones.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { ConnectableProvider } from '../../../../bridge/accounts.ts';
import { isSafeAuthorizeUrl } from './authorizeUrl.ts';
import { connectProvider, type PlatformAnswer } from './cloudConnect.ts';

const GOOGLE = 'https://accounts.google.com/o/oauth2/auth?x=1';
const GET = 'GET /api/v1/providers/google/authorize?redirect_after=%2Fsettings';
const POST = 'POST /api/v1/providers/proton/connect';
const gives = (data: unknown): PlatformAnswer => ({ ok: true, data });
const fails = (reason: string): PlatformAnswer => ({ ok: false, reason });
const alias = { inbound_alias: 'ada@in.tavren.example', next_steps: ['Open Proton', 'Forward'] };

/**
 * Where the address is missing or foreign, the steps hold the request alone: no browser may be
 * asked. The last field says whether the browser opens, and counts as true if left out.
 */
const cases: [name: string, ConnectableProvider, PlatformAnswer, steps: string[], result: object, opens?: boolean][] = [
  ['the page opens', 'google', gives({ url: GOOGLE }), [GET, GOOGLE], { ok: true, opened: true }],
  ['no browser', 'google', gives({ url: GOOGLE }), [GET, GOOGLE], { ok: false, reason: 'bad_authorize_url' }, false],
  ['no address', 'google', gives(null), [GET], { ok: false, reason: 'bad_authorize_url' }],
  ['a foreign page', 'google', gives({ url: 'https://a.example' }), [GET], { ok: false, reason: 'bad_authorize_url' }],
  ['signed out', 'google', fails('no_jwt'), [GET], { ok: false, reason: 'not_signed_in' }],
  ['an outage', 'proton', fails('http_500'), [POST], { ok: false, reason: 'connect_failed', detail: 'http_500' }],
  [
    'an alias with its steps',
    'proton',
    gives(alias),
    [POST],
    { ok: true, opened: false, needsMore: true, inboundAlias: alias.inbound_alias, nextSteps: alias.next_steps },
  ],
  [
    'steps without an alias',
    'proton',
    gives({ next_steps: ['Open Proton'] }),
    [POST],
    { ok: false, reason: 'connect_failed', detail: 'no_inbound_alias' },
  ],
];
test.each(cases)('through the cloud: %s', async (_name, provider, answer, steps, result, opens = true) => {
  const happened: string[] = [];
  const ask = (method: string) => async (path: string, body?: unknown) => {
    // A body would show in the step, so the plain POST also proves that none was sent.
    happened.push(`${method} ${path}${body === undefined ? '' : ' with a body'}`);
    return answer;
  };
  // Push returns the new length, at least 1, so this notes the address and answers with opens.
  const openExternal = async (url: string) => happened.push(url) > 0 && opens;
  const connected = await connectProvider(provider, {
    platformApi: { get: ask('GET'), post: ask('POST') },
    openExternal,
  });
  assert.deepEqual([happened, connected], [steps, { provider, ...result }]);
});

test('a sign-in page lies on the hosts of the providers and of the cloud, behind TLS', () => {
  const good = [GOOGLE, 'https://login.microsoftonline.com/common', 'https://app.tavren.example/connect'];
  // A host counts only if it equals a listed one or ends in a dot and a listed one. Text before an
  // @ is user info, not host, and an address without a scheme can't be parsed.
  const bad = [
    'http://accounts.google.com/',
    'javascript:alert(1)',
    'https://accounts.google.com.evil.example/',
    'https://notaccounts.google.com/',
    'https://accounts.google.com@evil.example/',
    '',
    undefined,
    'accounts.google.com',
  ];
  assert.deepEqual(good.filter(isSafeAuthorizeUrl), good);
  assert.deepEqual(bad.filter(isSafeAuthorizeUrl), []);
});
