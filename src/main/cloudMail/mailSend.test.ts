/*
 * Checks how one letter's way through the cloud ends, by calling createMailSend's send against a
 * fake cloud that hands out prepared answers in turn. A table pairs those answers with the
 * expected result, and one loop makes a test of each row, comparing both the result and the bodies
 * that were posted. The tests after it cover what a table of single sends cannot: memory between
 * two sends, attachments with a generated key, and refusals before anything is posted. The erase
 * barrier is shared by the whole module, so it is released after each test.
 */
import assert from 'node:assert/strict';
import { afterEach, test } from 'vitest';
import type { PlatformSendResult } from '../../../bridge/cloud.ts';
import { acquireEraseSendBarrier, releaseEraseSendBarrier } from '../letters/eraseSendBarrier.ts';
import type { PlatformSendRequest } from '../sending/platformSend.ts';
import { createFakeCloud, type FakeAnswer, ok } from '../auth/fakeCloud.ts';
import { createMailSend } from './mailSend.ts';

/**
 * Complete and sendable as it stands, so each test changes only the field it is about.
 */
const LETTER: PlatformSendRequest = {
  accountId: 'platform:42',
  to: ['bo@mail.example'],
  cc: [],
  bcc: [],
  references: ['<1@mail.example>'],
  text: 'Hi',
  idempotencyKey: 'key-1',
};
/**
 * An object, because extractConfirmToken takes no other kind. It must come back in the second body
 * unchanged.
 */
const TOKEN = { binds: ['42', 'key-1'] };
const SENT = ok({ provider_message_id: 'gmail-abc', idempotent_replay: false });
const ASKS: FakeAnswer = { status: 428, body: { requiresConfirmation: true, confirm_token: TOKEN } };

/** Each attempt gets the next of the answers; "signed out" and "session over" end the session before it. */
function open(...answers: FakeAnswer[]) {
  // The rest parameter makes a new array for each call, so shifting answers off it leaves the rows
  // of the table intact.
  const cloud = createFakeCloud({ 'POST /api/v1/messages': () => answers.shift()! });
  const api = {
    // Looks at the next answer without taking it, and ends the session before the post goes out.
    // isOutage decides how that is reported: no_jwt when signed out, network:sign-in in an outage.
    async postRaw(path: string, body?: object) {
      const isOutage = answers[0] === 'session over';
      if (isOutage || answers[0] === 'signed out') Object.assign(cloud.session, { jwt: null, isOutage });
      return cloud.api.postRaw(path, body);
    },
  };
  // Each account but platform:43 counts as owned, which gives the last test its account_not_found.
  const send = createMailSend(api, (accountId) => accountId !== 'platform:43');
  return { ...cloud, send };
}

// A barrier left standing would turn later sends into local_mail_erasing.
afterEach(releaseEraseSendBarrier);

/**
 * The strict comparison tells a missing key from an undefined one, so retryAfterSeconds must be
 * absent wherever rest doesn't name it.
 */
const refused = (reason: string, phase: string, rest: object = {}) => ({ ok: false, reason, phase, ...rest });
const success = (providerMessageId: string | null, idempotentReplay = false) => ({
  ok: true,
  providerMessageId,
  idempotentReplay,
});

/**
 * The phase matters as much as the reason. A 500 to the first post is a plain server_answered,
 * while a 502 after the token is uncertain, as the letter may have gone. A wait of 31536000
 * seconds is cut to 3600.
 */
