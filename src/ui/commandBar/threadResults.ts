/** Finds conversations among those that the page has at hand, while one types. */
import { readInOrder } from '../../shared/readInOrder.ts';
import { othersOf } from '../../data/correspondents.ts';
import { matchesQuery, threadHeaderToSearchable, type SearchableThread } from '../../data/search/matchThreads.ts';
import { parseSearchQuery } from '../../data/search/searchQuery.ts';
import { folderKey, type EmailAddress, type ThreadHeader } from '../../engine/mail.ts';
import { addressLabel, correspondentsLabel } from '../message/viewModels.ts';
import { toSearchExpression, type ParsedInput } from './commandInput.ts';

export interface ThreadResult {
  threadId: string;
  sender: string;
  subject: string;
  snippet: string;
  /** Hours and minutes, for where the date is not known. */
  time: string;
  unread: boolean;
}

export const isHeaderStarred = (header: ThreadHeader): boolean => threadHeaderToSearchable(header).starred;

/** Who can be found by name: of a note to oneself, oneself. */
function namedIn(header: ThreadHeader): readonly EmailAddress[] {
  const others = othersOf(header);
  return others.length > 0 ? others : header.participants;
}

/** Whoever takes part can be found, by name as well as by address. */
export function headerToSearchable(header: ThreadHeader): SearchableThread {
  const nameOf = ({ display_name, email }: EmailAddress) => `${display_name ?? ''} ${email}`;
  return {
    ...threadHeaderToSearchable(header),
    fromEmail: namedIn(header).map(nameOf).join(' '),
    toEmails: header.participants.slice(1).map(nameOf),
  };
}

export function headerToResult(header: ThreadHeader): ThreadResult {
  const { thread_id, subject, snippet, last_message_at, unread_count } = header;
  return {
    threadId: thread_id,
    sender: correspondentsLabel(header),
    subject: readInOrder(subject ?? ''),
    snippet: readInOrder(snippet ?? ''),
    time: last_message_at.slice(11, 16),
    unread: unread_count > 0,
  };
}

/** In the order of the headers. */
export function localSearch(headers: readonly ThreadHeader[], parsed: ParsedInput, limit = Infinity): ThreadResult[] {
  if (parsed.query.trim() === '') return [];
  const expression = toSearchExpression(parsed);
  const query = parseSearchQuery(expression);
  // The beginning of a word is part of many addresses, which no row shows.
  const isForNames = !/[@:]/.test(expression);
  const isFound = (header: ThreadHeader) => {
    const thread = headerToSearchable(header);
    if (isForNames) thread.fromEmail = namedIn(header).map(addressLabel).join(' ');
    // A conversation lies in several folders; any of them will do.
    const folder = header.labels.map(folderKey).find((key) => key.toLowerCase() === query.in);
    return matchesQuery(folder === undefined ? thread : { ...thread, folder }, query);
  };
  // The rest is not looked at once there is enough.
  return headers.values().filter(isFound).take(limit).map(headerToResult).toArray();
}

/** The typed words, for `split` to part a text at them. Null when there are none. */
export function typedWords(parsed: ParsedInput): RegExp | null {
  const { terms, from, subject } = parseSearchQuery(toSearchExpression(parsed));
  const texts = [from, subject, ...terms.map(({ text, negated }) => (negated ? '' : text))];
  const words = texts.flatMap((text) => text?.replace(/[\\^$.*+?()[\]{}|]/g, String.raw`\$&`) || []);
  return words.length === 0 ? null : new RegExp(`(${words.join('|')})`, 'iu');
}
