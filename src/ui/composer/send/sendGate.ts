/** Where a send stands, and the words for why one did not happen. What nobody knows is never called "not sent". */
import { isConnectivityFailure } from '../../../shared/sending/connectivity.ts';
import type { IntentPreviewSummary } from '../model/readiness.ts';

export type SendRejection =
  /** The main process turned it away before anything reached the mail engine. */
  | { kind: 'gate'; reason: string }
  /** `reason` is for rules, `message` for the user, `detail` in the server's or the engine's own words. */
  | { kind: 'platform'; message: string; reason: string; detail?: string }
  /** It ended at the confirmation: no token was spent. */
  | { kind: 'preconfirm'; message: string };

export type SendGateState =
  | { phase: 'composing' }
  | {
      phase: 'previewing';
      preview: IntentPreviewSummary;
      operationId: string;
      /** In epoch milliseconds, for a letter that is to leave later. */
      sendAt?: number;
      /** The main process's own question is open: the review can't be closed under it. */
      isAsking?: true;
    }
  | { phase: 'confirming'; preview: IntentPreviewSummary; operationId: string }
  | { phase: 'sent'; taskId: string }
  | { phase: 'scheduled'; sendAt: number }
  | { phase: 'rejected'; reason: SendRejection };

/** The user has been asked, or has said yes: the letter and its review stay as they are until the outcome is known. */
export const isSendUnderWay = (state: SendGateState): boolean =>
  state.phase === 'confirming' || (state.phase === 'previewing' && state.isAsking === true);

/** What became of handing a failed send to the Outbox: not tried, under way, kept, or not kept. */
export type OutboxPersistState = 'idle' | 'pending' | 'saved' | 'failed';

export const POST_TRANSPORT_UNCERTAIN_MESSAGE =
  'The mail server’s last answer was lost. Tavren Mail cannot confirm this sent — check Sent before retrying.';
export const PRE_TRANSPORT_LOCAL_MESSAGE =
  'The send record on this computer could not be written, so nothing was sent.';
/** Stored with a letter that waits for the same reason. */
export const PRE_TRANSPORT_LOCAL_OUTBOX_REASON = 'network:local_send_record';
export const PROVIDER_REFUSED_MESSAGE =
  'The mail server refused this message for good, so nothing was sent. Trying again will not help.';
export const CONFIRM_UNAVAILABLE_MESSAGE = 'Tavren Mail could not show the send confirmation, so nothing was sent.';
export const CONFIRM_UNREADABLE_MESSAGE =
  'Tavren Mail was unable to read this message’s recipients to show them for confirmation, so nothing was sent.';
export const CONFIRM_TOO_MANY_MESSAGE =
  'This message has more recipients than Tavren Mail can show in its confirmation, so nothing was sent.';
export const ALREADY_SENT_MESSAGE = 'This message was already sent from the Outbox. Nothing more was sent.';
export const SENT_ELSEWHERE_MESSAGE =
  'This message was already sent, perhaps by another program. Nothing more was sent.';
export const ENGINE_NOT_RUNNING_MESSAGE = 'The mail engine was not running, so nothing was sent.';
export const LOGIN_REFUSED_MESSAGE =
  'The mail server refused the login, so nothing was sent. Check this mailbox in Accounts, then send it again.';
export const NOT_SAVED_MESSAGE = 'The message could not be saved on this computer, so nothing was sent.';
export const SERVER_UNREACHED_MESSAGE = 'Tavren Mail could not reach the mail server, so nothing was sent.';

const GATE_COPY: Partial<Record<string, string>> = {
  missing: 'No confirmation token was present.',
  unknown: 'That confirmation was already used.',
  expired: 'The confirmation timed out.',
  operation_mismatch: 'The confirmation did not match this message.',
  account_cannot_send: "This mailbox can't send (it's read-only / has no send identity).",
  engine_unavailable: "Tavren's mail engine isn't running — try again in a moment.",
  no_account: 'No sending account is selected.',
  scheduled: 'This message is scheduled to be sent later. Cancel that in the Outbox to send it now. Nothing was sent.',
  send_in_progress:
    'This message is already being sent — wait for that send to finish before sending it again. Nothing extra was sent.',
};

/** Also for reasons that a newer main process may give. */
export const gateReasonCopy = (code: string): string =>
  (Object.hasOwn(GATE_COPY, code) && GATE_COPY[code]) || 'The send was not authorised.';

/** Whether nothing reached a mail server for certain. */
export function provesNothingSent(rejection: SendRejection): boolean {
  switch (rejection.kind) {
    case 'gate':
      return rejection.reason !== 'send_in_progress';
    case 'platform':
      return !/^unknown$|^post_transport|^post_send|\[send-uncertain\]/.test(rejection.reason);
    case 'preconfirm':
      // It says for itself what happened.
      return false;
  }
}

/** The same rule as the Outbox's own. */
export const isQueuedToOutbox = (rejection: SendRejection): boolean =>
  rejection.kind === 'platform' && isConnectivityFailure(rejection.reason);

/** Only then is a new message the honest way on. */
export const isUncertainDelivery = (rejection: SendRejection): boolean =>
  rejection.kind === 'platform' && !isQueuedToOutbox(rejection) && !provesNothingSent(rejection);

export function describeRejection(rejection: SendRejection, outboxPersist: OutboxPersistState): string {
  switch (rejection.kind) {
    case 'gate':
      return gateReasonCopy(rejection.reason);
    case 'preconfirm':
      return rejection.message;
    case 'platform': {
      const { message, detail = '' } = rejection;
      const words = `${message} ${detail.charAt(0).toUpperCase()}${detail.slice(1)}`.trimEnd();
      const text = /[.!?]$/.test(words) ? words : `${words}.`;
      return isQueuedToOutbox(rejection) ? [text, OUTBOX_COPY[outboxPersist]].filter(Boolean).join(' ') : text;
    }
  }
}

const OUTBOX_COPY: Record<OutboxPersistState, string> = {
  idle: '',
  pending: 'It is being saved to the Outbox.',
  saved: 'It will be sent automatically when the connection returns.',
  failed: 'Saving it to the Outbox failed, and it was not sent.',
};

/** With what is known about the letter's fate, where the sentence does not tell it. */
export function refusalText(rejection: SendRejection, outboxPersist: OutboxPersistState): string {
  const text = describeRejection(rejection, outboxPersist);
  // Without an Outbox nothing waits, and nothing is promised.
  const isQueued = isQueuedToOutbox(rejection) && outboxPersist !== 'idle';
  const isLeftUnsaid = !isQueued && provesNothingSent(rejection) && !/nothing was sent/i.test(text);
  return isLeftUnsaid ? `${text} Nothing was sent — review and try again.` : text;
}

export const MAY_HAVE_ARRIVED =
  'Check your Sent folder, or ask a recipient, before sending again — if the first one did arrive, a new message reaches them twice.';
