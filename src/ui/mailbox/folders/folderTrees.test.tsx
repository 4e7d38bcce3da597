// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, test, vi } from 'vitest';
import type { FolderDiscoveryMeta, FolderTreeNode } from '../../../data/threadLists.ts';
import type { EngineEvent } from '../../../engine/events.ts';
import { createFakeBridge } from '../../bridge/developmentBridge.ts';
import { FOLDER_TREE_REFRESH_DEBOUNCE_MS, useFolderTree, useFolderTreesForAccounts } from './folderTrees.ts';
import { useInboxCategoryCounts, useSidebarAccountMeta } from './sidebarMeta.ts';

const page = globalThis as { __tavrenFake?: unknown };

const folder = (key: string): FolderTreeNode => ({
  scope_key: key,
  role: key,
  display_name: key,
  parent: null,
  selectable: 1,
  sort_order: 0,
});

/** What each mailbox answers: its folders, or a failure. */
let mailboxes: Record<string, string[] | Error> = {};
/**
 * Answers both the folder counts and the view counts, so an Error here makes both reads fail.
 */
let counts: unknown[] | Error = [];
/**
 * While this is true, no mailbox's label catalog can be read.
 */
let isNew = false;
let discovery: FolderDiscoveryMeta | null = null;
/**
 * Every read in its order: folders under the bare account id, the others with 'catalog' or 'views'
 * before it.
 */
let reads: string[] = [];
let listeners = new Set<(event: EngineEvent) => void>();

/**
 * Being async, it turns the throw into a rejected promise, which is how the hooks meet a failure.
 */
const answer = async <Value,>(value: Value | Error): Promise<Value> => {
  if (value instanceof Error) throw value;
  return value;
};
/**
 * Without an account id the event concerns every mailbox that is followed.
 */
const emit = (account_id?: string, event = 'delta') =>
  act(() => listeners.forEach((hear) => hear({ event, account_id } as never)));
/**
 * The async form lets promises settle between timers, so even pass(0) is enough for a first read
 * to arrive.
 */
const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));

