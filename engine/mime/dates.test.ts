/*
 * Runs readDate over one table that maps each spelling of a time to the UTC minute it must give,
 * or to null.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { readDate } from './dates.ts';

const read = (text: string) => {
  const ms = readDate(text);
  // Null is kept apart because new Date(null) would be 1970. The ISO text is in UTC, cut after the
  // minutes.
  return ms === null ? null : new Date(ms).toISOString().slice(0, 16);
};

test('a time is the same on every computer, however it is written', () => {
  // An offset beyond 15 hours counts as none, so +9900 leaves 12:00; year 103 becomes 1900 + 103 =
  // 2003; hour 27 gives null.
  const noon = {
    'Mon, 7 Jan 2030 12:00:00 +0000': '2030-01-07T12:00',
    'Mon, 7 Jan 2030 12:00:00': '2030-01-07T12:00',
    '7 Jan 30 12:00 GMT': '2030-01-07T12:00',
    'Mon, 7 Jan 2030 12:00:00 -0500 (EST)': '2030-01-07T17:00',
    'Mon, 7 Jan 2030 12:00:00 +5:30': '2030-01-07T06:30',
    'Mon, 7 Jan 2030 12:00:00 -08': '2030-01-07T20:00',
    'Mon, 7 Jan 2030 12:00:00 GMT+0100': '2030-01-07T11:00',
    'Mon, 7 Jan 2030 12:00:00 +9900': '2030-01-07T12:00',
    'Sun, 7 Jul 2030 12:00:00 CEST': '2030-07-07T10:00',
    'Sun, 7 Jul 2030 12:00:00 BST': '2030-07-07T11:00',
    'Mon Jan  7 12:00:00 JST 2030': '2030-01-07T03:00',
    'Mon Jan  7 12:00:00 2030': '2030-01-07T12:00',
    '1/7/2030 12:00:00 PM': '2030-01-07T12:00',
    '2030-01-07T12:00:00.000+01:00': '2030-01-07T11:00',
    '7 Jan 103 12:00:00 +0000': '2003-01-07T12:00',
    'Mon, 31 Feb 2030 27:00:00 +0000': null,
    'Mon, 7 Jan 90000 12:00:00 +0000': null,
    yesterday: null,
  };
  // Compares whole tables, so one failure shows all wrong spellings.
  assert.deepEqual(Object.fromEntries(Object.keys(noon).map((text) => [text, read(text)])), noon);
});
