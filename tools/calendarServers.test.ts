import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'vitest';
import { startCalendarServers } from './calendarServers.ts';
import { openOtherCalendarClient } from './otherCalendarClient.ts';

const MEETINGS = [
  ['BEGIN:VCALENDAR', 'VERSION:2.0', 'PRODID:test', 'BEGIN:VEVENT', 'UID:meeting', 'DTSTAMP:20270101T000000Z'],
  ['DTSTART:20270105T080000Z', 'DTEND:20270105T090000Z', 'SUMMARY:Meeting', 'RRULE:FREQ=DAILY;COUNT=2'],
  ['END:VEVENT', 'END:VCALENDAR', ''],
];

test('what one client writes on a throw-away calendar server, another sees and deletes, also after a restart', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'calendars-'));
  const servers = await startCalendarServers(folder);
  try {
    for (const server of [servers.radicale, servers.xandikos]) {
      const open = (name: string) =>
        openOtherCalendarClient(join(folder, `${name}-${new URL(server.url).port}`), servers, server);
      const writer = await open('writer');
      const reader = await open('reader');
      writer.write('meeting.ics', MEETINGS.flat().join('\r\n'));
      await writer.sync();
      await server.stop();
      await server.start();
      await reader.sync();
      assert.deepEqual(await reader.list('2027-01-01', 30), [
        '2027-01-05 08:00 - 2027-01-05 09:00 Meeting',
        '2027-01-06 08:00 - 2027-01-06 09:00 Meeting',
      ]);
      reader.delete('meeting.ics');
      await reader.sync();
      await writer.sync();
      assert.deepEqual(writer.files(), {});
      assert.ok(server.requests().some((request) => request.startsWith('DELETE ')));
    }
  } finally {
    await servers.remove();
  }
});
