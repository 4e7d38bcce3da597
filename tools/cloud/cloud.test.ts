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
// `providers` is still undefined when the start has failed, hence the `?.`.
afterAll(() => providers?.close());

/**
 * The route is split at its spaces and only the first two parts are used, so a space in a query
 * must come as `%20`. `token` is looked up at each call, after `beforeAll` has set it.
 */
async function ask(route: string, sent?: object, bearer = token) {
  const [method, path] = route.split(' ');
  const answer = await fetch(providers.cloudUrl + path, {
    method,
    headers: { authorization: `Bearer ${bearer}` },
    body: sent && JSON.stringify(sent),
  });
  // A 204 has no body, and `JSON.parse('')` would throw; an empty answer becomes `{}`, with `data`
  // undefined. What is no JSON still throws a SyntaxError, which the test of faults counts on.
  const text = await answer.text();
  const said = text ? JSON.parse(text) : {};
  return { status: answer.status, said, data: said.data, retryAfter: answer.headers.get('retry-after') };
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
  // The browser runs as a process of its own and nobody waits for its end, so the test polls until
  // the result shows at the cloud.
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

  // The same cloud now holds a mailbox of another person. Ann neither sees it in her list nor can
  // remove it: she gets 404, as if it did not exist.
  const bob = await cloud.mailboxes.link('bob@tavren.example', 'm365', 'bob@contoso.com');
  assert.deepEqual(await addresses(), ['alice@gmail.com']);
  assert.equal((await ask(`DELETE /api/v1/providers/${bob.id}`)).status, 404);
  assert.deepEqual(await addresses(cloud.signIn.newSession('bob@tavren.example')), ['bob@contoso.com']);

  // An ended grant stops the access token with 403, but the mailbox stays linked until it is
  // deleted.
  google.identity.revokeAccess('alice@gmail.com');
  assert.equal((await ask(tokenRoute)).status, 403);
  assert.equal((await ask(`DELETE /api/v1/providers/${alice!.id}`)).status, 204);
  assert.deepEqual(await addresses(), []);
});

test('a route fails as it is told, and each request is remembered', async () => {
  const { cloud } = providers;
  // The cloud remembers requests from earlier tests too, so only those after this count are looked
  // at below.
  const before = cloud.asked(PROVIDERS).length;
  // Turns each outcome into one string: the status, with the wait if one is named, or the name of
  // the error when the line is cut or the answer cannot be parsed.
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
  // The cloud takes one fault off this list with each request, so it gets a list of its own and
  // `cases` keeps its length for the count below.
  cloud.faults[PROVIDERS] = cases.map(([fault]) => fault);
  for (const [fault, expected] of cases) assert.equal(await outcome(), expected, JSON.stringify(fault));
  // A single fault, unlike a list, is not used up: both requests get 503. The other route asked
  // next is untouched by it.
  cloud.faults[PROVIDERS] = { status: 503 };
  assert.deepEqual([await outcome(), await outcome()], ['503', '503']);
  assert.equal((await ask('GET /api/v1/providers/accounts/99/access-token')).status, 404);
  cloud.faults[PROVIDERS] = 'none';

  assert.equal((await ask(PROVIDERS, undefined, 'unknown')).status, 401);
  const asked = cloud.asked(PROVIDERS).slice(before);
  // Six cases, two answers of 503 and the one with an unknown bearer make nine. Failed and refused
  // requests count too, since the cloud notes each one before it answers.
  assert.equal(asked.length, cases.length + 3);
  assert.equal(asked[0]!.headers.authorization, `Bearer ${token}`);
});

