/*
 * Drives the network watch with fake timers and a fingerprint kept in a plain variable, and the
 * device label with made-up names and a made-up platform.
 */
import assert from 'node:assert/strict';
import { test, vi } from 'vitest';
import { deviceLabelForLink } from './deviceLabel.ts';
import { createNetworkWatch } from './networkWatch.ts';

test('one watch tells each change of the network once, until it is stopped', () => {
  vi.useFakeTimers();
  let network = 'home';
  let changes = 0;
  const watch = createNetworkWatch({ fingerprint: () => network, onChanged: () => (changes += 1) });
  watch.start();
  // Were a second interval set here, 'train' would count twice, and stop would clear just one of
  // the two.
  watch.start();
  const after5s = (next: string) => {
    network = next;
    vi.advanceTimersByTime(5000);
    return changes;
  };
  assert.deepEqual([after5s('home'), after5s('train'), after5s('train'), after5s('home')], [0, 1, 1, 2]);
  watch.stop();
  assert.equal(after5s('office'), 2);
  vi.useRealTimers();
});

test('the label of this computer fits and is never empty', () => {
  assert.equal(
    deviceLabelForLink(() => 'desk'),
    'desk · Tavren Mail',
  );
  // The suffix is cut off too: 70 letters leave room for 64 of them and nothing else.
  assert.equal(
    deviceLabelForLink(() => 'd'.repeat(70)),
    'd'.repeat(64),
  );
  assert.equal(
    deviceLabelForLink(() => '', 'darwin'),
    'Tavren Mail (darwin) · Tavren Mail',
  );
});
