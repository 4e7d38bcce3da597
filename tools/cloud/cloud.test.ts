import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { afterAll, beforeAll, test } from 'vitest';
import { startProviders, type Providers } from '../providers/providers.ts';
import { until } from '../until.ts';
import type { Fault } from './faults.ts';

const ANN = 'ann@tavren.example';
const PROVIDERS = 'GET /api/v1/providers';

let providers: Providers;
let token: string;
beforeAll(async () => {
  providers = await startProviders();
  token = providers.cloud.signIn.newSession(ANN);
});
afterAll(() => providers?.close());

async function ask(route: string, body?: object, bearer = token) {
  const [method, path] = route.split(' ');
  const answer = await fetch(providers.cloudUrl + path, {
    method,
    headers: { authorization: `Bearer ${bearer}` },
    body: body && JSON.stringify(body),
  });
  const said = await answer.text();
  const { data } = (said ? JSON.parse(said) : {}) as { data?: any };
  return { status: answer.status, data, retryAfter: answer.headers.get('retry-after') };
}

const addresses = async (bearer?: string) =>
  (await ask(PROVIDERS, undefined, bearer)).data.items.map((row: { account_email: string }) => row.account_email);

/** As the user does who gets this address from the program. */
const browse = (url: string) =>
  execFile(providers.command[0]!, [...providers.command.slice(1), join(providers.browser.folder, 'xdg-open'), url], {
    env: providers.environment,
  });

test('mailboxes are linked in the browser, get rights there, and lose them with their grant', async () => {
  const { cloud, google, browser } = providers;
  google.identity.behaviour.whoSignsIn = 'alice@gmail.com';
  browse((await ask('GET /api/v1/providers/google/authorize')).data.url);
  await until('the mailbox is linked', async () => (await addresses()).length === 1);
  const [alice] = cloud.mailboxes.linked;
  const tokenRoute = `GET /api/v1/providers/accounts/${alice!.id}/access-token`;
  const { data } = await ask(tokenRoute);
  assert.equal((await google.identity.holder(data.access_token))?.address, 'alice@gmail.com');

  alice!.rights.send = false;
  browse((await ask('GET /api/v1/providers/google/request-permissions?capabilities=email_send')).data.url);
  await until('the user has read it', () => browser.visits().at(-1)?.text === 'The permission is given.');
  assert.ok(alice!.rights.send);

  const bob = await cloud.mailboxes.link('bob@tavren.example', 'm365', 'bob@contoso.com');
  assert.deepEqual(await addresses(), ['alice@gmail.com']);
  assert.equal((await ask(`DELETE /api/v1/providers/${bob.id}`)).status, 404);
  assert.deepEqual(await addresses(cloud.signIn.newSession('bob@tavren.example')), ['bob@contoso.com']);

  google.identity.revokeAccess('alice@gmail.com');
  assert.equal((await ask(tokenRoute)).status, 403);
  assert.equal((await ask(`DELETE /api/v1/providers/${alice!.id}`)).status, 204);
  assert.deepEqual(await addresses(), []);
});

test('a route fails as it is told, and each request is remembered', async () => {
  const { cloud } = providers;
  const before = cloud.asked(PROVIDERS).length;
  const outcome = () =>
    ask(PROVIDERS).then(
      ({ status, retryAfter }) => (retryAfter ? `${status} after ${retryAfter}` : `${status}`),
      (error: Error) => error.name,
    );
  const cases: [Fault, string][] = [
    [{ status: 429, retryAfter: '5' }, '429 after 5'],
    ['none', '200'],
    ['garbled', 'SyntaxError'],
    ['cut_before', 'TypeError'],
    ['cut_after', 'TypeError'],
    [{ slowMs: 5 }, '200'],
  ];
  cloud.faults[PROVIDERS] = cases.map(([fault]) => fault);
  for (const [fault, expected] of cases) assert.equal(await outcome(), expected, JSON.stringify(fault));
  cloud.faults[PROVIDERS] = { status: 503 };
  assert.deepEqual([await outcome(), await outcome()], ['503', '503']);
  assert.equal((await ask('GET /api/v1/providers/accounts/99/access-token')).status, 404);
  cloud.faults[PROVIDERS] = 'none';

  assert.equal((await ask(PROVIDERS, undefined, 'unknown')).status, 401);
  const asked = cloud.asked(PROVIDERS).slice(before);
  assert.equal(asked.length, cases.length + 3);
  assert.equal(asked[0]!.headers.authorization, `Bearer ${token}`);
});
