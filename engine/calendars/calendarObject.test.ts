/*
 * Checks how event files are read into rows, changed, shortened and newly written, by comparing
 * texts line by line. The tests build a file with `fileOf`, have `rowOf` turn one occurrence into
 * a row, and pass that row with an altered copy to `changeCalendarObject`, which writes what
 * differs between the two. `difference` then lists the lines that went and came, and `undated`
 * takes the date stamps out of that list after checking them. The fixed `NOW` makes those stamps
 * predictable, and `YEAR` bounds the search for occurrences, so a sample event has to lie in 2027
 * to be found.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { CalendarAttendee, CalendarEventWire } from '../../src/engine/calendar.ts';
import { MAX_EVENT_ATTENDEES, MAX_NOTES } from '../../src/shared/calendarLimits.ts';
import { changeCalendarObject, newCalendarObject, readCalendarObject, withoutOccurrence } from './calendarObject.ts';

/**
 * Handed in as the clock, so stamps come out as 20270101T120000Z, which `undated` and the last
 * test spell out. Calls that leave it out here are those that throw or give null.
 */
const NOW = Date.UTC(2027, 0, 1, 12);
/**
 * Some samples repeat daily without an end, so occurrences can be asked for only within bounds.
 */
const YEAR: [number, number] = [Date.UTC(2027, 0), Date.UTC(2028, 0)];

/**
 * Each argument is the inside of one VEVENT. They share the UID `one`, so two arguments are two
 * versions of one event, and no argument gives an empty calendar. Callers write plain `\n`; the
 * last step turns it into CRLF, also inside the samples.
 */
const fileOf = (...events: string[]) =>
  [
    'BEGIN:VCALENDAR',
    'VERSION:2.0',
    ...events.map((lines) => `BEGIN:VEVENT\nUID:one\n${lines}\nEND:VEVENT`),
    'END:VCALENDAR',
    '',
  ]
    .join('\n')
    .replaceAll('\n', '\r\n');

/** What other programs write, in their own ways. */
const MEETING = `DTSTAMP:20260101T000000Z
SUMMARY;LANGUAGE=en:Planning\\, with a title that this program would have folded at another pl
 ace
DTSTART;TZID=Europe/Berlin:20270105T090000
DTEND;TZID=Europe/Berlin:20270105T100000
DESCRIPTION;ALTREP="data:text/html,<b>Bring</b> it":Bring it
X-ALT-DESC;FMTTYPE=text/html:<b>Bring</b> it
ORGANIZER;CN=Ann:mailto:ann@x.test
ATTENDEE;CN="Bob; B";X-ID=7;PARTSTAT=NEEDS-ACTION:MAILTO:Bob@x.test
ATTENDEE;PARTSTAT=accepted:mailto:cid@x.test
ATTENDEE;CUTYPE=ROOM:urn:uuid:5
X-Own-Line;FOO=bar:a\\b
URL:https://x.test/?a=1,2
BEGIN:VALARM
TRIGGER:-PT10M
ACTION:DISPLAY
END:VALARM`;
/**
 * The rule goes in before `X-Own-Line`, which makes three daily meetings, on 5, 6 and 7 January
 * 2027.
 */
const SERIES = MEETING.replace('X-Own', 'RRULE:FREQ=DAILY;COUNT=3\nX-Own');

/** A row as the store makes it. */
function rowOf(ics: string, recurrence = ''): CalendarEventWire {
  const object = readCalendarObject(ics)!;
  // A single event has the recurrence ''. A meeting of a series is named by the time its rule gave
  // it, in UTC or as a bare date, even after it was moved.
  const occurrence = object.occurrences(...YEAR).find((each) => each.recurrence === recurrence)!;
  // `content` is an index into `contents`, because many occurrences can share one version's text
  // while each has its own times.
  return {
    ...object.contents[occurrence.content]!,
    event_id: recurrence ? `${object.uid}#${recurrence}` : object.uid,
    account_id: 'cal:caldav:me@x.test',
    start: new Date(occurrence.startMs).toISOString(),
    end: new Date(occurrence.endMs).toISOString(),
    etag: '"1"',
  };
}

