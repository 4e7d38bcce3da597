/** Finds stored messages by when they were written and by whom they name, whatever folder they lie in. */
import { domainToASCII } from 'node:url';
import type { EvidenceMessage } from '../../src/engine/evidence.ts';
import type { EmailAddress, FolderRole } from '../../src/engine/mail.ts';
import { sortableTime } from '../mime/parseMessage.ts';
import { digestOfHeader } from './conversations.ts';
import type { Sql } from './statements.ts';

/**
 * Has to stay in step with COLUMNS: the rows are cast to this type and not checked, so a column
 * left out there would be undefined here.
 */
interface Row {
  row_id: number;
  message_id: string;
  thread_id: string;
  account_id: string;
  message_id_header: string | null;
  subject: string | null;
  from_json: string;
  to_json: string;
  cc_json: string;
  bcc_json: string;
  date_ms: number;
  labels_json: string;
  is_draft: number;
  body_rev: number | null;
}

/**
 * Comes without its text, which may be long; rowId lets withText fetch that later for the few
 * messages that need it.
 */
export interface FoundMessage {
  rowId: number;
  message: Omit<EvidenceMessage, 'body_text'>;
  isDraft: boolean;
  hasText: boolean;
  /** Also one that the user is just moving away. */
  isInSent: boolean;
}

/**
 * messageId and dateMs belong to the notice itself, which is stored as a message of its own;
 * letterId comes from the bounce table.
 */
export interface BounceNotice {
  messageId: string;
  dateMs: number;
  letterId: string;
  recipients: string[];
}

const COLUMNS = `row_id, message_id, thread_id, account_id, message_id_header, subject, from_json, to_json, cc_json,
  bcc_json, date_ms, labels_json, is_draft, body_rev`;
/**
 * Both the LIMIT of a step and the measure by which `between` knows that it has reached the end,
 * so the two must remain the same number.
 */
const READ_AT_ONCE = 1000;
const MOST_TEXT_CHARS = 20_000;
const SECOND = 1000;

const readAddress = (text: string): [name: string, domain: string] => {
  const address = (/<([^<>]*)>/.exec(text)?.[1] ?? text).normalize('NFKC').trim().toLowerCase();
  const at = address.lastIndexOf('@');
  const domain = address.slice(at + 1);
  // domainToASCII gives an empty text for a domain it cannot read. The raw domain is kept then, or
  // all unreadable domains would equal each other.
  return [address.slice(0, Math.max(0, at)), domainToASCII(domain) || domain];
};

/** Whether an address is the wanted one, with any tag unless that names one; of a domain, whether it lies there. */
export function fitsAddress(wanted: string): (email: string) => boolean {
  const [name, domain] = readAddress(wanted);
  return (email) => {
    const [otherName, otherDomain] = readAddress(email);
    // The dot keeps the match to whole labels: 'work.example' takes in 'mail.work.example' but not
    // 'mywork.example'.
    if (name === '') return otherDomain === domain || otherDomain.endsWith(`.${domain}`);
    // The tag is cut from the other address only: 'ann' fits 'ann+shop', but 'ann+shop' does not
    // fit 'ann'. A plus at the very start is part of the name and stays.
    return otherDomain === domain && (otherName === name || otherName.replace(/(?<=.)\+.*/s, '') === name);
  };
}

