/** Tells which calendars are the same one, kept twice: for its own address, and for the whole account that it lies in. */
import type { KeptAccount } from './calendarAccounts.ts';
import type { KeptCalendar } from './calendars.ts';
import type { Sql } from './statements.ts';

/** Of an account that was last read so much earlier than the other, nobody knows what is true by now. */
const STALE_MS = 60 * 60_000;
const COMPARED_EVENTS = 50;

/** Without what tells the names apart under which one user can sign in. */
function likenessOf({ url }: KeptCalendar): string {
  const { host, search } = new URL(url);
  return [host, ...segmentsOf(url).map((name) => name.split('@')[0]), search].join('/');
}

/** Whoever signs in as "ann" may be ann@home.example, but ann@work.example is somebody else there. */
function mayBeSameUser(one: KeptCalendar, other: KeptCalendar): boolean {
  const [names, others] = [segmentsOf(one.url), segmentsOf(other.url)];
  return names.every((name, at) => name === others[at] || !name.includes('@') || !others[at]!.includes('@'));
}

const segmentsOf = (url: string): string[] =>
  new URL(url).pathname
    .split('/')
    .filter(Boolean)
    .map((segment) => decoded(segment).toLowerCase());

function decoded(segment: string): string {
  try {
    return decodeURIComponent(segment);
  } catch {
    return segment;
  }
}

export function createSameCalendars(sql: Sql) {
  /** What was the same once stays so, whichever of the two hears of changes first. */
  const same = new Set<string>();

  /** Whether at least half of its events lie in the other one too, in the same version. */
  function isWithin(one: KeptCalendar, other: KeptCalendar): boolean {
    const { all, common } = sql(
      `SELECT count(*) AS "all", total(EXISTS (SELECT 1 FROM calendar_event AS other
         WHERE other.event_id = one.event_id AND other.etag = one.etag AND other.calendar_id = ?)) AS common
       FROM (SELECT event_id, etag FROM calendar_event WHERE calendar_id = ? LIMIT ${COMPARED_EVENTS}) AS one`,
    ).get(other.calendarId, one.calendarId) as { all: number; common: number };
    return common > 0 && common * 2 >= all;
  }

  /** Some servers have one address for the calendars of all their users, so that alone proves nothing. */
  function isCopy(one: KeptCalendar, other: KeptCalendar): boolean {
    if (one.accountId === other.accountId || !mayBeSameUser(one, other)) return false;
    const names = [one, other].map(({ calendarId, accountId }) => `${calendarId} ${accountId}`);
    const pair = names.sort().join('\n');
    if (!same.has(pair) && isWithin(one, other)) same.add(pair);
    return same.has(pair);
  }

  /** Without those that another one shows already: the one that is up to date does, or else the one that can be changed. */
  return function withoutCopies(calendars: readonly KeptCalendar[], accounts: () => KeptAccount[]): KeptCalendar[] {
    const alike = Map.groupBy(
      calendars.filter(({ url }) => url !== ''),
      likenessOf,
    );
    const groups = [...alike.values()].filter((group) => group.length > 1);
    if (groups.length === 0) return [...calendars];
    const accountOf = new Map(accounts().map((kept) => [kept.account.account_id, kept]));
    const copies = new Set<KeptCalendar>();
    for (const group of groups) {
      const readMs = ({ accountId }: KeptCalendar) => accountOf.get(accountId)?.lastOkMs ?? 0;
      const newestMs = Math.max(...group.map(readMs));
      const merit = (one: KeptCalendar) =>
        Number(newestMs - readMs(one) < STALE_MS) * 2 +
        Number(!one.isReadOnly && accountOf.get(one.accountId)?.account.write_enabled === true);
      const shown: KeptCalendar[] = [];
      for (const one of group.toSorted((a, b) => merit(b) - merit(a) || a.calendarId - b.calendarId)) {
        if (shown.some((other) => isCopy(one, other))) copies.add(one);
        else shown.push(one);
      }
    }
    return calendars.filter((one) => !copies.has(one));
  };
}
