/** Finds when an event takes place: once, or in a series some of whose meetings were moved, changed or called off. */
import ICAL from 'ical.js';
import { type CalendarPart, linesNamed, readLine, textOf } from './calendarText.ts';
import { type CalendarTime, DAY_MS, timeNamed, timeOf, timesNamed } from './clock.ts';
import type { Zone } from './offsets.ts';
import { endOfRule, rulesOf, timesByRule } from './rule.ts';
import { zoneOf } from './zone.ts';

export interface CalendarEvent {
  uid: string;
  /** The event as it usually is, unless its file has only single meetings of it; then the meetings that differ. */
  versions: EventVersion[];
  /** Those that touch the period, in order. */
  meetings(fromMs: number, untilMs: number): Meeting[];
}

export interface EventVersion {
  part: CalendarPart;
  start: CalendarTime;
  zone: Zone;
  /** The only meeting that is like this; empty for the event as it usually is. */
  recurrence: string;
  /** All later meetings are like this too. */
  isFromThenOn: boolean;
}

export interface Meeting {
  version: EventVersion;
  /**
   * Names it by the time at which its series has it, wherever it was moved to: "20270105T080000Z", or "20270105" for whole days.
   * Empty for an event that takes place once.
   */
  recurrence: string;
  startMs: number;
  /** The first moment after it; the start itself where it has no length. */
  endMs: number;
}

/** Nobody looks through more, and whoever keeps them is spared a series that takes place every second. */
const MOST_MEETINGS = 10_000;
/** Clocks are not put forward or back by more. */
const LONGEST_CHANGE_MS = 2 * 3_600_000;
const EARLIEST = Date.parse('0001-01-01');
const LATEST = Date.parse('9999-01-01');

const FROM_THEN_ON = /^[^:]*;RANGE="?THISANDFUTURE/i;

export function eventsOf(calendar: CalendarPart): CalendarEvent[] {
  const byUid = new Map<string, CalendarPart[]>();
  for (const part of calendar.parts) {
    if (part.name !== 'VEVENT') continue;
    const uid = textOf(part, 'UID').trim();
    const parts = byUid.get(uid);
    if (parts) parts.push(part);
    else byUid.set(uid, [part]);
  }
  return Array.from(byUid, ([uid, parts]) => eventOf(uid, parts, calendar));
}

const has = (part: CalendarPart, ...names: string[]): boolean => part.lines.some(({ name }) => names.includes(name));

export const isSeries = (part: CalendarPart): boolean => has(part, 'RRULE', 'RDATE');

function eventOf(uid: string, parts: CalendarPart[], calendar: CalendarPart): CalendarEvent {
  const usualPart = parts.find((part) => !has(part, 'RECURRENCE-ID'));
  const usual = usualPart && versionOf(usualPart, calendar);
  const others = parts.flatMap((part) => (part === usualPart ? [] : (versionOf(part, calendar, usual) ?? [])));
  // Of several versions of one meeting the last one counts.
  const single = new Map(others.map((version) => [version.recurrence, version]));
  const asUsual = usual && !isCalledOff(usual) ? meetingsAsUsual(usual, calendar, [...single.values()]) : () => [];
  const changed = [...single.values()]
    .filter((version) => !isCalledOff(version))
    .map((version) => meetingOf(version, calendar));
  return {
    uid,
    versions: usual ? [usual, ...others] : others,
    meetings(fromMs, untilMs) {
      const moved = changed.filter(({ startMs, endMs }) => touches(startMs, endMs, fromMs, untilMs));
      return [...asUsual(fromMs, untilMs), ...moved].sort((one, other) => one.startMs - other.startMs);
    },
  };
}

function meetingOf(version: EventVersion, calendar: CalendarPart): Meeting {
  const startMs = version.zone.momentOf(version.start.clockMs);
  return { version, recurrence: version.recurrence, startMs, endMs: endFinder(version, calendar)(startMs) };
}

/** What this part of a calendar says, called off or not: of a series its first meeting. */
export function meetingIn(part: CalendarPart, calendar: CalendarPart): Meeting | undefined {
  const version = versionOf(part, calendar);
  return version && meetingOf(version, calendar);
}

