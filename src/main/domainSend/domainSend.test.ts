/*
 * Tests sending through Resend from the HTTP client up to the two routes, the composer's and the
 * agent's. Most cases talk to a local server that imitates Resend and notes what it was asked;
 * where exact answers or broken connections matter, a scripted transport takes its place. The
 * first case holds that server against Resend's own client, because the others lean on its
 * behaviour. Apart from the right result, the cases check how many posts were made, since a letter
 * must not be posted again when its answer is lost.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Resend } from 'resend';
import { afterEach, beforeEach, test } from 'vitest';
import type { DomainSendComposeRequest } from '../../../bridge/domainSend.ts';
import { domainOf, startResend } from '../../../tools/resend.ts';
import { createFakeCipher } from '../secrets/fakeCipher.ts';
import { ConfirmedSendLedger } from '../sending/confirmedSendLedger.ts';
import { resendSendBind } from '../sending/digests.ts';
import { IntentNonceStore } from '../sending/intentNonceStore.ts';
import { createDomainSendHandler } from './assistantRoute.ts';
import { composerDraft } from './composerRoute.ts';
import { DomainSendRuntime, domainSendStatus } from './domainSendRuntime.ts';
import {
  createTurns,
  fetchResend,
  GET_TRANSPORT_RETRY_BACKOFF_MS,
  MAX_DOMAIN_PAGES,
  ResendPassthrough,
  type ResendTransport,
} from './resendPassthrough.ts';
import { ResendSecretStore } from './resendSecretStore.ts';

let resend: Awaited<ReturnType<typeof startResend>>;
// A new server for each test, so requests, letters and planned faults don't carry over. It starts
// with one verified domain, the one that `FIELDS` sends from.
beforeEach(async () => {
  resend = await startResend();
  resend.domains.push(domainOf('harbour.example'));
});
afterEach(() => resend.close());

/**
 * The display name holds a comma and is therefore quoted; the same sender without quotes is
 * refused in the composer's test.
 */
const FIELDS = {
  from: '"Feldt, Nora" <nora@harbour.example>',
  to: ['bo@two.example'],
  cc: [],
  bcc: [],
  reply_to: [],
  subject: 'Boats',
  html: '<p>Two boats.</p>',
  text: 'Two boats.',
};

/**
 * The client's pauses are written to `waits` and end at once, so a test can check the retries
 * without sitting through them. A `key` of null stands for no key, as only undefined brings in the
 * default.
 */
function clientOf(key: string | null = resend.key, transport: ResendTransport = fetchResend) {
  const waits: number[] = [];
  const sleep = async (ms: number) => waits.push(ms);
  return { waits, client: new ResendPassthrough({ get: () => key }, transport, { sleep, apiBase: () => resend.url }) };
}

/**
 * Uses the real key store on a folder of its own. The cipher is returned so that a test can change
 * its key or make it unavailable while the store is in use.
 */
function setUp() {
  const folder = mkdtempSync(join(tmpdir(), 'domain-send-'));
  const cipher = createFakeCipher();
  const secrets = new ResendSecretStore(folder, cipher);
  const passthrough = new ResendPassthrough(secrets, fetchResend, { apiBase: () => resend.url });
  const encryptionAvailable = () => cipher.isAvailable;
  return {
    cipher,
    secrets,
    passthrough,
    runtime: new DomainSendRuntime({ secrets, passthrough, encryptionAvailable }),
  };
}

/**
 * Counts the posts that reached the server, whatever it answered, so a retry after a lost answer
 * would show.
 */
const posts = () => resend.asked.filter(({ route }) => route === 'POST /emails').length;
/**
 * Turns a failure into its code, or its class name where it has none, and its message. Work that
 * succeeds gives a plain string, so an expected failure that doesn't come is noticed.
 */
const failureOf = (work: Promise<unknown>) =>
  work.then(
    () => 'nothing failed',
    (error: Error & { code?: string }) => [error.code ?? error.name, error.message],
  );

