/**
 * Answers everything that is read from the engine's store. A read that cannot be answered throws; nothing here ever
 * stands in for an answer.
 */
import type { AccountId } from '../../engine/accounts.ts';
import {
  areGoogleLabels,
  GOOGLE_MARKS,
  type EmailAddress,
  type MessageModel,
  type ThreadHeader,
} from '../../engine/mail.ts';
import { matchKeyOf, recipientInKey } from '../bulkMatch.ts';
import { correspondentsOf } from '../correspondents.ts';
import type { ThreadIdsMatchingResult, ThreadMatchKind, ThreadRefs } from '../readerPort.ts';
import { atomToFts } from '../search/fullText.ts';
import {
  COUNTED_VIEWS,
  GMAIL_CATEGORY_IDS,
  GMAIL_IMPORTANT_LABEL,
  INBOX_FOLDER_KEY,
  isThreadListSort,
  type AccountFolderCounts,
  type FolderCounts,
  type FolderDiscoveryMeta,
  type FolderTreeNode,
  type ThreadListScope,
  type ThreadQueryOptions,
  type ViewCounts,
} from '../threadLists.ts';
import { PageEnds } from './pageEnds.ts';
import {
  inflateMessage,
  inflateMessageRef,
  inflateThread,
  LIST_UNSUBSCRIBE_COLUMN,
  MESSAGE_HEADER_COLUMNS,
  MESSAGE_REF_COLUMNS,
  THREAD_SELECT,
  type MessageRefRow,
  type MessageRow,
  type ThreadRow,
} from './rows.ts';
import { SendJournalReader } from './sendJournalReader.ts';
import {
  accountPredicate,
  compileCount,
  compileList,
  compileScope,
  compileSize,
  MAX_SORTED_THREADS,
  type CompiledQuery,
  type CompiledScope,
  type PlaceRow,
} from './threadListSql.ts';

/** The most conversations of a folder that one "select all like this" looks at. */
export const MAX_MATCH_SCAN_ROWS = 50_000;

const MESSAGES = `SELECT ${MESSAGE_HEADER_COLUMNS.join(', ')}, ${LIST_UNSUBSCRIBE_COLUMN}, body_html, body_text
  FROM message`;

/** Beside folders the engine counts All Mail, and the Inbox by category; under the prefix alone what is in any. */
const INBOX_CATEGORY_PREFIX = `${INBOX_FOLDER_KEY}/CATEGORY_`;
const ALL_MAIL_KEY = 'view/all';

const isBlank = (text: string) => text.trim() === '';

export class DatabaseReader extends SendJournalReader {
  readonly #pageEnds = new PageEnds();

  /** Every folder without one. */
  listThreads(
    accountId: AccountId,
    folder: string | null,
    limit: number,
    offset: number,
    options: ThreadQueryOptions = {},
  ): ThreadHeader[] {
    return this.#list(scopeOf(accountId, folder, options), limit, offset, options);
  }

  listThreadsScoped(
    scope: ThreadListScope,
    limit: number,
    offset: number,
    options: ThreadQueryOptions = {},
  ): ThreadHeader[] {
    return this.#list(compileScope(scope, options), limit, offset, options);
  }

  countThreads(accountId: AccountId, folder: string | null, options: ThreadQueryOptions = {}): number {
    return this.#count(scopeOf(accountId, folder, options), [accountId], options);
  }

  countThreadsScoped(scope: ThreadListScope, options: ThreadQueryOptions = {}): number {
    const compiled = compileScope(scope, options);
    return this.#keptViewCount(scope, options) ?? this.#count(compiled, scope.accountIds, options);
  }

  initialPage(accountId: AccountId, folder: string | null, limit: number): { headers: ThreadHeader[]; total: number } {
    return { headers: this.listThreads(accountId, folder, limit, 0), total: this.countThreads(accountId, folder) };
  }

  getThread(threadId: string): ThreadHeader | undefined {
    const [row] = this.all<ThreadRow>(`SELECT ${THREAD_SELECT} FROM thread t WHERE t.thread_id = ?`, threadId);
    return row && inflateThread(row);
  }

  getThreadForAccount(accountId: AccountId, threadId: string): ThreadHeader | undefined {
    if (isBlank(accountId)) return undefined;
    const [row] = this.all<ThreadRow>(
      `SELECT ${THREAD_SELECT} FROM thread t WHERE t.account_id = ? AND t.thread_id = ?`,
      accountId,
      threadId,
    );
    return row && inflateThread(row);
  }

