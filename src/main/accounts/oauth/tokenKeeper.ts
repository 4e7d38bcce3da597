/**
 * Sees to it that the newest tokens of a mailbox are the ones that are kept. A provider takes each renewal once: whoever
 * comes with a used one loses the whole sign-in. So what cannot be written now stays in memory, is handed out from there,
 * and is written as soon as that works.
 */
import type { AccountId } from '../../../engine/accounts.ts';
import type { OAuthTokensWire } from '../../../engine/commands.ts';
import { writeFailure } from '../../secrets/writeFailure.ts';
import { parseTokensWire, type PutOutcome, type StandaloneTokenStore } from './tokenStore.ts';

const RETRY_MS = 30_000;

export interface TokenKeeperPorts {
  store: Pick<StandaloneTokenStore, 'put' | 'getVerified' | 'remove' | 'read'>;
  /** Whether the mailbox is there or signs in just now. What comes of one that is being removed would outlive it. */
  isExpected(accountId: AccountId): boolean;
  warn(line: string): void;
  retryMs?: number;
}

export type TokenKeeper = ReturnType<typeof createTokenKeeper>;

export function createTokenKeeper({ store, isExpected, warn, retryMs = RETRY_MS }: TokenKeeperPorts) {
  const unsaved = new Map<AccountId, OAuthTokensWire>();
  let timer: NodeJS.Timeout | undefined;

  function saveWaiting(): void {
    clearTimeout(timer);
    for (const [accountId, tokens] of unsaved) {
      if (store.put(accountId, tokens).ok) unsaved.delete(accountId);
    }
    if (unsaved.size > 0) timer = setTimeout(saveWaiting, retryMs).unref();
  }

  /** Throws when tokens may be left on the disk. */
  function remove(accountId: AccountId): boolean {
    const wasWaiting = unsaved.delete(accountId);
    const wasStored = store.getVerified(accountId) !== null;
    if (wasStored && !store.remove(accountId)) throw new Error('the token file could not be changed');
    return wasWaiting || wasStored;
  }

  return {
    put(accountId: AccountId, raw: unknown): PutOutcome {
      if (!isExpected(accountId)) return { ok: false, error: 'no such mailbox' };
      const outcome = store.put(accountId, raw);
      if (outcome.ok) {
        unsaved.delete(accountId);
        return outcome;
      }
      if (!unsaved.has(accountId)) {
        warn(`[tavren-mail][oauth-tokens] the renewed sign-in of ${accountId} is not saved yet: ${outcome.error}`);
      }
      const tokens = parseTokensWire(raw);
      if (tokens) {
        unsaved.set(accountId, tokens);
        clearTimeout(timer);
        timer = setTimeout(saveWaiting, retryMs).unref();
      }
      return outcome;
    },
    getVerified: (accountId: AccountId) => unsaved.get(accountId) ?? store.getVerified(accountId),
    /** Whether the next start will find them. */
    isSaved(accountId: AccountId): boolean {
      try {
        return !unsaved.has(accountId) && store.getVerified(accountId) !== null;
      } catch {
        return false;
      }
    },
    remove,
    /** Removes what no mailbox stands for, since the program ended in the middle of a sign-in. */
    sweep(): void {
      for (const accountId of store.read().accounts.keys()) {
        if (isExpected(accountId)) continue;
        try {
          store.remove(accountId);
        } catch (error) {
          warn(`[tavren-mail][oauth-tokens] a forgotten sign-in stays until the next start: ${writeFailure(error)}`);
        }
      }
    },
    /** Once the engine has ended, and nothing newer can come. */
    stop(): void {
      saveWaiting();
      clearTimeout(timer);
    },
  };
}