beforeEach(() => {
  // The clock is faked along with the timers, because the longest wait before a read is measured
  // with Date.now().
  vi.useFakeTimers({ now: 0 });
  [mailboxes, counts, reads, listeners] = [{}, [], [], new Set()];
  [isNew, discovery] = [false, null];
  const bridge = createFakeBridge();
  const live: Partial<typeof bridge.live> = {
    async foldersForAccount(accountId) {
      reads.push(accountId);
      // A mailbox that the test hasn't named answers with no folders rather than with a failure.
      return (await answer(mailboxes[accountId] ?? [])).map(folder);
    },
    folderCountsForAccount: () => answer(counts) as never,
    onEngineEvent(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    listSnoozed: async () => [{ messageId: 'm', wakeMs: 1 }],
    folderDiscoveryForAccount: async () => discovery,
    async listLabelCatalog(accountId) {
      reads.push(`catalog ${accountId}`);
      // 'broken' fails in every test, the others just while isNew is set.
      return answer(accountId === 'broken' || isNew ? new Error('busy') : { kind: 'gmail', labels: [] });
    },
    async viewCountsForAccount(accountId) {
      reads.push(`views ${accountId}`);
      return answer(counts) as never;
    },
  };
  // Only the methods above are replaced; the rest of the fake bridge stays as it was made.
  page.__tavrenFake = { ...bridge, live: { ...bridge.live, ...live } };
});
// Unmounting comes first, so that the hooks clear their timers while these are still the fake
// ones.
afterEach(() => {
  cleanup();
  vi.useRealTimers();
  delete page.__tavrenFake;
});

test('one mailbox that fails hides no other, and is told', async () => {
  mailboxes = { a: ['Clients'], b: new Error('unreadable'), c: [] };
  const { result } = renderHook(() => useFolderTreesForAccounts(['a', 'b', 'c']));
  assert.equal(result.current.status, 'loading');
  await pass(0);
  const { status, statusByAccount, byAccount } = result.current;
  // One mailbox with folders is enough for 'loaded' as a whole, whatever became of the other two.
  assert.deepEqual([status, statusByAccount], ['loaded', { a: 'loaded', b: 'error', c: 'empty' }]);
  assert.deepEqual(
    byAccount['a']!.map(({ label }) => label),
    ['Clients'],
  );

  mailboxes['b'] = ['House'];
  act(() => result.current.refresh('b'));
  await pass(0);
  // The last 'b' is the only further read: refreshing one mailbox leaves the others alone.
  assert.deepEqual([result.current.statusByAccount['b'], reads], ['loaded', ['a', 'b', 'c', 'b']]);
});

test('the folders that were there stay through a failure, and through a read that finds the same', async () => {
  mailboxes = { a: [] };
  const { result, unmount } = renderHook(() => useFolderTree('a'));
  await pass(0);
  assert.equal(result.current.status, 'empty');

  // Found while synchronising, which knows no pause
  mailboxes = { a: ['Clients'] };
  // Events come every 200 ms, so the pause of 250 ms never happens. The first waits from 0, and
  // the one at 1800 may delay by no more than the 200 ms left of the longest wait, so the read
  // falls at 2000. Those from 2000 on start a new wait, still pending when the loop ends at 3000:
  // two reads with the first one. The events for 'b' cause none.
  for (let times = 0; times < 15; times++) {
    emit('a', 'sync_status');
    emit('b');
    await pass(FOLDER_TREE_REFRESH_DEBOUNCE_MS - 50);
  }
  assert.deepEqual([result.current.status, reads.length], ['loaded', 2]);
  await pass(FOLDER_TREE_REFRESH_DEBOUNCE_MS);
  const { items } = result.current;

  emit();
  await pass(FOLDER_TREE_REFRESH_DEBOUNCE_MS);
  // Compares by identity: a read that finds the same must hand back the same array, or whatever
  // depends on it would draw again.
  assert.equal(result.current.items, items);
  mailboxes = { a: new Error('busy') };
  emit('a');
  await pass(FOLDER_TREE_REFRESH_DEBOUNCE_MS);
  assert.deepEqual([result.current.items, result.current.status], [items, 'error']);

  const readBefore = reads.length;
  // Leaves a read waiting at the moment of unmounting; it must be cancelled and the listener
  // removed.
  emit('a');
  unmount();
  await pass(10_000);
  assert.deepEqual([reads.length, listeners.size], [readBefore, 0]);
});

test('counts that nobody knows are no zeros', async () => {
  mailboxes = { a: ['Clients'] };
  counts = new Error('busy');
  const { result } = renderHook(() => useFolderTreesForAccounts(['a']));
  await pass(0);
  // The failed counts are caught apart from the folders, so 'Clients' is still there, marked as
  // uncounted.
  assert.deepEqual(
    [result.current.countsFailedAccountIds, result.current.byAccount['a']![0]!.countUnknown],
    [['a'], true],
  );
});

test('of a mailbox that the cloud alone serves from now on no folder stays', async () => {
  mailboxes = { 'platform:7': ['Imported'] };
  const { result } = renderHook(() => useFolderTree('platform:7'));
  await pass(0);
  assert.equal(result.current.items.length, 1);
  // An empty answer, not a failed read. A failure would keep 'Imported'; no folders for a platform
  // account replace the old ones and give the status 'error'.
  mailboxes = {};
  emit('platform:7');
  await pass(FOLDER_TREE_REFRESH_DEBOUNCE_MS);
  assert.equal(result.current.items.length, 0);
  assert.match(result.current.notice ?? '', /aren't on/);
});

test('a mailbox that was never on this computer is not empty', async () => {
  const { result } = renderHook(() => useFolderTree('platform:7'));
  await pass(0);
  assert.equal(result.current.status, 'error');
  assert.match(result.current.notice ?? '', /on this Mac yet/);
  const nobody = renderHook(() => useFolderTree(''));
  // A blank id is dropped before anything is read, so no status exists for it and 'idle' stands
  // in.
  assert.deepEqual(nobody.result.current, { items: [], status: 'idle', notice: null });
});

test('costly counts are read once for a burst, and a mailbox’s kind once for all', async () => {
  counts = [{ view: 'important', total: 1, unread: 1 }];
  const { result } = renderHook(() => useSidebarAccountMeta(['a', 'broken', ' ']));
  await pass(1);
  // The blank id gets no entry, and 'broken' lacks the kind and the view counts but keeps what
  // could be read.
  assert.deepEqual(result.current, {
    a: { snoozedCount: 1, viewCounts: counts, labelCatalogKind: 'gmail', discovery: null },
    broken: { snoozedCount: 1, discovery: null },
  });
  for (let times = 0; times < 9; times++) emit('a');
  await pass(15_000);
  // Nine events add a single 'views a', and neither catalog is asked for again so soon.
  assert.deepEqual(reads, ['catalog a', 'catalog broken', 'views a', 'views a']);
  await pass(60_000);
  emit('broken');
  await pass(1);
  // After a minute the catalog that failed is tried again, while the kind known for 'a' is not.
  assert.deepEqual(reads.slice(4), ['catalog broken', 'views a']);
});

test('what a new mailbox is shows as soon as its folders are known', async () => {
  isNew = true;
  const { result } = renderHook(() => useSidebarAccountMeta(['a']));
  const kind = () => result.current['a']?.labelCatalogKind;
  await pass(1);
  assert.equal(kind(), undefined);
  isNew = false;
  discovery = { discoveredAtMs: 1, systemCount: 5, labelCount: 0, attemptedAtMs: 1, lastErrorClass: null };
  emit('a');
  // One second is far less than the 15 that the tests of counts let pass: the kind must not wait
  // that long.
  await pass(1000);
  assert.equal(kind(), 'gmail');
});

test('tabs of the Inbox have no counts until they are known, and none after a failure', async () => {
  counts = [{ view: 'category:CATEGORY_SOCIAL', total: 2, unread: 1 }];
  const { result } = renderHook(() => useInboxCategoryCounts('a'));
  assert.equal(result.current, null);
  await pass(1);
  assert.deepEqual(result.current, counts);
  counts = new Error('busy');
  emit('a');
  await pass(15_000);
  // Unlike folders, which outlast a failed read, the old counts are given up.
  assert.equal(result.current, null);
});
