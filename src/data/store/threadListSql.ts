/** Turns a list's scope, filter and order into SQL over the whole scope, never over the rows that a page has loaded. */
import type { AccountId } from '../../engine/accounts.ts';
import { SNOOZED_PREFIX } from '../../engine/tasks.ts';
import {
  GMAIL_CATEGORY_IDS,
  GMAIL_IMPORTANT_LABEL,
  INBOX_FOLDER_KEY,
  MAX_LISTED_KEYS,
  MAX_SCOPE_ACCOUNTS,
  SnoozedViewUnavailableError,
  type GmailCategoryId,
  type ThreadListScope,
  type ThreadListSort,
  type ThreadQueryOptions,
} from '../threadLists.ts';
import { THREAD_SELECT } from './rows.ts';

export interface CompiledScope {
  /** What the scope is read from: folder membership `thread_label tl` or the conversations `thread t` themselves. */
  alias: 'tl' | 't';
  /** First the account, then the folder where there is one. */
  where: string[];
  /** In the order of the placeholders. */
  params: unknown[];
  /** The folder's key when the scope is exactly one folder, whose count the engine keeps. */
  plainFolder: string | null;
  /** Marks of their own gather the few conversations that it holds. */
  isNarrow?: boolean;
  /** Its own order is that in which the conversations come back. */
  isSnoozed?: boolean;
}

export interface CompiledQuery {
  sql: string;
  params: unknown[];
}

export const GMAIL_CATEGORY_IN_LIST = `(${GMAIL_CATEGORY_IDS.map((id) => `'${id}'`).join(', ')})`;

const SOURCE = { tl: 'thread_label tl', t: 'thread t' };
const JOINED_SOURCE = {
  tl: 'thread_label tl JOIN thread t ON t.thread_id = tl.thread_id AND t.account_id = tl.account_id',
  t: 'thread t',
};
/** Reads the conversations in the order of the list, and of each whether it belongs there. */
const ORDERED_SOURCE = {
  tl: 'thread t CROSS JOIN thread_label tl ON tl.thread_id = t.thread_id AND tl.account_id = t.account_id',
  t: 'thread t',
};

// The plus sign makes SQLite look under the conversation, not through the whole account.
const NOT_ONLY_TRASH_OR_SPAM = `EXISTS (
  SELECT 1 FROM thread_label nl
  WHERE nl.thread_id = t.thread_id AND +nl.account_id = t.account_id AND nl.folder NOT IN ('trash', 'spam'))`;

// Named folders, so that each look is a jump in the membership key. A pattern over all categories would read every
// row of every category again for each conversation of the Inbox.
const inCategory = (condition: string) => `EXISTS (
  SELECT 1 FROM thread_label cl
  WHERE cl.account_id = tl.account_id AND cl.folder ${condition} AND cl.thread_id = tl.thread_id)`;
const IN_CATEGORY = inCategory('= ?');
const IN_NO_CATEGORY = `NOT ${inCategory(`IN ${GMAIL_CATEGORY_IN_LIST}`)}`;

type Alias = CompiledScope['alias'];

/** Gathers the few conversations that a filter lets through, so that none of the others is read. */
const among = (alias: Alias, matching: string) =>
  `(${alias}.thread_id, ${alias}.account_id) IN (SELECT thread_id, account_id FROM ${matching})`;
export const amongStarred = (alias: Alias) => among(alias, 'message WHERE is_starred = 1');

const LEAD_EMAIL_NORMALISED = `lower(trim(json_extract(participants_json, '$[0].email')))`;
const SENDER_SORT_KEY = `coalesce(json_extract(t.participants_json, '$[0].display_name'),
  json_extract(t.participants_json, '$[0].email'))`;

