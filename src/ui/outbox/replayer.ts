/**
 * Sends what waits in the outbox, by the same question and on the same way as the first time. It writes no letter of its
 * own, and moves nothing by itself that may have left. Nothing is sent because the program was opened.
 */
import type { TavrenBridge } from '../../../bridge/bridge.ts';
import {
  DRAFT_CHANGED,
  DRAFT_TOUCHED,
  isOutdated,
  type OutboxItem,
  type UpdateOutboxStatusInput,
} from '../../../bridge/outbox.ts';
import type { ListUnfiledSendsResult } from '../../data/sendJournal.ts';
import { isRateLimited, retryAfterSeconds } from '../../shared/sending/outboxCounts.ts';
import {
  DOUBTS,
  isOffline,
  keptReason,
  LOGIN_REFUSED,
  NOT_LINKED,
  outcomeOfCloudSend,
  outcomeOfQuestion,
  outcomeOfSend,
  PRE_TRANSPORT_LOCAL_OUTBOX_REASON,
  SENT_ELSEWHERE,
  SIGNED_OUT,
  type SendOutcome,
} from '../../shared/sending/sendOutcome.ts';
import { markSendCompleted } from '../composer/model/sendCompletion.ts';
import { tellOutboxChanged } from '../composer/send/outboxNews.ts';
import { sendThroughCloud } from '../composer/send/sendThroughCloud.ts';
import { subscribeReadThrough } from '../readThroughSignal.ts';

export const BASE_BACKOFF_MS = 15_000;
export const MAX_BACKOFF_MS = 15 * 60_000;
/** Refusals after which a letter is not tried again by itself. */
export const MAX_REPLAY_ATTEMPTS = 5;
const REPLAY_TICK_MS = 15_000;
/** A letter that someone else sends or asks about at this moment. */
const BUSY_MS = 30_000;

export type ReplayOutcome = 'sent' | 'retry' | 'failed' | 'uncertain' | 'cancelled';

export interface ReplayerBridge extends Pick<TavrenBridge, 'confirmIntent' | 'sendDraft'> {
  live: Pick<
    TavrenBridge['live'],
    'listUnfiledSends' | 'outboxList' | 'outboxRemove' | 'outboxUpdateStatus' | 'platformSend'
  >;
}

declare const __TAVREN_OUTBOX_REPLAY__: boolean | undefined;

/** A build may leave every further attempt to the user. */
export const isAutoReplayEnabled = (): boolean =>
  typeof __TAVREN_OUTBOX_REPLAY__ === 'undefined' || __TAVREN_OUTBOX_REPLAY__ !== false;

/** A time further ahead than anybody plans was written by a clock that has been set back since. */
export function remainingWaitMs({ nextAttemptAt, error }: OutboxItem, now = Date.now()): number {
  const longestMs = Math.max(MAX_BACKOFF_MS, (retryAfterSeconds(error) ?? 0) * 1000);
  const waitMs = nextAttemptAt - now;
  return waitMs > longestMs ? 0 : Math.max(0, waitMs);
}

export const isDueForAutoReplay = (item: OutboxItem, now = Date.now()): boolean =>
  item.status === 'queued' && remainingWaitMs(item, now) === 0;

/** Doubles with each attempt, and spreads what failed together. */
export function replayBackoffMs(attempt: number, random: () => number = Math.random): number {
  const steps = Number.isFinite(attempt) ? Math.min(Math.max(attempt, 0), 32) : 0;
  const step = Math.min(MAX_BACKOFF_MS, BASE_BACKOFF_MS * 2 ** steps);
  return Math.round(step / 2 + (step / 2) * random());
}

/** Whether the journal knows of an earlier send of this letter, or can't say. */
export function journalRecordBlocksReplay(item: OutboxItem, journal: ListUnfiledSendsResult): boolean {
  const { rail, error = '', accountId, draftId } = item;
  const isLocal = error === PRE_TRANSPORT_LOCAL_OUTBOX_REASON || error.includes('journal_unreadable');
  if (rail !== 'native' || !isLocal) return false;
  if (!journal.ok) return journal.reason === 'read_failed';
  return [...journal.rows, ...journal.retainedAfterFiling].some(
    (row) => row.accountId === accountId && row.draftId === draftId,
  );
}

/** A clicked retry and the timer never take the same letter. */
const underWay = new Map<string, Promise<ReplayOutcome>>();

