/*
 * Runs the supervisor against real child processes, to see what fakes cannot show: pipes that
 * break, signals, and processes that take time to end. Each test starts a supervisor on its own
 * temporary directory, steers the child through the message id of a request, and waits for a new
 * pid. Afterwards the supervisor is stopped and its process awaited before the directory goes.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, test, vi } from 'vitest';
import type { EngineEvent } from '../../engine/events.ts';
import { encodeJsonFrame } from '../../engine/frames.ts';
import { type SpawnFn, spawnEngine } from './childProcess.ts';
import { EngineSupervisor } from './supervisor.ts';

const PROGRAM = join(import.meta.dirname, 'misbehavingEngine.ts');
/**
 * Ignores the configured path and runs the script with this same Node program, passing the
 * engine's arguments on.
 */
const runProgram: SpawnFn = (_path, args) => spawnEngine(process.execPath, [PROGRAM, ...args]);

let dir: string;
let supervisor: EngineSupervisor;
let heard: EngineEvent[];

beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), 'engine-'));
  heard = [];
});
afterEach(async () => {
  supervisor.stop();
  // Only after the process has ended can nothing of it still write into the directory.
  await supervisor.ended();
  rmSync(dir, { recursive: true });
});

function startEngine(spawn: SpawnFn) {
  supervisor = new EngineSupervisor({
    binaryPath: () => join(dir, 'no-such-program'),
    dbPath: join(dir, 'store'),
    spawn,
    log: { note: () => {}, write: () => {} },
    storeKey: { load: () => ({ ok: true }), bootstrapFrame: () => encodeJsonFrame({ store_key: 'ab'.repeat(32) }) },
    backoffBaseMs: 10,
    maxRestarts: 2,
    killGraceMs: 300,
    requestTimeoutMs: 5000,
  });
  supervisor.onEvent((event) => heard.push(event));
  supervisor.start();
}

const tell = (instruction: string) =>
  supervisor.sendCommand({
    command: 'fetch_message',
    request_id: supervisor.nextRequestId(),
    message_id: instruction,
  });

/**
 * The phase alone would not do, as the old engine may still count as running; the pid must have
 * changed too.
 */
const nextEngine = (oldPid: number | undefined) =>
  vi.waitUntil(() => supervisor.status().phase === 'running' && supervisor.status().pid !== oldPid, 5000);

for (const instruction of ['crash', 'babble']) {
  test(`an engine that was told to ${instruction} is replaced by one that answers`, async () => {
    startEngine(runProgram);
    await tell('answer');
    const { pid } = supervisor.status();
    // Whatever is written to a dying engine must not take this process along.
    for (let count = 0; count < 20; count++) tell(instruction).catch(() => {});
    await nextEngine(pid);
    assert.equal((await tell('answer')).event, 'message_result');
  });
}

test('restarts in quick succession never put two engines on one store', async () => {
  startEngine(runProgram);
  for (let restart = 0; restart < 3; restart++) {
    await tell(restart === 1 ? 'stay' : 'answer');
    const { pid } = supervisor.status();
    // Each `stop` takes back the start before it, so one successor follows, however often this is
    // repeated.
    for (let press = 0; press < 3; press++) {
      supervisor.stop();
      supervisor.reset();
      supervisor.start();
    }
    await nextEngine(pid);
  }
  await tell('answer');
  // Ends that were asked for are not crashes, so the total stays at zero.
  assert.deepEqual([existsSync(join(dir, 'store.shared')), supervisor.status().totalRestarts], [false, 0]);
});

test('a program that is not there ends in a notice that says so', async () => {
  startEngine(spawnEngine);
  await vi.waitUntil(() => supervisor.status().phase === 'failed', 5000);
  // The pattern allows no second `{`, so exactly one event was heard although several starts
  // failed.
  assert.match(JSON.stringify(heard), /^\[\{"event":"error","message":"\[sidecar-unavailable\][^{]*$/);
});
