/*
 * Runs the triage and permission calls of the whole platform mail client against a fake cloud with
 * three linked accounts. Tables give the request, the routes that differ and the expected answer,
 * and also check what reached the cloud, so that a refusal is shown to have changed nothing. Two
 * longer tests keep one client over several calls: one withdraws a right in between, the other
 * follows a star from triage into the list.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { PlatformPermissionCapability, PlatformTriageRequest } from '../../../bridge/cloud.ts';
import { createFakeCloud, type FakeRoutes, ok } from '../auth/fakeCloud.ts';
import { createPlatformMailClient } from './platformMailClient.ts';

const GRANTS = { send: false, triage: true };
/**
 * The address is built from the id, so that row 7 has the one MESSAGE names as its account_id.
 */
const row = (id: number, provider: string, mail_capabilities: object = GRANTS) => ({
  id,
  provider,
  account_email: `${id}@mail.example`,
  mail_capabilities,
});
/**
 * Account 7 may triage, 8 has no rights at all, and 9 has a provider without a permission page. An
 * account 10 is missing on purpose of the permission cases below.
 */
const PROVIDERS = ok({ items: [row(7, 'google'), row(8, 'm365', {}), row(9, 'proton')] });
/**
 * The blanks around ext must be gone in the change that is sent.
 */
const MESSAGE = { id: 42, channel_type: 'gmail', account_id: '7@mail.example', external_id: ' ext ' };
const ROUTES: FakeRoutes = {
  'GET /api/v1/providers': PROVIDERS,
  'GET /api/v1/messages/42': ok(MESSAGE),
  'PATCH /api/v1/mail/triage': { status: 204 },
};

/**
 * The routes are merged into a new object, so a test that replaces one later does not alter ROUTES
 * for the others.
 */
function open(routes: FakeRoutes = {}) {
  const cloud = createFakeCloud({ ...ROUTES, ...routes });
  return { ...cloud, mail: createPlatformMailClient({ api: cloud.api, isOwned: () => true }) };
}

/**
 * The thread id repeats the account before the message number, so the case for platform:8 has to
 * replace both.
 */
const ARCHIVE: PlatformTriageRequest = { accountId: 'platform:7', threadId: 'platform:7::msg:42', action: 'archive' };
const refused = (reason: string, rest: object = {}) => ({ ok: false, reason, ...rest });
const busy = { status: 429, body: {}, retryAfter: '5' };

/**
 * The last column lists the bodies the cloud received. An empty one means that the refusal came
 * before the change was sent, even where providers or the message had already been read.
 */
const wishes: [what: string, request: object, routes: FakeRoutes, answer: object, changed: object[]][] = [
  ['archive', {}, {}, { ok: true }, [{ account_id: 7, message_id: 'ext', action: 'archive' }]],
  [
    'move',
    { action: 'move', targetFolderId: ' work ' },
    {},
    { ok: true },
    [{ account_id: 7, message_id: 'ext', action: 'move', target_folder_id: 'work' }],
  ],
  ['move nowhere', { action: 'move', targetFolderId: ' ' }, {}, refused('move_needs_target'), []],
  ['delete', { action: 'delete' }, {}, refused('invalid_action'), []],
  [
    'what only another mailbox may do',
    { accountId: 'platform:8', threadId: 'platform:8::msg:42' },
    {},
    refused('triage_not_advertised'),
    [],
  ],
  [
    'what the provider has no name for',
    {},
    { 'GET /api/v1/messages/42': ok({ ...MESSAGE, external_id: '' }) },
    refused('no_external_id'),
    [],
  ],
  [
    'something while the line is broken',
    {},
    { 'GET /api/v1/providers': 'reset' },
    refused('account_unresolved', { detail: 'network:reset' }),
    [],
  ],
  [
    'something of a busy cloud',
    {},
    { 'GET /api/v1/messages/42': busy },
    refused('message_read_failed', { detail: 'http_429', retryAfterSeconds: 5 }),
    [],
  ],
];

for (const [what, request, routes, answer, changed] of wishes) {
  test(`the cloud is asked to ${what}`, async () => {
    const { bodies, mail } = open(routes);
    assert.deepEqual(await mail.triage({ ...ARCHIVE, ...request }), answer);
    assert.deepEqual(bodies, changed);
  });
}

// Passes only because triage looks the mailbox up anew each time. With a remembered one, the
// second call would still find the right.
test('a right that is taken back counts from the next change on', async () => {
  const { mail, routes } = open();
  assert.deepEqual(await mail.triage(ARCHIVE), { ok: true });
  routes['GET /api/v1/providers'] = ok({ items: [row(7, 'google', {})] });
  assert.deepEqual(await mail.triage(ARCHIVE), refused('triage_not_advertised'));
});

// Message 42 gets the star, yet the list holds 50 and 51. Message 50 shares the chat id boats and
// shows the star; 51 has no chat id and stays without.
test('a star that was given here stays with its conversation, also when that is answered', async () => {
  const { mail, routes } = open();
  const message = { ...MESSAGE, chat_external_id: 'boats' };
  routes['GET /api/v1/messages/42'] = ok(message);
  routes['GET /api/v1/messages?'] = ok({
    items: [
      { ...message, id: 50 },
      { ...message, id: 51, chat_external_id: '' },
    ],
  });
  const starred = async () => (await mail.list({ accountId: 'platform:7' })).headers.map((header) => header.starred);
  await mail.triage({ ...ARCHIVE, action: 'star' });
  assert.deepEqual(await starred(), [true, undefined]);
  await mail.triage({ ...ARCHIVE, action: 'unstar' });
  assert.deepEqual(await starred(), [undefined, undefined]);
});

const BOTH: PlatformPermissionCapability[] = ['email_send', 'email_modify'];
const CONSENT = 'https://accounts.google.com/consent';
/**
 * The last column is the capabilities value as it stands in the address, with the comma encoded as
 * %2C; undefined means that no page was asked for. The unknown calendar is dropped beside valid
 * names, but refused when it is alone.
 */
const permissions: [accountId: string, wanted: string[], said: object, answer: object, asked: string | undefined][] = [
  ['platform:7', [...BOTH, 'calendar'], { url: CONSENT }, { ok: true, url: CONSENT }, 'email_send%2Cemail_modify'],
  ['platform:8', ['email_send'], { url: ' ' }, refused('no_url'), 'email_send'],
  ['platform:9', BOTH, {}, refused('provider_unsupported'), undefined],
  ['platform:10', BOTH, {}, refused('account_not_found'), undefined],
  ['platform:7', ['calendar'], {}, refused('no_capabilities'), undefined],
  ['acc:ann@mail.example', BOTH, {}, refused('not_platform_account'), undefined],
];

for (const [accountId, wanted, said, answer, query] of permissions) {
  test(`the provider’s page for ${wanted.join(' and ')} of ${accountId}`, async () => {
    const { asked, mail } = open({
      'GET /api/v1/providers/google/request-permissions?': ok(said),
      'GET /api/v1/providers/m365/request-permissions?': ok(said),
    });
    const capabilities = wanted as PlatformPermissionCapability[];
    assert.deepEqual(await mail.requestSendPermissions({ accountId, capabilities }), answer);
    // Without such a request find gives undefined, and the optional chain carries that through to
    // the comparison.
    assert.equal(asked.find((line) => line.includes('request-permissions'))?.split('capabilities=')[1], query);
  });
}
