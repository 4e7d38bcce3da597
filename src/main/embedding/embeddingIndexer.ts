/**
 * Gives messages their vectors, batch by batch, and says how many of them have one. A failure is never thrown at whoever
 * searches or listens: it is an answer, and the status of the index tells its kind.
 */
import { setTimeout as delay } from 'node:timers/promises';
import type { AccountId } from '../../engine/accounts.ts';
import { clearMiniLmIndexDegraded, logEmbedderIndexFailureOnce, type MiniLmIndexErrorClass } from './embedderStatus.ts';
import { prepareEmbedText } from './embedText.ts';
import type {
  Embedder,
  EmbeddingVectorStore,
  IndexMissingResult,
  IndexMissingStopReason,
  IndexResult,
  MissingEmbedding,
} from './types.ts';
import { createVectorPace } from './vectorPace.ts';

/** A text takes some 25 ms, and a search may wait for a whole batch. */
export const EMBED_INDEX_BATCH_SIZE = 16;
/** The settings show a new count after so many. Who wants a whole account indexed in one run says more. */
export const PROACTIVE_INDEX_MAX_MESSAGES = 64;
/** The number of messages is what bounds a run; this one holds should they come singly. */
const PROACTIVE_INDEX_MAX_ROUNDS = 1000;
/** The model has a process of its own that lets others go first, so a pause would only make it idle. */
const PROACTIVE_INDEX_YIELD_MS = 0;
/** Below this share of vectors a search has one batch indexed first. */
export const EMBEDDING_COVERAGE_LAZY_THRESHOLD = 0.5;

export interface IndexBatchDeps {
  store: EmbeddingVectorStore;
  embedder: Embedder | undefined;
  batchSize?: number;
  nowMs?(): number;
  /** Asked again right before each vector is stored: after a "no", one that comes late is dropped. */
  shouldContinue?(): boolean;
  /** Messages that can have no vector. A batch leaves them out and adds those that it meets. */
  passedOver?: Set<string>;
}

export interface IndexMissingDeps extends IndexBatchDeps {
  maxRounds?: number;
  maxMessages?: number;
  yieldMs?: number;
  /** Without an idle test it has no effect. */
  preferIdle?: boolean;
  isIdle?(): boolean;
  yieldFn?(ms: number): Promise<unknown>;
}

interface ListedMessage extends MissingEmbedding {
  accountId: AccountId;
}

type Pace = ReturnType<typeof createVectorPace>;

const NOTHING = { attempted: 0, indexed: 0, skipped: 0 };

/** Indexes one batch. Rejects when a message can't be read. */
export async function ensureEmbeddingsIndexed(
  deps: IndexBatchDeps,
  accountIds: readonly AccountId[],
): Promise<IndexResult> {
  const { store, embedder, nowMs = Date.now, shouldContinue = () => true, passedOver = new Set() } = deps;
  if (!embedder || accountIds.length === 0) return { ...NOTHING, degraded: !embedder };
  const { modelVersion } = embedder;
  const pace = createVectorPace();
  /** Whoever turns the search off closes the file and ends the model in the middle of this: that is no failure. */
  const isFailure = (error: unknown, errorClass?: MiniLmIndexErrorClass) => {
    if (!shouldContinue()) return false;
    logEmbedderIndexFailureOnce(error, errorClass);
    return true;
  };

  let listed: ListedMessage[];
  try {
    listed = await listMissing({ ...deps, modelVersion, passedOver, pace }, accountIds);
  } catch (error) {
    return { ...NOTHING, degraded: isFailure(error, 'storage_read') };
  }

  const texts = new Map<ListedMessage, string>();
  for (const message of listed) {
    const content = store.getMessageText?.(message.messageId);
    const text = content && prepareEmbedText(content.subject, content.bodyText);
    if (text) texts.set(message, text);
    if (pace.isSpent()) await pace.rest();
  }

  const stored = new Set<ListedMessage>();
  const result = (degraded: boolean) => ({
    attempted: listed.length,
    indexed: stored.size,
    skipped: listed.length - stored.size,
    degraded,
  });
  // A text would start a model again that has just been ended.
  if (!shouldContinue()) return result(false);
  let vectors: Float32Array[];
  try {
    vectors = texts.size > 0 ? await embedder.embed([...texts.values()]) : [];
  } catch (error) {
    return { ...result(isFailure(error, 'inference')), skipped: listed.length - texts.size };
  }

  const indexedAtMs = nowMs();
  for (const [index, message] of [...texts.keys()].entries()) {
    if (pace.isSpent()) await pace.rest();
    if (!shouldContinue()) return result(false);
    const vector = vectors[index];
    if (!vector?.length) continue;
    try {
      store.upsert({ ...message, modelVersion, vector, indexedAtMs });
      stored.add(message);
    } catch (error) {
      if (!isFromDatabase(error)) continue;
      // A full or locked database takes none of the others either, and each try may wait for the lock.
      return result(isFailure(error));
    }
  }
  for (const message of listed) if (!stored.has(message)) passedOver.add(message.messageId);
  clearMiniLmIndexDegraded();
  return result(false);
}

