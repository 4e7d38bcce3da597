/** Opens the calendars of an account, whoever serves them. */
import type { CalendarAccountWire, CalendarCredential } from '../../src/engine/calendar.ts';
import type { CalendarPlace } from '../store/calendarTypes.ts';
import { createCaldavSource } from './caldav.ts';
import { createFeedSource } from './feed.ts';
import type { CalendarSource, WritableSource } from './types.ts';

export interface CalendarAccess {
  provider: CalendarAccountWire['provider'];
  url: string;
  email: string | null;
  credential: CalendarCredential;
}

export function openCalendarSource(
  { provider, url, email, credential }: CalendarAccess,
  place: CalendarPlace | undefined,
  onFound: (place: CalendarPlace) => void,
): CalendarSource | WritableSource {
  if (provider === 'proton') return createFeedSource({ address: url, credential });
  const { username, password } = credential;
  // The address stands where no name was given. Many servers know people by what is before the "@".
  const logins = username === email ? [username, username.split('@')[0]!] : [username];
  const login = place && logins[place.login];
  return createCaldavSource({
    address: url,
    logins,
    password,
    ...(login === undefined ? {} : { place: { ...place!, login } }),
    onFound: (found) => onFound({ ...found, login: logins.indexOf(found.login) }),
  });
}
