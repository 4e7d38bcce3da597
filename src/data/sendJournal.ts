/** Sends whose outcome is not settled, as the engine's journal tells them after a restart. */
import type { AccountId } from '../engine/accounts.ts';

export const FILING_STATES = ['unfiled', 'filing_failed', 'filed'] as const;
export type FilingState = (typeof FILING_STATES)[number];

export interface SendSubmissionRecord {
  draft_id: string;
  account_id: AccountId;
  message_id_header: string;
  submitted_at: string;
  filing_state: FilingState;
  /** The copy that was put into Sent. */
  sent_append_ref: string | null;
  /** The sent bytes that still lie in Drafts. */
  retained_blob_ref: string | null;
  /** Why the newest attempt to send it again failed. */
  resendFailure?: string;
}

export interface ResendFailureRow {
  accountId: AccountId;
  /** The send that was to be replaced. */
  draftId: string;
  messageIdHeader: string;
  error: string;
}

/** Filing in Sent failed; the server's answer is unknown; accepted by the server and not yet filed. */
export type UnfiledSendPhase = 'filing_failed' | 'unconfirmed' | 'accepted';

export interface UnfiledSendRow {
  accountId: AccountId;
  draftId: string;
  messageIdHeader: string;
  submittedAt: string;
  phase: UnfiledSendPhase;
  /** Absent when the store does not have the message. */
  subject?: string;
  resendFailure?: string;
  /** The send is still under way, so nothing is lost yet. */
  inFlight?: true;
}

/** A finished send whose bytes still lie in Drafts: opened as a draft, it could go out a second time. */
export interface RetainedFiledSendRow {
  accountId: AccountId;
  draftId: string;
  messageIdHeader: string;
}

export type ListUnfiledSendsResult =
  | {
      ok: true;
      rows: UnfiledSendRow[];
      retainedAfterFiling: RetainedFiledSendRow[];
      resendFailures: ResendFailureRow[];
    }
  | { ok: false; reason: 'no_local_store' | 'read_failed'; error: string };