test("the stand-in for Resend is one to Resend's own client", async () => {
  const client = new Resend(resend.key, { baseUrl: resend.url });
  resend.domains.push(domainOf('two.example', 'pending'));
  assert.deepEqual(
    (await client.domains.list()).data?.data.map(({ name, status }) => [name, status]),
    [
      ['harbour.example', 'verified'],
      ['two.example', 'pending'],
    ],
  );
  const letter = { from: 'a@harbour.example', to: 'bo@two.example', subject: 'Hi', text: 'Hello' };
  // The two sends run one after the other. The same key with the same letter has to give the first
  // id back instead of a second letter.
  const [first, again] = [
    await client.emails.send(letter, { idempotencyKey: 'k' }),
    await client.emails.send(letter, { idempotencyKey: 'k' }),
  ];
  assert.ok(first.data && first.data.id === again.data?.id);
  assert.equal((await client.emails.get(first.data.id)).data?.last_event, 'sent');
  // The same key with another text is an error, so a key can't cover two different letters.
  const { error } = await client.emails.send({ ...letter, text: 'Other' }, { idempotencyKey: 'k' });
  assert.equal(error?.name, 'invalid_idempotent_request');
  assert.equal(
    (await new Resend('re_other', { baseUrl: resend.url }).domains.list()).error?.message,
    'API key is invalid',
  );
});

test('a domain can send by what its records say now, wherever it stands in a long list', async () => {
  // The failed record for receiving shows that only the records needed for sending count.
  const dkim = (status: string) => [
    { record: 'SPF', status: 'verified' },
    { record: 'DKIM', status },
    { record: 'Receiving', status: 'failed' },
  ];
  const muted = domainOf('muted.example');
  muted.capabilities.sending = 'disabled';
  // Replaces the one domain from the set-up by 5 special ones, 95 pending ones and a verified one
  // at the end, 101 in all.
  resend.domains.splice(
    0,
    1,
    domainOf('Part.example', 'partially_verified', dkim('verified')),
    domainOf('half.example', 'partially_failed', dkim('failed')),
    domainOf('bare.example', 'partially_verified'),
    domainOf('late.example', 'temporary_failure', dkim('verified')),
    muted,
    ...Array.from({ length: 95 }, (_, index) => domainOf(`d${index}.example`, 'pending')),
    domainOf('last.example'),
  );
  const { client } = clientOf();
  assert.equal((await client.domains()).length, 101);
  // A partly verified domain passes only with a verified DKIM record, and its name comes back in
  // lower case. `late.example` has such a record but a status that doesn't pass, and
  // `muted.example` is verified but has sending switched off.
  assert.deepEqual(await client.verifiedDomains(), ['part.example', 'last.example']);

  // This list claims at every page that there is more. Reading it must end with an error, not run
  // on or return part of the list as if it were whole.
  const endless = clientOf(resend.key, async () => ({
    status: 200,
    text: '{"data":[{"id":"x","name":"a.b","status":"pending"}],"has_more":true}',
  }));
  const [code] = (await failureOf(endless.client.domains())) as string[];
  assert.equal(code, 'too_many_domains');
  assert.ok(MAX_DOMAIN_PAGES >= 2);
});

test('a read is tried twice without a line, and an answer is never asked for again', async () => {
  const calls: string[] = [];
  // Answers are used up in order, one for each request. A request too many would find the list
  // empty and fail.
  const answers: (() => { status: number; text: string })[] = [];
  const cut = () => {
    throw new Error('cut');
  };
  const { client, waits } = clientOf('re_key', async ({ method }) => {
    calls.push(method);
    return answers.shift()!();
  });
  answers.push(cut, () => ({ status: 200, text: '{"data":[]}' }));
  // The first try is cut and the second answered, with one pause between them.
  assert.deepEqual([await client.domains(), waits], [[], [GET_TRANSPORT_RETRY_BACKOFF_MS]]);
  answers.push(cut, cut);
  assert.deepEqual(await failureOf(client.domains()), ['unreachable', 'Resend could not be reached']);
  // A status of 500 is an answer too, so this read isn't repeated, unlike one whose connection
  // broke.
  answers.push(() => ({ status: 500, text: '{"name":"application_error"}' }));
  assert.deepEqual(await failureOf(client.domains()), [
    'application_error',
    'Resend refused the request (HTTP 500 application_error)',
  ]);
  // Two requests for the read that recovered, two for the one that didn't and one for the refused
  // one.
  assert.equal(calls.length, 5);
  // A missing, blank or broken key is found before anything is sent, as the untouched server shows
  // below.
  for (const key of [null, '  ', 'a b']) {
    assert.equal(((await failureOf(clientOf(key).client.domains())) as string[])[0], 'no_key');
  }
  assert.equal(resend.asked.length, 0);
});

