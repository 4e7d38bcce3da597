/** Searches all mail for the command bar: one mailbox, or all that the list shows, side by side. */
import { fieldsOf, isFilledText } from '../../../bridge/values.ts';
import type { AccountId } from '../../engine/accounts.ts';
import type { ThreadHeader } from '../../engine/mail.ts';
import { ALL_FOLDERS_LABEL, toSearchExpression, type ParsedInput, type SearchScopeLabels } from './commandInput.ts';
import {
  ALL_ACCOUNTS_LABEL,
  type MailboxListScope,
  type MailboxListScopeAccount,
} from '../mailbox/mailboxListScope.ts';
import { headerToResult, localSearch, type ThreadResult } from './threadResults.ts';

export const PALETTE_SEARCH_LIMIT = 8;

export interface MailboxSearchPortResult {
  headers: ThreadHeader[];
  /** What the search left out, in the engine's words; the rows stand all the same. */
  serverWarning?: string;
  /** The mailboxes that could not be searched, by name. */
  unsearched?: string[];
}

type SearchMailbox = (
  rawQuery: string,
  accountId: AccountId,
  limit: number,
) => Promise<ThreadHeader[] | MailboxSearchPortResult>;

export interface MailboxSearchPort {
  search: SearchMailbox;
  /** Answers sooner, with what is on this computer alone. */
  searchHere?: SearchMailbox;
}

export interface SearchOutcome extends Omit<MailboxSearchPortResult, 'headers'> {
  source: 'fts' | 'local';
  results: ThreadResult[];
  scope: SearchScopeLabels;
}

export const scopeForMailboxSearch = (
  accountLabel: string,
  folderLabel: string = ALL_FOLDERS_LABEL,
): SearchScopeLabels => ({ accountLabel, folderLabel });

/** Of mailboxes that lie in the cloud alone nobody can search more than the Inbox. */
export function searchedFolders(
  { accountId, accountLabel, accounts = [{ accountId, displayName: accountLabel }] }: SearchTarget,
  isInCloud: (accountId: AccountId) => boolean,
): string {
  const inCloud = accounts.filter((account) => isInCloud(account.accountId));
  if (inCloud.length === 0) return ALL_FOLDERS_LABEL;
  if (inCloud.length === accounts.length) return 'Inbox';
  const whose = inCloud.length === 1 ? inCloud[0]!.displayName : `${inCloud.length} mailboxes`;
  return `${ALL_FOLDERS_LABEL}, of ${whose} the Inbox`;
}

export function normalizeMailboxSearchPortResult(raw: unknown): MailboxSearchPortResult {
  if (Array.isArray(raw)) return { headers: raw as ThreadHeader[] };
  const { headers, serverWarning, unsearched } = fieldsOf(raw);
  return {
    headers: Array.isArray(headers) ? (headers as ThreadHeader[]) : [],
    ...(isFilledText(serverWarning) && { serverWarning }),
    ...(Array.isArray(unsearched) && { unsearched: unsearched as string[] }),
  };
}

/** Without an answer it falls back on the headers at hand. */
export async function runMailboxSearch(
  port: Pick<MailboxSearchPort, 'search'> | null,
  accountId: AccountId,
  parsed: ParsedInput,
  headers: readonly ThreadHeader[],
  limit: number = PALETTE_SEARCH_LIMIT,
  accountLabel: string = accountId,
): Promise<SearchOutcome> {
  const scope = scopeForMailboxSearch(accountLabel);
  try {
    if (port) {
      const answer = await port.search(toSearchExpression(parsed), accountId, limit);
      const { headers: found, ...notes } = normalizeMailboxSearchPortResult(answer);
      return { source: 'fts', results: found.map(headerToResult), scope, ...notes };
    }
  } catch {
    // The instant results stand in.
  }
  return { source: 'local', results: localSearch(headers, parsed), scope };
}

