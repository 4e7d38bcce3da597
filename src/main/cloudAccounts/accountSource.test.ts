import assert from 'node:assert/strict';
import { test } from 'vitest';
import { createFakeCloud, type FakeAnswer, ok } from '../auth/fakeCloud.ts';
import { PlatformAccountSource, resolveCapabilities } from './accountSource.ts';

const GRANTS = { html: true, send: true, triage: true };
const ROWS = [
  { id: 7, provider: 'google', account_email: ' ann@mail.example ', display_name: 'Ann', mail_capabilities: GRANTS },
  { id: 8, provider: 'm365', account_email: 'ann@work.example', display_name: ' ' },
  { id: 0, provider: 'proton', account_email: 'ann@proton.example', display_name: null, capabilities: { send: true } },
];
const NO_MAILBOXES = [
  { id: 1, provider: 'whatsapp', account_email: 'ann@mail.example' },
  { id: 2, provider: 'constructor', account_email: 'ann@mail.example' },
  { id: 3, account_email: 'ann@mail.example' },
  { id: '4', provider: 'google', account_email: 'ann@mail.example' },
  { id: 1.5, provider: 'google', account_email: 'ann@mail.example' },
  { id: -6, provider: 'google', account_email: 'ann@mail.example' },
  { id: 5, provider: 'google', account_email: ' ' },
  { id: 6, provider: 'google' },
  null,
];
const NONE = { bodyHtml: false, send: false, triage: false, move: false, delete: false };
const summary = (id: number, email: string, rest: object) => ({
  account_id: `platform:${id}`,
  email,
  display_name: email,
  source: 'platform',
  capabilities: NONE,
  oauth_provider: null,
  ...rest,
});

const lists: [what: string, answer: FakeAnswer, expected: object][] = [
  [
    'the mailboxes among what is linked, in order',
    ok({ items: [...NO_MAILBOXES, ...ROWS], total: 99 }),
    {
      ok: true,
      accounts: [
        summary(7, 'ann@mail.example', {
          display_name: 'Ann',
          capabilities: { bodyHtml: true, send: true, triage: true, move: true, delete: false },
          oauth_provider: 'google',
        }),
        summary(8, 'ann@work.example', { oauth_provider: 'm365' }),
        summary(0, 'ann@proton.example', { capabilities: { ...NONE, send: true } }),
      ],
    },
  ],
  ['that nothing is linked', ok({ items: [] }), { ok: true, accounts: [] }],
  ['a busy cloud', { status: 503, body: {} }, { ok: false, reason: 'http', detail: 'http_503' }],
  ['a broken line', 'timeout', { ok: false, reason: 'network', detail: 'network:timeout' }],
  ['what is no list', ok({ items: 'none' }), { ok: false, reason: 'bad_response', detail: 'bad_response' }],
  [
    'more than anybody has linked',
    ok({
      items: Array.from({ length: 201 }, () => ({ id: 7, provider: 'google', account_email: 'ann@mail.example' })),
    }),
    { ok: false, reason: 'bad_response', detail: 'bad_response' },
  ],
  ['what is no JSON', { status: 200 }, { ok: false, reason: 'bad_response', detail: 'bad_response' }],
];

for (const [what, answer, expected] of lists) {
  test(`the list of linked mailboxes tells ${what}`, async () => {
    const { api } = createFakeCloud({ 'GET /api/v1/providers': answer });
    assert.deepEqual(await new PlatformAccountSource(api).listResult(), expected);
  });
}

test('the list of linked mailboxes tells that nobody is signed in, and asks nobody', async () => {
  const { api, asked, session } = createFakeCloud({});
  session.jwt = null;
  const answer = await new PlatformAccountSource(api).listResult();
  assert.deepEqual([answer, asked], [{ ok: false, reason: 'no_jwt', detail: 'no_jwt' }, []]);
});

test('a mailbox may do only what the cloud grants in so many words', () => {
  const verdicts = [
    { capabilities: { bodyHtml: 'true', triage: 1, send: 'yes', move: {}, delete: null } },
    { capabilities: [true] },
    { mail_capabilities: { html: true, triage: false }, capabilities: { send: true, delete: true } },
    { mail_capabilities: null, capabilities: { delete: true } },
  ].map((row) => resolveCapabilities(row));
  assert.deepEqual(verdicts, [NONE, NONE, { ...NONE, bodyHtml: true }, { ...NONE, delete: true }]);
});
