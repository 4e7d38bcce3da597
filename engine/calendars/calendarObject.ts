/** Reads the file of an event, makes one, and changes in it exactly what somebody has changed. */
import type { CalendarEventWire } from '../../src/engine/calendar.ts';
import {
  type CalendarPart,
  linesNamed,
  newLine,
  parseCalendar,
  partText,
  replaceLine,
  textOf,
} from '../../src/pim/ical/calendarText.ts';
import { type EventVersion, eventsOf, isSeries, timeOfRecurrence } from '../../src/pim/ical/meetings.ts';
import { rulesOf } from '../../src/pim/ical/rule.ts';
import { changeBetween, isAnswer, isNewPlan, isNothing, timeIn } from './eventChange.ts';
import { contentOf } from './eventContent.ts';
import { momentLine, timeLine, writeChange, writeOrganizer, writeTime } from './eventEdits.ts';
import type { CalendarObject } from './types.ts';

/** Null when it holds no event, such as a task. Throws when nobody could read it. */
export function readCalendarObject(ics: string): CalendarObject | null {
  const event = eventsOf(parseCalendar(ics))[0];
  if (!event) return null;
  const { uid, versions, meetings } = event;
  if (versions.length === 0) throw new Error('This event says nowhere when it takes place.');
  const places = new Map(versions.map((version, place) => [version, place]));
  return {
    uid,
    isSeries: versions.some(repeats),
    isFloating: versions.some(({ start }) => !start.isDate && start.tzid === null),
    contents: versions.map((version) => contentOf(version.part, version.start.isDate, repeats(version))),
    occurrences: (fromMs, untilMs) =>
      meetings(fromMs, untilMs).map(({ version, ...meeting }) => ({ content: places.get(version)!, ...meeting })),
  };
}

const repeats = ({ part, recurrence }: EventVersion): boolean => recurrence !== '' || isSeries(part);

export function newCalendarObject(event: CalendarEventWire, now = Date.now()): string {
  const part: CalendarPart = { name: 'VEVENT', lines: [newLine('UID', 'text', event.event_id)], parts: [] };
  const calendar: CalendarPart = {
    name: 'VCALENDAR',
    lines: [newLine('VERSION', 'text', '2.0'), newLine('PRODID', 'text', '-//Tavren Mail//EN')],
    parts: [part],
  };
  for (const name of ['DTSTAMP', 'CREATED']) part.lines.push(momentLine(name, now));
  writeChange(part, changeBetween(null, event), calendar);
  writeOrganizer([part], event.organizer_email);
  return partText(calendar);
}

/**
 * Writes what differs between `before`, a row as it was shown, and `after`. That concerns one meeting alone where `recurrence` names it,
 * unless somebody only says whether they come. Gives the same text back when nothing differs.
 */
export function changeCalendarObject(
  ics: string,
  recurrence: string,
  before: CalendarEventWire,
  after: CalendarEventWire,
  now = Date.now(),
): string {
  const change = changeBetween(before, after);
  if (isNothing(change)) return ics;
  const calendar = parseCalendar(ics);
  const versions = eventsOf(calendar)[0]?.versions ?? [];
  const parts = isAnswer(change)
    ? versions.map(({ part }) => part)
    : [partOfMeeting(versions, recurrence, before, calendar)];
  for (const part of parts) {
    writeChange(part, change, calendar);
    markChanged(part, isNewPlan(change), now);
  }
  // Who answers calls nobody.
  if (!isAnswer(change))
    writeOrganizer([...new Set([...versions.map(({ part }) => part), ...parts])], after.organizer_email);
  return partText(calendar);
}

/**
 * Without this event, or without one meeting of its series. Null when nothing is left: then the file itself is to go. Some files
 * hold a task or another event beside it, which nobody wants to delete.
 */
export function withoutOccurrence(ics: string, recurrence: string, now = Date.now()): string | null {
  const calendar = parseCalendar(ics);
  const { uid, versions = [] } = eventsOf(calendar)[0] ?? {};
  const isOther = (part: CalendarPart) => part.name !== 'VEVENT' || textOf(part, 'UID').trim() !== uid;
  const usual = versions.find((version) => version.recurrence === '');
  const going = versions.filter((version) => version.recurrence === recurrence);
  const single = new Set(going.map((version) => requireSingle(version).part));
  calendar.parts = calendar.parts.filter((part) => isOther(part) || (recurrence !== '' && !single.has(part)));
  if (recurrence && usual && isSeries(usual.part)) {
    const { momentMs, isDate } = timeOfRecurrence(recurrence);
    usual.part.lines.push(timeLine('EXDATE', momentMs, isDate, usual.start, calendar));
    markChanged(usual.part, true, now);
  }
  const isLeft =
    calendar.parts.some((part) => isOther(part) && part.name !== 'VTIMEZONE') ||
    // By a rule that is no rule to us, other programs may know of more meetings.
    calendar.parts.some((part) => linesNamed(part, 'RRULE').length > rulesOf(part).length) ||
    eventsOf(calendar).some(({ meetings }) => meetings(-Infinity, Infinity).length > 0);
  return isLeft ? partText(calendar) : null;
}

const OF_SERIES = new Set(['RRULE', 'RDATE', 'EXRULE', 'EXDATE', 'RECURRENCE-ID', 'DURATION']);

/** All later meetings would change with it. */
function requireSingle(version: EventVersion): EventVersion {
  if (version.isFromThenOn) throw new Error('This meeting cannot be changed alone.');
  return version;
}

/** One that was like all others until now gets a part of its own, which starts as their copy. */
function partOfMeeting(
  versions: EventVersion[],
  recurrence: string,
  row: CalendarEventWire,
  calendar: CalendarPart,
): CalendarPart {
  const known = versions.findLast((version) => version.recurrence === recurrence);
  if (known) return requireSingle(known).part;
  const usual = versions.find((version) => version.recurrence === '');
  if (!usual) throw new Error('This event has no such meeting.');
  const like = versions
    .filter((version) => version.isFromThenOn && version.recurrence < recurrence)
    .reduce((latest, version) => (version.recurrence > latest.recurrence ? version : latest), usual);
  const { momentMs, isDate } = timeOfRecurrence(recurrence);
  const part: CalendarPart = {
    ...like.part,
    lines: like.part.lines.filter(({ name }) => !OF_SERIES.has(name)),
  };
  part.lines.push(timeLine('RECURRENCE-ID', momentMs, isDate, usual.start, calendar));
  writeTime(part, null, timeIn(row), calendar);
  calendar.parts.push(part);
  return part;
}

function markChanged(part: CalendarPart, isPlan: boolean, now: number): void {
  for (const name of ['DTSTAMP', 'LAST-MODIFIED']) replaceLine(part, name, momentLine(name, now));
  if (isPlan) replaceLine(part, 'SEQUENCE', newLine('SEQUENCE', 'integer', Number(textOf(part, 'SEQUENCE')) + 1));
}
