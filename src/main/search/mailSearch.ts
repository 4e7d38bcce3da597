/**
 * Answers the mail searches of the assistant and of outside agents, in one account or in all. Every answer says what it could
 * not look through, so that nobody takes a failure for "no such mail".
 */
import { fieldsOf, isFilledText } from '../../../bridge/values.ts';
import { searchLengthWarning } from '../../data/search/searchQuery.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { failureText } from '../../shared/failureText.ts';
import type { SemanticLaneDeps } from '../embedding/types.ts';
import {
  MAIL_SEARCH_MAX_LIMIT,
  searchOneAccountDetailed,
  type AccountSearchDeps,
  type AccountSearchResult,
} from './accountSearch.ts';
import { searchHitDedupeKey } from './providerSearch.ts';
import { reciprocalRankFusion } from './reciprocalRankFusion.ts';
import type { MailSearchHit } from './searchHit.ts';
import { LONGEST_COMPARISON_MS } from './semanticLane.ts';

export interface MailSearchDeps extends AccountSearchDeps {
  listAccountIds(): Promise<AccountId[]>;
  /** Searched when nobody names an account. */
  defaultAccountId?: (() => AccountId | undefined) | undefined;
}

export interface MailSearchRequest {
  query: string;
  accountId?: AccountId | undefined;
  allAccounts?: boolean | undefined;
  limit?: number | undefined;
}

/**
 * Error and threads can come together: a search of several accounts in which one failed still
 * returns what the others found.
 */
export interface MailSearchResult {
  threads: MailSearchHit[];
  query: string;
  all_accounts?: true;
  error?: string;
  warnings?: string[];
}

const MAIL_SEARCH_DEFAULT_LIMIT = 20;

/** What asks for less than one conversation gets the usual number. */
function clampLimit(limit = MAIL_SEARCH_DEFAULT_LIMIT): number {
  // NaN, zero and negative numbers fail the comparison and get 20, as does 0.5. Taking the minimum
  // before rounding down turns 7.9 into 7 and Infinity into the maximum. The default parameter
  // covers only undefined.
  return limit >= 1 ? Math.floor(Math.min(limit, MAIL_SEARCH_MAX_LIMIT)) : MAIL_SEARCH_DEFAULT_LIMIT;
}

export interface MailSearchSources extends Omit<MailSearchDeps, keyof SemanticLaneDeps> {
  /** Asked at each search: a model and its vectors come and go with the user's setting. */
  meaning(): SemanticLaneDeps;
}

/** The search as mail tools call it, with their arguments. */
export const createMailSearch =
  ({ meaning, ...deps }: MailSearchSources) =>
  (toolArgs: unknown) =>
    searchMailFromToolArgs({ ...deps, ...meaning() }, toolArgs);

/** Never rejects. */
export async function searchMail(deps: MailSearchDeps, request: MailSearchRequest): Promise<MailSearchResult> {
  const query = request.query.trim();
  if (query === '') return { threads: [], query, error: 'query required' };
  const limit = clampLimit(request.limit);
  const named = isFilledText(request.accountId) ? request.accountId.trim() : undefined;
  try {
    // An explicit allAccounts decides, even against a named account; left out, it is true just
    // when no account is named. The await keeps a rejection inside this try, where it becomes an
    // error in the answer.
    if (request.allAccounts ?? named === undefined) return await searchAllAccounts(deps, query, limit);
    // Without a name this is reached only when allAccounts is false, so the default account is not
    // what a bare query searches.
    const accountId = named ?? defaultAccountOf(deps);
    if (!accountId) return { threads: [], query, error: 'account_id required (or all_accounts:true)' };
    const found = await searchOneAccountDetailed(deps, accountId, query, limit);
    // A local warning becomes the error only when there are no hits, since an empty list would
    // otherwise read as "no such mail". It stands among the warnings in either case.
    return {
      threads: found.hits,
      query,
      ...(found.hits.length === 0 && found.localWarning !== undefined && { error: found.localWarning }),
      ...withWarnings([searchLengthWarning(query), ...warningsOf(found)]),
    };
  } catch (error) {
    return { threads: [], query, error: failureText(error, 'the search failed') };
  }
}

