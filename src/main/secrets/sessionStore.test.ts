/*
 * Drives the session store in temporary folders, with the fake keychain and, in the first test, a
 * clock turned by hand. That test follows one session from storing through expiry, a changed key
 * and a damaged file to clearing. The other offers what must be refused and checks that no file
 * appeared.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'vitest';
import { createFakeCipher } from './fakeCipher.ts';
import { SessionStore } from './sessionStore.ts';

const EXPIRY = '2030-01-07T12:00:00Z';
const session = { token: 'token-of-this-session', entitlements: ['tavren', 'other', 42, 'ostrel'], expiresAt: EXPIRY };

test('a session is offered until it expires, and is never written in the clear', () => {
  const dir = mkdtempSync(join(tmpdir(), 'session-'));
  // One millisecond before the expiry. Adding 1 makes both equal, and a session counts only while
  // its expiry is later than now.
  let now = Date.parse(EXPIRY) - 1;
  const cipher = createFakeCipher();
  const store = new SessionStore(dir, cipher, () => now);
  assert.equal(store.get(), null);
  assert.equal(store.set(session), true);
  assert.ok(!readFileSync(store.filePath).includes(session.token), store.filePath);
  assert.deepEqual(store.get(), { ...session, entitlements: ['tavren', 'ostrel'] });
  now += 1;
  assert.equal(store.get(), null);
  now -= 1;
  cipher.key = 'another';
  assert.equal(store.get(), null);
  // Valid JSON, but taking members from null throws, which the record reads as nothing stored.
  writeFileSync(store.filePath, 'null');
  assert.equal(store.get(), null);
  store.clear();
  store.clear();
  assert.equal(existsSync(store.filePath), false);
});

test('what is no session, or cannot be encrypted, is not stored', () => {
  const cipher = createFakeCipher();
  const store = new SessionStore(mkdtempSync(join(tmpdir(), 'session-')), cipher);
  for (const fault of [{ token: ' ' }, { expiresAt: 'soon' }, { entitlements: 'tavren' }]) {
    assert.equal(store.set({ ...session, ...fault }), false);
  }
  cipher.isAvailable = false;
  assert.equal(store.set(session), false);
  assert.equal(existsSync(store.filePath), false);
});
