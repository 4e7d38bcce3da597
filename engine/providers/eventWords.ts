/** Events of Google's and Microsoft's calendars in the words that all calendars here have. */
import {
  cleanEventText,
  isPlausibleEmail,
  MAX_EVENT_ATTENDEES,
  MAX_GUEST_NAME,
  MAX_LOCATION,
  MAX_NOTES,
  MAX_TITLE,
} from '../../src/shared/calendarLimits.ts';
import type { ProviderEvent } from '../store/calendarTypes.ts';
import { htmlText } from '../mime/htmlText.ts';

type Text = string | null | undefined;

export interface ToldEvent {
  id: string;
  title: Text;
  place: Text;
  /** As text or HTML: nobody can rely on what a provider says of it. */
  notes: Text;
  organizer: Text;
  guests: { email: Text; name: Text; answer: Text }[];
  /** As Microsoft says it, such as "busy". */
  showAs: string;
  isOfSeries: boolean;
  isWholeDay: boolean;
  startMs: number;
  endMs: number;
}

const DAY_MS = 24 * 60 * 60_000;

/** Undefined for one of which nobody can tell when it takes place. */
export function providerEvent(told: ToldEvent): ProviderEvent | undefined {
  const { id, startMs, isWholeDay, isOfSeries } = told;
  const endMs = Math.max(told.endMs, startMs + (isWholeDay ? DAY_MS : 0));
  if (!Number.isFinite(endMs)) return undefined;
  const guests = told.guests.flatMap(({ email, name, answer }) =>
    email && isPlausibleEmail(email)
      ? [{ email: email.trim(), name: cleanEventText(name ?? '', MAX_GUEST_NAME) || null, status: statusOf(answer) }]
      : [],
  );
  const notes = cleanEventText(plainNotes(told.notes ?? ''), MAX_NOTES, true);
  const organizer = told.organizer?.trim() ?? '';
  return {
    eventId: id,
    startMs,
    endMs,
    content: {
      subject: cleanEventText(told.title ?? '', MAX_TITLE),
      all_day: isWholeDay,
      // Without guests it is the user, or the calendar itself.
      organizer_email: guests.length > 0 && isPlausibleEmail(organizer) ? organizer : null,
      location: cleanEventText(told.place ?? '', MAX_LOCATION) || null,
      show_as: told.showAs,
      attendees: guests.slice(0, MAX_EVENT_ATTENDEES),
      sequence: 0,
      ...(notes ? { notes } : {}),
      ...(isOfSeries ? { repeats: true } : {}),
      ...(guests.length > MAX_EVENT_ATTENDEES ? { attendee_count: guests.length } : {}),
    },
  };
}

const STATUSES: Record<string, string> = {
  accepted: 'ACCEPTED',
  organizer: 'ACCEPTED',
  declined: 'DECLINED',
  tentative: 'TENTATIVE',
  tentativelyaccepted: 'TENTATIVE',
};
const statusOf = (answer: Text) => STATUSES[answer?.toLowerCase() ?? ''] ?? 'NEEDS-ACTION';

/** A text may hold "<ann@example.com>" and "a < b", which are no tags. */
const HTML =
  /<\/?(?:a|b|br|div|em|font|h\d|hr|html|i|li|ol|p|span|strong|table|u|ul)(?:\s[^<>]*)?\/?>|&(?:amp|lt|gt|quot|nbsp|#39);/i;
/** Under its words lies what the user wants to open. */
const LINK = /<a\s[^<>]{0,500}?href="(https?:[^"<>]{1,2000})"[^<>]{0,500}>([^<]{0,500})<\/a>/gi;
/** More than any notes that are shown, with their tags. */
const MOST_READ = 20 * MAX_NOTES;

function plainNotes(notes: string): string {
  const read = notes.slice(0, MOST_READ);
  if (!HTML.test(read)) return read;
  return htmlText(
    read.replace(LINK, (_, address: string, words: string) =>
      /^\s*https?:/i.test(words) ? words : `${words} (${address})`,
    ),
  );
}