  getThreadMessages(threadId: string): MessageModel[] {
    return this.all<MessageRow>(`${MESSAGES} WHERE thread_id = ? ORDER BY date_ms`, threadId).map(inflateMessage);
  }

  getThreadMessagesForAccount(accountId: AccountId, threadId: string): MessageModel[] {
    if (isBlank(accountId)) return [];
    return this.all<MessageRow>(
      `${MESSAGES} WHERE account_id = ? AND thread_id = ? ORDER BY date_ms`,
      accountId,
      threadId,
    ).map(inflateMessage);
  }

  /** What a change to many conversations has to know of their messages. */
  threadRefs(accountId: AccountId, threadIds: string[]): ThreadRefs[] {
    const rows = this.all<MessageRefRow>(
      `SELECT ${MESSAGE_REF_COLUMNS.join(', ')} FROM json_each(?) AS wanted
       CROSS JOIN message ON thread_id = wanted.value WHERE account_id = ? ORDER BY date_ms`,
      JSON.stringify(threadIds),
      accountId,
    );
    const byThread = Map.groupBy(rows, (row) => row.thread_id);
    const google = this.isAtGoogle(accountId) && { isAtGoogle: true as const };
    return threadIds.map((threadId) => {
      const messages = byThread.get(threadId) ?? [];
      return { threadId, messages: messages.map((row) => ({ ...inflateMessageRef(row), ...google })) };
    });
  }

  getMessageBodyForAccount(
    accountId: AccountId,
    messageId: string,
  ): { html: string | null; text: string | null } | undefined {
    if (isBlank(accountId)) return undefined;
    const [body] = this.all<{ html: string | null; text: string | null }>(
      'SELECT body_html AS html, body_text AS text FROM message WHERE account_id = ? AND message_id = ?',
      accountId,
      messageId,
    );
    return body;
  }

  /** Whether the store holds any mail of the account, in whatever folder. */
  hasAccountRows(accountId: AccountId): boolean {
    return this.all('SELECT 1 FROM thread WHERE account_id = ? LIMIT 1', accountId).length > 0;
  }

  folderCounts(folder: string): FolderCounts {
    const [counts] = this.all<FolderCounts>(
      `SELECT ? AS folder, COALESCE(SUM(total), 0) AS total, COALESCE(SUM(unread), 0) AS unread
       FROM thread_counts WHERE folder = ?`,
      folder,
      folder,
    );
    return counts!;
  }

  allFolderCounts(): FolderCounts[] {
    return this.all<FolderCounts>(
      `SELECT folder, SUM(total) AS total, SUM(unread) AS unread FROM thread_counts c
       WHERE ${IS_FOLDER_COUNT} GROUP BY folder ORDER BY folder`,
      JSON.stringify(this.#googleAccounts()),
    );
  }

  folderCountsForAccount(accountId: AccountId): AccountFolderCounts[] {
    return this.all<AccountFolderCounts>(
      `SELECT account_id, folder, total, unread FROM thread_counts c
       WHERE account_id = ? AND ${IS_FOLDER_COUNT} ORDER BY folder`,
      accountId,
      JSON.stringify(this.#googleAccounts()),
    );
  }

  viewCountsForAccount(accountId: AccountId): ViewCounts[] {
    return COUNTED_VIEWS.map((view) => {
      const scope: ThreadListScope = { kind: 'view', accountIds: [accountId], view };
      return {
        view,
        total: this.countThreadsScoped(scope),
        unread: this.countThreadsScoped(scope, { filter: 'unread' }),
      };
    });
  }

  /**
   * Counts of All Mail, of the Important view and of the Inbox's categories as the engine keeps them. Undefined where it does not:
   * an Inbox of 50,000 then takes a tenth of a second.
   */
  #keptViewCount(scope: ThreadListScope, { filter }: ThreadQueryOptions): number | undefined {
    if (scope.kind !== 'view' || !['all', ...COUNTED_VIEWS].includes(scope.view)) return undefined;
    if (filter !== undefined && filter !== 'unread') return undefined;
    const params: unknown[] = [];
    const rows = this.all<AccountFolderCounts>(
      `SELECT account_id, folder, total, unread FROM thread_counts c
       WHERE ${accountPredicate('c', scope.accountIds, params)}`,
      ...params,
    );
    const column = filter === 'unread' ? 'unread' : 'total';
    let sum = 0;
    for (const ofAccount of Map.groupBy(rows, (row) => row.account_id).values()) {
      const counts = new Map(ofAccount.map((row) => [row.folder, row]));
      const count = (folder: string) => counts.get(folder)?.[column] ?? 0;
      if (scope.view === 'all' && !counts.has(ALL_MAIL_KEY)) return undefined;
      if (scope.view === 'all' || scope.view === 'important') {
        sum += count(scope.view === 'all' ? ALL_MAIL_KEY : GMAIL_IMPORTANT_LABEL);
        continue;
      }
      const hasCategories = GMAIL_CATEGORY_IDS.some((id) => counts.has(id));
      if (hasCategories && !counts.has(INBOX_CATEGORY_PREFIX)) return undefined;
      sum += count(`${INBOX_FOLDER_KEY}/${scope.view.slice('category:'.length)}`);
      if (scope.view === 'category:CATEGORY_PERSONAL') sum += count(INBOX_FOLDER_KEY) - count(INBOX_CATEGORY_PREFIX);
    }
    return sum;
  }

  foldersForAccount(accountId: AccountId): FolderTreeNode[] {
    return this.all<FolderTreeNode>(
      `SELECT scope_key, role, display_name, parent, selectable, sort_order FROM account_folder
       WHERE account_id = ? ORDER BY sort_order, scope_key`,
      accountId,
    );
  }

  isAtGoogle(accountId: AccountId): boolean {
    return this.#googleAccounts().includes(accountId);
  }

  #googleAccounts(): AccountId[] {
    const folders = this.all<{ account_id: AccountId; path: string; key: string }>(
      'SELECT account_id, scope_key AS path, role AS key FROM account_folder',
    );
    const byAccount = Map.groupBy(folders, (folder) => folder.account_id);
    return [...byAccount].flatMap(([accountId, own]) => (areGoogleLabels(own) ? [accountId] : []));
  }

