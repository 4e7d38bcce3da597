/** Lists the files that came with mail, whatever mailbox it lies in, the newest first and a page at a time. */
import type { AttachmentIndexItem } from '../../src/engine/events.ts';
import { roleOfFolderKey, type AttachmentRef, type EmailAddress } from '../../src/engine/mail.ts';
import { isReferenced, referencedContentIds } from '../../src/shared/contentIds.ts';
import { inSlices } from './accountMail.ts';
import type { KeyedDatabase } from './open.ts';
import type { Sql } from './statements.ts';

const THREADS_AT_ONCE = 20;

export interface AttachmentFilter {
  accountId: string | null;
  folder: string | null;
}

export interface AttachmentPage {
  items: AttachmentIndexItem[];
  nextCursor: string | null;
}

/** The last file of a page. What arrives or goes in between leaves its place in the order as it is. */
type Place = [dateMs: number, messageId: string, fileAt: number];

const BEGINNING: Place = [Number.MAX_SAFE_INTEGER, '', -1];

const toCursor = (place: Place) => Buffer.from(JSON.stringify(place)).toString('base64url');

function toPlace(cursor: string): Place | undefined {
  try {
    const [dateMs, messageId, fileAt, ...rest] = JSON.parse(Buffer.from(cursor, 'base64url').toString()) as unknown[];
    const isPlace = Number.isSafeInteger(dateMs) && typeof messageId === 'string' && Number.isSafeInteger(fileAt);
    return isPlace && rest.length === 0 ? [dateMs as number, messageId, fileAt as number] : undefined;
  } catch {
    return undefined;
  }
}

interface FilesRow {
  message_id: string;
  thread_id: string;
  account_id: string;
  date_ms: number;
  subject: string | null;
  from_json: string;
  attach_json: string;
}

/** As `message.labels_json` holds a folder. No name of another folder can contain these very characters. */
export const labelOf = (folder: string): string => JSON.stringify(roleOfFolderKey(folder));

/** Without a folder it leaves out what All Mail leaves out. Nothing, when the cursor is not one of ours. */
export function attachmentPage(
  sql: Sql,
  { accountId, folder }: AttachmentFilter,
  limit: number,
  cursor: string | null,
): AttachmentPage | undefined {
  const place = cursor === null ? BEGINNING : toPlace(cursor);
  if (!place) return undefined;
  const [dateMs, messageId, fileAt] = place;
  const inFolder =
    folder === null || folder === 'all'
      ? `labels_json NOT IN ('["trash"]', '["spam"]', '["spam","trash"]')`
      : 'instr(labels_json, @label) > 0';
  const rows = sql(
    `SELECT message_id, thread_id, account_id, date_ms, subject, from_json, attach_json FROM message
     WHERE message_id IN (
       SELECT message_id FROM message_with_files WHERE (date_ms, message_id) <= (@dateMs, @messageId)
         ${accountId === null ? '' : 'AND account_id = @accountId'} AND ${inFolder}
       ORDER BY date_ms DESC, message_id DESC LIMIT @count)
     ORDER BY date_ms DESC, message_id DESC`,
  ).all({
    dateMs,
    messageId,
    // All files of the first message may stand on the page before, and one message more tells that there is a next page.
    count: limit + 2,
    ...(accountId !== null && { accountId }),
    ...(inFolder.includes('@label') && { label: labelOf(folder!) }),
  }) as FilesRow[];

  const found = rows.flatMap((row) => {
    const files = JSON.parse(row.attach_json) as AttachmentRef[];
    const from = JSON.parse(row.from_json) as EmailAddress;
    const start = row.message_id === messageId ? fileAt + 1 : 0;
    return files.slice(start).map((file, at) => ({
      place: [row.date_ms, row.message_id, start + at] satisfies Place,
      item: {
        account_id: row.account_id,
        thread_id: row.thread_id,
        message_id: row.message_id,
        attachment_id: file.attachment_id,
        filename: file.filename,
        mime_type: file.mime_type,
        size_bytes: file.size_bytes,
        subject: row.subject,
        from_email: from.email,
        from_name: from.display_name,
        date_ms: row.date_ms,
      },
    }));
  });
  const page = found.slice(0, limit);
  return {
    items: page.map(({ item }) => item),
    nextCursor: found.length > limit ? toCursor(page.at(-1)!.place) : null,
  };
}

interface InlineRow {
  row_id: number;
  thread_id: string;
  body_html: string | null;
  attach_json: string;
  inline_attach_json: string;
}

/** An earlier version took each part with a Content-ID for a picture in the text. */
function takeUnshown(sql: Sql, after: number, upTo: number): void {
  const rows = sql(
    `SELECT message.row_id, thread_id, body_html, attach_json, inline_attach_json
     FROM thread CROSS JOIN message USING (thread_id)
     WHERE thread.row_id > ? AND thread.row_id <= ? AND inline_attach_json <> '[]'`,
  ).all(after, upTo) as InlineRow[];
  for (const row of rows) {
    const shownIds = referencedContentIds(row.body_html);
    const parts = JSON.parse(row.inline_attach_json) as AttachmentRef[];
    const shown = parts.filter(({ content_id }) => isReferenced(content_id, shownIds));
    if (shown.length === parts.length) continue;
    const files = [
      ...(JSON.parse(row.attach_json) as AttachmentRef[]),
      ...parts.filter((part) => !shown.includes(part)),
    ];
    sql('UPDATE message SET attach_json = ?, inline_attach_json = ? WHERE row_id = ?').run(
      JSON.stringify(files),
      JSON.stringify(shown),
      row.row_id,
    );
    sql('UPDATE thread SET has_attachment = 1 WHERE thread_id = ?').run(row.thread_id);
  }
}

/**
 * Lists the files of mail that an earlier version has stored, from the newest conversation back: where two are joined in
 * between, the older one takes the messages, so that none is passed over.
 */
export const listEarlierFiles = (db: KeyedDatabase, sql: Sql): Generator<void> =>
  inSlices(db, () => {
    const upTo = sql('SELECT thread_row FROM unlisted_files').pluck().get() as number | undefined;
    if (upTo === undefined) return false;
    const after = upTo - THREADS_AT_ONCE;
    takeUnshown(sql, after, upTo);
    sql(
      `INSERT OR IGNORE INTO message_with_files SELECT date_ms, message_id, message.account_id, message.labels_json
       FROM thread CROSS JOIN message USING (thread_id)
       WHERE thread.row_id > ? AND thread.row_id <= ? AND has_attachment = 1 AND attach_json <> '[]'`,
    ).run(after, upTo);
    if (after > 0) sql('UPDATE unlisted_files SET thread_row = ?').run(after);
    else sql('DELETE FROM unlisted_files').run();
    return after > 0;
  });
