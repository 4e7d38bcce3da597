import assert from 'node:assert/strict';
import { test } from 'vitest';
import { parseCalendar } from './calendarText.ts';
import { eventsOf } from './meetings.ts';

const HERE = new Date(2027, 0, 5, 9).toISOString().slice(0, 16);

/** Each line of an array is one more event, and lines within it are divided by "|". */
function calendarOf(events: string[], zones = ''): string {
  const parts = events.map((lines) => `BEGIN:VEVENT|UID:one|${lines}|END:VEVENT`);
  return ['BEGIN:VCALENDAR', zones, ...parts, 'END:VCALENDAR', ''].filter(Boolean).join('|').replaceAll('|', '\r\n');
}

/** As "start/end name", with the name of a meeting only where it has one. */
function meetingsIn(text: string, from = '2027-01-01', until = '2028-01-01'): string[] {
  const timeText = (ms: number) => new Date(ms).toISOString().slice(0, 16);
  return eventsOf(parseCalendar(text)).flatMap(({ meetings }) =>
    meetings(Date.parse(from), Date.parse(until)).map(({ recurrence, startMs, endMs }) =>
      `${timeText(startMs)}/${timeText(endMs).slice(5)} ${recurrence}`.trim(),
    ),
  );
}

const OWN_ZONE =
  'BEGIN:VTIMEZONE|TZID:Our office|' +
  'BEGIN:STANDARD|DTSTART:16010101T030000|TZOFFSETFROM:+0200|TZOFFSETTO:+0100|RRULE:FREQ=YEARLY;BYDAY=-1SU;BYMONTH=10|END:STANDARD|' +
  'BEGIN:DAYLIGHT|DTSTART:16010101T020000|TZOFFSETFROM:+0100|TZOFFSETTO:+0200|RRULE:FREQ=YEARLY;BYDAY=-1SU;BYMONTH=3|END:DAYLIGHT|' +
  'END:VTIMEZONE';

test('a time lands on its moment, whatever its zone is called', () => {
  const cases: [start: string, moment: string][] = [
    ['DTSTART:20270105T090000Z', '2027-01-05T09:00'],
    ['DTSTART:20270105T090000', HERE],
    ['DTSTART;TZID=America/New_York:20270705T090000', '2027-07-05T13:00'],
    ['DTSTART;TZID="W. Europe Standard Time":20270705T090000', '2027-07-05T07:00'],
    ['DTSTART;TZID=/mozilla.org/20050126_1/America/Argentina/Ushuaia:20270105T090000', '2027-01-05T12:00'],
    ['DTSTART;TZID=Our office:20270705T090000', '2027-07-05T07:00'],
    ['DTSTART;TZID=Our office:20270105T090000', '2027-01-05T08:00'],
    ['DTSTART;TZID=GMT:20270705T090000', '2027-07-05T09:00'],
    ['DTSTART;TZID=Nowhere:20270705T090000', '2027-07-05T09:00'],
    // Clocks go from 2:00 to 3:00, and in autumn back from 3:00 to 2:00.
    ['DTSTART;TZID=Europe/Berlin:20270328T023000', '2027-03-28T01:30'],
    ['DTSTART;TZID=Europe/Berlin:20271031T023000', '2027-10-31T00:30'],
    ['DTSTART;TZID=Europe/Berlin:20271031T030000', '2027-10-31T02:00'],
    ['DTSTART;TZID=Our office:20270328T023000', '2027-03-28T01:30'],
    ['DTSTART;TZID=Our office:20271031T023000', '2027-10-31T00:30'],
  ];
  for (const [start, moment] of cases) {
    assert.deepEqual(meetingsIn(calendarOf([start], OWN_ZONE)), [`${moment}/${moment.slice(5)}`], start);
  }
});

test('an event ends where its file says, and never before it begins', () => {
  const cases: [lines: string, meeting: string][] = [
    ['DTSTART:20270105T090000Z|DTEND:20270105T093000Z', '2027-01-05T09:00/01-05T09:30'],
    ['DTSTART:20270105T090000Z|DTEND:20270105T080000Z', '2027-01-05T09:00/01-05T09:00'],
    ['DTSTART:20270105T090000Z|DURATION:PT90M', '2027-01-05T09:00/01-05T10:30'],
    ['DTSTART;TZID=Europe/Berlin:20270327T120000|DURATION:P1D', '2027-03-27T11:00/03-28T10:00'],
    ['DTSTART;TZID=Europe/Berlin:20270327T120000|DURATION:PT24H', '2027-03-27T11:00/03-28T11:00'],
    ['DTSTART;VALUE=DATE:20270105', '2027-01-05T00:00/01-06T00:00'],
    ['DTSTART:20270105|DTEND:20270105', '2027-01-05T00:00/01-06T00:00'],
    ['DTSTART;VALUE=DATE:20270105|DURATION:P2D', '2027-01-05T00:00/01-07T00:00'],
    ['DTSTART:20200105T090000Z|DTEND:20300105T090000Z', '2020-01-05T09:00/01-05T09:00'],
  ];
  for (const [lines, meeting] of cases) assert.deepEqual(meetingsIn(calendarOf([lines])), [meeting], lines);
});

