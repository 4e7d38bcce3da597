/** Checks what pages ask of the reader. Nothing is mended: a request of the wrong shape is refused with the reason. */
import * as z from 'zod';
import { isFilledText } from '../../../bridge/values.ts';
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
  type ThreadListFilter,
  type ThreadListSort,
  type ThreadView,
} from '../../data/threadLists.ts';
import { anyNumber, present } from '../channels/schemas.ts';

const MALFORMED = 'malformed request';

/** The first fault, in the order of the fields, is the reason. */
function parse<Schema extends z.ZodType<object>>(schema: Schema, request: unknown, label: string): z.output<Schema> {
  const { data, error } = schema.safeParse(request);
  if (error) throw new Error(`${label}: ${error.issues[0]!.message}`);
  return present(data);
}

const filled = (reason: string) => z.string(reason).min(1, reason);

function textList(name: string, most: number) {
  const reason = `${name} must be a list of at most ${most} texts`;
  return z.array(z.string(reason), reason).max(most, reason);
}

const accountId = filled('non-empty accountId required');
const folder = z.string('folder must be a string or null').nullable();
const accountIds = textList('accountIds', MAX_SCOPE_ACCOUNTS).optional();

const SCOPE = z.object(
  {
    accountId,
    folder,
    accountIds,
    view: z.custom<ThreadView>(isThreadView, 'unknown view').optional(),
    filter: z.custom<ThreadListFilter>(isThreadListFilter, 'unknown filter').optional(),
    sort: z.custom<ThreadListSort>(isThreadListSort, 'unknown sort').optional(),
    fromEnd: z.literal(true, 'fromEnd must be true where it is given').optional(),
    vipEmails: textList('vipEmails', MAX_LISTED_KEYS).optional(),
    snoozedMessageIds: textList('snoozedMessageIds', MAX_LISTED_KEYS).optional(),
  },
  MALFORMED,
);

const pageNumber = z.custom<number>((value) => typeof value === 'number', 'numeric limit + offset required');
const LIST_THREADS = SCOPE.extend({ limit: pageNumber.transform(clampPage), offset: pageNumber });

const SEARCH = z.object(
  {
    accountId,
    query: z.string('query string required'),
    accountIds,
    folder: folder.optional(),
    limit: anyNumber.transform(clampPage).catch(DEFAULT_SEARCH_LIMIT),
    localOnly: z.literal(true).optional().catch(undefined),
  },
  MALFORMED,
);

const THREAD_IDS_MATCHING = z.object(
  {
    accountId,
    folder: filled('non-empty folder required'),
    kind: z.enum(THREAD_MATCH_KINDS, "kind must be 'sender' | 'domain' | 'subject'"),
    key: z.string('key string required'),
  },
  MALFORMED,
);

const THREAD_REFS = z.object({ accountId, threadIds: textList('threadIds', MAX_PAGE) }, MALFORMED);

const NO_THREAD = 'non-empty threadId required';
const THREAD = z.object(
  {
    threadId: filled(NO_THREAD),
    accountId: z.unknown().refine(isFilledText, 'accountId must be a non-empty string when given').optional(),
  },
  NO_THREAD,
);

export const parseScopeFields = (request: unknown, label: string): CountThreadsRequest => parse(SCOPE, request, label);

export const parseListThreadsRequest = (request: unknown): ListThreadsRequest =>
  parse(LIST_THREADS, request, 'list-threads');

export const parseSearchRequest = (request: unknown): SearchRequest => parse(SEARCH, request, 'search');

export const parseThreadIdsMatchingRequest = (request: unknown): ThreadIdsMatchingRequest =>
  parse(THREAD_IDS_MATCHING, request, 'thread-ids-matching');

export const parseThreadRefsRequest = (request: unknown): ThreadRefsRequest =>
  parse(THREAD_REFS, request, 'thread-refs');

export const parseThreadRequest = (request: unknown): { threadId: string; accountId?: string } =>
  parse(THREAD, request, 'get-thread');
