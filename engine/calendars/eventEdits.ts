/** Writes a change into an event, and touches no line that it does not concern. */
import type { CalendarAttendee } from '../../src/engine/calendar.ts';
import {
  type CalendarLine,
  type CalendarPart,
  newLine,
  propertyOf,
  readLine,
  replaceLine,
  textOf,
} from '../../src/pim/ical/calendarText.ts';
import { type CalendarTime, timeNamed } from '../../src/pim/ical/clock.ts';
import { UTC, zoneOf } from '../../src/pim/ical/zone.ts';
import { type EventChange, type EventTime, NO_ANSWER } from './eventChange.ts';
import { cleanText, guestOf, type TextName } from './eventContent.ts';

export function writeChange(event: CalendarPart, change: EventChange, calendar: CalendarPart): void {
  for (const { name, shown, wanted } of change.texts) writeText(event, name, shown, wanted);
  if (change.time) writeTime(event, change.time.before, change.time.after, calendar);
  writeGuests(event, change);
}

function writeText(event: CalendarPart, name: TextName, shown: string, wanted: string): void {
  const { altrep: _, ...params } = propertyOf(event, name, Infinity)?.params ?? {};
  const hidden = name === 'DESCRIPTION' ? unshownNotes(event, shown) : '';
  replaceLine(event, name, wanted ? newLine(name, 'text', wanted + hidden, params) : null);
  // The same notes once more, formatted: other programs would go on showing the old ones.
  if (name === 'DESCRIPTION') replaceLine(event, 'X-ALT-DESC', null);
}

/** Nobody could see what was too long for a row, so nobody has deleted it. */
function unshownNotes(event: CalendarPart, shown: string): string {
  const notes = cleanText('DESCRIPTION', textOf(event, 'DESCRIPTION', Infinity), Infinity);
  return shown && notes.startsWith(shown) ? notes.slice(shown.length) : '';
}

/** A length that the file gives as such stays while it is right. Without `before`, both ends are written. */
export function writeTime(
  event: CalendarPart,
  before: EventTime | null,
  after: EventTime,
  calendar: CalendarPart,
): void {
  const isOtherKind = before?.isWholeDay !== after.isWholeDay;
  const isOtherLength = isOtherKind || after.endMs - after.startMs !== before.endMs - before.startMs;
  if (isOtherKind || after.startMs !== before.startMs) {
    const start = timeNamed(event, 'DTSTART');
    replaceLine(event, 'DTSTART', timeLine('DTSTART', after.startMs, after.isWholeDay, start, calendar));
  }
  const end = timeNamed(event, 'DTEND');
  if (end ? isOtherKind || after.endMs !== before.endMs : isOtherLength) {
    const like = end && !end.isDate ? end : timeNamed(event, 'DTSTART');
    replaceLine(event, 'DURATION', null);
    const hasLength = after.endMs > after.startMs;
    const line = hasLength ? timeLine('DTEND', after.endMs, after.isWholeDay, like, calendar) : null;
    replaceLine(event, 'DTEND', line);
  }
}

/** In the zone of `like`, so that its time on the clock stays what it is when clocks change. */
export function timeLine(
  name: string,
  momentMs: number,
  isWholeDay: boolean,
  like: CalendarTime | undefined,
  calendar: CalendarPart,
): CalendarLine {
  if (isWholeDay) return newLine(name, 'date', textAt(momentMs).slice(0, 10));
  const tzid = like && !like.isDate ? like.tzid : 'UTC';
  const zone = zoneOf({ clockMs: 0, isDate: false, tzid }, calendar);
  const clockMs = zone.timeAt(momentMs);
  // An hour that the clock shows twice has a name of its own in UTC alone.
  if (zone === UTC || zone.momentOf(clockMs) !== momentMs) return momentLine(name, momentMs);
  return newLine(name, 'date-time', textAt(clockMs), tzid ? { tzid } : {});
}

export const momentLine = (name: string, momentMs: number): CalendarLine =>
  newLine(name, 'date-time', `${textAt(momentMs)}Z`);

const textAt = (ms: number) => new Date(ms).toISOString().slice(0, 19);

function writeGuests(event: CalendarPart, change: EventChange): void {
  const { removedGuests, changedGuests, newGuests } = change;
  const told = new Map([...changedGuests, ...newGuests].map((guest) => [guest.email, guest]));
  const found = new Set<string>();
  event.lines = event.lines.flatMap((line) => {
    const guest = line.name === 'ATTENDEE' ? guestOf(line) : undefined;
    if (!guest) return line;
    found.add(guest.email);
    if (removedGuests.includes(guest.email)) return [];
    return changedGuest(line, told.get(guest.email));
  });
  event.lines.push(...newGuests.filter(({ email }) => !found.has(email)).map(newGuestLine));
}

/**
 * Only of an event that names who calls it does a server tell the guests. All its parts name the same: `usual` is for one in
 * which nobody stands yet.
 */
export function writeOrganizer(parts: readonly CalendarPart[], usual: string | null): void {
  const lineIn = ({ lines }: CalendarPart) => lines.find(({ name }) => name === 'ORGANIZER');
  const known = parts.map(lineIn).find((line) => line !== undefined);
  const line = known ?? (usual ? newLine('ORGANIZER', 'cal-address', `mailto:${usual}`) : null);
  for (const part of parts) {
    if (line && !lineIn(part) && part.lines.some(({ name }) => name === 'ATTENDEE')) part.lines.push(line);
  }
}

function changedGuest(line: CalendarLine, change: CalendarAttendee | undefined): CalendarLine {
  const guest = readLine(line);
  if (!guest || !(change?.name || change?.status)) return line;
  const { name, status } = change;
  const params = { ...guest.params, ...(name && { cn: name }), ...(status && { partstat: status }) };
  return newLine('ATTENDEE', 'cal-address', String(guest.values[0]), params);
}

const newGuestLine = ({ email, name, status }: CalendarAttendee): CalendarLine =>
  newLine('ATTENDEE', 'cal-address', `mailto:${email}`, {
    ...(name && { cn: name }),
    role: 'REQ-PARTICIPANT',
    partstat: status ?? NO_ANSWER,
    rsvp: 'TRUE',
  });