  folderDiscoveryForAccount(accountId: AccountId): FolderDiscoveryMeta | null {
    if (isBlank(accountId)) return null;
    const [row] = this.all<FolderDiscoveryMeta>(
      `SELECT discovered_at_ms AS discoveredAtMs, system_count AS systemCount, label_count AS labelCount,
         attempted_at_ms AS attemptedAtMs, last_error_class AS lastErrorClass
       FROM account_folder_meta WHERE account_id = ?`,
      accountId,
    );
    return row ?? null;
  }

  /** All conversations of a folder from one sender, from one domain or with one subject; `key` as the list makes it. */
  threadIdsMatching(accountId: AccountId, folder: string, kind: ThreadMatchKind, key: string): ThreadIdsMatchingResult {
    const wanted = (key ?? '').trim().toLowerCase();
    if (!accountId || !folder || !wanted) return { total: 0, threadIds: [] };
    // A part of the matches would make "archive all" archive a part, so there are none.
    if (this.countThreads(accountId, folder) > MAX_MATCH_SCAN_ROWS) return { total: null, threadIds: [] };
    // The search index knows the few that hold these words. Looking at all takes a third of a second.
    const recipient = kind === 'sender' ? recipientInKey(wanted) : undefined;
    const words = atomToFts(
      recipient === undefined
        ? { kind: kind === 'subject' ? 'subject' : 'from', value: wanted }
        : { kind: 'text', text: recipient, negated: false },
    );
    const candidates = words === undefined ? 'thread t' : `thread_search s CROSS JOIN thread t ON t.rowid = s.rowid`;
    const rows = this.all<MatchCandidate>(
      `SELECT t.thread_id, t.subject, t.participants_json
       FROM ${candidates} CROSS JOIN thread_label tl ON tl.thread_id = t.thread_id AND tl.account_id = t.account_id
       WHERE tl.account_id = ? AND tl.folder = ? ${words === undefined ? '' : 'AND s.thread_search MATCH ?'}`,
      accountId,
      folder,
      ...(words === undefined ? [] : [words]),
    );
    const threadIds = rows.filter((row) => matchKey(kind, accountId, row) === wanted).map((row) => row.thread_id);
    return { total: threadIds.length, threadIds };
  }

  /** Runs a search that `src/data/search` has compiled. */
  search({ sql, params }: CompiledQuery): ThreadHeader[] {
    return this.all<ThreadRow>(sql, ...params).map(inflateThread);
  }

