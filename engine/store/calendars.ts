/** The only writer of calendars, with the file of each event and what rows tell of it. */
import { localTimeZone } from '../../src/engine/timeZone.ts';
import type { CalendarEventWire } from '../../src/engine/calendar.ts';
import { sha256Hex } from '../system/digest.ts';
import { inSlices } from './accountMail.ts';
import { createCalendarAccounts } from './calendarAccounts.ts';
import { createCalendarTimes, type EventTime, type StretchTimes } from './calendarTimes.ts';
import type { EventContent, Occurrence, ServedCalendar, ServedObject, EventFile } from './calendarTypes.ts';
import type { KeyedDatabase } from './open.ts';
import { createSameCalendars } from './sameCalendars.ts';
import { createSql } from './statements.ts';

export interface KeptCalendar extends ServedCalendar {
  calendarId: number;
  accountId: string;
  /** Up to where its changes have been read. */
  since: string | null;
}

export interface ReadObject extends ServedObject {
  calendar: KeptCalendar;
  /** Undefined for one that nobody can read. It is not asked for again until it changes. */
  file: EventFile | undefined;
}

export interface KeptEvent extends ServedObject {
  /** Empty where it is long: its server has it. */
  ics: string;
  eventRow: number;
  eventId: string;
  isSeries: boolean;
  contents: EventContent[];
  calendar: KeptCalendar;
  /** Which meeting of the series was asked for; empty for all of it. */
  recurrence: string;
}

interface CalendarRow {
  calendar_id: number;
  account_id: string;
  url: string;
  is_default: number;
  is_read_only: number;
  mark: string | null;
  since: string | null;
}

interface EventRow {
  event_row: number;
  calendar_id: number;
  event_id: string;
  url: string;
  etag: string;
  is_series: number;
  contents_json: string;
  ics: string;
}

/** Pages send it back as it is, with the name of a meeting behind it. */
const PLAIN_ID = /^[\x21-\x7e]{1,180}$/;
const MEETING = /^(.+)#(\d{8}(?:T\d{6}Z)?)$/;
/** Whether a whole event can be called so. */
export const isEventId = (text: string): boolean => PLAIN_ID.test(text) && !MEETING.test(text);

/** Time enough to try again. */
const NEW_EVENT_MS = 30 * 86_400_000;

/** The engine answers nobody while more is written. It mostly has a large file in it. */
const MAX_KEPT_LENGTH = 1024 * 1024;
/** Of one answer. Its frame has room for four times as much. */
const MAX_TEXT_LENGTH = 16 * 1024 * 1024;

const READ_ONLY = { read_only: true } as const;

const toCalendar = (row: CalendarRow): KeptCalendar => ({
  calendarId: row.calendar_id,
  accountId: row.account_id,
  url: row.url,
  isDefault: row.is_default === 1,
  isReadOnly: row.is_read_only === 1,
  mark: row.mark,
  since: row.since,
});

/** What nobody has any more goes from the file, a little with each step. */
export function removeGivenUp(db: KeyedDatabase): Generator<void> {
  const sql = createSql(db);
  const times = createCalendarTimes(sql);
  return inSlices(db, () => {
    const calendarId = sql('SELECT calendar_id FROM calendar WHERE account_id IS NULL LIMIT 1').pluck().get();
    if (calendarId === undefined) return false;
    const event = sql('SELECT event_row FROM calendar_event WHERE calendar_id = ? LIMIT 1').pluck().get(calendarId);
    if (event === undefined) sql('DELETE FROM calendar WHERE calendar_id = ?').run(calendarId);
    else {
      times.remove(event as number);
      sql('DELETE FROM calendar_event WHERE event_row = ?').run(event);
    }
    return true;
  });
}

export type CalendarStore = ReturnType<typeof createCalendarStore>;

