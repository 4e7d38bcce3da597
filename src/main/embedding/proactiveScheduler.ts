/** Indexes new mail some time after an account's synchronisation has settled. */
import type { AccountId } from '../../engine/accounts.ts';
import { SYSTEM_TIMERS, type TimerScheduler } from '../pace/timers.ts';
import { indexMissingEmbeddings, type IndexMissingDeps } from './embeddingIndexer.ts';
import type { Embedder, EmbeddingVectorStore } from './types.ts';

/** An account settles several times while its folders are looked through. */
export const PROACTIVE_INDEX_DEBOUNCE_MS = 3000;

export interface ProactiveEmbeddingDeps extends Omit<
  IndexMissingDeps,
  'store' | 'embedder' | 'shouldContinue' | 'passedOver'
> {
  /** Both are asked when a run is about to start; without one of them there is none. */
  getStore(): EmbeddingVectorStore | undefined;
  getEmbedder(): Embedder | undefined;
  debounceMs?: number;
  scheduler?: TimerScheduler;
}

export type ProactiveEmbeddingScheduler = ReturnType<typeof createProactiveEmbeddingScheduler>;

export function createProactiveEmbeddingScheduler(deps: ProactiveEmbeddingDeps) {
  const {
    getStore,
    getEmbedder,
    debounceMs = PROACTIVE_INDEX_DEBOUNCE_MS,
    scheduler = SYSTEM_TIMERS,
    ...limits
  } = deps;
  const { preferIdle = true, isIdle } = limits;
  const timers = new Map<AccountId, unknown>();
  const running = new Set<AccountId>();
  let isCancelled = false;

  async function indexAccount(accountId: AccountId): Promise<void> {
    const [store, embedder] = [getStore(), getEmbedder()];
    if (!store || !embedder || (preferIdle && isIdle && !isIdle())) return;
    await indexMissingEmbeddings({ ...limits, store, embedder, shouldContinue: () => !isCancelled }, [accountId]);
  }

  async function onQuiet(accountId: AccountId): Promise<void> {
    timers.delete(accountId);
    if (isCancelled || running.has(accountId)) return;
    running.add(accountId);
    try {
      await indexAccount(accountId);
    } catch (error) {
      console.warn('[tavren-mail][embeddings] new mail could not be indexed', error);
    } finally {
      running.delete(accountId);
    }
  }

  return {
    /** Never throws: it is called amid the delivery of the engine's events. */
    onSyncSettled(accountId: unknown): void {
      if (isCancelled || typeof accountId !== 'string' || !accountId.trim()) return;
      if (timers.has(accountId)) scheduler.clearTimer(timers.get(accountId));
      timers.set(
        accountId,
        scheduler.setTimer(() => void onQuiet(accountId), Math.max(0, debounceMs)),
      );
    },

    /** For good. A batch that is being worked on stores nothing any more. */
    cancel(): void {
      isCancelled = true;
      for (const timer of timers.values()) scheduler.clearTimer(timer);
      timers.clear();
    },

    isActive: () => timers.size > 0 || running.size > 0,
  };
}
