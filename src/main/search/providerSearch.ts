/**
 * Asks the mail provider to search too, for mail that is not on this computer. What was found here always stands: a
 * provider that fails adds nothing, and one that is too slow adds a warning.
 */
import { filterHeadersByQuery } from '../../data/search/matchThreads.ts';
import { translateSearchForProvider, type ProviderSearchDialect } from '../../data/search/providerDialects.ts';
import { parseSearchQuery } from '../../data/search/searchQuery.ts';
import type { AccountId } from '../../engine/accounts.ts';
import type { ThreadHeader } from '../../engine/mail.ts';
import type { EngineCommandPort } from '../engine/ports.ts';

export interface ProviderSearchRequest {
  accountId: AccountId;
  query: string;
}
export type ServerSearchFn = (request: ProviderSearchRequest) => Promise<ThreadHeader[]>;

export interface ServerSearchDeps {
  /** Without it only this computer is searched. */
  serverSearch?: ServerSearchFn | undefined;
  /** "imap" without one. An account without a dialect is not searched at its provider. */
  serverSearchDialect?:
    | ProviderSearchDialect
    | ((accountId: AccountId) => ProviderSearchDialect | undefined)
    | undefined;
  serverSearchTimeoutMs?: number | undefined;
}

export interface ServerSearchLegResult {
  headers: ThreadHeader[];
  timedOut: boolean;
  warning?: string;
}

/** The user waits for it, and it must be shorter than what the engine's own requests may take. */
export const SERVER_SEARCH_TIMEOUT_MS = 4000;

export class ServerSearchTimeoutError extends Error {
  override readonly name = 'ServerSearchTimeoutError';
  readonly timedOut = true;
}

export const serverSearchTimeoutWarning = (accountId: AccountId) => `server search timed out for ${accountId}`;

export function isServerSearchTimeout(error: unknown): boolean {
  const { name, timedOut } = (error ?? {}) as { name?: unknown; timedOut?: unknown };
  return name === 'ServerSearchTimeoutError' || timedOut === true;
}

const isUsableTime = (timeMs: number | undefined): timeMs is number => Number.isFinite(timeMs) && timeMs! > 0;

/** The call itself goes on; what it answers later is dropped. */
export async function raceWithTimeout<Answer>(call: Promise<Answer>, timeMs: number, label: string): Promise<Answer> {
  if (!isUsableTime(timeMs)) return call;
  const { promise: tooLate, reject } = Promise.withResolvers<never>();
  const timer = setTimeout(() => reject(new ServerSearchTimeoutError(`${label} timed out after ${timeMs}ms`)), timeMs);
  try {
    return await Promise.race([call, tooLate]);
  } finally {
    clearTimeout(timer);
  }
}

export function resolveDialect(
  { serverSearchDialect = 'imap' }: ServerSearchDeps,
  accountId: AccountId,
): ProviderSearchDialect | undefined {
  return typeof serverSearchDialect === 'function' ? serverSearchDialect(accountId) : serverSearchDialect;
}

export async function searchServerOneAccount(
  deps: ServerSearchDeps,
  accountId: AccountId,
  queryText: string,
): Promise<ServerSearchLegResult> {
  const nothing = { headers: [], timedOut: false };
  const { serverSearch, serverSearchTimeoutMs } = deps;
  if (!serverSearch || accountId.trim() === '' || queryText.trim() === '') return nothing;
  try {
    const dialect = resolveDialect(deps, accountId);
    if (!dialect) return nothing;
    const query = parseSearchQuery(queryText);
    const { providerQuery, localOnlyOperators, skipServer } = translateSearchForProvider(query, dialect);
    if (skipServer) return nothing;

    const found: unknown = await raceWithTimeout(
      serverSearch({ accountId, query: providerQuery }),
      isUsableTime(serverSearchTimeoutMs) ? serverSearchTimeoutMs : SERVER_SEARCH_TIMEOUT_MS,
      `server search (${accountId})`,
    );
    if (!Array.isArray(found)) return nothing;
    const headers = found as ThreadHeader[];
    if (localOnlyOperators.length > 0 || query.orGroups.length > 0) {
      return { headers: filterHeadersByQuery(headers, query), timedOut: false };
    }
    // A word that must occur may stand deep in a message that is not here; one that must not is looked for in what is.
    const { terms, excluded = [] } = query;
    const unwanted = { terms: terms.filter(({ negated }) => negated), orGroups: [], excluded };
    return { headers: filterHeadersByQuery(headers, unwanted), timedOut: false };
  } catch (error) {
    if (!isServerSearchTimeout(error)) return nothing;
    return { headers: [], timedOut: true, warning: serverSearchTimeoutWarning(accountId) };
  }
}

/** One text for an account and a conversation; no two pairs share one. */
export const searchHitDedupeKey = (accountId: AccountId, threadId: string) => JSON.stringify([accountId, threadId]);

/** Each conversation where it comes first. */
export function oncePerThread<Thread extends Pick<ThreadHeader, 'account_id' | 'thread_id'>>(
  threads: readonly Thread[],
): Thread[] {
  const seen = new Map<string, Thread>();
  for (const thread of threads) {
    const key = searchHitDedupeKey(thread.account_id, thread.thread_id);
    if (!seen.has(key)) seen.set(key, thread);
  }
  return [...seen.values()];
}

export async function mergeLocalHeadersWithServer(
  deps: ServerSearchDeps,
  accountId: AccountId,
  queryText: string,
  localHeaders: readonly ThreadHeader[],
  limit: number,
): Promise<{ headers: ThreadHeader[]; serverWarning?: string }> {
  // The provider's hits follow the local ones, so a full answer waits for nobody.
  if (localHeaders.length >= limit) return { headers: localHeaders.slice(0, limit) };
  const { headers, warning } = await searchServerOneAccount(deps, accountId, queryText);
  return {
    headers: oncePerThread([...localHeaders, ...headers]).slice(0, limit),
    ...(warning !== undefined && { serverWarning: warning }),
  };
}

/** Sends searches to whichever engine runs at the time. */
export function createProviderServerSearch(
  engine: () => Pick<EngineCommandPort, 'sendCommand' | 'nextRequestId'> | undefined,
): ServerSearchFn {
  return async function providerServerSearch({ accountId, query }) {
    const port = engine();
    if (!port) return [];
    const failed = (detail: string) => new Error(`server search failed for ${accountId}: ${detail}`);
    const answer = await port
      .sendCommand({ command: 'search', request_id: port.nextRequestId(), account_id: accountId, query })
      .catch((error: unknown) => {
        throw error instanceof Error ? error : failed(String(error));
      });
    if (answer?.event === 'search_results' && Array.isArray(answer.headers)) return answer.headers;
    throw failed(answer?.event === 'error' ? answer.message : `unexpected event '${answer?.event ?? 'none'}'`);
  };
}
