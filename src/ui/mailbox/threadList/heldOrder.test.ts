/*
 * Checks which order a list shows while somebody works in it. Each conversation is one letter, so
 * a string such as 'cab' is a list from top to bottom. The table puts single changes straight
 * through `inPlacesOf`, and the later tests drive `createHeldOrder` through pointer, keys and
 * time. There each call of `take` builds on what the one before has shown, so the steps within a
 * test cannot be reordered.
 */
import assert from 'node:assert/strict';
import { beforeEach, afterEach, test, vi } from 'vitest';
import type { ThreadRowVM } from '../../message/viewModels.ts';
import { createHeldOrder, inPlacesOf } from './heldOrder.ts';

/**
 * The cast is enough here because the ordering reads nothing of a row but its `threadId`.
 */
const rowsOf = (ids: string) => Array.from(ids, (threadId) => ({ threadId }) as ThreadRowVM);
const idsOf = (rows: readonly ThreadRowVM[]) => rows.map(({ threadId }) => threadId).join('');

const cases: [what: string, before: string, now: string, shown: string, putAway?: string, takenBack?: string][] = [
  ['new mail waits', 'abc', 'xabc', 'abc'],
  ['what was answered stays where it was', 'abc', 'cab', 'abc'],
  ['so does what has gone', 'abc', 'ac', 'abc'],
  ['what the user has put away does not come back', 'abc', 'ac', 'ac', 'b'],
  ['what was taken back comes alone to where it was', 'ac', 'xabc', 'abc', '', 'b'],
  ['so it does where what follows it now has had news since', 'acdm', 'xbmacd', 'bacdm', '', 'b'],
  ['so do several, and the last one', 'bd', 'xabcdef', 'abcdef', '', 'acef'],
  ['older mail follows as one scrolls', 'abc', 'xabcde', 'abcde'],
  ['an emptied folder is empty', 'abc', '', ''],
  ['of another list nothing is held', 'abc', 'xyz', 'xyz'],
];
// No `before` rows are passed, so a returned row finds its place by the order in `now`. With 'ac'
// shown and 'xabc' now, b comes after a and before c, while x still waits.
for (const [what, before, now, shown, putAway = '', takenBack = ''] of cases) {
  test(`under the pointer, ${what}`, () => {
    assert.equal(
      idsOf(inPlacesOf(rowsOf(before), rowsOf(now), { takenBack: new Set(takenBack), hidden: new Set(putAway) })),
      shown,
    );
  });
}

// A hold compares `performance.now()` with its end and also sets a timeout, so clock and timers
// must advance together.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('the list takes its new order when it is left, or left alone, and at once for whoever chose another', () => {
  const order = createHeldOrder();
  const show = (ids: string, listKey = 'inbox', { hidden = '', takenBack = '' } = {}) => {
    const wishes = { takenBack: new Set(takenBack), hidden: new Set(hidden) };
    // The turn belongs to the key, as in `useHeldOrder`: a new turn counts as another list and
    // ends the hold.
    return idsOf(order.take(rowsOf(ids), `${listKey} ${order.turns.snapshot()}`, wishes));
  };
  assert.equal(show('ab'), 'ab');
  assert.equal(show('cab'), 'cab', 'nobody works in it');
  order.point();
  assert.equal(show('dcab'), 'cab');
  vi.advanceTimersByTime(3000);
  // Pointing again at 3000 ms moves the end from 5000 to 8000. So the list is still held at 6000,
  // and free at 9000.
  order.point();
  vi.advanceTimersByTime(3000);
  assert.equal(show('dcab'), 'cab');
  vi.advanceTimersByTime(3000);
  assert.equal(show('dcab'), 'dcab', 'the pointer rests');

  order.point();
  assert.equal(show('edcab'), 'dcab');
  order.letGo();
  assert.equal(show('edcab'), 'edcab');
  order.press();
  assert.equal(show('edab'), 'edcab');
  assert.equal(show('edab', 'inbox, unread'), 'edab');

  order.press();
  assert.equal(show('eda', 'inbox, unread', { hidden: 'b' }), 'eda');
  // The place of b comes from 'edab', the last order that was not held, and not from its new one
  // at the top.
  assert.equal(show('beda', 'inbox, unread', { takenBack: 'b' }), 'edab', 'an answer came before it was taken back');
});

test('what was put away goes, and what was taken back stays, however late the list says so', () => {
  const order = createHeldOrder();
  // Both sets are reused because a new set object counts as a new return. With a fresh one at each
  // call, the second putting away of b would be undone again.
  const takenBack = [new Set<string>(), new Set('b')];
  const show = (ids: string, hidden: string, returns: number) =>
    idsOf(order.take(rowsOf(ids), 'inbox', { takenBack: takenBack[returns]!, hidden: new Set(hidden) }));
  show('abc', '', 0);
  order.point();
  show('abc', 'b', 0);
  show('abc', '', 1);
  assert.equal(show('ac', '', 1), 'abc', 'the list is still at the first change');
  show('abc', 'b', 1);
  // The set is the same as before, so b is not taken back again and stays noted as put away,
  // though `hidden` has already dropped it.
  show('abc', '', 1);
  assert.equal(show('ac', '', 1), 'ac', 'it was put away once more');
});
