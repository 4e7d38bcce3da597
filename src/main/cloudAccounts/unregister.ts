/**
 * Has the engine give up mailboxes of the cloud that are not listed any more. While it refuses, a notice for each tells the
 * user, by the mailbox's address.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { type AccountId, isPlatformShapedAccountId } from '../../engine/accounts.ts';
import type { EngineEvent } from '../../engine/events.ts';
import { saysItIsGone } from '../../engine/failures.ts';
import { engineNotice, keyedNoticeMessage, keyedRetractionMessage } from '../../engine/notices.ts';
import { failureText } from '../../shared/failureText.ts';
import type { Rail } from '../accounts/railMap.ts';
import type { AccountsEnginePort } from '../engine/ports.ts';
import type { PlatformRowGate } from '../window/platformRows.ts';

export const UNREGISTER_ATTEMPTS = 2;
export const UNREGISTER_RETRY_DELAY_MS = 1500;
/**
 * Bounds the reason inside the notice only; the log line gets it in full.
 */
const MAX_REASON_CHARS = 160;

/**
 * Names an account when it has a cloud id, sits on the engine's rail and is hidden, either with
 * all cloud rows or by its own exclusion. If platform:7 and platform:8 are on that rail, hidden
 * rows give both, while visible rows with platform:8 excluded give platform:8 alone.
 */
export const platformEngineIdsToUnregister = (
  rail: readonly { id: AccountId; rail: Rail }[],
  { platformVisible, isExcluded }: PlatformRowGate,
): AccountId[] =>
  rail
    .filter((entry) => isPlatformShapedAccountId(entry.id) && entry.rail === 'engine')
    .map(({ id }) => id)
    .filter((id) => !platformVisible || isExcluded(id));

/**
 * Shared by the notice and its retraction, so that both carry the same key for one account.
 */
const noticeKey = (accountId: AccountId) => `unregister ${accountId}`;

/**
 * Counts failed refreshes in a row for each account, in memory. One instance has to serve
 * successive refreshes: with a fresh one, each failure would count as the first, and a success
 * would find no notice to retract.
 */
export class PlatformUnregisterIssueTracker {
  readonly #rounds = new Map<AccountId, number>();

  /** Consecutive refreshes in which the engine refused. */
  streak(accountId: AccountId): number {
    return this.#rounds.get(accountId) ?? 0;
  }

  /** Answers the notice. */
  recordFailure(accountId: AccountId, address: string | null, reason: string): string {
    // Called once for a whole refresh, after its last attempt, so the count is of refreshes and
    // not of attempts.
    const rounds = this.streak(accountId) + 1;
    this.#rounds.set(accountId, rounds);
    // A blank address is treated like a missing one.
    const who = address?.trim() || 'address unavailable';
    const why = reason.trim().slice(0, MAX_REASON_CHARS) || 'no reason given';
    const again = rounds > 1 ? ` — ${rounds} refreshes in a row` : '';
    const text =
      `A hidden Tavren cloud mailbox (${who}) is still syncing on this device: the mail engine refused to stop it, ` +
      `even after a retry (${why})${again}. Tavren Mail tries again at the next refresh; until it succeeds, that ` +
      'mailbox’s mail may still download here.';
    return keyedNoticeMessage(noticeKey(accountId), text);
  }

  /** Answers what takes the notice back, where there is one. */
  recordSuccess(accountId: AccountId): string | null {
    // The deletion resets the streak and also tells whether a failure was recorded, so a second
    // success in a row answers null.
    return this.#rounds.delete(accountId) ? keyedRetractionMessage(noticeKey(accountId)) : null;
  }
}

export const unregisterIssueEvent = (message: string): EngineEvent => engineNotice(message);

export interface UnregisterPorts {
  removeAccount: AccountsEnginePort['removeAccount'];
  resolveAddress(accountId: AccountId): Promise<string | null>;
  tracker: PlatformUnregisterIssueTracker;
  push(event: EngineEvent): void;
  onConfirmed(accountId: AccountId): void;
  log?(line: string): void;
  sleep?(delayMs: number): Promise<unknown>;
}

/**
 * Resolves to an outcome when the engine refuses or its call throws. Success clears the tracker,
 * pushes a retraction if a notice was due, and then confirms; failure pushes one notice after the
 * last attempt and confirms nothing.
 */
export async function unregisterPlatformAccount(
  accountId: AccountId,
  { removeAccount, resolveAddress, tracker, push, onConfirmed, log = () => {}, sleep = wait }: UnregisterPorts,
): Promise<'removed' | 'failed'> {
  /** Null once the engine does not hold it any more. */
  async function refusal(): Promise<string | null> {
    try {
      const { ok, error } = await removeAccount(accountId);
      // An engine that no longer knows this account has reached the goal too, so that answer ends
      // the retries.
      return ok || saysItIsGone(error?.trim(), accountId) ? null : `refused: ${error ?? 'unknown'}`;
    } catch (error) {
      // A call that throws becomes a reason like any other, and so gets the same retry.
      return `failed: ${failureText(error, 'unknown')}`;
    }
  }

  let reason = '';
  for (let attempt = 1; attempt <= UNREGISTER_ATTEMPTS; attempt++) {
    const refused = await refusal();
    if (refused === null) {
      const retraction = tracker.recordSuccess(accountId);
      if (retraction) push(unregisterIssueEvent(retraction));
      onConfirmed(accountId);
      return 'removed';
    }
    // Overwritten by each attempt, so the notice tells only the last reason.
    reason = refused;
    log(`[engine-oauth-rail] unregister ${accountId} attempt ${attempt}/${UNREGISTER_ATTEMPTS} ${reason}`);
    // No wait follows the last attempt, as nothing is left to try.
    if (attempt < UNREGISTER_ATTEMPTS) await sleep(UNREGISTER_RETRY_DELAY_MS);
  }
  // Looked up only once a notice is needed. A rejected lookup becomes null, so the notice still
  // goes out, without the address.
  const address = await resolveAddress(accountId).catch(() => null);
  push(unregisterIssueEvent(tracker.recordFailure(accountId, address, reason)));
  return 'failed';
}
