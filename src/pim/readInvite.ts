/** What a person needs to know of an invitation before answering it. */
import ICAL from 'ical.js';
import { localTimeFormat } from '../shared/localTime.ts';
import { extractIcsText } from './inviteText.ts';
import { addressOf, inviteEventOf, textOfProperty } from './rsvpIcs.ts';

export interface Invite {
  summary: string;
  /** In words, at the reader's own clock. */
  when: string;
  location?: string;
  organizer?: string;
  /** The organiser has called it off: there is nothing left to answer. */
  isCanceled: boolean;
}

export type ReadInviteResult = { ok: true; invite: Invite } | { ok: false; reason: string };

export function readInvite(text: string | null | undefined): ReadInviteResult {
  if (!text?.trim()) return { ok: false, reason: 'This message has no calendar invitation.' };
  const ics = extractIcsText(text);
  if (!ics) return { ok: false, reason: 'This calendar invitation can’t be read.' };
  try {
    const { calendar, event } = inviteEventOf(ics);
    const organizer = event.getFirstProperty('organizer');
    const name = organizer?.getFirstParameter('cn') || addressOf(textOfProperty(event, 'organizer'));
    const location = textOfProperty(event, 'location');
    const isCanceled =
      /^cancel$/i.test(textOfProperty(calendar, 'method')) || /^cancelled$/i.test(textOfProperty(event, 'status'));
    return {
      ok: true,
      invite: {
        summary: textOfProperty(event, 'summary') || 'Untitled event',
        when: timeText(new ICAL.Event(event)),
        ...(location && { location }),
        ...(name && { organizer: name }),
        isCanceled,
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