/** `isUnexpected` when nobody has just asked for it. */
export async function replayItem(
  bridge: ReplayerBridge,
  { id }: Pick<OutboxItem, 'id'>,
  isUnexpected = false,
): Promise<ReplayOutcome> {
  const present = underWay.get(id);
  // The timer's question may still wait for a pause. Whoever clicks has it next.
  if (present) return isUnexpected ? 'retry' : present;
  const next = (async () => {
    // The user may have discarded it, or sent it by hand.
    const item = (await bridge.live.outboxList()).find((one) => one.id === id);
    return item?.status === 'queued' ? replay(bridge, item, isUnexpected) : 'cancelled';
  })();
  underWay.set(id, next);
  try {
    return await next;
  } finally {
    underWay.delete(id);
    tellOutboxChanged();
  }
}

async function replay(bridge: ReplayerBridge, item: OutboxItem, isUnexpected: boolean): Promise<ReplayOutcome> {
  const { id, rail, accountId, draftId } = item;
  // Whether it has arrived only its writer can find out.
  if (rail === 'resend') return 'uncertain';
  const update = (change: Omit<UpdateOutboxStatusInput, 'id'>) => bridge.live.outboxUpdateStatus({ id, ...change });
  const wait = async (error: string | undefined, waitMs: number): Promise<ReplayOutcome> => {
    await update({ status: 'queued', ...(error && { error }), nextAttemptAt: Date.now() + waitMs });
    return 'retry';
  };
  const park = async (status: 'failed' | 'uncertain', error: string, bumpAttempt = false): Promise<ReplayOutcome> => {
    await update({ status, error, bumpAttempt, nextAttemptAt: 0 });
    return status;
  };

  async function tryLater(reason: string): Promise<ReplayOutcome> {
    const isOutage = isOffline(reason) || (rail === 'platform' && reason.startsWith('network:'));
    if (isOutage) return wait(reason, replayBackoffMs(1));
    const attempts = item.attempts + 1;
    if (attempts >= MAX_REPLAY_ATTEMPTS) return park('failed', reason, true);
    const askedMs = isRateLimited(reason) ? (retryAfterSeconds(reason) ?? 0) * 1000 : 0;
    const nextAttemptAt = Date.now() + Math.max(replayBackoffMs(attempts - 1), askedMs);
    await update({ status: 'queued', error: reason, bumpAttempt: true, nextAttemptAt });
    return 'retry';
  }

  if (journalRecordBlocksReplay(item, UNREAD)) {
    const journal = await bridge.live.listUnfiledSends().catch(() => UNREAD);
    if (journalRecordBlocksReplay(item, journal)) {
      return journal.ok ? park('uncertain', DOUBTS.inJournal) : wait(item.error, MAX_BACKOFF_MS);
    }
  }

  const letter = rail === 'native' ? nativeLetterOf(item) : { rail, send: {} };
  const answer = await bridge
    .confirmIntent({ source: 'outbox', operationId: id, ...letter, ...(isUnexpected && { isUnexpected }) })
    .catch(() => ({ ok: false, reason: 'unanswered' }) as const);
  if (!answer.ok) {
    const { fate, cause } = outcomeOfQuestion(answer.reason);
    if (fate === 'cancelled') {
      await update({ status: 'held' });
      return 'cancelled';
    }
    // The main process has put it aside by itself, or it is gone.
    if (isOutdated(cause) || cause === 'not_in_outbox') return 'cancelled';
    if (cause === SENT_ELSEWHERE) return park('uncertain', cause);
    if (cause === SIGNED_OUT || cause === NOT_LINKED || cause.startsWith('network:')) return wait(cause, BUSY_MS);
    return fate === 'stopped' ? park('failed', cause) : wait(item.error, BUSY_MS);
  }

  const intentToken = answer.token;
  // It may have been written on, or discarded, under the question.
  const asked = (await bridge.live.outboxList()).find((one) => one.id === id);
  if (asked?.status !== 'queued') {
    await bridge.confirmIntent({ op: 'withdraw', token: intentToken }).catch(() => {});
    return 'cancelled';
  }
  await update({ status: 'sending' });
  let outcome: SendOutcome;
  try {
    outcome =
      rail === 'native'
        ? outcomeOfSend(await bridge.sendDraft({ operationId: id, accountId, draftId, intentToken }))
        : outcomeOfCloudSend(await sendThroughCloud(bridge.live, { source: 'outbox', operationId: id, intentToken }));
  } catch {
    return park('uncertain', DOUBTS.brokeOff);
  }
  switch (outcome.fate) {
    case 'sent':
      markSendCompleted(id, draftId);
      await bridge.live.outboxRemove(id);
      return 'sent';
    case 'leaving':
      return wait(undefined, BUSY_MS);
    case 'unreached':
      return tryLater(keptReason(outcome));
    case 'sent_before':
    case 'uncertain':
      return park('uncertain', keptReason(outcome));
    default:
      if (outcome.cause === SIGNED_OUT) return wait(SIGNED_OUT, BUSY_MS);
      // It was written on after the question. The main process puts it aside.
      if (outcome.cause === DRAFT_CHANGED) return wait(undefined, 0);
      if (outcome.cause === DRAFT_TOUCHED) return 'cancelled';
      // Another try has used up this yes, and nobody here knows how that ended.
      return park(outcome.cause === 'unknown' ? 'uncertain' : 'failed', keptReason(outcome));
  }
}

