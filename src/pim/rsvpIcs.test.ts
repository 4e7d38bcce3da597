/*
 * Follows an answer from the incoming message to the finished letter: finding the calendar text or
 * its attachment, choosing who answers and who gets the answer, building the reply, and wrapping
 * it into mail. `invite` and `answer` produce the calendar texts that several tests share. Replies
 * and letters are read back with ical.js and postal-mime as well as compared as text, so that they
 * hold for other programs too. The cases with line breaks or several addresses in a field guard
 * the rule that an answer goes to one recipient.
 */
import assert from 'node:assert/strict';
import ICAL from 'ical.js';
import PostalMime from 'postal-mime';
import { test } from 'vitest';
import { parseRfc822Headers } from '../shared/sending/headerReader.ts';
import { readInvite } from './readInvite.ts';
import {
  buildRsvpReplyIcs,
  buildRsvpRfc822,
  extractIcsFromMessage,
  extractIcsText,
  findIcsAttachmentRef,
  invitedAddress,
  messageHasIcsAttachmentMeta,
  parseRsvpResponse,
  resolveAttendeeEmail,
  resolveRsvpRecipient,
  responseTo,
  rsvpBodyText,
} from './rsvpIcs.ts';

const NORA = 'nora@feldt.example';

/** An invitation with these lines in its event, in the order in which they stand here. */
const invite = (lines: string[], method: string | null = 'REQUEST') =>
  [
    'BEGIN:VCALENDAR',
    'VERSION:2.0',
    ...(method === null ? [] : [`METHOD:${method}`]),
    'BEGIN:VEVENT',
    'UID:one',
    ...lines,
    'END:VEVENT',
    'END:VCALENDAR',
  ].join('\r\n');
/**
 * It has an organiser but no guests, so tests that need an ATTENDEE add their own line.
 */
const MEETING = ['DTSTART:20300107T090000Z', 'SUMMARY:Launch', 'ORGANIZER;CN=Ruth:mailto:ruth@two.example'];
/**
 * Without a second argument Nora answers, and the response is "accept" throughout.
 */
const answer = (ics: string, attendeeEmail = NORA) =>
  buildRsvpReplyIcs({ inviteIcs: ics, response: 'accept', attendeeEmail });

test('what people and agents say is one of three responses', () => {
  // Case and surrounding spaces don't matter. Unknown words, the empty string and values that are
  // no strings give null instead of a guess.
  const words = ['accept', 'Yes', ' MAYBE ', 'declined', 'no', 'later', '', 4, null];
  assert.deepEqual(words.map(parseRsvpResponse), [
    'accept',
    'accept',
    'tentative',
    'decline',
    'decline',
    null,
    null,
    null,
    null,
  ]);
});

test('an invitation is found in every shape of a message, the innermost first', () => {
  const of = (name: string) => `BEGIN:VCALENDAR\r\nX:${name}\r\nEND:VCALENDAR`;
  assert.equal(
    extractIcsText('Hi\nbegin:vcalendar\nX:1\nend:vcalendar\nBye'),
    'begin:vcalendar\r\nX:1\r\nend:vcalendar',
  );
  // The order of the search decides these: a nested message comes before the outer one, a calendar
  // field before a body, and `attachments` before `inline_attachments`. A null among the files, or
  // a string where a list belongs, is passed over.
  const messages: [unknown, string | null][] = [
    [of('raw'), 'raw'],
    [{ body_text: of('outer'), message: { html: of('inner') } }, 'inner'],
    [{ body_text: of('body'), ics: of('field') }, 'field'],
    [{ text: 'none', inline_attachments: [null, { ics: of('inline') }], attachments: [{ data: of('file') }] }, 'file'],
    [{ message: 'BEGIN:VCALENDAR', attachments: 'none' }, null],
    [undefined, null],
  ];
  for (const [message, name] of messages) {
    assert.equal(extractIcsFromMessage(message), name && of(name), `${name}`);
  }
  // Each beginning without an end must not be searched to the end of the text.
  const startMs = performance.now();
  // Each repeat has 16 characters, so the text has 960,000, just below `INVITE_PART_MAX_BYTES`.
  assert.equal(extractIcsText('BEGIN:VCALENDAR '.repeat(60_000)), null);
  assert.ok(performance.now() - startMs < 500);
});

