/** What lies on this computer alone, for whoever is about to erase it. */
import type { Database } from 'better-sqlite3-multiple-ciphers';
import type { EventOf, LetterName } from '../../src/engine/events.ts';
import { sha256Hex } from '../system/digest.ts';

/** `person` is signed in to the Tavren cloud. */
export function readOnlyHere(queue: Database, person = ''): Omit<EventOf<'only_here'>, 'event' | 'request_id'> {
  // `rows` goes into the SQL text as it stands, table name and condition together, so callers hand
  // in only fixed strings such as `change WHERE status = 'waiting'`. A count without GROUP BY
  // gives one row even over an empty table, which is why the `!` holds and nothing found reads as
  // 0.
  const count = (rows: string) => queue.prepare<[], number>(`SELECT count(*) FROM ${rows}`).pluck().get()!;
  return {
    imported_messages: count('imported'),
    imported_into_cloud: queue
      .prepare<[string], number>(
        'SELECT count(*) FROM imported JOIN cloud_mailbox USING (account_id) WHERE person_sha256 = ?',
      )
      .pluck()
      .get(sha256Hex(person))!,
    waiting_changes: count(`change WHERE status = 'waiting'`),
    drafts: queue
      .prepare<[], LetterName>(
        `SELECT account_id, draft_id FROM draft WHERE (sha256 IS NULL AND taken_ms IS NULL OR sha256 IS NOT uploaded_sha256)
           AND (account_id, draft_id) NOT IN (SELECT account_id, draft_id FROM submission)`,
      )
      .all(),
  };
}
