/*
 * Feeds successive row lists and view ranges to one arrivals object per test and checks its
 * published count, so each look builds on what the earlier ones left and their order matters.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { ThreadRowVM } from '../../message/viewModels.ts';
import { createArrivals } from './arrivals.ts';

/** "a" is unread; "a1" has had news since, and "A" is read. */
const rowsOf = (names: string) =>
  names.split(' ').map((name) => {
    const threadId = name[0]!.toLowerCase();
    // "b1" gives thread b, time "1", unread; "Y" gives thread y, an empty time, read.
    return { threadId, iso: name.slice(1), unread: name[0] === threadId } as ThreadRowVM;
  });

test('what is new above the rows in view counts until it has been in view, is read, or the list is at its top', () => {
  const arrivals = createArrivals();
  const countAt = (rows: readonly ThreadRowVM[], first: number, listKey = 'inbox', waiting = '') => {
    // The view is two rows high: 7 means the rows at 7 and 8.
    arrivals.look(rows, listKey, { first, last: first + 1 }, waiting ? rowsOf(waiting) : []);
    return arrivals.count.snapshot();
  };
  const first = rowsOf('a b C d e f');
  assert.equal(countAt(first, 0), 0);
  assert.equal(countAt(first, 4), 0, 'what one scrolls past is old');
  assert.equal(countAt(rowsOf('x Y a b C d e f g h'), 6), 1, 'older mail follows below');
  const more = rowsOf('z b1 x Y a C d e f g h');
  assert.equal(countAt(more, 7), 3, 'an answer is news');
  // Rows 1 and 2 are b1 and x, so z alone is left, and scrolling back down does not bring the two
  // back.
  assert.equal(countAt(more, 1), 1, 'two of them are in view');
  assert.equal(countAt(more, 7), 1);
  assert.equal(countAt(rowsOf('Z b1 x Y a C d e f g h'), 7), 0, 'read elsewhere');
  assert.equal(countAt(rowsOf('w v u Z b1 x Y a C d e f g h'), 10), 3);
  assert.equal(countAt(rowsOf('w v u Z b1 x Y a C d e f g h'), 0), 0);
  assert.equal(countAt(rowsOf('w v u Z b1 x Y a C d e f g h'), 10), 0);
  assert.equal(countAt(rowsOf('t w v u Z b1 x Y a C d e f g h'), 11), 1);
  // The count stands at 1 here, so the change to another list is heard as 0. Three looks give two
  // entries, as a listener hears changes and not looks.
  const counts: number[] = [];
  arrivals.count.subscribe(() => counts.push(arrivals.count.snapshot()));
  countAt(rowsOf('p q r'), 0, 'archive');
  countAt(rowsOf('p q r'), 2, 'archive', 'm n');
  countAt(rowsOf('m n p q r'), 4, 'archive');
  assert.deepEqual(counts, [0, 2], 'what waited stays new');
});

test('the old mail that a first sync fetches is not new', () => {
  const arrivals = createArrivals();
  arrivals.look(rowsOf('a7 b5'), 'inbox', { first: 0, last: 0 });
  // Against a7, the newest row of the first look, f8 and the waiting d9 are newer; c6 and e4 are
  // older and do not count, though unread and not there before.
  arrivals.look(rowsOf('f8 a7 c6 b5'), 'inbox', { first: 3, last: 3 }, rowsOf('d9 e4'));
  assert.equal(arrivals.count.snapshot(), 2);
});