export function createStoredEvidence(sql: Sql) {
  // Goes by the copies in the mailbox whose folder has the role 'sent', not by the labels of the
  // message. It costs a query, so describe asks it only when the labels do not already say 'sent'.
  const isInSentMailbox = (rowId: number, accountId: string) =>
    sql(
      `SELECT 1 FROM known_copy JOIN mailbox USING (mailbox_id)
       JOIN account_folder ON account_folder.account_id = mailbox.account_id AND scope_key = path
       WHERE message_row = ? AND mailbox.account_id = ? AND role = 'sent'`,
    ).get(rowId, accountId) !== undefined;

  function describe(row: Row): FoundMessage {
    const labels = JSON.parse(row.labels_json) as FolderRole[];
    return {
      rowId: row.row_id,
      message: {
        message_id: row.message_id,
        thread_id: row.thread_id,
        account_id: row.account_id,
        message_id_header: row.message_id_header,
        subject: row.subject,
        from: JSON.parse(row.from_json) as EmailAddress,
        to: JSON.parse(row.to_json) as EmailAddress[],
        cc: JSON.parse(row.cc_json) as EmailAddress[],
        bcc: JSON.parse(row.bcc_json) as EmailAddress[],
        date_ms: row.date_ms,
        labels,
      },
      isDraft: row.is_draft !== 0,
      hasText: row.body_rev !== null,
      isInSent: labels.includes('sent') || isInSentMailbox(row.row_id, row.account_id),
    };
  }

  return {
    /** The latest first, in small steps. The ids of messages begin with their time. */
    *between(accountId: string, sinceMs: number, untilMs: number): Generator<FoundMessage[]> {
      const first = `m-${sortableTime(Math.max(0, sinceMs))}`;
      // The end is exclusive and lies a second past untilMs, so that a message written at untilMs
      // itself is still read. The filter on date_ms below drops what is too late.
      let end = `m-${sortableTime(Math.max(0, untilMs) + SECOND)}`;
      for (;;) {
        const rows = sql(
          `SELECT ${COLUMNS} FROM message WHERE message_id >= ? AND message_id < ? ORDER BY message_id DESC
           LIMIT ${READ_AT_ONCE}`,
        ).all(first, end) as Row[];
        // The range runs over all accounts and the account is picked here, so a step may be empty
        // although more follow. A caller must not take an empty step for the end.
        yield rows
          .filter((row) => row.account_id === accountId && row.date_ms >= sinceMs && row.date_ms <= untilMs)
          .map(describe);
        // Counts the rows as read, before the filter. Exactly 1000 rows lead to one more query,
        // which may find nothing.
        if (rows.length < READ_AT_ONCE) return;
        // The last id becomes the new exclusive end, so no row is read twice.
        end = rows.at(-1)!.message_id;
      }
    },

    /** Every message that bears this Message-ID. */
    copiesOf(accountId: string, messageIdHeader: string): FoundMessage[] {
      // The digest leads to the conversation, and the header is then compared only within it. With
      // an unknown digest the subquery is NULL, which equals nothing, and the list is empty.
      const rows = sql(
        `SELECT ${COLUMNS} FROM message WHERE account_id = ? AND message_id_header = ? AND thread_id = (
           SELECT thread_id FROM mentioned WHERE account_id = ? AND header_digest = ?)`,
      ).all(accountId, messageIdHeader, accountId, digestOfHeader(messageIdHeader)) as Row[];
      return rows.map(describe);
    },

    message(accountId: string, messageId: string): FoundMessage | undefined {
      const row = sql(`SELECT ${COLUMNS} FROM message WHERE message_id = ? AND account_id = ?`).get(
        messageId,
        accountId,
      ) as Row | undefined;
      return row && describe(row);
    },

    /** With its text, as its reader sees it. */
    withText({ rowId, message, hasText }: FoundMessage, mostChars = MOST_TEXT_CHARS): EvidenceMessage {
      const text = sql(
        `SELECT substr(coalesce(search_text, body_text, ''), 1, ?) FROM message WHERE row_id = ?`,
      ).pluck();
      // null means that no text is stored yet; an empty text means that the message has none to
      // show.
      return { ...message, body_text: hasText ? (text.get(mostChars, rowId) as string) : null };
    },

    // A letterId of null gives all notices of the account, the oldest first. It is bound twice,
    // once for the test on NULL and once for the comparison.
    bounces(accountId: string, letterId: string | null): BounceNotice[] {
      const rows = sql(
        `SELECT message_id AS messageId, date_ms AS dateMs, letter_id AS letterId, recipients_json FROM bounce
         JOIN message ON row_id = message_row WHERE account_id = ? AND (? IS NULL OR letter_id = ?) ORDER BY date_ms`,
      ).all(accountId, letterId, letterId) as (BounceNotice & { recipients_json: string })[];
      return rows.map(({ recipients_json, ...notice }) => ({
        ...notice,
        recipients: JSON.parse(recipients_json) as string[],
      }));
    },

    /** How far the Sent folder is known. */
    sentFolder: (accountId: string) =>
      sql(
        `SELECT scope_key AS path, looked_ms AS lookedMs, coalesce(is_complete, 0) AS isComplete FROM account_folder
         LEFT JOIN mailbox ON mailbox.account_id = account_folder.account_id AND path = scope_key
         WHERE account_folder.account_id = ? AND role = 'sent' AND selectable = 1 ORDER BY sort_order`,
      ).get(accountId) as { path: string; lookedMs: number | null; isComplete: number } | undefined,
  };
}
