/**
 * Words what the user is asked before something is sent or a calendar is changed. Most values come from pages or strangers,
 * so none may begin a line of its own or turn the reading direction round.
 */
import { formatBytes } from '../formatBytes.ts';
import { clockFormat, localTimeFormat } from '../localTime.ts';
import type { CanonicalCalendarWrite } from './calendarWrite.ts';
import { isWholeDays, MAX_EMAIL, sanitizeAttendees, sanitizeText } from './eventFields.ts';

export interface SendConfirmPrompt {
  title: string;
  message: string;
  /** Several lines. */
  detail: string;
  /** Absent for "Send". */
  confirmLabel?: string;
}

export type SendSource = 'composer' | 'outbox' | 'voice' | AgentSource | 'calendar';
/** The assistant, or another program on this computer. */
export type AgentSource = 'assistant' | 'agent';

export interface SendDialogFields {
  from: string;
  sendAs: string;
  to: string[];
  cc: string[];
  bcc: string[];
  /** Where answers and receipts go instead of to the sender. */
  answersTo?: string[];
  subject: string;
  /** File names. */
  attachments: string[];
  /** Null when nobody knows. */
  attachmentBytes: number | null;
  isReply: boolean;
  /** Epoch milliseconds; absent for a message that leaves at once. */
  sendAt?: number;
}

/** In each of To, Cc and Bcc: all of them are shown before a letter leaves. */
export const MOST_RECIPIENTS = 25;
const LONGEST_VALUE = 600;
const LONGEST_FILE_NAME = 120;
const MINUTE_MS = 60 * 1000;
const DAY_MS = 24 * 60 * MINUTE_MS;

/** Line ends among them. A row of blanks would push what follows to the beginning of a line; some can't be seen at all. */
const BLANKS =
  /[\s\u{85}\u{115f}\u{1160}\u{2800}\u{3164}\u{ffa0}][\s\u{85}\u{2800}\p{Default_Ignorable_Code_Point}]*/gu;
const DIRECTION_MARKS = /[\u{202a}-\u{202e}\u{2066}-\u{2069}]/gu;

export const neutraliseDialogText = (text: string): string => text.replace(DIRECTION_MARKS, '').replace(BLANKS, ' ');

export function clipped(value: unknown): string {
  const text = neutraliseDialogText(typeof value === 'string' ? value : '');
  if (text.length <= LONGEST_VALUE) return text;
  return `${text.slice(0, LONGEST_VALUE - 1).replace(/[\u{d800}-\u{dbff}]$/u, '')}…`;
}

/** Each name is there, with its ending, however long another one is. */
function fileName(name: string): string {
  const text = neutraliseDialogText(name).toWellFormed();
  if (text.length <= LONGEST_FILE_NAME) return text;
  return `${text.slice(0, LONGEST_FILE_NAME - 21)}…${text.slice(-20)}`.toWellFormed();
}

const QUESTIONS: Record<SendSource, string> = {
  composer: 'Send this message?',
  outbox: 'Send this queued message now?',
  voice: 'You asked for this message by voice. Send it?',
  assistant: 'The assistant started this send. Send this message?',
  agent: 'Another program on this computer started this send. Send this message?',
  calendar: 'Send this message?',
};

const sendTime = localTimeFormat({ dateStyle: 'full', timeStyle: 'short' });
const clockTime = clockFormat({ dateStyle: 'full', timeStyle: 'short' });
const exactClockTime = clockFormat({ dateStyle: 'full', timeStyle: 'medium' });

/** No recipient is ever cut off: whoever cannot be shown gets no message. */
function recipientLine(label: string, entries: string[]): string[] {
  if (entries.length === 0) return [];
  const count = entries.length > 1 ? ` (${entries.length})` : '';
  return [`${label}${count}: ${entries.map(neutraliseDialogText).join(', ')}`];
}

export function describeSend(source: SendSource, fields: SendDialogFields): SendConfirmPrompt {
  const { from, sendAs, to, cc, bcc, answersTo = [], subject, attachments, attachmentBytes, isReply, sendAt } = fields;
  const isLater = sendAt !== undefined;
  const size = attachmentBytes === null ? '' : `, ${formatBytes(attachmentBytes)}`;
  const lines = [
    ...(isLater ? [`Sends at: ${sendTime.format(sendAt)} (${new Date(sendAt).toISOString()})`] : []),
    `From: ${clipped(from)}`,
    ...(sendAs ? [`Send as: ${clipped(sendAs)}`] : []),
    ...recipientLine('To', to),
    ...recipientLine('Cc', cc),
    ...(bcc.length > 0
      ? [`Bcc (${bcc.length}, hidden from other recipients): ${bcc.map(neutraliseDialogText).join(', ')}`]
      : []),
    ...recipientLine('Answers go to', answersTo),
    `Subject: ${clipped(subject) || '(no subject)'}`,
    ...(attachments.length > 0
      ? [`Attachments (${attachments.length}${size}): ${attachments.map(fileName).join(', ')}`]
      : []),
    ...(isReply ? ['Replying to a thread.'] : []),
    '',
    isLater
      ? 'Choose Schedule only if this is the message and the time you meant. Nothing is sent now; you can cancel it from the Outbox until it sends.'
      : 'Choose Send only if this is the message you meant to send.',
  ];
  const detail = lines.join('\n');
  return isLater
    ? {
        title: 'Confirm scheduled send',
        message: 'Schedule this message to send later?',
        detail,
        confirmLabel: 'Schedule',
      }
    : { title: 'Confirm send', message: QUESTIONS[source], detail };
}

