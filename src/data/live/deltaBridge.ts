/** Carries the engine's changes into a collection: all that arrive within one short window as a single batch. */
import type { EngineEvent } from '../../engine/events.ts';
import type { ThreadHeader } from '../../engine/mail.ts';
import type { ScopePredicate } from './listRules.ts';
import type { CollectionChange, ThreadCollection } from './threadCollection.ts';

/** Short enough to look immediate, long enough for the bursts of a first synchronisation. */
export const DEBOUNCE_MS = 50;

export interface Scheduler {
  now(): number;
  schedule(delayMs: number, callback: () => void): () => void;
}

export const realScheduler: Scheduler = {
  now: () => Date.now(),
  schedule(delayMs, callback) {
    const timer = setTimeout(callback, delayMs);
    return () => clearTimeout(timer);
  },
};

export class DeltaBridge {
  /** Flushes that changed the collection. */
  batchedUpdateCount = 0;
  readonly #collection: ThreadCollection;
  readonly #scheduler: Scheduler;
  readonly #inScope: ScopePredicate | undefined;
  #upserts = new Map<string, ThreadHeader>();
  #removals = new Set<string>();
  #cancelFlush: (() => void) | undefined;

  constructor(collection: ThreadCollection, scheduler: Scheduler = realScheduler, inScope?: ScopePredicate) {
    this.#collection = collection;
    this.#scheduler = scheduler;
    this.#inScope = inScope;
  }

  ingest(event: EngineEvent): void {
    if (event.event !== 'delta') return;
    for (const header of event.added) this.#stage(header);
    for (const header of event.updated) this.#stage(header);
    for (const threadId of event.removed) this.#stageRemoval(threadId);
    // The window is fixed by the first change in it: a stream without a pause still reaches the page.
    if (this.#cancelFlush) return;
    let hasRun = false;
    const cancel = this.#scheduler.schedule(DEBOUNCE_MS, () => {
      hasRun = true;
      this.flush();
    });
    if (!hasRun) this.#cancelFlush = cancel;
  }

  flush(): CollectionChange | undefined {
    this.#cancelFlush?.();
    this.#cancelFlush = undefined;
    if (this.#upserts.size === 0 && this.#removals.size === 0) return undefined;
    const upserts = [...this.#upserts.values()];
    const removals = [...this.#removals];
    this.#upserts = new Map();
    this.#removals = new Set();
    this.batchedUpdateCount += 1;
    return this.#collection.applyBatch(upserts, removals);
  }

  #stage(header: ThreadHeader): void {
    const { thread_id: threadId } = header;
    const isMember = this.#inScope ? this.#inScope(header) : true;
    const isListed = () => this.#upserts.has(threadId) || this.#collection.get(threadId) !== undefined;
    if (isMember || (isMember === undefined && isListed())) {
      this.#removals.delete(threadId);
      this.#upserts.set(threadId, header);
    } else if (isMember === false && isListed()) this.#stageRemoval(threadId);
  }

  #stageRemoval(threadId: string): void {
    this.#upserts.delete(threadId);
    this.#removals.add(threadId);
  }
}
