import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { SyncState } from '../../engine/events.ts';
import { createSyncReports } from './syncReports.ts';

const failed: SyncState = { state: 'error', message: 'auth_required: no' };
const cases: { name: string; said: SyncState[]; told: SyncState[] }[] = [
  {
    name: 'a fault and the attempt after it',
    said: [failed, { state: 'connecting' }],
    told: [failed, { state: 'connecting' }],
  },
  {
    name: 'only the end of a synchronisation',
    said: [failed, { state: 'syncing', progress: 0.5 }, { state: 'idle' }],
    told: [{ state: 'idle' }],
  },
  {
    name: 'nothing of a former server',
    said: [{ state: 'idle' }, { state: 'connecting', starts_over: true }, { state: 'syncing', progress: 0.1 }],
    told: [{ state: 'syncing', progress: 0.1 }],
  },
  {
    name: 'a first attempt',
    said: [{ state: 'connecting' }, { state: 'syncing', progress: null }],
    told: [{ state: 'syncing', progress: null }],
  },
];

for (const { name, said, told } of cases) {
  test(`a new page is told ${name}`, () => {
    const reports = createSyncReports(() => 7);
    for (const state of said) reports.observe({ event: 'sync_status', account_id: 'a', state });
    assert.deepEqual(
      reports.all(),
      told.map((state) => ({ event: 'sync_status', account_id: 'a', state, said_ms: 7 })),
    );
    reports.observe({ event: 'account_state', account_id: 'a', state: { state: 'removed' } });
    assert.deepEqual(reports.all(), []);
  });
}
