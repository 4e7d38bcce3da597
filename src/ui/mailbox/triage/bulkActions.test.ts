import assert from 'node:assert/strict';
import { test } from 'vitest';
import {
  bulkProgressOf,
  bulkUndoMessage,
  conversationScopeHint,
  createBulkRun,
  dispatchBulkKey,
  formatBeyondLoadedHint,
  partialThreadFailureMessage,
  readFolderSort,
  recordBulkResult,
  scopeChipLabel,
  seedRowFromSelection,
  selectAllScope,
  selectBySender,
  selectRange,
  selectSimilar,
  sortThreadRows,
  writeFolderSort,
} from './bulkActions.ts';
import { archiving, marking, moving } from './triageActions.ts';

test('a chip says whom it selects, and its detail how many', () => {
  const inList = (count: string) => `${count} in this list`;
  const similar = (stem: string, count: string) => ({
    text: 'Select all with similar subject',
    title: `Select all with similar subject “${stem}” — ${inList(count)}`,
  });
  const from = (who: string, count: string) => ({
    text: `Select all from ${who}`,
    title: `Select all from ${who} — ${inList(count)}`,
  });
  // An empty stem falls back to "this subject", and a blank domain below to "this domain".
  assert.deepEqual(scopeChipLabel('subject', 3, ''), similar('this subject', '3 conversations'));
  // A count is rounded down, and 40 characters are still shown whole.
  assert.deepEqual(scopeChipLabel('subject', 2.9, 'x'.repeat(40)), similar('x'.repeat(40), '2 conversations'));
  // At 41 characters the text is cut to 39 and an ellipsis, 40 in all. One such flag consists of
  // several code points, so the cut has to count whole visible characters. A negative count reads
  // as 0.
  assert.deepEqual(scopeChipLabel('subject', -1, '🏳️‍🌈'.repeat(41)), similar(`${'🏳️‍🌈'.repeat(39)}…`, '0 conversations'));
  assert.deepEqual(scopeChipLabel('sender', 1, ' Newsletter '), from('Newsletter', '1 conversation'));
  assert.deepEqual(scopeChipLabel('domain', 1200, ' '), from('this domain', '1,200 conversations'));
});

// The remainder is 7 for the indexes 7, 207 and 407, so 3 of the 500 fail and 497 succeed.
test('a run says exactly what succeeded and which failed', () => {
  let run = createBulkRun(500, 'move');
  for (let index = 0; index < 500; index++) {
    // The run stays open until its last result is in; only then is it done.
    assert.equal(run.status, 'running');
    // Recording returns the run to go on with, so it has to be assigned again each time.
    run = recordBulkResult(run, { id: `t${index}`, ok: index % 200 !== 7, error: 'refused' });
  }
  assert.deepEqual(bulkProgressOf(run), {
    completed: 500,
    total: 500,
    failedCount: 3,
    failedIds: ['t7', 't207', 't407'],
    summary: '497 of 500 succeeded, 3 failed: t7, t207, t407',
    status: 'done',
  });
});

test('a range is the same from both ends; a folder of unknown size is not claimed', () => {
  const ids = ['a', 'b', 'c', 'd', 'e', 'f'];
  // Both ends belong to the range: the indexes 1 to 4 give four ids, whichever end comes first.
  assert.deepEqual(selectRange(ids, 4, 1), ['b', 'c', 'd', 'e']);
  assert.deepEqual(selectRange(ids, 1, 4), ['b', 'c', 'd', 'e']);
  // The count is that of the whole folder, 40, while the ids are only the six that are loaded.
  assert.deepEqual(selectAllScope({ loadedIds: ids, folderTotal: 40, mode: 'folder' }), {
    kind: 'folder',
    count: 40,
    ids,
  });
  // Without a total the answer falls back to what is loaded.
  assert.equal(selectAllScope({ loadedIds: ids, folderTotal: null, mode: 'folder' }).kind, 'loaded');
});

test('selects what is like the first selected row', () => {
  const row = (threadId: string, from: string, fromEmail: string | null, subject: string) => ({
    threadId,
    from,
    fromEmail,
    subject,
  });
  const rows = [
    row('other', 'Bob', null, 'Lunch'),
    row('seed', 'Ada', 'Ada@Example.org', 'Re: Board deck'),
    row('renamed', 'Ada L.', ' ada@example.org', 'Tickets'),
    row('colleague', 'Eve', 'eve@example.org', 'FWD: board  deck'),
  ];
  // The set names "colleague" first, but the order of the rows decides, so "seed" is found.
  const seed = seedRowFromSelection(rows, new Set(['colleague', 'seed']))!;
  assert.equal(seed.threadId, 'seed');
  // Addresses are compared without regard to case or outer spaces. "Ada L." therefore counts as
  // the same sender despite the other name.
  assert.deepEqual(selectBySender(rows, seed), ['seed', 'renamed']);
  assert.deepEqual(selectSimilar(rows, seed, 'domain'), ['seed', 'renamed', 'colleague']);
  // "Re: Board deck" and "FWD: board  deck" match, because the prefix, the case and the doubled
  // space are ignored.
  assert.deepEqual(selectSimilar(rows, seed, 'subject'), ['seed', 'colleague']);
  // A seed without an address has no domain to compare, so nothing is selected, not even the seed
  // itself.
  assert.deepEqual(selectSimilar(rows, rows[0]!, 'domain'), []);
});

