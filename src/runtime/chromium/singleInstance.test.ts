/*
 * Runs the lock against real sockets in temporary folders, with child processes wherever a second
 * process or a crash is needed. The other contenders are calls within the test process, whose
 * callbacks collect in an array what is handed over. Each test makes its own folder, so no socket
 * is shared between them, and removes it at the end.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { chownSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { test } from 'vitest';
import { until } from '../../../tools/until.ts';
import { lockInstance, socketPath } from './singleInstance.ts';

/**
 * The timer keeps the process alive: the listening server is unreferenced, so the holder would
 * otherwise end right after printing.
 */
const LOCKER = `
  import { lockInstance } from ${JSON.stringify(join(import.meta.dirname, 'singleInstance.ts'))};
  const lock = await lockInstance(process.argv[1], [], () => {});
  console.log(lock ? 'first' : 'second');
  setTimeout(() => {}, 60_000);`;

/** Another start of the application; says whether it came first. */
async function startOther(path: string) {
  // With `-e` there is no script path in `process.argv`, so the socket path arrives as `argv[1]`.
  const child = spawn(process.execPath, ['--input-type=module', '-e', LOCKER, path], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  // The line is printed only after `lockInstance` has settled, so a caller that gets "first" knows
  // the lock is held.
  const [said] = (await child.stdout.setEncoding('utf8').take(1).toArray()) as string[];
  return { child, said: said?.trim() };
}

test('the second start hands over its arguments, and a crashed instance makes room for exactly one', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tavren-lock-'));
  const path = socketPath(folder, 'linux');
  const crashed = await startOther(path);
  const heard: string[][] = [];
  const take = () => lockInstance(path, ['--open', 'mailto:ada@example.com'], (argv) => void heard.push(argv));
  assert.deepEqual([crashed.said, await take()], ['first', undefined]);
  const gone = new Promise((done) => crashed.child.once('exit', done));
  // SIGKILL leaves no time to close the server, so the socket file stays and the next connection
  // is refused.
  crashed.child.kill('SIGKILL');
  await gone;

  // All four meet the same stale socket; one ends up listening and the other three hand over to
  // it, hence three entries in `heard`.
  const locks = await Promise.all([take(), take(), take(), take()]);
  assert.equal(locks.filter(Boolean).length, 1);
  assert.equal(heard.length, 3);
  assert.deepEqual(heard[0], ['--open', 'mailto:ada@example.com']);
  const late = await startOther(path);
  assert.equal(late.said, 'second');
  late.child.kill();
  locks.find(Boolean)?.release();
  rmSync(folder, { recursive: true, force: true });
});

test('a start while another instance is quitting waits for its end, then starts', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tavren-lock-'));
  const path = socketPath(folder, 'linux');
  const heard: string[][] = [];
  const take = () => lockInstance(path, ['again'], (argv) => void heard.push(argv));
  const quitting = await take();
  quitting?.leave();
  const order: string[] = [];
  const next = take().then((lock) => {
    order.push('started');
    return lock;
  });
  // Gives the waiting start time to connect and be told to wait; had it started too early,
  // "started" would come first in `order`.
  await delay(100);
  order.push('ended');
  quitting?.release();
  const lock = await next;
  assert.deepEqual([order, heard, Boolean(lock)], [['ended', 'started'], [], true]);
  lock?.release();
  rmSync(folder, { recursive: true, force: true });
});

test('a relaunch starts the application once more, without its arguments', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tavren-relaunch-'));
  const starts = join(folder, 'starts');
  const program = join(folder, 'program.mjs');
  // Only a run with arguments relaunches, so the second run, which has none, ends the chain.
  writeFileSync(
    program,
    `import { appendFileSync } from 'node:fs';
    import { createChromiumDesktop } from ${JSON.stringify(join(import.meta.dirname, 'chromium.ts'))};
    const argv = process.argv.slice(2);
    const desktop = createChromiumDesktop({ appName: 'Test', userDataDir: ${JSON.stringify(folder)}, argv });
    const isFirst = await desktop.requestSingleInstanceLock();
    appendFileSync(${JSON.stringify(starts)}, JSON.stringify([isFirst, ...argv]) + '\\n');
    if (argv.length > 0) await desktop.relaunch();
    desktop.exit(0);`,
  );
  const first = spawn(process.execPath, [program, 'mailto:ada@example.com'], { stdio: 'inherit' });
  await new Promise((done) => first.once('exit', done));
  const read = () => readFileSync(starts, 'utf8').trim().split('\n');
  // The first process may exit before its successor has written its line.
  await until('it has started again', () => read().length === 2);
  assert.deepEqual(read(), ['[true,"mailto:ada@example.com"]', '[true]']);
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

test.skipIf(process.getuid?.() !== 0)('nothing is handed over in a folder that another user has made', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tavren-lock-'));
  // The folder lies directly in the temporary directory, the one case in which the owner is
  // checked, and changing the owner takes root.
  chownSync(folder, 12_345, 12_345);
  await assert.rejects(
    lockInstance(join(folder, 'taken.sock'), ['mailto:ada@example.com'], () => {}),
    /belongs to another user/,
  );
  rmSync(folder, { recursive: true });
});
