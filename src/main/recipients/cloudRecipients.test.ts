import assert from 'node:assert/strict';
import { test } from 'vitest';
import { createFakeCloud, ok } from '../auth/fakeCloud.ts';
import { recipientsFromCloud } from './cloudRecipients.ts';

test('the cloud names each recipient once, and none without an address', async () => {
  const rows = [
    { email: 'Priya@mail.example', avatarUrl: 'https://a.example/p' },
    { email: 'priya@mail.example', name: 'Priya' },
    { email: 'not-an-email' },
    { name: 'Bo' },
    { email: 'bo@mail.example', name: 'Bo', source: 'recent' },
  ];
  const { api, asked, routes } = createFakeCloud({ 'GET /api/v1/recipients?': ok({ recipients: rows }) });
  const ask = recipientsFromCloud(api);
  assert.deepEqual(await ask('a b', 5), {
    ok: true,
    suggestions: [
      { name: null, email: 'Priya@mail.example', avatarUrl: 'https://a.example/p', source: 'contact' },
      { name: 'Bo', email: 'bo@mail.example', avatarUrl: null, source: 'recent' },
    ],
  });
  assert.deepEqual(asked, ['GET /api/v1/recipients?q=a+b&limit=5']);
  routes['GET /api/v1/recipients?'] = ok({ total: 0 });
  assert.deepEqual(await ask('a', 5), { ok: false, reason: 'bad_response' });
});
