/**
 * What the command bar has found so far. Conversations at hand show with the letter that was typed; what the store holds
 * and what the providers know comes to them, and no answer takes the place of a newer one.
 */
import { createStore } from '../createStore.ts';
import type { ThreadHeader } from '../../engine/mail.ts';
import { isSearching, type ParsedInput } from './commandInput.ts';
import {
  foundHeader,
  newestFirst,
  PALETTE_SEARCH_LIMIT,
  runMailboxSearch,
  searchPortFor,
  type MailboxSearchPort,
  type SearchOutcome,
  type SearchTarget,
} from './mailboxSearch.ts';
import { localSearch, type ThreadResult } from './threadResults.ts';

export interface Found extends Pick<SearchOutcome, 'source' | 'serverWarning' | 'unsearched'> {
  rows: readonly ThreadResult[];
  /** More may come. */
  isSearching: boolean;
}

/** The list's items, by the names that they have there. */
export const SEARCH_ALL_VALUE = 'search-all';
export const threadValue = (threadId: string): string => `thread:${threadId}`;

export interface PaletteState {
  found: Found;
  /** The item that Enter chooses. When empty, the list takes its first one. */
  highlighted: string;
}

export interface SearchedMail {
  headers: readonly ThreadHeader[];
  port: MailboxSearchPort | null;
  target: SearchTarget;
}

/** Short enough to be there when the eye is, long enough that a fast typist asks once. */
const STORE_WAIT_MS = 70;
/** Providers are asked when the typing has come to an end. */
const PROVIDER_WAIT_MS = 300;

const NOTHING: Found = { source: 'local', rows: [], isSearching: false };

const sleep = (ms: number): Promise<unknown> => new Promise((done) => setTimeout(done, ms));

export function createPaletteSearch(wait = sleep) {
  const { snapshot, subscribe, set } = createStore<PaletteState>({ found: NOTHING, highlighted: '' });
  let lastLook = 0;

  /** An answer that failed leaves what is there. */
  function accept(outcome: SearchOutcome, mail: SearchedMail, { isFirst = false, isLast = false }): void {
    const { found, highlighted } = snapshot();
    if (outcome.source === 'local') return set({ highlighted, found: { ...found, isSearching: !isLast } });
    const { source, results, serverWarning, unsearched } = outcome;
    const rows = addRows(found.rows, results, highlighted, mail.headers);
    // What stood first for want of mail gives way to the first that is found, but to nothing that comes late.
    const isReplaced = isFirst && found.rows.length === 0 && rows.length > 0 && highlighted === SEARCH_ALL_VALUE;
    set({
      highlighted: isReplaced ? threadValue(rows[0]!.threadId) : highlighted,
      found: {
        source,
        rows,
        isSearching: !isLast,
        ...(serverWarning !== undefined && { serverWarning }),
        ...(unsearched && { unsearched }),
      },
    });
  }

  async function lookEverywhere(parsed: ParsedInput, mail: SearchedMail, port: MailboxSearchPort): Promise<void> {
    const look = lastLook;
    const isOver = () => look !== lastLook;
    const { accountId, accountLabel } = mail.target;
    const ask = (search: MailboxSearchPort['search']) =>
      runMailboxSearch({ search }, accountId, parsed, mail.headers, PALETTE_SEARCH_LIMIT, accountLabel);

    await wait(STORE_WAIT_MS);
    if (isOver()) return;
    if (port.searchHere) {
      const outcome = await ask(port.searchHere);
      if (isOver()) return;
      // Providers add only what is missing here.
      const isFull = outcome.source === 'fts' && outcome.results.length >= PALETTE_SEARCH_LIMIT;
      accept(outcome, mail, { isFirst: true, isLast: isFull });
      if (isFull) return;
      await wait(PROVIDER_WAIT_MS - STORE_WAIT_MS);
      if (isOver()) return;
    }
    const outcome = await ask(port.search);
    if (!isOver()) accept(outcome, mail, { isFirst: !port.searchHere, isLast: true });
  }

  return {
    snapshot,
    subscribe,
    highlight: (highlighted: string) => set({ ...snapshot(), highlighted }),
    look(parsed: ParsedInput, mail: SearchedMail): void {
      lastLook += 1;
      const { found, highlighted } = snapshot();
      if (!isSearching(parsed) || parsed.query.trim() === '') return set({ found: NOTHING, highlighted });
      // What the last search has found is at hand too: a longer text narrows it without a gap.
      const known = withFound(mail.headers, found.rows);
      const rows = localSearch(known, parsed, PALETTE_SEARCH_LIMIT);
      set({ highlighted, found: { source: 'local', rows, isSearching: mail.port !== null } });
      if (mail.port) void lookEverywhere(parsed, mail, searchPortFor(mail.target, mail.port));
    },
    stop(): void {
      lastLook += 1;
    },
  };
}

function withFound(headers: readonly ThreadHeader[], rows: readonly ThreadResult[]): readonly ThreadHeader[] {
  const loaded = new Set(headers.map(({ thread_id }) => thread_id));
  const others = rows.flatMap(({ threadId }) => (loaded.has(threadId) ? [] : (foundHeader(threadId) ?? [])));
  return others.length === 0 ? headers : newestFirst([...headers, ...others], (header) => header.last_message_at);
}

/** The highlighted row and those above it stay where they are, so that Enter does what the eye has read. */
function addRows(
  shown: readonly ThreadResult[],
  found: readonly ThreadResult[],
  highlighted: string,
  headers: readonly ThreadHeader[],
): ThreadResult[] {
  const stamps = new Map(headers.map((header) => [header.thread_id, header.last_message_at]));
  const stampOf = ({ threadId }: ThreadResult) => foundHeader(threadId)?.last_message_at ?? stamps.get(threadId) ?? '';
  const settled = shown.slice(0, shown.findIndex(({ threadId }) => threadValue(threadId) === highlighted) + 1);
  const others = new Map([...shown, ...found].map((row) => [row.threadId, row]));
  for (const { threadId } of settled) others.delete(threadId);
  return [...settled, ...newestFirst([...others.values()], stampOf)].slice(0, PALETTE_SEARCH_LIMIT);
}