export function accountPredicate(alias: string, accountIds: readonly AccountId[], params: unknown[]): string {
  const ids = accountIds.filter((id) => typeof id === 'string' && id.trim() !== '');
  if (ids.length === 0) throw new Error('DatabaseReader: a list scope needs at least one account id');
  if (ids.length > MAX_SCOPE_ACCOUNTS) {
    throw new Error(`DatabaseReader: at most ${MAX_SCOPE_ACCOUNTS} accounts per list scope`);
  }
  if (ids.length === 1) {
    params.push(ids[0]);
    return `${alias}.account_id = ?`;
  }
  params.push(JSON.stringify(ids));
  return `${alias}.account_id IN (SELECT value FROM json_each(?))`;
}

function boundedKeys(keys: readonly string[], what: string): readonly string[] {
  if (keys.length > MAX_LISTED_KEYS) throw new Error(`DatabaseReader: at most ${MAX_LISTED_KEYS} ${what} per list`);
  return keys;
}

/** When the first of a conversation's snoozed messages comes back: the engine hides each under the time of that. */
const WAKE_TIME = `(
  SELECT min(substr(wm.local_folder, ${SNOOZED_PREFIX.length + 1})) FROM message wm
  WHERE wm.thread_id = t.thread_id AND +wm.account_id = t.account_id AND wm.local_folder LIKE '${SNOOZED_PREFIX}%')`;
const WAKES_AT = `, ${WAKE_TIME} AS wakes_at`;

function folderScope(accountIds: readonly AccountId[], folder: string): CompiledScope {
  if (typeof folder !== 'string' || folder === '') {
    throw new Error('DatabaseReader: a folder scope needs a non-empty folder key');
  }
  const params: unknown[] = [];
  const where = [accountPredicate('tl', accountIds, params), 'tl.folder = ?'];
  params.push(folder);
  return { alias: 'tl', where, params, plainFolder: folder };
}

function categoryScope(accountIds: readonly AccountId[], category: GmailCategoryId): CompiledScope {
  const { where, params } = folderScope(accountIds, INBOX_FOLDER_KEY);
  // Gmail shows mail without any category under Primary.
  where.push(category === 'CATEGORY_PERSONAL' ? `(${IN_CATEGORY} OR ${IN_NO_CATEGORY})` : IN_CATEGORY);
  return { alias: 'tl', where, params: [...params, category], plainFolder: null };
}

export function compileScope(scope: ThreadListScope, options: ThreadQueryOptions = {}): CompiledScope {
  const { accountIds } = scope;
  if (scope.kind === 'folder') return folderScope(accountIds, scope.folder);
  const { view } = scope;
  if (view === 'important') return folderScope(accountIds, GMAIL_IMPORTANT_LABEL);
  if (typeof view === 'string' && view.startsWith('category:')) {
    const category = GMAIL_CATEGORY_IDS.find((id) => view === `category:${id}`);
    if (!category) throw new Error(`DatabaseReader: unknown category view ${JSON.stringify(view)}`);
    return categoryScope(accountIds, category);
  }

  const params: unknown[] = [];
  const where = [accountPredicate('t', accountIds, params)];
  if (view === 'all') where.push(NOT_ONLY_TRASH_OR_SPAM);
  else if (view === 'starred') where.push(amongStarred('t'), NOT_ONLY_TRASH_OR_SPAM);
  else if (view === 'snoozed') {
    if (!options.snoozedMessageIds) throw new SnoozedViewUnavailableError();
    where.push(`(t.thread_id, t.account_id) IN (
      SELECT zm.thread_id, zm.account_id FROM message zm WHERE zm.message_id IN (SELECT value FROM json_each(?)))`);
    params.push(JSON.stringify(boundedKeys(options.snoozedMessageIds, 'snoozed message ids')));
  } else throw new Error(`DatabaseReader: unknown view ${JSON.stringify(view)}`);
  const isSnoozed = view === 'snoozed';
  return { alias: 't', where, params, plainFolder: null, isNarrow: view !== 'all', isSnoozed };
}

