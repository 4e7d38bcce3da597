/** Finds the calendars of whoever signs in, from whichever address of their server the user knows. */
import { isPlausibleEmail } from '../../src/shared/calendarLimits.ts';
import type { CalendarPlace } from '../store/calendarTypes.ts';
import { ServerFailure } from '../types.ts';
import { childText, type DavElement } from './multistatus.ts';
import { asFolder, type DavFile, placeOf, propfind } from './davRequests.ts';
import type { Site } from './site.ts';

export type CaldavHome = Omit<CalendarPlace, 'login'>;

const PLACE = '<resourcetype/><current-user-principal/><C:calendar-home-set/>';
/** They say nothing about the address, and another one would not help. */
const LASTING: ReadonlySet<string> = new Set(['auth_required', 'offline', 'throttled', 'tls']);

export const isCalendar = ({ properties }: DavFile): boolean =>
  !!properties.get('resourcetype')?.children.some(({ name }) => name === 'calendar');

/** The folder that a property names. */
export function linkIn(property: DavElement | undefined, base: string): string | undefined {
  const href = property && childText(property, 'href');
  const place = href && placeOf(href, base);
  return place ? asFolder(place) : undefined;
}

/** `owner` is the folder that the server has of a user. Undefined where nobody could be asked now. */
export async function addressesOf(site: Site, owner: string): Promise<readonly string[] | undefined> {
  try {
    const { files } = await propfind(site, owner, 0, '<C:calendar-user-address-set/>');
    const links = files[0]?.properties.get('calendar-user-address-set')?.children ?? [];
    const isUsual = ({ attributes }: DavElement) => attributes['preferred'] === '1';
    return [...links.filter(isUsual), ...links.filter((link) => !isUsual(link))]
      .map(({ text }) => /^mailto:(.*)/i.exec(text.trim())?.[1]?.toLowerCase() ?? '')
      .filter(isPlausibleEmail);
  } catch (error) {
    if (error instanceof ServerFailure && ['refused', 'not_found'].includes(error.kind)) return [];
    return undefined;
  }
}

async function homeAt(site: Site, address: string): Promise<CaldavHome | undefined> {
  const { url, files } = await propfind(site, address, 0, PLACE);
  const place = files[0];
  if (!place) return undefined;
  if (isCalendar(place)) return { url: asFolder(place.url), isCalendar: true };
  const home = linkIn(place.properties.get('calendar-home-set'), url);
  if (home) return { url: home, isCalendar: false };
  const { files: held } = await propfind(site, url, 1, PLACE);
  if (held.some(isCalendar)) return { url, isCalendar: false };

  const principal = linkIn(place.properties.get('current-user-principal'), url);
  if (!principal) return undefined;
  const user = await propfind(site, principal, 0, PLACE);
  const homeOfUser = linkIn(user.files[0]?.properties.get('calendar-home-set'), user.url);
  return homeOfUser === undefined ? undefined : { url: homeOfUser, isCalendar: false };
}

/** `address` may be a server's own, that of a user there, of their calendars, or of one of them. */
export async function findCaldavHome(site: Site, address: string): Promise<CaldavHome> {
  let failure = new ServerFailure('not_found', `not_found: ${site.host} has no calendars at this address`);
  let isFirst = true;
  for (const start of [address, URL.parse('/.well-known/caldav', address)?.href ?? address]) {
    try {
      const home = await homeAt(site, start);
      if (home) return home;
    } catch (error) {
      if (!(error instanceof ServerFailure) || LASTING.has(error.kind)) throw error;
      if (isFirst) failure = error;
    }
    isFirst = false;
  }
  throw failure;
}
