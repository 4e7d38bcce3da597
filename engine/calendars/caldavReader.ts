/** Reads the events of a calendar on a CalDAV server: all of them once, then those that changed. */
import { isStrangeAnswer, strangeAnswer } from '../server/failures.ts';
import { ServerFailure } from '../types.ts';
import { type DavFile, escapeXml, propfind, report } from './davRequests.ts';
import type { Site } from './site.ts';
import type { ServedObject } from '../store/calendarTypes.ts';
import type { CalendarChanges } from './types.ts';

const VERSION = '<prop><getetag/></prop>';
const VERSION_AND_TEXT = '<prop><getetag/><C:calendar-data/></prop>';
const EVENTS = '<C:filter><C:comp-filter name="VCALENDAR"><C:comp-filter name="VEVENT"/></C:comp-filter></C:filter>';

/** So many are asked for at once, and handed on at once. */
const PART = 100;
/** In characters. */
const PART_SIZE = 1_000_000;
/** Small servers serve few connections, and the user's other programs need some of them. */
const REQUESTS_AT_ONCE = 2;

/** After these the same may be asked in another way. */
const SPECIFIC: ReadonlySet<string> = new Set(['busy', 'full', 'not_found', 'refused']);
const isSpecific = (error: unknown) => error instanceof ServerFailure && SPECIFIC.has(error.kind);

const isGone = ({ status }: DavFile) => status === 404 || status === 410;
const isFolder = ({ url }: DavFile, calendarUrl: string) => url.endsWith('/') || `${url}/` === calendarUrl;
const versionOf = ({ properties }: DavFile) => properties.get('getetag')?.text.trim() ?? '';

async function* each(parts: AsyncGenerator<DavFile[], void>): AsyncGenerator<DavFile, void> {
  for await (const part of parts) yield* part;
}

/** The event in it as files hold it, with the line ends that XML takes away. Undefined for a task or a note. */
function eventIn(file: DavFile): ServedObject | undefined {
  const text = file.properties.get('calendar-data')?.text ?? '';
  if (!/^BEGIN:VEVENT\s*$/im.test(text)) return undefined;
  return { url: file.url, etag: versionOf(file), ics: `${text.trim().replace(/\r?\n/g, '\r\n')}\r\n` };
}

/** Whether nothing is left over that the server could not give. `since` is what `changes` has returned. */
export const isAllRead = (since: string | null): boolean => !since?.includes('\n');

