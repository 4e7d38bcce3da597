/*
 * Runs the engine as a real process against files in a temporary folder and judges it by its
 * events, exit code and error output. Between runs the files are changed from outside, through a
 * keyed connection or as raw bytes, so the steps within a test build on each other. Each run has
 * to end before its files are touched or the next run starts.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, test } from 'vitest';
import { isMailboxRebuildingEvent, offlineQueueDamagedMessage } from '../src/engine/notices.ts';
import { EngineProcess } from '../tools/engineProcess.ts';
import { openKeyed } from './store/open.ts';

const KEY = 'ab'.repeat(32);
const folder = mkdtempSync(join(tmpdir(), 'engine-process-'));
const path = join(folder, 'mail.db');
afterAll(() => rmSync(folder, { recursive: true }));

test('lives as long as its input, answers what it cannot do, and says why it refuses a store', async () => {
  const first = new EngineProcess(path);
  assert.deepEqual(await first.ask({ command: 'of_a_later_version' } as never), {
    event: 'task_result',
    request_id: 1,
    ok: false,
    error: 'unsupported: of_a_later_version',
  });
  // A token comes under a number of the engine's own, so an answer would reach somebody else's request.
  const token = { command: 'provide_token', account_id: 'platform:7', token: 'secret', error: null } as const;
  // Takes request number 2 and is not awaited, as no answer bears that number. The answered
  // list_accounts after it proves that the token was passed over: the numbers seen are 1 and 3.
  first.ask(token).catch(() => {});
  await first.ask({ command: 'list_accounts' });
  assert.deepEqual(
    first.events.map((event) => 'request_id' in event && event.request_id),
    [1, 3],
  );
  await first.stop();
  assert.deepEqual(await first.ended, { code: 0, errorOutput: '' });

  // A well-formed key, so it passes the check of the first frame and is refused only when the
  // store is opened. The store stays as it was, and KEY still opens it below.
  const stranger = await new EngineProcess(path, { keyHex: 'cd'.repeat(32) }).refusal();
  assert.deepEqual([stranger.code, stranger.errorOutput.includes('store key unavailable')], [77, true]);

  const store = openKeyed(path, KEY);
  store.exec('UPDATE schema_meta SET version = version + 1');
  store.close();
  const old = await new EngineProcess(path).refusal();
  assert.deepEqual([old.code, old.errorOutput.includes('newer Tavren Mail')], [78, true]);

  writeFileSync(path, 'this was a store once '.repeat(1000));
  const rebuilding = new EngineProcess(path);
  await rebuilding.ask({ command: 'list_accounts' });
  const [notice] = rebuilding.events;
  assert.ok(notice?.event === 'error' && isMailboxRebuildingEvent(notice.message));
  await rebuilding.stop('SIGTERM');
  assert.equal((await rebuilding.ended).code, 0);
});

test('damage in the file of drafts and sends ends one run of the engine, and what can be read is kept', async () => {
  const storePath = join(folder, 'other.db');
  const queuePath = join(folder, 'tavren-mail-opqueue.sqlite');
  const first = new EngineProcess(storePath);
  const task = { op: 'save_draft', draft_id: 'letter', rfc822: 'Subject: kept' } as const;
  await first.ask({ command: 'execute_task', account_id: 'acc:me', task });
  await first.stop();
  const queue = openKeyed(queuePath, KEY);
  const page = queue.prepare(`SELECT rootpage FROM sqlite_schema WHERE name = 'submission'`).pluck().get() as number;
  queue.close();
  const bytes = readFileSync(queuePath);
  // Pages count from 1: a root page 5 would be overwritten from byte 16484 up to 20480. Only the
  // table `submission` is hit, so `draft` stays readable.
  writeFileSync(queuePath, bytes.fill(7, (page - 1) * 4096 + 100, page * 4096));

  // This run only marks both files as suspect and exits; the next one examines them.
  assert.equal((await new EngineProcess(storePath).refusal()).code, 1);
  const next = new EngineProcess(storePath);
  await next.ask({ command: 'list_accounts' });
  await next.stop();
  const notices = next.events.map((event) => event.event === 'error' && event.message);
  // A replaced mail store would be announced before this, so the first place also shows that the
  // store was kept.
  assert.equal(notices[0], offlineQueueDamagedMessage(false));
  const rescued = openKeyed(queuePath, KEY);
  assert.equal(String(rescued.prepare('SELECT rfc822 FROM draft').pluck().get()), 'Subject: kept');
  rescued.close();
});