/** The arguments come from a language model or another program, so each may be anything. */
export async function searchMailFromToolArgs(deps: MailSearchDeps, args: unknown): Promise<MailSearchResult> {
  // A value of the wrong type counts as left out, not converted: a limit of "5" gives the usual
  // 20, and a query that is no string ends as "query required".
  const { query, account_id, all_accounts, limit } = fieldsOf(args);
  return searchMail(deps, {
    query: typeof query === 'string' ? query : '',
    accountId: typeof account_id === 'string' ? account_id : undefined,
    allAccounts: typeof all_accounts === 'boolean' ? all_accounts : undefined,
    limit: typeof limit === 'number' ? limit : undefined,
  });
}

/** One account after another. Their hits take turns: scores of different accounts can't be compared. */
async function searchAllAccounts(deps: MailSearchDeps, query: string, limit: number): Promise<MailSearchResult> {
  // This one array gathers the warnings of the whole search: accountsToSearch adds to it, then
  // each account does. It may hold undefined until withWarnings filters it.
  const warnings = [searchLengthWarning(query)];
  const rankings: string[][] = [];
  const hits = new Map<string, MailSearchHit>();
  let failed = 0;
  let unread: string | undefined;
  const accountIds = await accountsToSearch(deps, warnings);
  // The accounts share the time for comparing older mail, so that many accounts don't multiply the
  // wait: with three, each gets 300 / 3 = 100 ms. With none the division gives Infinity, but then
  // the loop doesn't run.
  const shared = { ...deps, comparisonMs: LONGEST_COMPARISON_MS / accountIds.size };
  for (const accountId of accountIds) {
    // A failure is caught for each account, so the hits of the others survive it.
    try {
      const found = await searchOneAccountDetailed(shared, accountId, query, limit);
      warnings.push(...warningsOf(found));
      unread ??= found.localWarning;
      // The key holds account and conversation, so equal thread ids in two accounts remain two
      // hits.
      const ranking = found.hits.map((hit) => [searchHitDedupeKey(hit.account_id, hit.thread_id), hit] as const);
      rankings.push(ranking.map(([key]) => key));
      for (const [key, hit] of ranking) {
        // Should a key come twice, the copy with the higher score is kept.
        const known = hits.get(key);
        if (!known || hit.score > known.score) hits.set(key, hit);
      }
    } catch (error) {
      failed++;
      console.warn('[tavren-mail][search] an account could not be searched', error);
    }
  }
  // Failed accounts outrank the first local warning, which counts as an error only if no account
  // found anything.
  const error = failed > 0 ? `${failed} account(s) failed during search` : hits.size === 0 ? unread : undefined;
  // Fusion replaces each hit's own score. The first hits of two accounts both get 1/61 and the
  // second ones 1/62, so they alternate, with ties settled by key. Each ranked key was also stored
  // in hits, so the lookup finds one.
  return {
    threads: reciprocalRankFusion(rankings)
      .slice(0, limit)
      .map(({ id, score }) => ({ ...hits.get(id)!, score })),
    query,
    all_accounts: true,
    ...(error !== undefined && { error }),
    ...withWarnings(warnings),
  };
}

/**
 * The set drops duplicate ids. If the list fails or holds no usable id, the default account stands
 * in; without one the set is empty.
 */
async function accountsToSearch(deps: MailSearchDeps, warnings: (string | undefined)[]): Promise<Set<AccountId>> {
  const accountIds = new Set<AccountId>();
  try {
    for (const accountId of await deps.listAccountIds()) if (isFilledText(accountId)) accountIds.add(accountId);
  } catch {
    warnings.push('the list of accounts could not be read');
  }
  const otherwise = accountIds.size === 0 ? defaultAccountOf(deps) : undefined;
  return otherwise ? new Set([otherwise]) : accountIds;
}

/**
 * Both callers test for a falsy value, so a blank id counts as no default.
 */
const defaultAccountOf = ({ defaultAccountId }: MailSearchDeps) => defaultAccountId?.()?.trim();

const warningsOf = ({ localWarning, serverWarning }: AccountSearchResult) => [localWarning, serverWarning];

/**
 * Gives an empty object when nothing was said, so that spreading it leaves the key out of the
 * answer.
 */
function withWarnings(said: (string | undefined)[]): Pick<MailSearchResult, 'warnings'> {
  const warnings = said.filter((warning) => warning !== undefined);
  return warnings.length > 0 ? { warnings } : {};
}
