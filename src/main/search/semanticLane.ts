/**
 * Ranks conversations by how near they are to a query in meaning. Without a model or vectors the words that both share have to
 * do.
 */
import type { AccountId } from '../../engine/accounts.ts';
import type { ThreadHeader } from '../../engine/mail.ts';
import {
  EMBED_INDEX_BATCH_SIZE,
  EMBEDDING_COVERAGE_LAZY_THRESHOLD,
  embeddingCoverage,
  ensureEmbeddingsIndexed,
} from '../embedding/embeddingIndexer.ts';
import {
  type Conversation,
  type Embedder,
  type EmbeddingVectorStore,
  NEWEST,
  type SemanticLaneDeps,
  type StoredEmbedding,
} from '../embedding/types.ts';
import { rankByDenseCosine } from '../embedding/vectorMath.ts';
import { createVectorPace } from '../embedding/vectorPace.ts';
import { createPace } from '../pace/pace.ts';
import { raceWithTimeout } from './providerSearch.ts';
import { bestFirst, type Ranked } from './reciprocalRankFusion.ts';
import { rankByTfIdfCosine } from './tfIdf.ts';

export interface SemanticRanking {
  /** The nearest first. With embeddings, also of conversations that are no candidates. */
  ids: string[];
  /** Whether meaning was compared, and not only words. */
  usedEmbeddings: boolean;
}

/** Reading vectors holds up the main process, so a search reads them in several goes. */
const THREADS_AT_ONCE = 25;
/** Whoever searches by meaning often looks for old mail. So much of it is compared, and for so long. */
const MOST_THREADS = 20_000;
export const LONGEST_COMPARISON_MS = 300;
/** Two turns may follow each other, and what they leave in memory is cleared away in a third. */
const LONGEST_TURN_MS = 1;
/** A model whose process gets no memory or no processor must not keep anybody from the words. */
const SEMANTIC_TIMEOUT_MS = 4000;

export async function rankSemanticLane(
  deps: SemanticLaneDeps,
  accountId: AccountId,
  query: string,
  candidates: readonly ThreadHeader[],
  limit: number,
): Promise<SemanticRanking> {
  const { embedder, embeddingStore: store, isTurnedOn, semanticTimeoutMs = SEMANTIC_TIMEOUT_MS } = deps;
  let byMeaning: Ranked[] | undefined;
  if (!embedder || !store) noteDenseLaneUnavailable();
  // A search of many accounts goes on after the user has turned this off, and a text would start the model again.
  else if (candidates.length > 0 && isTurnedOn?.() !== false) {
    const threadIds = candidates.map(({ thread_id }) => thread_id);
    try {
      const ranking = rankByMeaning({ ...deps, embedder, store }, accountId, query, threadIds, limit);
      byMeaning = await raceWithTimeout(ranking, semanticTimeoutMs, 'the search model');
    } catch (error) {
      console.warn('[tavren-mail][search] meanings could not be compared, so words have to do', error);
    }
  }
  const ranked =
    byMeaning ??
    rankByTfIdfCosine(
      query,
      candidates.map((header) => ({ id: header.thread_id, text: headerText(header) })),
    );
  return { ids: ranked.slice(0, limit).map(({ id }) => id), usedEmbeddings: byMeaning !== undefined };
}

type DenseLane = SemanticLaneDeps & { embedder: Embedder; store: EmbeddingVectorStore };

/** None when there is nothing to compare. */
async function rankByMeaning(lane: DenseLane, accountId: AccountId, query: string, threadIds: string[], limit: number) {
  const { modelVersion } = lane.embedder;
  // The model has a process of its own, so both happen at the same time.
  let [rows, [wanted]] = await Promise.all([vectorsOf(lane, accountId, threadIds), lane.embedder.embed([query])]);
  const coverage = embeddingCoverage({ listForThreads: () => rows }, accountId, threadIds, modelVersion) ?? 1;
  const mayIndex = lane.lazyIndexOnSearch !== false && coverage < EMBEDDING_COVERAGE_LAZY_THRESHOLD;
  if (mayIndex && (await topUp(lane, accountId))) rows = await vectorsOf(lane, accountId, threadIds);
  if (rows.length === 0 || !wanted?.length) return undefined;
  const nearest = await nearestOf(rows, wanted, limit);
  return withOlderMail(lane, accountId, wanted, nearest, new Set(threadIds), limit);
}

