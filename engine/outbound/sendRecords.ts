/** Reads from the journal what was sent from here, with what the letter itself says as long as it is kept. */
import type { Database } from 'better-sqlite3-multiple-ciphers';
import type { SendRecord } from '../../src/engine/evidence.ts';
import { parseMessage } from '../mime/parseMessage.ts';
import { filingStateOf, type SubmissionState } from './journal.ts';

export interface Letter {
  subject: string | null;
  recipients: string[];
}

/**
 * The letter's own fields are grouped as optional, because they can be read only while the journal
 * still holds the message bytes.
 */
export type RecordedSend = Omit<SendRecord, 'attribution' | 'matches' | 'subject' | 'recipients'> & { letter?: Letter };

interface Row {
  draft_id: string;
  message_id_header: string;
  submitted_at_ms: number;
  state: SubmissionState;
  sent_append_ref: string | null;
  head: Buffer | null;
}

/**
 * The query loads at most the first 262,144 bytes of a message, so large attachments stay out of
 * memory. Only header fields that begin within them can be found.
 */
const HEAD_BYTES = 256 * 1024;
const COLUMNS = `draft_id, message_id_header, submitted_at_ms, state, sent_append_ref,
  substr(rfc822, 1, ${HEAD_BYTES}) AS head`;

/**
 * An address named in both To and Cc appears twice.
 */
const letterOf = (head: Buffer): Letter => {
  const { subject, to, cc, bcc } = parseMessage({ source: head, part: 'header' });
  return { subject, recipients: [...to, ...cc, ...bcc].map(({ email }) => email) };
};

/**
 * Only 'handed_over' leaves the outcome open. 'filing_failed', for example, gives 'accepted',
 * since just the copy for Sent is missing. A null head adds no `letter` key.
 */
const recordOf = ({ state, head, ...row }: Row): RecordedSend => ({
  ...row,
  filing_state: filingStateOf(state),
  phase: state === 'handed_over' ? 'unconfirmed' : 'accepted',
  ...(head && { letter: letterOf(head) }),
});

export function createSendRecords(queue: Database) {
  // Both bounds are inclusive, and the oldest send comes first.
  const within = queue.prepare<[string, number, number], Row>(
    `SELECT ${COLUMNS} FROM submission WHERE account_id = ? AND submitted_at_ms BETWEEN ? AND ?
     ORDER BY submitted_at_ms`,
  );
  // Newest first, because `get` takes only the first row: of several sends with one Message-ID,
  // the latest counts.
  const ofLetter = queue.prepare<[string, string], Row>(
    `SELECT ${COLUMNS} FROM submission WHERE account_id = ? AND message_id_header = ? ORDER BY submitted_at_ms DESC`,
  );
  return {
    within: (accountId: string, sinceMs: number, untilMs: number): RecordedSend[] =>
      within.all(accountId, sinceMs, untilMs).map(recordOf),
    ofLetter(accountId: string, messageId: string): RecordedSend | undefined {
      const row = ofLetter.get(accountId, messageId);
      return row && recordOf(row);
    },
  };
}
