/** What the engine can prove of mail that was sent or received, as it says it. */
import type { AccountId } from './accounts.ts';
import type { EmailAddress, FolderRole } from './mail.ts';

export interface EvidenceQuery {
  /** What somebody has sent from the account, or what has reached it. */
  kind: 'sent' | 'received';
  /** Only of what was received: an address or a domain. */
  sender?: string;
  /** An address without a tag ("ann@a.example") stands for all of its tags ("ann+shop@a.example"). */
  recipient?: string;
  /** A part of it. */
  subject?: string;
  since_ms: number;
  until_ms: number;
  limit?: number;
}

export interface EvidenceMessage {
  message_id: string;
  thread_id: string;
  account_id: AccountId;
  message_id_header: string | null;
  subject: string | null;
  from: EmailAddress;
  to: EmailAddress[];
  cc: EmailAddress[];
  bcc: EmailAddress[];
  date_ms: number;
  labels: FolderRole[];
  /** Of a long one the beginning. Null until it has been fetched. */
  body_text: string | null;
}

/** What the journal knows of one send from this computer. */
export interface SendRecord {
  draft_id: string;
  message_id_header: string;
  submitted_at_ms: number;
  filing_state: 'unfiled' | 'filing_failed' | 'filed';
  /** Only the latter is certain to have left. */
  phase: 'unconfirmed' | 'accepted';
  sent_append_ref: string | null;
  /** From where its subject and its recipients are known. Null where nothing tells them any more. */
  attribution: 'retained_send_copy' | 'sent_copy' | null;
  subject: string | null;
  recipients: string[];
  /** Whether it is what was asked for. Null where nobody can tell. */
  matches: boolean | null;
}

/** How far Sent is known. */
export interface SentFreshness {
  /** When the latest look began after which all that the server had there was here. */
  last_synced_ms: number | null;
  /** Older mail is still to be fetched. */
  owes_older_mail: boolean;
}

export interface Evidence {
  source: 'local_store';
  account_id: AccountId;
  answered_at_ms: number;
  query: EvidenceQuery;
  /** The latest first. */
  messages: EvidenceMessage[];
  /** Conversations of that time of which a text is still missing. */
  incomplete_threads: string[];
  /** Only of what was sent, as are the next two. */
  submissions: SendRecord[];
  never_sent?: { proven: boolean; blockers: string[] };
  freshness?: SentFreshness;
}

export interface TimelineEvent {
  kind: 'submitted' | 'sent_copy' | 'received_copy' | 'draft_copy' | 'bounce_notice';
  at_ms: number;
  source: 'local_store.send_submission' | 'local_store.message';
  /** The draft of a send, or the message. */
  ref_id: string;
  detail: string;
}

export interface MessageTimeline {
  account_id: AccountId;
  message_id: string;
  message_id_header: string | null;
  subject: string | null;
  answered_at_ms: number;
  /** Its send, then its copies, then the notices that it came back: many clocks tell their times. */
  events: TimelineEvent[];
  /** That a letter arrived is told by nobody. */
  delivery: 'bounced' | 'unknown';
  submission?: SendRecord;
  notes: string[];
}
