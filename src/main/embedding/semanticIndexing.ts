/** Gives mail its vectors while the search by meaning is on: first all that is there, then what each synchronisation brings. */
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { AccountId } from '../../engine/accounts.ts';
import { logEmbedderIndexFailureOnce } from './embedderStatus.ts';
import { createProactiveEmbeddingScheduler } from './proactiveScheduler.ts';
import { createSemanticSearchController } from './semanticController.ts';
import type { Embedder, EmbeddingVectorStore, SemanticIndexingProgress } from './types.ts';

export interface SemanticIndexingPorts {
  store: EmbeddingVectorStore & { pruneDeletedMail(): Promise<unknown> };
  embedder: Embedder;
  /** Rejects when nobody knows them now. */
  accountIds(): Promise<AccountId[]>;
  /** Whether nobody works in the application. */
  isAway(): boolean;
}

/** Comparing all vectors with the mail takes a moment. */
const TIDY_EVERY_MS = 60 * 60_000;

export interface SemanticIndexing {
  progress(): SemanticIndexingProgress;
  onSyncSettled(accountId: AccountId): void;
  onNewMail(accountId: AccountId): void;
  /** Nothing more is stored after the call. Settles when nothing more is read either, for which the model must be stopped. */
  end(): Promise<void>;
}

export function beginSemanticIndexing({ store, embedder, accountIds, isAway }: SemanticIndexingPorts) {
  const controller = createSemanticSearchController({ store, embedder });
  const sources = { getStore: () => store, getEmbedder: () => embedder };
  // Beside a run of the controller they would read the same mail.
  const schedulers = [
    // What a synchronisation usually brings is done in a moment.
    createProactiveEmbeddingScheduler({ ...sources, isIdle: () => !controller.isActive() && !isAway() }),
    createProactiveEmbeddingScheduler({
      ...sources,
      isIdle: () => !controller.isActive() && isAway(),
      maxMessages: Infinity,
    }),
  ];
  /** Those whose mail was complete once since this began. */
  const settled = new Set<AccountId>();
  let isBehind = false;
  let isOver = false;
  let tidiedMs = -Infinity;

  async function catchUp(): Promise<void> {
    isBehind = false;
    let accounts: AccountId[];
    try {
      accounts = await accountIds();
    } catch (error) {
      isBehind = true;
      return logEmbedderIndexFailureOnce(error);
    }
    if (isOver) return;
    const { stoppedReason } = await controller.start(accounts);
    // A full disk has room again one day, and a locked file is let go.
    if (stoppedReason === 'degraded') isBehind = true;
    if (stoppedReason === 'complete') await tidyUp();
  }

  /** Mail that was deleted leaves nothing behind. */
  async function tidyUp(): Promise<void> {
    if (isOver || performance.now() - tidiedMs < TIDY_EVERY_MS) return;
    tidiedMs = performance.now();
    try {
      await store.pruneDeletedMail();
    } catch (error) {
      if (!isOver) console.warn('[tavren-mail][embeddings] vectors of deleted mail could not be erased', error);
    }
  }

  function onNewMail(accountId: AccountId): void {
    for (const scheduler of schedulers) scheduler.onSyncSettled(accountId);
  }

  void catchUp();
  return {
    progress: controller.progress,
    onSyncSettled(accountId: AccountId): void {
      // Of a new mailbox all mail has only just come, and the settings show how far it is.
      if (!settled.has(accountId)) isBehind = true;
      settled.add(accountId);
      if (isBehind) {
        if (!controller.isActive()) void catchUp();
      } else if (isAway()) void tidyUp();
      // Also after catching up: the text of the newest mail may have been on its way.
      onNewMail(accountId);
    },
    onNewMail,
    async end(): Promise<void> {
      isOver = true;
      for (const scheduler of schedulers) scheduler.cancel();
      // Of no account: it settles once the run has ended.
      await controller.stopAndDelete([]);
      while (schedulers.some((scheduler) => scheduler.isActive())) await nextTurn();
    },
  } satisfies SemanticIndexing;
}
