/** Calendars with ten years in them, as the files that Radicale keeps. */
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { CalendarServers } from '../calendarServers.ts';
import { createRandom } from '../random.ts';

/**
 * Everything here is counted in milliseconds since the epoch, so days are plain 24-hour steps in
 * UTC and no change to summer time shifts an event.
 */
const MINUTE_MS = 60_000;
const DAY_MS = 24 * 60 * MINUTE_MS;
const DAYS_BACK = 10 * 365;
const DAYS_AHEAD = 365;

const TITLES = ['Stand-up', 'Harbour round', 'Crew change', 'Lunch with Mia', 'Timetable', 'Lanterns', 'Budget'];
const PLACES = ['Quay 3', 'Ferry house', 'Room 12', 'https://meet.quay.example/r/48151'];
const GUESTS = ['ada', 'bo', 'cleo', 'dan'];

export interface CalendarContent {
  events: number;
  /** So many of them take place every day since ten years ago. */
  series: number;
}

/**
 * Turns 2024-05-06T07:15:00.000Z into 20240506T071500Z, the UTC form of iCalendar, by dropping
 * dashes, colons and the fraction.
 */
const stamp = (ms: number) => new Date(ms).toISOString().replace(/[-:]|\.\d+/g, '');

/**
 * Draws four values for each event: length, title, place and guests. The length is 15 to 60
 * minutes in quarter hours. The guests are a tail of the list, so a draw of 0 invites all four and
 * a draw of 4 invites nobody.
 */
function eventText(number: number, startMs: number, isSeries: boolean, random: () => number): string {
  const pick = (words: readonly string[]) => words[Math.floor(random() * words.length)]!;
  // iCalendar ends its lines with CRLF, and the empty last entry gives the final line its own.
  return [
    'BEGIN:VCALENDAR',
    'VERSION:2.0',
    'PRODID:-//Quay//Calendar//EN',
    'BEGIN:VEVENT',
    `UID:${number}@quay.example`,
    `DTSTAMP:${stamp(startMs)}`,
    `DTSTART:${stamp(startMs)}`,
    `DTEND:${stamp(startMs + (1 + Math.floor(random() * 4)) * 15 * MINUTE_MS)}`,
    ...(isSeries ? ['RRULE:FREQ=DAILY'] : []),
    `SUMMARY:${pick(TITLES)} ${number}`,
    `LOCATION:${pick(PLACES)}`,
    'DESCRIPTION:The boats leave at noon.\\nWhoever is late takes the next one\\, and brings the lanterns.',
    'ORGANIZER;CN=Eve:mailto:eve@quay.example',
    ...GUESTS.slice(Math.floor(random() * 5)).map(
      (name) => `ATTENDEE;CN=${name};PARTSTAT=ACCEPTED:mailto:${name}@quay.example`,
    ),
    'BEGIN:VALARM',
    'ACTION:DISPLAY',
    'DESCRIPTION:Soon',
    'TRIGGER:-PT15M',
    'END:VALARM',
    'END:VEVENT',
    'END:VCALENDAR',
    '',
  ].join('\r\n');
}

/** Makes another calendar beside alice's own, and answers its address. */
export function addCalendar({ radicale }: CalendarServers, name: string, { events, series }: CalendarContent): string {
  const folder = join(dirname(radicale.calendarFolder), name);
  // Throws if the folder is there already, so a name can be used once per server.
  mkdirSync(folder);
  writeFileSync(join(folder, '.Radicale.props'), '{"tag": "VCALENDAR"}');
  // Midnight UTC, 3650 days back. The time of day is added on top, so it must be whole days.
  const firstMs = (Math.floor(Date.now() / DAY_MS) - DAYS_BACK) * DAY_MS;
  const random = createRandom(events);
  for (let number = 0; number < events; number++) {
    const isSeries = number < series;
    // A series begins on the very first day. The others fall on day 0 to 4014, which reaches
    // almost a year past today.
    const days = isSeries ? 0 : Math.floor(random() * (DAYS_BACK + DAYS_AHEAD));
    // Between seven and seven.
    const timeMs = (7 * 60 + Math.floor(random() * 48) * 15) * MINUTE_MS;
    const text = eventText(number, firstMs + days * DAY_MS + timeMs, isSeries, random);
    writeFileSync(join(folder, `${number}.ics`), text);
  }
  // From a base like /alice/home/ this gives /alice/name/. The slash at the end of the base
  // matters, as without it the step up would go one folder higher.
  return new URL(`../${name}/`, radicale.calendarUrl).href;
}
