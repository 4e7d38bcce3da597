/** Tells whether a conversation that is at hand satisfies a search: loaded rows, and what a provider has found. */
import type { ThreadHeader } from '../../engine/mail.ts';
import type { SearchAtom, SearchQuery } from './searchQuery.ts';

export interface SearchableThread {
  subject?: string | null;
  fromEmail: string;
  toEmails: string[];
  folder: string;
  unread: boolean;
  starred: boolean;
  hasAttachment: boolean;
  /** The day of the latest message, YYYY-MM-DD. */
  date: string;
  bodyText: string;
}

const contains = (text: string | null | undefined, part: string) =>
  (text ?? '').toLowerCase().includes(part.toLowerCase());

/** From the beginning of a word on: "bo" is no part of "harbour". */
function names(person: string, wanted: string): boolean {
  const [text, part] = [person.toLowerCase(), wanted.toLowerCase()];
  const isInWord = (at: number) => /[\p{L}\p{N}]{2}/u.test(text.slice(at - 1, at + 1));
  for (let at = text.indexOf(part); at >= 0; at = text.indexOf(part, at + 1)) {
    if (at === 0 || !isInWord(at)) return true;
  }
  return false;
}

export function matchAtom(thread: SearchableThread, atom: SearchAtom): boolean {
  switch (atom.kind) {
    case 'from':
      return names(thread.fromEmail, atom.value);
    case 'to':
      return thread.toEmails.some((email) => names(email, atom.value));
    case 'cc':
      // Nobody keeps the copied recipients apart here, so everyone who takes part may be one.
      return [thread.fromEmail, ...thread.toEmails].some((email) => names(email, atom.value));
    case 'subject':
      return contains(thread.subject, atom.value);
    case 'in':
      return thread.folder.toLowerCase() === atom.value.toLowerCase();
    case 'isUnread':
      return thread.unread === atom.value;
    case 'isStarred':
      return thread.starred === atom.value;
    case 'hasAttachment':
      return thread.hasAttachment === atom.value;
    case 'since':
      return thread.date >= atom.value;
    case 'before':
      return thread.date < atom.value;
    case 'text':
      return contains(`${thread.subject ?? ''} ${thread.bodyText} ${thread.fromEmail}`, atom.text) !== atom.negated;
  }
}

export function matchesQuery(
  thread: SearchableThread,
  { terms, orGroups, excluded = [], ...fields }: SearchQuery,
): boolean {
  return (
    Object.entries(fields).every(
      ([kind, value]) => value === undefined || value === '' || matchAtom(thread, { kind, value } as SearchAtom),
    ) &&
    terms.every((term) => matchAtom(thread, { kind: 'text', ...term })) &&
    orGroups.every((group) => group.some((atom) => matchAtom(thread, atom))) &&
    !excluded.some((atom) => matchAtom(thread, atom))
  );
}

export function threadHeaderToSearchable(header: ThreadHeader): SearchableThread {
  const { participants, labels } = header;
  return {
    subject: header.subject,
    fromEmail: participants[0]?.email ?? '',
    // Whoever wrote is no recipient.
    toEmails: participants.slice(1).map(({ email }) => email),
    folder: labels.find((label) => typeof label === 'string') ?? 'inbox',
    unread: header.unread_count > 0,
    // Some providers tell of the star as a label.
    starred: header.starred || labels.some((label) => typeof label === 'object' && label.custom === 'starred'),
    hasAttachment: header.has_attachment,
    date: header.last_message_at.slice(0, 10),
    bodyText: header.snippet ?? '',
  };
}

export function filterHeadersByQuery(headers: readonly ThreadHeader[], query: SearchQuery): ThreadHeader[] {
  return headers.filter((header) => matchesQuery(threadHeaderToSearchable(header), query));
}
