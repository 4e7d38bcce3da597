/**
 * The columns that are read from the engine's store, and how its rows become records. Everything that was stored as
 * JSON is checked here, and a row that is not as it should be fails the whole read.
 */
import * as z from 'zod';
import { isOneOf } from '../../../bridge/values.ts';
import {
  WELL_KNOWN_ROLES,
  type AttachmentRef,
  type EmailAddress,
  type FolderRole,
  type MessageImportance,
  type MessageModel,
  type ThreadHeader,
} from '../../engine/mail.ts';
import type { ThreadRefs } from '../readerPort.ts';
import { FILING_STATES, type SendSubmissionRecord } from '../sendJournal.ts';

/**
 * These names go into the SQL as they stand and come back as the properties of a row. A column
 * renamed here must be renamed in ThreadRow and inflateThread too.
 */
export const THREAD_COLUMNS = [
  'thread_id',
  'account_id',
  'subject',
  'snippet',
  'participants_json',
  'message_count',
  'unread_count',
  'has_attachment',
  'labels_json',
  'primary_folder',
  'last_message_at_ms',
  'importance',
] as const;

/** True for a conversation `t` with a starred message. */
export const STARRED_PREDICATE = `EXISTS (
  SELECT 1 FROM message sm WHERE sm.thread_id = t.thread_id AND sm.account_id = t.account_id AND sm.is_starred = 1)`;

/**
 * SQLite gives 1 or 0 for EXISTS, and inflateThread takes only 1 as starred.
 */
export const threadStarredSelect = `${STARRED_PREDICATE} AS starred`;

/** What every read of conversations selects, from `thread t`. */
export const THREAD_SELECT = `${THREAD_COLUMNS.map((column) => `t.${column}`).join(', ')}, ${threadStarredSelect}`;

/**
 * Leaves out both bodies and `list_unsubscribe`. Those are optional in MessageRow, and
 * inflateMessage makes null of them when they were not selected.
 */
export const MESSAGE_HEADER_COLUMNS = [
  'message_id',
  'thread_id',
  'account_id',
  'subject',
  'from_json',
  'to_json',
  'cc_json',
  'bcc_json',
  'reply_to_json',
  'date_ms',
  'inline_attach_json',
  'attach_json',
  'in_reply_to',
  'message_id_header',
  'labels_json',
  'is_read',
  'is_starred',
  'importance',
  'list_unsubscribe_post',
  'authentication_results',
  'list_id',
  'body_rev',
] as const;
/**
 * MessageRefRow is derived from this list, so a column added here must be one that MessageRow has.
 */
export const MESSAGE_REF_COLUMNS = [
  'thread_id',
  'message_id',
  'date_ms',
  'is_read',
  'is_starred',
  'labels_json',
] as const;
export const LIST_UNSUBSCRIBE_COLUMN = 'list_unsubscribe';

export const SEND_SUBMISSION_COLUMNS = [
  'draft_id',
  'account_id',
  'message_id_header',
  'submitted_at_ms',
  'filing_state',
  'sent_append_ref',
  'retained_blob_ref',
] as const;

/**
 * A row as SQLite returns it: flags are numbers, times are milliseconds since 1970, and the
 * `_json` columns are text that has not been checked yet.
 */
export interface ThreadRow {
  thread_id: string;
  account_id: string;
  subject: string | null;
  snippet: string | null;
  participants_json: string;
  message_count: number;
  unread_count: number;
  has_attachment: number;
  labels_json: string;
  last_message_at_ms: number;
  importance: string;
  starred?: number;
  wakes_at?: string | null;
}

export interface MessageRow {
  message_id: string;
  thread_id: string;
  account_id: string;
  subject: string | null;
  from_json: string;
  to_json: string;
  cc_json: string;
  bcc_json: string;
  reply_to_json: string | null;
  date_ms: number;
  body_html?: string | null;
  body_text?: string | null;
  inline_attach_json: string;
  attach_json: string;
  in_reply_to: string | null;
  message_id_header: string | null;
  labels_json: string;
  is_read: number;
  is_starred: number;
  importance: string;
  list_unsubscribe?: string | null;
  list_unsubscribe_post: string | null;
  authentication_results: string | null;
  list_id: string | null;
  body_rev: 0 | 1 | null;
}

/**
 * Follows the column list by itself, so inflateMessageRef cannot use a column that is not selected
 * without failing to compile.
 */
export type MessageRefRow = Pick<MessageRow, (typeof MESSAGE_REF_COLUMNS)[number]>;

export interface SendSubmissionRow {
  draft_id: string;
  account_id: string;
  message_id_header: string;
  submitted_at_ms: number;
  /**
   * Left unknown so that nobody can use it before inflateSendSubmission has compared it with the
   * known states.
   */
  filing_state: unknown;
  sent_append_ref: string | null;
  retained_blob_ref: string | null;
}