test('the file of an invitation is named with the message that holds it', () => {
  // The type says nothing about a calendar, so the ending of the name has to decide, in whatever
  // case it is written. The spaces around the id must go.
  const file = { attachment_id: ' 2 ', filename: 'Invite.ICS', mime_type: 'application/octet-stream' };
  // Each row holds the message, the reference expected and whether a calendar file is listed. The
  // last two differ for a file without an id: it is listed but can't be fetched. A blank id in the
  // inner message falls back to the outer one, while the outer attachments are ignored as soon as
  // there is an inner message, even an empty one.
  const cases: [unknown, object | null, boolean][] = [
    [
      { message_id: 'm', attachments: [{ id: '1', filename: 'a.pdf' }, file] },
      { attachment_id: '2', message_id: 'm' },
      true,
    ],
    [
      { message_id: 'm', message: { message_id: ' ', inline_attachments: [file] } },
      { attachment_id: '2', message_id: 'm' },
      true,
    ],
    [{ attachments: [{ id: '3', mime_type: 'text/calendar; method=REQUEST' }] }, { attachment_id: '3' }, true],
    [{ attachments: [{ filename: 'a.ics' }] }, null, true],
    [{ attachments: [file], message: {} }, null, false],
    [7, null, false],
  ];
  for (const [message, ref, isListed] of cases) {
    assert.deepEqual([findIcsAttachmentRef(message), messageHasIcsAttachmentMeta(message)], [ref, isListed]);
  }
});

test('the answer names the event as the invitation does, and nobody but its writer', () => {
  // `invite` puts one BEGIN and one END around these lines, so the END and BEGIN in their middle
  // make two events with the same UID: the series and one moved meeting.
  const weekly = invite([
    'SEQUENCE:3',
    'DTSTART;TZID=Europe/Berlin:20300107T090000',
    'RRULE:FREQ=WEEKLY',
    'SUMMARY:Boats\\, ropes\\nand more',
    'DESCRIPTION:Secret',
    'ORGANIZER;CN="Ruth, Harbour";SENT-BY="mailto:desk@two.example":MAILTO:Ruth@Two.example',
    'ATTENDEE;CN=Bo;PARTSTAT=ACCEPTED:mailto:bo@x.example',
    'ATTENDEE;CN=Nora;PARTSTAT=NEEDS-ACTION;RSVP=TRUE:MAILTO:NORA@feldt.example',
    'END:VEVENT',
    'BEGIN:VEVENT',
    'UID:one',
    'RECURRENCE-ID;TZID=Europe/Berlin:20300114T090000',
    'DTSTART;TZID=Europe/Berlin:20300114T110000',
    'SUMMARY:Boats later',
  ]);
  const { ics, ...rest } = answer(weekly);
  // Addresses come out in lower case, and the line break in the title has become a space.
  assert.deepEqual(rest, {
    partstat: 'ACCEPTED',
    attendeeEmail: NORA,
    organizerEmail: 'ruth@two.example',
    summary: 'Boats, ropes and more',
  });
  const calendar = new ICAL.Component(ICAL.parse(ics) as unknown[]);
  assert.equal(calendar.getFirstPropertyValue('method'), 'REPLY');
  // DTSTAMP holds the moment of building and differs at each run, so it is left out. Sorting makes
  // the order in which the lines were written irrelevant.
  const linesOf = (event: ICAL.Component) =>
    event
      .getAllProperties()
      .map((property) => property.toICALString())
      .filter((line) => !line.startsWith('DTSTAMP:'))
      .toSorted();
  const [series, moved] = calendar.getAllSubcomponents('vevent').map(linesOf);
  // The list is complete, so it also proves what stays behind: the description, the rule, the
  // other guest and the RSVP parameter. The organiser's line keeps its capitals, since it is
  // echoed and not rebuilt.
  assert.deepEqual(series, [
    'ATTENDEE;CN=Nora;PARTSTAT=ACCEPTED:mailto:nora@feldt.example',
    'DTSTART;TZID=Europe/Berlin:20300107T090000',
    'ORGANIZER;CN="Ruth, Harbour";SENT-BY="mailto:desk@two.example":MAILTO:Ruth@Two.example',
    'SEQUENCE:3',
    'SUMMARY:Boats\\, ropes and more',
    'UID:one',
  ]);
  // Each event of the file gets its own answer, and the moved meeting is known by its
  // RECURRENCE-ID.
  assert.ok(moved?.includes('RECURRENCE-ID;TZID=Europe/Berlin:20300114T090000'));
});

