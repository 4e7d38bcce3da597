/** Reads a calendar that its owner publishes as one file, such as those of Proton. Whoever has its link can read it. */
import { ADDRESS_MARKS, type CalendarCredential, PUBLIC_FEED_PASSWORD } from '../../src/engine/calendar.ts';
import { sha256Hex } from '../system/digest.ts';
import { strangeAnswer } from '../server/failures.ts';
import { eventsInFeed, type FeedEvent } from './feedEvents.ts';
import { openSite, readWhole } from './site.ts';
import type { ServedObject } from '../store/calendarTypes.ts';
import type { CalendarSource } from './types.ts';

export interface FeedAccess {
  /** As the user has entered it. */
  address: string;
  credential: CalendarCredential;
  /** How long its server may be silent. */
  patienceMs?: number;
}

/** The link is a secret, so nothing of it may name what is stored. */
const NAME = 'feed:';
const PART = 100;
/** In characters. */
const PART_SIZE = 1_000_000;

/** Stands for a calendar that suddenly held nothing. */
const ONCE_EMPTY = 'empty';

interface Reading {
  /** Null asks for another look. */
  mark: string | null;
  /** With them the server answers only if something has changed. */
  conditions: Record<string, string>;
  /** Until they are stored. */
  events?: Map<string, FeedEvent>;
}

export function createFeedSource({ address, credential, patienceMs }: FeedAccess): CalendarSource {
  const { auth_header: header, password } = credential;
  const key = header || (password && `Bearer ${password}`);
  const isPublic = address.includes(ADDRESS_MARKS.public) || [header, password].includes(PUBLIC_FEED_PASSWORD);
  const authorizations = key && !isPublic ? [key] : [];
  const site = openSite({ address, authorizations, ...(patienceMs ? { patienceMs } : {}) });
  let latest: Reading | undefined;

  /** Undefined when nothing has changed since. */
  async function read(conditions: Reading['conditions']): Promise<Required<Reading> | undefined> {
    const answer = await site.ask(address, { headers: conditions, expects: [304] });
    if (answer.status === 304) {
      answer.leave();
      return undefined;
    }
    const events = await eventsInFeed(await readWhole(answer));
    if (!events) throw strangeAnswer(site.host);
    const [etag, modified] = ['etag', 'last-modified'].map((name) => answer.headers.get(name));
    return {
      mark:
        events.size > 0
          ? sha256Hex(
              Array.from(events.values(), ({ etag: version }) => version)
                .sort()
                .join(),
            )
          : null,
      conditions: {
        ...(etag ? { 'if-none-match': etag } : {}),
        ...(modified ? { 'if-modified-since': modified } : {}),
      },
      events,
    };
  }

  return {
    async list() {
      latest = (await read(latest?.conditions ?? {})) ?? latest!;
      return [{ url: NAME, isDefault: false, isReadOnly: true, mark: latest.mark }];
    },

    /** Nothing can be written there, so nobody has to know. */
    sendsInvitations: () => undefined,

    async *changes(_, since, known) {
      const reading = latest?.events ? latest : (await read({}))!;
      const events = reading.events!;
      // An empty file is more often a mistake of the server's than the wish of the owner.
      if (events.size === 0 && known.size > 0 && since !== ONCE_EMPTY) return ONCE_EMPTY;
      const urls = new Set<string>();
      let changed: ServedObject[] = [];
      let size = 0;
      for (const [uid, event] of events) {
        const url = NAME + encodeURIComponent(uid);
        urls.add(url);
        if (known.get(url) === event.etag) continue;
        const ics = event.ics();
        changed.push({ url, etag: event.etag, ics });
        size += ics.length;
        if (changed.length < PART && size < PART_SIZE) continue;
        yield { changed, gone: [] };
        changed = [];
        size = 0;
      }
      yield { changed, gone: [...known.keys()].filter((url) => !urls.has(url)) };
      delete reading.events;
      return null;
    },
  };
}