export const emailAddressSchema: z.ZodType<EmailAddress> = z.object({
  display_name: z.string().nullable(),
  email: z.string(),
});
/**
 * A well-known role is a bare string such as "inbox". Any other folder is an object, such as {
 * custom: 'Work' }.
 */
export const folderRoleSchema: z.ZodType<FolderRole> = z.union([
  z.enum(WELL_KNOWN_ROLES),
  z.object({ custom: z.string() }),
]);
export const importanceSchema: z.ZodType<MessageImportance> = z.enum(['high', 'normal', 'low']);
export const attachmentRefSchema: z.ZodType<AttachmentRef> = z.object({
  attachment_id: z.string(),
  filename: z.string(),
  mime_type: z.string(),
  size_bytes: z.number(),
  content_id: z.string().nullable(),
});

/**
 * The schema decides what is valid and drops unknown fields. Nearly everything is plainly right already, and seeing
 * that takes a tenth of the time.
 */
export interface Validator<Value> {
  schema: z.ZodType<Value>;
  /**
   * May say no to a valid value, which then merely takes the slower way through the schema. It
   * must not say yes to one that the schema would refuse or change, because parseJson returns such
   * a value without asking the schema.
   */
  isPlain(value: unknown): value is Value;
}

const roles: ReadonlySet<unknown> = new Set(WELL_KNOWN_ROLES);
/**
 * The exact count is what finds unknown fields. An address with a third field is not plain, so it
 * goes to the schema, which drops that field.
 */
const hasFields = (value: unknown, count: number): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && Object.keys(value).length === count;

const address: Validator<EmailAddress> = {
  schema: emailAddressSchema,
  isPlain: (value): value is EmailAddress =>
    hasFields(value, 2) &&
    typeof value['email'] === 'string' &&
    (typeof value['display_name'] === 'string' || value['display_name'] === null),
};
const role: Validator<FolderRole> = {
  schema: folderRoleSchema,
  isPlain: (value): value is FolderRole =>
    roles.has(value) || (hasFields(value, 1) && typeof value['custom'] === 'string'),
};
const attachment: Validator<AttachmentRef> = {
  schema: attachmentRefSchema,
  // `Number.isFinite` converts nothing, so a size stored as the text "12" is not plain. Neither is
  // 1e999, which JSON.parse turns into Infinity.
  isPlain: (value): value is AttachmentRef =>
    hasFields(value, 5) &&
    [value['attachment_id'], value['filename'], value['mime_type']].every((text) => typeof text === 'string') &&
    Number.isFinite(value['size_bytes']) &&
    (typeof value['content_id'] === 'string' || value['content_id'] === null),
};

/**
 * An empty list is plain. A single entry that is not plain sends the whole list through the
 * schema.
 */
const listOf = <Value>({ schema, isPlain }: Validator<Value>): Validator<Value[]> => ({
  schema: z.array(schema),
  isPlain: (value): value is Value[] => Array.isArray(value) && value.every(isPlain),
});
const addressList = listOf(address);
const roleList = listOf(role);
const attachmentList = listOf(attachment);

/**
 * `where` names the table and column for the error message, as the text alone would not tell where
 * it came from.
 */
export function parseJson<Value>({ schema, isPlain }: Validator<Value>, text: string, where: string): Value {
  let parsed: unknown;
  try {
    parsed = JSON.parse(text);
  } catch (error) {
    throw new Error(`rowTypes: invalid JSON in ${where}: ${(error as Error).message}`, { cause: error });
  }
  // The usual way out: the parsed value itself is returned, not a copy made by the schema.
  if (isPlain(parsed)) return parsed;
  const result = schema.safeParse(parsed);
  if (!result.success) throw new Error(`rowTypes: schema mismatch in ${where}: ${z.prettifyError(result.error)}`);
  return result.data;
}

const DAY_MS = 86_400_000;
/**
 * Sixty entries do for minutes and seconds, and for hours as well, which stop at 23.
 */
const TWO_DIGITS = Array.from({ length: 60 }, (_, number) => String(number).padStart(2, '0'));
/**
 * NaN equals nothing, so the first call is sure to work out its day. This and the text below
 * belong together and are shared by all callers.
 */
let lastDay = Number.NaN;
let lastDayText = '';

