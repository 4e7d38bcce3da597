/**
 * Searches one account by its words, by what it means, and at its provider. What lies on this computer comes first and never
 * waits for the provider; a source that fails only leaves out its hits.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { MAX_PAGE } from '../../data/readerPort.ts';
import { beginningOf } from '../../data/search/searchQuery.ts';
import type { AccountId } from '../../engine/accounts.ts';
import type { ThreadHeader } from '../../engine/mail.ts';
import type { SemanticLaneDeps } from '../embedding/types.ts';
import { createPace } from '../pace/pace.ts';
import { oncePerThread, searchServerOneAccount, type ServerSearchDeps } from './providerSearch.ts';
import { reciprocalRankFusion } from './reciprocalRankFusion.ts';
import { matchKind, serverHeaderToHit, toHit, type MailSearchHit } from './searchHit.ts';
import { rankSemanticLane } from './semanticLane.ts';

export interface MailSearchReader {
  readonly isLive: boolean;
  /** By words; the newest first. */
  search(request: { accountId: AccountId; query: string; limit: number }): Promise<ThreadHeader[]>;
  /** The newest of the whole account. */
  listThreads(request: { accountId: AccountId; folder: null; limit: number; offset: number }): Promise<ThreadHeader[]>;
  getThreadHeader(request: { accountId: AccountId; threadId: string }): Promise<ThreadHeader | null>;
  /** Opens the store when it is there by now. */
  getInitialPageForAccount?(accountId: AccountId): Promise<unknown>;
  /** Why there is mail that can't be read. */
  brokenStore?(): Error | undefined;
}

export interface AccountSearchDeps extends SemanticLaneDeps, ServerSearchDeps {
  reader: MailSearchReader;
  /** Whether the account's mail can be read; the reader is asked without it. */
  ensureReader?: ((accountId: AccountId) => Promise<boolean>) | undefined;
}

export interface AccountSearchResult {
  hits: MailSearchHit[];
  /** The mail on this computer could not be looked through, so nothing found says nothing. */
  localWarning?: string;
  serverWarning?: string;
}

export const MAIL_SEARCH_MAX_LIMIT = 100;
/** Each way of searching finds more than is wanted, so that what two of them have found can come first. */
const LEXICAL_OVERSAMPLE = 4;
/** Without vectors, meaning is looked for among the newest conversations, and among what the words have found. */
const SEMANTIC_CANDIDATE_LIMIT = MAX_PAGE;
const LONGEST_TURN_MS = 4;

const localSearchWarning = (accountId: AccountId) =>
  `local search failed for ${accountId}: mail that matches may be missing here`;

export async function searchOneAccountDetailed(
  deps: AccountSearchDeps,
  accountId: AccountId,
  query: string,
  limit: number,
): Promise<AccountSearchResult> {
  if (accountId.trim() === '' || query.trim() === '') return { hits: [] };
  const isReadable = (await ensureLive(deps, accountId)) && deps.reader.isLive;
  const local = isReadable
    ? await searchHere(deps, accountId, query, limit)
    : { hits: [], ...(deps.reader.brokenStore?.() && { localWarning: localSearchWarning(accountId) }) };
  // The provider's hits would follow them.
  if (local.hits.length >= limit) return local;
  const { headers, warning } = await searchServerOneAccount(deps, accountId, query);
  return {
    ...local,
    hits: mergeLocalAndServerHits(local.hits, headers, limit),
    ...(warning !== undefined && { serverWarning: warning }),
  };
}

export async function searchOneAccount(
  deps: AccountSearchDeps,
  accountId: AccountId,
  query: string,
  limit: number,
): Promise<MailSearchHit[]> {
  return (await searchOneAccountDetailed(deps, accountId, query, limit)).hits;
}

/** A conversation that both have found keeps its local place, and says how it was found here. */
export function mergeLocalAndServerHits(
  localHits: readonly MailSearchHit[],
  serverHeaders: readonly ThreadHeader[],
  limit: number,
): MailSearchHit[] {
  return oncePerThread([...localHits, ...serverHeaders.map(serverHeaderToHit)]).slice(0, limit);
}

async function ensureLive({ ensureReader, reader }: AccountSearchDeps, accountId: AccountId): Promise<boolean> {
  if (ensureReader) return ensureReader(accountId);
  if (!reader.isLive) await reader.getInitialPageForAccount?.(accountId);
  return reader.isLive;
}

async function searchHere(
  deps: AccountSearchDeps,
  accountId: AccountId,
  query: string,
  limit: number,
): Promise<AccountSearchResult> {
  const { reader } = deps;
  const wanted = limit * LEXICAL_OVERSAMPLE;
  const headers = new Map<string, ThreadHeader>();
  const remember = (found: ThreadHeader[]) => found.forEach((header) => headers.set(header.thread_id, header));

  const lexical = await unlessItFails('words', async () => {
    const most = MAIL_SEARCH_MAX_LIMIT * LEXICAL_OVERSAMPLE;
    const found = await reader.search({ accountId, query, limit: Math.min(most, wanted) });
    remember(found);
    return found.map(({ thread_id }) => thread_id);
  });
  // Each read holds up the whole main process, so others get their turn in between.
  await nextTurn();
  const semantic = await unlessItFails('meaning', async () => {
    remember(await reader.listThreads({ accountId, folder: null, limit: SEMANTIC_CANDIDATE_LIMIT, offset: 0 }));
    await nextTurn();
    return rankSemanticLane(deps, accountId, beginningOf(query), [...headers.values()], wanted);
  });

  const [byWords, byMeaning] = [new Set(lexical), new Set(semantic?.ids)];
  const hits: MailSearchHit[] = [];
  const pace = createPace(LONGEST_TURN_MS);
  for (const { id, score } of reciprocalRankFusion([[...byWords], [...byMeaning]])) {
    if (hits.length >= limit) break;
    const header = headers.get(id) ?? (await reader.getThreadHeader({ accountId, threadId: id }));
    const match = matchKind(byWords.has(id), byMeaning.has(id));
    if (header) hits.push(toHit(header, score, match, semantic?.usedEmbeddings ?? false));
    if (pace.isSpent()) await pace.rest();
  }
  if (hits.length > 0 || (lexical && semantic)) return { hits };
  return { hits, localWarning: localSearchWarning(accountId) };
}

async function unlessItFails<Answer>(what: string, search: () => Promise<Answer>): Promise<Answer | undefined> {
  try {
    return await search();
  } catch (error) {
    console.warn(`[tavren-mail][search] mail could not be searched by its ${what}`, error);
    return undefined;
  }
}
