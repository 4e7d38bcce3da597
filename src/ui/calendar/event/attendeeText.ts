/** The guests of an event as text: an address each, or a name with its address in angle brackets. */
import { isPlausibleEmail } from '../../../shared/calendarLimits.ts';

export interface AttendeeEntry {
  email: string;
  name?: string;
}

export interface ParsedAttendees {
  attendees: AttendeeEntry[];
  /** Every part that is no address, as typed. */
  invalid: string[];
}

/** Commas, semicolons and line ends part them; "Doe, Jane", as mail programs write a name, stays whole. */
export const tokensOf = (text: string): string[] =>
  (text.match(/(?:"[^"\r\n]*"|[^,;\r\n])+/g) ?? []).map((token) => token.trim()).filter(Boolean);

export const countAttendeeTokens = (text: string): number => tokensOf(text).length;

function entryOf(token: string): AttendeeEntry | null {
  const [, quotedName = '', bracketed] = /^(.*)<([^<>]*)>$/.exec(token) ?? [];
  const email = (bracketed ?? token).trim();
  const name = quotedName.trim().replace(/^"(.*)"$/, '$1');
  return isPlausibleEmail(email) ? { email, ...(name && { name }) } : null;
}

export function parseAttendeeText(text: string): ParsedAttendees {
  const parsed: ParsedAttendees = { attendees: [], invalid: [] };
  for (const token of tokensOf(text)) {
    const entry = entryOf(token);
    if (entry) parsed.attendees.push(entry);
    else parsed.invalid.push(token);
  }
  return parsed;
}

/** Reads as it was written: what parts the guests can't stand in a name. */
export function attendeeText({ email, name }: { email: string; name?: string | null }): string {
  const shownName = name?.replace(/[,;<>"\s]+/g, ' ').trim();
  return shownName ? `${shownName} <${email}>` : email;
}

/** Whom the text can name. The others stay with the event without it. */
export const listedGuests = <Guest extends { email: string }>(guests: readonly Guest[]): Guest[] =>
  guests.filter(({ email }) => isPlausibleEmail(email));