/** The latest headers of the conversations that searches have found: their rows take the dates from here. */
const foundHeaders = new Map<string, ThreadHeader>();
const MAX_FOUND_HEADERS = 2000;

export const foundHeader = (threadId: string): ThreadHeader | undefined => foundHeaders.get(threadId);

function remember(answer: MailboxSearchPortResult): MailboxSearchPortResult {
  for (const header of answer.headers) {
    foundHeaders.delete(header.thread_id);
    foundHeaders.set(header.thread_id, header);
  }
  for (const oldest of foundHeaders.keys()) {
    if (foundHeaders.size <= MAX_FOUND_HEADERS) break;
    foundHeaders.delete(oldest);
  }
  return answer;
}

export function newestFirst<Item>(items: readonly Item[], stampOf: (item: Item) => string): Item[] {
  const isBefore = (a: string, b: string) => (a < b ? 1 : a > b ? -1 : 0);
  return items.toSorted((a, b) => isBefore(stampOf(a), stampOf(b)));
}

/** Mailboxes that fail take nobody else's results along, unless all do. */
async function searchAll(
  search: SearchMailbox,
  accounts: readonly MailboxListScopeAccount[],
  rawQuery: string,
  limit: number,
): Promise<MailboxSearchPortResult> {
  const settled = await Promise.allSettled(
    accounts.map(({ accountId }) => Promise.try(search, rawQuery, accountId, limit)),
  );
  const answers = settled.flatMap((one) =>
    one.status === 'fulfilled' ? remember(normalizeMailboxSearchPortResult(one.value)) : [],
  );
  if (answers.length === 0) throw new Error('no mailbox could be searched');
  const unsearched = accounts.flatMap(({ displayName }, index) =>
    settled[index]!.status === 'rejected' ? displayName : [],
  );

  const threads = new Map<string, ThreadHeader>();
  for (const header of answers.flatMap(({ headers }) => headers)) {
    if (!threads.has(header.thread_id)) threads.set(header.thread_id, header);
  }
  const warnings = new Set([
    ...answers.flatMap(({ serverWarning }) => serverWarning ?? []),
    ...unsearched.map((name) => `${name} couldn’t be searched.`),
  ]);
  return {
    headers: newestFirst([...threads.values()], (header) => header.last_message_at).slice(0, limit),
    ...(warnings.size > 0 && { serverWarning: [...warnings].join('; ') }),
    ...(unsearched.length > 0 && { unsearched }),
  };
}

/** Which mailboxes a search is for, and what they are called together. */
export interface SearchTarget {
  accountId: AccountId;
  accountLabel: string;
  /** Set where several mailboxes are searched as one. */
  accounts?: readonly MailboxListScopeAccount[];
}

export const mailboxName = (accountId: AccountId, accounts: readonly MailboxListScopeAccount[] = []): string =>
  accounts.find((account) => account.accountId === accountId)?.displayName ?? accountId.replace(/^acc:/, '');

export function searchTargetOf(
  scope: MailboxListScope | null,
  accountId: AccountId,
  accountLabel: string = mailboxName(accountId),
): SearchTarget {
  if (!scope) return { accountId, accountLabel };
  const { filter, accounts } = scope;
  if (filter === null) return { accountId, accountLabel: ALL_ACCOUNTS_LABEL, ...(accounts.length > 0 && { accounts }) };
  return { accountId: filter, accountLabel: mailboxName(filter, accounts) };
}

export function searchPortFor({ accounts }: SearchTarget, port: MailboxSearchPort): MailboxSearchPort {
  const within =
    (search: SearchMailbox): SearchMailbox =>
    async (rawQuery, accountId, limit) =>
      accounts
        ? searchAll(search, accounts, rawQuery, limit)
        : remember(normalizeMailboxSearchPortResult(await search(rawQuery, accountId, limit)));
  return { search: within(port.search), ...(port.searchHere && { searchHere: within(port.searchHere) }) };
}
