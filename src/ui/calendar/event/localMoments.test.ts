/*
 * Pins typed local times against the moments they stand for, chiefly where a zone's clock jumps,
 * repeats an hour or is off by half an hour. Zones and the current moment are passed in, so no
 * result depends on the computer's own clock.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import {
  allDayDatesToWire,
  defaultEndLocal,
  defaultStartLocal,
  isoToLocalInput,
  localInputToIso,
  movedLocal,
} from './localMoments.ts';

const QUARTER_MS = 15 * 60_000;

test('a typed time goes out with the offset of its zone, and comes back as it was typed', () => {
  const times = [
    ['2026-11-05T13:00', 'Europe/Berlin', '2026-11-05T13:00:00+01:00'],
    ['2026-07-05T13:00', 'Europe/Berlin', '2026-07-05T13:00:00+02:00'],
    ['2026-07-05T13:00', 'America/St_Johns', '2026-07-05T13:00:00-02:30'],
    ['2026-07-05T13:00', 'UTC', '2026-07-05T13:00:00+00:00'],
    // The first of two.
    ['2026-10-25T02:30', 'Europe/Berlin', '2026-10-25T02:30:00+02:00'],
  ] as const;
  for (const [local, zone, iso] of times) {
    assert.deepEqual([localInputToIso(local, zone), isoToLocalInput(iso, zone)], [iso, local]);
  }
  // Berlin skips from 02:00 to 03:00 that night, so 02:30 comes out as 03:30 and can't make the
  // round trip above.
  assert.equal(localInputToIso('2026-03-29T02:30', 'Europe/Berlin'), '2026-03-29T03:30:00+02:00');
  for (const text of ['', 'soon', '2026-02-30T10:00', '2026-11-05']) assert.equal(localInputToIso(text), null);
});

test('the arrow keys get past the hour that a clock leaves out, and through the one that it shows twice', () => {
  const moves = [
    ['2026-03-29T01:45', 1, '2026-03-29T03:00'],
    ['2026-03-29T03:00', -1, '2026-03-29T01:45'],
    ['2026-10-25T02:45', 1, '2026-10-25T03:00'],
    ['2026-10-25T03:00', -1, '2026-10-25T02:45'],
  ] as const;
  // Back from 03:00, a quarter wants 02:45, which the clock shows as 03:45; taking that hour off
  // the wanted time gives 01:45.
  for (const [from, quarters, to] of moves) {
    assert.equal(movedLocal(from, quarters * QUARTER_MS, 'Europe/Berlin'), to);
  }
});

test('whole days end with the day after the last', () => {
  assert.deepEqual(allDayDatesToWire('2026-11-05', '2026-11-05'), {
    start: '2026-11-05T00:00:00.000Z',
    end: '2026-11-06T00:00:00.000Z',
  });
  assert.equal(allDayDatesToWire('2026-11-05', 'soon'), null);
});

test('a new event is offered for the next whole hour of its zone', () => {
  // This is 23:40 in Berlin and 04:10 in Kolkata; minutes are cut on the zone's clock, then one or
  // two hours added.
  const now = Date.parse('2026-12-31T22:40:12Z');
  assert.deepEqual(
    ['Europe/Berlin', 'Asia/Kolkata'].map((zone) => [defaultStartLocal(zone, now), defaultEndLocal(zone, now)]),
    [
      ['2027-01-01T00:00', '2027-01-01T01:00'],
      ['2027-01-01T05:00', '2027-01-01T06:00'],
    ],
  );
});
