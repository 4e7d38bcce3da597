/** How all of Microsoft Graph answers: its refusals, its times, and lists that come in pages. */
import { randomUUID } from 'node:crypto';
import type { Answer, Call } from './settingsSite.ts';

export const failure = (status: number, code: string, message: string): Answer => ({
  status,
  body: { error: { code, message, innerError: { date: new Date().toISOString(), 'request-id': randomUUID() } } },
});
export const invalid = (message: string, code = 'ErrorInvalidArgument') => failure(400, code, message);
export const notFound = failure(404, 'ErrorItemNotFound', 'The specified object was not found in the store.');
export const ok = (body: unknown): Answer => ({ status: 200, body });

const GRAPH = 'https://graph.microsoft.com/';
/**
 * Tokens may name a scope in short or in full, so "Contacts.Read" yields both itself and the same
 * name behind GRAPH.
 */
export const scopes = (...names: string[]) => names.flatMap((name) => [name, GRAPH + name]);

export interface ZonedTime {
  dateTime: string;
  timeZone: string;
}

/** Zones go by their Windows names or by those of the rest of the world. */
const ZONES: Record<string, string> = {
  'Pacific Standard Time': 'America/Los_Angeles',
  'Eastern Standard Time': 'America/New_York',
  'GMT Standard Time': 'Europe/London',
  'W. Europe Standard Time': 'Europe/Berlin',
  'Tokyo Standard Time': 'Asia/Tokyo',
};

export function inUtc({ dateTime, timeZone }: ZonedTime): ZonedTime | undefined {
  // Reads the wall clock as if it were UTC, with the fraction cut to three digits. The real offset
  // is taken off further down.
  const wallMs = Date.parse(`${dateTime.replace(/(\.\d{1,3})\d*$/, '$1')}Z`);
  if (timeZone === 'UTC') return { dateTime: new Date(wallMs).toISOString().replace('Z', '0000'), timeZone };
  try {
    const there = new Date(wallMs).toLocaleString('sv-SE', { timeZone: ZONES[timeZone] ?? timeZone });
    // 08:00 in Berlin in January: read as UTC, that moment shows 09:00 there, so the offset is one
    // hour and the result 07:00 UTC. `there` has no milliseconds, so they are dropped from
    // `wallMs` too, or they would slip into the offset.
    const offsetMs = Date.parse(`${there.replace(' ', 'T')}Z`) - Math.floor(wallMs / 1000) * 1000;
    return { dateTime: new Date(wallMs - offsetMs).toISOString().replace('Z', '0000'), timeZone: 'UTC' };
  } catch {
    // An unknown zone makes `toLocaleString` throw, and callers turn this undefined into a refusal
    // or rely on it not happening.
    return undefined;
  }
}

/** Ten, unless more are asked for. `tell` says how one looks from outside. */
export function paged<Item extends object>(
  all: Item[],
  { url, query }: Call,
  tell: (item: Item) => object = (item) => item,
): Answer {
  const [top, skip] = [Number(query.get('$top') ?? 10), Number(query.get('$skip') ?? 0)];
  // Put as a negation so that NaN, from a $top that is no number, is refused as well.
  if (!(top >= 1 && top <= 1000)) return invalid('The $top query option is not valid.', 'ErrorInvalidUrlQuery');
  const fields = query.get('$select')?.split(',');
  const value = all.slice(skip, skip + top).map((item) => {
    const shown = Object.entries(tell(item)).filter(([name]) => !fields || name === 'id' || fields.includes(name));
    return { '@odata.etag': 'W/"EQAAABYAAAB"', ...Object.fromEntries(shown) };
  });
  const next = new URL(url);
  // The link keeps the other parameters of the request and moves only $skip. Of 25 items by tens,
  // the page at 10 links to 20, and the page at 20 has no link, as 30 is not below 25.
  next.searchParams.set('$skip', `${skip + top}`);
  const more = skip + top < all.length ? { '@odata.nextLink': next.href } : {};
  return ok({ '@odata.context': `${GRAPH}v1.0/$metadata`, ...more, value });
}
