/*
 * Runs a whole calendar text through the listing and compares plain rows. One calendar serves both
 * tests, whole for the listing and damaged for the errors.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { occurrencesForEvents } from './occurrences.ts';

/**
 * The count covers four Tuesdays, 2 to 23 June; the 16th is left out and the 9th replaced, so two
 * stay as usual.
 */
const SERIES = `BEGIN:VCALENDAR
BEGIN:VEVENT
UID:weekly
SUMMARY:Planning\\, weekly
DTSTART;TZID=America/New_York:20260602T090000
DTEND;TZID=America/New_York:20260602T093000
RRULE:FREQ=WEEKLY;COUNT=4
EXDATE;TZID=America/New_York:20260616T090000
END:VEVENT
BEGIN:VEVENT
UID:weekly
SUMMARY:Planning at noon
RECURRENCE-ID;TZID=America/New_York:20260609T090000
DTSTART;TZID=America/New_York:20260609T120000
END:VEVENT
BEGIN:VEVENT
UID:once
SUMMARY:Lunch
DTSTART:20260602T160000Z
DURATION:PT1H
END:VEVENT
END:VCALENDAR
`;

const listed = (from: string, until: string) =>
  occurrencesForEvents(SERIES, new Date(from), new Date(until)).map(({ uid, summary, start, end, isException }) => [
    uid,
    summary,
    start.toISOString(),
    end.getTime() - start.getTime(),
    isException,
  ]);

test('what begins in a period is listed in order, each time alike', () => {
  // Nine in New York is 13:00 UTC in June. The noon meeting names no end, hence its length of one
  // millisecond.
  const june = [
    ['weekly', 'Planning, weekly', '2026-06-02T13:00:00.000Z', 1_800_000, false],
    ['once', 'Lunch', '2026-06-02T16:00:00.000Z', 3_600_000, false],
    ['weekly', 'Planning at noon', '2026-06-09T16:00:00.000Z', 1, true],
    ['weekly', 'Planning, weekly', '2026-06-23T13:00:00.000Z', 1_800_000, false],
  ];
  assert.deepEqual(listed('2026-06-01', '2026-07-01'), june);
  assert.deepEqual(listed('2026-06-01', '2026-07-01'), june);
  assert.deepEqual(listed('2026-06-09', '2026-06-10'), [june[2]]);
  // The first meeting began before 13:10, and lunch begins just as the period ends, so neither is
  // listed.
  assert.deepEqual(listed('2026-06-02T13:10Z', '2026-06-02T16:00Z'), []);
});

test('a text that is no calendar, or half of one, is no empty calendar', () => {
  // The cut at 300 falls inside the second event; `replace` removes only the first END:VEVENT.
  for (const text of ['', '<html>', SERIES.slice(0, 300), SERIES.replace('END:VEVENT\n', '')]) {
    assert.throws(() => occurrencesForEvents(text, new Date(0), new Date()), /calendar/);
  }
});