/** As `toISOString`, which took a fifth of the time of a list. Neighbours in a list mostly share their day. */
export function isoTime(epochMs: number): string {
  // Rounds down, also before 1970: -1 falls on day -1 and leaves 86399999 ms, which is
  // 23:59:59.999. Cutting towards zero would leave a negative time of day.
  const day = Math.floor(epochMs / DAY_MS);
  if (day !== lastDay) {
    // Cuts 13 characters and keeps the date with its "T". An invalid time throws here, before
    // either remembered value has changed.
    lastDayText = new Date(epochMs).toISOString().slice(0, -'00:00:00.000Z'.length);
    lastDay = day;
  }
  const ms = Math.floor(epochMs - day * DAY_MS);
  // For 90061001 the day is 1 and 3661001 ms remain: 1 hour, 61 % 60 = 1 minute, 3661 % 60 = 1
  // second and 1 ms. The result is 1970-01-02T01:01:01.001Z.
  const [hours, minutes, seconds] = [
    Math.floor(ms / 3_600_000),
    Math.floor(ms / 60_000) % 60,
    Math.floor(ms / 1000) % 60,
  ];
  const clock = `${TWO_DIGITS[hours]}:${TWO_DIGITS[minutes]}:${TWO_DIGITS[seconds]}`;
  return `${lastDayText}${clock}.${String(ms % 1000).padStart(3, '0')}Z`;
}

/**
 * Throws on a bad importance or bad JSON, so one such row fails the list it is in. `wakes_at` is
 * left out, rather than set to null, when the row has none.
 */
export function inflateThread(row: ThreadRow): ThreadHeader {
  const importance = importanceSchema.parse(row.importance);
  return {
    thread_id: row.thread_id,
    account_id: row.account_id,
    subject: row.subject,
    snippet: row.snippet,
    participants: parseJson(addressList, row.participants_json, 'thread.participants_json'),
    message_count: row.message_count,
    unread_count: row.unread_count,
    has_attachment: row.has_attachment !== 0,
    labels: parseJson(roleList, row.labels_json, 'thread.labels_json'),
    last_message_at: isoTime(row.last_message_at_ms),
    importance,
    starred: row.starred === 1,
    ...(row.wakes_at && { wakes_at: row.wakes_at }),
  };
}

/**
 * A body that was not selected looks the same as one that is null in the store: both become null.
 * `reply_to_json` may be null, but the other JSON columns must hold valid text. A null `body_rev`
 * becomes 0.
 */
export function inflateMessage(row: MessageRow): MessageModel {
  return {
    message_id: row.message_id,
    thread_id: row.thread_id,
    account_id: row.account_id,
    subject: row.subject,
    from: parseJson(address, row.from_json, 'message.from_json'),
    to: parseJson(addressList, row.to_json, 'message.to_json'),
    cc: parseJson(addressList, row.cc_json, 'message.cc_json'),
    bcc: parseJson(addressList, row.bcc_json, 'message.bcc_json'),
    reply_to: row.reply_to_json === null ? null : parseJson(address, row.reply_to_json, 'message.reply_to_json'),
    date: isoTime(row.date_ms),
    body_html: row.body_html ?? null,
    body_text: row.body_text ?? null,
    inline_attachments: parseJson(attachmentList, row.inline_attach_json, 'message.inline_attach_json'),
    attachments: parseJson(attachmentList, row.attach_json, 'message.attach_json'),
    in_reply_to: row.in_reply_to,
    message_id_header: row.message_id_header,
    list_unsubscribe: row.list_unsubscribe ?? null,
    labels: parseJson(roleList, row.labels_json, 'message.labels_json'),
    is_read: row.is_read !== 0,
    is_starred: row.is_starred !== 0,
    importance: importanceSchema.parse(row.importance),
    list_unsubscribe_post: row.list_unsubscribe_post,
    authentication_results: row.authentication_results,
    list_id: row.list_id,
    body_rev: row.body_rev ?? 0,
  };
}

/**
 * Turns the flag round: `is_read` 0 means unread. Labels are checked as strictly as in a whole
 * message.
 */
export const inflateMessageRef = (row: MessageRefRow): ThreadRefs['messages'][number] => ({
  messageId: row.message_id,
  unread: row.is_read === 0,
  starred: row.is_starred !== 0,
  labels: parseJson(roleList, row.labels_json, 'message.labels_json'),
  date: isoTime(row.date_ms),
});

/**
 * Of all the columns only the state is checked at run time; the rest is passed on as the row has
 * it, with the time written as ISO text.
 */
export function inflateSendSubmission(row: SendSubmissionRow): SendSubmissionRecord {
  const { filing_state: state } = row;
  if (!isOneOf(FILING_STATES, state)) {
    // JSON.stringify puts quotes around a text, so a stored state of lost shows as "lost" and can
    // be told from null or a number.
    throw new Error(
      `rowTypes: unknown send_submission.filing_state ${JSON.stringify(state)} for draft ${row.draft_id}`,
    );
  }
  return {
    draft_id: row.draft_id,
    account_id: row.account_id,
    message_id_header: row.message_id_header,
    submitted_at: isoTime(row.submitted_at_ms),
    filing_state: state,
    sent_append_ref: row.sent_append_ref,
    retained_blob_ref: row.retained_blob_ref,
  };
}