export function filterPredicate(
  { filter, vipEmails = [] }: ThreadQueryOptions,
  params: unknown[],
  alias: Alias = 't',
): string | undefined {
  switch (filter) {
    case undefined:
      return undefined;
    case 'unread':
      return among(alias, 'thread WHERE unread_count > 0');
    case 'flagged':
      return amongStarred(alias);
    case 'has-attachment':
      return among(alias, 'thread WHERE has_attachment = 1');
    case 'vip': {
      const emails = boundedKeys(vipEmails, 'VIP addresses').map((email) => email.trim().toLowerCase());
      params.push(JSON.stringify(emails.filter((email) => email !== '')));
      return among(alias, `thread WHERE ${LEAD_EMAIL_NORMALISED} IN (SELECT value FROM json_each(?))`);
    }
    default:
      throw new Error(`DatabaseReader: unknown list filter ${JSON.stringify(filter)}`);
  }
}

interface OrderTerm {
  sql: string;
  isDescending: boolean;
}

/** What an order goes by before the time. */
const LEADING_TERMS: Record<ThreadListSort, OrderTerm | undefined> = {
  date: undefined,
  sender: { sql: `${SENDER_SORT_KEY} COLLATE NOCASE`, isDescending: false },
  subject: { sql: `coalesce(t.subject, '') COLLATE NOCASE`, isDescending: false },
  'unread-first': { sql: '(t.unread_count > 0)', isDescending: true },
};

const leadingTerm = (
  { sort = 'date' }: ThreadQueryOptions,
  { isSnoozed }: Pick<CompiledScope, 'isSnoozed'>,
): OrderTerm | undefined => {
  if (!(sort in LEADING_TERMS)) throw new Error(`DatabaseReader: unknown list sort ${JSON.stringify(sort)}`);
  // By its own order, what is snoozed is listed by when it comes back.
  return sort === 'date' && isSnoozed ? { sql: WAKE_TIME, isDescending: false } : LEADING_TERMS[sort];
};

/** Every order ends with the thread id, so that pages neither repeat nor skip a row. */
function orderBy(
  options: ThreadQueryOptions,
  leading: OrderTerm | undefined,
  timeColumn: string,
  idColumn: string,
): string {
  const terms = [leading, { sql: timeColumn, isDescending: true }, { sql: idColumn, isDescending: false }];
  const inOrder = terms.flatMap((term) =>
    term ? [term.isDescending === !options.fromEnd ? `${term.sql} DESC` : term.sql] : [],
  );
  return `ORDER BY ${inOrder.join(', ')}`;
}

/** Where a row stands in its list. */
export interface ListPlace {
  /** What the order goes by before the time; null where there is nothing. */
  key: string | number | null;
  timeMs: number;
  threadId: string;
}

/** Lets through the row at the place and those behind it. Its first part leads an index there. */
function fromPlaceOn(
  { key, timeMs, threadId }: ListPlace,
  options: ThreadQueryOptions,
  leading: OrderTerm | undefined,
  timeColumn: string,
  idColumn: string,
): CompiledQuery {
  const behind = ({ sql, isDescending }: OrderTerm) => `${sql} ${isDescending === !options.fromEnd ? '<' : '>'}`;
  const time = { sql: timeColumn, isDescending: true };
  const byTime = {
    sql: `${behind(time)}= ? AND (${behind(time)} ? OR ${behind({ sql: idColumn, isDescending: false })}= ?)`,
    params: [timeMs, timeMs, threadId],
  };
  if (!leading) return byTime;
  return {
    sql: `${behind(leading)}= ? AND (${behind(leading)} ? OR (${byTime.sql}))`,
    params: [key, key, ...byTime.params],
  };
}

function compileSource({ alias, where, params }: CompiledScope, options: ThreadQueryOptions, source = SOURCE[alias]) {
  const allParams = [...params];
  const filter = filterPredicate(options, allParams, alias);
  const conditions = filter === undefined ? where : [...where, filter];
  return { source: `${source} WHERE ${conditions.join(' AND ')}`, params: allParams };
}

