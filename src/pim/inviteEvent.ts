/** Reads what a calendar file that came by mail is about, and whether somebody waits for an answer to it. */
import { cleanEventText, MAX_TITLE } from '../shared/calendarLimits.ts';
import { parseCalendar, propertyOf, textOf, type CalendarPart, type CalendarProperty } from './ical/calendarText.ts';
import { emailFromValue } from './rsvpMail.ts';

export interface InviteEvent {
  calendar: CalendarPart;
  /** The series, where single meetings of it came along. */
  event: CalendarPart;
  /** Those, and the event itself at their head. */
  all: CalendarPart[];
}

/** Throws a sentence for whoever asked. */
export function inviteEventOf(ics: string): InviteEvent {
  const calendar = readCalendar(ics);
  const events = calendar.parts.filter(({ name }) => name === 'VEVENT');
  const event = events.find((one) => !propertyOf(one, 'RECURRENCE-ID')) ?? events[0];
  if (!event) throw new Error('This calendar file holds no invitation.');
  const others = events.filter((one) => one !== event && textOf(one, 'UID') === textOf(event, 'UID'));
  return { calendar, event, all: [event, ...others] };
}

function readCalendar(ics: string): CalendarPart {
  try {
    return parseCalendar(ics);
  } catch {
    throw new Error('This calendar invitation can’t be read.');
  }
}

/** Strangers wrote it: it stays on one line and in reading order. */
export const shownText = (text: string, most = MAX_TITLE): string => cleanEventText(text, most);

export const titleOf = (event: CalendarPart): string => shownText(textOf(event, 'SUMMARY')) || 'Untitled event';

const parameterOf = (person: CalendarProperty | undefined, name: string): string =>
  [person?.params[name]].flat()[0] ?? '';

export const addressOf = (person: CalendarProperty | undefined): string | null => emailFromValue(person?.values[0]);

/** One that looks like an address might be taken for the one that gets the answer. */
export function nameOf(person: CalendarProperty | undefined): string | null {
  const name = shownText(parameterOf(person, 'cn'));
  return name && !name.includes('@') ? name : addressOf(person);
}

/** Of the guest who stands first: in an answer, whoever gives it. */
export const statusOfGuest = (event: CalendarPart): string =>
  parameterOf(propertyOf(event, 'ATTENDEE'), 'partstat').toUpperCase();

const CANCELLED = 'This event was cancelled.';
const ANSWERS: Partial<Record<string, string>> = {
  ACCEPTED: 'accepted',
  TENTATIVE: 'replied tentative',
  DECLINED: 'declined',
};

export const methodOf = (calendar: CalendarPart): string => textOf(calendar, 'METHOD').trim().toUpperCase();

/** Why there is nothing to answer; undefined for an invitation. */
export function whyNotAnswered({ calendar, event }: InviteEvent): string | undefined {
  if (/^cancelled$/i.test(textOf(event, 'STATUS').trim())) return CANCELLED;
  switch (methodOf(calendar)) {
    case '':
    case 'REQUEST':
      return undefined;
    case 'CANCEL':
      return CANCELLED;
    case 'REPLY': {
      const answer = ANSWERS[statusOfGuest(event)];
      if (!answer) return 'This is an answer to an invitation.';
      return `${nameOf(propertyOf(event, 'ATTENDEE')) ?? 'A guest'} ${answer}.`;
    }
    case 'COUNTER':
      return 'A guest proposes another time for this event.';
    default:
      return 'This event asks for no answer.';
  }
}
