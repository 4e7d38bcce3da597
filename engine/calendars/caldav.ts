/** Reads and changes the calendars of one user on a CalDAV server. */
import { ADDRESS_MARKS } from '../../src/engine/calendar.ts';
import { strangeAnswer } from '../server/failures.ts';
import { ServerFailure } from '../types.ts';
import { addressesOf, type CaldavHome, findCaldavHome, isCalendar, linkIn } from './caldavHome.ts';
import { createCalendarReader } from './caldavReader.ts';
import { asFolder, type DavFile, propfind } from './davRequests.ts';
import { openSite, type SiteAnswer, type SiteRequest } from './site.ts';
import type { ServedCalendar } from '../store/calendarTypes.ts';
import type { WritableSource } from './types.ts';

/** What was found out about a server, so that nobody has to find it again. */
export interface CaldavPlace extends CaldavHome {
  /** The user name that opened it. */
  login: string;
}

export interface CaldavAccess {
  /** As the user has entered it. */
  address: string;
  /** User names, the likeliest first. The rest is only tried when that is refused. */
  logins: readonly string[];
  password: string;
  /** As `onFound` has told it. */
  place?: CaldavPlace | undefined;
  onFound?(place: CaldavPlace): void;
  /** How long the server may be silent. */
  patienceMs?: number;
}

const CALENDAR =
  '<resourcetype/><displayname/><current-user-privilege-set/><sync-token/><S:getctag/>' +
  '<C:supported-calendar-component-set/><C:schedule-default-calendar-URL/><owner/><current-user-principal/>';
const WRITING = new Set(['all', 'write', 'write-content', 'bind']);
/** What servers call the calendar that they make for everybody. */
const USUAL_NAME = /^(?:calendar|default|personal)$/i;

const ICS = { 'content-type': 'text/calendar; charset=utf-8' };
const IS_OTHER = 412;
const IS_GONE = [404, 410];

export function createCaldavSource({
  address,
  logins,
  password,
  place,
  onFound,
  patienceMs,
}: CaldavAccess): WritableSource {
  const names = place ? [place.login] : logins;
  const authorizations = names.map((name) => `Basic ${Buffer.from(`${name}:${password}`).toString('base64')}`);
  const site = openSite({ address, authorizations, ...(patienceMs ? { patienceMs } : {}) });
  const comparesAll = address.includes(ADDRESS_MARKS.full);
  const reader = createCalendarReader(site);
  let home: CaldavHome | undefined = place;
  let sendsInvitations: boolean | undefined;

  /** Many servers tell all their abilities only when they are asked for them alone. */
  async function hearAboutInvitations(url: string, told: Headers): Promise<void> {
    if (announcesInvitations(told)) sendsInvitations = true;
    if (sendsInvitations !== undefined) return;
    const answer = await site
      .ask(url, { method: 'OPTIONS', expects: [400, 403, 404, 405, 501] })
      .catch(() => undefined);
    answer?.leave();
    // Who could not be asked now is asked next time.
    if (answer) sendsInvitations = announcesInvitations(answer.headers);
  }

  /** With whom the first folder belongs to. */
  async function listAt({ url: homeUrl, isCalendar: isOne }: CaldavHome) {
    const { url, headers, files } = await propfind(site, homeUrl, isOne ? 0 : 1, CALENDAR);
    // Any of them may be a calendar, and one that is not listed is given up with its events.
    if (files.some(({ isIncomplete, properties }) => isIncomplete && !properties.has('resourcetype'))) {
      throw strangeAnswer(site.host);
    }
    await hearAboutInvitations(url, headers);
    const calendars = files
      .filter((file) => isCalendar(file) && holdsEvents(file))
      .map((file) => ({ ...file, url: asFolder(file.url) }));
    const usual = usualCalendar(files, calendars, url);
    for (const { url: at, properties } of calendars) reader.noteToken(at, properties.get('sync-token')?.text.trim());
    const { properties: own } = files.find((file) => asFolder(file.url) === asFolder(url)) ?? files[0]!;
    return {
      owner: linkIn(own.get('owner'), url) ?? linkIn(own.get('current-user-principal'), url),
      calendars: calendars.map((calendar): ServedCalendar => ({
        url: calendar.url,
        isDefault: calendar === usual,
        isReadOnly: !isWritable(calendar),
        mark: comparesAll ? null : markOf(calendar),
      })),
    };
  }

  /** Undefined where there is nothing any more: servers move. */
  const listAgain = (known: CaldavHome) =>
    listAt(known).catch((error: unknown) => {
      if (error instanceof ServerFailure && error.kind === 'not_found') return undefined;
      throw error;
    });

  /** Answers the status, where it is one of those that are foreseen. */
  async function change(url: string, request: SiteRequest): Promise<number> {
    const answer = await site.ask(url, request);
    answer.leave();
    // Some servers tell a refusal within an answer that looks like a success.
    if (answer.status === 207) throw new ServerFailure('refused', `refused: ${site.host} does not take this event`);
    if (answer.status < 300 && !isClearYes(answer)) throw strangeAnswer(site.host);
    return answer.status;
  }

  return {
    async list() {
      const listed = home && (await listAgain(home));
      if (listed && home?.addresses) return listed.calendars;
      const found = listed ? home! : await findCaldavHome(site, address);
      const { calendars, owner } = listed ?? (await listAt(found));
      const addresses = owner === undefined ? [] : await addressesOf(site, owner);
      home = addresses ? { ...found, addresses } : found;
      const login = names[authorizations.indexOf(site.accepted()!)];
      if (login !== undefined) onFound?.({ ...home, login });
      return calendars;
    },

    sendsInvitations: () => sendsInvitations,

    changes: ({ url }, since, known) => reader.changes(url, comparesAll ? null : since, known),

    read: reader.read,

    async write(url, ics, etag) {
      const version: Record<string, string> = etag === null ? { 'if-none-match': '*' } : { 'if-match': etag };
      // Some servers say of one that is gone that it is not there, instead of that it differs.
      const expects = etag === null ? [IS_OTHER] : [IS_OTHER, ...IS_GONE];
      return (await change(url, { method: 'PUT', headers: { ...ICS, ...version }, body: ics, expects })) < 300;
    },

    async remove(url, etag) {
      const expects = [IS_OTHER, ...IS_GONE];
      return (await change(url, { method: 'DELETE', headers: { 'if-match': etag }, expects })) !== IS_OTHER;
    },
  };
}