/** The lines that went and came, each in one piece. */
function difference(before: string, after: string): string[] {
  // Unfolding comes first, so `another pl` and ` ace` count as `another place`, and a line that is
  // merely folded elsewhere does not show up as a difference.
  const [old, now] = [before, after].map((text) => text.replaceAll('\r\n ', '').split('\r\n'));
  const without = (lines: string[], others: string[]) => {
    // Each match uses up one copy, so repeated lines are counted: one that stands twice before and
    // once after is reported as gone once. The order of lines is not compared.
    const left = [...others];
    return lines.filter((line) => {
      const place = left.indexOf(line);
      if (place !== -1) left.splice(place, 1);
      return place === -1;
    });
  };
  // What went is listed before what came, each in the order of its file. The expected lists below
  // depend on this.
  return [...without(old!, now!).map((line) => `- ${line}`), ...without(now!, old!).map((line) => `+ ${line}`)];
}

/** Checks that the change is dated, and leaves that out. */
function undated(lines: string[]): string[] {
  // An unchanged text has no new stamps, so the checks below would fail on it.
  if (lines.length === 0) return lines;
  const stamps = ['- DTSTAMP:20260101T000000Z', '+ DTSTAMP:20270101T120000Z', '+ LAST-MODIFIED:20270101T120000Z'];
  // The first stamp can go only if the file had it, so a sample checked this way must carry
  // `DTSTAMP:20260101T000000Z`.
  for (const stamp of stamps) assert.ok(lines.includes(stamp), stamp);
  return lines.filter((line) => !stamps.includes(line));
}

test('a row tells what its event says, cleaned and cut', () => {
  const { event_id, start, end, ...content } = rowOf(fileOf(MEETING));
  // Berlin is one hour ahead of UTC in January, so 09:00 there is 08:00Z.
  assert.deepEqual([event_id, start, end], ['one', '2027-01-05T08:00:00.000Z', '2027-01-05T09:00:00.000Z']);
  // The room has no mail address: it is counted, giving 3, but not listed among the two attendees.
  // Addresses come out in lower case and statuses in upper case. The comparison is strict, so a
  // further field such as `repeats` would fail it.
  assert.deepEqual(content, {
    account_id: 'cal:caldav:me@x.test',
    etag: '"1"',
    subject: 'Planning, with a title that this program would have folded at another place',
    all_day: false,
    organizer_email: 'ann@x.test',
    location: null,
    show_as: 'busy',
    attendees: [
      { email: 'bob@x.test', name: 'Bob; B', status: 'NEEDS-ACTION' },
      { email: 'cid@x.test', name: null, status: 'ACCEPTED' },
    ],
    attendee_count: 3,
    sequence: 0,
    notes: 'Bring it',
  });
  // A `|` stands for a line break here, to keep each case on one line.
  const cases: [lines: string, content: object][] = [
    ['DTSTART:20270105T090000Z|TRANSP:TRANSPARENT|SUMMARY:a\\n<b>b</b>', { show_as: 'free', subject: 'a <b>b</b>' }],
    ['DTSTART:20270105T090000|STATUS:TENTATIVE|SEQUENCE:4', { show_as: 'tentative', sequence: 4 }],
    ['DTSTART;VALUE=DATE:20270105|RRULE:FREQ=DAILY', { all_day: true, repeats: true }],
    [
      'DTSTART:20270105T090000Z|ATTENDEE;EMAIL=a@x.test:/people/7',
      { attendees: [{ email: 'a@x.test', name: null, status: null }] },
    ],
  ];
  for (const [lines, expected] of cases) {
    const [found] = readCalendarObject(fileOf(lines.replaceAll('|', '\n')))!.contents;
    // Laying the expected fields over the found ones changes nothing if they agree, so only the
    // named fields are checked.
    assert.deepEqual({ ...found, ...expected }, found, lines);
  }
});

test('what is no event, or none that can be read, is told apart', () => {
  assert.equal(readCalendarObject(fileOf(MEETING).replaceAll('VEVENT', 'VTODO')), null);
  // The cut at 500 characters falls inside the event, before its END line. The last text is a
  // complete event but has no start.
  for (const text of ['', '<html></html>', fileOf(MEETING).slice(0, 500), fileOf('SUMMARY:When?')]) {
    assert.throws(() => readCalendarObject(text), Error);
  }
  // A time with neither a `Z` nor a TZID belongs to no zone, which is what makes it floating.
  const floating = readCalendarObject(fileOf('DTSTART:20270105T090000|RRULE:FREQ=DAILY'.replace('|', '\n')))!;
  assert.deepEqual([floating.isFloating, floating.isSeries], [true, true]);
});