export function createCalendarStore(db: KeyedDatabase) {
  const sql = createSql(db);
  const times = createCalendarTimes(sql);
  const accounts = createCalendarAccounts(sql);
  const withoutCopies = createSameCalendars(sql);

  const allCalendars = () =>
    new Map(
      (sql('SELECT * FROM calendar WHERE account_id IS NOT NULL').all() as CalendarRow[]).map((row) => [
        row.calendar_id,
        toCalendar(row),
      ]),
    );

  const calendarsOf = (accountId: string) =>
    (sql('SELECT * FROM calendar WHERE account_id = ? ORDER BY calendar_id').all(accountId) as CalendarRow[]).map(
      toCalendar,
    );

  /** While something was read for it, the calendar may have been given up, and its number may be another's by now. */
  const isCurrent = ({ calendarId, accountId, url }: KeptCalendar): boolean =>
    sql('SELECT 1 FROM calendar WHERE calendar_id = ? AND account_id = ? AND url = ?').get(
      calendarId,
      accountId,
      url,
    ) !== undefined;

  /** In small steps, between which others have their turn. */
  function forEach<Item>(items: readonly Item[], work: (item: Item) => void): Generator<void> {
    const left = [...items].reverse();
    return inSlices(db, () => {
      const item = left.pop();
      if (item !== undefined) work(item);
      return left.length > 0;
    });
  }

  /** Others of the account may have the same, whatever the standard says. */
  function eventIdOf({ accountId }: KeptCalendar, url: string, uid: string, knownAs: string | undefined): string {
    const byPlace = sha256Hex(url).slice(0, 32);
    // Another event may have taken the place of the one that was there.
    if (knownAs !== undefined && [uid, byPlace].includes(knownAs)) return knownAs;
    const isTaken = sql(
      'SELECT 1 FROM calendar_event JOIN calendar USING (calendar_id) WHERE event_id = ? AND account_id = ?',
    );
    return isEventId(uid) && !isTaken.get(uid, accountId) ? uid : byPlace;
  }

  function save({ calendar, url, etag, ics, file }: ReadObject): void {
    if (!isCurrent(calendar)) return;
    // When a series takes place, or one without a zone, is read from it again.
    const isKept = file && (file.isSeries || file.zone !== null || ics.length <= MAX_KEPT_LENGTH);
    const known = sql('SELECT event_row, event_id FROM calendar_event WHERE calendar_id = ? AND url = ?').get(
      calendar.calendarId,
      url,
    ) as EventRow | undefined;
    const eventRow = sql(
      `INSERT OR REPLACE INTO calendar_event
         (event_row, calendar_id, event_id, url, etag, is_series, zone, contents_json, ics)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?) RETURNING event_row`,
    )
      .pluck()
      .get(
        known?.event_row ?? null,
        calendar.calendarId,
        eventIdOf(calendar, url, file?.uid ?? '', known?.event_id),
        url,
        etag,
        file?.isSeries ? 1 : 0,
        file?.zone ?? null,
        file?.contentsJson ?? '[]',
        isKept ? ics : '',
      ) as number;
    times.replace(eventRow, file?.times ?? []);
  }

  function remove(calendar: KeptCalendar, url: string): void {
    if (!isCurrent(calendar)) return;
    const eventRow = sql('DELETE FROM calendar_event WHERE calendar_id = ? AND url = ? RETURNING event_row')
      .pluck()
      .get(calendar.calendarId, url) as number | undefined;
    if (eventRow !== undefined) times.remove(eventRow);
  }

  const toWire = (
    { accountId, isReadOnly }: KeptCalendar,
    { event_id, etag }: Pick<EventRow, 'event_id' | 'etag'>,
    content: EventContent,
    { startMs, endMs, recurrence }: Occurrence,
  ): CalendarEventWire => ({
    ...content,
    event_id: recurrence ? `${event_id}#${recurrence}` : event_id,
    account_id: accountId,
    start: new Date(startMs).toISOString(),
    end: new Date(endMs).toISOString(),
    etag,
    ...(isReadOnly && READ_ONLY),
  });

  return {
    accounts,
    times,
    removeGivenUp: () => removeGivenUp(db),

    // ------------------------------------------------------------------------------------- calendars

    calendarsOf,

    /** They and their events are seen no more, and go from the file by and by. */
    giveUpCalendars(accountId: string): void {
      sql('UPDATE calendar SET account_id = NULL WHERE account_id = ?').run(accountId);
    },

    /** What the server lists now: the others are given up. */
    saveCalendars: db.transaction((accountId: string, served: ServedCalendar[]): KeptCalendar[] => {
      const urls = new Set(served.map(({ url }) => url));
      for (const { calendarId, url } of calendarsOf(accountId)) {
        if (!urls.has(url)) sql('UPDATE calendar SET account_id = NULL WHERE calendar_id = ?').run(calendarId);
      }
      for (const { url, isDefault, isReadOnly } of served) {
        sql(
          `INSERT INTO calendar (account_id, url, is_default, is_read_only) VALUES (?, ?, ?, ?)
           ON CONFLICT DO UPDATE SET is_default = excluded.is_default, is_read_only = excluded.is_read_only`,
        ).run(accountId, url, Number(isDefault), Number(isReadOnly));
      }
      return calendarsOf(accountId);
    }).immediate,

    /**
     * The next look asks for this file too. What is both written and deleted between two looks is no news to the server, and
     * neither is what was changed back.
     */
    askAgain({ calendarId }: KeptCalendar, url: string): void {
      sql(`UPDATE calendar SET mark = NULL, since = ifnull(since, '') || char(10) || ? WHERE calendar_id = ?`).run(
        url,
        calendarId,
      );
    },

    /** All that was told has been taken. What is to be asked for again since the reading began stays so. */
    finishReading({ calendarId, since: before }: KeptCalendar, mark: string | null, since: string | null): void {
      const kept = sql('SELECT since FROM calendar WHERE calendar_id = ?').pluck().get(calendarId) as string | null;
      const again = (kept ?? '').slice((before ?? '').length);
      sql('UPDATE calendar SET mark = ?, since = ? WHERE calendar_id = ?').run(
        again ? null : mark,
        again ? (since ?? '') + again : since,
        calendarId,
      );
    },

    // ---------------------------------------------------------------------------------------- events

    /** Where somebody has begun to write a new event from here. */
    newEventUrl: (accountId: string, eventId: string) =>
      sql('SELECT url FROM calendar_new_event WHERE account_id = ? AND event_id = ?')
        .pluck()
        .get(accountId, eventId) as string | undefined,

    noteNewEvent(accountId: string, eventId: string, url: string, nowMs: number): void {
      sql('DELETE FROM calendar_new_event WHERE begun_ms < ?').run(nowMs - NEW_EVENT_MS);
      sql('INSERT OR REPLACE INTO calendar_new_event (account_id, event_id, begun_ms, url) VALUES (?, ?, ?, ?)').run(
        accountId,
        eventId,
        nowMs,
        url,
      );
    },

    /** It has certainly not arrived. */
    forgetNewEvent(accountId: string, eventId: string): void {
      sql('DELETE FROM calendar_new_event WHERE account_id = ? AND event_id = ?').run(accountId, eventId);
    },

    versions: ({ calendarId }: KeptCalendar): Map<string, string> =>
      new Map(
        sql('SELECT url, etag FROM calendar_event WHERE calendar_id = ?').raw().all(calendarId) as [string, string][],
      ),

    save: (objects: readonly ReadObject[]) => forEach(objects, save),
    remove: (calendar: KeptCalendar, urls: readonly string[]) => forEach(urls, (url) => remove(calendar, url)),

    /** In the order of their rows. */
    seriesAfter: (eventRow: number, limit: number) =>
      sql(
        `SELECT event_row AS eventRow, ics FROM calendar_event
         WHERE is_series = 1 AND event_row > ? ORDER BY event_row LIMIT ?`,
      ).all(eventRow, limit) as { eventRow: number; ics: string }[],

    addTimes: (series: readonly { eventRow: number; times: StretchTimes[] }[]) =>
      forEach(series, ({ eventRow, times: more }) => times.add(eventRow, more)),

    /** Events that take place by the computer's clock, which was in another zone when they were read. */
    ofOtherZone(limit: number): (ServedObject & { calendar: KeptCalendar })[] {
      const calendars = allCalendars();
      const rows = sql(
        `SELECT calendar_id, calendar_event.url, etag, ics FROM calendar_event JOIN calendar USING (calendar_id)
         WHERE zone IS NOT NULL AND zone <> ? AND account_id IS NOT NULL LIMIT ?`,
      ).all(localTimeZone(), limit) as EventRow[];
      return rows.map(({ calendar_id, url, etag, ics }) => ({ url, etag, ics, calendar: calendars.get(calendar_id)! }));
    },

    /** By the id in a row, or by that of a whole series. */
    find(accountId: string, eventId: string): KeptEvent | undefined {
      const calendars = new Map(calendarsOf(accountId).map((calendar) => [calendar.calendarId, calendar]));
      const rowOf = (id: string) =>
        (sql('SELECT * FROM calendar_event WHERE event_id = ?').all(id) as EventRow[]).find((row) =>
          calendars.has(row.calendar_id),
        );
      const [, seriesId, recurrence = ''] = MEETING.exec(eventId) ?? [];
      const row = rowOf(eventId) ?? (seriesId && rowOf(seriesId));
      if (!row) return undefined;
      return {
        eventRow: row.event_row,
        eventId: row.event_id,
        isSeries: row.is_series === 1,
        url: row.url,
        etag: row.etag,
        ics: row.ics,
        contents: JSON.parse(row.contents_json) as EventContent[],
        calendar: calendars.get(row.calendar_id)!,
        recurrence: row.event_id === eventId ? '' : recurrence,
      };
    },

    /** Of a whole series it is the next meeting that is like most others. */
    rowOf({ eventRow, eventId, etag, contents, calendar, recurrence, isSeries }: KeptEvent, nowMs: number) {
      const all = times.of(eventRow);
      const usual = all.filter(({ content }) => content === 0);
      const time =
        isSeries && !recurrence
          ? (usual.find(({ endMs }) => endMs > nowMs) ?? usual.at(-1) ?? all.at(-1))
          : all.find((one) => one.recurrence === recurrence);
      return time && toWire(calendar, { event_id: eventId, etag }, contents[time.content]!, { ...time, recurrence });
    },

    /** Those that touch the period, the earliest first. Of all accounts, a calendar that two of them have is told once. */
    list(accountId: string | null, sinceMs: number | null, untilMs: number, limit: number): CalendarEventWire[] {
      const all = [...allCalendars().values()];
      const wanted =
        accountId === null ? withoutCopies(all, accounts.all) : all.filter((one) => one.accountId === accountId);
      const calendars = new Map(wanted.map((calendar) => [calendar.calendarId, calendar]));
      const events = new Map<number, { row: EventRow; contents: EventContent[] } | undefined>();
      const read = ({ eventRow }: EventTime) => {
        if (events.has(eventRow)) return events.get(eventRow);
        const row = sql(
          'SELECT event_id, calendar_id, etag, contents_json FROM calendar_event WHERE event_row = ?',
        ).get(eventRow) as EventRow;
        const event = calendars.has(row.calendar_id)
          ? { row, contents: JSON.parse(row.contents_json) as EventContent[] }
          : undefined;
        events.set(eventRow, event);
        return event;
      };
      const rows: CalendarEventWire[] = [];
      let textLength = 0;
      for (const time of times.touching(sinceMs, untilMs)) {
        const event = read(time);
        if (!event) continue;
        textLength += event.row.contents_json.length / event.contents.length;
        if (rows.length === limit || textLength > MAX_TEXT_LENGTH) break;
        rows.push(toWire(calendars.get(event.row.calendar_id)!, event.row, event.contents[time.content]!, time));
      }
      return rows;
    },
  };
}