test('mail of each provider is read, searched, sorted and answered on its mail server', async () => {
  const { cloud, google, microsoft } = providers;
  // `id` is also the hour of the date, so letter 3 is the newest. The line breaks at the ends of
  // some pieces matter: with the one from `join` they make the empty line that ends the headers of
  // a part.
  const letter = (id: string, subject: string, answers = '') =>
    [
      `From: "Carol, of Sales" <carol@example.com>\nTo: Me <me@example.com>\nSubject: ${subject}`,
      `Date: Mon, 4 Jan 2027 0${id}:00:00 +0000\nMessage-ID: <${id}@example.com>${answers}`,
      'MIME-Version: 1.0\nContent-Type: multipart/mixed; boundary=b\n\n--b\nContent-Type: text/plain\n',
      `Words of ${id}.\n--b\nContent-Type: text/csv; name=boats.csv\nContent-Disposition: attachment\n`,
      'boat,first\n--b--\n',
    ].join('\n');
  const letters = [
    letter('1', 'Boats'),
    letter('2', 'Re: Boats', '\nIn-Reply-To: <1@example.com>'),
    letter('3', 'Tides'),
  ];
  // The first letter forwarded starts the server for Proton and links that mailbox, so only the
  // other two are linked by hand, and `forwarding.server!` holds below.
  for (const each of letters) {
    await google.mail.deliver('alice', each);
    await microsoft.mail.deliver('bob', each);
    await cloud.forwarding.forward(ANN, 'ann@proton.me', each);
  }
  await cloud.mailboxes.link(ANN, 'google', 'alice@gmail.com');
  await cloud.mailboxes.link(ANN, 'm365', 'bob@contoso.com');

  const homes = { gmail: google.mail, email: microsoft.mail, proton: cloud.forwarding.server! };
  for (const [channel, server] of Object.entries(homes)) {
    const list = async (query = '') =>
      (await ask(`GET /api/v1/messages?channel_type=${channel}&direction=inbound${query}`)).data;
    const { items, total } = await list();
    const [tides, boats] = items;
    // Three letters make two rows, the newest first: letter 2 answers letter 1, and their
    // conversation shows its latest subject and a count of 2.
    assert.deepEqual([total, tides.subject, boats.subject, boats.message_count], [2, 'Tides', 'Re: Boats', 2], channel);
    assert.equal(boats.sender, '"Carol, of Sales" <carol@example.com>');
    assert.deepEqual(
      (await list('&search=words%20of%203&limit=5')).items.map(({ id }: { id: number }) => id),
      [tides.id],
    );
    // At 01:30 only letter 1, of 01:00, had come, so the conversation goes by its first subject.
    assert.equal((await list('&until=2027-01-04T01:30:00Z')).items[0].subject, 'Boats');

    const key = encodeURIComponent(boats.chat_external_id);
    const { data: conversation } = await ask(`GET /api/v1/messages?channel_type=${channel}&chat_external_id=${key}`);
    assert.deepEqual(
      conversation.items.map(({ body_text }: { body_text: string }) => body_text.trim()),
      ['Words of 2.', 'Words of 1.'],
    );

    cloud.messages.files.redirects = 1;
    const { data: files } = await ask(`GET /api/v1/messages/${boats.id}/attachments`);
    // Only the path of the address is kept and asked of `cloudUrl`, and no bearer is sent with it.
    const file = await fetch(providers.cloudUrl + new URL(files.items[0].url).pathname);
    assert.deepEqual(
      [files.items[0].filename, file.redirected, (await file.text()).trim()],
      ['boats.csv', true, 'boat,first'],
    );

    // The person must be compared as well: the first test linked the same address at Microsoft for
    // Bob.
    const account_id = cloud.mailboxes.linked.find(({ person, mail }) => person === ANN && mail.server === server)!.id;
    const sort = (action: string) =>
      ask('PATCH /api/v1/mail/triage', { account_id, message_id: boats.external_id, action });
    assert.equal((await sort('star')).status, 204);
    assert.equal((await sort('archive')).status, 204);
    // Sorting named only letter 2, yet the whole conversation leaves the list. The message can
    // still be opened by its id, which does not depend on the folder it lies in.
    assert.deepEqual(
      (await list()).items.map(({ id }: { id: number }) => id),
      [tides.id],
    );
    assert.equal((await ask(`GET /api/v1/messages/${boats.id}`)).data.subject, 'Re: Boats');

    const attachments = [{ filename: 'a.txt', mimeType: 'text/plain', base64: 'aGVsbG8=' }];
    const answer = {
      account_id,
      idempotency_key: 'k1',
      to: ['carol@example.com'],
      subject: 'Yes',
      text: 'See below.',
      attachments,
    };
    const send = (more: object) => ask('POST /api/v1/messages', { ...answer, ...more });
    const { status, said } = await send({});
    // Without a confirmation nothing is sent; the answer carries the token for it beside `data`,
    // hence `said`.
    assert.deepEqual([status, server.sent.length], [428, 0]);
    const { confirm_token } = said;
    // The token confirms only the request it was given for: under another key it is refused.
    assert.equal((await send({ confirm_token, idempotency_key: 'k2' })).status, 403);
    // Of two equal requests at once either may win, so the statuses are compared as sets. A later
    // repeat is told of the first sending, and the server has still sent one letter.
    const twice = await Promise.all([send({ confirm_token }), send({ confirm_token })]);
    assert.deepEqual(new Set(twice.map((one) => one.status)), new Set([200, 409]));
    assert.equal((await send({ confirm_token })).data.idempotent_replay, true);
    assert.equal(server.sent.length, 1);
    // `[^]*` also matches line breaks, which `.*` would not.
    assert.match(server.sent[0]!.data, /Subject: Yes[^]*filename=a\.txt[^]*aGVsbG8=/);
    const sent = (await ask(`GET /api/v1/messages?channel_type=${channel}&direction=outbound`)).data.items;
    assert.deepEqual(
      sent.map(({ subject }: { subject: string }) => subject),
      ['Yes'],
    );
  }
});
