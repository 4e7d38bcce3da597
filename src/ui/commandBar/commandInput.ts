/** Reads what was typed into the command bar: its first character says what is meant. */
import { isUnspaced } from '../../engine/unspacedWords.ts';
import type { CommandDef } from './commands.ts';

export type CommandMode = 'launchpad' | 'search' | 'people' | 'folders' | 'actions' | 'help';

export interface PrefixDef {
  sigil: string;
  mode: CommandMode;
  label: string;
  hint: string;
}

/**
 * `isLaunchpad` is true exactly when `mode` is "launchpad".
 */
export interface ParsedInput {
  mode: CommandMode;
  /** What was typed, without the sigil. */
  query: string;
  /**
   * Set only where the input began with a sigil, so it is missing for the launchpad and for a
   * plain search.
   */
  prefix?: PrefixDef;
  isLaunchpad: boolean;
}

/**
 * `routeInput` takes the first entry whose sigil fits, so a sigil that begins with another one
 * would have to stand before it.
 */
export const PREFIXES: readonly PrefixDef[] = [
  { sigil: '@', mode: 'people', label: 'People', hint: 'Mail from or to someone, such as @anna' },
  { sigil: '#', mode: 'folders', label: 'Folders', hint: 'Mail in a folder, such as #archive' },
  { sigil: '/', mode: 'actions', label: 'Actions', hint: 'Something to do, such as /theme' },
  { sigil: '?', mode: 'help', label: 'Help', hint: 'This list' },
];

export function routeInput(raw: string): ParsedInput {
  if (raw.trim() === '') return { mode: 'launchpad', query: '', isLaunchpad: true };
  const prefix = PREFIXES.find(({ sigil }) => raw.startsWith(sigil));
  if (!prefix) return { mode: 'search', query: raw, isLaunchpad: false };
  return { mode: prefix.mode, query: raw.slice(prefix.sigil.length), prefix, isLaunchpad: false };
}

/** The modes that look for mail. */
export const isSearching = ({ mode }: ParsedInput): boolean => ['search', 'people', 'folders'].includes(mode);

/**
 * Quotes are removed first, since one inside the value would end the quoted part early: `Ines
 * "Ira" Carvalho` becomes `from:"Ines Ira Carvalho"`. Only a value with white space in it gets
 * quotes, and an empty one leaves the bare operator, as in `from:`.
 */
function term(operator: string, query: string): string {
  const value = query.trim().replaceAll('"', '');
  return /\s/.test(value) ? `${operator}:"${value}"` : `${operator}:${value}`;
}

/** As a search engine takes it. */
export function toSearchExpression({ mode, query }: ParsedInput): string {
  // All other modes pass the query on untouched, so operators typed in a plain search, such as
  // `is:starred`, keep their meaning.
  if (mode === 'people') return term('from', query);
  return mode === 'folders' ? term('in', query) : query;
}

/** What Enter would do. */
export function intentLine({ mode, query }: ParsedInput, highlighted?: CommandDef): string {
  // A highlighted command comes before the mode, since its `intent` tells more than what was
  // typed.
  if (highlighted) return `Tavren will ${highlighted.intent}`;
  const wanted = query.trim();
  switch (mode) {
    case 'launchpad':
      return 'Type to search your mail, or pick an action';
    case 'search':
      return `Tavren will search your mail for "${wanted}"`;
    case 'people':
      return wanted ? `Tavren will find mail from ${wanted}` : 'Type a name or an address';
    case 'folders':
      return wanted ? `Tavren will show mail in ${wanted}` : 'Type the name of a folder';
    // Reached only without a highlighted command, hence the wording.
    case 'actions':
      return 'No action is called that';
    case 'help':
      return 'The first character says what you are looking for';
  }
}

/** One word is looked up; several may be a request, also where nobody writes spaces between them. */
export const shouldOfferAskTavren = ({ mode, query }: ParsedInput): boolean =>
  mode === 'search' && (/\S\s+\S/.test(query) || (isUnspaced(query) && hasSeveralWords(query)));

/**
 * Built once for the module and not on each keystroke. The undefined locale means the default one
 * of the runtime.
 */
const WORDS = new Intl.Segmenter(undefined, { granularity: 'word' });
/**
 * Segments also include spaces and punctuation; `isWordLike` leaves those out of the count. "会議"
 * counts as one word, "明日は何時ですか" as several.
 */
const hasSeveralWords = (text: string) =>
  Array.from(WORDS.segment(text)).filter(({ isWordLike }) => isWordLike).length > 1;

export const ALL_FOLDERS_LABEL = 'All folders';

export interface SearchScopeLabels {
  accountLabel: string;
  folderLabel: string;
}

export const describeSearchScope = ({ accountLabel, folderLabel }: SearchScopeLabels): string =>
  `${accountLabel} · ${folderLabel}`;
