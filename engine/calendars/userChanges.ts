/**
 * Carries out what the user changes in a calendar. Only the version that he saw is written over, and no answer says "saved" or
 * "not saved" before that is known.
 */
import { type CalendarEventWire, CALENDAR_REFUSALS } from '../../src/engine/calendar.ts';
import { createTurns } from '../../src/shared/turns.ts';
import { sha256Hex } from '../system/digest.ts';
import { isLostAnswer, isTimeout, isUnheard, timedOut } from '../server/failures.ts';
import { type CalendarStore, isEventId, type KeptCalendar, type KeptEvent } from '../store/calendars.ts';
import { type Engine, ServerFailure } from '../types.ts';
import type { CalendarSession } from './calendarSession.ts';
import { timeIn } from './eventChange.ts';
import type { EventFiles } from './eventFiles.ts';
import type { EventKeeper } from './eventKeeper.ts';
import type { ServedObject } from '../store/calendarTypes.ts';
import type { WritableSource } from './types.ts';

export interface UserChangesPorts extends Pick<Engine, 'now'> {
  store: CalendarStore;
  keeper: EventKeeper;
  files: EventFiles;
}

/** The calendars of one account, for one change. */
interface Desk {
  session: CalendarSession;
  source: WritableSource;
  /** Nobody waits for it any more: nothing may be sent from now on. */
  isTooLate: boolean;
  /** The server may have done it. */
  isSent: boolean;
  /** The server has done it, but this computer has no room to write that down. */
  isOnlyThere: boolean;
}

interface Place {
  calendar: KeptCalendar;
  url: string;
  /** Of the version that is written over; null for a new file. */
  etag: string | null;
}

/** Less than the main process waits. */
const ANSWER_MS = 25_000;
/** How often an answer to an invitation is tried on a newer version. */
const MOST_NEWER = 2;

const SAFE_NAME = /^\w[\w.-]{0,180}$/;
const fileName = (eventId: string): string => `${SAFE_NAME.test(eventId) ? eventId : sha256Hex(eventId)}.ics`;

const changedElsewhere = () => new ServerFailure('refused', CALENDAR_REFUSALS.changed);
const gone = () => new ServerFailure('not_found', CALENDAR_REFUSALS.gone);
const unsure = () => new ServerFailure('offline', CALENDAR_REFUSALS.unsure);

const onlyRead = () => new ServerFailure('refused', 'refused: this calendar can only be read');
const onlySingly = () => new ServerFailure('refused', 'refused: the meetings of a series are changed one by one');
/** A new event never takes the place of one that is there. */
const otherEvent = () => new ServerFailure('refused', 'refused: another event has this id');

