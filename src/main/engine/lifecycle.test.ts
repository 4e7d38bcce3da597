/*
 * Drives the engine's lifecycle through a supervisor with fake children and a fake clock, so that
 * waits of minutes pass at once and every death is the test's own doing. A test starts the
 * supervisor, lets the latest child die in some way, moves the clock, and then compares the number
 * of children, the phase and the notices heard. Together the tests cover restarts and their
 * limits, deaths that a restart cannot cure, stopping, and handing over the store key.
 */
import assert from 'node:assert/strict';
import { afterEach, beforeEach, test, vi } from 'vitest';
import type { EngineEvent } from '../../engine/events.ts';
import { engineRecoveredMessage, storeKeyUnavailableMessage, storeTooNewMessage } from '../../engine/notices.ts';
import type { StoreKeySource } from '../secrets/storeKey.ts';
import { FakeChild, superviseFakes } from './fakeEngine.ts';
import { ENGINE_RESTART_POLICY } from './supervisor.ts';

// The clock must be replaced before a supervisor is made, and put back so that other tests get
// real time.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const messages = (events: EngineEvent[]) =>
  events.map((event) => (event.event === 'error' ? event.message : event.event));
const TEN_MINUTES_MS = 600_000;

// The wait doubles from 100 ms up to the maximum: with 250 as the limit, the third wait would be
// 400 and becomes 250.
for (const { backoffMaxMs, delaysMs } of [
  { backoffMaxMs: 5000, delaysMs: [100, 200, 400, 800] },
  { backoffMaxMs: 250, delaysMs: [100, 200, 250, 250] },
]) {
  test(`a crashed engine is back after ${delaysMs.join(', ')} ms`, () => {
    const { supervisor, children, latest } = superviseFakes({ backoffMaxMs });
    supervisor.start();
    for (const [deaths, delayMs] of delaysMs.entries()) {
      latest().exit(7);
      // One millisecond before the end there must be no new child yet; the next step then brings
      // it.
      vi.advanceTimersByTime(delayMs - 1);
      assert.deepEqual([children.length, supervisor.status().phase], [deaths + 1, 'backoff']);
      vi.advanceTimersByTime(1);
      assert.deepEqual([children.length, supervisor.status().phase], [deaths + 2, 'running']);
    }
    assert.equal(supervisor.status().restarts, delaysMs.length);
  });
}

/**
 * A budget of zero means no limit, so even after 20 crashes the next one is followed by a restart.
 */
const budgets = [
  { name: 'the usual budget', options: {}, crashes: ENGINE_RESTART_POLICY.maxRestarts, isFinal: true },
  { name: 'a budget of two', options: { maxRestarts: 2 }, crashes: 2, isFinal: true },
  { name: 'no budget at all', options: { maxRestarts: 0 }, crashes: 20, isFinal: false },
];

for (const { name, options, crashes, isFinal } of budgets) {
  test(`${name}: ${crashes} crashes pass in silence, the next ${isFinal ? 'ends it' : 'too'}`, async () => {
    const { supervisor, children, latest, heard, listen } = superviseFakes(options);
    listen();
    supervisor.start();
    for (let crash = 0; crash < crashes; crash++) {
      latest().exit(1);
      // No wait is longer than the 5000 ms maximum, so the next engine is up after this.
      vi.advanceTimersByTime(5000);
    }
    assert.deepEqual([children.length, heard], [crashes + 1, []]);
    const unanswered = supervisor.sendCommand({ command: 'list_accounts', request_id: 1 });
    // On the path without a limit the test returns before awaiting this promise, so a rejection
    // needs a handler from the start.
    unanswered.catch(() => {});
    latest().exit(1);
    vi.advanceTimersByTime(TEN_MINUTES_MS);
    // A final crash starts nothing more; otherwise the first engine, one for each earlier crash
    // and one for this crash make `crashes + 2`.
    assert.equal(children.length, isFinal ? crashes + 1 : crashes + 2);
    if (!isFinal) return;
    await assert.rejects(unanswered, /max restarts exceeded/);
    assert.equal(heard.length, 1);
    assert.match(
      messages(heard).join(),
      new RegExp(`crashed ${crashes + 1} times in a row.*until it is running again`),
    );
  });
}

test('an engine that ran well for a while begins a new count', () => {
  const { supervisor, latest } = superviseFakes({ healthyUptimeMs: 10_000, maxRestarts: 2 });
  // Lets the engine run for the given time, crashes it and reports the counts before the next
  // start.
  const crashAfter = (uptimeMs: number) => {
    vi.advanceTimersByTime(uptimeMs);
    latest().exit(1);
    const { phase, restarts, totalRestarts } = supervisor.status();
    // Goes exactly to the end of the wait, so the next engine's uptime begins at zero and the
    // limit can be tested to the millisecond.
    vi.advanceTimersToNextTimer();
    return [phase, restarts, totalRestarts];
  };
  supervisor.start();
  assert.deepEqual(crashAfter(0), ['backoff', 1, 1]);
  // At exactly 10000 ms the count goes back to zero before this death is added: it reads 1 again,
  // while the total goes on to 2.
  assert.deepEqual(crashAfter(10_000), ['backoff', 1, 2]);
  assert.deepEqual(crashAfter(9999), ['backoff', 2, 3]);
  // The third death in the new count exceeds the budget of two.
  assert.deepEqual(crashAfter(0), ['failed', 3, 4]);
});

