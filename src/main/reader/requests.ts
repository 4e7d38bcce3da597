/** Checks what pages ask of the reader. Nothing is mended: a request of the wrong shape is refused with the reason. */
import { isFilledText, isNonEmptyText, isOneOf } from '../../../bridge/values.ts';
import {
  clampPage,
  DEFAULT_SEARCH_LIMIT,
  MAX_PAGE,
  THREAD_MATCH_KINDS,
  type CountThreadsRequest,
  type ListThreadsRequest,
  type SearchRequest,
  type ThreadIdsMatchingRequest,
  type ThreadRefsRequest,
} from '../../data/readerPort.ts';
import {
  isThreadListFilter,
  isThreadListSort,
  isThreadView,
  MAX_LISTED_KEYS,
  MAX_SCOPE_ACCOUNTS,
} from '../../data/threadLists.ts';

type Fields = Record<string, unknown>;

const isObject = (value: unknown): value is Fields => typeof value === 'object' && value !== null;

function requestFields(request: unknown, label: string): Fields & { accountId: string } {
  if (!isObject(request)) throw new Error(`${label}: malformed request`);
  if (!isNonEmptyText(request['accountId'])) throw new Error(`${label}: non-empty accountId required`);
  return request as Fields & { accountId: string };
}

function textList(fields: Fields, name: string, maxLength: number, label: string): string[] | undefined {
  const value = fields[name];
  if (value === undefined) return undefined;
  const isList = Array.isArray(value) && value.length <= maxLength && value.every((item) => typeof item === 'string');
  if (!isList) throw new Error(`${label}: ${name} must be a list of at most ${maxLength} texts`);
  return value;
}

function oneOf<Value>(value: unknown, is: (value: unknown) => value is Value, failure: string): Value | undefined {
  if (value === undefined || is(value)) return value;
  throw new Error(failure);
}

/** Leaves out what the request left out. */
function present<Part extends object>(part: Part): Part {
  return Object.fromEntries(Object.entries(part).filter(([, value]) => value !== undefined)) as Part;
}

export function parseScopeFields(request: unknown, label: string): CountThreadsRequest {
  const fields = requestFields(request, label);
  const { accountId, folder } = fields;
  if (folder !== null && typeof folder !== 'string') throw new Error(`${label}: folder must be a string or null`);
  return present({
    accountId,
    folder,
    accountIds: textList(fields, 'accountIds', MAX_SCOPE_ACCOUNTS, label),
    view: oneOf(fields['view'], isThreadView, `${label}: unknown view`),
    filter: oneOf(fields['filter'], isThreadListFilter, `${label}: unknown filter`),
    sort: oneOf(fields['sort'], isThreadListSort, `${label}: unknown sort`),
    vipEmails: textList(fields, 'vipEmails', MAX_LISTED_KEYS, label),
    snoozedMessageIds: textList(fields, 'snoozedMessageIds', MAX_LISTED_KEYS, label),
  });
}

export function parseListThreadsRequest(request: unknown): ListThreadsRequest {
  const scope = parseScopeFields(request, 'list-threads');
  const { limit, offset } = request as Fields;
  if (typeof limit !== 'number' || typeof offset !== 'number') {
    throw new Error('list-threads: numeric limit + offset required');
  }
  return { ...scope, limit: clampPage(limit), offset };
}

export function parseSearchRequest(request: unknown): SearchRequest {
  const fields = requestFields(request, 'search');
  const { accountId, query, limit, folder, localOnly } = fields;
  if (typeof query !== 'string') throw new Error('search: query string required');
  const accountIds = textList(fields, 'accountIds', MAX_SCOPE_ACCOUNTS, 'search');
  if (folder !== undefined && folder !== null && typeof folder !== 'string') {
    throw new Error('search: folder must be a string or null');
  }
  return present({
    accountId,
    query,
    limit: typeof limit === 'number' ? clampPage(limit) : DEFAULT_SEARCH_LIMIT,
    accountIds,
    folder,
    localOnly: localOnly === true || undefined,
  });
}

export function parseThreadIdsMatchingRequest(request: unknown): ThreadIdsMatchingRequest {
  const label = 'thread-ids-matching';
  const { accountId, folder, kind, key } = requestFields(request, label);
  if (!isNonEmptyText(folder)) throw new Error(`${label}: non-empty folder required`);
  if (!isOneOf(THREAD_MATCH_KINDS, kind)) {
    throw new Error(`${label}: kind must be 'sender' | 'domain' | 'subject'`);
  }
  if (typeof key !== 'string') throw new Error(`${label}: key string required`);
  return { accountId, folder, kind, key };
}

export function parseThreadRefsRequest(request: unknown): ThreadRefsRequest {
  const label = 'thread-refs';
  const { accountId, threadIds = null } = requestFields(request, label);
  return { accountId, threadIds: textList({ threadIds }, 'threadIds', MAX_PAGE, label)! };
}

export function parseThreadRequest(request: unknown): { threadId: string; accountId?: string } {
  const { threadId, accountId } = isObject(request) ? request : {};
  if (!isNonEmptyText(threadId)) throw new Error('get-thread: non-empty threadId required');
  if (accountId === undefined) return { threadId };
  if (!isFilledText(accountId)) {
    throw new Error('get-thread: accountId must be a non-empty string when given');
  }
  return { threadId, accountId };
}