test('however much an event says, it is read at once', () => {
  const guests = Array.from({ length: 10_000 }, (_, at) => `ATTENDEE;PARTSTAT=ACCEPTED:mailto:guest${at}@x.test`);
  // 150,000 folded pieces of 70 characters make 10.5 million characters of notes.
  const notes = `DESCRIPTION:${`${'long '.repeat(14)}\n `.repeat(150_000)}`;
  const file = fileOf(`DTSTAMP:20260101T000000Z\nDTSTART:20270105T090000Z\n${guests.join('\n')}\n${notes}`);
  const started = performance.now();
  const row = rowOf(file);
  for (let times = 0; times < 1000; times++) readCalendarObject(fileOf(MEETING));
  assert.ok(performance.now() - started < 2000);
  assert.deepEqual(
    [row.attendees.length, row.attendee_count, row.notes?.length],
    [MAX_EVENT_ATTENDEES, guests.length, MAX_NOTES - 1],
  );
  // Who answers need not be among the guests that are shown, and notes are longer than what is shown of them.
  const last = { email: 'guest9999@x.test', name: null, status: 'DECLINED' };
  // Guest 9999 lies beyond the cut list of the row, so he is added to it by hand. His line in the
  // file must still be replaced, not joined by a second one.
  const answered = changeCalendarObject(file, '', row, { ...row, attendees: [...row.attendees, last] }, NOW);
  assert.deepEqual(undated(difference(file, answered)), [
    '- ATTENDEE;PARTSTAT=ACCEPTED:mailto:guest9999@x.test',
    '+ ATTENDEE;PARTSTAT=DECLINED:mailto:guest9999@x.test',
  ]);
  const noted = changeCalendarObject(file, '', row, { ...row, notes: `New: ${row.notes}` }, NOW);
  // The row held only the beginning of the notes, so a result this long shows that the rest was
  // kept from the file.
  assert.ok(noted.length > 10_000_000 && noted.includes('DESCRIPTION:New: long long'));
});

test('a change touches what differs and nothing else', () => {
  const file = fileOf(MEETING);
  const row = rowOf(file);
  const [bob, cid] = row.attendees as [CalendarAttendee, CalendarAttendee];
  // The cases below rest on Berlin's clock. In summer it is two hours ahead, so 10:00Z is written
  // as 12:00. On 31 October 2027 it shows 02:30 twice, at 00:30Z and 01:30Z, so that end is
  // written in UTC instead.
  const time = ['- DTSTART;TZID=Europe/Berlin:20270105T090000', '- DTEND;TZID=Europe/Berlin:20270105T100000'];
  const bobsLine = 'ATTENDEE;CN="Bob; B";X-ID=7;PARTSTAT=NEEDS-ACTION:MAILTO:Bob@x.test';
  // An empty list means that the text comes back unchanged: 09:00+01:00 is the same moment as the
  // row's 08:00Z, and a null status or name says nothing new. New times or guests raise SEQUENCE
  // from none to 1, while a title, notes or an answer leave it alone.
  const cases: [name: string, change: Partial<CalendarEventWire>, lines: string[]][] = [
    [
      'what a page does not tell',
      {
        show_as: 'free',
        sequence: 7,
        organizer_email: null,
        start: '2027-01-05T09:00+01:00',
        attendees: [
          { email: 'BOB@x.test', name: null, status: null },
          { ...cid, status: null },
        ],
      },
      [],
    ],
    [
      'the title',
      { subject: 'Plan;\na, b \\ "c" 😀' },
      [
        '- SUMMARY;LANGUAGE=en:Planning\\, with a title that this program would have folded at another place',
        '+ SUMMARY;LANGUAGE=en:Plan\\; a\\, b \\\\ "c" 😀',
      ],
    ],
    [
      'the time, to one in summer',
      { start: '2027-07-05T10:00:00.000Z', end: '2027-07-05T11:00:00.000Z' },
      [
        ...time,
        '+ DTSTART;TZID=Europe/Berlin:20270705T120000',
        '+ DTEND;TZID=Europe/Berlin:20270705T130000',
        '+ SEQUENCE:1',
      ],
    ],
    [
      'the end, to an hour that the clock shows twice',
      { end: '2027-10-31T01:30:00.000Z', location: 'Here' },
      [time[1]!, '+ DTEND:20271031T013000Z', '+ LOCATION:Here', '+ SEQUENCE:1'],
    ],
    [
      'whole days',
      { all_day: true, start: '2027-01-05T00:00:00.000Z', end: '2027-01-07T00:00:00.000Z' },
      [...time, '+ DTSTART;VALUE=DATE:20270105', '+ DTEND;VALUE=DATE:20270107', '+ SEQUENCE:1'],
    ],
    [
      'the notes, in all their forms',
      { notes: 'One\n  two' },
      [
        '- DESCRIPTION;ALTREP="data:text/html,<b>Bring</b> it":Bring it',
        '- X-ALT-DESC;FMTTYPE=text/html:<b>Bring</b> it',
        '+ DESCRIPTION:One\\n  two',
      ],
    ],
    [
      'the guests',
      { attendees: [cid, { email: 'Dan@x.test', name: 'Dan "D", jr', status: null }] },
      [
        `- ${bobsLine}`,
        '+ ATTENDEE;CN="Dan ^\'D^\', jr";ROLE=REQ-PARTICIPANT;PARTSTAT=NEEDS-ACTION;RSVP=TRUE:mailto:dan@x.test',
        '+ SEQUENCE:1',
      ],
    ],
    [
      'an answer',
      { attendees: [{ ...bob, status: 'TENTATIVE' }, cid] },
      [`- ${bobsLine}`, `+ ${bobsLine.replace('NEEDS-ACTION', 'TENTATIVE')}`],
    ],
  ];
  for (const [name, change, lines] of cases) {
    // Each case starts from the original file, so none builds on another.
    const changed = changeCalendarObject(file, '', row, { ...row, ...change }, NOW);
    assert.deepEqual(undated(difference(file, changed)), lines, name);
  }
});

