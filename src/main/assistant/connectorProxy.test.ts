/*
 * Checks what a page can get out of the cloud by way of the main process: which capabilities it
 * may call, what it learns of the session and which conversations are reported. The cloud is a
 * fake that notes each request and gives one fixed answer. The clock and the token are plain
 * variables that a test changes between calls, so lapse and renewal need no waiting.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { PAGE_TOKEN } from '../../../bridge/assistant.ts';
import type { PlatformPostText } from '../auth/platformApiClient.ts';
import { createConnectorConfig, createConnectorProxy } from './connectorProxy.ts';
import { createContextAwareness } from './contextAwareness.ts';

function api(answer: PlatformPostText = { ok: true, status: 201, text: '{ "intent" : " x " }' }) {
  const asked: string[][] = [];
  const postText = async (...request: [string, string]) => (asked.push(request), answer);
  return { asked, postText };
}

test('a page reaches the capabilities that stand in the list, and nothing else', async () => {
  const { asked, postText } = api();
  const proxy = createConnectorProxy({ postText }, () => 'a.b.c');
  // Near misses of a listed path, which show that it must match exactly: no parent folders,
  // leading slash, query or other case.
  const others = [
    'admin/users',
    'brief/generate/../../x',
    '/brief/generate',
    'brief/generate?x=1',
    'BRIEF/GENERATE',
    '',
  ];
  // The commit of an action is among the refused ones: through here it would reach the cloud
  // without the question and its token.
  for (const path of [...others, 'action/commit', 'draft/send', 7, null]) {
    assert.deepEqual(await proxy(path, '{}'), { ok: false, reason: 'bad_path' });
  }
  assert.deepEqual(await proxy('brief/generate', {}), { ok: false, reason: 'bad_body' });
  assert.equal(asked.length, 0);
  // The blank before the braces and those in the answer must survive, as the text is passed on and
  // not parsed and written anew.
  assert.deepEqual(await proxy('brief/generate', ' {}'), { ok: true, status: 201, body: '{ "intent" : " x " }' });
  assert.deepEqual(asked, [['/api/v1/tavren-mail/brief/generate', ' {}']]);
  // An answer that quotes the request's token back is the one way it could reach the page, so the
  // placeholder must stand in its place.
  const quoting = api({ ok: true, status: 502, text: 'authorization: Bearer a.b.c' });
  assert.deepEqual(await createConnectorProxy(quoting, () => 'a.b.c')('brief/generate', '{}'), {
    ok: true,
    status: 502,
    body: `authorization: Bearer ${PAGE_TOKEN}`,
  });
});

test('a page never gets the token, and keeps its assistant while a sign-in is renewed', () => {
  // The expiry is in seconds: 2000 is 1000 seconds after the clock of 1,000,000 ms below, far
  // short of the 30 days that the page is told.
  const claims = Buffer.from(JSON.stringify({ exp: 2000, entitlements: ['tavren', 'kelvo'] })).toString('base64url');
  let jwt: string | null = `a.${claims}.c`;
  let isSignedOut = false;
  const read = createConnectorConfig({
    apiUrl: () => 'https://cloud',
    getJwt: () => jwt,
    isSignedOut: () => isSignedOut,
    now: () => 1_000_000,
  });
  const session = { token: PAGE_TOKEN, entitlements: ['tavren', 'kelvo'] };
  assert.deepEqual(read(), {
    url: 'https://cloud',
    // The token ends sooner, and is renewed without the page.
    session: { ...session, expiresAt: new Date(1_000_000 + 30 * 24 * 3_600_000).toISOString() },
  });
  // No token, but not signed out either: the entitlements of the last read must still be given.
  jwt = null;
  assert.deepEqual({ ...read().session, expiresAt: '' }, { ...session, expiresAt: '' });
  isSignedOut = true;
  assert.equal(read().session, null);
});

test('the cloud hears once which conversation is looked at, by its subject alone', async () => {
  const { asked, postText } = api({ ok: false, reason: 'network:gone' });
  const lines: string[] = [];
  let [now, jwt] = [0, null as string | null];
  const awareness = createContextAwareness(
    { postText },
    { getJwt: () => jwt, log: (line) => lines.push(line), now: () => now },
  );
  const name = () => (JSON.parse(asked.at(-1)![1]!) as { doc: { filename: string } }).doc.filename;
  // Without a token nothing is sent, and the conversation must not count as reported: the same one
  // goes out below once there is a token.
  awareness.reportThreadFocus({ threadId: 'a' });
  jwt = 'jwt';
  awareness.reportThreadFocus({ threadId: '' });
  assert.equal(asked.length, 0);
  // Checked without waiting, so the request has to leave within the call itself. The subject is
  // trimmed first and then cut to 200 characters.
  awareness.reportThreadFocus({ threadId: 'a', subject: ` ${'s'.repeat(300)}` });
  assert.equal(name(), 's'.repeat(200));
  // Just under five seconds later the same conversation stays unreported, even with a new subject.
  now = 4999;
  awareness.reportThreadFocus({ threadId: 'a', subject: 'Hello' });
  assert.equal(asked.length, 1);
  // A blank subject gives way to a name made of the first 32 characters of the id.
  awareness.reportThreadFocus({ threadId: 'b'.repeat(40), subject: ' ' });
  assert.equal(name(), `thread-${'b'.repeat(32)}`);
  // The clock stands still, yet this one is sent, since another conversation was looked at in
  // between.
  awareness.reportThreadFocus({ threadId: 'a' });
  assert.equal(asked.length, 3);
  // Lets the failed request settle, as its failure is logged only after the call has returned.
  await Promise.resolve();
  assert.equal(lines[0], '[context-awareness] document-opened failed: network:gone');
});
