/*
 * Starts a trial in an empty folder, lets its time run out on a fake clock and runs its clean-up
 * by hand, then offers a folder with a file in it, which must be refused.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, test, vi } from 'vitest';
import { trialProfile } from './trial.ts';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

test('a trial takes only an empty folder, and ends by itself however early it hangs', () => {
  vi.useFakeTimers();
  // Stubbed with their own values, so that unstubbing afterwards also undoes what the trial writes
  // to them.
  for (const name of ['TMPDIR', 'TAVREN_MAIL_DISABLE_AUTO_UPDATE']) vi.stubEnv(name, process.env[name]);
  const [folder, theirs] = [0, 1].map(() => mkdtempSync(join(tmpdir(), 'trial-'))) as [string, string];
  const exit = vi.spyOn(process, 'exit').mockReturnValue(undefined as never);
  // Keeps the exit listener from being registered for real; the test takes it from the recorded
  // call.
  const clear = vi.spyOn(process, 'on').mockReturnThis();
  assert.equal(trialProfile(['node', 'main.js']), undefined);
  assert.equal(trialProfile([`--trial=${folder}`]), join(folder, 'profile'));
  vi.advanceTimersByTime(90_000);
  assert.deepEqual(exit.mock.calls, [[1]]);
  const [, listener] = clear.mock.calls[0] as [string, () => void];
  listener();
  assert.equal(existsSync(folder), false);

  writeFileSync(join(theirs, 'thesis.txt'), '');
  assert.throws(() => trialProfile([`--trial=${theirs}`]), /is not empty/);
});
