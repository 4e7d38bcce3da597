/** Indexes all missing mail of the accounts while the search by meaning is on, tells how far it is, and erases it all. */
import type { AccountId } from '../../engine/accounts.ts';
import { logEmbedderIndexFailureOnce } from './embedderStatus.ts';
import { indexMissingEmbeddings, PROACTIVE_INDEX_MAX_MESSAGES, type IndexMissingDeps } from './embeddingIndexer.ts';
import type { IndexMissingResult, IndexMissingStopReason, SemanticIndexingProgress } from './types.ts';

export interface SemanticSearchControllerDeps extends Pick<
  IndexMissingDeps,
  'store' | 'embedder' | 'batchSize' | 'yieldMs' | 'nowMs' | 'yieldFn'
> {
  /** Messages between two reports of progress. */
  chunkMessages?: number;
  onProgress?(progress: SemanticIndexingProgress): void;
}

export type SemanticSearchController = ReturnType<typeof createSemanticSearchController>;

const NOTHING = { attempted: 0, indexed: 0, skipped: 0, rounds: 0 };

export function createSemanticSearchController(deps: SemanticSearchControllerDeps) {
  const { store, embedder, chunkMessages = PROACTIVE_INDEX_MAX_MESSAGES, onProgress, ...pacing } = deps;
  /** Moves on with every start and stop: a run that began under another number ends. */
  let generation = 0;
  let inFlight: Promise<unknown> | undefined;
  let progress: SemanticIndexingProgress = { ...NOTHING, active: false };

  function report(next: SemanticIndexingProgress): void {
    progress = next;
    try {
      onProgress?.(next);
    } catch (error) {
      console.warn('[tavren-mail][embeddings] the progress could not be told', error);
    }
  }

  async function run(accountIds: readonly AccountId[], shouldContinue: () => boolean): Promise<IndexMissingResult> {
    // Not what the run before it had done: the count would fall with the first new message.
    report({ ...NOTHING, active: true });

    const totals = { ...NOTHING };
    let stoppedReason: IndexMissingStopReason = 'empty';
    const limits = { ...pacing, store, embedder, maxMessages: Math.max(1, chunkMessages) };
    const passedOver = new Set<string>();
    const order = embedder ? [...accountIds] : [];
    while (order.length > 0) {
      const chunk = await indexMissingEmbeddings({ ...limits, shouldContinue, passedOver }, order).catch(
        (error: unknown) => {
          logEmbedderIndexFailureOnce(error);
          return { ...NOTHING, stoppedReason: 'degraded' as const };
        },
      );
      totals.attempted += chunk.attempted;
      totals.indexed += chunk.indexed;
      totals.skipped += chunk.skipped;
      totals.rounds += chunk.rounds;
      stoppedReason = chunk.stoppedReason;
      report({ ...totals, active: true });
      if (stoppedReason !== 'budget') break;
      // Each account's newest mail comes before the old mail of the first.
      order.push(order.shift()!);
    }

    report({ ...totals, active: false, stoppedReason });
    return { ...totals, degraded: !embedder || stoppedReason === 'degraded', stoppedReason };
  }

  /** Two runs would index the same messages, and one beside an erase would bring back what is just going. */
  function inTurn<Value>(work: () => Promise<Value>): Promise<Value> {
    const turn = inFlight ? inFlight.then(work, work) : work();
    inFlight = turn;
    const forget = () => {
      if (inFlight === turn) inFlight = undefined;
    };
    turn.then(forget, forget);
    return turn;
  }

  async function erase(accountIds: readonly AccountId[]): Promise<number> {
    if (!store.pruneAccount) {
      throw new Error('semantic search: this embedding store cannot delete vectors (pruneAccount unsupported)');
    }
    let erased = 0;
    for (const accountId of accountIds) {
      if (accountId) erased += await store.pruneAccount(accountId);
    }
    report({ ...NOTHING, active: false });
    return erased;
  }

  return {
    /** Ends the run before it, and never rejects. */
    start(accountIds: readonly AccountId[]): Promise<IndexMissingResult> {
      generation += 1;
      const own = generation;
      return inTurn(() => run(accountIds, () => generation === own));
    },

    /** Stores nothing any more, though the run itself ends a moment later. */
    stop(): void {
      generation += 1;
    },

    /** Answers how many vectors were erased. Rejects when one can't be: what was erased before it stays so. */
    stopAndDelete(accountIds: readonly AccountId[]): Promise<number> {
      generation += 1;
      return inTurn(() => erase(accountIds));
    },

    progress: () => progress,
    isActive: () => progress.active,
  };
}
