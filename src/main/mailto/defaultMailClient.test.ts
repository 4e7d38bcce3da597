/*
 * Checks, with settings kept in memory, that the user's wish and the system's answer are reported
 * apart from each other.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { MemoryStore } from '../settings/persistentStore.ts';
import { createDefaultMailClient } from './defaultMailClient.ts';

test('a registration that the system refuses never looks like success', async () => {
  // A refusal can be an answer of false or a rejected promise; neither may throw or undo the wish.
  for (const setDefaultFor of [async () => false, () => Promise.reject(new Error('no permission'))]) {
    const client = createDefaultMailClient(new MemoryStore(), { isDefaultFor: async () => false, setDefaultFor });
    assert.deepEqual(await client.readMailtoDefaultClientState(), { preferred: false, isDefault: false });
    assert.deepEqual(await client.setPreferred(true), { preferred: true, isDefault: false });
  }
});
