/** Takes a calendar that comes as one long file apart, into a file for each event. Nothing in them is interpreted. */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { sha256Hex } from '../system/digest.ts';

export interface FeedEvent {
  etag: string;
  /** Made when it is wanted: each has a copy of its zones, and all together may be many times as long as the feed. */
  ics(): string;
}

/** More than anybody has in one calendar, and less than the engine has memory for. */
const MOST_EVENTS = 200_000;

const HEAD = 'BEGIN:VCALENDAR\r\nVERSION:2.0\r\nPRODID:-//Tavren//Tavren Mail//EN\r\n';
/** Lines end with a line feed alone: texts may hold other characters that count as line ends elsewhere. */
const BORDER = /(?<![^\n])(BEGIN|END):([\w-]+)[ \t]*\r?(?!.)/gi;
const UID = /(?<![^\n])UID(?:;[^:\n]*)?:(.*)/i;
const ZONE_ID = /(?<![^\n])TZID(?:;[^:\n]*)?:(.*)/i;
const ZONE_OF_TIME = /;TZID="?([^":;\r\n]+)/gi;
const WRITTEN_AT = /^DTSTAMP[:;].*\r\n/gim;

/** So many lines that begin or end something are read without a pause: others wait meanwhile. */
const TURN = 1000;

/** Long lines go over several, in the middle of words. */
const withWholeLines = (text: string) => text.replace(/\r?\n[ \t]/g, '').replace(/\r?\n/g, '\r\n');

/** By their ids. Undefined when it is no calendar, or not all of one, or one that nobody can have. */
export async function eventsInFeed(feed: string): Promise<Map<string, FeedEvent> | undefined> {
  const zones = new Map<string, { text: string; digest: string }>();
  const events = new Map<string, string>();
  const open: string[] = [];
  let isCalendar = false;
  let startsAt = 0;
  let turns = 0;
  for (const { 1: border, 2: name, 0: line, index } of feed.matchAll(BORDER)) {
    if (++turns % TURN === 0) await nextTurn();
    const kind = name!.toUpperCase();
    if (border!.toUpperCase() === 'BEGIN') {
      if (open.length === 0 && kind !== 'VCALENDAR') return undefined;
      if (open.push(kind) === 2) startsAt = index;
      continue;
    }
    if (open.pop() !== kind) return undefined;
    if (open.length === 0) isCalendar = true;
    if (open.length !== 1) continue;
    const text = `${withWholeLines(feed.slice(startsAt, index + line.length)).trimEnd()}\r\n`;
    if (kind === 'VTIMEZONE') zones.set(ZONE_ID.exec(text)?.[1]?.trim() ?? '', { text, digest: sha256Hex(text) });
    if (kind !== 'VEVENT') continue;
    const uid = UID.exec(text)?.[1]?.trim() || sha256Hex(text);
    // Single meetings of a series that differ from the rest bear its id.
    events.set(uid, (events.get(uid) ?? '') + text);
    if (events.size > MOST_EVENTS) return undefined;
  }
  if (!isCalendar || open.length > 0) return undefined;

  const files = new Map<string, FeedEvent>();
  for (const [uid, text] of events) {
    if (++turns % TURN === 0) await nextTurn();
    const named = new Set(Array.from(text.matchAll(ZONE_OF_TIME), ([, zone]) => zone!.trim()));
    const own = [...named].flatMap((zone) => zones.get(zone) ?? []);
    files.set(uid, {
      // Many feeds write the time of their making into each event.
      etag: sha256Hex([...own.map(({ digest }) => digest), text.replace(WRITTEN_AT, '')].join('\n')),
      ics: () => `${HEAD}${own.map((zone) => zone.text).join('')}${text}END:VCALENDAR\r\n`,
    });
  }
  return files;
}