/** Drafts tells of the newest draft in each conversation, and lists them by it. */
const DRAFTS_SELECT = THREAD_SELECT.replace('t.last_message_at_ms', 'page.last_message_at_ms').replace(
  't.snippet',
  `coalesce((
    SELECT dm.snippet FROM message dm WHERE dm.thread_id = t.thread_id AND +dm.account_id = t.account_id
      AND dm.labels_json LIKE '%"drafts"%' AND dm.labels_json NOT LIKE '%"sent"%'
    ORDER BY dm.date_ms DESC LIMIT 1), t.snippet) AS snippet`,
);

/** More conversations than these are not gathered and sorted for each page. */
export const MAX_SORTED_THREADS = 3000;

/** Counts what the scope's folder or account holds, up to one more than can be sorted. */
export function compileSize({ alias, where, params }: CompiledScope): CompiledQuery {
  const conditions = alias === 'tl' ? 2 : 1;
  return {
    sql: `SELECT count(*) AS n FROM (
      SELECT 1 FROM ${SOURCE[alias]} WHERE ${where.slice(0, conditions).join(' AND ')} LIMIT ?)`,
    params: [...params.slice(0, conditions), MAX_SORTED_THREADS + 1],
  };
}

export interface ListPage {
  limit: number;
  /** Counted from `from` where that is given, and else from the beginning. */
  offset: number;
  from?: ListPlace | undefined;
}

/** What a list's query answers beside the conversation. */
export interface PlaceRow {
  place_key: string | number | null;
  place_ms: number;
}

/**
 * Finds the page first and reads its conversations afterwards: what is skipped or sorted away costs no more than its
 * entry in an index. `isLong` is for lists with an order of their own; the plus signs keep SQLite from the wrong index.
 */
export function compileList(
  scope: CompiledScope,
  options: ThreadQueryOptions,
  { limit, offset, from }: ListPage,
  isLong = false,
): CompiledQuery {
  const leading = leadingTerm(options, scope);
  const alias = isLong ? 't' : scope.alias;
  const where = isLong ? scope.where.with(0, `+${scope.where[0]}`) : scope.where;
  const tables = (isLong ? ORDERED_SOURCE : leading ? JOINED_SOURCE : SOURCE)[scope.alias];
  const { source, params } = compileSource({ ...scope, where }, options, tables);
  const columns = [`${alias}.last_message_at_ms`, `${alias}.thread_id`] as const;
  const rest = from && fromPlaceOn(from, options, leading, ...columns);
  const inOrder = orderBy(options, leading, ...columns);
  const order = isLong || !leading ? inOrder : inOrder.replace('ORDER BY ', 'ORDER BY +');
  const select = scope.plainFolder === 'drafts' ? DRAFTS_SELECT : THREAD_SELECT + (scope.isSnoozed ? WAKES_AT : '');
  return {
    sql: `SELECT ${select}, page.place_key, page.last_message_at_ms AS place_ms
      FROM (
        SELECT ${alias}.thread_id, ${alias}.account_id, ${alias}.last_message_at_ms, ${leading?.sql ?? 'NULL'} AS place_key
        FROM ${source} ${rest ? `AND ${rest.sql}` : ''}
        ${order} LIMIT ? OFFSET ?
      ) page CROSS JOIN thread t ON t.thread_id = page.thread_id AND t.account_id = page.account_id
      ${orderBy(options, leading, 'page.last_message_at_ms', 'page.thread_id')}`,
    // SQLite takes a negative limit for "all".
    params: [...params, ...(rest?.params ?? []), Math.max(0, Math.floor(limit)), Math.max(0, Math.floor(offset))],
  };
}

export function compileCount(scope: CompiledScope, options: ThreadQueryOptions): CompiledQuery {
  const { source, params } = compileSource(scope, options);
  return { sql: `SELECT count(*) AS n FROM ${source}`, params };
}
