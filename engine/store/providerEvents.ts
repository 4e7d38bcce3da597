/**
 * Takes over the events that a provider's interface tells, each meeting of a series by itself. They lie beside those of other
 * calendars, under the id of the mail account, and nobody can change them from here.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { sha256Hex } from '../system/digest.ts';
import { inSlices } from './accountMail.ts';
import { removeGivenUp } from './calendars.ts';
import { createCalendarTimes, packTimes } from './calendarTimes.ts';
import type { ProviderEvent } from './calendarTypes.ts';
import type { KeyedDatabase } from './open.ts';
import { createSql } from './statements.ts';

interface Known {
  event_row: number;
  event_id: string;
  etag: string;
}

const OF_PROVIDER = `account_id = ? AND url = ''`;

/**
 * From now on the account has these events, and of the earlier ones only those that `stays` names. Step by step, each with
 * whether it has changed anything; others may write between two of them.
 */
export async function* saveProviderEvents(
  db: KeyedDatabase,
  accountId: string,
  events: Iterable<ProviderEvent>,
  stays: (eventId: string) => boolean = () => false,
): AsyncGenerator<boolean> {
  const sql = createSql(db);
  const times = createCalendarTimes(sql);
  sql(`INSERT OR IGNORE INTO calendar (account_id, url, is_default, is_read_only) VALUES (?, '', 0, 1)`).run(accountId);
  const calendarId = sql(`SELECT calendar_id FROM calendar WHERE ${OF_PROVIDER}`).pluck().get(accountId) as number;
  const rows = sql('SELECT event_row, event_id, etag FROM calendar_event WHERE calendar_id = ?').all(calendarId);
  const known = new Map((rows as Known[]).map((row) => [row.event_id, row]));

  function take({ eventId, content, startMs, endMs }: ProviderEvent): boolean {
    const contents = JSON.stringify([content]);
    const etag = sha256Hex(`${startMs} ${endMs} ${contents}`).slice(0, 32);
    if (known.get(eventId)?.etag === etag) return false;
    const eventRow = sql(
      `INSERT INTO calendar_event (calendar_id, event_id, url, etag, is_series, contents_json, ics)
       VALUES (?, ?, ?, ?, 0, ?, '')
       ON CONFLICT DO UPDATE SET etag = excluded.etag, contents_json = excluded.contents_json RETURNING event_row`,
    )
      .pluck()
      .get(calendarId, eventId, eventId, etag, contents) as number;
    times.replace(eventRow, packTimes([{ content: 0, recurrence: '', startMs, endMs }]));
    return true;
  }

  function forget({ event_row }: Known): boolean {
    times.remove(event_row);
    return sql('DELETE FROM calendar_event WHERE event_row = ?').run(event_row).changes > 0;
  }

  const given = new Map([...events].map((event) => [event.eventId, event]));
  const steps = [...given.values()].map((event) => () => take(event));
  for (const [id, row] of known) if (!given.has(id) && !stays(id)) steps.push(() => forget(row));
  let hasChanged = false;
  const slices = inSlices(db, () => {
    hasChanged = steps.pop()?.() || hasChanged;
    return steps.length > 0;
  });
  for (const _ of slices) {
    yield hasChanged;
    hasChanged = false;
    await nextTurn();
  }
  yield hasChanged;
}

/** Whether the account's user has allowed it, as far as was known at last. */
export const hasProviderEvents = (db: KeyedDatabase, accountId: string): boolean =>
  db.prepare(`SELECT 1 FROM calendar WHERE ${OF_PROVIDER}`).get(accountId) !== undefined;

/** The accounts of which that is true. */
export const accountsWithProviderEvents = (db: KeyedDatabase): string[] =>
  db.prepare(`SELECT account_id FROM calendar WHERE account_id IS NOT NULL AND url = ''`).pluck().all() as string[];

/** The account is gone, or its user allows it no more. Answers whether there was anything. */
export async function forgetProviderEvents(db: KeyedDatabase, accountId: string): Promise<boolean> {
  const isKnown = db.prepare(`UPDATE calendar SET account_id = NULL WHERE ${OF_PROVIDER}`).run(accountId).changes > 0;
  for (const _ of removeGivenUp(db)) await nextTurn();
  return isKnown;
}