test('Resend gets no more than two requests a second', async () => {
  // Time is a plain number here: sleeping moves it on, and so does the 100 ms added after each
  // turn for a request that gets under way late.
  let now = 0;
  const begun: number[] = [];
  const turn = createTurns(
    async (ms) => (now += ms),
    () => now,
  );
  for (let count = 0; count < 5; count++) {
    await turn();
    begun.push((now += 100));
  }
  // `slice(2)` starts at the third request while `index` starts at 0, so each is compared with the
  // one two places before it. More than 1000 ms between them means that no second holds three.
  for (const [index, at] of begun.slice(2).entries()) assert.ok(at - begun[index]! > 1000);
});

const UNKNOWN = 'ResendSubmissionUnknown';
// A row gives the status or a cut connection, the body, the code or class name that must come out,
// and words from its message. What decides is whether Resend surely declined: a 409 for a
// concurrent request leaves the fate open, while a 409 for a misused key is a refusal.
test.for<[status: number | 'cut', body: string, failure: string, words: RegExp]>([
  ['cut', '', UNKNOWN, /may have left/],
  [500, '', UNKNOWN, /may have left/],
  [409, '{"name":"concurrent_idempotent_requests"}', UNKNOWN, /may have left/],
  [200, '{}', UNKNOWN, /without a readable email id/],
  [200, '<html>', UNKNOWN, /may have left/],
  [409, '{"name":"invalid_idempotent_request"}', 'invalid_idempotent_request', /refused the request/],
  [
    422,
    '{"name":"validation_error","message":"Invalid `to`: bo@two.example"}',
    'validation_error',
    /HTTP 422 validation_error\)$/,
  ],
  [429, '{"name":"daily_quota_exceeded"}', 'daily_quota_exceeded', /daily_quota_exceeded\); nothing was sent$/],
  [
    403,
    '{"name":"validation_error","message":"Not verified"}',
    'validation_error',
    /refused the API key .*: Not verified\)/,
  ],
  [
    400,
    '{"name":"validation_error","message":"Key re_key has no API KEY rights"}',
    'validation_error',
    /^Resend refused the request \(HTTP 400 validation_error\)$/,
  ],
])('a letter is posted once, and its answer read as what it is: %s %s', async ([status, text, failure, words]) => {
  let posted = 0;
  const { client, waits } = clientOf('re_key', async ({ method }) => {
    // The sender's domain is looked up before the post, so this read has to succeed in every row.
    if (method === 'GET') return { status: 200, text: '{"data":[{"name":"harbour.example","status":"verified"}]}' };
    posted++;
    // The error names the key on purpose, to show that the text of a broken connection isn't
    // passed on.
    if (status === 'cut') throw new Error('re_key was cut');
    return { status, text };
  });
  const [code, message] = (await failureOf(client.send(FIELDS, 'send-0001'))) as string[];
  // One post and no pause in every row: a post is not retried, not even after a cut, where a read
  // would be.
  assert.deepEqual([code, posted, waits], [failure, 1, []]);
  assert.match(message!, words);
  // Resend's own words are quoted only if they give nothing away. 'Not verified' is shown, but the
  // messages that repeat the key or a recipient are left out.
  assert.doesNotMatch(message!, /re_key|bo@two/);
});