test('more matches are offered only when their number is known', () => {
  const hint = '14 selected — 1,200 match this sender. Select all 1,200?';
  assert.equal(formatBeyondLoadedHint('sender', 14, 1200), hint);
  // All 14 matches are selected already, so there is nothing more to offer.
  assert.equal(formatBeyondLoadedHint('sender', 14, 14), null);
  assert.equal(formatBeyondLoadedHint('sender', 14, null), null);
});

test('says what was done, how far it reached and what was refused', () => {
  // A single conversation is not counted in the sentence; from the others on, the number is given.
  assert.equal(bulkUndoMessage(archiving(null), 1), 'Archived');
  assert.equal(bulkUndoMessage(archiving(null), 497), 'Archived 497');
  assert.equal(bulkUndoMessage(moving('trash', null), 3), 'Moved 3 to Trash');
  assert.equal(bulkUndoMessage(marking(true), 500), 'Marked 500 read');
  // The first number is messages, the second conversations. When they are equal there is nothing
  // to explain, and the hint is null.
  assert.equal(conversationScopeHint(3, 3), null);
  assert.match(conversationScopeHint(2, 1)!, /every message in 1 conversation \(2 messages\)/);
  assert.match(conversationScopeHint(9, 3)!, /3 conversations \(9 messages\)/);
  // The three rows cover a part that failed, all of several, and a single message, each with a
  // sentence of its own.
  const failures: [failed: number, total: number, sentence: string][] = [
    [1, 2, 'Only 1 of 2 messages were archived — the mail server refused 1.'],
    [2, 2, 'None of the 2 messages were archived — the mail server refused them.'],
    [1, 1, "The message wasn't archived — the mail server refused it."],
  ];
  for (const [failed, total, sentence] of failures) {
    assert.equal(partialThreadFailureMessage('archived', failed, total), sentence);
  }
});

test('each folder of each mailbox keeps its own order', () => {
  // A map stands in for the browser's storage and starts with "size" kept for one folder.
  const kept = new Map([['tavren.classic.folderSort.ada::old', 'size']]);
  const storage = {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, text: string) => void kept.set(key, text),
  };
  writeFolderSort('ada', 'inbox', 'subject', storage);
  assert.equal(readFolderSort('ada', 'inbox', storage), 'subject');
  // The kept "size" is not accepted as an order, and nothing is kept for "sent", so both fall back
  // to "date".
  for (const folder of ['old', 'sent']) assert.equal(readFolderSort('ada', folder, storage), 'date');
  // The mailbox is part of the key, so what ada chose for her inbox does not show in bob's.
  assert.equal(readFolderSort('bob', 'inbox', storage), 'date');
});

test('orders rows as the store does', () => {
  const row = (threadId: string, from: string, subject: string, hour: number, unread: boolean) => ({
    threadId,
    from,
    subject,
    iso: `2026-11-11T${String(hour).padStart(2, '0')}:00:00Z`,
    unread,
  });
  // The rows "d" and "c" share an hour and stand here in reverse, so that the tie between them has
  // to be settled by the sort.
  const rows = [
    row('a', 'bob', 'Zoo', 9, true),
    row('b', 'Ada', 'lunch', 10, false),
    row('d', 'Bob', 'Lunch', 11, true),
    row('c', 'Bob', 'Lunch', 11, false),
  ];
  const order = (sort: Parameters<typeof sortThreadRows>[1]) =>
    sortThreadRows(rows, sort)
      .map(({ threadId }) => threadId)
      .join('');
  // Newest first: "c" and "d" at 11, then "b" at 10 and "a" at 9. The tie goes by thread id.
  assert.equal(order('date'), 'cdba');
  // Names are compared without regard to case: Ada comes first, then the three rows of Bob from
  // newest to oldest.
  assert.equal(order('sender'), 'bcda');
  assert.equal(order('subject'), 'cdba');
  // The unread "d" and "a" lead, newest first, and the read "c" and "b" follow in the same way.
  assert.equal(order('unread-first'), 'dacb');
});

test('a key runs what the bar offers, and otherwise goes on its way', () => {
  // Gives the log as text if the key was taken, and otherwise the number of entries in it. A 0
  // therefore proves that no action ran and that the default was not prevented.
  const press = (key: string, held: Partial<KeyboardEvent> = {}, active = true) => {
    const done: string[] = [];
    const offered = ['archive', 'mark-unread', 'select-all-loaded', 'select-similar-domain', 'clear'] as const;
    const isTaken = dispatchBulkKey(
      {
        key,
        metaKey: false,
        ctrlKey: false,
        shiftKey: false,
        altKey: false,
        ...held,
        // Logged as "kept", which also shows that the default is prevented before the action runs.
        preventDefault: () => done.push('kept'),
        stopPropagation: () => {},
      },
      { active },
      Object.fromEntries(offered.map((action) => [action, () => done.push(action)])),
    );
    return isTaken ? done.join(' ') : done.length;
  };
  assert.equal(press('e'), 'kept archive');
  assert.equal(press('U', { shiftKey: true }), 'kept mark-unread');
  assert.equal(press('D', { shiftKey: true }), 'kept select-similar-domain');
  assert.equal(press('a', { ctrlKey: true }), 'kept select-all-loaded');
  assert.equal(press('Escape'), 'kept clear');
  // None of these may be taken: keys that match nothing on offer, one held with Meta, and one
  // pressed while the bar is not active.
  for (const unheard of [press('l'), press('e', { metaKey: true }), press('e', {}, false), press('q')]) {
    assert.equal(unheard, 0);
  }
});
