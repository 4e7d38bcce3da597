/** What a person needs to know of an invitation before answering it. */
import { MAX_LOCATION } from '../shared/calendarLimits.ts';
import { clockFormat, localTimeFormat } from '../shared/localTime.ts';
import { propertiesOf, propertyOf, textOf, type CalendarPart } from './ical/calendarText.ts';
import { DAY_MS } from './ical/clock.ts';
import { isSeries, meetingIn } from './ical/meetings.ts';
import { rulesOf } from './ical/rule.ts';
import {
  addressOf,
  inviteEventOf,
  nameOf,
  shownText,
  titleOf,
  whyNotAnswered,
  type InviteEvent,
} from './inviteEvent.ts';
import { extractIcsText } from './inviteText.ts';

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

/**
 * Check `ok` first: only then is there an `invite`, otherwise there is a `reason` to show.
 */
export type ReadInviteResult = { ok: true; invite: Invite } | { ok: false; reason: string };

/**
 * Blank text and text without a complete calendar object are turned down before any parsing, each
 * with its own sentence. An invitation that needs no answer still counts as read: it comes back
 * with `ok: true` and `whyNotAnswered` set.
 */
export function readInvite(text: string | null | undefined): ReadInviteResult {
  if (!text?.trim()) return { ok: false, reason: 'This message has no calendar invitation that can be read.' };
  const ics = extractIcsText(text);
  if (!ics) return { ok: false, reason: 'This calendar invitation can’t be read.' };
  try {
    const invitation = inviteEventOf(ics);
    const { event } = invitation;
    // An empty location, organiser name or obstacle leaves its key out of the result, so a caller
    // can test for the key alone.
    const location = shownText(textOf(event, 'LOCATION'), MAX_LOCATION);
    const organizer = propertyOf(event, 'ORGANIZER');
    const organizerName = nameOf(organizer);
    const obstacle = whyNotAnswered(invitation);
    return {
      ok: true,
      invite: {
        summary: titleOf(event),
        when: timeText(invitation),
        ...(location && { location }),
        ...(organizerName && { organizer: organizerName }),
        organizerEmail: addressOf(organizer),
        guests: propertiesOf(event, 'ATTENDEE').flatMap((guest) => addressOf(guest) ?? []),
        ...(obstacle && { whyNotAnswered: obstacle }),
      },
    };
  } catch (error) {
    // The message of an Error reaches the reader word for word, so whatever is thrown inside the
    // `try` should be a sentence fit to show.
    return { ok: false, reason: error instanceof Error ? error.message : 'This calendar invitation can’t be read.' };
  }
}

const DAY: Intl.DateTimeFormatOptions = { weekday: 'long', day: 'numeric', month: 'long', year: 'numeric' };
/** Whole days are the same in every zone. */
const dayText = clockFormat(DAY);
const momentText = localTimeFormat({ ...DAY, hour: '2-digit', minute: '2-digit' });

/**
 * The end of whole days is exclusive, so one day comes off: from the 7th to the 10th is shown as
 * the 7th to the 9th. A single meeting is told apart before the series is looked at, so it gets no
 * rhythm.
 */
function timeText({ calendar, event }: InviteEvent): string {
  const meeting = meetingIn(event, calendar);
  if (!meeting) return 'No time given';
  const { version, recurrence, startMs, endMs } = meeting;
  const time = version.start.isDate
    ? dayText.formatRange(startMs, endMs - DAY_MS)
    : momentText.formatRange(startMs, endMs);
  if (recurrence) return `${time}, one meeting of a series`;
  return isSeries(event) ? `${time}, ${rhythmOf(event)}` : time;
}

const UNITS: Partial<Record<string, string>> = { DAILY: 'day', WEEKLY: 'week', MONTHLY: 'month', YEARLY: 'year' };

/**
 * Only the first rule counts, and only its frequency and interval: WEEKLY with an interval of 2
 * gives "every 2 weeks", with 1 "every week". An event without a rule, or with a frequency missing
 * from `UNITS` such as HOURLY, gives "and again".
 */
function rhythmOf(series: CalendarPart): string {
  const [rule] = rulesOf(series);
  const unit = rule && UNITS[rule.freq];
  if (!unit) return 'and again';
  return rule.interval > 1 ? `every ${rule.interval} ${unit}s` : `every ${unit}`;
}