/**
 * `isInviting` says of an event's organiser, if it has one, whether saving it invites the guests. Of a crowd, pages know only the
 * first: the `unlisted` ones stay invited.
 */
export function describeCalendar(
  write: CanonicalCalendarWrite,
  accountLabel: string,
  isInviting: (organizer: string | null) => boolean = () => true,
  unlisted = 0,
): SendConfirmPrompt {
  const account = `Calendar account: ${clipped(accountLabel)}`;
  const eventId = 'eventId' in write ? [`Event id: ${clipped(write.eventId)}`] : [];
  const prompt = (message: string, confirmLabel: string, lines: string[]): SendConfirmPrompt => ({
    title: write.op === 'rsvp' ? 'Confirm calendar reply' : 'Confirm calendar change',
    message,
    detail: [account, ...eventId, ...lines].join('\n'),
    confirmLabel,
  });
  switch (write.op) {
    case 'create':
      return prompt('Create this event?', 'Create', eventLines(write.event, isInviting));
    case 'update':
      return prompt('Update this event?', 'Update', eventLines(write.event, isInviting, unlisted));
    case 'delete':
      return prompt('Delete this event?', 'Delete', ['', 'This cannot be undone from Tavren.']);
    case 'rsvp':
      return prompt(`Reply “${clipped(write.response)}” to this invitation?`, 'Reply', [
        ...(write.attendeeEmail ? [`As: ${clipped(write.attendeeEmail)}`] : []),
        ...(isInviting(null) ? [] : ['The answer stays in this calendar: its server tells nobody.']),
      ]);
  }
}

/** Pages hand the event over, so each field may be anything. */
function eventLines(event: object, isInviting: (organizer: string | null) => boolean, unlisted = 0): string[] {
  const fields = event as Record<string, unknown>;
  const { subject, start, end, location } = fields;
  const days = isWholeDays(fields) ? allDayRangeLine(start, end) : null;
  // Just those who will be invited, and all of them.
  const listed = sanitizeAttendees(fields['attendees']).map(({ email }) => neutraliseDialogText(email));
  const guests = [listed.join(', '), ...(unlisted > 0 ? [`${unlisted} more`] : [])].filter(Boolean).join(' and ');
  const lead = isInviting(sanitizeText(fields['organizerEmail'], MAX_EMAIL)) ? 'Invitations go to' : 'Guests';
  return [
    `Title: ${clipped(subject) || '(no title)'}`,
    ...(days ? [days] : [`Starts: ${timeText(start)}`, `Ends: ${timeText(end)}`]),
    ...(clipped(location) ? [`Where: ${clipped(location)}`] : []),
    ...(guests ? [`${lead} (${listed.length + unlisted}): ${guests}`] : []),
  ];
}

const OFFSET = /([+-])(\d\d):?(\d\d)$/;

/** By the clock on which it was typed: our pages write down how far that is from UTC. Any other text stays as it is. */
function timeText(time: unknown): string {
  const text = clipped(time);
  const [, sign, hours, minutes] = OFFSET.exec(text) ?? [];
  const offsetMs = (Number(hours) * 60 + Number(minutes)) * MINUTE_MS * (sign === '-' ? -1 : 1);
  const shownMs = Date.parse(text) + offsetMs;
  if (Number.isNaN(shownMs)) return text;
  const format = shownMs % MINUTE_MS === 0 ? clockTime : exactClockTime;
  return `${format.format(shownMs)} (UTC${sign}${hours}:${minutes})`;
}

export function allDayRangeLine(start: unknown, end: unknown): string | null {
  const days = wholeDaysOf(start, end);
  return days && `All day: ${days.first}${days.last > days.first ? ` – ${days.last}` : ''}`;
}

/** Days as the calendar means them: a midnight at the end begins no further day. Null where the times are none. */
export function wholeDaysOf(start: unknown, end: unknown): { first: string; last: string } | null {
  const [startMs, endMs] = [start, end].map((time) => (typeof time === 'string' ? Date.parse(time) : NaN));
  if (startMs === undefined || endMs === undefined || !(endMs >= startMs)) return null;
  const first = Math.floor(startMs / DAY_MS);
  const last = Math.max(first, Math.ceil(endMs / DAY_MS) - 1);
  const dayOf = (day: number) => new Date(day * DAY_MS).toISOString().slice(0, 10);
  return { first: dayOf(first), last: dayOf(last) };
}
