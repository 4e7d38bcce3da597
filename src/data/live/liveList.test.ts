/*
 * Checks how changes and pages reach a thread list held in memory. Engine deltas enter a
 * `DeltaBridge`, which hands them to a `ThreadCollection` as one batch, while a pager extends such
 * a collection from a store that is a plain array. The folder and view rules are tried on single
 * headers or as the bridge's predicate. Each test that needs a list builds its own, and the
 * bridge's clock and the page fetcher are fakes, so no test waits for the real debounce.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { EventOf } from '../../engine/events.ts';
import type { FolderRole, ThreadHeader } from '../../engine/mail.ts';
import { exampleHeader } from '../search/exampleHeader.ts';
import { DEBOUNCE_MS, DeltaBridge } from './deltaBridge.ts';
import { folderPredicate, headerIn, viewPredicate } from './listRules.ts';
import { ThreadCollection, type CollectionChange } from './threadCollection.ts';
import { createWindowPager } from './windowPaging.ts';

const ME = 'acc:me@mail.example';

/** `minute` orders the list; the highest is the newest. */
const header = (threadId: string, minute: number, fields?: Partial<ThreadHeader>) =>
  exampleHeader(threadId, { last_message_at: new Date(minute * 60_000).toISOString(), ...fields });

const delta = (change: Partial<EventOf<'delta'>>): EventOf<'delta'> => ({
  event: 'delta',
  account_id: ME,
  added: [],
  updated: [],
  removed: [],
  ...change,
});

const idsOf = (headers: readonly ThreadHeader[]) => headers.map(({ thread_id }) => thread_id).join(' ');

test('a change in place replaces one header and moves nothing', () => {
  const list = new ThreadCollection();
  // `a` and `b` share minute 5, so time alone cannot order them; the assertions below expect `a`
  // first.
  list.hydrate([header('b', 5), header('c', 9), header('a', 5)]);
  const [c, a] = list.list();
  const heard: CollectionChange[] = [];
  const stop = list.subscribe((change) => heard.push(change));
  const version = list.version();

  const read = header('b', 5, { unread_count: 1 });
  // The two headers for `b` collapse into the later one, and an id the list does not hold is
  // dropped from `removed`. The newest message of `b` is still at minute 5, so it is replaced
  // where it stands and the impact is 'known'.
  const change = list.applyBatch([header('b', 5), read], ['unknown']);
  assert.deepEqual(change, { version: version + 1, upserted: [read], removed: [], impact: 'known' });
  assert.equal(idsOf(list.list()), 'c a b');
  assert.ok(list.get('c') === c && list.get('a') === a && list.get('b') === read);
  assert.equal(list.unreadCount(), 1);

  stop();
  // `a` moves from minute 5 to 10 and so to the front, `d` enters at 7 and `c` leaves.
  assert.equal(list.applyBatch([header('a', 10), header('d', 7)], ['c']).impact, 'unknown');
  assert.equal(idsOf(list.list()), 'a d b');
  assert.deepEqual(heard, [change]);
});

test('a draft that is saved moves its conversation among the drafts alone', () => {
  const draft = { snippet: 'half a sent', written_at: new Date(9 * 60_000).toISOString() };
  const plain = header('a', 5, { snippet: 'the question' });
  const listed = ['inbox', null, 'drafts'].map((folder) => headerIn(folder, { ...plain, draft }));
  // The comparison is strict, so it also demands that no result still carries a `draft` field.
  assert.deepEqual(listed, [plain, plain, header('a', 9, { snippet: 'half a sent' })]);
});

/** Time that passes only when a test says so. */
function createClock() {
  let nowMs = 0;
  const timers = new Set<{ dueMs: number; callback: () => void }>();
  return {
    now: () => nowMs,
    schedule(delayMs: number, callback: () => void) {
      const timer = { dueMs: nowMs + delayMs, callback };
      timers.add(timer);
      return () => void timers.delete(timer);
    },
    pass(ms: number) {
      nowMs += ms;
      // The time has already moved on when callbacks run, so a timer set inside one is due from
      // the new time. Deleting before calling lets each timer fire once.
      for (const timer of timers) if (timer.dueMs <= nowMs && timers.delete(timer)) timer.callback();
    },
  };
}