export function createUserChanges({ store, keeper, files, now }: UserChangesPorts) {
  /** By event. */
  const inTurn = createTurns();
  /** What became of a version by a deletion from here, by its file and its mark. */
  const madeOf = new Map<string, string>();

  async function change<Answer>(
    session: CalendarSession,
    eventId: string,
    work: (desk: Desk) => Promise<Answer>,
  ): Promise<Answer> {
    const { source, accountId } = session;
    if (!('write' in source)) throw onlyRead();
    const desk: Desk = { session, source, isTooLate: false, isSent: false, isOnlyThere: false };
    const key = JSON.stringify([accountId, store.find(accountId, eventId)?.eventId ?? eventId]);
    const turn = inTurn(key, () => work(desk));
    // Nobody may know what became of it. As soon as the server can be asked, the calendar shows that.
    turn.catch(() => desk.isSent && session.look());
    let timer: NodeJS.Timeout | undefined;
    const limit = new Promise<never>((_, reject) => {
      timer = setTimeout(() => {
        desk.isTooLate = true;
        reject(desk.isSent ? unsure() : timedOut('the calendar server'));
      }, ANSWER_MS);
    });
    return Promise.race([turn, limit]).finally(() => clearTimeout(timer));
  }

  /** Takes what lies there now into the store. */
  const refresh = ({ session, source }: Desk, { calendar, url }: Place): Promise<ServedObject | null> =>
    session.alone(calendar, url, async () => {
      const found = await source.read(url);
      await keeper.take(calendar, found ? { changed: [found], gone: [] } : { changed: [], gone: [url] });
      return found;
    });

  async function tellTheSame(one: string, other: string): Promise<boolean> {
    const [first, second] = await files.read([one, other], store.times.periods());
    return first !== undefined && JSON.stringify(first) === JSON.stringify(second);
  }

  /**
   * Writes a file, or deletes it where there is no text. The store has what the server has then. False when somebody else was
   * faster, and the event is not as it should be.
   */
  const write = (desk: Desk, place: Place, ics: string | null): Promise<boolean> =>
    desk.session.alone(place.calendar, place.url, () => writeAlone(desk, place, ics));

  async function writeAlone(desk: Desk, place: Place, ics: string | null): Promise<boolean> {
    const { session, source } = desk;
    const { calendar, url, etag } = place;
    if (calendar.isReadOnly) throw onlyRead();
    if (desk.isTooLate) throw timedOut('the calendar server');
    desk.isSent = true;
    let isDone = false;
    let failure: unknown;
    try {
      isDone = await (ics === null ? source.remove(url, etag!) : source.write(url, ics, etag));
    } catch (error) {
      // Whoever looks at the calendar sees that its server is away.
      if (isUnheard(error)) session.look();
      if (isUnheard(error) || !isLostAnswer(error)) throw error;
      failure = error;
    }
    let found: ServedObject | null;
    try {
      found = await refresh(desk, place);
    } catch {
      if (failure) throw unsure();
      if (!isDone) throw changedElsewhere();
      // Without its version it is read again by the next look.
      const written = ics === null ? { changed: [], gone: [url] } : { changed: [{ url, etag: '', ics }], gone: [] };
      await keeper.take(calendar, written).catch(() => (desk.isOnlyThere = true));
      session.look();
      return true;
    }
    // Nothing has arrived, unless a server that was silent is still at it.
    if (failure && (found?.etag ?? null) === etag) throw isTimeout(failure) ? unsure() : failure;
    if (ics === null) return found === null;
    if (!found) throw gone();
    return isDone || tellTheSame(found.ics, ics);
  }

  const rowOf = (accountId: string, eventId: string): CalendarEventWire | undefined => {
    const kept = store.find(accountId, eventId);
    return kept && store.rowOf(kept, now());
  };

  /** Null for what is saved, but not here: on a full disk, or because the account was removed meanwhile. */
  const writtenRow = ({ session, isOnlyThere }: Desk, eventId: string): CalendarEventWire | null =>
    (isOnlyThere ? null : rowOf(session.accountId, eventId)) ?? null;

  /** Without anybody who calls it, its guests are called by the owner of the calendar, as its server knows them. */
  function called(event: CalendarEventWire, accountId: string): CalendarEventWire {
    const { account, place } = store.accounts.get(accountId) ?? {};
    const own = account?.email?.toLowerCase() ?? null;
    const addresses = place?.addresses ?? [];
    const usual = own !== null && addresses.includes(own) ? own : (addresses[0] ?? own);
    return { ...event, organizer_email: event.organizer_email ?? usual };
  }

  async function update(desk: Desk, eventId: string, wanted: CalendarEventWire): Promise<CalendarEventWire | null> {
    const { accountId } = desk.session;
    let seen: CalendarEventWire | undefined;
    for (let tries = 1; ; tries++) {
      const kept = store.find(accountId, eventId);
      if (!kept) throw gone();
      const newest = rowOf(accountId, eventId);
      if (!newest) throw gone();
      if (!seen) await requireVersion(desk, kept, wanted.etag);
      // Whether guests are invited depends on who calls it, and the user was told by that.
      const isCalledBy = [wanted, newest].map(({ organizer_email }) => organizer_email?.toLowerCase());
      if (isCalledBy.every(Boolean) && isCalledBy[0] !== isCalledBy[1]) throw changedElsewhere();
      const isWholeSeries = kept.isSeries && !kept.recurrence;
      const after = seen || isWholeSeries ? await files.answerAgain(seen ?? newest, wanted, newest) : wanted;
      if (!after) throw isWholeSeries ? onlySingly() : changedElsewhere();
      seen ??= newest;
      const text = await textOf(desk, kept);
      // A meeting may go to where nobody has looked yet, and is to be found there.
      const { startMs } = timeIn(after);
      await keeper.cover({ fromMs: startMs, untilMs: startMs + 1 });
      const ics = await files.change(text, kept.recurrence, newest, called(after, accountId));
      if (ics === text) return newest;
      if (await write(desk, kept, ics)) return writtenRow(desk, eventId);
      if (tries > MOST_NEWER) throw changedElsewhere();
    }
  }

  /** That of the version which is kept here. */
  async function textOf(desk: Desk, kept: KeptEvent): Promise<string> {
    if (kept.ics) return kept.ics;
    const found = await refresh(desk, kept);
    if (!found) throw gone();
    if (found.etag !== kept.etag) throw changedElsewhere();
    return found.ics;
  }

  /** Whoever names no version means the latest. */
  async function requireVersion(desk: Desk, place: Place, etag: string | null): Promise<void> {
    if (place.etag && (etag === null || etag === place.etag)) return;
    await refresh(desk, place).catch(() => {});
    throw changedElsewhere();
  }

  /** Whoever deletes several meetings of a series in a row has seen the version before the first deletion. */
  function hasOnlyLostOthers({ url, etag }: Place, seen: string | null): boolean {
    let version = seen ?? undefined;
    while (version !== undefined && version !== etag) version = madeOf.get(`${version} ${url}`);
    return version !== undefined;
  }

  /** Where a new event is written. A second try goes where the first one went. */
  function placeOfNew(accountId: string, eventId: string, begunAt: string | undefined): Place {
    const calendars = store.calendarsOf(accountId).filter(({ isReadOnly }) => !isReadOnly);
    const begunIn = calendars.find(({ url }) => begunAt?.startsWith(url));
    const calendar = begunIn ?? calendars.find(({ isDefault }) => isDefault) ?? calendars[0];
    if (!calendar) throw new ServerFailure('refused', 'refused: no calendar of this account takes new events');
    const url = begunIn ? begunAt! : calendar.url + fileName(eventId);
    return { calendar, url, etag: null };
  }

  /** Once somebody has heard that it is saved, it is an event like any other, and no second try may write over it. */
  async function create(desk: Desk, event: CalendarEventWire): Promise<CalendarEventWire | null> {
    const row = await createOnce(desk, event);
    if (!desk.isTooLate && row) store.forgetNewEvent(desk.session.accountId, event.event_id);
    return row;
  }

  async function createOnce(desk: Desk, event: CalendarEventWire): Promise<CalendarEventWire | null> {
    const { accountId } = desk.session;
    const { event_id: eventId } = event;
    const begunAt = store.newEventUrl(accountId, eventId);
    const isTaken = begunAt === undefined && store.find(accountId, eventId) !== undefined;
    if (isTaken || !isEventId(eventId)) throw otherEvent();
    const place = placeOfNew(accountId, eventId, begunAt);
    store.noteNewEvent(accountId, eventId, place.url, now());
    const bringUpToDate = () => update(desk, eventId, { ...event, etag: null });
    if (begunAt !== undefined) {
      const found = await refresh(desk, place).catch(() => {
        throw unsure();
      });
      if (found) return bringUpToDate();
    }
    const isWritten = await write(desk, place, await files.create(called(event, accountId))).catch((error: unknown) => {
      if (begunAt === undefined && isUnheard(error)) store.forgetNewEvent(accountId, eventId);
      throw error;
    });
    if (isWritten) return writtenRow(desk, eventId);
    // An earlier try has arrived only now.
    if (begunAt !== undefined) return bringUpToDate();
    throw otherEvent();
  }

  return {
    create: (session: CalendarSession, event: CalendarEventWire) =>
      change(session, event.event_id, (desk) => create(desk, event)),

    update: (session: CalendarSession, eventId: string, wanted: CalendarEventWire) =>
      change(session, eventId, (desk) => update(desk, eventId, wanted)),

    remove: (session: CalendarSession, eventId: string, etag: string | null) =>
      change(session, eventId, async (desk) => {
        const kept = store.find(session.accountId, eventId);
        if (!kept) throw gone();
        if (!hasOnlyLostOthers(kept, etag)) await requireVersion(desk, kept, etag);
        const ics = await files.without(await textOf(desk, kept), kept.recurrence);
        if (!(await write(desk, kept, ics))) throw changedElsewhere();
        const left = ics && store.find(session.accountId, kept.eventId);
        if (left && (await tellTheSame(left.ics, ics))) madeOf.set(`${kept.etag} ${kept.url}`, left.etag);
      }),
  };
}
