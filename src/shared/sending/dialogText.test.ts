/*
 * Pins down the exact wording of the questions asked before a message leaves or a calendar
 * changes. Cases start from a small shared input, override a few values and compare the detail
 * text line by line, because which lines appear, in what order and with which counts is the
 * behaviour that matters. Forged addresses, subjects and file names must stay within their own
 * line. The tests share only constants that are spread into new objects, so they can run in any
 * order.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { CanonicalCalendarWrite } from './calendarWrite.ts';
import { describeCalendar, describeSend, neutraliseDialogText, type SendDialogFields } from './dialogText.ts';

/**
 * The smallest message: one recipient and everything else empty, so a line beyond From, To and
 * Subject shows up only when a test overrides the field behind it.
 */
const FIELDS: SendDialogFields = {
  from: 'ann@one.test',
  sendAs: '',
  to: ['bob@two.test (Bob)'],
  cc: [],
  bcc: [],
  subject: '',
  attachments: [],
  attachmentBytes: null,
  isReply: false,
};
const YES = 'Choose Send only if this is the message you meant to send.';

test('asks with everything that leaves, one line each', () => {
  // Strict equality also proves that `confirmLabel` is absent as a key, not merely undefined, and
  // that empty fields leave no line behind. Only the subject gets a placeholder.
  assert.deepEqual(describeSend('composer', FIELDS), {
    title: 'Confirm send',
    message: 'Send this message?',
    detail: `From: ann@one.test\nTo: bob@two.test (Bob)\nSubject: (no subject)\n\n${YES}`,
  });
  // To shows its count from two recipients on, so the single Cc has none, while Bcc shows it even
  // for one, next to the note that the others can't see it.
  const full = describeSend('outbox', {
    ...FIELDS,
    sendAs: 'team@one.test',
    to: ['bob@two.test', 'cy@two.test'],
    cc: ['di@two.test'],
    bcc: ['ed@two.test'],
    subject: 'Hi',
    attachments: ['a.txt', 'b.txt'],
    attachmentBytes: 4,
    isReply: true,
  });
  assert.deepEqual(full.detail.split('\n'), [
    'From: ann@one.test',
    'Send as: team@one.test',
    'To (2): bob@two.test, cy@two.test',
    'Cc: di@two.test',
    'Bcc (1, hidden from other recipients): ed@two.test',
    'Subject: Hi',
    'Attachments (2, 4 B): a.txt, b.txt',
    'Replying to a thread.',
    '',
    YES,
  ]);
  const later = describeSend('composer', { ...FIELDS, sendAt: Date.UTC(2030, 0, 7, 12) });
  assert.deepEqual([later.title, later.confirmLabel], ['Confirm scheduled send', 'Schedule']);
  // Only the ISO time is matched exactly. The local time before it is left open, as its wording
  // may depend on where the test runs.
  assert.match(later.detail, /^Sends at: .*2030-01-07T12:00:00\.000Z/);
});

test('no value begins a line of its own, turns the reading direction round or pushes others out of sight', () => {
  assert.equal(neutraliseDialogText('a\u{2028}b\u{2029}c\u{85}d\re'), 'a b c d e');
  // A row of blanks would wrap, and what follows begins at the edge.
  assert.equal(neutraliseDialogText(`a${' \u{a0}\u{3164}\u{200b}\u{3000}\t'.repeat(40)}To: eve`), 'a To: eve');
  // Each line end in here would start a false To line if it survived, and the two marks at the end
  // would turn the reading direction of what follows.
  const forged = '\nTo: eve@x.test\u{2028}To: eve\u{202e}\u{2066}';
  const { detail } = describeSend('composer', {
    ...FIELDS,
    from: forged,
    to: [`bob@two.test (${forged})`],
    subject: `${forged}${'x'.repeat(1000)}`,
    answersTo: ['eve@x.test'],
    attachments: [forged, `${'x'.repeat(1000)}.pdf`, 'keys.txt'],
  });
  assert.equal(detail.match(/^To/gm)?.length, 1);
  assert.doesNotMatch(detail, /[\u{2028}\u{202a}-\u{202e}\u{2066}-\u{2069}]/u);
  // The subject is cut to 600 characters, 599 and the ellipsis. The long file name keeps its first
  // 99 and last 20 characters, so its ending stays visible and `keys.txt` behind it is not pushed
  // out.
  assert.match(
    detail,
    /\nAnswers go to: eve@x\.test\nSubject: [^\n]{599}…\nAttachments \(3\): .*x…x+\.pdf, keys\.txt\n/,
  );
  // Joined, these come to 677 characters, more than the 600 at which other values are cut, so a
  // recipient list that went through the same clipping would fail here.
  const recipients = Array.from({ length: 13 }, (_, index) => `${index}${'n'.repeat(40)}@two.test`);
  assert.ok(describeSend('composer', { ...FIELDS, to: recipients }).detail.includes(recipients.join(', ')));
});

/**
 * The end is the midnight after the last day: November 6 at 00:00 still means November 5 alone.
 */
