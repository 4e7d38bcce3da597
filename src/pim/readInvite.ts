/** What a person needs to know of an invitation before answering it. */
import ICAL from 'ical.js';
import { MAX_LOCATION } from '../shared/calendarLimits.ts';
import { localTimeFormat } from '../shared/localTime.ts';
import { inviteEventOf, nameOfPerson, shownText, textOfProperty, titleOf, whyNotAnswered } from './inviteEvent.ts';
import { extractIcsText } from './inviteText.ts';
import { emailFromValue } from './rsvpMail.ts';

export interface Invite {
  summary: string;
  /** In words, at the reader's own clock. */
  when: string;
  location?: string;
  organizer?: string;
  /** Null when it names nobody to whom one could write. */
  organizerEmail: string | null;
  /** The addresses of all who are invited. */
  guests: string[];
  /** A sentence, where there is nothing to answer. */
  whyNotAnswered?: string;
}

export type ReadInviteResult = { ok: true; invite: Invite } | { ok: false; reason: string };

export function readInvite(text: string | null | undefined): ReadInviteResult {
  if (!text?.trim()) return { ok: false, reason: 'This message has no calendar invitation that can be read.' };
  const ics = extractIcsText(text);
  if (!ics) return { ok: false, reason: 'This calendar invitation can’t be read.' };
  try {
    const invitation = inviteEventOf(ics);
    const { event } = invitation;
    const location = shownText(textOfProperty(event, 'location'), MAX_LOCATION);
    const organizerEmail = emailFromValue(textOfProperty(event, 'organizer'));
    const organizer = nameOfPerson(event.getFirstProperty('organizer'));
    const obstacle = whyNotAnswered(invitation);
    return {
      ok: true,
      invite: {
        summary: titleOf(event),
        when: timeText(new ICAL.Event(event)),
        ...(location && { location }),
        ...(organizer && { organizer }),
        organizerEmail,
        guests: event.getAllProperties('attendee').flatMap((guest) => emailFromValue(guest.getFirstValue()) ?? []),
        ...(obstacle && { whyNotAnswered: obstacle }),
      },
    };
  } catch (error) {
    return { ok: false, reason: error instanceof Error ? error.message : 'This calendar invitation can’t be read.' };
  }
}

const DAY: Intl.DateTimeFormatOptions = { weekday: 'long', day: 'numeric', month: 'long', year: 'numeric' };
const dayText = new Intl.DateTimeFormat(undefined, DAY);
const momentText = localTimeFormat({ ...DAY, hour: '2-digit', minute: '2-digit' });

function timeText(event: ICAL.Event): string {
  const { startDate: start, endDate: end } = event;
  if (!start) return 'No time given';
  if (!start.isDate) return momentText.formatRange(start.toJSDate(), (end ?? start).toJSDate());
  const last = (end ?? start).clone();
  // A whole day ends where the next one begins.
  if (last.compare(start) > 0) last.adjust(-1, 0, 0, 0);
  return dayText.formatRange(start.toJSDate(), last.toJSDate());
}
