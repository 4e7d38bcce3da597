/** Searches that the user has given a name. Each narrows something: one that finds everything would only look like a place. */
import { useSyncExternalStore } from 'react';
import { parseSearchQuery, type SearchAtom } from '../../../data/search/searchQuery.ts';
import { createStore } from '../../createStore.ts';
import { pageStorage, readText, writeText, type ListStorage } from '../../storedList.ts';

export interface ClassicSavedSearch {
  id: string;
  name: string;
  query: string;
}

export const SAVED_SEARCHES_STORAGE_KEY = 'tavren.classic.savedSearches';
export const MAX_SAVED_SEARCHES = 100;

/**
 * A boolean counts whether true or false, since asking for either one narrows. Anything else is
 * read as text and needs a letter or digit of some script, so “…” does not count.
 */
const narrows = (value: unknown) => typeof value === 'boolean' || /[\p{L}\p{N}]/u.test(String(value));

/**
 * Gathers every value the parser found, from fields, plain terms, OR groups and exclusions. One
 * that narrows is enough, so “-news” passes by its exclusion alone.
 */
export function isMeaningfulQuery(query: string): boolean {
  const { terms, orGroups, excluded = [], ...fields } = parseSearchQuery(query);
  const valueOf = (atom: SearchAtom) => (atom.kind === 'text' ? atom.text : atom.value);
  return [
    ...Object.values(fields),
    ...terms.map(({ text }) => text),
    ...[...orGroups.flat(), ...excluded].map(valueOf),
  ].some(narrows);
}

/**
 * Gives an empty list for text that is not JSON and for JSON that is not an array. Rows are
 * checked one by one, so a bad one does not cost the others. Each kept row is rebuilt from its
 * three fields, and of rows with the same id the first stays.
 */
export function readSavedSearches(storage = pageStorage()): ClassicSavedSearch[] {
  let stored: unknown;
  try {
    stored = JSON.parse(readText(SAVED_SEARCHES_STORAGE_KEY, storage) ?? '[]');
  } catch {
    return [];
  }
  const kept = new Map<string, ClassicSavedSearch>();
  for (const entry of Array.isArray(stored) ? stored : []) {
    // Taking fields out of null would throw, so a null row is treated as an empty one and then
    // skipped.
    const { id, name, query } = (entry ?? {}) as Record<string, unknown>;
    if (!isText(id) || !isText(name) || !isText(query) || kept.has(id)) continue;
    kept.set(id, { id, name, query });
  }
  return [...kept.values()];
}

const isText = (value: unknown): value is string => typeof value === 'string' && value.trim() !== '';

export const writeSavedSearches = (list: readonly ClassicSavedSearch[], storage = pageStorage()): void =>
  writeText(SAVED_SEARCHES_STORAGE_KEY, JSON.stringify(list), storage);

export interface AddedSearch {
  list: ClassicSavedSearch[];
  /** Null when it was refused. */
  added: ClassicSavedSearch | null;
}

/**
 * Name and query are trimmed before they are compared or stored. A query that is already kept is
 * refused whatever its new name, but the comparison is exact: one that differs in case is a new
 * search. A refusal writes nothing.
 */
export function addSavedSearch(
  name: string,
  query: string,
  storage: ListStorage | undefined = pageStorage(),
): AddedSearch {
  const list = readSavedSearches(storage);
  const added = { id: crypto.randomUUID(), name: name.trim(), query: query.trim() };
  const isKnown = list.some((saved) => saved.query === added.query);
  if (!added.name || !isMeaningfulQuery(added.query) || isKnown || list.length >= MAX_SAVED_SEARCHES) {
    return { list, added: null };
  }
  const next = [...list, added];
  writeSavedSearches(next, storage);
  return { list: next, added };
}

export function removeSavedSearch(id: string, storage = pageStorage()): ClassicSavedSearch[] {
  const list = readSavedSearches(storage);
  const next = list.filter((saved) => saved.id !== id);
  // An unknown id leaves the length as it was, and then nothing is written.
  if (next.length < list.length) writeSavedSearches(next, storage);
  return next;
}

/** A blank name changes nothing. */
export function renameSavedSearch(id: string, name: string, storage = pageStorage()): ClassicSavedSearch[] {
  const list = readSavedSearches(storage);
  if (!name.trim()) return list;
  const next = list.map((saved) => (saved.id === id ? { ...saved, name: name.trim() } : saved));
  writeSavedSearches(next, storage);
  return next;
}

/**
 * Keeps a list for the views beside the stored one. Each change starts from what is in storage,
 * not from this copy, so rows written there by other means survive and appear with the next
 * accepted change.
 */
export function createSavedSearches(storage: ListStorage | undefined) {
  const { snapshot, subscribe, set } = createStore<readonly ClassicSavedSearch[]>(readSavedSearches(storage));
  return {
    snapshot,
    subscribe,
    /** False when it was refused. */
    add(name: string, query: string): boolean {
      const { list, added } = addSavedSearch(name, query, storage);
      if (added) set(list);
      return added !== null;
    },
    rename: (id: string, name: string): void => set(renameSavedSearch(id, name, storage)),
    remove: (id: string): void => set(removeSavedSearch(id, storage)),
  };
}

let shared: ReturnType<typeof createSavedSearches> | undefined;
/**
 * Made at first use, so that importing the module does not touch the storage.
 */
const searchesOfPage = () => (shared ??= createSavedSearches(pageStorage()));

/** One list for the whole page: what the search box saves, the sidebar shows. */
export function useSavedSearches() {
  const searches = searchesOfPage();
  const list = useSyncExternalStore(searches.subscribe, searches.snapshot);
  return { ...searches, list };
}