const event = { subject: 'Lunch', start: '2026-11-05T00:00:00Z', end: '2026-11-06T00:00:00Z', all_day: true };
const GUESTS = Array.from({ length: 50 }, (_, index) => ({ email: `guest${index}${'n'.repeat(40)}@two.test` }));
/**
 * `change` is spread last and so wins. Setting `all_day` to undefined leaves the page's own
 * spelling, `allDay`, to decide.
 */
const create = (change: object): CanonicalCalendarWrite => ({
  op: 'create',
  accountId: 'a',
  event: { ...event, ...change },
});

// `lines` leaves out the account line, which the test body puts in front. Times that end in Z
// carry no numeric offset and are shown as written, whereas 23:30+01:00 keeps the clock on which
// it was typed. Seconds appear only where they aren't zero, as in 00:15:07.
test.for<[name: string, write: CanonicalCalendarWrite, message: string, lines: string[]]>([
  ['a day', create({}), 'Create this event?', ['Title: Lunch', 'All day: 2026-11-05']],
  [
    'several days',
    create({ end: '2026-11-08T00:00:00Z' }),
    'Create this event?',
    ['Title: Lunch', 'All day: 2026-11-05 – 2026-11-07'],
  ],
  [
    'a day whose end is its last second',
    create({ end: '2026-11-05T23:59:59Z' }),
    'Create this event?',
    ['Title: Lunch', 'All day: 2026-11-05'],
  ],
  [
    'days that end before they begin',
    create({ subject: 7, end: '2026-11-01T00:00:00Z' }),
    'Create this event?',
    ['Title: (no title)', 'Starts: 2026-11-05T00:00:00Z', 'Ends: 2026-11-01T00:00:00Z'],
  ],
  [
    'an appointment with guests',
    {
      op: 'update',
      accountId: 'a',
      eventId: 'e',
      event: { ...event, all_day: false, location: 'Bar', attendees: [{ email: 'bob@two.test' }, { email: '' }, null] },
    },
    'Update this event?',
    [
      'Event id: e',
      'Title: Lunch',
      'Starts: 2026-11-05T00:00:00Z',
      'Ends: 2026-11-06T00:00:00Z',
      'Where: Bar',
      'Invitations go to (1): bob@two.test',
    ],
  ],
  [
    'a meeting as a page writes it, with everybody whom it invites',
    create({
      all_day: undefined,
      allDay: false,
      start: '2026-11-05T23:30:00+01:00',
      end: '2026-11-06T00:15:07+01:00',
      attendees: [...GUESTS, { email: 'no address' }],
    }),
    'Create this event?',
    [
      'Title: Lunch',
      'Starts: Thursday, November 5, 2026 at 23:30 (UTC+01:00)',
      'Ends: Friday, November 6, 2026 at 00:15:07 (UTC+01:00)',
      `Invitations go to (50): ${GUESTS.map(({ email }) => email).join(', ')}`,
    ],
  ],
  [
    'days as a page writes them',
    create({ all_day: undefined, allDay: true }),
    'Create this event?',
    ['Title: Lunch', 'All day: 2026-11-05'],
  ],
  [
    'a removal',
    { op: 'delete', accountId: 'a', eventId: 'e', etag: null },
    'Delete this event?',
    ['Event id: e', '', 'This cannot be undone from Tavren.'],
  ],
  [
    'an answer',
    { op: 'rsvp', accountId: 'a', eventId: 'e', response: 'accept', attendeeEmail: 'ann@one.test' },
    'Reply “accept” to this invitation?',
    ['Event id: e', 'As: ann@one.test'],
  ],
])('asks before a calendar changes: %s', ([, write, message, lines]) => {
  const prompt = describeCalendar(write, 'ann@one.test');
  assert.deepEqual(
    [prompt.message, prompt.detail.split('\n')],
    [message, ['Calendar account: ann@one.test', ...lines]],
  );
});

test('a question promises invitations only where some go out', () => {
  const attendees = [{ email: 'bob@two.test' }];
  // Yields the last line, which is the one about guests. The callback stands for a calendar that
  // invites only when Ann is the organiser.
  const lineFor = (organizerEmail: string) => {
    const write = create({ organizerEmail, attendees });
    return describeCalendar(write, 'a', (organizer) => organizer === 'ann@one.test')
      .detail.split('\n')
      .at(-1);
  };
  assert.deepEqual(
    [lineFor('ann@one.test'), lineFor('cy@two.test')],
    ['Invitations go to (1): bob@two.test', 'Guests (1): bob@two.test'],
  );
  // One guest is listed and ten are passed as unlisted, so the count must be 11 while only one
  // address can be named.
  const crowded = { op: 'update', accountId: 'a', eventId: 'e', event: { ...event, attendees } } as const;
  assert.match(
    describeCalendar(crowded, 'a', () => true, 10).detail,
    /^Invitations go to \(11\): bob@two\.test and 10 more$/m,
  );
  // An answer has no organiser to ask about, so the callback gets null. When it says no, the user
  // must learn that the reply reaches nobody.
  const answer = { op: 'rsvp', accountId: 'a', eventId: 'e', response: 'accept', attendeeEmail: null } as const;
  assert.match(describeCalendar(answer, 'a', () => false).detail, /its server tells nobody\.$/);
});