/**
 * A cancelled STATUS outweighs the method, even that of a request. In a reply, a name that looks
 * like an address gives way to the real address, and a guest without PARTSTAT leads to the general
 * sentence.
 */
const unanswered: [method: string, line: string, reason: string][] = [
  ['CANCEL', '', 'This event was cancelled.'],
  ['request', 'STATUS:CANCELLED', 'This event was cancelled.'],
  ['REPLY', 'ATTENDEE;CN=Bo;PARTSTAT=DECLINED:mailto:bo@x.example', 'Bo declined.'],
  ['REPLY', 'ATTENDEE;CN=boss@x.example;PARTSTAT=ACCEPTED:mailto:bo@x.example', 'bo@x.example accepted.'],
  ['REPLY', 'ATTENDEE:mailto:bo@x.example', 'This is an answer to an invitation.'],
  ['COUNTER', '', 'A guest proposes another time for this event.'],
  ['PUBLISH', '', 'This event asks for no answer.'],
];
test('only a request is answered', () => {
  for (const [method, line, reason] of unanswered) {
    const ics = invite([...MEETING, ...(line ? [line] : [])], method);
    const read = readInvite(ics);
    assert.equal(read.ok && read.invite.whyNotAnswered, reason);
    // Reader and builder ask the same `whyNotAnswered`, so what is shown as unanswerable is
    // refused with the same words.
    assert.throws(() => answer(ics), { message: reason });
  }
  const read = readInvite(invite(MEETING, null));
  // A calendar without a METHOD counts as a request. Had the reading failed, the left side would
  // be false and not undefined, so this line covers both.
  assert.equal(read.ok && read.invite.whyNotAnswered, undefined);
  assert.throws(() => answer('BEGIN:VCALENDAR\r\nnonsense\r\nEND:VCALENDAR'), /can’t be read|no invitation/);
});

test('nobody but one plain address gets the answer, whatever an invitation calls its organiser', () => {
  // Null stands for an organiser who can't be written to, and the reply is built all the same.
  // Lists, added mail fields and encoded line breaks are refused whole, and a name is never used
  // as the address. A folded line is joined before it is read, and a domain with umlauts comes out
  // in its ASCII form.
  const organizers: [line: string, address: string | null][] = [
    ['ORGANIZER:mailto:a@x.example,b@x.example', null],
    ['ORGANIZER:mailto:a@x.example?bcc=b@x.example', null],
    ['ORGANIZER:mailto:a@x.example%0D%0ABcc:b@x.example', null],
    ['ORGANIZER;CN=a@x.example:mailto:b@x.example', 'b@x.example'],
    ['ORGANIZER:mailto:a\r\n @x.example', 'a@x.example'],
    ['ORGANIZER:invalid:nomail', null],
    ['ORGANIZER:mailto:ruth@größe.example', 'ruth@xn--gre-6ka8i.example'],
  ];
  for (const [line, address] of organizers) {
    assert.equal(answer(invite(['DTSTART:20300107', line])).organizerEmail, address, line);
  }
  // The organiser goes first, then the reply address, here inside the nested message, then the
  // sender. Two senders give nobody, because choosing one would be a guess.
  const message = { from: 'Ruth <RUTH@two.example>', message: { reply_to: { address: 'Desk@two.example' } } };
  const nobody = { organizerEmail: null };
  assert.equal(resolveRsvpRecipient({ organizerEmail: 'o@x.example' }, message), 'o@x.example');
  assert.equal(resolveRsvpRecipient(nobody, message), 'desk@two.example');
  assert.equal(resolveRsvpRecipient(nobody, { from: 'Ruth <RUTH@two.example>' }), 'ruth@two.example');
  assert.equal(resolveRsvpRecipient(nobody, { from: 'a@x.example, b@x.example' }), null);
});

