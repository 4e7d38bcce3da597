/** What each waiting letter says of itself: what held it up, and what happens next. Nothing is promised that is not planned. */
import { DRAFT_TOUCHED, isOutdated, type OutboxItem, type OutboxStatus } from '../../../bridge/outbox.ts';
import { formatRetryIn } from '../../shared/sending/outboxCounts.ts';
import { NOT_LINKED } from '../../shared/sending/sendOutcome.ts';
import { reasonHint, STANDINGS, waitingHint } from '../../shared/sending/sendWords.ts';
import type { PlateName } from '../graphics/names.ts';
import { remainingWaitMs } from './replayer.ts';

export const OUTBOX_STATUS_LABEL: Record<OutboxStatus, string> = {
  queued: STANDINGS.waiting.outbox,
  sending: STANDINGS.leaving.outbox,
  failed: STANDINGS.notSent.outbox,
  uncertain: STANDINGS.uncertain.outbox,
  held: STANDINGS.cancelled.outbox,
};

/**
 * The error outranks the status: a letter held with DRAFT_TOUCHED gets the label for that, not the
 * one for a cancelled letter. DRAFT_TOUCHED comes first so that it keeps its own words, whatever
 * isOutdated says of it.
 */
export function outboxLabel({ status, error }: Pick<OutboxItem, 'status' | 'error'>): string {
  if (error === DRAFT_TOUCHED) return STANDINGS.touched.outbox;
  return isOutdated(error) ? STANDINGS.outdated.outbox : OUTBOX_STATUS_LABEL[status];
}

export const OUTBOX_STATUS_PLATE: Record<OutboxStatus, PlateName> = {
  queued: 'outbox',
  sending: 'outbox',
  failed: 'status-danger',
  uncertain: 'status-warning',
  held: 'status-info',
};

/**
 * The withheld and unlinked cases come before the status. A platform letter with NOT_LINKED can
 * still be queued, since the replayer puts it back to wait; checked any later, it would show a
 * countdown instead of the advice to link. An empty string means that there is nothing to explain.
 */
export function outboxHint(item: OutboxItem, now: number, isAutomatic: boolean): string {
  const { status, rail, error, isWithheld } = item;
  if (isWithheld) return 'Only its writer can go on with it, after signing in to Tavren.';
  if (rail === 'platform' && error === NOT_LINKED)
    return 'Its mailbox isn’t linked with Tavren any more. Link the same address again to send it, or discard it to have it back as a draft.';
  switch (status) {
    case 'queued': {
      if (!error) return '';
      // Uses the replayer's own reckoning, so that the words agree with the timer. With a plain
      // network error, 90 seconds ahead leaves 90,000 ms to show, while three hours ahead exceeds
      // the 15-minute ceiling and counts as 0.
      const waitMs = remainingWaitMs(item, now);
      const planned = waitMs > 0 ? `${formatRetryIn(waitMs)}.` : 'Trying again now.';
      const next = isAutomatic ? planned : 'It won’t retry on its own — use Send all now.';
      // Trims the space left in front when the error has no words of its own.
      return `${waitingHint(error)} ${next}`.trim();
    }
    case 'sending':
      return '';
    case 'failed':
      // For a mailbox in the cloud there are no Drafts.
      if (rail === 'platform' && error === 'text_lost')
        return 'Its text is damaged or gone here. The next message that you write offers your draft of it, if this device still has that.';
      return `${reasonHint(error)} It won’t retry on its own — retry or discard it.`.trim();
    case 'uncertain':
      return rail === 'resend' ? STANDINGS.uncertain.outboxDomainHint : STANDINGS.uncertain.outboxHint;
    case 'held':
      if (error === DRAFT_TOUCHED) return STANDINGS.touched.outboxHint;
      if (!isOutdated(error)) return 'You chose Cancel when Tavren Mail asked to send it. Send it now, or discard it.';
      return rail === 'platform'
        ? 'Its latest words are kept on this device, and the next message that you write offers them. Discarding it here leaves them alone.'
        : 'Send it from Drafts, or discard it here: that leaves the draft alone.';
  }
}
