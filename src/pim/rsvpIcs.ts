/** Answers an invitation that came by mail. Nothing here sends: the answer is a text for whoever does. */
import ICAL from 'ical.js';
import { inviteEventOf, statusOfGuest, textOfProperty, titleOf, whyNotAnswered } from './inviteEvent.ts';
import { emailFromValue } from './rsvpMail.ts';

export * from './inviteText.ts';
export * from './rsvpMail.ts';

export type RsvpResponse = 'accept' | 'tentative' | 'decline';
export type ParticipationStatus = 'ACCEPTED' | 'TENTATIVE' | 'DECLINED';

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

const PARTSTATS: Record<RsvpResponse, ParticipationStatus> = {
  accept: 'ACCEPTED',
  tentative: 'TENTATIVE',
  decline: 'DECLINED',
};

const WORDS: Record<RsvpResponse, string[]> = {
  accept: ['accept', 'accepted', 'yes'],
  decline: ['decline', 'declined', 'no'],
  tentative: ['tentative', 'maybe'],
};

export function parseRsvpResponse(value: unknown): RsvpResponse | null {
  if (typeof value !== 'string') return null;
  const word = value.trim().toLowerCase();
  const found = Object.entries(WORDS).find(([, words]) => words.includes(word));
  return found ? (found[0] as RsvpResponse) : null;
}

export interface RsvpRequest {
  inviteIcs: string;
  response: RsvpResponse;
  attendeeEmail: string;
}

/** What identifies the event goes back as it came; of the people only the one who answers. */
const ECHOED = ['uid', 'sequence', 'recurrence-id', 'dtstart', 'dtend', 'duration', 'organizer'];

const copyOf = (part: ICAL.Component | ICAL.Property) => structuredClone(part.toJSON()) as unknown[];

/** Throws a sentence when the invitation can't be read, or nobody waits for an answer. */
export function buildRsvpReplyIcs({ inviteIcs, response, attendeeEmail }: RsvpRequest): RsvpReply {
  const invite = inviteEventOf(inviteIcs);
  const obstacle = whyNotAnswered(invite);
  if (obstacle) throw new Error(obstacle);
  const address = emailFromValue(attendeeEmail);
  if (!address) throw new Error('Your email address is needed before a reply can be sent.');
  const { calendar, event, all } = invite;
  const partstat = PARTSTATS[response];

  function answerTo(invited: ICAL.Component): ICAL.Component {
    const reply = new ICAL.Component('vevent');
    for (const name of ECHOED) {
      const property = invited.getFirstProperty(name);
      if (property) reply.addProperty(new ICAL.Property(copyOf(property)));
    }
    reply.addPropertyWithValue('summary', titleOf(invited));
    reply.addPropertyWithValue('dtstamp', ICAL.Time.fromJSDate(new Date(), true));
    const guest = invited.getAllProperties('attendee').find((one) => emailFromValue(one.getFirstValue()) === address);
    const attendee = reply.addPropertyWithValue('attendee', `mailto:${address}`);
    const name = guest?.getFirstParameter('cn');
    if (name) attendee.setParameter('cn', name);
    attendee.setParameter('partstat', partstat);
    return reply;
  }

  const answer = new ICAL.Component('vcalendar');
  answer.addPropertyWithValue('prodid', '-//Tavren Mail//EN');
  answer.addPropertyWithValue('version', '2.0');
  answer.addPropertyWithValue('method', 'REPLY');
  for (const zone of calendar.getAllSubcomponents('vtimezone'))
    answer.addSubcomponent(new ICAL.Component(copyOf(zone)));
  for (const invited of all) answer.addSubcomponent(answerTo(invited));
  return {
    ics: `${answer.toString()}\r\n`,
    partstat,
    attendeeEmail: address,
    organizerEmail: emailFromValue(textOfProperty(event, 'organizer')),
    summary: titleOf(event),
  };
}

/** What a sent answer says to this invitation; null where it answers another one, or one that was changed since. */
export function responseTo(inviteIcs: string, replyIcs: string): RsvpResponse | null {
  const invite = inviteEventOf(inviteIcs);
  const reply = inviteEventOf(replyIcs);
  const isSame = ['uid', 'recurrence-id'].every(
    (name) => textOfProperty(invite.event, name) === textOfProperty(reply.event, name),
  );
  const [asked, answered] = [invite, reply].map(({ event }) => Number(textOfProperty(event, 'sequence'))) as [
    number,
    number,
  ];
  if (!isSame || answered < asked || !/^reply$/i.test(textOfProperty(reply.calendar, 'method'))) return null;
  const partstat = statusOfGuest(reply.event);
  const found = Object.entries(PARTSTATS).find(([, status]) => status === partstat);
  return found ? (found[0] as RsvpResponse) : null;
}