test('whoever was invited answers', () => {
  const own = ['Nora <nora@feldt.example>', 'Boats@feldt.example'];
  // An invited address that belongs to the user is returned as it was invited, even with a
  // "+boats" added. When none of the guests is the user, as with a mailing list, the first own
  // address answers.
  const guests: [guests: string[], address: string][] = [
    [['bo@x.example', 'boats@feldt.example'], 'boats@feldt.example'],
    [['nora+boats@feldt.example'], 'nora+boats@feldt.example'],
    [['crew@x.example'], NORA],
  ];
  for (const [invited, address] of guests) assert.equal(invitedAddress(invited, own), address);
  assert.equal(invitedAddress(['bo@x.example'], ['']), undefined);

  // The two accounts name their id and address differently, one with a number and one with a
  // string, and both shapes must be found.
  const accounts = [
    { account_id: 1, email: 'One@x.example' },
    { id: '2', address: 'two@x.example' },
  ];
  // A usable address among the arguments wins over the accounts. Ids match across number and
  // string. An unknown id gives null and doesn't fall back to another account; without an id, a
  // single account is enough.
  const asked: [args: object, accounts: object[], address: string | null][] = [
    [{ from: 'mailto:Me@x.example', attendee_email: 'nobody' }, accounts, 'me@x.example'],
    [{ account_id: '1' }, accounts, 'one@x.example'],
    [{ account_id: 2 }, accounts, 'two@x.example'],
    [{ account_id: 3 }, accounts, null],
    [{}, accounts.slice(0, 1), 'one@x.example'],
  ];
  for (const [args, listed, address] of asked) {
    assert.equal(resolveAttendeeEmail(args, { accounts: listed }, { from: 'x@x.example' }), address);
  }
});

test('a sent answer is known again, unless the invitation was changed since', () => {
  // The reply carries SEQUENCE 1. Against an invitation with 2 it is out of date, and against one
  // with a RECURRENCE-ID it concerns another meeting. The last check passes the invitation itself
  // as the reply, which fails for its method.
  const asked = (sequence: number, ...more: string[]) => invite([`SEQUENCE:${sequence}`, ...MEETING, ...more]);
  const { ics } = answer(asked(1));
  assert.equal(responseTo(asked(1), ics), 'accept');
  assert.equal(responseTo(asked(2), ics), null);
  assert.equal(responseTo(asked(1, 'RECURRENCE-ID:20300107T090000Z'), ics), null);
  assert.equal(responseTo(asked(1), asked(1)), null);
});