test('the key is kept encrypted, told to nobody, and never written over one that can’t be read', async () => {
  const { cipher, secrets, runtime } = setUp();
  const { reason, configured } = await runtime.status();
  assert.deepEqual([reason, configured], ['No Resend API key — add one to send from your own domains.', false]);
  // A space inside, a letter beyond ASCII, nothing at all, too great a length and a number: all
  // are turned down before a file is written or Resend is asked.
  for (const bad of ['has space', 'schlüssel', '', 'x'.repeat(5000), 7]) {
    assert.equal((await runtime.setKey(bad)).saved, false);
  }
  assert.deepEqual([existsSync(secrets.filePath), resend.asked.length], [false, 0]);

  // White space around a pasted key is cut off, as the comparison with `secrets.get()` shows.
  const kept = await runtime.setKey(`  ${resend.key}\n`);
  assert.deepEqual([kept.saved, kept.error, kept.available, kept.reason], [true, null, true, null]);
  assert.deepEqual(kept.domains, [{ name: 'harbour.example', status: 'verified', sendingVerified: true }]);
  // The key must appear neither in the answer that goes to a page nor as plain text in the file.
  assert.ok(!JSON.stringify(kept).includes(resend.key) && !readFileSync(secrets.filePath, 'utf8').includes(resend.key));
  assert.equal(secrets.get(), resend.key);

  // With another cipher key the file can no longer be decrypted. Saving and removing are then both
  // refused, and the comparison of the bytes proves that the file was left alone.
  cipher.key = 'key of another computer';
  const before = readFileSync(secrets.filePath);
  assert.match((await runtime.status()).reason!, /could not be read/);
  assert.match((await runtime.setKey('re_new')).error!, /The stored Resend key has NOT been changed\.$/);
  assert.equal((await runtime.removeKey()).removed, false);
  assert.deepEqual(readFileSync(secrets.filePath), before);
  cipher.key = 'key of this computer';

  // This key is stored without trouble but may not read the domains, so the status has to explain
  // what is missing.
  await runtime.setKey(resend.sendingKey);
  assert.match((await runtime.status()).reason!, /needs a full-access key/);
  // Without encryption no new key can be saved, since it would have to be written in the clear.
  // The old one can still be removed.
  cipher.isAvailable = false;
  assert.equal((await runtime.setKey('re_new')).error, 'OS keychain encryption is unavailable');
  const { removed, configured: isHeld } = await runtime.removeKey();
  assert.deepEqual([removed, isHeld, existsSync(secrets.filePath)], [true, false, false]);
});

test('what a composer posts is read, cleaned and looked up once more', async () => {
  const { runtime } = setUp();
  const request: DomainSendComposeRequest = { ...FIELDS, accountId: 'acc:a', draftId: 'd', attachmentCount: 0 };
  const send = (change: object) => runtime.sendFromComposer({ ...request, ...change });
  const errorOf = async (change: object) => {
    const answer = await send(change);
    return answer.ok ? 'sent' : answer.error;
  };
  // The letter is in order here, so the answer is about the missing key.
  assert.equal(await errorOf({}), 'No Resend API key — add one to send from your own domains.');
  await runtime.setKey(resend.key);
  // The changes that break the form of the request come first, then those that only the later
  // reading of the letter or the look at the domains turns down. The markup with nothing but a
  // space shows that emptiness is judged by what can be seen.
  const refused: [change: object, error: RegExp][] = [
    [{ to: 'bo@two.example' }, /^to must be a list of addresses; nothing was sent$/],
    [{ cc: [7] }, /^cc must be a list/],
    [{ html: 7 }, /^html must be a string; nothing was sent$/],
    [{ attachmentCount: -1 }, /^attachment count is not a usable number/],
    [{ attachmentCount: 1 }, /nothing was sent/],
    [{ attachments: [{}] }, /does not carry attachments/],
    [{ attachments: 'file' }, /does not carry attachments/],
    [{ html: '<p>&nbsp;</p>', text: null }, /an empty message is never sent/],
    [{ from: 'Feldt, Nora <nora@harbour.example>' }, /^from must be one address/],
    [{ from: 'nora@elsewhere.example' }, /^elsewhere\.example is not a sending-verified domain/],
  ];
  for (const [change, error] of refused) assert.match(await errorOf(change), error);
  assert.deepEqual(composerDraft([]), { ok: false, error: 'send fields must be an object; nothing was sent' });
  // None of these letters got as far as a post, although a working key was stored.
  assert.equal(posts(), 0);

  // The click handler and the script are gone from what was posted. A `cc` of null is read as an
  // empty list, and the empty lists are missing from the recorded fields.
  const sent = await send({ html: '<p onclick="x()">Hi</p><script>x()</script>', cc: null });
  assert.ok(sent.ok);
  const { from, to, subject, text } = FIELDS;
  assert.deepEqual(resend.emails, [
    { id: sent.receipt.id, fields: { from, to, subject, html: '<p>Hi</p>', text }, event: 'sent' },
  ]);
  const { headers } = resend.asked.at(-1)!;
  // The idempotency key is built from the send id, so a repeat under the same id could be
  // recognised by Resend.
  assert.equal(headers['idempotency-key'], `tavren-${sent.sendId}`);
  // The server takes the letter and then breaks the connection. The count of two posts, one for
  // each `send`, shows that the lost one wasn't repeated.
  resend.faults['POST /emails'] = 'cut_after';
  const lost = await send({});
  assert.ok(!lost.ok && lost.outcome === 'unknown');
  assert.equal(posts(), 2);
});

