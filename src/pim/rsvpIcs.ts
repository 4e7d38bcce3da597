/** Answers an invitation that came by mail. Nothing here sends: the answer is a text for whoever does. */
import ICAL from 'ical.js';

export type RsvpResponse = 'accept' | 'tentative' | 'decline';
export type ParticipationStatus = 'ACCEPTED' | 'TENTATIVE' | 'DECLINED';

export interface RsvpReply {
  /** The calendar text that tells the organiser. */
  ics: string;
  partstat: ParticipationStatus;
  /** Lower case; null when the invitation names nobody. */
  organizerEmail: string | null;
  summary: string;
}

const PARTSTATS: Record<RsvpResponse, ParticipationStatus> = {
  accept: 'ACCEPTED',
  tentative: 'TENTATIVE',
  decline: 'DECLINED',
};

/** The invitation's event; throws a sentence for whoever asked. */
export function inviteEventOf(ics: string): { calendar: ICAL.Component; event: ICAL.Component } {
  let calendar: ICAL.Component;
  try {
    calendar = new ICAL.Component(ICAL.parse(ics) as unknown[]);
  } catch {
    throw new Error('This calendar invitation can’t be read.');
  }
  const event = calendar.getFirstSubcomponent('vevent');
  if (!event) throw new Error('This calendar file holds no invitation.');
  return { calendar, event };
}

export const textOfProperty = (component: ICAL.Component, name: string): string =>
  String(component.getFirstPropertyValue(name) ?? '').trim();

export const addressOf = (calendarAddress: string): string | null => {
  const address = calendarAddress
    .replace(/^mailto:/i, '')
    .trim()
    .toLowerCase();
  return address.includes('@') ? address : null;
};

export interface RsvpRequest {
  inviteIcs: string;
  response: RsvpResponse;
  attendeeEmail: string;
}

/** What identifies the event goes back as it came; of the people only the one who answers. */
const ECHOED = ['uid', 'sequence', 'recurrence-id', 'summary', 'dtstart', 'dtend', 'duration', 'organizer'];

export function buildRsvpReplyIcs({ inviteIcs, response, attendeeEmail }: RsvpRequest): RsvpReply {
  const { calendar, event } = inviteEventOf(inviteIcs);
  const partstat = PARTSTATS[response];
  const reply = new ICAL.Component('vevent');
  for (const name of ECHOED) {
    const property = event.getFirstProperty(name);
    if (property) reply.addProperty(new ICAL.Property(structuredClone(property.toJSON()) as unknown[]));
  }
  reply.addPropertyWithValue('dtstamp', ICAL.Time.fromJSDate(new Date(), true));
  const address = attendeeEmail.trim();
  const invited = event
    .getAllProperties('attendee')
    .find((attendee) => addressOf(String(attendee.getFirstValue())) === address.toLowerCase());
  const attendee = reply.addPropertyWithValue('attendee', `mailto:${address}`);
  const name = invited?.getFirstParameter('cn');
  if (name) attendee.setParameter('cn', name);
  attendee.setParameter('partstat', partstat);

  const answer = new ICAL.Component('vcalendar');
  answer.addPropertyWithValue('prodid', '-//Tavren Mail//EN');
  answer.addPropertyWithValue('version', '2.0');
  answer.addPropertyWithValue('method', 'REPLY');
  for (const zone of calendar.getAllSubcomponents('vtimezone')) {
    answer.addSubcomponent(new ICAL.Component(structuredClone(zone.toJSON()) as unknown[]));
  }
  answer.addSubcomponent(reply);
  return {
    ics: `${answer.toString()}\r\n`,
    partstat,
    organizerEmail: addressOf(textOfProperty(event, 'organizer')),
    summary: textOfProperty(event, 'summary'),
  };
}