const cases: [what: string, answers: FakeAnswer[], expected: object][] = [
  ['sent at once', [SENT], success('gmail-abc')],
  ['sent, with an answer that nobody can read', [{ status: 202 }], success(null)],
  [
    'a page for people in its place',
    [{ status: 200, isForeign: true }],
    refused('post_transport_uncertain:bad_response', 'unanswered_may_have_sent'),
  ],
  [
    'such a page after the token',
    [ASKS, { status: 200, isForeign: true }],
    refused('post_transport_uncertain:bad_response', 'confirm_leg'),
  ],
  ['sent after its token', [ASKS, SENT], success('gmail-abc')],
  [
    'sent before, with a wrapped token',
    [
      { status: 428, body: { message: { response: { confirm_token: TOKEN } } } },
      { status: 200, body: { idempotentReplay: true } },
    ],
    success(null, true),
  ],
  [
    'a token that is only text',
    [{ status: 428, body: { confirm_token: 'x' } }],
    refused('confirm_token_missing', 'server_answered'),
  ],
  ['no token', [{ status: 428 }], refused('confirm_token_missing', 'server_answered')],
  ['a refusal', [{ status: 403, body: {} }], refused('forbidden', 'server_answered')],
  ['a fault of the server', [{ status: 500, body: {} }], refused('http_500', 'server_answered')],
  [
    'a server that wants a year of peace',
    [{ status: 429, body: {}, retryAfter: '31536000' }],
    refused('http_429', 'server_answered', { retryAfterSeconds: 3600 }),
  ],
  ['nobody signed in', ['signed out'], refused('no_jwt', 'local_refusal')],
  ['a session that ended in an outage', ['session over'], refused('network:sign-in', 'first_post_unanswered')],
  ['no answer', ['ECONNRESET'], refused('network:ECONNRESET', 'first_post_unanswered')],
  ['a session that ends in between', [ASKS, 'signed out'], refused('no_jwt', 'confirm_leg')],
  ['an outage in between', [ASKS, 'session over'], refused('network:sign-in', 'confirm_leg')],
  ['a session that is over in between', [ASKS, { status: 401, body: {} }], refused('unauthorized', 'confirm_leg')],
  ['no answer to the token', [ASKS, 'reset'], refused('post_transport_uncertain:network:reset', 'confirm_leg')],
  [
    'a gateway’s answer to the token',
    [ASKS, { status: 502 }],
    refused('post_transport_uncertain:http_502', 'confirm_leg'),
  ],
];

for (const [what, answers, expected] of cases) {
  test(`a letter through the cloud: ${what}`, async () => {
    const { bodies, send } = open(...answers);
    assert.deepEqual(await send(LETTER), expected);
    const first = {
      account_id: 42,
      idempotency_key: 'key-1',
      to: ['bo@mail.example'],
      cc: [],
      bcc: [],
      references: ['<1@mail.example>'],
      text: 'Hi',
    };
    // The second body must equal the first plus the token. The slice fits the list to the posts
    // made, so rows that end after one post share this check with those that make two.
    assert.deepEqual(bodies, [first, { ...first, confirm_token: TOKEN }].slice(0, bodies.length));
  });
}

// Both sends must use the same function, which remembers that a letter went without a token. A
// fresh one would report the lost answer as first_post_unanswered, as in the table.
test('a cloud that has sent without a token may do so again, and not answer', async () => {
  const { send } = open(SENT, 'reset');
  await send(LETTER);
  assert.deepEqual(await send(LETTER), refused('post_transport_uncertain:network:reset', 'unanswered_may_have_sent'));
});

test('files go with the letter, and a letter without a key gets one for both of its ways', async () => {
  const { bodies, send } = open(ASKS, SENT);
  const { idempotencyKey: _, ...letter } = LETTER;
  const file = { filename: 'a.pdf', mimeType: '', base64: 'aGk=' };
  // Of the three files only the first should cross: the second has no name and the third no
  // content. Its empty mimeType becomes application/octet-stream.
  await send({ ...letter, attachments: [file, { ...file, filename: '' }, { ...file, base64: '' }] });
  const [first, second] = bodies as { idempotency_key: string; attachments: unknown }[];
  assert.deepEqual(first!.attachments, [{ ...file, mimeType: 'application/octet-stream' }]);
  // The key is random, so only its presence is checked here. That both posts carry the same one
  // follows from the comparison below.
  assert.match(first!.idempotency_key, /./);
  assert.deepEqual(second, { ...first, confirm_token: TOKEN });
});

test('what has no way to the cloud never leaves', async () => {
  const { asked, send } = open();
  const answers: PlatformSendResult[] = [
    await send({ ...LETTER, accountId: 'acc:ann@mail.example' }),
    await send({ ...LETTER, to: [] }),
    await send({ ...LETTER, accountId: 'platform:43' }),
  ];
  // Taken only now because send checks the barrier first; earlier, it would have hidden the other
  // three reasons.
  acquireEraseSendBarrier();
  answers.push(await send(LETTER));
  assert.deepEqual(answers, [
    refused('not_platform_account', 'local_refusal'),
    refused('no_recipients', 'local_refusal'),
    refused('account_not_found', 'local_refusal'),
    refused('local_mail_erasing', 'local_refusal'),
  ]);
  // No answers were prepared, and no request may have been made either.
  assert.deepEqual(asked, []);
});
