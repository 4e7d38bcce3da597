/*
 * Checks the rules for named searches by calling the plain functions on a small storage held in
 * memory. Each test makes its own storage, so nothing carries over from one to the next. Within
 * the second test the order matters: every step works on what the steps before it have stored, up
 * to the full list. The last test feeds in damaged content and a storage that throws.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import {
  addSavedSearch,
  isMeaningfulQuery,
  MAX_SAVED_SEARCHES,
  readSavedSearches,
  removeSavedSearch,
  renameSavedSearch,
  SAVED_SEARCHES_STORAGE_KEY,
} from './savedSearches.ts';

function storageOf(stored?: unknown) {
  const texts = new Map<string, string>();
  if (stored !== undefined) texts.set(SAVED_SEARCHES_STORAGE_KEY, JSON.stringify(stored));
  return {
    getItem: (key: string) => texts.get(key) ?? null,
    setItem: (key: string, text: string) => void texts.set(key, text),
  };
}

test('a search is worth a name when it narrows something', () => {
  const queries = [
    'settlement draft',
    'from:billing',
    'has:attachment',
    'is:unread',
    'since:2026-01-01',
    'a OR b',
    '-news',
  ];
  assert.deepEqual(
    queries.filter((query) => !isMeaningfulQuery(query)),
    [],
  );
  assert.deepEqual(['', '  ', 'from:', 'is:', 'OR', '…'].filter(isMeaningfulQuery), []);
});

test('searches are kept trimmed, once each, and no more than can be looked through', () => {
  const storage = storageOf();
  const { list, added } = addSavedSearch('  Receipts  ', '  from:stripe  ', storage);
  assert.deepEqual([added?.name, added?.query, readSavedSearches(storage)], ['Receipts', 'from:stripe', list]);
  // The first repeats a known query under another name, the second has a blank name. Both give
  // back the list as it was.
  const refused = [addSavedSearch('Again', 'from:stripe', storage), addSavedSearch(' ', 'is:unread', storage)];
  assert.deepEqual(refused, [
    { list, added: null },
    { list, added: null },
  ]);
  renameSavedSearch(added!.id, ' Bills ', storage);
  assert.deepEqual(renameSavedSearch(added!.id, ' ', storage), [{ ...added, name: 'Bills' }]);
  // Starts at 1 because one search is kept already: 99 more make 100. The shared name is no
  // obstacle, as only the query has to differ.
  for (let at = 1; at < MAX_SAVED_SEARCHES; at++) addSavedSearch('One', `number${at}`, storage);
  assert.equal(addSavedSearch('Too many', 'more', storage).added, null);
  assert.equal(readSavedSearches(storage).length, MAX_SAVED_SEARCHES);
  assert.equal(removeSavedSearch('unknown', storage).length, MAX_SAVED_SEARCHES);
  assert.equal(removeSavedSearch(added!.id, storage).length, MAX_SAVED_SEARCHES - 1);
});

test('what is stored is not trusted', () => {
  const good = { id: '1', name: 'Good', query: 'is:unread' };
  // Only the first row is whole. The one added below as “Twice” has the same id, and the earlier
  // row wins.
  const rows = [
    good,
    { ...good, id: '' },
    { ...good, id: '2', name: ' ' },
    { ...good, id: '3', query: '' },
    'text',
    null,
  ];
  assert.deepEqual(readSavedSearches(storageOf([...rows, { ...good, name: 'Twice' }])), [good]);
  assert.deepEqual(readSavedSearches(storageOf({ list: [good] })), []);
  assert.deepEqual(readSavedSearches({ getItem: () => '{', setItem() {} }), []);
  const refuse = () => {
    throw new Error('no storage');
  };
  // The new search is still in the list that comes back, though it could be neither read nor
  // written.
  assert.equal(addSavedSearch('Good', 'is:unread', { getItem: refuse, setItem: refuse }).list.length, 1);
});
