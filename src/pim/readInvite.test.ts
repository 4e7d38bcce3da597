/*
 * Checks the words in which an invitation's time reaches the reader. Each case gives only the
 * lines of one event. `whenOf` wraps them into a whole calendar and runs it through `readInvite`,
 * and the outcome is compared with a text formatted here from UTC moments. Those moments are
 * worked out by hand, so a wrong zone shows as a wrong hour.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { clockFormat, localTimeFormat } from '../shared/localTime.ts';
import { readInvite } from './readInvite.ts';

/**
 * Its TZID is no place name, so the offsets can come only from these rules: +0200 from the last
 * Sunday of March, +0100 from the last Sunday of October. 09:00 on 8 July is therefore 07:00 UTC.
 */
const BERLIN_BY_ITS_FILE = [
  'BEGIN:VTIMEZONE',
  'TZID:Our office',
  'BEGIN:STANDARD',
  'DTSTART:16010101T030000',
  'TZOFFSETFROM:+0200',
  'TZOFFSETTO:+0100',
  'RRULE:FREQ=YEARLY;BYDAY=-1SU;BYMONTH=10',
  'END:STANDARD',
  'BEGIN:DAYLIGHT',
  'DTSTART:16010101T020000',
  'TZOFFSETFROM:+0100',
  'TZOFFSETTO:+0200',
  'RRULE:FREQ=YEARLY;BYDAY=-1SU;BYMONTH=3',
  'END:DAYLIGHT',
  'END:VTIMEZONE',
];

/**
 * A refused invitation yields its reason, so a failing case shows why it was refused.
 */
const whenOf = (lines: string[]) => {
  const event = ['BEGIN:VEVENT', 'UID:1', ...lines, 'END:VEVENT'];
  const read = readInvite(
    ['BEGIN:VCALENDAR', 'METHOD:REQUEST', ...BERLIN_BY_ITS_FILE, ...event, 'END:VCALENDAR'].join('\r\n'),
  );
  return read.ok ? read.invite.when : read.reason;
};
const DAY = { weekday: 'long', day: 'numeric', month: 'long', year: 'numeric' } as const;
/**
 * These options must stay equal to those in `readInvite.ts`, or the expected texts differ in form.
 */
const hours = localTimeFormat({ ...DAY, hour: '2-digit', minute: '2-digit' });
const between = (start: string, end: string) => hours.formatRange(Date.parse(start), Date.parse(end));
const days = clockFormat(DAY);

/**
 * DTEND is exclusive for whole days: the 7th to the 10th reads as the 7th to the 9th. An end
 * before the beginning leaves the beginning alone.
 */
const times: [name: string, lines: string[], when: string][] = [
  [
    'a zone that its file does not explain',
    ['DTSTART;TZID=America/New_York:20300107T090000', 'DTEND;TZID=America/New_York:20300107T093000'],
    between('2030-01-07T14:00Z', '2030-01-07T14:30Z'),
  ],
  [
    'a zone by its Windows name',
    ['DTSTART;TZID=Tokyo Standard Time:20300107T090000', 'DURATION:PT1H'],
    between('2030-01-07T00:00Z', '2030-01-07T01:00Z'),
  ],
  [
    'a zone that only its file knows, in summer',
    ['DTSTART;TZID="Our office":20300708T090000', 'DTEND;TZID="Our office":20300708T100000'],
    between('2030-07-08T07:00Z', '2030-07-08T08:00Z'),
  ],
  ['a whole day', ['DTSTART;VALUE=DATE:20300107', 'DTEND;VALUE=DATE:20300108'], days.format(Date.UTC(2030, 0, 7))],
  [
    'several days',
    ['DTSTART;VALUE=DATE:20300107', 'DTEND;VALUE=DATE:20300110'],
    days.formatRange(Date.UTC(2030, 0, 7), Date.UTC(2030, 0, 9)),
  ],
  [
    'a series',
    ['DTSTART:20300107T090000Z', 'DTEND:20300107T100000Z', 'RRULE:FREQ=WEEKLY;INTERVAL=2'],
    `${between('2030-01-07T09:00Z', '2030-01-07T10:00Z')}, every 2 weeks`,
  ],
  [
    'one meeting of a series',
    ['DTSTART:20300108T090000Z', 'DTEND:20300108T100000Z', 'RECURRENCE-ID:20300107T090000Z'],
    `${between('2030-01-08T09:00Z', '2030-01-08T10:00Z')}, one meeting of a series`,
  ],
  [
    'an end before its beginning',
    ['DTSTART:20300107T090000Z', 'DTEND:20200107'],
    hours.format(Date.UTC(2030, 0, 7, 9)),
  ],
  ['no time', ['SUMMARY:Some day'], 'No time given'],
  ['a time that no clock shows', ['DTSTART:soon'], 'No time given'],
];
for (const [name, lines, when] of times) {
  test(`an invitation says when, at the reader’s own clock: ${name}`, () => assert.equal(whenOf(lines), when));
}
