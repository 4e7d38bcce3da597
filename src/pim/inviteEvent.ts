/** Reads what a calendar file that came by mail is about, and whether somebody waits for an answer to it. */
import ICAL from 'ical.js';
import { cleanEventText, MAX_TITLE } from '../shared/calendarLimits.ts';
import { readInOrder } from '../shared/readInOrder.ts';
import { emailFromValue } from './rsvpMail.ts';

export interface InviteEvent {
  calendar: ICAL.Component;
  /** The series, where single meetings of it came along. */
  event: ICAL.Component;
  /** Those, and the event itself at their head. */
  all: ICAL.Component[];
}

const NOT_READABLE = 'This calendar invitation can’t be read.';

/** Throws a sentence for whoever asked. */
export function inviteEventOf(ics: string): InviteEvent {
  let calendar: ICAL.Component;
  try {
    calendar = new ICAL.Component(ICAL.parse(ics) as unknown[]);
  } catch {
    throw new Error(NOT_READABLE);
  }
  const events = calendar.getAllSubcomponents('vevent');
  const event = events.find((one) => !one.hasProperty('recurrence-id')) ?? events[0];
  if (!event) throw new Error('This calendar file holds no invitation.');
  const uid = textOfProperty(event, 'uid');
  const others = events.filter((one) => one !== event && textOfProperty(one, 'uid') === uid);
  return { calendar, event, all: [event, ...others] };
}

export const textOfProperty = (component: ICAL.Component, name: string): string =>
  String(component.getFirstPropertyValue(name) ?? '').trim();

/** Strangers wrote it: it stays on one line and in reading order. */
export const shownText = (text: string, most = MAX_TITLE): string => cleanEventText(readInOrder(text), most);

export const titleOf = (event: ICAL.Component): string =>
  shownText(textOfProperty(event, 'summary')) || 'Untitled event';

/** One that looks like an address might be taken for the one that gets the answer. */
export function nameOfPerson(person: ICAL.Property | null): string | null {
  const name = shownText(person?.getFirstParameter('cn') ?? '');
  return name && !name.includes('@') ? name : emailFromValue(person?.getFirstValue());
}

/** Of the guest who stands first: in an answer, whoever gives it. */
export const statusOfGuest = (event: ICAL.Component): string =>
  `${event.getFirstProperty('attendee')?.getFirstParameter('partstat')}`.toUpperCase();

const CANCELLED = 'This event was cancelled.';
const ANSWERS: Partial<Record<string, string>> = {
  ACCEPTED: 'accepted',
  TENTATIVE: 'replied tentative',
  DECLINED: 'declined',
};

/** Why there is nothing to answer; undefined for an invitation. */
export function whyNotAnswered({ calendar, event }: Pick<InviteEvent, 'calendar' | 'event'>): string | undefined {
  if (/^cancelled$/i.test(textOfProperty(event, 'status'))) return CANCELLED;
  switch (textOfProperty(calendar, 'method').toUpperCase()) {
    case '':
    case 'REQUEST':
      return undefined;
    case 'CANCEL':
      return CANCELLED;
    case 'REPLY': {
      const answer = ANSWERS[statusOfGuest(event)];
      if (!answer) return 'This is an answer to an invitation.';
      return `${nameOfPerson(event.getFirstProperty('attendee')) ?? 'A guest'} ${answer}.`;
    }
    case 'COUNTER':
      return 'A guest proposes another time for this event.';
    default:
      return 'This event asks for no answer.';
  }
}
