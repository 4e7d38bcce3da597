/** Writes the letter that takes an answer to the organiser, and finds out from whom it comes and to whom it goes. */
import { fieldsOf, isRecord } from '../../bridge/values.ts';
import { asciiAddress } from '../shared/compose/recipientAddress.ts';
import { parseMailbox } from '../shared/sending/headerReader.ts';
import { encodedWords, foldHeader, needsEncodedWord, stripHeaderInjection } from './headers.ts';
import type { RsvpReply } from './rsvpIcs.ts';
import type { RsvpResponse } from './rsvpResponse.ts';

// ------------------------------------------------------------------------------------------- people

/** Invitations come from strangers: whoever is to be answered must be one address, as the confirmation can show it. */
function singleAddress(text: string): string | null {
  const mailbox = parseMailbox(asciiAddress(text.trim().toLowerCase()) ?? '');
  return mailbox && mailbox !== 'control' && !mailbox.name ? mailbox.address : null;
}

/** Of a calendar's "mailto:…", of a sender with or without a name, and of a record that holds one. */
export function emailFromValue(value: unknown): string | null {
  if (typeof value !== 'string') {
    const { email, address } = fieldsOf(value);
    const text = [email, address].find((one) => typeof one === 'string' && one.includes('@'));
    return typeof text === 'string' ? singleAddress(text) : null;
  }
  const [, link] = /mailto:([^\s>;]*)/i.exec(value) ?? [];
  if (link !== undefined) return singleAddress(link);
  if (/[\r\n]/.test(value)) return null;
  return singleAddress(value.slice(value.lastIndexOf('<') + 1).replace(/>.*/, ''));
}

/** A mailbox also gets what is sent to its name with a "+" and more behind it. */
const withoutTag = (address: string) => address.replace(/\+[^@]*/, '');

/** Which of a mailbox's addresses was invited; the first one where the invitation names none of them. */
export function invitedAddress(guests: readonly string[], own: readonly string[]): string | undefined {
  const addresses = own.flatMap((address) => emailFromValue(address) ?? []);
  return (
    addresses.find((address) => guests.includes(address)) ??
    guests.find((guest) => addresses.includes(withoutTag(guest))) ??
    addresses[0]
  );
}

/** What an agent says counts first, then the mailbox that it names, then the only one that there is. */
export function resolveAttendeeEmail(args: unknown, accountsPayload: unknown, _message?: unknown): string | null {
  const { from_identity, attendee_email, from, account_id: accountId } = fieldsOf(args);
  for (const value of [from_identity, attendee_email, from]) {
    const address = emailFromValue(value);
    if (address) return address;
  }
  const { accounts } = fieldsOf(accountsPayload);
  const rows = Array.isArray(accounts) ? accounts.filter(isRecord) : [];
  const addressOf = (row: Record<string, unknown> | undefined) => emailFromValue(row?.['email']) ?? emailFromValue(row);
  const isNamed = typeof accountId === 'string' || typeof accountId === 'number';
  const named = isNamed && rows.find((row) => String(row['account_id'] ?? row['id']) === String(accountId));
  return (named && addressOf(named)) || (rows.length === 1 ? addressOf(rows[0]) : null);
}

/** The organiser; where the invitation names nobody, whoever sent it. */
export function resolveRsvpRecipient(built: Pick<RsvpReply, 'organizerEmail'>, message: unknown): string | null {
  const outer = fieldsOf(message);
  const { reply_to, from } = isRecord(outer['message']) ? outer['message'] : outer;
  return built.organizerEmail ?? emailFromValue(reply_to) ?? emailFromValue(from);
}

// -------------------------------------------------------------------------------------------- words

const SUBJECTS: Record<RsvpResponse, string> = { accept: 'Accepted', tentative: 'Tentative', decline: 'Declined' };
const VERBS: Record<RsvpResponse, string> = {
  accept: 'accepted',
  tentative: 'tentatively accepted',
  decline: 'declined',
};

export const rsvpSubject = (response: RsvpResponse, summary: string): string => `${SUBJECTS[response]}: ${summary}`;

export function rsvpBodyText(response: RsvpResponse, summary: string, comment?: string | null): string {
  const answer = `This attendee has ${VERBS[response]} the invitation "${summary}".`;
  return comment?.trim() ? `${answer}\r\n\r\nComment: ${comment.trim()}` : answer;
}

// ------------------------------------------------------------------------------------------- letter

export interface RsvpLetter {
  /** Who answers, and who gets the answer. */
  from: string;
  to: string;
  subject: string;
  draftId: string;
  /** The Message-ID of the invitation. */
  inReplyTo?: string | null;
  replyIcs: string;
  bodyText: string;
}

/** Mail servers refuse longer lines, or cut them where they like. */
const LONGEST_LINE_BYTES = 998;
/** Each character has four bytes at most. */
const PIECES = /.{1,240}(?: |$)|.{1,240}/gu;

const withLineEnds = (text: string) => text.replace(/\r\n?|\n/g, '\r\n');

/** `continuation` stands at the beginning of each further line of one that was too long. */
const inShortLines = (text: string, continuation = '') =>
  text
    .split('\r\n')
    .map((line) => {
      const isLong = new TextEncoder().encode(line).length > LONGEST_LINE_BYTES;
      return isLong ? (line.match(PIECES) ?? []).join(`\r\n${continuation}`) : line;
    })
    .join('\r\n');

/** Ids come from strangers: for one that can't stand in a header, the letter goes without. */
const isHeaderText = (text: string) => /^[ -~]{1,900}$/.test(text);

export function buildRsvpRfc822(letter: RsvpLetter): string {
  const [from, to, subject] = [letter.from, letter.to, letter.subject].map(stripHeaderInjection) as [
    string,
    string,
    string,
  ];
  const [draftId, answered] = [letter.draftId, letter.inReplyTo ?? ''].map(stripHeaderInjection) as [string, string];
  const boundary = `tavren-rsvp-${draftId.replace(/[^\w-]/g, '').slice(0, 24) || 'x'}`;
  return [
    'MIME-Version: 1.0',
    `Date: ${new Date().toUTCString()}`,
    `Message-ID: <${draftId}@tavren-rsvp>`,
    ...(from ? [`From: ${from}`] : []),
    ...(to ? [`To: ${to}`] : []),
    needsEncodedWord(subject) ? foldHeader('Subject', encodedWords(subject)) : `Subject: ${subject}`,
    ...(isHeaderText(answered) ? [`In-Reply-To: ${answered}`, `References: ${answered}`] : []),
    `Content-Type: multipart/alternative; boundary="${boundary}"`,
    '',
    `--${boundary}`,
    'Content-Type: text/plain; charset=utf-8',
    'Content-Transfer-Encoding: 8bit',
    '',
    inShortLines(withLineEnds(letter.bodyText)),
    `--${boundary}`,
    'Content-Type: text/calendar; method=REPLY; charset=utf-8',
    'Content-Transfer-Encoding: 8bit',
    'Content-Disposition: attachment; filename="invite-reply.ics"',
    '',
    inShortLines(withLineEnds(letter.replyIcs), ' '),
    `--${boundary}--`,
    '',
  ].join('\r\n');
}
