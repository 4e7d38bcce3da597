/** Answers an invitation that came by mail. Nothing here sends: the answer is a text for whoever does. */
import {
  linesNamed,
  newLine,
  partText,
  propertiesOf,
  propertyOf,
  textOf,
  type CalendarPart,
} from './ical/calendarText.ts';
import { addressOf, inviteEventOf, methodOf, statusOfGuest, titleOf, whyNotAnswered } from './inviteEvent.ts';
import { emailFromValue } from './rsvpMail.ts';
import { RSVP_PARTSTAT, type ParticipationStatus, type RsvpResponse } from './rsvpResponse.ts';

export * from './inviteText.ts';
export * from './rsvpMail.ts';
export * from './rsvpResponse.ts';

export interface RsvpReply {
  /** The calendar text that tells the organiser. */
  ics: string;
  partstat: ParticipationStatus;
  /** Who answers, in lower case. */
  attendeeEmail: string;
  /** Lower case; null when the invitation names nobody to whom one could write. */
  organizerEmail: string | null;
  summary: string;
}

export interface RsvpRequest {
  inviteIcs: string;
  response: RsvpResponse;
  attendeeEmail: string;
}

/** What identifies the event goes back as it came; of the people only the one who answers. */
const ECHOED = ['UID', 'SEQUENCE', 'RECURRENCE-ID', 'DTSTART', 'DTEND', 'DURATION', 'ORGANIZER'];

/** Throws a sentence when the invitation can't be read, or nobody waits for an answer. */
export function buildRsvpReplyIcs({ inviteIcs, response, attendeeEmail }: RsvpRequest): RsvpReply {
  const invite = inviteEventOf(inviteIcs);
  const obstacle = whyNotAnswered(invite);
  if (obstacle) throw new Error(obstacle);
  const address = emailFromValue(attendeeEmail);
  if (!address) throw new Error('Your email address is needed before a reply can be sent.');
  const { calendar, event, all } = invite;
  const partstat = RSVP_PARTSTAT[response];
  const now = `${new Date().toISOString().slice(0, 19)}Z`;

  const answerTo = (invited: CalendarPart): CalendarPart => {
    const guest = propertiesOf(invited, 'ATTENDEE').find((one) => addressOf(one) === address);
    const name = guest?.params['cn'];
    return {
      name: 'VEVENT',
      lines: [
        ...ECHOED.flatMap((echoed) => linesNamed(invited, echoed).slice(0, 1)),
        newLine('SUMMARY', 'text', titleOf(invited)),
        newLine('DTSTAMP', 'date-time', now),
        newLine('ATTENDEE', 'cal-address', `mailto:${address}`, { ...(name && { cn: name }), partstat }),
      ],
      parts: [],
    };
  };
  const answer: CalendarPart = {
    name: 'VCALENDAR',
    lines: [
      newLine('PRODID', 'text', '-//Tavren Mail//EN'),
      newLine('VERSION', 'text', '2.0'),
      newLine('METHOD', 'text', 'REPLY'),
    ],
    parts: [...calendar.parts.filter((part) => part.name === 'VTIMEZONE'), ...all.map(answerTo)],
  };
  return {
    ics: partText(answer),
    partstat,
    attendeeEmail: address,
    organizerEmail: addressOf(propertyOf(event, 'ORGANIZER')),
    summary: titleOf(event),
  };
}

/** What a sent answer says to this invitation; null where it answers another one, or one that was changed since. */
export function responseTo(inviteIcs: string, replyIcs: string): RsvpResponse | null {
  const invite = inviteEventOf(inviteIcs);
  const reply = inviteEventOf(replyIcs);
  const isSame = ['UID', 'RECURRENCE-ID'].every((name) => textOf(invite.event, name) === textOf(reply.event, name));
  const [asked, answered] = [invite, reply].map(({ event }) => Number(textOf(event, 'SEQUENCE'))) as [number, number];
  if (!isSame || answered < asked || methodOf(reply.calendar) !== 'REPLY') return null;
  const found = Object.entries(RSVP_PARTSTAT).find(([, status]) => status === statusOfGuest(reply.event));
  return found ? (found[0] as RsvpResponse) : null;
}