const UNREAD: ListUnfiledSendsResult = { ok: false, reason: 'read_failed', error: '' };

/** Its text comes from where it lies. */
const nativeLetterOf = ({ accountId, draftId, fromIdentity }: OutboxItem) => ({
  rail: 'native' as const,
  accountId,
  draftId,
  fromIdentity,
  rfc822: '',
});

const waitsForCloud = ({ rail, error = '' }: OutboxItem) =>
  rail === 'platform' && (error === SIGNED_OUT || error.startsWith('network:'));

/** One after another, by themselves or, without `respectBackoff`, since somebody asked for it. Rejects when the outbox can't be read: nothing is sent from what nobody can see. */
export async function drainOutbox(
  bridge: ReplayerBridge,
  { respectBackoff = true, isCloudBack = false }: { respectBackoff?: boolean; isCloudBack?: boolean } = {},
): Promise<ReplayOutcome[]> {
  const items = await bridge.live.outboxList();
  const now = Date.now();
  const outcomes: ReplayOutcome[] = [];
  const lockedOut = new Set<string>();
  for (const item of items) {
    const { id, accountId, status, isWithheld } = item;
    const isDue = !respectBackoff || isDueForAutoReplay(item, now) || (isCloudBack && waitsForCloud(item));
    if (status !== 'queued' || isWithheld || !isDue) continue;
    if (lockedOut.has(accountId)) {
      await bridge.live.outboxUpdateStatus({ id, status: 'failed', error: LOGIN_REFUSED, nextAttemptAt: 0 });
      outcomes.push('failed');
      continue;
    }
    const outcome = await replayItem(bridge, item, respectBackoff);
    outcomes.push(outcome);
    if (outcome !== 'failed') continue;
    const failed = (await bridge.live.outboxList()).find((one) => one.id === id);
    if (failed?.error === LOGIN_REFUSED) lockedOut.add(accountId);
  }
  return outcomes;
}

/**
 * Has one window of the program try again, whichever are open. When it closes, another takes over: a letter must not wait
 * for the main window while its writer works in a smaller one.
 */
export function mountOneReplayer(bridge: ReplayerBridge): () => void {
  const leaving = new AbortController();
  const { signal } = leaving;
  const work = async () => {
    const stop = mountOutboxReplayer(bridge);
    await new Promise<void>((resolve) => signal.addEventListener('abort', () => resolve()));
    stop();
  };
  const { locks } = navigator as { locks?: LockManager };
  // Where windows can't agree on one, each of them tries.
  if (locks) locks.request('tavren-outbox-replayer', { signal }, work).catch(() => signal.aborted || void work());
  else void work();
  return () => leaving.abort();
}

/** Tries again when a connection comes back, and when a wait is over. */
export function mountOutboxReplayer(bridge: ReplayerBridge, autoReplay = isAutoReplayEnabled()): () => void {
  if (!autoReplay) return () => {};
  let hasFailed = true;
  let isDraining = false;

  async function run(isCloudBack = false): Promise<void> {
    if (isDraining) return;
    isDraining = true;
    // The Outbox itself says what is wrong with it.
    await drainOutbox(bridge, { isCloudBack }).catch(() => {});
    isDraining = false;
  }

  const leave = subscribeReadThrough((isReached) => {
    if (isReached && hasFailed) void run(true);
    hasFailed = !isReached;
  });
  const onOnline = () => void run();
  window.addEventListener('online', onOnline);
  const timer = setInterval(() => void run(), REPLAY_TICK_MS);
  return () => {
    leave();
    window.removeEventListener('online', onOnline);
    clearInterval(timer);
  };
}