test('an agent’s letter is posted as it was confirmed, and only once', async () => {
  const { runtime, passthrough } = setUp();
  // The gate knows which tokens are valid and for what, the ledger what was confirmed under them.
  // The handler needs both to agree.
  const [gate, ledger] = [new IntentNonceStore(), new ConfirmedSendLedger()];
  const lines: string[] = [];
  const seam = runtime.seam(createDomainSendHandler({ gate, ledger, passthrough, audit: (line) => lines.push(line) }));
  assert.match(((await seam.precheck(FIELDS.from)) as { error: string }).error, /no Resend API key/);
  await runtime.setKey(resend.key);
  assert.deepEqual(await seam.precheck(FIELDS.from), { ok: true });
  assert.deepEqual((await seam.capability())['sending_domains'], ['harbour.example']);

  // Confirms a letter as the window would: a token from the gate, and under it the fields in the
  // ledger. `change` alters only the ledger's entry and leaves `bind` as it was, which is how the
  // mismatches below are made. Every attempt needs a new token, because a failed one uses it up as
  // well.
  const confirm = (change: object = {}, bind = resendSendBind('send-0001', FIELDS)) => {
    const { token, expiresAt } = gate.mint({ operationId: 'send-0001', kind: 'send', bind });
    const confirmed = { rail: 'resend', operationId: 'send-0001', bind, source: 'assistant', expiresAt } as const;
    ledger.put(token, { ...confirmed, resend: FIELDS, ...change });
    return token as never;
  };
  const reasonOf = async (intent: never, sendId = 'send-0001') =>
    (await seam.send({ intent, send_id: sendId }))['reason'];
  assert.equal(await reasonOf('' as never), 'not_confirmed');
  assert.equal(await reasonOf(confirm({ rail: 'native' })), 'not_confirmed');
  // The token was minted for 'send-0001', and the gate notices the other id before the handler
  // compares the content.
  assert.equal(await reasonOf(confirm(), 'send-0002'), 'operation_mismatch');
  // The subject was changed under the old digest, so the digest worked out anew differs.
  assert.equal(await reasonOf(confirm({ resend: { ...FIELDS, subject: 'Other' } })), 'payload_mismatch');
  // A `mayLeave` that says no stops the letter before the post, as the count below confirms.
  const stopped = await seam.send({ intent: confirm(), send_id: 'send-0001', mayLeave: async () => false });
  assert.equal(stopped['reason'], 'stopped');
  assert.equal(posts(), 0);

  const token = confirm();
  // Both calls start with one token before either has ended. The first takes the ledger's entry
  // without waiting, so the second finds none and only one letter is posted.
  const [first, second] = await Promise.all([seam.send({ intent: token, send_id: 'send-0001' }), reasonOf(token)]);
  assert.deepEqual([first['ok'], first['subject'], second, posts()], [true, 'Boats', 'not_confirmed', 1]);
  const { delivery } = (await seam.delivery({ provider_id: first['providerId'] })) as { delivery: { event: string } };
  assert.equal(delivery.event, 'sent');
  // An id that isn't text, or that could lead to another route of Resend, is turned down with
  // words of its own.
  assert.deepEqual(
    [await domainSendStatus(passthrough, 7), await domainSendStatus(passthrough, '../domains')].map(
      (one) => !one.ok && one.error,
    ),
    ['provider_id is required', 'the Resend email id is invalid'],
  );

  // The agent's route must report a lost answer as unknown too, and not as a refusal that invites
  // another try.
  resend.faults['POST /emails'] = 'cut_after';
  assert.equal(await reasonOf(confirm()), 'outcome_unknown');
  assert.equal(lines.at(-1), 'domain-send send=send-000 to=1 cc=0 bcc=0 outcome=unknown');
  // Looks through all lines of this test at once: neither an address nor the subject may be in the
  // audit.
  assert.doesNotMatch(lines.join(), /@|Boats/);
});