export function createCalendarReader(site: Site) {
  /** What the calendars were like when they were last listed. */
  const tokens = new Map<string, string>();

  /** Those that the server did not give now, though it has them, are left over. */
  async function fetchPart(calendarUrl: string, urls: string[]): Promise<CalendarChanges & { left: string[] }> {
    const left = new Set(urls);
    const changed: ServedObject[] = [];
    const gone: string[] = [];
    for (let isWhole = false; !isWhole;) {
      const before = left.size;
      const links = Array.from(left, (url) => `<href>${escapeXml(new URL(url).pathname)}</href>`).join('');
      const { files } = await report(site, calendarUrl, 'C:calendar-multiget', VERSION_AND_TEXT + links);
      try {
        for await (const file of each(files)) {
          if (file.isIncomplete || !left.delete(file.url)) continue;
          const event = eventIn(file);
          if (event) changed.push(event);
          else gone.push(file.url);
        }
        isWhole = true;
      } catch (error) {
        // Events with large files in them can be too much for one answer.
        if (!isStrangeAnswer(error) || left.size === before || left.size === 0) throw error;
      }
    }
    return { changed, gone, left: [...left] };
  }

  async function* fetchAll(calendarUrl: string, urls: string[]): AsyncGenerator<CalendarChanges, string[]> {
    const left: string[] = [];
    const running: ReturnType<typeof fetchPart>[] = [];
    for (let at = 0; at < urls.length || running.length > 0;) {
      while (at < urls.length && running.length < REQUESTS_AT_ONCE) {
        const part = fetchPart(calendarUrl, urls.slice(at, (at += PART)));
        // Its failure is heard in its turn, unless one before it has failed.
        part.catch(() => {});
        running.push(part);
      }
      const { changed, gone, left: leftOfPart } = await running.shift()!;
      left.push(...leftOfPart);
      yield { changed, gone };
    }
    return left;
  }

  /** Undefined where the server can't tell, for example because it has forgotten that token. */
  async function changedSince(calendarUrl: string, since: string) {
    const versions = new Map<string, string>();
    const gone = new Set<string>();
    let token = since;
    try {
      for (let isCut = true; isCut;) {
        isCut = false;
        const before = versions.size + gone.size;
        const which = `<sync-token>${escapeXml(token)}</sync-token><sync-level>1</sync-level>`;
        const { files, syncToken } = await report(site, calendarUrl, 'sync-collection', which + VERSION);
        for await (const file of each(files)) {
          if (file.status === 507) isCut = true;
          else if (isGone(file)) {
            gone.add(file.url);
            versions.delete(file.url);
          } else if (!isFolder(file, calendarUrl)) {
            versions.set(file.url, versionOf(file));
            gone.delete(file.url);
          }
        }
        const next = syncToken();
        // Whoever always has more to say, but never says it, would be asked for ever.
        if (!next || (isCut && versions.size + gone.size === before)) return undefined;
        token = next;
      }
    } catch (error) {
      if (isSpecific(error)) return undefined;
      throw error;
    }
    return { token, versions, gone: [...gone] };
  }

  async function* query(calendarUrl: string, properties: string): AsyncGenerator<DavFile[], void> {
    yield* (await report(site, calendarUrl, 'C:calendar-query', properties + EVENTS)).files;
  }

  async function* folder(calendarUrl: string): AsyncGenerator<DavFile[], void> {
    const { files } = await propfind(site, calendarUrl, 1, '<getetag/>');
    yield files.filter((file) => !isFolder(file, calendarUrl));
  }

  /** Answers what is left over. */
  async function* compareAll(
    calendarUrl: string,
    known: ReadonlyMap<string, string>,
  ): AsyncGenerator<CalendarChanges, string[]> {
    // All texts in one answer are several times as fast as in parts. A server that can't do that is asked for less.
    const ways = [() => query(calendarUrl, VERSION), () => folder(calendarUrl)];
    if (known.size === 0) ways.unshift(() => query(calendarUrl, VERSION_AND_TEXT));
    const told = new Map<string, string>();
    const there = new Set<string>();
    const wanted = new Set<string>();
    let changed: ServedObject[] = [];
    let size = 0;
    for (const [index, list] of ways.entries()) {
      there.clear();
      wanted.clear();
      try {
        for await (const file of each(list())) {
          if (file.status === 507) throw strangeAnswer(site.host);
          there.add(file.url);
          if ((told.get(file.url) ?? known.get(file.url)) === versionOf(file)) continue;
          const event = eventIn(file);
          if (!event) {
            wanted.add(file.url);
            continue;
          }
          told.set(event.url, event.etag);
          changed.push(event);
          size += event.ics.length;
          if (changed.length < PART && size < PART_SIZE) continue;
          yield { changed, gone: [] };
          changed = [];
          size = 0;
        }
        // Sick servers say so too. In its list of files, a folder names at least itself.
        if (there.size === 0 && known.size > 0 && index < ways.length - 1) continue;
        yield { changed, gone: [...known.keys()].filter((url) => !there.has(url)) };
        break;
      } catch (error) {
        if (!isSpecific(error) || index === ways.length - 1) throw error;
      }
    }
    return yield* fetchAll(calendarUrl, [...wanted]);
  }

  return {
    /** Has to be heard before the calendar is read: what changes meanwhile is told once more. */
    noteToken(calendarUrl: string, token: string | undefined): void {
      if (token) tokens.set(calendarUrl, token);
      else tokens.delete(calendarUrl);
    },

    /** What it returns is a token, with the events below it that the server could not give yet. */
    async *changes(
      calendarUrl: string,
      since: string | null,
      known: ReadonlyMap<string, string>,
    ): AsyncGenerator<CalendarChanges, string | null> {
      const [lastToken, ...leftBefore] = since?.split('\n') ?? [];
      const news = lastToken ? await changedSince(calendarUrl, lastToken) : undefined;
      if (!news) {
        const token = tokens.get(calendarUrl);
        const left = yield* compareAll(calendarUrl, known);
        return token ? [token, ...left].join('\n') : null;
      }
      const { token, versions, gone } = news;
      if (gone.length > 0) yield { changed: [], gone };
      const changed = [...versions].filter(([url, version]) => known.get(url) !== version).map(([url]) => url);
      const again = [...new Set(leftBefore)].filter((url) => !versions.has(url) && !gone.includes(url));
      return [token, ...(yield* fetchAll(calendarUrl, [...changed, ...again]))].join('\n');
    },

    async read(url: string): Promise<ServedObject | null> {
      const { changed, left } = await fetchPart(new URL('.', url).href, [url]);
      if (left.length > 0) throw strangeAnswer(site.host);
      return changed[0] ?? null;
    },
  };
}