/** Any other yes may be that of a page for people, which stands in the server's place for a while. */
function isClearYes({ status, headers }: SiteAnswer): boolean {
  const kind = headers.get('content-type') ?? '';
  return status === 201 || status === 204 || ((headers.has('etag') || kind.includes('xml')) && !kind.includes('html'));
}

/** The whole word: some announce what only begins like it. */
const announcesInvitations = (headers: Headers): boolean =>
  (headers.get('dav') ?? '').split(',').some((ability) => ability.trim() === 'calendar-auto-schedule');

function markOf({ properties }: DavFile): string | null {
  const marks = ['getctag', 'sync-token'].map((name) => properties.get(name)?.text.trim()).filter(Boolean);
  return marks.length > 0 ? marks.join(' ') : null;
}

function holdsEvents({ properties }: DavFile): boolean {
  const kinds = properties.get('supported-calendar-component-set')?.children;
  return !kinds || kinds.length === 0 || kinds.some(({ attributes }) => attributes['name']?.toUpperCase() === 'VEVENT');
}

/** Servers that tell no rights let one try. */
function isWritable({ properties }: DavFile): boolean {
  const rights = properties.get('current-user-privilege-set')?.children;
  return !rights || rights.some(({ children }) => children.some(({ name }) => WRITING.has(name)));
}

/** The one for new events. */
function usualCalendar(files: DavFile[], calendars: DavFile[], base: string): DavFile | undefined {
  const writable = calendars.filter(isWritable).sort((one, other) => (one.url < other.url ? -1 : 1));
  const links = new Set(files.map(({ properties }) => linkIn(properties.get('schedule-default-calendar-URL'), base)));
  const hasUsualName = ({ url, properties }: DavFile) =>
    [url.split('/').findLast(Boolean), properties.get('displayname')?.text.trim()].some(
      (name) => name !== undefined && USUAL_NAME.test(name),
    );
  return writable.find(({ url }) => links.has(url)) ?? writable.find(hasUsualName) ?? writable[0];
}
