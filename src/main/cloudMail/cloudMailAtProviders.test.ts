/*
 * Runs the cloud's mail, calendar and recipient clients against providers that are started for
 * these tests and reached over HTTP. All tests share one set of providers and one user, and each
 * signs in anew to get its own API client. Mail is put in at the provider, read and changed
 * through the client, and then checked at both ends. Faults queued by route make a request break
 * off, hang or answer nonsense, so that the reasons given to callers can be checked too.
 */
import assert from 'node:assert/strict';
import { afterAll, beforeAll, test } from 'vitest';
import { startProviders, type Providers } from '../../../tools/providers/providers.ts';
import { PlatformCalendarSource } from '../calendar/platformCalendar.ts';
import { createCloudRequests } from '../auth/cloudRequests.ts';
import { createPlatformApiClient } from '../auth/platformApiClient.ts';
import { PlatformAccountSource } from '../cloudAccounts/accountSource.ts';
import { recipientsFromCloud } from '../recipients/cloudRecipients.ts';
import { createPlatformMailClient } from './platformMailClient.ts';

const ANN = 'ann@tavren.example';

let providers: Providers;
// Vitest takes a function returned from this hook as a teardown, so `void` lets it resolve to
// nothing.
beforeAll(async () => void (providers = await startProviders()));
// Nothing is there to close when the start failed, and an error here would only add to the first.
afterAll(() => providers?.close());

/**
 * To be called within a test, since `providers` is filled by the hook. The short limits let the
 * hanging requests of the second test end soon.
 */
function signIn() {
  const jwt = providers.cloud.signIn.newSession(ANN);
  const ask = createCloudRequests({
    baseUrl: () => providers.cloudUrl,
    fetch,
    ended: new AbortController().signal,
    standstillMs: 1000,
    longestAnswerMs: 2000,
  });
  return createPlatformApiClient({ ask, getJwt: () => jwt, isSignedOut: () => true, env: {}, log: () => {} });
}

/**
 * The number is also the minute of the date, so a higher one is newer: 13 is sent at 00:13. It
 * must stay below 60. The comma within the quoted name must not part the sender in two.
 */
const letter = (number: number, subject: string) =>
  [
    'From: "Carol, of Sales" <carol@example.com>\nTo: Alice <alice@gmail.com>, bob@example.com',
    `Subject: ${subject}\nMessage-ID: <${number}@example.com>`,
    `Date: Mon, 4 Jan 2027 00:${String(number).padStart(2, '0')}:00 +0000\n\nWords of ${number}.\n`,
  ].join('\n');

