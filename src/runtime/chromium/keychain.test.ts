/*
 * Checks how a keychain gets its key and what it does without one. Most tests pass `openKeychain`
 * an entry held in memory in place of the system's, so the fetching, the read-back and the
 * encryption run for real while no keyring is asked. The last one takes the path through a key
 * file on disk.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'vitest';
import type { Keychain } from '../desktop.ts';
import { openKeychain, takeKeychain, type KeyEntry } from './keychain.ts';

/**
 * The address need not lead anywhere: `openKeychain` just looks whether one is set.
 */
const env = { DBUS_SESSION_BUS_ADDRESS: 'unix:path=/nowhere' };
const options = { platform: 'linux' as const, env, service: 'Test' };

/**
 * The parameter itself is the store. With `keeps` false a write is lost, so the read-back finds
 * null.
 */
function memoryEntry(content: Uint8Array | null, keeps = true): KeyEntry {
  return {
    read: async () => content,
    write: async (key) => {
      if (keeps) content = key;
    },
  };
}

// `first` writes a new key into the shared entry and `again` reads it, while `other` makes its own
// in a separate entry.
test('strings come back only unchanged and only with the key that encrypted them', async () => {
  const entry = memoryEntry(null);
  const first = await openKeychain(options, async () => entry);
  const again = await openKeychain(options, async () => entry);
  const other = await openKeychain(options, async () => memoryEntry(null));
  const secret = first.encryptString('pässword');
  assert.deepEqual([first.backend(), again.decryptString(secret)], ['secret_service', 'pässword']);
  // Each call draws a new nonce, so equal texts encrypt differently.
  assert.notDeepEqual(first.encryptString('pässword'), secret);
  assert.throws(() => other.decryptString(secret));
  // Flips one bit of the last encrypted byte, which the authentication tag must catch.
  secret[secret.length - 1]! ^= 1;
  assert.throws(() => again.decryptString(secret));
});

const broken = new Error('locked');
/**
 * Each case fails at another step: before the entry is opened, on opening it, on reading the new
 * key back, and on the length of 3 bytes where 32 are needed.
 */
const withoutKeyring = [
  { name: 'no message bus', env: {}, entry: async () => memoryEntry(null) },
  { name: 'a keyring that refuses', env, entry: async () => Promise.reject(broken) },
  { name: 'a keyring that forgets', env, entry: async () => memoryEntry(null, false) },
  { name: 'a damaged key, which stays as it is', env, entry: async () => memoryEntry(new Uint8Array(3)) },
];
for (const { name, env, entry } of withoutKeyring) {
  test(`unavailable with ${name}`, async () => {
    const keychain = await openKeychain({ ...options, env }, entry);
    assert.deepEqual([keychain.backend(), keychain.isEncryptionAvailable()], ['unavailable', false]);
    assert.throws(() => keychain.encryptString('x'));
  });
}

test('a keychain that is unlocked only after the start is taken all the same', async () => {
  const unlocked = Promise.withResolvers<KeyEntry>();
  const taken: Keychain[] = [];
  const opening = openKeychain(options, () => unlocked.promise);
  // After 1 ms the wait ends without a keychain, but `take` stays attached to the opening promise.
  // It was attached before the `await` below, so it has run by the time that continues.
  await takeKeychain(opening, (keychain) => void taken.push(keychain), 1);
  assert.equal(taken.length, 0);
  unlocked.resolve(memoryEntry(null));
  await opening;
  assert.equal(taken[0]?.backend(), 'secret_service');
});

test('a key file serves the next start too and belongs to the user alone', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tavren-key-'));
  const keyFile = join(folder, 'key');
  const secret = (await openKeychain({ ...options, keyFile })).encryptString('x');
  assert.equal((await openKeychain({ ...options, keyFile })).decryptString(secret), 'x');
  // The mask leaves the permission bits and strips the file type.
  assert.equal(statSync(keyFile).mode & 0o777, 0o600);
  rmSync(folder, { recursive: true });
});