test('times and whole days take each other’s place', () => {
  const day = fileOf('DTSTAMP:20260101T000000Z\nDTSTART;VALUE=DATE:20270105\nDURATION:P1D');
  const row = rowOf(day);
  const at = (start: string, end: string, all_day: boolean) =>
    undated(difference(day, changeCalendarObject(day, '', row, { ...row, start, end, all_day }, NOW)));
  // The day moves but its length stays, so DURATION still holds and is left in place.
  assert.deepEqual(at('2027-01-06T00:00Z', '2027-01-07T00:00Z', true), [
    '- DTSTART;VALUE=DATE:20270105',
    '+ DTSTART;VALUE=DATE:20270106',
    '+ SEQUENCE:1',
  ]);
  // One hour no longer fits `P1D`, so DTEND takes the place of DURATION. A whole day names no
  // zone, so the times are written in UTC.
  assert.deepEqual(at('2027-01-05T09:00+01:00', '2027-01-05T10:00+01:00', false), [
    '- DTSTART;VALUE=DATE:20270105',
    '- DURATION:P1D',
    '+ DTSTART:20270105T080000Z',
    '+ DTEND:20270105T090000Z',
    '+ SEQUENCE:1',
  ]);
});

test('one meeting of a series is changed and the others stay, but an answer holds for all', () => {
  const series = fileOf(SERIES);
  const second = '20270106T080000Z';
  const row = rowOf(series, second);
  const noon = { start: '2027-01-06T11:00:00.000Z', end: '2027-01-06T12:00:00.000Z' };
  const moved = changeCalendarObject(series, second, row, { ...row, ...noon }, NOW);
  const added = difference(series, moved);
  // The series' own lines stay untouched; the moved meeting gets a VEVENT beside them, which
  // copies the alarm and the URL. Its RECURRENCE-ID keeps the old 09:00 while DTSTART says 12:00.
  assert.ok(added.every((line) => line.startsWith('+ ')));
  for (const line of [
    'RECURRENCE-ID;TZID=Europe/Berlin:20270106T090000',
    'DTSTART;TZID=Europe/Berlin:20270106T120000',
    'TRIGGER:-PT10M',
    'URL:https://x.test/?a=1,2',
  ]) {
    assert.ok(added.includes(`+ ${line}`), line);
  }
  const starts = (text: string) =>
    readCalendarObject(text)!
      .occurrences(...YEAR)
      .map(({ startMs }) => new Date(startMs).toISOString().slice(0, 16));
  assert.deepEqual(starts(moved), ['2027-01-05T08:00', '2027-01-06T11:00', '2027-01-07T08:00']);

  const movedRow = rowOf(moved, second);
  const renamed = changeCalendarObject(moved, second, movedRow, { ...movedRow, subject: 'Once' }, NOW);
  // The moved part already bears the stamps of `NOW`, so they do not differ and `undated` would
  // fail. The one line sliced off is the old title.
  assert.deepEqual(difference(moved, renamed).slice(1), ['+ SUMMARY;LANGUAGE=en:Once']);

  const attendees = movedRow.attendees.map((guest) => ({ ...guest, status: 'DECLINED' }));
  const declined = changeCalendarObject(moved, second, movedRow, { ...movedRow, attendees }, NOW);
  // An answer goes into both VEVENTs, the series and the moved meeting, with two guests in each.
  // The room is in no row and keeps its line.
  assert.equal(declined.match(/PARTSTAT=DECLINED/g)?.length, 4);
  assert.deepEqual(starts(declined), starts(moved));

  const shorter = withoutOccurrence(moved, second, NOW)!;
  // Taking out the moved part alone would bring the meeting back at 09:00 by the rule, so the
  // series also gets an EXDATE, which names that original time.
  assert.deepEqual(starts(shorter), ['2027-01-05T08:00', '2027-01-07T08:00']);
  assert.deepEqual(undated(difference(series, shorter)), [
    '+ EXDATE;TZID=Europe/Berlin:20270106T090000',
    '+ SEQUENCE:1',
  ]);
  const last = withoutOccurrence(shorter, '20270105T080000Z', NOW)!;
  // The 5th and 6th are already called off, so without the 7th no meeting is left, and null says
  // that the file can go.
  assert.equal(withoutOccurrence(last, '20270107T080000Z', NOW), null);
});

