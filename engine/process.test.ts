import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, test } from 'vitest';
import type { EngineEvent } from '../src/engine/events.ts';
import { encodeJsonFrame, FrameDecoder } from '../src/engine/frames.ts';
import { isMailboxRebuildingEvent } from '../src/engine/notices.ts';
import { openKeyed } from './store/open.ts';

const KEY = 'ab'.repeat(32);
const folder = mkdtempSync(join(tmpdir(), 'engine-process-'));
const path = join(folder, 'mail.db');
afterAll(() => rmSync(folder, { recursive: true }));

function startEngine(keyHex: string) {
  const child = spawn(process.execPath, [join(import.meta.dirname, 'main.ts'), '--db', path]);
  const decoder = new FrameDecoder();
  const events: EngineEvent[] = [];
  let words = '';
  child.stderr.on('data', (chunk) => (words += String(chunk)));
  child.stdin.on('error', () => {});
  const ended = once(child, 'close').then(([code]) => ({ code: code as number, words }));
  const command = (value: object) => void child.stdin.write(encodeJsonFrame(value));
  command({ store_key: keyHex });
  return {
    child,
    ended,
    command,
    /** Everything said until the answer to this request. */
    async until(requestId: number): Promise<EngineEvent[]> {
      while (!events.some((event) => 'request_id' in event && event.request_id === requestId)) {
        const [chunk] = (await once(child.stdout, 'data')) as [Buffer];
        decoder.push(chunk);
        events.push(...decoder.drainFrames().map((payload) => JSON.parse(String(payload)) as EngineEvent));
      }
      return events;
    },
  };
}

test(
  'lives as long as its input, answers what it cannot do, and says why it refuses a store',
  { timeout: 60_000 },
  async () => {
    const first = startEngine(KEY);
    first.command({ command: 'export_mbox', request_id: 1, account_id: 'acc:me', dest_path: '/nowhere' });
    assert.deepEqual(await first.until(1), [
      { event: 'task_result', request_id: 1, ok: false, error: 'unsupported: export_mbox' },
    ]);
    first.child.stdin.end();
    assert.deepEqual(await first.ended, { code: 0, words: '' });

    const stranger = await startEngine('cd'.repeat(32)).ended;
    assert.deepEqual([stranger.code, stranger.words.includes('store key unavailable')], [77, true]);

    const store = openKeyed(path, KEY);
    store.exec('UPDATE schema_meta SET version = 14');
    store.close();
    const old = await startEngine(KEY).ended;
    assert.deepEqual([old.code, old.words.includes('newer Tavren Mail')], [78, true]);

    writeFileSync(path, 'this was a store once '.repeat(1000));
    const rebuilding = startEngine(KEY);
    rebuilding.command({ command: 'list_accounts', request_id: 2 });
    const [notice] = await rebuilding.until(2);
    assert.ok(notice?.event === 'error' && isMailboxRebuildingEvent(notice.message));
    rebuilding.child.kill('SIGTERM');
    assert.equal((await rebuilding.ended).code, 0);
  },
);