test('two mailboxes at Google and one at Proton are listed, read, sorted and answered, each by itself', async () => {
  const { cloud, google } = providers;
  const api = signIn();
  // These lie between Alice's 0 and 13. If the two Google mailboxes were mixed, her two newest
  // would be Tides and Noise 12, and Boats would be missing.
  for (let number = 1; number <= 12; number += 1) await google.mail.deliver('busy', letter(number, `Noise ${number}`));
  await google.mail.deliver('alice', letter(0, 'Boats'));
  await google.mail.deliver('alice', letter(13, 'Tides'));
  await cloud.mailboxes.link(ANN, 'google', 'busy@gmail.com');
  await cloud.mailboxes.link(ANN, 'google', 'alice@gmail.com');
  await cloud.forwarding.forward(ANN, 'ann@proton.me', letter(14, 'Secrets'));

  const listed = await new PlatformAccountSource(api).listResult();
  assert.ok(listed.ok);
  // Taken by position, so the order in which the mailboxes were linked above matters.
  const [busy, alice, proton] = listed.accounts.map(({ account_id }) => account_id);
  const mail = createPlatformMailClient({ api, isOwned: () => true });
  const subjects = async (accountId: string) =>
    (await mail.list({ accountId, limit: 2 })).headers.map(({ subject }) => subject);
  assert.deepEqual(await subjects(alice!), ['Tides', 'Boats']);
  assert.deepEqual(await subjects(busy!), ['Noise 12', 'Noise 11']);
  assert.deepEqual(await subjects(proton!), ['Secrets']);

  const { headers } = await mail.list({ accountId: alice!, search: 'words of 13' });
  const { thread_id: threadId } = headers[0]!;
  const [message] = await mail.getThreadMessages({ accountId: alice!, threadId });
  assert.deepEqual(
    [headers.length, message!.body_text?.trim(), message!.from, message!.to],
    [
      1,
      'Words of 13.',
      { display_name: 'Carol, of Sales', email: 'carol@example.com' },
      [
        { display_name: 'Alice', email: 'alice@gmail.com' },
        { display_name: null, email: 'bob@example.com' },
      ],
    ],
  );
  // Busy's account with the number of Alice's message. The number alone would lead to her mail, so
  // reading must give nothing and sorting must be refused.
  const foreign = threadId.replace(alice!, busy!);
  assert.deepEqual(await mail.getThreadMessages({ accountId: busy!, threadId: foreign }), []);
  assert.deepEqual(await mail.triage({ accountId: busy!, threadId: foreign, action: 'archive' }), {
    ok: false,
    reason: 'ownership_mismatch',
  });
  assert.deepEqual(await mail.triage({ accountId: alice!, threadId, action: 'archive' }), { ok: true });
  assert.deepEqual(await subjects(alice!), ['Boats']);
  // Archiving takes Tides out of the Inbox only. Here it is still found, and first because it is
  // newer.
  const anywhere = await mail.list({ accountId: alice!, isAnywhere: true });
  assert.deepEqual(
    anywhere.headers.map((header) => header.thread_id === threadId),
    [true, false],
  );

  const answer = {
    accountId: alice!,
    to: ['carol@example.com'],
    cc: [],
    bcc: [],
    references: [message!.message_id_header!],
    inReplyTo: message!.message_id_header!,
    subject: 'Re: Tides',
    text: 'High at noon.',
    attachments: [{ filename: 'tides.txt', mimeType: 'text/plain', base64: 'aGVsbG8=' }],
    idempotencyKey: 'k1',
  };
  // The cloud has sent it, and nobody hears of that.
  cloud.faults['POST /api/v1/messages'] = ['none', 'cut_after'];
  const uncertain = await mail.send(answer);
  assert.ok(
    !uncertain.ok && uncertain.reason.startsWith('post_transport_uncertain:network:'),
    JSON.stringify(uncertain),
  );
  // The same idempotency key goes out again, so the cloud reports a replay and Google still has
  // sent one message.
  const again = await mail.send(answer);
  assert.deepEqual([again.ok && again.idempotentReplay, google.mail.sent.length], [true, 1]);
  assert.match(google.mail.sent[0]!.data, /In-Reply-To: <13@example\.com>[^]*High at noon\.[^]*aGVsbG8=/);

  // The client has already heard of this mailbox with the right to sort. The refusal shows that a
  // write asks for the rights again.
  cloud.mailboxes.find(ANN, 'alice@gmail.com')!.rights.triage = false;
  const unwanted = await mail.triage({ accountId: alice!, threadId, action: 'star' });
  assert.deepEqual(unwanted, { ok: false, reason: 'triage_not_advertised' });
});

test('a cloud that never ends, or never answers, ends in a reason', async () => {
  const { cloud } = providers;
  const mail = createPlatformMailClient({ api: signIn(), isOwned: () => true });
  const accountId = `platform:${(await cloud.mailboxes.link(ANN, 'google', 'alice@gmail.com')).id}`;
  cloud.faults['GET /api/v1/messages'] = ['endless', 'silent', 'garbled'];
  const reasons = [];
  // One after another, so that the faults are met in their order. Only the part before the colon
  // is compared, as the rest is detail.
  for (let times = 0; times < 3; times += 1) reasons.push((await mail.list({ accountId })).reason?.split(':')[0]);
  assert.deepEqual(reasons, ['network', 'network', 'bad_response']);
});

test('the cloud tells what is in the calendar, and whom the user may mean', async () => {
  const { cloud } = providers;
  const api = signIn();
  const times = { start_time: '2027-01-04T10:00:00Z', end_time: '2027-01-04T11:00:00Z' };
  const event = { event_id: 'e1', account: 'alice@gmail.com', provider: 'google', title: 'Crane', ...times };
  cloud.calendars.events[ANN] = [event];
  cloud.recipients.people[ANN] = [{ name: 'Priya Rao', email: 'priya@example.com' }];
  const calendars = new PlatformCalendarSource(api, () => true);
  const countOn = async (day: string) => {
    // A failed answer gives false, which strict comparison does not take for a count of 0.
    const answer = await calendars.list({ since: `2027-01-${day}T00:00:00Z`, until: `2027-01-${day}T23:00:00Z` });
    return answer.ok && answer.events.length;
  };
  assert.deepEqual([await countOn('04'), await countOn('05')], [1, 0]);
  const found = await recipientsFromCloud(api)('rao', 5);
  assert.deepEqual(found.ok && found.suggestions.map(({ email }) => email), ['priya@example.com']);
});
