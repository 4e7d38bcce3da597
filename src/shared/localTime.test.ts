/*
 * Checks that one format, made once, follows the time zone of the process as it changes between
 * calls.
 */
import { strict as assert } from 'node:assert';
import { afterAll, test } from 'vitest';
import { localTimeFormat } from './localTime.ts';

const zoneOfTests = process.env['TZ'];
afterAll(() => {
  // Assigning undefined would store the text "undefined" as the zone, so a variable that was unset
  // is deleted.
  if (zoneOfTests === undefined) delete process.env['TZ'];
  else process.env['TZ'] = zoneOfTests;
});

test('a time is told by the clock of the place where the computer is now', () => {
  process.env['TZ'] = 'Europe/Berlin';
  const { format } = localTimeFormat({ weekday: 'short', hour: '2-digit', minute: '2-digit' }, 'en-GB');
  // Months count from 0: this is 6 July, 22:00 UTC.
  const midnight = Date.UTC(2030, 6, 6, 22);
  const shown = ['Europe/Berlin', 'America/New_York', 'Asia/Kolkata'].map((zone) => {
    process.env['TZ'] = zone;
    return format(midnight);
  });
  assert.deepEqual(shown, ['Sun 00:00', 'Sat 18:00', 'Sun 03:30']);
});
