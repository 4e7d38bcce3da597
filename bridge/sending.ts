/** The confirmed send: no message leaves without a token, and no token exists without the user's yes. */
import type { CalendarWriteEventInput } from './calendar.ts';

export interface SendDraftRequest {
  operationId: string;
  accountId: string;
  draftId: string;
  /** From `confirmIntent`, for exactly this message, and good for one use. */
  intentToken: string;
}

export type SendRefusal =
  /** No token, or no operation or draft id. */
  | 'missing'
  /** Never minted, or already spent. */
  | 'unknown'
  | 'expired'
  | 'operation_mismatch'
  | 'kind_mismatch'
  | 'bind_mismatch'
  | 'not_confirmed'
  | 'payload_mismatch'
  | 'account_cannot_send'
  | 'engine_unavailable'
  | 'no_account'
  /** Provably failed before the wire: the only refusal that may enter the outbox. */
  | 'pre_transport'
  /** The message may have left; the user checks Sent before trying again. */
  | 'post_transport_uncertain'
  | 'post_send_bookkeeping'
  | 'provider_refused'
  /** It leaves at a later time, unless that is cancelled first. */
  | 'scheduled'
  | 'send_in_progress'
  /** It may have left from a domain of the user's own. */
  | 'unanswered'
  /** It has waited, and its draft was deleted, changed or sent on another device meanwhile. */
  | 'draft_touched';

export type SendDraftResult =
  | { ok: true; queuedTaskId: string }
  /** `engineMessage` is for display; the reason alone decides what may be queued or retried. */
  | { ok: false; rejectedReason: SendRefusal; engineMessage?: string };

interface IntentRequest {
  operationId: string;
  source: string;
  /** Epoch milliseconds after which the dialog closes itself. */
  deadline?: number;
  /** Nobody has just asked for it. It waits for a pause, takes no key of somebody who types, and is "busy" beside another one. */
  isUnexpected?: boolean;
}

export type ConfirmIntentRequest =
  | (IntentRequest & {
      rail: 'native';
      accountId: string;
      draftId: string;
      /** Empty for the mailbox's default identity. */
      fromIdentity: string;
      rfc822: string;
      sendAt?: number;
    })
  | (IntentRequest & { rail: 'platform'; send: object })
  | (IntentRequest & {
      rail: 'calendar_write';
      op: 'create' | 'update' | 'delete' | 'rsvp';
      accountId: string;
      event?: CalendarWriteEventInput;
      eventId?: string;
      etag?: string | null;
      response?: CalendarResponse;
      attendeeEmail?: string;
    })
  | { op: 'withdraw'; token: string };

export type ConfirmIntentResponse = { ok: true; token: string; expiresAt?: number } | { ok: false; reason: string };

export type CalendarResponse = 'accept' | 'decline' | 'tentative';

/** How far the assistant may go by itself, from least to most. */
export const DIAL_STOPS = ['observe', 'propose', 'confirm', 'auto'] as const;
export type DialStop = (typeof DIAL_STOPS)[number];