test('the letter with the answer is written line by line', () => {
  // The boundary keeps 24 characters of the draft id and loses the colon:
  // "draft0123456789-01234567". The Message-ID keeps the id whole. Bare line feeds in the calendar
  // must come out as CRLF, and the comment is trimmed.
  const letter = buildRsvpRfc822({
    from: NORA,
    to: 'ruth@two.example',
    subject: 'Accepted: Launch',
    draftId: 'draft:0123456789-0123456789-0123456789',
    inReplyTo: '<one@two.example>',
    replyIcs: 'BEGIN:VCALENDAR\nEND:VCALENDAR',
    bodyText: rsvpBodyText('tentative', 'Größe', ' Perhaps.\n'),
  });
  // Only the date depends on the clock, so it is replaced before the whole letter is compared.
  assert.equal(
    letter.replace(/(?<=Date: )\w{3}, \d\d \w{3} \d{4} \d\d:\d\d:\d\d GMT/, 'now'),
    [
      'MIME-Version: 1.0',
      'Date: now',
      'Message-ID: <draft:0123456789-0123456789-0123456789@tavren-rsvp>',
      'From: nora@feldt.example',
      'To: ruth@two.example',
      'Subject: Accepted: Launch',
      'In-Reply-To: <one@two.example>',
      'References: <one@two.example>',
      'Content-Type: multipart/alternative; boundary="tavren-rsvp-draft0123456789-01234567"',
      '',
      '--tavren-rsvp-draft0123456789-01234567',
      'Content-Type: text/plain; charset=utf-8',
      'Content-Transfer-Encoding: 8bit',
      '',
      'This attendee has tentatively accepted the invitation "Größe".',
      '',
      'Comment: Perhaps.',
      '--tavren-rsvp-draft0123456789-01234567',
      'Content-Type: text/calendar; method=REPLY; charset=utf-8',
      'Content-Transfer-Encoding: 8bit',
      'Content-Disposition: attachment; filename="invite-reply.ics"',
      '',
      'BEGIN:VCALENDAR',
      'END:VCALENDAR',
      '--tavren-rsvp-draft0123456789-01234567--',
      '',
    ].join('\r\n'),
  );
});

test('whatever an event is called, the confirmation can read the letter, and a mail server takes it', async () => {
  // In UTF-8 the title takes 900 bytes and the comment 4,200, so the comment can't stand on one
  // line of at most 998 bytes.
  const summary = 'Größe 漢字 '.repeat(60);
  const comment = '🛶 for all, '.repeat(300);
  const letter = buildRsvpRfc822({
    from: `Nora\r\nBcc: x@x.example <${NORA}>`,
    to: 'ruth@two.example\nBcc: x@x.example',
    subject: `Accepted: ${summary}\r\nBcc: x@x.example`,
    draftId: '!',
    inReplyTo: '<größe@two.example>',
    replyIcs: answer(invite([`SUMMARY:${summary}`])).ics,
    bodyText: rsvpBodyText('accept', summary, comment),
  });
  // The line breaks in the fields must not start fields of their own, and a Message-ID with
  // letters outside ASCII is left out altogether.
  assert.doesNotMatch(letter, /^(Bcc|In-Reply-To|References):/m);
  // Nothing of the draft id "!" can be used in a boundary, so "x" takes its place.
  assert.match(letter, /boundary="tavren-rsvp-x"/);
  assert.ok(letter.split('\r\n').every((line) => Buffer.byteLength(line) <= 998));
  // Two recipients on one line are refused, and never one of them taken.
  assert.equal(parseRfc822Headers(letter).ok, false);
  // With plain addresses the rest of the letter can be checked. The patterns stop before the
  // carriage return, so the CRLF line ends stay whole.
  const plain = letter.replace(/^To: .*$/m, 'To: ruth@two.example').replace(/^From: .*$/m, `From: ${NORA}`);
  const read = parseRfc822Headers(plain);
  assert.ok(read.ok && read.headers.subject.startsWith('Accepted: Größe 漢字 Größe'));
  const { text, attachments } = await PostalMime.parse(plain);
  // Wrapping may have put line breaks where the comment had spaces, so whitespace is levelled
  // before the search.
  assert.ok(text?.replace(/\s+/g, ' ').includes(comment.trim()));
  assert.equal(attachments[0]?.mimeType, 'text/calendar');
});
