/** Reads what the engine wrote down about its sends, so that warnings survive a restart. */
import { createHash } from 'node:crypto';
import { isFilledText } from '../../../bridge/values.ts';
import type { AccountId } from '../../engine/accounts.ts';
import type { ResendFailureRow, SendSubmissionRecord } from '../sendJournal.ts';
import { inflateSendSubmission, SEND_SUBMISSION_COLUMNS, type SendSubmissionRow } from './rows.ts';
import { StoreConnection } from './storeConnection.ts';

/**
 * Has no condition yet; each method adds its own. The columns are those that inflateSendSubmission
 * reads.
 */
const SUBMISSIONS = `SELECT ${SEND_SUBMISSION_COLUMNS.join(', ')} FROM send_submission`;

/**
 * Runs its queries through the `all` and `hasTable` of StoreConnection. Lists of sends go through
 * inflateSendSubmission, so a single row with an unknown state fails the whole list.
 */
export class SendJournalReader extends StoreConnection {
  /**
   * Oldest first, with the draft id to settle equal times, so that the order stays the same from
   * one read to the next.
   */
  listUnfiledSubmissions(accountId: AccountId): SendSubmissionRecord[] {
    if (!accountId.trim()) return [];
    return this.all<SendSubmissionRow>(
      `${SUBMISSIONS} WHERE account_id = ? AND filing_state <> 'filed' ORDER BY submitted_at_ms, draft_id`,
      accountId,
    ).map(inflateSendSubmission);
  }

  /** Whether a mail server may have got the draft, whatever came of it. */
  wasHandedOver(accountId: AccountId, draftId: string): boolean {
    return (
      this.all('SELECT 1 FROM send_submission WHERE account_id = ? AND draft_id = ?', accountId, draftId).length > 0
    );
  }

  /** Whether a mail server has said that it took the draft. */
  wasTaken(accountId: AccountId, draftId: string): boolean {
    // An unfiled send counts as taken only if a blob was retained for it. With the states that the
    // tests use, "filed" and "filing_failed" count by themselves.
    const taken = `${SUBMISSIONS} WHERE account_id = ? AND draft_id = ?
      AND (filing_state <> 'unfiled' OR retained_blob_ref IS NOT NULL)`;
    return this.all(taken, accountId, draftId).length > 0;
  }

  /** What the store has of a message, by its Message-ID. */
  findMessage(accountId: AccountId, messageIdHeader: string): { subject: string; isInTrash: boolean } | undefined {
    // The same name as the engine gives it there.
    const digest = createHash('sha256').update(messageIdHeader).digest('base64url').slice(0, 22);
    // The digest finds the conversations that mention the Message-ID, and the full header then
    // picks the message itself. LIKE gives 0 or 1, so a copy outside the trash comes first, and
    // `isInTrash` is true only if no such copy was found.
    const [row] = this.all<{ subject: string | null; labels_json: string }>(
      `SELECT subject, labels_json FROM mentioned JOIN message USING (account_id, thread_id)
       WHERE account_id = ? AND header_digest = ? AND message_id_header = ? ORDER BY labels_json LIKE '%"trash"%'`,
      accountId,
      digest,
      messageIdHeader,
    );
    // Undefined if nothing matched. A message without a subject gives an empty text instead.
    return row && { subject: row.subject ?? '', isInTrash: row.labels_json.includes('"trash"') };
  }

  listAllUnfiledSubmissions(): SendSubmissionRecord[] {
    const rows = this.all<SendSubmissionRow>(
      `${SUBMISSIONS} WHERE filing_state <> 'filed' ORDER BY submitted_at_ms, account_id, draft_id`,
    );
    // The engine's table may not exist, and a query on it would then throw. Asked once for the
    // whole list, not for each row.
    const hasJobs = this.hasTable('engine_resend_job');
    return rows.map((row) => {
      const record = inflateSendSubmission(row);
      const resendFailure = hasJobs ? this.#newestResendFailure(record) : null;
      // Without a failure the record has no `resendFailure` at all, not one that is null.
      return resendFailure === null ? record : { ...record, resendFailure };
    });
  }

  /** A newer attempt without a failure clears an older failure. */
  #newestResendFailure({ account_id, draft_id }: SendSubmissionRecord): string | null {
    // Matches jobs that replace this draft and jobs whose own draft it is. The highest rowid is
    // the newest, and it alone decides.
    const [job] = this.all<{ reason: unknown }>(
      `SELECT json_extract(job_json, '$.failure_reason') AS reason FROM engine_resend_job
       WHERE account_id = ? AND (source_draft_id = ? OR draft_id = ?) ORDER BY rowid DESC LIMIT 1`,
      account_id,
      draft_id,
      draft_id,
    );
    if (!job || job.reason === null) return null;
    // Whatever is neither null nor filled text fails the read, so a damaged reason does not pass
    // for no failure.
    if (!isFilledText(job.reason)) throw new Error('Invalid persisted resend failure reason');
    return job.reason;
  }

  /** Stands by itself: the send that was to be replaced may be gone from the journal. */
  listResendFailures(): ResendFailureRow[] {
    if (!this.hasTable('engine_resend_job')) return [];
    // Keeps a finished job with a reason only if no job with a higher rowid has the same account
    // and source draft. The newer one need not be finished: an attempt still under way hides the
    // failure before it.
    return this.all<Record<keyof ResendFailureRow, unknown>>(
      `SELECT account_id AS accountId, source_draft_id AS draftId,
         json_extract(job_json, '$.source.message_id_header') AS messageIdHeader,
         json_extract(job_json, '$.failure_reason') AS error
       FROM engine_resend_job job
       WHERE finished = 1 AND json_extract(job_json, '$.failure_reason') IS NOT NULL AND NOT EXISTS (
         SELECT 1 FROM engine_resend_job newer
         WHERE newer.account_id = job.account_id AND newer.source_draft_id = job.source_draft_id
           AND newer.rowid > job.rowid)
       ORDER BY rowid`,
    ).map(({ accountId, draftId, messageIdHeader, error }) => {
      // json_extract can return a number or null as well as text, so the types are checked here
      // before the cast below relies on them.
      const isText = [accountId, draftId, messageIdHeader].every((value) => typeof value === 'string');
      if (!isText || !isFilledText(error)) throw new Error('Invalid persisted resend failure');
      return { accountId, draftId, messageIdHeader, error } as ResendFailureRow;
    });
  }

  /**
   * Sends that are filed but still hold a blob. In the tests "retained" is listed and "done",
   * which has none, is not.
   */
  listAllFiledRetainedSubmissions(): SendSubmissionRecord[] {
    return this.all<SendSubmissionRow>(
      `${SUBMISSIONS} WHERE filing_state = 'filed' AND retained_blob_ref IS NOT NULL
       ORDER BY submitted_at_ms, account_id, draft_id`,
    ).map(inflateSendSubmission);
  }
}
