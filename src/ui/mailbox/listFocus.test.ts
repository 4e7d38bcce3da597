/*
 * Puts a table of places in a list of three rows to rowToPointOut, as plain data without a page or
 * a mailbox.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { rowToPointOut, type PlaceInList } from './listFocus.ts';

test('a key from beside the list first points out the row that it would act on, unless that is the one that is read', () => {
  const shown = ['a', 'b', 'c'].map((threadId) => ({ threadId }));
  // The flag says whether the key leads to writing, and a null row that it acts at once. With
  // "far" open and no cursor, nothing is marked, so the first row, "a", is pointed out even before
  // an answer.
  const cases: [name: string, place: Omit<PlaceInList, 'shown'>, isBeforeWords: boolean, row: string | null][] = [
    ['what is read', { openId: 'b', cursorId: 'b' }, false, null],
    ['what is read, without a cursor', { openId: 'b', cursorId: null }, false, null],
    ['a cursor elsewhere', { openId: 'b', cursorId: 'c' }, false, 'c'],
    ['one whose row has gone', { openId: 'b', cursorId: 'gone' }, false, null],
    ['nothing read', { openId: undefined, cursorId: null }, false, 'a'],
    ['nothing read, and an answer is wanted', { openId: undefined, cursorId: null }, true, null],
    ['an answer, with a cursor elsewhere', { openId: 'b', cursorId: 'c' }, true, 'c'],
    ['something read that is not in the list', { openId: 'far', cursorId: null }, true, 'a'],
  ];
  for (const [name, place, isBeforeWords, row] of cases) {
    // The name goes along as the message, so a failure tells which case broke.
    assert.equal(rowToPointOut({ shown, ...place }, isBeforeWords), row, name);
  }
});
