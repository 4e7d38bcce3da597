import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { chownSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'vitest';
import { lockInstance, socketPath } from './singleInstance.ts';

const LOCKER = `
  import { lockInstance } from ${JSON.stringify(join(import.meta.dirname, 'singleInstance.ts'))};
  const lock = await lockInstance(process.argv[1], [], () => {});
  console.log(lock ? 'first' : 'second');
  setTimeout(() => {}, 60_000);`;

/** Another start of the application; says whether it came first. */
async function startOther(path: string) {
  const child = spawn(process.execPath, ['--input-type=module', '-e', LOCKER, path], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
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
  crashed.child.kill('SIGKILL');
  await gone;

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

test.skipIf(process.getuid?.() !== 0)('nothing is handed over in a folder that another user has made', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tavren-lock-'));
  chownSync(folder, 12_345, 12_345);
  await assert.rejects(
    lockInstance(join(folder, 'taken.sock'), ['mailto:ada@example.com'], () => {}),
    /belongs to another user/,
  );
  rmSync(folder, { recursive: true });
});
