/** Letters between "Send" and their arrival: in the outbox, on the schedule, within their undo time, or of unknown fate. */
import type { AccountId, SendResolution } from '../src/engine/accounts.ts';
import type { ScheduledSendInfo } from '../src/engine/events.ts';
import type { SendRefusal } from './sending.ts';

// ------------------------------------------------------------------------------------------ outbox

export const OUTBOX_STATUSES = [
  'queued',
  'sending',
  /** It is not tried again by itself. */
  'failed',
  /** A mail server may have it. */
  'uncertain',
  /** The user said no when asked once more. */
  'held',
] as const;
export type OutboxStatus = (typeof OUTBOX_STATUSES)[number];

/** `resend`: from a domain of the user's own. Such a letter is here only while nobody knows whether it has left. */
export type OutboxRail = 'platform' | 'native' | 'resend';

export interface OutboxAttachment {
  filename: string;
  mimeType: string;
  /** Or the mark of a staged file. */
  base64: string;
}

/** The error of a letter whose draft was written on since: it is never sent as it was, only anew from its draft. */
export const DRAFT_CHANGED = 'draft_changed';
/** The same of one whose draft was deleted, changed or sent on another device: it may have arrived from there. */
export const DRAFT_TOUCHED = 'draft_touched';
/** Whether a letter with this error never leaves as it was confirmed. */
export const isOutdated = (error: string | undefined): boolean => error === DRAFT_CHANGED || error === DRAFT_TOUCHED;

/** What is sent later is exactly this. */
interface OutboxLetter {
  accountId: AccountId;
  rail: OutboxRail;
  to: string[];
  cc: string[];
  bcc: string[];
  subject: string;
  /** The same for every attempt at one letter. */
  idempotencyKey: string;
  /** Empty for the mailbox's default identity. */
  fromIdentity: string;
  draftId: string;
  /** Empty for a letter that the cloud sends. */
  rfc822: string;
  html: string;
  text: string;
  inReplyTo: string;
  references: string[];
  attachments: OutboxAttachment[];
}

/** In lists the texts are empty: whoever sends the letter names it by its id. */
export interface OutboxItem extends OutboxLetter {
  /** The operation under which it was confirmed. */
  id: string;
  status: OutboxStatus;
  error?: string;
  createdAt: number;
  attempts: number;
  /** Epoch milliseconds; zero for at once. */
  nextAttemptAt: number;
  /** Its writer is not signed in to Tavren: until they are, nobody hears what it says and whom it goes to, or changes it. */
  isWithheld?: true;
}

type AlwaysGiven = 'accountId' | 'rail' | 'to' | 'cc' | 'bcc' | 'subject' | 'idempotencyKey';

/** A confirmed letter that never reached a mail server. */
export type EnqueueOutboxInput = { id: string } & Pick<OutboxLetter, AlwaysGiven> &
  Partial<Omit<OutboxLetter, AlwaysGiven>>;

export type OutboxRefusal =
  /** Without a mailbox, a recipient or its text it could never be sent. */
  | 'incomplete'
  /** Nothing is cut off to make it fit. */
  | 'too_large'
  | 'attachments'
  | 'file_missing'
  /** There are as many letters as the outbox takes. */
  | 'full'
  /** It has been sent or discarded meanwhile. */
  | 'ended';

/** With `refused` the letter is not in the outbox, and its writer must not let go of it. */
export interface OutboxEnqueueResult {
  /** The newest first. */
  items: OutboxItem[];
  refused?: OutboxRefusal;
}

export interface UpdateOutboxStatusInput {
  id: string;
  status: OutboxStatus;
  error?: string;
  bumpAttempt?: boolean;
  /** Left out, the time stays as it is. */
  nextAttemptAt?: number;
  /** Begins a new row of attempts. */
  resetAttempts?: boolean;
}

// ---------------------------------------------------------------------------------------- schedule

export interface ScheduleSendRequest {
  operationId: string;
  accountId: AccountId;
  draftId: string;
  /** Epoch milliseconds: the time that was confirmed. */
  sendAt: number;
  intentToken: string;
}

export type RescheduleSendRequest = Pick<ScheduleSendRequest, 'accountId' | 'draftId' | 'sendAt'>;

export type ScheduleSendRejection =
  | SendRefusal
  /** `error` has the engine's words. */
  | 'engine_refused'
  /** Its answer was lost: the letter may be on the schedule. */
  | 'outcome_unknown'
  | 'user_cancelled';

export type ScheduleSendResult =
  | { ok: true; sendAt: number; confirmExpiresAt: number }
  | { ok: false; rejectedReason: ScheduleSendRejection; error?: string };

export type RescheduleSendResult = ScheduleSendResult;

export type ScheduledSend = Omit<ScheduledSendInfo, 'rfc822' | 'from_identity'>;

export type ListScheduledSendsResult =
  | { ok: true; sends: ScheduledSend[] }
  | { ok: false; reason: 'no_engine' | 'read_failed'; error: string };

export type CancelScheduledSendResult = { ok: true } | { ok: false; error: string };

// ---------------------------------------------------------------------------- sends of unknown fate

export type ResendConfirmRefusal =
  | 'bad_request'
  | 'journal_unreadable'
  | 'not_unconfirmed'
  | 'no_saved_copy'
  | 'busy'
  | 'dialog_failed'
  | 'user_cancelled';

export type ResendConfirmResult =
  | { ok: true; token: string }
  | { ok: false; reason: ResendConfirmRefusal; error: string };

export interface ResolveSendRequest {
  accountId: AccountId;
  draftId: string;
  action: SendResolution;
  /** The token, for a resend. */
  intent?: string;
}

export type ResolveSendResult = { ok: true } | { ok: false; error: string };

// --------------------------------------------------------------------------------------- undo time

/** Marks a letter that was confirmed and may still be taken back, or that is being sent. */
export interface PendingSendRecord {
  /** The draft's. */
  id: string;
  accountId: AccountId;
  to: string[];
  subject: string;
  /** Epoch milliseconds, as is `dueAt`. */
  armedAt: number;
  dueAt: number;
  /** "firing" from the moment before the send begins. */
  status: 'pending' | 'firing';
  savedToDrafts?: true;
}

export type KeepPendingSendResult =
  | { ok: true }
  /** `held`: another window sends it, or nobody knows what became of an earlier send. */
  | { ok: false; reason: 'invalid_record' | 'held' | 'ended' | 'not_written' };

export type PendingSendsResult = { ok: true; records: PendingSendRecord[] } | { ok: false };
