/**
 * The search language: words and "phrases", `from:` and its like, `-` before what must not occur, and OR, which binds
 * tighter than the AND between neighbours. Every text is a search; what cannot be read as an operator is a word.
 */

export const FIELD_OPS = ['from', 'to', 'cc', 'in', 'subject', 'is', 'has', 'since', 'after', 'before'] as const;
type FieldOp = (typeof FIELD_OPS)[number];

export type TextField = 'from' | 'to' | 'cc' | 'subject' | 'in' | 'since' | 'before';
export type FlagField = 'isUnread' | 'isStarred' | 'hasAttachment';

export interface SearchTerm {
  text: string;
  negated: boolean;
}

const EXCLUDABLE_FIELDS = ['from', 'to', 'cc', 'subject', 'in'] as const satisfies TextField[];
/** What was typed with a "-" before it. */
export interface ExcludedField {
  kind: (typeof EXCLUDABLE_FIELDS)[number];
  value: string;
}

export type SearchAtom =
  | { kind: TextField; value: string }
  | { kind: FlagField; value: boolean }
  | ({ kind: 'text' } & SearchTerm);

/** All of it must hold; of each OR group at least one atom. Dates are written YYYY-MM-DD. */
export interface SearchQuery extends Partial<Record<TextField, string>>, Partial<Record<FlagField, boolean>> {
  terms: SearchTerm[];
  orGroups: SearchAtom[][];
  /** None of these may hold. */
  excluded?: ExcludedField[];
}

/** Whoever pastes a whole page finds it by its beginning. The time that some searches take grows with the square. */
const MAX_QUERY_CHARS = 1000;

/** As much of a search as is looked for. Half a word would be found nowhere. */
export function beginningOf(text: string): string {
  if (text.length <= MAX_QUERY_CHARS) return text;
  const end = text.lastIndexOf(' ', MAX_QUERY_CHARS);
  return text.slice(0, end > 0 ? end : MAX_QUERY_CHARS);
}

/** For whoever shows the results: the conditions behind the beginning were not looked at. */
export function searchLengthWarning(text: string): string | undefined {
  if (text.trim().length <= MAX_QUERY_CHARS) return undefined;
  return `This search is too long: only its first ${MAX_QUERY_CHARS.toLocaleString('en')} characters were looked for.`;
}

export interface SearchToken {
  text: string;
  negated: boolean;
  /** A phrase in quotes means what it says, even where it looks like an operator. */
  isPhrase: boolean;
}

const TOKEN = /(?<minus>-?)(?:"(?<phrase>[^"]*)"|(?<prefix>[^ :]*:)?(?:"(?<quoted>[^"]*)"|(?<word>[^ ]*)))/g;

export function tokenize(text: string): SearchToken[] {
  return Array.from(text.trim().matchAll(TOKEN), ({ groups = {} }) => {
    const { minus, phrase, prefix = '', quoted, word = '' } = groups;
    return { text: phrase ?? prefix + (quoted ?? word), negated: minus === '-', isPhrase: phrase !== undefined };
  }).filter((token) => token.text !== '');
}

export function tokenToAtomOrOr({ text, negated, isPhrase }: SearchToken): SearchAtom | 'OR' | undefined {
  if (text === 'OR' && !negated && !isPhrase) return 'OR';
  const colon = text.indexOf(':');
  const operator = text.slice(0, Math.max(colon, 0)).toLowerCase();
  if (isPhrase || !isFieldOp(operator)) return { kind: 'text', text, negated };
  const value = text.slice(colon + 1);
  switch (operator) {
    case 'in':
      return { kind: 'in', value: value.toLowerCase() };
    case 'since':
    case 'after':
      return { kind: negated ? 'before' : 'since', value };
    case 'before':
      return { kind: negated ? 'since' : 'before', value };
    case 'is':
      if (value === 'unread' || value === 'read') return { kind: 'isUnread', value: (value === 'unread') !== negated };
      return value === 'starred' ? { kind: 'isStarred', value: !negated } : undefined;
    case 'has':
      return value === 'attachment' ? { kind: 'hasAttachment', value: !negated } : undefined;
    default:
      return { kind: operator, value };
  }
}

const isExcludable = (atom: SearchAtom): atom is ExcludedField =>
  (EXCLUDABLE_FIELDS as readonly string[]).includes(atom.kind);

const isFieldOp = (word: string): word is FieldOp => (FIELD_OPS as readonly string[]).includes(word);

export function parseSearchQuery(text: string): SearchQuery {
  const query: SearchQuery = { terms: [], orGroups: [] };
  let group: SearchAtom[] = [];
  let isJoined = false;
  const closeGroup = () => {
    if (group.length > 1) query.orGroups.push(group);
    else if (group[0]) applySingleton(query, group[0]);
    group = [];
  };
  for (const token of tokenize(beginningOf(text.trim()))) {
    const item = tokenToAtomOrOr(token);
    if (item === 'OR') isJoined = true;
    else if (item && token.negated && isExcludable(item)) {
      if (item.value !== '') (query.excluded ??= []).push(item);
      isJoined = false;
    } else if (item) {
      if (!isJoined) closeGroup();
      group.push(item);
      isJoined = false;
    }
  }
  closeGroup();
  return query;
}

/** Of two values for one field the last counts. */
export function applySingleton(query: SearchQuery, atom: SearchAtom): void {
  if (atom.kind === 'text') query.terms.push({ text: atom.text, negated: atom.negated });
  else Object.assign(query, { [atom.kind]: atom.value });
}
