/*
 * Checks how typed text becomes an event, and how an existing event survives the way into the
 * composer and back. Two tables lay small changes over one valid draft: the first lists what the
 * resulting event must differ in, the second which sentence refuses the draft. The remaining tests
 * take the guest parser by itself and send a stored row through `draftOfEvent` and
 * `sanitizeComposerDraft` without touching it.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { DisplayEvent } from '../types.ts';
import { countAttendeeTokens, parseAttendeeText } from './attendeeText.ts';
import { draftOfEvent, sanitizeComposerDraft, type ComposerDraft } from './composerDraft.ts';

/**
 * The spaces and the line break around the account and the title are deliberate: each accepted row
 * thereby also checks that they are trimmed.
 */
const DRAFT: ComposerDraft = {
  accountId: ' cal:caldav:ada@x.example ',
  eventId: 'evt-1',
  title: ' Load test\n',
  location: '',
  notes: '',
  startLocal: '2026-11-05T13:00',
  endLocal: '2026-11-05T14:00',
  allDay: false,
  attendeesText: '',
  zone: 'Europe/Berlin',
};
/**
 * What `DRAFT` becomes when nothing is laid over it. Berlin is one hour ahead of UTC in November,
 * so 13:00 on its clock carries +01:00.
 */
const EVENT = {
  eventId: 'evt-1',
  subject: 'Load test',
  start: '2026-11-05T13:00:00+01:00',
  end: '2026-11-05T14:00:00+01:00',
  allDay: false,
  location: '',
  attendees: [],
  notes: '',
  etag: null,
};
const people = (count: number) => Array.from({ length: count }, (_, at) => `p${at}@x.example`);
const days = (startLocal: string, endLocal: string) => ({ allDay: true, startLocal, endLocal });

/**
 * Each row names the change to `DRAFT` and then only those fields of `EVENT` that come out
 * differently. A whole day goes out with the following midnight as its end, so the 5th alone ends
 * on the 6th. Of two spellings of one address the first stays, along with its name.
 */
const accepted: [name: string, draft: Partial<ComposerDraft>, event: object][] = [
  ['a plain event, cleaned', {}, {}],
  ['one that ends as it begins', { endLocal: DRAFT.startLocal }, { end: EVENT.start }],
  [
    'a whole day without an end',
    days('2026-11-05', ''),
    { allDay: true, start: '2026-11-05T00:00:00.000Z', end: '2026-11-06T00:00:00.000Z' },
  ],
  [
    'guests in their order, each once',
    { attendeesText: 'Ada <ada@x.example>; bob@x.example\nADA@x.example' },
    { attendees: [{ email: 'ada@x.example', name: 'Ada' }, { email: 'bob@x.example' }] },
  ],
  ['fifty guests', { attendeesText: people(50).join() }, { attendees: people(50).map((email) => ({ email })) }],
  ['notes with their lines', { notes: ' One\r\ntwo ' }, { notes: 'One\ntwo' }],
];

for (const [name, draft, event] of accepted) {
  test(`accepts ${name}`, () => {
    // The comparison is strict, so a guest without a name must lack the key altogether; `name:
    // undefined` would fail.
    assert.deepEqual(sanitizeComposerDraft({ ...DRAFT, ...draft }), {
      ok: true,
      accountId: 'cal:caldav:ada@x.example',
      eventId: 'evt-1',
      event: { ...EVENT, ...event },
    });
  });
}

/**
 * Some rows break two rules at once to pin down which is reported first: the account before the
 * title, the title before the times, the times before the guests. The row with `bob@x` holds 52
 * guests, so a bad address is named before the limit of 50 is.
 */