const UNLOCKED: StoreKeySource = { load: () => ({ ok: true }), bootstrapFrame: () => Buffer.from([0, 0, 0, 0, 10]) };
const REJECTED = storeKeyUnavailableMessage('key-rejected');
const BUSY = '[store-unavailable] Mailbox temporarily unavailable (SQLITE_BUSY).';

/**
 * The exit code alone or the words alone must be enough to recognise a refused key or a store that
 * is too new. A busy store gives a notice but is still tried again.
 */
const deaths = [
  { name: 'a refused key', code: 77, lastWords: '', phase: 'failed', notice: REJECTED },
  { name: 'a key refused in words', code: 1, lastWords: 'store key unavailable', phase: 'failed', notice: REJECTED },
  { name: 'a store that is too new', code: 78, lastWords: '', phase: 'failed', notice: storeTooNewMessage() },
  {
    name: 'a store too new in words',
    code: 1,
    lastWords: 'written by a newer Tavren Mail\n',
    phase: 'failed',
    notice: storeTooNewMessage(),
  },
  {
    name: 'a busy store',
    code: 1,
    lastWords: 'store unavailable (busy): database is locked\n',
    phase: 'backoff',
    notice: BUSY,
  },
  { name: 'an exit that nobody asked for', code: 0, lastWords: 'done\n', phase: 'backoff', notice: undefined },
];

for (const { name, code, lastWords, phase, notice } of deaths) {
  test(`after ${name} the engine is in phase ${phase}`, () => {
    const { supervisor, children, latest, heard, listen } = superviseFakes({ storeKey: UNLOCKED });
    listen();
    supervisor.start();
    // Output comes in pieces, and the last of it may come after the exit.
    latest().stderr.emit('data', Buffer.from(lastWords.slice(0, 9)));
    latest().exit(code, lastWords.slice(9));
    // The death has been judged by now, so this changes neither phase nor notice.
    latest().stderr.emit('data', Buffer.from('too late to matter'));
    assert.deepEqual([supervisor.status().phase, messages(heard)], [phase, notice ? [notice] : []]);
    vi.advanceTimersByTime(TEN_MINUTES_MS);
    assert.equal(children.length, phase === 'failed' ? 1 : 2);
    if (phase !== 'failed') return;
    // A start alone must not get past a final failure; only `reset` clears the way, and it also
    // tells the listeners that the notice no longer holds.
    supervisor.start();
    assert.equal(children.length, 1);
    supervisor.reset();
    supervisor.start();
    assert.deepEqual([children.length, messages(heard)], [2, [notice, engineRecoveredMessage()]]);
  });
}

test('the last error in a notice is a fixed word and never what the engine printed', () => {
  const { supervisor, latest, heard, listen } = superviseFakes({ maxRestarts: 1 });
  listen();
  supervisor.start();
  // The last line matches no known cause, so the search goes back to the line before it and finds
  // the disk error. The `$` in the pattern below proves that nothing printed follows the fixed
  // word.
  const lastWords = 'ann@example.org refresh_token=1//abc https://idp.example/x disk I/O error\nbye\n';
  latest().exit(1, lastWords);
  vi.advanceTimersByTime(100);
  latest().exit(1, lastWords);
  assert.match(messages(heard).join(), /until it is running again\. Last engine error: SQLITE_IOERR$/);
});

test('a program that cannot be started is tried again, and then named as the fault', () => {
  const children: FakeChild[] = [];
  const spawn = () => {
    const child = new FakeChild({ hasProcess: false });
    children.push(child);
    return child;
  };
  // With a limit of 1 ms any measured uptime would reset the count. A child without a pid has no
  // start time, so its uptime counts as zero and the budget still runs out.
  const { supervisor, heard, listen } = superviseFakes({ spawn, maxRestarts: 2, healthyUptimeMs: 1 });
  listen();
  supervisor.start();
  for (let attempt = 0; attempt < 3; attempt++) {
    children[attempt]?.emit('error', new Error('spawn EACCES'));
    // The same failure is reported twice, as an error and as an exit, but must count once: three
    // attempts give a total of 3, not 6.
    children[attempt]?.exit(null);
    vi.advanceTimersByTime(1000);
  }
  assert.deepEqual([children.length, supervisor.status().totalRestarts], [3, 3]);
  assert.match(messages(heard).join(), /^\[sidecar-unavailable\] .* installed but cannot be started\. /);
});