test('a meeting from which on all are different does not change alone', () => {
  // Four daily meetings, of which the second and those after it start at 11 instead of 9.
  const series = fileOf(
    'DTSTART:20270105T090000Z\nDTEND:20270105T100000Z\nRRULE:FREQ=DAILY;COUNT=4\nSUMMARY:Early',
    'RECURRENCE-ID;RANGE=THISANDFUTURE:20270106T090000Z\nDTSTART:20270106T110000Z\nDTEND:20270106T120000Z\nSUMMARY:Late',
  );
  const third = rowOf(series, '20270107T090000Z');
  // The third has no part of its own yet. It must start as a copy of the `Late` version, the
  // latest one in force before it, or it would fall back to 9 o'clock and `Early`.
  const longer = changeCalendarObject(series, '20270107T090000Z', third, { ...third, location: 'Pier' }, NOW);
  const rows = readCalendarObject(longer)!;
  assert.deepEqual(
    rows
      .occurrences(...YEAR)
      .map(({ content, startMs }) => [
        new Date(startMs).getUTCHours(),
        rows.contents[content]!.subject,
        rows.contents[content]!.location,
      ]),
    [
      [9, 'Early', null],
      [11, 'Late', null],
      [11, 'Late', 'Pier'],
      [11, 'Late', null],
    ],
  );
  const second = rowOf(series, '20270106T090000Z');
  // The second carries the range itself, so changing or removing its part would take the third and
  // fourth along.
  assert.throws(() => changeCalendarObject(series, '20270106T090000Z', second, { ...second, subject: 'Once' }));
  assert.throws(() => withoutOccurrence(series, '20270106T090000Z'));
});

test('a meeting is called off in the form that its series has', () => {
  // An EXDATE has to match the kind of value in DTSTART, a bare date for whole days and a time
  // otherwise, to strike out an occurrence.
  const cases: [start: string, recurrence: string, line: string][] = [
    ['DTSTART;VALUE=DATE:20270105', '20270106', 'EXDATE;VALUE=DATE:20270106'],
    ['DTSTART:20270105T090000Z', '20270106T090000Z', 'EXDATE:20270106T090000Z'],
  ];
  for (const [start, recurrence, line] of cases) {
    const series = fileOf(`${start}\nRRULE:FREQ=DAILY`);
    const shorter = withoutOccurrence(series, recurrence, NOW)!;
    assert.ok(difference(series, shorter).includes(`+ ${line}`));
    assert.ok(
      !readCalendarObject(shorter)!
        .occurrences(...YEAR)
        .some((each) => each.recurrence === recurrence),
    );
  }
  assert.equal(withoutOccurrence(fileOf(MEETING), ''), null);
  // This file holds one meeting of a series without the series itself, so there is nowhere to put
  // an EXDATE and nothing remains.
  assert.equal(
    withoutOccurrence(fileOf('RECURRENCE-ID:20270105T090000Z\nDTSTART:20270105T090000Z'), '20270105T090000Z'),
    null,
  );
});