const refused: [reason: string, draft: Partial<ComposerDraft>][] = [
  ['Pick a calendar account.', { accountId: ' ', title: '' }],
  ['Title is required.', { title: ' \n ', startLocal: '' }],
  ['End date must be on or after the start date.', days('2026-11-05', '2026-11-04')],
  ['Start and end times are required.', { startLocal: 'soon' }],
  ['Start and end times are required.', days('', '')],
  ['End must be at or after start.', { endLocal: '2026-11-05T12:59', attendeesText: 'ada' }],
  [
    'Not an email address: “bob@x”. Fix or remove it to save.',
    { attendeesText: `ada@x.example, bob@x, ${people(50).join()}` },
  ],
  ['Not email addresses: “ada”, “Bob <bob@>”. Fix or remove them to save.', { attendeesText: 'ada;Bob <bob@>' }],
  ['An event can invite at most 50 people from Tavren.', { attendeesText: people(51).join('\n') }],
];

for (const [reason, draft] of refused) {
  test(`refuses: ${reason}`, () => {
    const answer = sanitizeComposerDraft({ ...DRAFT, ...draft });
    // An accepted draft yields `false` here, which equals no reason, so the test fails then too.
    assert.equal(!answer.ok && answer.reason, reason);
  });
}

test('guests may be typed or pasted in any way that mail programs write them', () => {
  const text = 'ada@x.example, ada; Bob <bob@>,\n\n"Doe, Jane" <jane@x.example>';
  assert.deepEqual(parseAttendeeText(text), {
    attendees: [{ email: 'ada@x.example' }, { email: 'jane@x.example', name: 'Doe, Jane' }],
    invalid: ['ada', 'Bob <bob@>'],
  });
  // Entries that are no address count as well, blank ones don't, and the comma inside the quotes
  // separates nothing: two valid and two invalid make 4.
  assert.equal(countAttendeeTokens(text), 4);
});

const ROW: DisplayEvent = {
  eventId: 'evt-1',
  account: 'cal:caldav:ada@x.example',
  provider: 'caldav',
  title: 'Load test',
  location: 'Quay 4',
  organizer: 'mateusz@x.example',
  // The second of two such times on the night when the clocks go back, and not at a full minute.
  startTime: '2026-10-25T01:30:20Z',
  endTime: '2026-10-25T02:30:00Z',
  isAllDay: false,
  attendees: [
    { email: 'Jane@x.example', name: 'Doe, Jane', status: 'ACCEPTED' },
    { email: 'bob@x.example', name: null, status: null },
  ],
  attendeeCount: 2,
  notes: 'Bring the binder.\nBlue.',
  etag: '"7"',
  localAccountId: 'cal:caldav:ada@x.example',
  repeats: false,
  isReadOnly: false,
  isDeclined: false,
  source: 'local',
};

test('an edit that touches nothing changes nothing', () => {
  // 01:30:20Z is 02:30:20 in Berlin, an hour that the clock shows twice that night. The typed text
  // alone can't tell which one is meant, so the sanitizer compares it with the text of the
  // original time and, if they agree, keeps the original instant with its seconds.
  const untouched = sanitizeComposerDraft(draftOfEvent(ROW, 'Europe/Berlin'));
  assert.deepEqual(untouched.ok && untouched.event, {
    eventId: 'evt-1',
    subject: 'Load test',
    start: '2026-10-25T02:30:20+01:00',
    end: '2026-10-25T03:30:00+01:00',
    allDay: false,
    location: 'Quay 4',
    organizerEmail: 'mateusz@x.example',
    attendees: [{ email: 'Jane@x.example', name: 'Doe, Jane', status: 'ACCEPTED' }, { email: 'bob@x.example' }],
    notes: 'Bring the binder.\nBlue.',
    etag: '"7"',
  });

  // The stored end is the midnight after the last day: the 27th is shown as the 26th and goes out
  // as the 27th again. New York is behind UTC, so reading these midnights on its clock would move
  // both days back by one.
  const wholeDays = { ...ROW, isAllDay: true, startTime: '2026-10-25T00:00:00Z', endTime: '2026-10-27T00:00:00Z' };
  const sameDays = sanitizeComposerDraft(draftOfEvent(wholeDays, 'America/New_York'));
  assert.deepEqual(sameDays.ok && [sameDays.event.start, sameDays.event.end], [
    '2026-10-25T00:00:00.000Z',
    '2026-10-27T00:00:00.000Z',
  ]);
});
