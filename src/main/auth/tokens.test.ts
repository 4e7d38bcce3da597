/*
 * Checks how a sign-in is read back, from a token's claims and from the stored files, and that
 * what is damaged, incomplete or over reads as null. Tokens are made around one fixed moment,
 * which the readers also get as their clock. In the last test both stores share a folder and a
 * cipher, and each step builds on the one before.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'vitest';
import { createFakeCipher } from '../secrets/fakeCipher.ts';
import { RememberedCredentialStore } from './rememberedCredentials.ts';
import { sessionFromJwt, ttlSecondsFromJwt } from './sessionFromJwt.ts';
import { parseTokenSession, TavrenSessionStore } from './tokenSessionStore.ts';

const NOW = Date.UTC(2030, 0, 7, 12);
const jwt = (claims: unknown) => `h.${Buffer.from(JSON.stringify(claims)).toString('base64url')}.s`;
const exp = NOW / 1000 + 900;

test('a token tells its end and what it opens; what is none, or over, tells nothing', () => {
  const read = (token: string) => sessionFromJwt(token, () => NOW)?.entitlements ?? null;
  assert.equal(sessionFromJwt(jwt({ exp }), () => NOW)?.expiresAt, '2030-01-07T12:15:00.000Z');
  assert.deepEqual(read(jwt({ exp })), ['tavren']);
  assert.deepEqual(read(jwt({ exp, entitlements: ['tavren', 'other', 42, 'ostrel'] })), ['tavren', 'ostrel']);
  const others = ['', 'a.b', 'a..c', 'h.bm9wZQ.s', `${jwt({ exp })}.x`];
  // An `exp` equal to the clock is already over, one in a string is refused, and 1e300 lies beyond
  // what a Date can hold.
  const claims = [{}, null, { exp: `${exp}` }, { exp: NOW / 1000 }, { exp: 1e300 }];
  assert.deepEqual([...others, ...claims.map(jwt)].filter(read), []);
});

test('a clock that is wrong makes no token last longer than it does', () => {
  const token = jwt({ iat: exp - 900, exp });
  // The token lives 900 seconds from NOW. Two hours behind, 8100 seconds seem left and are cut to
  // 900; ten minutes ahead, 300 are left; two hours ahead it seems over, and its full life counts.
  const lifeBy = (minutesAhead: number) => ttlSecondsFromJwt(token, () => NOW + minutesAhead * 60_000);
  assert.deepEqual([-120, 0, 10, 120].map(lifeBy), [900, 900, 300, 900]);
});

test('half a grant is no session', () => {
  const grant = { accessToken: 'a', refreshToken: 'r', deviceIdHash: 'a1'.repeat(32), deviceSeed: 's' };
  assert.deepEqual(parseTokenSession({ ...grant, more: 1 }), grant);
  assert.deepEqual(parseTokenSession({ accessToken: 'a', more: 1 }), { accessToken: 'a' });
  const { deviceSeed: _, ...partial } = grant;
  // An access token alone would pass, but `partial` has begun a grant and lacks its seed, so the
  // whole record is refused.
  const faults = [
    null,
    {},
    { accessToken: '' },
    partial,
    { ...grant, deviceIdHash: 'A1'.repeat(32) },
    { ...grant, refreshToken: 7 },
  ];
  assert.deepEqual(faults.filter(parseTokenSession), []);
});

test('a file that can’t be read is no sign-in, and forgetting leaves nothing behind', () => {
  const dir = mkdtempSync(join(tmpdir(), 'tokens-'));
  const cipher = createFakeCipher();
  const session = new TavrenSessionStore(dir, cipher);
  const remembered = new RememberedCredentialStore(dir, cipher);
  const sealed = (record: unknown, v = 1) =>
    JSON.stringify({ v, payload: cipher.encryptString(JSON.stringify(record)).toString('base64') });
  const broken = ['', 'not json', 'null', '{"v":1}', '{"v":1,"payload":7}', '{"v":1,"payload":"eA=="}'];
  // Has the fields of both stores, so that one text can be written to either file.
  const whole = { accessToken: 'a', email: 'a@x.example', password: 'p' };
  for (const text of [...broken, sealed(whole, 2), sealed({ email: 'a@x.example', password: ' ' })]) {
    for (const { filePath } of [session, remembered]) writeFileSync(filePath, text);
    assert.deepEqual([session.get(), remembered.get()], [null, null], text);
  }
  assert.equal(remembered.set({ email: 'a@x.example', password: 'p' }), true);
  writeFileSync(`${remembered.filePath}.0123456789ab.tmp`, 'half written');
  cipher.isAvailable = false;
  // Else the earlier user's password would sign in for the next one.
  assert.equal(remembered.set({ email: 'b@x.example', password: 'p' }), false);
  session.clear();
  // The file is gone by now, and clearing again must not throw.
  session.clear();
  assert.deepEqual(readdirSync(dir), []);
});