  #list(scope: CompiledScope, limit: number, offset: number, options: ThreadQueryOptions): ThreadHeader[] {
    const isLong = this.#isLong(scope, options);
    const skipped = Math.max(0, Math.floor(offset));
    const list = JSON.stringify([scope, options]);
    const version = this.dataVersion();
    const from = this.#pageEnds.before(list, skipped, version);
    const page = { limit, offset: skipped - (from?.index ?? 0), from };
    const { sql, params } = compileList(scope, options, page, isLong);
    const rows = this.all<ThreadRow & PlaceRow>(sql, ...params);
    if (hasPlaces(options, isLong, rows.at(-1))) this.#pageEnds.keep(list, skipped, rows, version);
    return rows.map(inflateThread);
  }

  /** Whether sorting it all for each page would take too long. What a filter lets through is taken for few. */
  #isLong(scope: CompiledScope, { sort, filter }: ThreadQueryOptions): boolean {
    if (!isThreadListSort(sort) || sort === 'date' || filter !== undefined || scope.isNarrow) return false;
    const { sql, params } = compileSize(scope);
    return this.all<{ n: number }>(sql, ...params)[0]!.n > MAX_SORTED_THREADS;
  }

  #count(scope: CompiledScope, accountIds: readonly AccountId[], options: ThreadQueryOptions): number {
    const { filter } = options;
    if (scope.plainFolder !== null && (filter === undefined || filter === 'unread')) {
      const params: unknown[] = [];
      const accounts = accountPredicate('c', accountIds, params);
      return this.all<{ n: number }>(
        `SELECT COALESCE(SUM(c.${filter ?? 'total'}), 0) AS n FROM thread_counts c WHERE ${accounts} AND c.folder = ?`,
        ...params,
        scope.plainFolder,
      )[0]!.n;
    }
    const { sql, params } = compileCount(scope, options);
    return this.all<{ n: number }>(sql, ...params)[0]!.n;
  }
}

/**
 * Google's marks are shown as views. An IMAP folder that happens to have such a name is a folder. Its parameter lists the
 * accounts at Google.
 */
const GMAIL_MEMBERSHIP_ONLY_COUNT_ROW = `(
  c.folder IN (${GOOGLE_MARKS.map((mark) => `'${mark}'`).join(', ')})
  AND c.account_id IN (SELECT value FROM json_each(?)))`;
const IS_FOLDER_COUNT = `c.folder <> '${ALL_MAIL_KEY}' AND c.folder NOT GLOB '${INBOX_CATEGORY_PREFIX}*'
  AND NOT ${GMAIL_MEMBERSHIP_ONLY_COUNT_ROW}`;

/**
 * Whether a later page can begin where this one ended. A short list is gathered and sorted for each page anyway, and SQLite
 * compares nothing with a sender that has no name.
 */
function hasPlaces({ sort = 'date', fromEnd }: ThreadQueryOptions, isLong: boolean, last: PlaceRow | undefined) {
  return sort === 'date' || (isLong && last?.place_key !== null && !(sort === 'sender' && fromEnd));
}

/** Without a folder: everything of the account, in Trash and Spam too. */
function scopeOf(accountId: AccountId, folder: string | null, options: ThreadQueryOptions): CompiledScope {
  return folder === null
    ? { alias: 't', where: ['t.account_id = ?'], params: [accountId], plainFolder: null }
    : compileScope({ kind: 'folder', accountIds: [accountId], folder }, options);
}

interface MatchCandidate {
  thread_id: string;
  subject: string | null;
  participants_json: string;
}

function matchKey(kind: ThreadMatchKind, accountId: AccountId, { subject, participants_json }: MatchCandidate) {
  const participants = participantsOf(participants_json);
  const { people, isToThem } = correspondentsOf({ account_id: accountId, participants });
  const [lead] = people;
  const who = isToThem ? { sentTo: people.map(({ email }) => email) } : { fromEmail: lead?.email };
  return matchKeyOf({ from: lead?.display_name ?? '', ...who, subject: subject ?? '' }, kind);
}

/** A conversation whose participants cannot be read has no sender here, and can still match by its subject. */
function participantsOf(json: string): EmailAddress[] {
  try {
    const people = JSON.parse(json) as { email?: unknown; display_name?: unknown }[];
    return people.map(({ email, display_name: name }) => {
      if (typeof email !== 'string') throw new TypeError('no address');
      return { email, display_name: typeof name === 'string' ? name : null };
    });
  } catch {
    return [];
  }
}
