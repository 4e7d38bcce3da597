/** Reads what a row tells of an event. */
import type { CalendarAttendee } from '../../src/engine/calendar.ts';
import {
  type CalendarLine,
  type CalendarPart,
  type CalendarProperty,
  linesNamed,
  propertyOf,
  readLine,
  textOf,
} from '../../src/pim/ical/calendarText.ts';
import {
  cleanEventText,
  isPlausibleEmail,
  MAX_EVENT_ATTENDEES,
  MAX_GUEST_NAME,
  MAX_GUEST_STATUS,
  MAX_LOCATION,
  MAX_NOTES,
  MAX_TITLE,
} from '../../src/shared/calendarLimits.ts';
import type { EventContent } from '../store/calendarTypes.ts';

/**
 * Turns one part of a calendar file into the fields that a row shows. Since anybody may have
 * written the file, texts are cut and cleaned, guests are limited in number, and addresses must
 * look plausible. The cleaning and the reading of guests are shared with the code that compares
 * and writes changes, so a text or guest is recognised there in the form in which it was shown.
 */
export function contentOf(part: CalendarPart, isWholeDay: boolean, repeats: boolean): EventContent {
  const guestLines = linesNamed(part, 'ATTENDEE');
  const attendees: CalendarAttendee[] = [];
  for (const line of guestLines) {
    // Lines without a usable address are skipped and do not use up the limit. Two lines with the
    // same address stay two guests.
    const guest = guestOf(line);
    if (guest) attendees.push(guest);
    // Whatever is left out, here or above, shows in `attendee_count`: five lines of which one has
    // no address give four attendees and a count of 5. If all fit, the count is omitted.
    if (attendees.length === MAX_EVENT_ATTENDEES) break;
  }
  const organizer = propertyOf(part, 'ORGANIZER');
  // Empty notes are left out of the content altogether, while an empty location becomes null.
  const notes = shownText(part, 'DESCRIPTION');
  return {
    subject: shownText(part, 'SUMMARY'),
    all_day: isWholeDay,
    organizer_email: (organizer && addressOf(organizer)) ?? null,
    location: shownText(part, 'LOCATION') || null,
    show_as: showAs(part),
    attendees,
    sequence: Number(propertyOf(part, 'SEQUENCE')?.values[0] ?? 0),
    ...(notes && { notes }),
    ...(repeats && { repeats }),
    ...(guestLines.length > attendees.length && { attendee_count: guestLines.length }),
  };
}

/**
 * The keys make up `TextName`. Another one would also need its place in `TEXT_NAMES` and `textIn`,
 * which compare the rows.
 */
const LENGTHS = { SUMMARY: MAX_TITLE, LOCATION: MAX_LOCATION, DESCRIPTION: MAX_NOTES };

/** The texts that a row shows. */
export type TextName = keyof typeof LENGTHS;

/**
 * `most` is there for whoever needs the whole text: `unshownNotes` passes `Infinity` to find what
 * lies beyond the limit.
 */
export const cleanText = (name: TextName, text: string, most = LENGTHS[name]): string =>
  cleanEventText(text, most, name === 'DESCRIPTION');

const shownText = (part: CalendarPart, name: TextName) =>
  // Cleaning takes long, and leaves enough of this.
  cleanText(name, textOf(part, name).slice(0, 10 * LENGTHS[name]));

function showAs(part: CalendarPart): string {
  // Comes first, so an event that is both transparent and tentative is free. Without either
  // property it is busy.
  if (textOf(part, 'TRANSP').toUpperCase() === 'TRANSPARENT') return 'free';
  return textOf(part, 'STATUS').toUpperCase() === 'TENTATIVE' ? 'tentative' : 'busy';
}

/** Undefined for whoever has no address that a change could name: such guests are only counted. */
export function guestOf(line: CalendarLine): CalendarAttendee | undefined {
  // Both an unreadable line and one without a plausible address end as undefined. The address
  // comes out in lower case, which is how changes name a guest.
  const guest = readLine(line);
  const email = guest && addressOf(guest);
  if (!email) return undefined;
  return {
    email,
    name: cleanEventText(String(guest.params.cn ?? ''), MAX_GUEST_NAME) || null,
    status: cleanEventText(String(guest.params.partstat ?? ''), MAX_GUEST_STATUS).toUpperCase() || null,
  };
}

/** Some servers name people by ids of their own, and give the address beside. */
const addressOf = ({ params, values }: CalendarProperty): string | undefined =>
  [values[0], params.email]
    .map((address) =>
      String(address ?? '')
        .replace(/^mailto:/i, '')
        .trim()
        .toLowerCase(),
    )
    .find(isPlausibleEmail);