test('no title can turn over what stands beside it, or begin a line of its own', () => {
  // Two characters that steer the direction of text, a control character and an escaped line
  // break. The first three vanish, the break becomes a space, and the spaces around the control
  // character shrink to one.
  const title = '\u{202e}gnirps\u{2066} \u{1} in\\nspring';
  const [content] = readCalendarObject(fileOf(`DTSTART:20270105T090000Z\nSUMMARY:${title}`))!.contents;
  assert.equal(content!.subject, 'gnirps in spring');
});

test('what nobody wants to delete stays in the file', () => {
  const task = 'BEGIN:VTODO\r\nUID:one\r\nEND:VTODO\r\n';
  const other = 'BEGIN:VEVENT\r\nUID:other\r\nDTSTART:20270105T090000Z\r\nEND:VEVENT\r\n';
  for (const beside of [task, other]) {
    const file = fileOf(MEETING).replace('END:VCALENDAR', `${beside}END:VCALENDAR`);
    // `fileOf()` without events is the bare calendar, so exactly the meeting has gone and its
    // neighbour is kept to the letter.
    assert.equal(withoutOccurrence(file, ''), fileOf().replace('END:VCALENDAR', `${beside}END:VCALENDAR`));
  }
  // Other programs know what is meant.
  const series = fileOf('DTSTART:20270105T090000Z\nRRULE:FREQ=WEEKLY;BYDAY=TU,');
  // The rule ends in a stray comma and is not counted as a rule, so no meeting would be left by
  // our own reckoning. The RRULE line still keeps the file from being given up as null.
  assert.match(withoutOccurrence(series, '20270105T090000Z')!, /RRULE[^]*EXDATE:20270105T090000Z/);
});

test('a new event comes back as it was entered', () => {
  // The texts hold what the format must escape: separators, quotes, a backslash before an `n`, and
  // a note line that would otherwise open an event. Nine repeats make the title long enough to be
  // folded.
  const event: CalendarEventWire = {
    event_id: 'evt-1',
    account_id: 'cal:caldav:me@x.test',
    subject: 'Lunch; “with”, \\n 😀'.repeat(9),
    start: '2027-01-05T12:00:00+01:00',
    end: '2027-01-05T13:00:00+01:00',
    all_day: false,
    organizer_email: 'me@x.test',
    location: 'Café, 2nd floor',
    show_as: 'busy',
    attendees: [{ email: 'bob@x.test', name: 'Bob: "B"', status: 'NEEDS-ACTION' }],
    etag: '"1"',
    sequence: 0,
    notes: 'One\nBEGIN:VEVENT\n\ntwo',
  };
  // Times entered with an offset come back as the same moments in UTC, so 12:00+01:00 is read as
  // 11:00Z.
  const times = { start: '2027-01-05T11:00:00.000Z', end: '2027-01-05T12:00:00.000Z' };
  const file = newCalendarObject(event, NOW);
  assert.deepEqual(rowOf(file), { ...event, ...times });
  // Bytes are measured, not characters, since a curly quote takes three and the emoji four.
  assert.ok(file.split('\r\n').every((line) => Buffer.byteLength(line) <= 76));

  const alone = { ...event, attendees: [], all_day: true, start: '2027-01-05T00:00Z', end: '2027-01-06T00:00Z' };
  // Without guests no ORGANIZER is written, although the event names one. A null location and
  // empty notes leave no line either.
  assert.deepEqual(newCalendarObject({ ...alone, subject: 'Off', location: null, notes: '' }, NOW).split('\r\n'), [
    'BEGIN:VCALENDAR',
    'VERSION:2.0',
    'PRODID:-//Tavren Mail//EN',
    'BEGIN:VEVENT',
    'UID:evt-1',
    'DTSTAMP:20270101T120000Z',
    'CREATED:20270101T120000Z',
    'SUMMARY:Off',
    'DTSTART;VALUE=DATE:20270105',
    'DTEND;VALUE=DATE:20270106',
    'END:VEVENT',
    'END:VCALENDAR',
    '',
  ]);
});
