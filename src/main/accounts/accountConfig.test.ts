import assert from 'node:assert/strict';
import { readdirSync } from 'node:fs';
import { test } from 'vitest';
import type { AccountTrustWire } from '../../engine/accounts.ts';
import { rejectReason } from './accountConfig.ts';
import { accountOf, createFakeStore } from './fakeAccounts.ts';

const ada = accountOf('ada');
const imap = (fields: object) => ({ ...ada, imap: { ...ada.imap, ...fields } });
const proxy = (fields: object) => ({ kind: 'socks5', host: 'proxy.example', port: 1080, ...fields }) as const;
const TOGETHER = 'certificate / proxy settings refused: proxy username and password must be given together';

const refusals: [value: unknown, error: string][] = [
  [null, 'account config must be an object'],
  [{ ...ada, account_id: '' }, 'account_id is required'],
  [{ ...ada, email: '   ' }, 'email is required'],
  [{ account_id: 'a' }, 'email is required'],
  [{ account_id: 'a', email: 'b' }, 'imap config is required'],
  [imap({ security: 'none' }), "imap security 'none' is rejected — plaintext credentials are not configurable"],
  [imap({ port: 0 }), 'invalid account config'],
  [imap({ password: '' }), 'invalid account config'],
  [{ ...ada, display_name: 42 }, 'invalid account config'],
  [{ ...ada, trust: { proxy: proxy({ username: 'u' }) } }, TOGETHER],
  [
    { ...ada, trust: { imap_loopback_cert_sha256: 'ab'.repeat(32) } },
    'certificate / proxy settings refused: a certificate pin only applies to a server on this computer (127.0.0.1 / localhost); the IMAP server is mail.example',
  ],
];

test('a configuration that cannot be is refused with its reason, and no file is made', () => {
  const { store, dir } = createFakeStore();
  for (const [value, error] of refusals) assert.deepEqual(store.add(value), { ok: false, error });
  assert.deepEqual(readdirSync(dir), []);
});

test('a list holds no secret, and unknown fields are not kept', () => {
  const withSecrets = {
    ...accountOf('zoe', { password: 'pw-secret' }),
    oauth: { mode: 'standalone' },
    trust: { proxy: proxy({ username: 'u', password: 'proxy-secret' }) },
  };
  const { store } = createFakeStore();
  for (const account of [withSecrets, ada]) assert.deepEqual(store.add(account), { ok: true });
  assert.equal('oauth' in (store.get(withSecrets.account_id) ?? {}), false);
  assert.deepEqual(store.list(), [
    {
      account_id: withSecrets.account_id,
      email: withSecrets.email,
      display_name: null,
      trust: { proxy: proxy({ username: 'u' }) },
    },
    { account_id: ada.account_id, email: ada.email, display_name: null },
  ]);
});

test('a blank proxy password keeps the stored one, and does not hide another fault', () => {
  const change = (trust: AccountTrustWire, port = 993) => ({ ...ada, imap: { ...ada.imap, port }, trust });
  const { store } = createFakeStore(change({ proxy: proxy({ username: 'old', password: 'kept' }) }));
  const edited = { proxy: proxy({ username: 'new', password: '' }) };
  assert.deepEqual(store.add(change(edited, 0)), { ok: false, error: 'invalid account config' });
  assert.deepEqual(store.add(change(edited)), { ok: true });
  assert.deepEqual(store.get(ada.account_id)?.trust?.proxy, proxy({ username: 'new', password: 'kept' }));
  assert.equal(rejectReason(change(edited)), TOGETHER);
});
