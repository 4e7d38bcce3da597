/** For tests: counts everything again and names each place where the store contradicts itself. */
import type { KeyedDatabase } from './open.ts';

/** Google's marks, each with the conversation that bears it. */
const MARKED = `SELECT thread_id, 'IMPORTANT' AS folder FROM google_message JOIN message ON message_row = row_id
    WHERE is_important AND EXISTS (SELECT 1 FROM json_each(labels_json) WHERE value NOT IN ('trash', 'spam'))
  UNION SELECT thread_id, tab FROM google_message JOIN message ON message_row = row_id
    WHERE tab IS NOT NULL AND labels_json LIKE '%"inbox"%'`;

/**
 * Each query looks for breaches of one rule, so it gives no row while that rule holds. Where
 * counts are checked, EXCEPT takes the stored rows away from the recounted ones: what is left was
 * counted wrong or is not stored at all. That works in one direction only, so a stored row that
 * nothing calls for needs a query of its own, as with 'a count of nothing'. Example: a folder with
 * two threads whose unread_count is 3 and 0 has total 2 and unread 1, since conversations are
 * summed and not letters; a stored unread of 3 would be reported.
 */
const CHECKS: Record<string, string> = {
  'a message without a copy': 'SELECT 1 FROM message WHERE row_id NOT IN (SELECT message_row FROM copy)',
  'a copy without its message': 'SELECT 1 FROM copy WHERE message_row NOT IN (SELECT row_id FROM message)',
  'flags that are not those of the copies': `SELECT row_id, is_read, is_starred FROM message
    EXCEPT SELECT message_row, min(is_read), max(is_starred) FROM copy GROUP BY message_row`,
  'facts of a message that has gone':
    'SELECT 1 FROM google_message WHERE message_row NOT IN (SELECT row_id FROM message)',
  'a notice without its message': 'SELECT 1 FROM bounce WHERE message_row NOT IN (SELECT row_id FROM message)',
  'a message without its thread': 'SELECT 1 FROM message WHERE thread_id NOT IN (SELECT thread_id FROM thread)',
  'wrong totals in a thread': `SELECT 1 FROM thread WHERE (message_count, unread_count, last_message_at_ms) <> (
    SELECT count(*), sum(NOT is_read), coalesce(
        max(date_ms) FILTER (WHERE labels_json LIKE '%"sent"%' OR NOT (is_draft OR labels_json LIKE '%"drafts"%')),
        max(date_ms))
      FROM message WHERE message.thread_id = thread.thread_id)`,
  'a membership without a message': `SELECT 1 FROM thread_label AS label WHERE NOT EXISTS (
    SELECT 1 FROM message, json_each(labels_json) AS role WHERE message.thread_id = label.thread_id
      AND folder = CASE role.type WHEN 'object' THEN role.value ->> 'custom' ELSE role.value END)
    AND (thread_id, folder) NOT IN (${MARKED})`,
  'a mark without its membership': `${MARKED} EXCEPT SELECT thread_id, folder FROM thread_label`,
  'a message without its membership': `SELECT 1 FROM message, json_each(labels_json) AS role
    WHERE NOT EXISTS (SELECT 1 FROM thread_label AS label WHERE label.thread_id = message.thread_id
      AND folder = CASE role.type WHEN 'object' THEN role.value ->> 'custom' ELSE role.value END)`,
  'a wrong count': `SELECT account_id, folder, count(*), sum(unread_count > 0)
      FROM thread_label JOIN thread USING (account_id, thread_id) GROUP BY 1, 2
    EXCEPT SELECT account_id, folder, total, unread FROM thread_counts`,
  'a wrong count of All Mail': `SELECT account_id, count(*), sum(unread_count > 0) FROM thread
      WHERE thread_id IN (SELECT thread_id FROM thread_label WHERE folder NOT IN ('trash', 'spam')) GROUP BY 1
    EXCEPT SELECT account_id, total, unread FROM thread_counts WHERE folder = 'view/all'`,
  'a wrong count of a tab': `SELECT tab.account_id, 'inbox/' || tab.folder, count(*), sum(unread_count > 0)
      FROM thread_label AS tab JOIN thread_label AS inbox USING (account_id, thread_id)
        JOIN thread USING (account_id, thread_id)
      WHERE tab.folder GLOB 'CATEGORY_*' AND inbox.folder = 'inbox' GROUP BY 1, 2
    EXCEPT SELECT account_id, folder, total, unread FROM thread_counts`,
  'a count of nothing': `SELECT account_id, replace(folder, 'inbox/', '') FROM thread_counts
      WHERE folder NOT IN ('view/all', 'inbox/CATEGORY_')
    EXCEPT SELECT account_id, folder FROM thread_label`,
  'files that are not listed as they are': `SELECT * FROM (
      SELECT date_ms, message_id, account_id, labels_json FROM message WHERE attach_json <> '[]'
      EXCEPT SELECT * FROM message_with_files)
    UNION ALL SELECT * FROM (SELECT * FROM message_with_files
      EXCEPT SELECT date_ms, message_id, account_id, labels_json FROM message WHERE attach_json <> '[]')`,
  'a thread that search does not know': `SELECT row_id FROM thread EXCEPT SELECT id FROM thread_search_docsize`,
  'a found thread that does not exist': `SELECT id FROM thread_search_docsize EXCEPT SELECT row_id FROM thread`,
};

/**
 * Gives the names of the broken rules in the order of CHECKS, with the damaged file last, and an
 * empty list for a store that agrees with itself. A test can compare the result with [] and read
 * from the failure which rule broke. Nothing is written, so it can be called between the steps of
 * a test.
 */
export function disagreements(db: KeyedDatabase): string[] {
  // One row proves a breach, so get() takes the first and leaves the rest. The comparison is with
  // undefined, which stands for no row; a row whose columns hold 0 or NULL is still an object and
  // counts as a breach.
  const found = Object.keys(CHECKS).filter((name) => db.prepare(CHECKS[name]!).get() !== undefined);
  // The queries compare what the tables say; this asks SQLite whether the file itself is well
  // formed. The 1 ends the search at the first fault, and `simple` gives the bare text instead of
  // a list of rows.
  return db.pragma('quick_check(1)', { simple: true }) === 'ok' ? found : [...found, 'a damaged file'];
}
