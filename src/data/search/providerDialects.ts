/**
 * Puts a search into the words of the mail provider's own, and names what the provider cannot be asked: whoever sends
 * the search filters the answer by that.
 */
import { parseSearchQuery, tokenToAtomOrOr, type SearchAtom, type SearchQuery } from './searchQuery.ts';

export type ProviderSearchDialect = 'gmail' | 'graph' | 'imap';

export type LocalOnlyOperator =
  | 'from'
  | 'to'
  | 'cc'
  | 'subject'
  | 'in'
  | 'is:unread'
  | 'is:starred'
  | 'has:attachment'
  | 'since'
  | 'before'
  | 'or';

export interface ProviderSearchTranslation {
  providerQuery: string;
  localOnlyOperators: LocalOnlyOperator[];
  /** There is nothing to ask the provider. */
  skipServer: boolean;
}

type FieldAtom = Exclude<SearchAtom, { kind: 'text' }>;

const FIELDS = [
  'from',
  'to',
  'cc',
  'subject',
  'in',
  'isUnread',
  'isStarred',
  'hasAttachment',
  'since',
  'before',
] as const;

const OPERATOR_OF: Record<FieldAtom['kind'], LocalOnlyOperator> = {
  from: 'from',
  to: 'to',
  cc: 'cc',
  subject: 'subject',
  in: 'in',
  isUnread: 'is:unread',
  isStarred: 'is:starred',
  hasAttachment: 'has:attachment',
  since: 'since',
  before: 'before',
};

export function translateSearchForProvider(
  search: string | SearchQuery,
  dialect: ProviderSearchDialect,
): ProviderSearchTranslation {
  const query = typeof search === 'string' ? parseSearchQuery(search) : search;
  return dialect === 'gmail' ? translateGmail(query) : translateToWords(query);
}

function fieldAtoms(query: SearchQuery): FieldAtom[] {
  return FIELDS.flatMap((kind) => {
    const value = query[kind];
    return value === undefined || value === '' ? [] : [{ kind, value } as FieldAtom];
  });
}

function translation(parts: string[], localOnlyOperators: Iterable<LocalOnlyOperator>): ProviderSearchTranslation {
  const providerQuery = parts.join(' ').trim();
  return { providerQuery, localOnlyOperators: [...localOnlyOperators], skipServer: providerQuery === '' };
}

const quote = (value: string) => `"${value.replaceAll('"', String.raw`\"`)}"`;

export const quoteIfNeeded = (value: string): string => (value === '' || /[\s"]/.test(value) ? quote(value) : value);

/** What is looked for as a text although it reads like an operator stood in quotes. */
function meansMore(text: string): boolean {
  const read = tokenToAtomOrOr({ text, negated: false, isPhrase: false });
  return text.startsWith('-') || read === undefined || read === 'OR' || read.kind !== 'text';
}

function formatAtomGmail(atom: SearchAtom): string {
  switch (atom.kind) {
    case 'isUnread':
      return atom.value ? 'is:unread' : 'is:read';
    case 'isStarred':
      return atom.value ? 'is:starred' : '-is:starred';
    case 'hasAttachment':
      return atom.value ? 'has:attachment' : '-has:attachment';
    case 'since':
      return `after:${atom.value}`;
    case 'before':
      return `before:${atom.value}`;
    case 'text':
      return (atom.negated ? '-' : '') + (meansMore(atom.text) ? quote(atom.text) : quoteIfNeeded(atom.text));
    default:
      return `${atom.kind}:${quoteIfNeeded(atom.value)}`;
  }
}

export function translateGmail(query: SearchQuery): ProviderSearchTranslation {
  const terms = query.terms.map((term): SearchAtom => ({ kind: 'text', ...term }));
  const groups = query.orGroups.map((group) => {
    const atoms = group.map(formatAtomGmail);
    return atoms.length === 1 ? atoms[0]! : `(${atoms.join(' OR ')})`;
  });
  const excluded = (query.excluded ?? []).map((atom) => `-${formatAtomGmail(atom)}`);
  return translation([...[...fieldAtoms(query), ...terms].map(formatAtomGmail), ...groups, ...excluded], []);
}

/**
 * For providers that look for words alone, of which all must occur; those in quotation marks stand next to each other. What
 * must not occur is never sent: they would look for it.
 */
function translateToWords(query: SearchQuery): ProviderSearchTranslation {
  const words: string[] = [];
  const operators = new Set<LocalOnlyOperator>();
  for (const { kind, value } of fieldAtoms(query)) {
    operators.add(OPERATOR_OF[kind]);
    if (kind === 'from' || kind === 'to' || kind === 'cc' || kind === 'subject') words.push(value);
  }
  for (const { text, negated } of query.terms) if (!negated) words.push(text);
  if (query.orGroups.length > 0) operators.add('or');
  for (const atom of query.orGroups.flat()) {
    if (atom.kind === 'text') {
      if (!atom.negated) words.push(atom.text);
      continue;
    }
    operators.add(OPERATOR_OF[atom.kind]);
    if (typeof atom.value === 'string') words.push(atom.value);
  }
  return translation(words.map(quoteIfNeeded), operators);
}

export { translateToWords as translateGraph, translateToWords as translateImap };
