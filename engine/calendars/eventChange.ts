/** Tells what differs between two rows of an event. */
import type { CalendarAttendee, CalendarEventWire } from '../../src/engine/calendar.ts';
import { cleanText, type TextName } from './eventContent.ts';

/**
 * Compares two rows of an event and sorts what differs into texts, time and guests.
 * `changeBetween` cleans the texts, parses the times and matches guests by address before it
 * compares, so that mere spelling is no change. The predicates at the end then judge the finished
 * change: whether it is empty, just an answer, or a new plan. Nothing here keeps state or alters a
 * row.
 */
export interface EventChange {
  texts: { name: TextName; shown: string; wanted: string }[];
  time: { before: EventTime | null; after: EventTime } | null;
  removedGuests: string[];
  /** What is null in them stays as it is. */
  changedGuests: CalendarAttendee[];
  newGuests: CalendarAttendee[];
}

/**
 * Moments in milliseconds since 1970, so two spellings of one moment in different offsets are
 * equal.
 */
export interface EventTime {
  startMs: number;
  endMs: number;
  isWholeDay: boolean;
}

/** Without `before`, all that `after` tells is new. */
export function changeBetween(before: CalendarEventWire | null, after: CalendarEventWire): EventChange {
  // For a new event `before` is null, which never equals a time, so the change then has one.
  const time = { before: before && timeIn(before), after: timeIn(after) };
  const [known, invited] = [guestsIn(before), guestsIn(after)];
  return {
    texts: TEXT_NAMES.map((name) => ({ name, shown: textIn(before, name), wanted: textIn(after, name) })).filter(
      ({ shown, wanted }) => shown !== wanted,
    ),
    time: isSameTime(time.before, time.after) ? null : time,
    removedGuests: [...known.keys()].filter((email) => !invited.has(email)),
    changedGuests: [...invited].flatMap(([email, guest]) => {
      // A guest not known before is compared with itself, so nothing differs and it appears in
      // `newGuests` alone.
      const { name, status } = known.get(email) ?? guest;
      const change = {
        email,
        name: guest.name === name ? null : guest.name,
        status: guest.status === status ? null : guest.status,
      };
      // Status NEEDS-ACTION before and ACCEPTED after, under the same name, gives a null name and
      // the status ACCEPTED. A name or status that is gone afterwards gives null as well, and so
      // is not reported.
      return change.name || change.status ? change : [];
    }),
    newGuests: [...invited].flatMap(([email, guest]) => (known.has(email) ? [] : { ...guest, email })),
  };
}

const TEXT_NAMES: TextName[] = ['SUMMARY', 'LOCATION', 'DESCRIPTION'];

/**
 * Both sides are cleaned and cut alike. A location of null and an empty one both become an empty
 * text, hence no difference.
 */
const textIn = (event: CalendarEventWire | null, name: TextName): string =>
  cleanText(name, { SUMMARY: event?.subject, LOCATION: event?.location, DESCRIPTION: event?.notes }[name] ?? '');

/**
 * A date that cannot be parsed becomes NaN, which equals nothing, and so counts as another time.
 */
export const timeIn = ({ start, end, all_day }: CalendarEventWire): EventTime => ({
  startMs: Date.parse(start),
  endMs: Date.parse(end),
  isWholeDay: all_day,
});

/**
 * With `one` null the first comparison is already false, so the later ones never reach into null.
 */
const isSameTime = (one: EventTime | null, other: EventTime): boolean =>
  one?.startMs === other.startMs && one.endMs === other.endMs && one.isWholeDay === other.isWholeDay;

/**
 * Of two guests with the same address the later one counts. Without an event the map is empty.
 */
const guestsIn = (event: CalendarEventWire | null): Map<string, CalendarAttendee> =>
  new Map(event?.attendees.map((guest) => [guest.email.trim().toLowerCase(), guest]));

/**
 * Ask this before `isAnswer`, which also holds for an empty change because `every` is true of
 * empty lists.
 */
export const isNothing = ({ texts, time, removedGuests, changedGuests, newGuests }: EventChange): boolean =>
  !time && texts.length + removedGuests.length + changedGuests.length + newGuests.length === 0;

/** Somebody says whether they come, and nothing else is different. */
export const isAnswer = ({ texts, time, removedGuests, changedGuests, newGuests }: EventChange): boolean =>
  !time &&
  texts.length + removedGuests.length === 0 &&
  changedGuests.every(({ name }) => !name) &&
  newGuests.every(({ status }) => status && status !== NO_ANSWER);

/**
 * The iCalendar status of a guest who has not replied. A new guest with it is an invitation, not
 * an answer.
 */
export const NO_ANSWER = 'NEEDS-ACTION';

/** It takes place at another time or place, or with others. */
export const isNewPlan = (change: EventChange): boolean =>
  !isAnswer(change) &&
  (!!change.time ||
    change.removedGuests.length + change.newGuests.length > 0 ||
    change.texts.some(({ name }) => name === 'LOCATION'));
