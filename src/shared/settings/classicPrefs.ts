/** How the mailbox view was left: its searches, pinned folders and widths. */
import { isRecord } from '../../../bridge/values.ts';

export interface ClassicSavedSearch {
  readonly id: string;
  readonly name: string;
  readonly query: string;
}

export interface ClassicMailboxPrefs {
  readonly savedSearches: readonly ClassicSavedSearch[];
  readonly pinnedFolderKeys: readonly string[];
  readonly foldersDisclosureOpen: boolean;
  /** "auto" until the user has chosen. */
  readonly foldersDisclosure: 'auto' | 'open' | 'closed';
  /** Null for the width that the window gives it. */
  readonly listColumnWidthPx: number | null;
}

export const CLASSIC_LIST_MIN_PX = 280;
export const CLASSIC_LIST_MAX_PX = 680;
const MAX_CLASSIC_SAVED_SEARCHES = 100;
const MAX_CLASSIC_PINNED = 200;
/** Of each text. The whole file is written at each change and read at each start. */
const MAX_CLASSIC_TEXT_LEN = 1000;

/**
 * Frozen inside as well, because normalizeClassicPrefs hands out this one object whenever it is
 * given something that is not a record.
 */
export const EMPTY_CLASSIC_PREFS: ClassicMailboxPrefs = Object.freeze({
  savedSearches: Object.freeze([]),
  pinnedFolderKeys: Object.freeze([]),
  foldersDisclosureOpen: false,
  foldersDisclosure: 'auto',
  listColumnWidthPx: null,
});

/**
 * Repairs each field by itself, so one bad value does not cost the user the others. Texts over the
 * limit are dropped, not cut. Pinned keys are filtered and freed of duplicates before the cut to
 * 200, so rubbish takes no place.
 */
export function normalizeClassicPrefs(raw: unknown): ClassicMailboxPrefs {
  if (!isRecord(raw)) return EMPTY_CLASSIC_PREFS;
  const { savedSearches, pinnedFolderKeys, foldersDisclosureOpen, foldersDisclosure, listColumnWidthPx } = raw;
  return Object.freeze({
    savedSearches: Object.freeze(savedSearchesOf(savedSearches)),
    pinnedFolderKeys: Object.freeze(
      [...new Set(listOf(pinnedFolderKeys).filter((key) => isShortText(key) && key !== ''))].slice(
        0,
        MAX_CLASSIC_PINNED,
      ) as string[],
    ),
    foldersDisclosureOpen: foldersDisclosureOpen === true,
    foldersDisclosure: foldersDisclosure === 'open' || foldersDisclosure === 'closed' ? foldersDisclosure : 'auto',
    listColumnWidthPx: widthOf(listColumnWidthPx),
  });
}

const isShortText = (value: unknown): value is string =>
  typeof value === 'string' && value.length <= MAX_CLASSIC_TEXT_LEN;

const listOf = (raw: unknown): unknown[] => (Array.isArray(raw) ? raw : []);

function savedSearchesOf(raw: unknown): ClassicSavedSearch[] {
  const kept = new Map<string, ClassicSavedSearch>();
  for (const row of listOf(raw)) {
    // Counts the searches kept, not the rows read, so rejected rows do not use up the 100.
    if (kept.size >= MAX_CLASSIC_SAVED_SEARCHES) break;
    // Taking fields from null would throw. A number or a text gives undefined fields, which the
    // next line rejects.
    const { id, name, query } = (row ?? {}) as Record<string, unknown>;
    if (!isShortText(id) || !isShortText(name) || !isShortText(query)) continue;
    // The first row with an id wins. Names and queries of blanks alone are dropped, but the id is
    // kept untrimmed.
    if (!id || !name.trim() || !query.trim() || kept.has(id)) continue;
    kept.set(id, Object.freeze({ id, name: name.trim(), query: query.trim() }));
  }
  return [...kept.values()];
}

function widthOf(raw: unknown): number | null {
  const width = typeof raw === 'number' ? Math.round(raw) : Number.NaN;
  // NaN fails both comparisons and gives null. A width outside the range is not moved to its edge:
  // 279.5 is rounded to 280 and stays, while 681 becomes null.
  return width >= CLASSIC_LIST_MIN_PX && width <= CLASSIC_LIST_MAX_PX ? width : null;
}
