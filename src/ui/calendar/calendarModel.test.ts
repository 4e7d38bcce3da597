/*
 * Checks the calendar's reckoning with dates and zones: where periods begin and end, how an anchor
 * steps, and how days, times and ranges are written. Inputs are day keys or UTC moments with a
 * named zone, so most results do not depend on the computer that runs them. Expected range labels
 * are built at run time, as they follow its language.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import {
  boundsOfPeriod,
  formatClock,
  formatDayHeading,
  formatEventTime,
  localDayKey,
  periodLabel,
  steppedAnchor,
  todayKey,
  weekStartKey,
  type CalendarGridMode,
} from './calendarModel.ts';
import { momentAt } from './zoneClock.ts';

const bounds = (mode: CalendarGridMode, anchor: string, zone: string) => {
  const { since, until } = boundsOfPeriod({ mode, anchor, zone });
  return `${since} ${until}`;
};

test('a period runs from midnight to midnight of its zone, also when clocks change', () => {
  // A day need not last 24 hours: the one in Berlin has 25, from 22:00 to 23:00 UTC, and the one
  // in Beirut 23. The week in New York, closed by Sunday, 1 November, begins at UTC-4 and ends at
  // UTC-5.
  const cases: [CalendarGridMode, string, string, string][] = [
    ['agenda', '2026-11-04', 'UTC', '2026-11-04T00:00:00.000Z 2026-11-18T00:00:00.000Z'],
    ['day', '2026-10-25', 'Europe/Berlin', '2026-10-24T22:00:00.000Z 2026-10-25T23:00:00.000Z'],
    ['week', '2026-11-01', 'America/New_York', '2026-10-26T04:00:00.000Z 2026-11-02T05:00:00.000Z'],
    // Six weeks, and four
    ['month', '2026-08-31', 'UTC', '2026-07-27T00:00:00.000Z 2026-09-07T00:00:00.000Z'],
    ['month', '2027-02-10', 'UTC', '2027-02-01T00:00:00.000Z 2027-03-01T00:00:00.000Z'],
    // Midnight is left out there that day.
    ['day', '2026-03-29', 'Asia/Beirut', '2026-03-28T22:00:00.000Z 2026-03-29T21:00:00.000Z'],
  ];
  for (const [mode, anchor, zone, expected] of cases) assert.equal(bounds(mode, anchor, zone), expected);
});

test('a time that the clock shows twice or never becomes one moment', () => {
  // momentAt takes the clock's reading as if it were UTC, hence the added Z.
  const moment = (clock: string) => new Date(momentAt(Date.parse(`${clock}Z`), 'Europe/Berlin')).toISOString();
  // In October 02:30 comes twice, and the earlier one, at UTC+2, is taken. In March it is skipped,
  // and the result is the moment at which the clock shows 03:30.
  assert.deepEqual(['2026-10-25T02:30', '2026-03-29T02:30', '2026-07-01T09:00'].map(moment), [
    '2026-10-25T00:30:00.000Z',
    '2026-03-29T01:30:00.000Z',
    '2026-07-01T07:00:00.000Z',
  ]);
});

test('days and steps', () => {
  // An agenda steps by one day though it covers 14, and a month's step from the 31st stops at the
  // last day of a shorter month. At 03:00 UTC it is still 22:00 of the day before in New York.
  assert.deepEqual(
    [
      weekStartKey('2026-11-08'),
      localDayKey('2026-11-04T20:00:00Z', 'Asia/Tokyo'),
      localDayKey('soon'),
      todayKey(Date.UTC(2026, 10, 4, 3), 'America/New_York'),
      steppedAnchor('agenda', '2026-12-31', 1),
      steppedAnchor('week', '2026-11-04', -1),
      steppedAnchor('month', '2026-01-31', 1),
      steppedAnchor('month', '2026-01-31', -1),
      formatDayHeading('2026-11-05', '2026-11-04'),
    ],
    ['2026-11-02', '2026-11-05', '', '2026-11-03', '2027-01-01', '2026-10-28', '2026-02-28', '2025-12-31', 'Tomorrow'],
  );
});

test('a period is called as people call it', () => {
  const label = (mode: CalendarGridMode, anchor: string) => periodLabel({ mode, anchor });
  // In the language of whoever runs this
  const range = (from: string, to: string) =>
    new Intl.DateTimeFormat(undefined, { dateStyle: 'long', timeZone: 'UTC' })
      .formatRange(new Date(from), new Date(to))
      .replaceAll('\u{2009}', ' ');
  // A label names the last day that is covered, while `until` of the period is the midnight after
  // it.
  assert.deepEqual(
    [label('week', '2026-11-01'), label('agenda', '2026-11-04')],
    [range('2026-10-26', '2026-11-01'), range('2026-11-04', '2026-11-17')],
  );
});

test('each minute of a day is shown as itself', () => {
  // Date.UTC carries minutes beyond 59 over into hours: 90 becomes 01:30.
  const minutes = Array.from({ length: 24 * 60 }, (_, minute) => Date.UTC(2026, 10, 4, 0, minute));
  assert.deepEqual(
    minutes.map(formatClock),
    minutes.map((clockMs) => new Date(clockMs).toISOString().slice(11, 16)),
  );
});

test('times are those of the chosen zone', () => {
  const time = (startTime: string, endTime: string, zone: string, isAllDay = false) =>
    formatEventTime({ startTime, endTime, isAllDay }, zone);
  // What takes no time shows one clock time and no range, whole days ignore the zone, and an
  // unknown zone gives an empty text instead of an error.
  assert.deepEqual(
    [
      time('2026-11-04T13:00:00Z', '2026-11-04T14:30:00Z', 'Asia/Tokyo'),
      time('2026-11-04T13:00:00Z', '2026-11-04T13:00:00Z', 'UTC'),
      time('2026-11-04', '2026-11-05', 'Asia/Tokyo', true),
      time('2026-11-04T13:00:00Z', '2026-11-04T14:30:00Z', 'Mars/Olympus'),
    ],
    ['22:00–23:30', '13:00', 'All day', ''],
  );
  // From one hour to the same of the next day: without its days it would seem to last no time at all.
  assert.match(time('2026-11-04T13:00:00Z', '2026-11-05T13:00:00Z', 'UTC'), /4.* 13:00 – .*5.* 13:00$/);
});