test('a program that is missing is named, and found once it is there', () => {
  let isInstalled = false;
  // Asked anew at each start, so a program installed later is found without a new supervisor.
  const binaryPath = () => {
    if (isInstalled) return '/opt/engine';
    throw new Error('not found (tried: /opt/engine)');
  };
  const { supervisor, children, heard, listen } = superviseFakes({ binaryPath });
  listen();
  supervisor.start();
  // A missing program is final at once; there is no wait and no second attempt.
  assert.deepEqual([children.length, supervisor.status().phase], [0, 'failed']);
  assert.match(messages(heard).join(), /is not installed \(not found \(tried: \/opt\/engine\)\)\. /);
  isInstalled = true;
  supervisor.reset();
  supervisor.start();
  assert.deepEqual([children.length, supervisor.status().phase], [1, 'running']);
});

test('a report about a living engine changes nothing', () => {
  const { supervisor, children, latest } = superviseFakes();
  supervisor.start();
  // The child has a pid, so this error is about a process that still runs, for example a signal
  // that could not be sent. It must not count as a death.
  latest().emit('error', new Error('kill EPERM'));
  vi.advanceTimersByTime(TEN_MINUTES_MS);
  assert.deepEqual([children.length, supervisor.status().phase, supervisor.status().restarts], [1, 'running', 0]);
});

test('a stopped engine stays away, and is killed when it does not go', async () => {
  const { supervisor, children, latest } = superviseFakes({ killGraceMs: 500 });
  supervisor.start();
  const unanswered = supervisor.sendCommand({ command: 'list_accounts', request_id: 1 });
  unanswered.catch(() => {});
  supervisor.stop();
  assert.deepEqual([supervisor.status().phase, latest().signals], ['stopped', ['SIGTERM']]);
  // The fake ignores SIGTERM, so the grace time runs out and SIGKILL follows.
  vi.advanceTimersByTime(500);
  assert.deepEqual(latest().signals, ['SIGTERM', 'SIGKILL']);
  latest().exit(0);
  await assert.rejects(unanswered, /engine stopped/);
  // Long enough for any respawn that had been scheduled by mistake to show.
  vi.advanceTimersByTime(TEN_MINUTES_MS);
  assert.deepEqual([children.length, supervisor.status().phase, supervisor.status().pid], [1, 'stopped', undefined]);
});

test('a start right after a stop waits until the old engine has left the store', async () => {
  const { supervisor, children, latest } = superviseFakes();
  supervisor.start();
  supervisor.stop();
  supervisor.reset();
  // The old child has not exited yet, so this only notes the wish; the new engine is started by
  // the exit below.
  supervisor.start();
  vi.advanceTimersByTime(1000);
  assert.equal(children.length, 1);
  // While the old engine is leaving, its input is closed to new commands.
  await assert.rejects(supervisor.sendCommand({ command: 'list_accounts', request_id: 1 }), /child not ready/);
  latest().exit(0);
  assert.deepEqual([children.length, supervisor.status().phase, supervisor.status().restarts], [2, 'running', 0]);
});

test('the key is the first thing that each engine reads, and its buffer is cleared once it is written', () => {
  const frames: Buffer[] = [];
  const storeKey: StoreKeySource = {
    load: () => ({ ok: true }),
    bootstrapFrame: () => {
      // Four bytes of length, the five characters of `"key"` with its quotes and a line end make
      // ten bytes, which is why ten zeros are expected at the end.
      const frame = Buffer.from('\0\0\0\x05"key"\n');
      frames.push(frame);
      return frame;
    },
  };
  const { supervisor, latest } = superviseFakes({
    storeKey,
    // A command sent as soon as the hook runs; it must not get ahead of the key.
    onSpawned: () => void supervisor.sendCommand({ command: 'network_changed' }),
  });
  supervisor.start();
  assert.deepEqual(latest().received(), ['key']);
  latest().exit(1);
  // The second engine needs a frame of its own, since the first buffer has been overwritten.
  vi.advanceTimersByTime(100);
  assert.deepEqual(latest().received(), ['key']);
  assert.deepEqual(frames, [Buffer.alloc(10), Buffer.alloc(10)]);
});

test('without a key no engine starts, and everyone who asks later is told why', () => {
  const message = storeKeyUnavailableMessage('keychain-unavailable');
  const locked: StoreKeySource = {
    load: () => ({ ok: false, failure: 'keychain-unavailable', message }),
    // Reaching this would mean that a frame was asked for although loading had failed.
    bootstrapFrame: () => assert.fail('there is no key to hand over'),
  };
  const { supervisor, children, heard, listen } = superviseFakes({ storeKey: locked });
  supervisor.start();
  supervisor.stop();
  supervisor.start();
  // Subscribes and leaves at once, then subscribes again: each subscription gets the kept notice,
  // which makes two messages.
  listen()();
  listen();
  assert.deepEqual([children.length, supervisor.status().phase, messages(heard)], [0, 'failed', [message, message]]);
});