test('a series has its own meetings, less those called off, and the moved ones where they are now', () => {
  const berlin = 'DTSTART;TZID=Europe/Berlin:20270326T090000|DURATION:PT1H';
  const cases: [name: string, events: string[], meetings: string[]][] = [
    [
      'the hour on the clock stays when clocks change',
      [`${berlin}|RRULE:FREQ=DAILY;UNTIL=20270328T070000Z`],
      [
        '2027-03-26T08:00/03-26T09:00 20270326T080000Z',
        '2027-03-27T08:00/03-27T09:00 20270327T080000Z',
        '2027-03-28T07:00/03-28T08:00 20270328T070000Z',
      ],
    ],
    [
      'called off by moment, by day and in another zone',
      [
        `${berlin}|RRULE:FREQ=DAILY;COUNT=5|EXDATE;TZID=Europe/Berlin:20270326T090000,20270327T090000|` +
          'EXDATE;VALUE=DATE:20270329|EXDATE;TZID=America/New_York:20270330T030000',
      ],
      ['2027-03-28T07:00/03-28T08:00 20270328T070000Z'],
    ],
    [
      'one moved away, one moved here, one called off',
      [
        `${berlin}|RRULE:FREQ=DAILY;COUNT=4`,
        'RECURRENCE-ID:20270326T080000Z|DTSTART:20280326T080000Z',
        'RECURRENCE-ID;TZID=Europe/Berlin:20270327T090000|DTSTART:20270401T080000Z',
        'RECURRENCE-ID;TZID=Europe/Berlin:20270328T090000|DTSTART:20270328T070000Z|STATUS:CANCELLED',
      ],
      ['2027-03-29T07:00/03-29T08:00 20270329T070000Z', '2027-04-01T08:00/04-01T08:00 20270327T080000Z'],
    ],
    [
      'moved from one of them on, and longer, but for one',
      [
        `${berlin}|RRULE:FREQ=DAILY;COUNT=5`,
        'RECURRENCE-ID;RANGE=THISANDFUTURE:20270327T080000Z|DTSTART;TZID=Europe/Berlin:20270328T110000|DURATION:PT2H',
        'RECURRENCE-ID:20270329T070000Z|DTSTART:20270329T070000Z',
      ],
      [
        '2027-03-26T08:00/03-26T09:00 20270326T080000Z',
        '2027-03-28T09:00/03-28T11:00 20270327T080000Z',
        '2027-03-29T07:00/03-29T07:00 20270329T070000Z',
        '2027-03-29T09:00/03-29T11:00 20270328T070000Z',
        '2027-03-31T09:00/03-31T11:00 20270330T070000Z',
      ],
    ],
    [
      'further days by name, one of them longer',
      [
        'DTSTART:20270105T090000Z|RDATE:20270107T090000Z|RDATE;VALUE=PERIOD:20270106T090000Z/PT2H,20270105T090000Z/PT5H',
      ],
      [
        '2027-01-05T09:00/01-05T09:00 20270105T090000Z',
        '2027-01-06T09:00/01-06T11:00 20270106T090000Z',
        '2027-01-07T09:00/01-07T09:00 20270107T090000Z',
      ],
    ],
    [
      'whole days',
      [
        'DTSTART;VALUE=DATE:20270105|RRULE:FREQ=WEEKLY;UNTIL=20270119|EXDATE:20270112T000000Z',
        'RECURRENCE-ID;VALUE=DATE:20270119|DTSTART;VALUE=DATE:20270120',
      ],
      ['2027-01-05T00:00/01-06T00:00 20270105', '2027-01-20T00:00/01-21T00:00 20270119'],
    ],
    [
      'invited to one meeting alone',
      ['RECURRENCE-ID:20270105T090000Z|DTSTART:20270105T100000Z'],
      ['2027-01-05T10:00/01-05T10:00 20270105T090000Z'],
    ],
    [
      'two events with one id',
      ['DTSTART:20270105T090000Z', 'DTSTART:20270106T090000Z'],
      ['2027-01-05T09:00/01-05T09:00', '2027-01-06T09:00/01-06T09:00 20270106T090000Z'],
    ],
    ['called off altogether', [`${berlin}|RRULE:FREQ=DAILY|STATUS:CANCELLED`], []],
    [
      'a rule without sense',
      ['DTSTART:20270105T090000Z|RRULE:FREQ=SOMETIMES'],
      ['2027-01-05T09:00/01-05T09:00 20270105T090000Z'],
    ],
    [
      'an end before the start',
      ['DTSTART:20270105T090000Z|RRULE:FREQ=DAILY;UNTIL=20260101'],
      ['2027-01-05T09:00/01-05T09:00 20270105T090000Z'],
    ],
  ];
  for (const [name, events, meetings] of cases) assert.deepEqual(meetingsIn(calendarOf(events)), meetings, name);
});

test('a period has what touches it', () => {
  const nights = calendarOf(['DTSTART:20170101T220000Z|DTEND:20170102T060000Z|RRULE:FREQ=DAILY']);
  assert.deepEqual(meetingsIn(nights, '2027-01-05T00:00Z', '2027-01-05T22:00Z'), [
    '2027-01-04T22:00/01-05T06:00 20270104T220000Z',
  ]);
  assert.deepEqual(meetingsIn(nights, '2027-01-05T06:00Z', '2027-01-05T22:00Z'), []);
  assert.deepEqual(meetingsIn(calendarOf(['DTSTART:20270105T090000Z']), '2027-01-05T09:00Z', '2027-01-05T09:01Z'), [
    '2027-01-05T09:00/01-05T09:00',
  ]);
  const ticks = meetingsIn(calendarOf(['DTSTART:20170101T000000Z|RRULE:FREQ=SECONDLY']));
  assert.equal(ticks.length, 10_000);
  assert.equal(ticks[0], '2027-01-01T00:00/01-01T00:00 20270101T000000Z');
});
