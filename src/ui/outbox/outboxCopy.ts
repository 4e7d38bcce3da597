/** What each waiting letter says of itself: what held it up, and what happens next. Nothing is promised that is not planned. */
import { DRAFT_CHANGED, type OutboxItem, type OutboxStatus } from '../../../bridge/outbox.ts';
import { attachmentsRejectedNames, isAttachmentsRejectedReason } from '../../shared/compose/attachmentBudget.ts';
import { formatRetryIn, isRateLimited, retryAfterHint } from '../../shared/sending/outboxCounts.ts';
import { PRE_TRANSPORT_LOCAL_MESSAGE, PRE_TRANSPORT_LOCAL_OUTBOX_REASON } from '../composer/send/sendGate.ts';
import type { PlateName } from '../graphics/names.ts';
import { PROVIDER_REFUSED, remainingWaitMs } from './replayer.ts';

export const OUTBOX_STATUS_LABEL: Record<OutboxStatus, string> = {
  queued: 'Waiting to send',
  sending: 'Sending…',
  failed: 'Failed — will not retry',
  uncertain: 'May already have been sent',
  held: 'Not sent — you cancelled',
};

export const OUTBOX_STATUS_PLATE: Record<OutboxStatus, PlateName> = {
  queued: 'outbox',
  sending: 'outbox',
  failed: 'status-danger',
  uncertain: 'status-warning',
  held: 'status-info',
};

const REFUSED_CONFIRMATION = 'The send confirmation was rejected.';
const REASONS: Record<string, string> = {
  'network:offline': 'You were offline and it didn’t send.',
  'network:engine_unavailable': 'The mail engine wasn’t running.',
  [PRE_TRANSPORT_LOCAL_OUTBOX_REASON]: PRE_TRANSPORT_LOCAL_MESSAGE,
  send_disabled: 'Sending isn’t enabled for Tavren-connected accounts yet.',
  forbidden: 'This account can’t send yet — reconnect it in Settings to grant send permission.',
  account_not_found: 'That account is no longer connected.',
  no_recipients: 'This message has no valid recipient.',
  no_jwt: 'You’re signed out of Tavren — sign in and retry.',
  account_cannot_send: 'This mailbox can’t send (it’s read-only or has no send identity).',
  no_account: 'That sending account is no longer set up.',
  expired: REFUSED_CONFIRMATION,
  missing: REFUSED_CONFIRMATION,
  operation_mismatch: REFUSED_CONFIRMATION,
  kind_mismatch: REFUSED_CONFIRMATION,
  login_refused: 'The mail server refused the login. Check this mailbox in Accounts.',
  file_missing: 'A file of this message is no longer on this computer.',
};

export function reasonHint(reason: string | undefined): string {
  if (!reason) return '';
  const known = Object.hasOwn(REASONS, reason) && REASONS[reason];
  if (known) return known;
  if (reason.startsWith(`${PROVIDER_REFUSED}: `)) {
    const words = reason.slice(PROVIDER_REFUSED.length + 2);
    return `The mail server refused this message: ${words}${/[.!?]$/.test(words) ? '' : '.'}`;
  }
  if (reason.startsWith('save_draft_rejected:')) {
    return 'This mailbox can’t send from this app (it’s read-only or not set up to send).';
  }
  if (isAttachmentsRejectedReason(reason)) {
    const names = attachmentsRejectedNames(reason);
    return names.length > 0
      ? `These files couldn’t be attached: ${names.join(', ')}.`
      : 'An attachment couldn’t be carried.';
  }
  if (reason.startsWith('network:')) return 'Couldn’t reach the mail server.';
  return reason.startsWith('gate:') ? 'That confirmation expired.' : 'Send failed.';
}

const SLOWED = 'The mail server is limiting how fast Tavren Mail can send';
const causeOf = (reason: string | undefined) => {
  if (!isRateLimited(reason)) return reasonHint(reason);
  return retryAfterHint(reason) ? `${SLOWED}, and asked it to wait.` : `${SLOWED}.`;
};

export function outboxHint(item: OutboxItem, now: number, isAutomatic: boolean): string {
  const { status, error } = item;
  switch (status) {
    case 'queued': {
      if (!error) return '';
      const waitMs = remainingWaitMs(item, now);
      const planned = waitMs > 0 ? `${formatRetryIn(waitMs)}.` : 'Trying again now.';
      const next = isAutomatic ? planned : 'It won’t retry on its own — use Send all now.';
      return `${causeOf(error)} ${next}`.trim();
    }
    case 'sending':
      return '';
    case 'failed':
      return `${reasonHint(error)} It won’t retry on its own — retry or discard it.`.trim();
    case 'uncertain':
      return 'May already have been sent — check your Sent folder before retrying.';
    case 'held':
      return error === DRAFT_CHANGED
        ? 'Send it from Drafts, or discard it here: that leaves the draft alone.'
        : 'You chose Cancel when Tavren Mail asked to send it. Send it now, or discard it.';
  }
}
