/*
 * Checks the snooze presets against fixed moments instead of the real clock. One test runs each
 * preset's `wakeAt` over a table and feeds the resulting dates to `wakeTimeText`, so times and
 * texts are checked together. The other checks the order and labels that `snoozesAt` derives from
 * them.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { SNOOZE_PRESETS, snoozesAt, wakeTimeText } from './snoozePresets.ts';

/**
 * Without an offset the text is read as local time, as the presets reckon.
 */
const at = (text: string) => new Date(text);

// Later today, this evening, tomorrow, next week, next month
const CASES: [now: string, wakes: string[], shown: string[]][] = [
  [
    '2026-11-11T09:00',
    ['2026-11-11T12:00', '2026-11-11T18:00', '2026-11-12T08:00', '2026-11-16T08:00', '2026-12-01T08:00'],
    ['12:00', '18:00', 'Thu 08:00', 'Mon 08:00', '1 Dec 08:00'],
  ],
  [
    '2026-11-16T07:00',
    ['2026-11-16T10:00', '2026-11-16T18:00', '2026-11-17T08:00', '2026-11-23T08:00', '2026-12-01T08:00'],
    ['10:00', '18:00', 'Tue 08:00', '23 Nov 08:00', '1 Dec 08:00'],
  ],
  [
    '2026-11-15T18:00',
    ['2026-11-15T21:00', '2026-11-16T18:00', '2026-11-16T08:00', '2026-11-16T08:00', '2026-12-01T08:00'],
    ['21:00', 'Mon 18:00', 'Mon 08:00', 'Mon 08:00', '1 Dec 08:00'],
  ],
  [
    '2026-12-31T22:30',
    ['2027-01-01T01:30', '2027-01-01T18:00', '2027-01-01T08:00', '2027-01-04T08:00', '2027-01-01T08:00'],
    ['Fri 01:30', 'Fri 18:00', 'Fri 08:00', 'Mon 08:00', 'Fri 08:00'],
  ],
  [
    '2027-01-31T17:59:59.999',
    ['2027-01-31T20:59:59.999', '2027-01-31T18:00', '2027-02-01T08:00', '2027-02-01T08:00', '2027-02-01T08:00'],
    ['20:59', '18:00', 'Mon 08:00', 'Mon 08:00', 'Mon 08:00'],
  ],
];

// Columns follow the order of `SNOOZE_PRESETS`, not the sorted menu. On Monday 16 November, next
// week is a full seven days off, so it shows "23 Nov", not "Mon".
test('snoozed mail returns at the time that the menu shows, across weeks, months and years', () => {
  for (const [now, wakes, shown] of CASES) {
    const times = SNOOZE_PRESETS.map(({ wakeAt }) => wakeAt(at(now)));
    assert.deepEqual(times, wakes.map(at), now);
    assert.deepEqual(
      times.map((wake) => wakeTimeText(wake, at(now))),
      shown,
      now,
    );
  }
});

// At 15:53 three hours lead to 18:53, after the evening's 18:00. At 22:30 they lead to 01:30
// tomorrow, which changes the label.
test('the menu begins with what comes back first, and calls nothing "today" that is not', () => {
  const offered = (now: string) => snoozesAt(at(now)).map(({ label }) => label);
  const late = ['Tomorrow', 'Next week', 'Next month'];
  assert.deepEqual(offered('2026-11-11T15:53'), ['This evening', 'Later today', ...late]);
  assert.deepEqual(offered('2026-11-11T22:30'), ['In 3 hours', 'Tomorrow', 'Tomorrow evening', ...late.slice(1)]);
});
