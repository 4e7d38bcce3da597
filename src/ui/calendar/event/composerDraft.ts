/** What is typed into the event composer, and the event that it becomes: either all of it is right, or a sentence says what isn't. */
import type { CalendarWriteEventInput } from '../../../../bridge/calendar.ts';
import {
  cleanEventText,
  MAX_EVENT_ATTENDEES,
  MAX_LOCATION,
  MAX_NOTES,
  MAX_TITLE,
} from '../../../shared/calendarLimits.ts';
import { shiftDayKey, utcDayKey } from '../calendarModel.ts';
import type { DisplayAttendee, DisplayEvent } from '../types.ts';
import {
  attendeeText,
  countAttendeeTokens,
  listedGuests,
  parseAttendeeText,
  type AttendeeEntry,
} from './attendeeText.ts';
import {
  allDayDatesToWire,
  defaultEndLocal,
  defaultStartLocal,
  isLocalDate,
  isLocalMoment,
  isoToLocalInput,
  isoWithOffset,
  localInputToIso,
} from './localMoments.ts';

/** All text as typed. */
export interface ComposerDraft {
  accountId: string;
  /** A new event has one from the opening of its composer on, so that saving it twice makes one event. */
  eventId?: string;
  title: string;
  location: string;
  notes: string;
  /** "2026-11-05T13:00" on the clock of the zone; of a whole day "2026-11-05". */
  startLocal: string;
  endLocal: string;
  allDay: boolean;
  attendeesText: string;
  etag?: string | null;
  /** In which the times are typed; empty for the computer's own. */
  zone?: string;
  /** What is changed. Whatever the fields don't tell of it stays. */
  original?: DisplayEvent;
}

export interface SanitizeComposerResult {
  ok: true;
  accountId: string;
  eventId?: string;
  event: CalendarWriteEventInput;
}

export type ComposerField = 'account' | 'title' | 'start' | 'end' | 'location' | 'attendees' | 'notes';

export interface SanitizeComposerError {
  ok: false;
  reason: string;
  /** Where it is put right. */
  field: ComposerField;
}

const refusal = (field: ComposerField, reason: string): SanitizeComposerError => ({ ok: false, reason, field });

/** An instant that nobody touched stays what it is, to the second, also in an hour that the clock shows twice. */
function timeToWire(local: string, zone: string | undefined, original: string | undefined): string | null {
  const isUntouched = original !== undefined && isoToLocalInput(original, zone) === local;
  return isUntouched ? isoWithOffset(Date.parse(original), zone) : localInputToIso(local, zone);
}

function timesToWire({ startLocal, endLocal, allDay, zone, original }: ComposerDraft) {
  if (allDay) return allDayDatesToWire(startLocal, endLocal.trim() || startLocal);
  const timed = original?.isAllDay ? undefined : original;
  const start = timeToWire(startLocal, zone, timed?.startTime);
  const end = timeToWire(endLocal, zone, timed?.endTime);
  return start && end ? { start, end } : null;
}

function invalidAttendees(tokens: readonly string[]): string {
  const named = tokens.map((token) => `“${token}”`).join(', ');
  return tokens.length === 1
    ? `Not an email address: ${named}. Fix or remove it to save.`
    : `Not email addresses: ${named}. Fix or remove them to save.`;
}

/** What the row knows of a guest, such as the answer, goes along. Whoever stands there twice is invited once. */
function guestsToWire(entries: readonly AttendeeEntry[], known: readonly DisplayAttendee[] = []) {
  const guests = new Map<string, NonNullable<CalendarWriteEventInput['attendees']>[number]>();
  for (const entry of entries) {
    const address = entry.email.toLowerCase();
    if (guests.has(address)) continue;
    const before = known.find(({ email }) => email.toLowerCase() === address);
    const isSame =
      before !== undefined && (!entry.name || attendeeText(before) === attendeeText({ ...before, ...entry }));
    const name = isSame ? before.name : entry.name;
    guests.set(address, {
      email: before?.email ?? entry.email,
      ...(name && { name }),
      ...(before?.status && { status: before.status }),
    });
  }
  return [...guests.values()];
}

export function sanitizeComposerDraft(draft: ComposerDraft): SanitizeComposerResult | SanitizeComposerError {
  const { eventId, allDay, original } = draft;
  const accountId = draft.accountId.trim();
  if (!accountId) return refusal('account', 'Pick a calendar account.');
  const subject = cleanEventText(draft.title, MAX_TITLE);
  if (!subject) return refusal('title', 'Title is required.');

  const [first, last] = [draft.startLocal.trim(), draft.endLocal.trim()];
  if (allDay && first && last && last < first) {
    return refusal('end', 'End date must be on or after the start date.');
  }
  const times = timesToWire(draft);
  if (!times) {
    const isStartThere = allDay ? isLocalDate(first) : isLocalMoment(first);
    return refusal(isStartThere ? 'end' : 'start', 'Start and end times are required.');
  }
  if (Date.parse(times.end) < Date.parse(times.start)) return refusal('end', 'End must be at or after start.');

  const { attendees, invalid } = parseAttendeeText(draft.attendeesText);
  if (invalid.length > 0) return refusal('attendees', invalidAttendees(invalid));
  if (countAttendeeTokens(draft.attendeesText) > MAX_EVENT_ATTENDEES) {
    return refusal('attendees', `An event can invite at most ${MAX_EVENT_ATTENDEES} people from Tavren.`);
  }

  const event: CalendarWriteEventInput = {
    ...(eventId && { eventId }),
    subject,
    ...times,
    allDay,
    location: cleanEventText(draft.location, MAX_LOCATION),
    ...(original?.organizer && { organizerEmail: original.organizer }),
    attendees: guestsToWire(attendees, original?.attendees),
    notes: cleanEventText(draft.notes, MAX_NOTES, true),
    etag: draft.etag ?? null,
  };
  return { ok: true, accountId, ...(eventId && { eventId }), event };
}

/** What a new event begins with; at least the calendar it belongs to. */
export type InitialDraft = Pick<ComposerDraft, 'accountId'> & Partial<ComposerDraft>;

export const wholeDraft = (initial: InitialDraft): ComposerDraft => ({
  title: '',
  location: '',
  notes: '',
  startLocal: defaultStartLocal(initial.zone),
  endLocal: defaultEndLocal(initial.zone),
  allDay: false,
  attendeesText: '',
  ...initial,
});

/** The fields for changing an event, filled with all that is known of it. */
export function draftOfEvent(event: DisplayEvent, zone: string): ComposerDraft {
  const { isAllDay, startTime, endTime } = event;
  const firstDay = utcDayKey(startTime);
  const lastDay = shiftDayKey(utcDayKey(endTime), -1);
  return {
    accountId: event.localAccountId ?? '',
    eventId: event.eventId,
    title: event.title,
    location: event.location ?? '',
    notes: event.notes,
    startLocal: isAllDay ? firstDay : isoToLocalInput(startTime, zone),
    endLocal: isAllDay ? (lastDay > firstDay ? lastDay : firstDay) : isoToLocalInput(endTime, zone),
    allDay: isAllDay,
    attendeesText: listedGuests(event.attendees).map(attendeeText).join('\n'),
    etag: event.etag,
    zone,
    original: event,
  };
}
