/*
 * Runs the readers and writers of the compose preferences against a small storage in memory,
 * checking both what a write answers and what the next read finds. Each call is handed its
 * storage, so the tests share no state. They cover delays out of range, formats kept by account,
 * and text or storage that fails.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import {
  COMPOSE_PREFS_KEY,
  readAccountComposeFormat,
  readUndoSendDelay,
  UNDO_SEND_DELAY_DEFAULT_MS,
  UNDO_SEND_DELAY_MAX_MS,
  writeAccountComposeFormat,
  writeUndoSendDelayMs,
} from './composePrefs.ts';

/**
 * Without an argument the key is absent and getItem gives null, as a browser's storage does. With
 * one, the storage begins with that text.
 */
function memory(stored?: string) {
  const entries = new Map(stored === undefined ? [] : [[COMPOSE_PREFS_KEY, stored]]);
  return {
    getItem: (key: string) => entries.get(key) ?? null,
    setItem: (key: string, text: string) => void entries.set(key, text),
  };
}

const refuse = () => {
  throw new Error('the storage is full');
};

test('a delay that is none leaves the stored one as it is', () => {
  const storage = memory();
  assert.deepEqual(readUndoSendDelay(storage), { ms: UNDO_SEND_DELAY_DEFAULT_MS, source: 'default' });
  // 30,000 is the limit itself, so the first refused number is 30,001. Zero comes last to show
  // that it is read back as stored and not taken for a missing value.
  for (const ms of [5000, 30_000, 0]) {
    assert.deepEqual(writeUndoSendDelayMs(ms, storage), { ok: true, recovered: false });
    for (const wrong of [UNDO_SEND_DELAY_MAX_MS + 1, -1, 1.5, '10', null]) {
      assert.deepEqual(writeUndoSendDelayMs(wrong, storage), { ok: false, reason: 'invalid_delay' });
    }
    assert.deepEqual(readUndoSendDelay(storage), { ms, source: 'stored' });
  }
});

test('each account has its own format, whatever it is called', () => {
  const storage = memory();
  writeUndoSendDelayMs(5000, storage);
  writeAccountComposeFormat('__proto__', 'plain', storage);
  writeAccountComposeFormat('ada', 'plain', storage);
  writeAccountComposeFormat('ada', 'html', storage);
  // 'constructor' was never written, yet every plain object inherits a member of that name; it has
  // to read as the default.
  assert.deepEqual(
    ['__proto__', 'ada', 'constructor'].map((accountId) => readAccountComposeFormat(accountId, storage)),
    [
      { format: 'plain', source: 'stored' },
      { format: 'html', source: 'stored' },
      { format: 'html', source: 'default' },
    ],
  );
  assert.deepEqual(writeAccountComposeFormat(' ', 'plain', storage), { ok: false, reason: 'invalid_account' });
  // Delay and formats lie in one stored record, so writing a format must carry the delay along.
  assert.equal(readUndoSendDelay(storage).ms, 5000);
});

test('preferences that nobody can read are replaced by the next choice; a storage that fails keeps nothing', () => {
  // The first does not parse; the other two are valid JSON but no record.
  for (const damaged of ['{', '[]', 'null']) {
    const storage = memory(damaged);
    assert.deepEqual(readUndoSendDelay(storage), { ms: UNDO_SEND_DELAY_DEFAULT_MS, source: 'unreadable' });
    assert.deepEqual(writeAccountComposeFormat('ada', 'plain', storage), { ok: true, recovered: true });
    assert.equal(readAccountComposeFormat('ada', storage).format, 'plain');
  }
  // The first storage can be read but not written, the second fails at reading already. Both have
  // to give the same reason.
  for (const storage of [
    { ...memory(), setItem: refuse },
    { getItem: refuse, setItem: refuse },
  ]) {
    assert.deepEqual(writeUndoSendDelayMs(5000, storage), { ok: false, reason: 'storage' });
    assert.deepEqual(writeAccountComposeFormat('ada', 'plain', storage), { ok: false, reason: 'storage' });
    assert.equal(readAccountComposeFormat('ada', storage).format, 'html');
  }
});