async function nearestOf(rows: readonly StoredEmbedding[], wanted: Float32Array, limit: number): Promise<Ranked[]> {
  const pace = createPace(LONGEST_TURN_MS);
  const threads = [...Map.groupBy(rows, ({ threadId }) => threadId).values()];
  let nearest: Ranked[] = [];
  for (let from = 0; from < threads.length; from += THREADS_AT_ONCE) {
    const some = threads.slice(from, from + THREADS_AT_ONCE).flat();
    nearest = withNearer(nearest, rankByDenseCosine(wanted, meanPoolThreadEmbeddings(some)), limit);
    if (pace.isSpent()) await pace.rest();
  }
  return nearest;
}

function withNearer(nearest: Ranked[], others: Ranked[], limit: number): Ranked[] {
  const lowest = nearest.length < limit ? 0 : nearest.at(-1)!.score;
  const nearer = others.filter(({ score }) => score > lowest);
  return nearer.length > 0 ? [...nearest, ...nearer].sort(bestFirst).slice(0, limit) : nearest;
}

/** Goes back in time from the newest conversation. Those that are known have been compared. */
async function withOlderMail(
  { store, embedder, isTurnedOn, comparisonMs = LONGEST_COMPARISON_MS }: DenseLane,
  accountId: AccountId,
  wanted: Float32Array,
  ranked: Ranked[],
  known: ReadonlySet<string>,
  limit: number,
): Promise<Ranked[]> {
  const pace = createPace(LONGEST_TURN_MS);
  const endMs = performance.now() + comparisonMs;
  let nearest = ranked;
  let last: Conversation | undefined = NEWEST;
  for (let compared = 0; store.compareBefore && last && compared < MOST_THREADS; compared += THREADS_AT_ONCE) {
    const next = store.compareBefore(accountId, embedder.modelVersion, wanted, last, THREADS_AT_ONCE);
    const others = next.near.filter(({ id }) => !known.has(id));
    nearest = withNearer(nearest, others, limit);
    last = next.last;
    if (pace.isSpent()) await pace.rest();
    if (performance.now() > endMs || isTurnedOn?.() === false) break;
  }
  return nearest;
}

async function vectorsOf(
  { embedder, store }: DenseLane,
  accountId: AccountId,
  threadIds: string[],
): Promise<StoredEmbedding[]> {
  const pace = createVectorPace();
  const rows: StoredEmbedding[] = [];
  for (let from = 0; from < threadIds.length; from += THREADS_AT_ONCE) {
    const some = threadIds.slice(from, from + THREADS_AT_ONCE);
    for (const row of store.listForThreads(accountId, some, embedder.modelVersion)) rows.push(row);
    if (pace.isSpent()) await pace.rest();
  }
  return rows;
}

/** Whether there are more vectors now. A failure is none of the search's business: the index has its own status. */
async function topUp({ embedder, store, isTurnedOn }: DenseLane, accountId: AccountId): Promise<boolean> {
  const batch = {
    store,
    embedder,
    batchSize: EMBED_INDEX_BATCH_SIZE,
    ...(isTurnedOn && { shouldContinue: isTurnedOn }),
  };
  const { indexed } = await ensureEmbeddingsIndexed(batch, [accountId]).catch(() => ({ indexed: 0 }));
  return indexed > 0;
}

/** One vector for each conversation: the mean of those of its messages. */
export function meanPoolThreadEmbeddings(rows: readonly StoredEmbedding[]): { id: string; vector: Float32Array }[] {
  return Array.from(
    Map.groupBy(rows, ({ threadId }) => threadId),
    ([id, ofThread]) => {
      const mean = new Float32Array(ofThread[0]!.vector.length);
      for (const { vector } of ofThread) {
        if (vector.length !== mean.length) continue;
        for (let index = 0; index < mean.length; index++) mean[index]! += vector[index]! / ofThread.length;
      }
      return { id, vector: mean };
    },
  );
}

function headerText({ subject, snippet, participants }: ThreadHeader): string {
  const people = participants.flatMap(({ display_name, email }) => [display_name, email]);
  return [subject, snippet, ...people].filter(Boolean).join(' ');
}

let isUnavailabilityNoted = false;

/** As long as nobody has turned the search by meaning on, this is how it should be. */
function noteDenseLaneUnavailable(): void {
  if (isUnavailabilityNoted) return;
  isUnavailabilityNoted = true;
  console.info('[tavren-mail][search] no embedder or no vectors: mail is searched by its words');
}
