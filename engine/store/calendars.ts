/** The only writer of calendars. */
import { inSlices } from './accountMail.ts';
import { createCalendarTimes } from './calendarTimes.ts';
import type { KeyedDatabase } from './open.ts';
import { createSql } from './statements.ts';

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
