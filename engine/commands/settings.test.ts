/*
 * Checks the write probe against a lock held through a second connection, on the mail store and
 * then on the queue: it must fail within five seconds, and succeed once the lock is gone.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'vitest';
import type { EventOf } from '../../src/engine/events.ts';
import { openNewStore, startEngineParts } from '../../tools/engineParts.ts';
import { openKeyed } from '../store/open.ts';
import { createSettingsFamily } from './settings.ts';

test('whoever asks whether acts on mail can be written down hears soon that another program holds a file', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'probe-'));
  const [database, queue] = [openNewStore(folder), openNewStore(folder)];
  const { handlers } = createSettingsFamily({ ...startEngineParts(database).parts, database, queue });
  const probe = async () => {
    const answer = await handlers.probe_store_write!({ command: 'probe_store_write', request_id: 1 });
    return answer as EventOf<'store_write_probe'>;
  };
  for (const { name } of [database, queue]) {
    const other = openKeyed(name, 'ab'.repeat(32));
    // Takes the write lock at once, without writing anything, and keeps it until the rollback.
    other.exec('BEGIN IMMEDIATE');
    const { ok, error, elapsed_ms: elapsedMs } = await probe();
    assert.deepEqual([ok, error, elapsedMs < 5000], [false, 'database is locked', true]);
    other.exec('ROLLBACK');
    assert.equal((await probe()).ok, true);
  }
  // The probes shortened this wait, and must have put it back even after failing.
  assert.equal(database.pragma('busy_timeout', { simple: true }), 10_000);
});