/** Up to a batch of missing messages, taken from the accounts in their order. */
async function listMissing(
  {
    store,
    batchSize = EMBED_INDEX_BATCH_SIZE,
    modelVersion,
    passedOver,
    pace,
  }: IndexBatchDeps & { modelVersion: string; passedOver: Set<string>; pace: Pace },
  accountIds: readonly AccountId[],
): Promise<ListedMessage[]> {
  const limit = Math.max(1, batchSize);
  const listed: ListedMessage[] = [];
  for (const accountId of accountIds) {
    if (!accountId) continue;
    const missing = store
      .listMissing(accountId, modelVersion, limit + passedOver.size)
      .filter(({ messageId }) => !passedOver.has(messageId));
    listed.push(...missing.slice(0, limit - listed.length).map((message) => ({ ...message, accountId })));
    if (listed.length >= limit) break;
    if (pace.isSpent()) await pace.rest();
  }
  return listed;
}

const isFromDatabase = (error: unknown) =>
  error instanceof Error && 'code' in error && String(error.code).startsWith('SQLITE_');

/** Indexes batch after batch until nothing is missing or a limit is reached. Only the caller's own tests can make it reject. */
export async function indexMissingEmbeddings(
  deps: IndexMissingDeps,
  accountIds: readonly AccountId[],
): Promise<IndexMissingResult> {
  const { store, embedder, preferIdle = true, isIdle, shouldContinue = () => true, yieldFn = delay } = deps;
  const batchSize = Math.max(1, deps.batchSize ?? EMBED_INDEX_BATCH_SIZE);
  const maxRounds = Math.max(1, deps.maxRounds ?? PROACTIVE_INDEX_MAX_ROUNDS);
  const maxMessages = Math.max(1, deps.maxMessages ?? PROACTIVE_INDEX_MAX_MESSAGES);
  const pauseMs = Math.max(0, deps.yieldMs ?? PROACTIVE_INDEX_YIELD_MS);
  const passedOver = deps.passedOver ?? new Set();

  const totals = { ...NOTHING, rounds: 0 };
  const stop = (stoppedReason: IndexMissingStopReason) => ({
    ...totals,
    degraded: stoppedReason === 'degraded',
    stoppedReason,
  });
  if (!embedder) return stop('degraded');
  if (accountIds.length === 0) return stop('empty');

  for (;;) {
    if (!shouldContinue()) return stop('cancelled');
    if (preferIdle && isIdle && !isIdle()) return stop('busy');
    const asked = Math.min(batchSize, maxMessages - totals.attempted);
    let batch: IndexResult;
    try {
      batch = await ensureEmbeddingsIndexed({ ...deps, batchSize: asked, passedOver }, accountIds);
    } catch (error) {
      if (!shouldContinue()) return stop('cancelled');
      logEmbedderIndexFailureOnce(error);
      return stop('degraded');
    }
    totals.rounds += 1;
    totals.attempted += batch.attempted;
    totals.indexed += batch.indexed;
    totals.skipped += batch.skipped;
    if (batch.degraded) return stop('degraded');
    if (!shouldContinue()) return stop('cancelled');
    const isShort = batch.attempted < asked;
    if (isShort && !accountIds.some((id) => store.isStillLooking?.(id))) return stop('complete');
    if (totals.attempted >= maxMessages || totals.rounds >= maxRounds) return stop('budget');
    await yieldFn(pauseMs);
  }
}

/** The share of these conversations that have a vector, or undefined when nobody knows. */
export function embeddingCoverage(
  store: Pick<EmbeddingVectorStore, 'listForThreads'>,
  accountId: AccountId,
  threadIds: readonly string[],
  modelVersion: string,
): number | undefined {
  if (threadIds.length === 0) return 1;
  try {
    const rows = store.listForThreads(accountId, threadIds, modelVersion);
    const covered = new Set(rows.map(({ threadId }) => threadId));
    return threadIds.filter((threadId) => covered.has(threadId)).length / threadIds.length;
  } catch (error) {
    console.warn('[tavren-mail][embeddings] coverage unavailable', error);
    return undefined;
  }
}