test('changes gather for a fixed time, and the last word on each conversation counts', () => {
  const clock = createClock();
  const list = new ThreadCollection();
  const bridge = new DeltaBridge(list, clock);
  bridge.ingest(delta({ added: [header('kept', 1), header('gone', 2)] }));
  clock.pass(DEBOUNCE_MS - 1);
  bridge.ingest(delta({ updated: [header('kept', 3)], removed: ['gone'] }));
  assert.equal(list.size(), 0);
  // The second delta is only 1 ms old when the batch lands: it joined the wait that the first one
  // began and did not restart it.
  clock.pass(1);
  assert.deepEqual([idsOf(list.list()), bridge.batchedUpdateCount], ['kept', 1]);

  bridge.ingest(delta({ removed: ['kept'] }));
  bridge.ingest(delta({ updated: [header('kept', 4)] }));
  // A removal followed by an update of the same conversation leaves just the update.
  assert.deepEqual(bridge.flush()?.removed, []);
  assert.equal(bridge.flush(), undefined);
  // Letting the whole wait pass after a flush by hand must not count a third batch.
  clock.pass(DEBOUNCE_MS);
  assert.deepEqual([idsOf(list.list()), bridge.batchedUpdateCount], ['kept', 2]);
});

const labels = (...roles: FolderRole[]) => ({ labels: roles });

test('a folder takes the conversations that belong to it and lets the others go', () => {
  const list = new ThreadCollection();
  list.hydrate([header('archived', 1), header('stays', 2), header('binned', 3)]);
  const bridge = new DeltaBridge(list, createClock(), folderPredicate('inbox'));
  bridge.ingest(
    delta({
      added: [header('sent', 9, labels('sent')), header('new', 8, labels({ custom: 'Trips' }, 'inbox'))],
      updated: [
        header('archived', 1, labels('archive')),
        header('elsewhere', 5, labels('trash')),
        header('binned', 3, labels('trash')),
        header('stays', 2, labels('inbox', 'trash')),
      ],
    }),
  );
  // The clock stands still here, so the batch is flushed by hand. `archived` and `binned` leave,
  // `sent` and `elsewhere` never enter, and `stays` remains because it has the inbox among its
  // labels beside the trash.
  bridge.flush();
  assert.equal(idsOf(list.list()), 'new stays');
});

test('a view follows Google’s marks, which keep nothing that lies in a bin alone', () => {
  const [social, important] = [{ custom: 'CATEGORY_SOCIAL' }, { custom: 'IMPORTANT' }];
  const cases: [labels: FolderRole[], views: string][] = [
    [['inbox', social, important], 'important all category:CATEGORY_SOCIAL'],
    [['inbox', important], 'important all category:CATEGORY_PERSONAL'],
    [['archive', important], 'important all'],
    [['sent', 'trash', important], 'important all'],
    [['trash'], ''],
  ];
  const views = ['important', 'all', 'category:CATEGORY_PERSONAL', 'category:CATEGORY_SOCIAL'] as const;
  for (const [roles, expected] of cases) {
    // `filter` keeps the order of `views`, so the expected strings must name them in that order.
    const found = views.filter((view) => viewPredicate(view)(header('t', 1, labels(...roles))));
    assert.equal(found.join(' '), expected);
  }
});

test('pages leave no gap, whatever changed in the store and in the list meanwhile', async () => {
  let store = Array.from({ length: 100 }, (_, index) => header(`t${index}`, 1000 - index));
  const offsets: number[] = [];
  const list = new ThreadCollection();
  list.hydrate(store.slice(0, 10));
  // One far down was read on another device, and 15 of the newest have just gone from the store.
  list.applyBatch([header('t80', 920, { unread_count: 3 })], []);
  // The first scroll asks for offsets 9, 18, 8 and 0. The loss of 15 rows at the second call makes
  // offset 18 begin with `t33`, past the last paged row `t18`, so the pager steps back a page at a
  // time until offset 0 gives `t15` to `t24`.
  const pager = createWindowPager(
    list,
    async (offset, limit) => {
      offsets.push(offset);
      if (offsets.length === 2) store = store.slice(15);
      if (offsets.length === 5) throw new Error('busy');
      return store.slice(offset, offset + limit);
    },
    10,
  );
  const scrollTo = async (end: number) => {
    pager.showUpTo(end);
    // A timer callback runs after all pending promise steps, so every fetch the scroll led to has
    // settled by then.
    await new Promise((resolve) => setTimeout(resolve));
    return pager.snapshot();
  };
  assert.deepEqual(await scrollTo(12), { isLoading: false, hasMore: true, hasFailed: false });
  // The fifth call fails and the pager stops instead of looping; the next scroll tries again.
  assert.deepEqual(await scrollTo(95), { isLoading: false, hasMore: true, hasFailed: true });
  assert.deepEqual(await scrollTo(96), { isLoading: false, hasMore: false, hasFailed: false });
  assert.equal(list.size(), 100, 'those that went are still shown until the engine tells of it');
  // The page that covers `t80` brings the store's copy, but the header already in the list wins.
  assert.equal(list.get('t80')?.unread_count, 3);
});