const touches = (startMs: number, endMs: number, fromMs: number, untilMs: number): boolean =>
  startMs < untilMs && (endMs > fromMs || startMs >= fromMs);

const isCalledOff = ({ part }: EventVersion): boolean => textOf(part, 'STATUS').trim().toUpperCase() === 'CANCELLED';

/** Where `usual` is given, this is one meeting of it. */
function versionOf(part: CalendarPart, calendar: CalendarPart, usual?: EventVersion): EventVersion | undefined {
  const start = timeNamed(part, 'DTSTART');
  if (!start) return undefined;
  // A second event with the same id has only its start to tell it from the first.
  const original = timeNamed(part, 'RECURRENCE-ID') ?? (usual && start);
  const recurrence = original ? recurrenceAt(original, calendar, usual) : '';
  const isFromThenOn = linesNamed(part, 'RECURRENCE-ID').some(({ text }) => FROM_THEN_ON.test(text));
  return { part, start, zone: zoneOf(start, calendar), recurrence, isFromThenOn };
}

/** Many files name the meetings of whole days by a moment, and others by their day alone. */
function recurrenceAt(time: CalendarTime, calendar: CalendarPart, usual: EventVersion | undefined): string {
  const day = Math.floor(time.clockMs / DAY_MS) * DAY_MS;
  if (usual?.start.isDate || (time.isDate && !usual)) return recurrenceName(day, true);
  if (!time.isDate || !usual) return recurrenceName(zoneOf(time, calendar).momentOf(time.clockMs), false);
  const timeOfDay = usual.start.clockMs - Math.floor(usual.start.clockMs / DAY_MS) * DAY_MS;
  return recurrenceName(usual.zone.momentOf(day + timeOfDay), false);
}

function recurrenceName(moment: number, isDate: boolean): string {
  const text = new Date(moment).toISOString();
  const date = text.slice(0, 4) + text.slice(5, 7) + text.slice(8, 10);
  return isDate ? date : `${date}T${text.slice(11, 13)}${text.slice(14, 16)}${text.slice(17, 19)}Z`;
}

/** The time in its name, in UTC. */
export function timeOfRecurrence(recurrence: string): { momentMs: number; isDate: boolean } {
  const [date = '', time] = recurrence.split('T');
  const [, ...parts] = /^(\d{4})(\d\d)(\d\d)$/.exec(date) ?? [];
  const clock = time ? `T${time.slice(0, 2)}:${time.slice(2, 4)}:${time.slice(4)}` : '';
  return { momentMs: Date.parse(parts.join('-') + clock), isDate: !time };
}

/** How meetings are from one of them on. */
function planOf(version: EventVersion, calendar: CalendarPart) {
  const { start, zone, recurrence } = version;
  const endFrom = endFinder(version, calendar);
  const startMs = zone.momentOf(start.clockMs);
  const sinceMs = recurrence ? timeOfRecurrence(recurrence).momentMs : -Infinity;
  /** By the clock, how much later than the series has it. */
  const laterMs = recurrence ? start.clockMs - zone.timeAt(sinceMs) : 0;
  return {
    version,
    sinceMs,
    laterMs,
    lengthMs: endFrom(startMs) - startMs,
    isCalledOff: isCalledOff(version),
    timesOf(plannedMs: number) {
      const movedMs = zone.momentOf(zone.timeAt(plannedMs) + laterMs);
      return { startMs: movedMs, endMs: endFrom(movedMs) };
    },
  };
}

