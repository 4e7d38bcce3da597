/*
 * Plays scripts of events and pauses against the tracker and compares the states that reach a fake
 * engine. The clock is faked, so the grace period of 2000 ms passes at once and to the exact
 * millisecond. Each case then starts a second run on the same window to check that the first one
 * let go of its listeners.
 */
import assert from 'node:assert/strict';
import { afterEach, beforeEach, test, vi } from 'vitest';
import type { Desktop } from '../../runtime/desktop.ts';
import { createAppActivityTracker, reportAppActivity } from './appActivity.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function createEvents() {
  const listeners = new Set<{ name: string; listener: () => void }>();
  return {
    listeners,
    // A new entry for each call keeps subscriptions apart, even when one listener serves several
    // events.
    on(name: string, listener: () => void) {
      const entry = { name, listener };
      listeners.add(entry);
      return () => void listeners.delete(entry);
    },
    // Works on a copy, since "closed" stops the tracker, which removes listeners during the loop.
    emit: (wanted: string) => [...listeners].forEach(({ name, listener }) => name === wanted && listener()),
  };
}

/** Numbers are milliseconds that pass; "window" stands before what only the main window tells. */
const cases: { name: string; happens: (string | number)[]; reports: string }[] = [
  { name: 'a short absence is none', happens: ['blur', 1999, 'focus', 5000], reports: 'active' },
  {
    name: 'an absence and the return',
    happens: ['blur', 2000, 5000, 'blur', 2000, 'focus', 'focus'],
    reports: 'active idle active',
  },
  { name: 'work in another window', happens: ['window blur', 5000], reports: 'active' },
  {
    name: 'the computer sleeps',
    happens: ['blur', 'suspend', 5000, 'resume', 'resume'],
    reports: 'active idle active',
  },
  { name: 'the window closes', happens: ['blur', 'window closed', 5000, 'suspend'], reports: 'active' },
];

for (const { name, happens, reports } of cases) {
  test(name, () => {
    const system = createEvents();
    const window = createEvents();
    // One emitter plays both the application and the computer; their event names don't overlap.
    const events = system as unknown as Pick<Desktop, 'on'>;
    const tracker = createAppActivityTracker({ appEvents: events, powerEvents: events });
    const heard: string[] = [];
    const engine = {
      async setAppActivity(active: boolean) {
        heard.push(active ? 'active' : 'idle');
        // Every report fails, so each case also shows that a failed one stops neither the tracker
        // nor later reports.
        throw new Error('the engine is restarting');
      },
    };
    const accompany = reportAppActivity(tracker, engine);
    accompany(window);
    for (const event of happens) {
      // 1999 leaves the timer one millisecond short, and the focus that follows clears it; 2000
      // lets it fire.
      if (typeof event === 'number') vi.advanceTimersByTime(event);
      else if (event.startsWith('window ')) window.emit(event.slice(7));
      else system.emit(event);
    }
    // The leading "active" comes from the start itself, before the first event.
    assert.equal(heard.join(' '), reports);

    // A new run ends the one before.
    const end = accompany(window);
    // Two are left, for focus and closed: blur is taken from the application here. Four would mean
    // that the first run was still listening.
    assert.deepEqual([heard.at(-1), window.listeners.size], ['active', 2]);
    end();
    assert.deepEqual([tracker.getState(), system.listeners.size, window.listeners.size], ['active', 0, 0]);
  });
}