/** Those that no other version replaces. */
function meetingsAsUsual(usual: EventVersion, calendar: CalendarPart, others: EventVersion[]) {
  const { part, start, zone } = usual;
  const repeats = isSeries(part);
  const rules = rulesOf(part);
  const endFrom = endFinder(usual, calendar);
  const firstMs = zone.momentOf(start.clockMs);
  const named = [{ startMs: firstMs, endMs: endFrom(firstMs) }, ...namedMeetings(part, calendar, endFrom)];
  const left = timesNamed(part, 'EXDATE').map((time) => recurrenceAt(time, calendar, usual));
  const laterPlans = others
    .filter(({ isFromThenOn }) => isFromThenOn)
    .map((version) => planOf(version, calendar))
    .sort((one, other) => one.sinceMs - other.sinceMs);
  const plans = [planOf(usual, calendar), ...laterPlans];
  const latestEndMs = Math.max(...plans.map(({ laterMs, lengthMs }) => laterMs + lengthMs));
  const earliestStartMs = Math.min(...plans.map(({ laterMs }) => laterMs));

  return (fromMs: number, untilMs: number): Meeting[] => {
    const found: Meeting[] = [];
    const seen = new Set([...others.map(({ recurrence }) => recurrence), ...left]);
    const add = (plannedMs: number, plannedEndMs: number) => {
      const plan = laterPlans.findLast(({ sinceMs }) => sinceMs <= plannedMs);
      if (plan?.isCalledOff) return;
      const { startMs, endMs } = plan?.timesOf(plannedMs) ?? { startMs: plannedMs, endMs: plannedEndMs };
      if (!touches(startMs, endMs, fromMs, untilMs)) return;
      const recurrence = recurrenceName(plannedMs, start.isDate);
      if (seen.has(recurrence)) return;
      seen.add(recurrence);
      found.push({ version: plan?.version ?? usual, recurrence: repeats ? recurrence : '', startMs, endMs });
    };
    for (const { startMs, endMs } of named) add(startMs, endMs);
    const from = zone.timeAt(Math.max(EARLIEST, fromMs - latestEndMs)) - LONGEST_CHANGE_MS;
    const before = zone.timeAt(Math.min(LATEST, untilMs - earliestStartMs)) + LONGEST_CHANGE_MS;
    for (const rule of rules) {
      const end = Math.min(before, endOfRule(rule, zone.timeAt));
      for (const time of timesByRule(rule, start.clockMs, from, end)) {
        const startMs = zone.momentOf(time);
        add(startMs, endFrom(startMs));
        if (found.length >= MOST_MEETINGS) return found;
      }
    }
    return found;
  };
}

/** Those that a series names one by one, some of them with a length of their own. */
function namedMeetings(part: CalendarPart, calendar: CalendarPart, endFrom: (startMs: number) => number) {
  return linesNamed(part, 'RDATE').flatMap((line) => {
    const property = readLine(line);
    return (property?.values ?? []).flatMap((value) => {
      const [first, last] = [value].flat();
      const start = timeOf(first, property?.params);
      if (!start) return [];
      const zone = zoneOf(start, calendar);
      const startMs = zone.momentOf(start.clockMs);
      const end = timeOf(last, property?.params);
      const duration = parseDuration(last);
      if (end) return { startMs, endMs: Math.max(startMs, zone.momentOf(end.clockMs)) };
      return { startMs, endMs: duration ? endAfter(duration, zone, startMs) : endFrom(startMs) };
    });
  });
}

/** Where the file says days, a meeting lasts as long by the clock; else its length is always the same. */
function endFinder({ part, start, zone }: EventVersion, calendar: CalendarPart): (startMs: number) => number {
  const end = timeNamed(part, 'DTEND');
  const duration = end ? undefined : parseDuration(textOf(part, 'DURATION'));
  if (start.isDate) {
    const lengthMs = end ? end.clockMs - start.clockMs : (duration?.toSeconds() ?? 0) * 1000;
    const days = Math.max(1, Math.ceil(lengthMs / DAY_MS));
    return (startMs) => startMs + days * DAY_MS;
  }
  if (duration) return (startMs) => endAfter(duration, zone, startMs);
  const lengthMs = end ? zoneOf(end, calendar).momentOf(end.clockMs) - zone.momentOf(start.clockMs) : 0;
  return (startMs) => startMs + Math.max(0, lengthMs);
}

function endAfter(duration: ICAL.Duration, zone: Zone, startMs: number): number {
  const { weeks, days, hours, minutes, seconds, isNegative } = duration;
  if (isNegative) return startMs;
  const wholeDays = weeks * 7 + days;
  const later = wholeDays ? zone.momentOf(zone.timeAt(startMs) + wholeDays * DAY_MS) : startMs;
  return later + (hours * 3600 + minutes * 60 + seconds) * 1000;
}

function parseDuration(value: unknown): ICAL.Duration | undefined {
  try {
    return typeof value === 'string' && value ? ICAL.Duration.fromString(value) : undefined;
  } catch {
    return undefined;
  }
}
