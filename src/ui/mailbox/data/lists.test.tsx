// @vitest-environment jsdom
import { act, cleanup, renderHook } from '@testing-library/react';
import assert from 'node:assert/strict';
import { afterEach, beforeEach, test, vi } from 'vitest';
import { IPC, PLATFORM_READ_IPC } from '../../../../bridge/channels.ts';
import { DEBOUNCE_MS } from '../../../data/live/deltaBridge.ts';
import { orderOf, passesFilter } from '../../../data/live/listRules.ts';
import type { ListThreadsRequest } from '../../../data/readerPort.ts';
import { exampleHeader } from '../../../data/search/exampleHeader.ts';
import type { EventOf } from '../../../engine/events.ts';
import type { ThreadHeader } from '../../../engine/mail.ts';
import { installTestBridge } from '../../testBridge.ts';
import type { AccountLoadStatuses } from '../accountLoad.ts';
import type { UnifiedFolderItem } from '../folders/folderModel.ts';
import { viewListScope, type ListScopeSelection } from '../listScope.ts';
import type { ThreadRowVM } from '../../message/viewModels.ts';
import { FOREGROUND_REFRESH_MS } from './foregroundRefresh.ts';
import { useInboxPager } from './inboxPager.ts';
import {
  useClassicRows,
  useFolderThreads,
  useMailList,
  useMergedRoleThreads,
  type ScopedListOptions,
} from './mailList.ts';
import { makeStableRowMapper } from './stableRows.ts';

const A = 'acc:a';
const B = 'acc:b';
/**
 * The Inbox of such an id is read through the cloud channel, while its other folders and views go
 * to the local store.
 */
const CLOUD = 'platform:7';

/** The higher the minute, the newer the conversation. */
const mail = (threadId: string, account_id: string, minute: number, fields: Partial<ThreadHeader> = {}) =>
  exampleHeader(threadId, { account_id, last_message_at: new Date(minute * 60_000).toISOString(), ...fields });
/**
 * Minutes fall by one from `newest`, so the number in a thread id is also its position from the
 * newest: `many(A, 300)` runs from minute 10,000 down to 9,701.
 */
const many = (account_id: string, count: number, newest = 10_000) =>
  Array.from({ length: count }, (_, nth) => mail(`${account_id}/${nth}`, account_id, newest - nth));
const idsOf = (rows: readonly ThreadRowVM[]) => rows.map(({ threadId }) => threadId).join(' ');

/** Answers as the store would, for each account what it holds, or why it cannot be read. */
let store: Record<string, ThreadHeader[] | Error>;
/**
 * While true, a cloud read never settles, so a test sees what the list shows without any answer.
 */
let isCloudSilent: boolean;
/**
 * Requests of both list channels in the order of their arrival, so tests can tell how often, and
 * from which offset, something was read.
 */
let asked: Partial<ListThreadsRequest>[];
let push: ReturnType<typeof installTestBridge>['push'];

// `store` is not reset here, so a test that reads mail must fill it before it renders. The fake
// clock has to stand before any hook sets a timer.
beforeEach(() => {
  vi.useFakeTimers();
  asked = [];
  isCloudSilent = false;
  ({ push } = installTestBridge({
    async [IPC.listThreads](request: ListThreadsRequest) {
      asked.push(request);
      // `accountIds` wins over `accountId`, and a mailbox that the store does not name counts as
      // empty, not as failed.
      const held = (request.accountIds ?? [request.accountId]).map((id) => store[id] ?? []);
      // One unreadable mailbox fails the whole request, even when the others in it hold mail.
      const failure = held.find((answer) => answer instanceof Error);
      if (failure) throw failure;
      const headers = (held as ThreadHeader[][]).flat().filter((header) => passesFilter(request, header));
      // `flat` and `filter` have made a new array, so sorting leaves `store` as the test wrote it.
      // Offsets count in the filtered and sorted list, which with `fromEnd` has the order that
      // `orderOf` gives for it.
      return headers
        .sort(orderOf(request.sort, undefined, request.fromEnd))
        .slice(request.offset, request.offset + request.limit);
    },
    // The count has nothing to do with what `store` holds, so a total of 57 can only come from
    // here and not from counting rows. For B the count fails.
    [IPC.countThreads]: async ({ accountId }: { accountId: string }) => {
      if (accountId === B) throw new Error('busy');
      return 57;
    },
    // No folders means that a cloud mailbox asked for alone was never synchronised here, which is
    // how `useMissingCopy` decides.
    [IPC.foldersForAccount]: async () => [],
    // Pages are cut from the array as it stands, without sorting, filtering or searching, so a
    // test that pages through cloud mail must list it newest first.
    [PLATFORM_READ_IPC.platformListThreads]: async (request: { accountId: string; offset: number; limit: number }) => {
      // Noted before the wait and the failure below, so reads that hang or fail are counted too.
      asked.push(request);
      if (isCloudSilent) await new Promise(() => {});
      const held = store[request.accountId];
      if (held instanceof Error) throw held;
      return { headers: held?.slice(request.offset, request.offset + request.limit), total: held?.length };
    },
  }));
});
// Hooks are unmounted while the fake clock still stands, so a timer they clear belongs to the
// clock that set it.
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

/**
 * Even with 0 ms this lets pending promises settle, and `act` applies the state they set, so
 * `pass()` means "let the answers arrive".
 */
const pass = (ms = 0) => act(() => vi.advanceTimersByTimeAsync(ms));
/**
 * Sends a change as the engine would and waits out the debounce, before which the list need not
 * have taken it up. Lists that `change` leaves out are empty.
 */
const tell = async (account_id: string, change: Partial<EventOf<'delta'>>) => {
  push(IPC.engineEvent, { event: 'delta', account_id, added: [], updated: [], removed: [], ...change });
  await pass(DEBOUNCE_MS);
};
const offsets = () => asked.map(({ offset }) => offset);

test('each mailbox is read and fails alone, and its changes reach the list without another read', async () => {
  store = {
    [A]: [mail('a1', A, 1), mail('a3', A, 3)],
    [B]: [mail('b2', B, 2)],
    'acc:c': new Error('could not be opened'),
  };
  // The store rejects any request that includes 'acc:c', so the rows of A and B can appear only if
  // they were also asked for without it.
  const { result } = renderHook(() => useClassicRows(A, [A, B, 'acc:c']));
  assert.equal(result.current.status, 'loading');
  await pass();
  const [a3] = result.current.all;
  const statuses: AccountLoadStatuses = { [A]: 'loaded', [B]: 'loaded', 'acc:c': 'error' };
  assert.deepEqual([idsOf(result.current.all), result.current.statusByAccount], ['a3 b2 a1', statuses]);

  const reads = asked.length;
  // b2 moves from minute 2 to 4 and so above a3. 'elsewhere' is newer than both but labelled
  // 'sent', so it must stay out of the Inbox. The number of reads stays the same, because the
  // change itself carries the headers.
  await tell(B, { updated: [mail('b2', B, 4)], added: [mail('elsewhere', B, 9, { labels: ['sent'] })] });
  assert.deepEqual([idsOf(result.current.all), asked.length], ['b2 a3 a1', reads]);
  assert.equal(result.current.all[1], a3, 'a row that did not change is the same row');

  // The store must hold the mail before the change is told, since for a mailbox that failed the
  // change leads to a new read.
  store['acc:c'] = [mail('c5', 'acc:c', 5)];
  await tell('acc:c', { added: [mail('c5', 'acc:c', 5)] });
  assert.equal(
    idsOf(result.current.all),
    'c5 b2 a3 a1',
    'what could not be read is read as soon as the engine has mail',
  );
});

test('several mailboxes page together without a gap between their rows', async () => {
  // A covers minutes 10,000 to 9,701 and B 9,900 to 9,201, so their rows interleave for 200
  // minutes, and after that only B has mail.
  store = { [A]: many(A, 300, 10_000), [B]: many(B, 700, 9_900) };
  const { result, rerender } = renderHook(({ visibleEnd }) => useClassicRows(A, [A, B], '', { visibleEnd }), {
    initialProps: { visibleEnd: 0 },
  });
  for (const visibleEnd of [0, 150, 400, 700, 999]) {
    rerender({ visibleEnd });
    await pass();
    // Sorting happens in a fresh array, since the store's own arrays must keep their order.
    const whole = [...(store[A] as ThreadHeader[]), ...(store[B] as ThreadHeader[])].sort(orderOf());
    const { all } = result.current;
    // The rows must be an unbroken beginning of the whole. If B were read only down to 9,801,
    // showing A's 9,750 already would leave out B's 9,800.
    assert.deepEqual(
      all.map(({ threadId }) => threadId),
      whole.slice(0, all.length).map(({ thread_id }) => thread_id),
    );
    // At least 200 rows beyond the view must be there: 350 for 150, 600 for 400, and for 999 no
    // more than the 1,000 that exist.
    assert.ok(all.length >= Math.min(visibleEnd + 200, 1000), `${all.length} rows for ${visibleEnd}`);
  }
  assert.equal(result.current.hasMore, false);
});

test('a long list goes to its end at once, reads on backwards from there, and back to its beginning', async () => {
  // A ends at minute 7,001 and B at 6,001, so the oldest thousand conversations all belong to B,
  // and a correct end cannot be half of each.
  store = { [A]: many(A, 3000, 10_000), [B]: many(B, 3000, 9_000) };
  const whole = Object.values(store)
    .flat()
    .toSorted(orderOf() as never) as ThreadHeader[];
  const { result, rerender } = renderHook(({ visibleEnd }) => useClassicRows(A, [A, B], '', { visibleEnd }), {
    initialProps: { visibleEnd: 0 },
  });
  await pass();
  // A negative `from` counts from the oldest end, so `isPart(-n)` demands exactly the last n
  // conversations.
  const isPart = (from: number, to?: number) =>
    assert.equal(
      idsOf(result.current.all),
      whole
        .slice(from, to)
        .map(({ thread_id }) => thread_id)
        .join(' '),
    );
  // `goTo` returns whether the list had to move, which is false when it already stands at that
  // end.
  const goTo = (end: 'first' | 'last', isElsewhere: boolean) =>
    act(() => assert.equal(result.current.ends!.goTo(end), isElsewhere));
  const reads = asked.length;
  goTo('last', true);
  // No time has passed since the jump, so the earlier rows must still be there until the end has
  // been read.
  isPart(0, result.current.all.length);
  await pass();
  // Fewer than four requests for 6,000 conversations: the middle is skipped, not paged through.
  assert.ok(asked.length - reads < 4);
  assert.deepEqual([result.current.ends!.isFromEnd, result.current.hasMore], [true, true]);
  isPart(-result.current.all.length);

  const before = result.current.all.length;
  // Everything read so far is now in view, so the list must read on, this time towards newer mail.
  rerender({ visibleEnd: before });
  await pass();
  assert.ok(result.current.all.length > before);
  const old = whole.at(-1)!;
  // The oldest conversation leaves the end at once. The new one, at minute 20,000, belongs far
  // above the part that is read from the end, so it must not show up there yet.
  await tell(old.account_id, { removed: [old.thread_id], added: [mail('new', A, 20_000)] });
  whole.pop();
  isPart(-result.current.all.length);

  // The beginning comes back without any time passing, and it already has the conversation that
  // arrived while the end was shown.
  goTo('first', true);
  whole.unshift(mail('new', A, 20_000));
  isPart(0, result.current.all.length);
  goTo('first', false);
});

test('during a first synchronisation a list keeps what someone can see, and reads on when they scroll', async () => {
  store = { [A]: [] };
  const { result, rerender } = renderHook(({ visibleEnd }) => useClassicRows(A, [A], '', { visibleEnd }), {
    initialProps: { visibleEnd: 0 },
  });
  await pass();
  assert.equal(result.current.status, 'empty');
  const all = many(A, 5000);
  store = { [A]: all };
  await tell(A, { added: all });
  // Of 5,000 conversations told at once the list holds 1,000, and `hasMore` stays true so that
  // scrolling can fetch the others.
  assert.deepEqual([result.current.all.length, result.current.hasMore], [1000, true]);
  rerender({ visibleEnd: 990 });
  await pass();
  assert.ok(result.current.all.length > 1190);
  // The number in the id equals the row's index only if nothing is missing or doubled where kept
  // rows and newly read ones meet.
  assert.equal(result.current.all.at(-1)?.threadId, `${A}/${result.current.all.length - 1}`);
});

/**
 * `rerender` replaces both props, so one that is left out goes back to 0; a test that raises
 * `nonce` also returns to the top of the list.
 */
function openFolder(accountId: string, folder: string | null, options: ScopedListOptions = {}) {
  const initialProps: { visibleEnd?: number; nonce?: number } = {};
  return renderHook(
    ({ visibleEnd = 0, nonce = 0 }) => useFolderThreads(accountId, folder, true, nonce, { ...options, visibleEnd }),
    { initialProps },
  );
}

test('a folder keeps a page ahead of what is in view, and counts what it holds', async () => {
  store = { [A]: many(A, 450) };
  const { result, rerender } = openFolder(A, 'inbox');
  await pass();
  rerender({ visibleEnd: 10 });
  await pass(1000);
  const { rows, hasMore, total, status } = result.current;
  // Pages of 200 overlap by one row: the second starts at 199, the last row held, so 200 + 199 =
  // 399 rows. The total of 57 shows that it is the store's count and not the number of rows.
  assert.deepEqual([rows.length, hasMore, total, status], [399, true, 57, 'loaded']);
  // 205 rows in view plus a page ahead go past 399, so the next read starts at 398 and reaches the
  // end at 450.
  rerender({ visibleEnd: 205 });
  await pass();
  assert.deepEqual([result.current.rows.length, result.current.hasMore, offsets()], [450, false, [0, 0, 199, 398]]);
});

test('whoever comes back to a list sees it at once, with what has changed since', async () => {
  store = { [A]: [mail('a1', A, 1), mail('a2', A, 2)] };
  const { result, rerender } = renderHook(({ folder }) => useFolderThreads(A, folder, true), {
    initialProps: { folder: 'inbox' },
  });
  await pass();
  rerender({ folder: 'sent' });
  // Rows of the folder that was left must not stand under the new one, not even while it loads.
  assert.deepEqual([result.current.rows.length, result.current.status], [0, 'loading']);
  // The Inbox is not open now, yet its kept rows must follow: a1 loses its place there and a3
  // gains one.
  await tell(A, { updated: [mail('a1', A, 1, { labels: ['archive'] })], added: [mail('a3', A, 3)] });
  rerender({ folder: 'inbox' });
  assert.equal(idsOf(result.current.rows), 'a3 a2');
  // The store now contradicts the change told above by lacking a3, so the final 'a2' can come only
  // from a new read.
  store = { [A]: [mail('a2', A, 2)] };
  rerender({ folder: 'sent' });
  rerender({ folder: 'inbox' });
  await pass();
  assert.equal(idsOf(result.current.rows), 'a2', 'and the store has the last word');
});

test('filter and order are the store’s, and what is read stays in its place until the list is opened again', async () => {
  const unread = { unread_count: 1 };
  const from = (name: string) => ({ participants: [{ display_name: name, email: `${name}@a.example` }] });
  store = {
    [A]: [
      mail('zoe', A, 3, { ...unread, ...from('Zoe') }),
      mail('bo', A, 2, from('Bo')),
      mail('al', A, 1, { ...unread, ...from('al') }),
    ],
  };
  const { result, rerender } = openFolder(A, 'inbox', { query: { filter: 'unread', sort: 'sender' } });
  await pass(1000);
  // Sender names are compared without regard to case; by character codes 'Zoe' would come before
  // 'al'.
  assert.equal(idsOf(result.current.rows), 'al zoe');
  assert.deepEqual(asked, [{ accountId: A, folder: 'inbox', filter: 'unread', sort: 'sender', limit: 30, offset: 0 }]);

  const read = mail('al', A, 1, from('al'));
  // al has been read and no longer passes the filter, but keeps its place so that it does not
  // vanish under the reader. bo never passed and stays out, while cy is unread and is sorted in
  // between the two.
  await tell(A, {
    updated: [read, mail('bo', A, 2, from('Bo'))],
    added: [mail('cy', A, 9, { ...unread, ...from('Cy') })],
  });
  assert.deepEqual([idsOf(result.current.rows), result.current.rows[0]!.unread], ['al cy zoe', false]);
  // The right side still reads the old store, whose first entry is zoe. With al read and cy gone,
  // a reload leaves zoe alone.
  store = { [A]: [read, ...(store[A] as ThreadHeader[]).slice(0, 1)] };
  rerender({ nonce: 1 });
  await pass();
  assert.equal(idsOf(result.current.rows), 'zoe');
});

test('a view over several mailboxes is one read, and a cloud mailbox without a copy here says so', async () => {
  store = { [B]: [mail('b1', B, 1, { starred: true })] };
  // With a second mailbox in the view the check for a missing copy does not apply, so the cloud
  // mailbox merely adds nothing and there is no notice.
  const starred = openFolder(CLOUD, null, { view: 'starred', accountIds: [CLOUD, B] });
  await pass(1000);
  assert.deepEqual([idsOf(starred.result.current.rows), starred.result.current.notice], ['b1', null]);
  assert.deepEqual(asked, [
    { accountId: CLOUD, accountIds: [CLOUD, B], folder: null, view: 'starred', limit: 30, offset: 0 },
  ]);
  await tell(B, { updated: [mail('b1', B, 1)] });
  assert.equal(starred.result.current.status, 'empty');

  // Asked for alone, the same mailbox has no folders here, so the list gives an error with a
  // reason instead of looking empty.
  const alone = openFolder(CLOUD, 'inbox');
  await pass();
  const { status, notice } = alone.result.current;
  assert.deepEqual([status, /aren't on this computer yet/.test(notice ?? '')], ['error', true]);

  store = { [B]: new Error('damaged') };
  const failing = openFolder(B, 'sent');
  await pass(1000);
  assert.deepEqual([failing.result.current.status, failing.result.current.total], ['error', null]);
});

test('a merged role names the mailboxes whose mail is missing', async () => {
  store = { [A]: many(A, 3), [B]: new Error('damaged') };
  const reads = [A, B].map((accountId) => ({ accountId, folder: 'inbox' }));
  const { result, rerender } = renderHook(({ nonce }) => useMergedRoleThreads(reads, true, nonce), {
    initialProps: { nonce: 0 },
  });
  await pass();
  // One readable mailbox is enough for 'loaded', so `failedAccountIds` is what tells that B's mail
  // is missing.
  assert.deepEqual(
    [result.current.rows.length, result.current.status, result.current.failedAccountIds],
    [3, 'loaded', [B]],
  );
  store = { [A]: new Error('damaged'), [B]: new Error('damaged') };
  rerender({ nonce: 1 });
  await pass();
  assert.deepEqual([result.current.rows.length, result.current.status], [3, 'error'], 'what was read before stays');
});

test('whatever is chosen, that list alone is read', async () => {
  store = { [A]: many(A, 2), [B]: many(B, 1) };
  // Only the fields that choosing a list needs are filled in, hence the cast. More than one owner
  // makes it a merged list, otherwise `accountId` says whose folder it is.
  const open = (role: string, accountId: string | null, owners: string[] = []): ListScopeSelection => {
    const mergedReads = owners.map((owner) => ({ accountId: owner, folder: role }));
    return {
      item: { role, opensMergedList: owners.length > 1, mergedReads } as unknown as UnifiedFolderItem,
      accountId,
    };
  };
  const starred = viewListScope({ key: 'view::starred', view: 'starred', accountIds: [A, B], label: 'Starred' }, A);
  // Two Inboxes or two folders of one role are separate scopes, yet must leave as a single request
  // that names both mailboxes.
  const both = { accountId: A, accountIds: [A, B], limit: 30, offset: 0 };
  const cases: [selection: ListScopeSelection | null, rows: number, request: Partial<ListThreadsRequest>][] = [
    [null, 3, { ...both, folder: 'inbox' }],
    [open('sent', null, [A, B]), 3, { ...both, folder: 'sent' }],
    [open('Ferries', B), 1, { accountId: B, folder: 'Ferries', limit: 30, offset: 0 }],
    [starred, 3, { ...both, folder: null, view: 'starred' }],
  ];
  const { result, rerender } = renderHook(
    ({ selection }) => useMailList({ accountIds: [A, B], activeAccountId: A, selection }),
    { initialProps: { selection: null as ListScopeSelection | null } },
  );
  for (const [selection, rows, request] of cases) {
    rerender({ selection });
    await pass();
    const { statusByAccount } = result.current;
    // `splice(0)` also empties `asked`, so each case is compared with its own requests alone. The
    // fake store does not look at the folder, so the request is what proves which list was read.
    assert.deepEqual([result.current.rows.length, asked.splice(0)], [rows, [request]]);
    const owners = selection?.accountId ? [selection.accountId] : [A, B];
    assert.deepEqual(statusByAccount, Object.fromEntries(owners.map((accountId) => [accountId, 'loaded'])));
  }
});

test('while the cloud searches, no other mail stands among what is found', async () => {
  store = { [CLOUD]: ['Tides', 'Boats'].map((subject, minute) => mail(subject, CLOUD, minute, { subject })) };
  const { result, rerender } = renderHook(({ text }) => useClassicRows(CLOUD, [CLOUD], text), {
    initialProps: { text: '' },
  });
  await pass();
  assert.equal(result.current.all.length, 2);
  // The cloud falls silent before the text changes, so 'Tides' can come only from mail read
  // earlier, and 'Boats' must go although no answer has arrived.
  isCloudSilent = true;
  rerender({ text: 'tides' });
  await pass(1000);
  assert.equal(idsOf(result.current.all), 'Tides');
});

test('cloud inboxes are read again when someone looks, and a failure is never an empty mailbox', async () => {
  store = { [CLOUD]: many(CLOUD, 250) };
  const { result, rerender } = renderHook(
    ({ visibleEnd }) => ({
      list: useClassicRows(CLOUD, [CLOUD], ' boat ', { visibleEnd }),
      pager: useInboxPager('unified'),
    }),
    { initialProps: { visibleEnd: 0 } },
  );
  await pass();
  // The search text goes out trimmed.
  assert.deepEqual(asked, [{ accountId: CLOUD, limit: 200, offset: 0, search: 'boat' }]);
  assert.deepEqual([result.current.list.all.length, result.current.pager?.hasMore], [200, true]);
  // The row `ROWS_AHEAD` beyond 120 is not among the first 200, so the list itself calls
  // `loadMore`, and the pager follows without being asked.
  rerender({ visibleEnd: 120 });
  await pass();
  assert.deepEqual([result.current.list.all.length, result.current.pager?.hasMore, offsets()], [250, false, [0, 200]]);

  const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
  // Changing the mocked `hidden` fires no event, so it is dispatched by hand. Three intervals then
  // pass without a read, because nobody is looking.
  document.dispatchEvent(new Event('visibilitychange'));
  await pass(3 * FOREGROUND_REFRESH_MS);
  assert.equal(asked.length, 2);
  store = { [CLOUD]: new Error('network error: unreachable') };
  hidden.mockReturnValue(false);
  document.dispatchEvent(new Event('visibilitychange'));
  await pass();
  const { all, statusByAccount, failureKindByAccount } = result.current.list;
  // The failed refresh leaves the 250 rows standing and is told by the status and its kind.
  assert.deepEqual([all.length, statusByAccount[CLOUD], failureKindByAccount[CLOUD]], [250, 'error', 'network']);
  await pass(FOREGROUND_REFRESH_MS);
  // Two pages, one read on becoming visible and one after the next interval: a failure does not
  // stop the refreshing.
  assert.equal(asked.length, 4);
});

test('the quieter of two cloud mailboxes has all its letters among those of the busy one', async () => {
  // Every fifth minute from 9,999 down to 9,704, so the quiet letters are spread over the first
  // 300 or so of the busy mailbox, which reaches past its first page.
  const quiet = Array.from({ length: 60 }, (_, nth) => mail(`quiet/${nth}`, 'platform:8', 9_999 - 5 * nth));
  store = { [CLOUD]: many(CLOUD, 900), 'platform:8': quiet };
  const whole = [...(store[CLOUD] as ThreadHeader[]), ...quiet].sort(orderOf());
  const { result, rerender } = renderHook(
    ({ visibleEnd }) => useClassicRows(CLOUD, [CLOUD, 'platform:8'], '', { visibleEnd }),
    { initialProps: { visibleEnd: 0 } },
  );
  for (const visibleEnd of [0, 150, 400, 960]) {
    rerender({ visibleEnd });
    await pass();
    // Compared only a little beyond the view, since further down rows of one mailbox may stand
    // before those of the other have been read.
    const inView = result.current.all.slice(0, visibleEnd + 50).map(({ threadId }) => threadId);
    assert.deepEqual(
      inView,
      whole.slice(0, visibleEnd + 50).map(({ thread_id }) => thread_id),
    );
  }
  assert.equal(result.current.hasMore, false);
});

test('a new minute changes only the rows that tell another time', () => {
  // 'old' lies 40 days before 'today', so one more day does not change how its time is told.
  const headers = [mail('today', A, 0), mail('old', A, -60 * 24 * 40)];
  // Shared by both mappers and keyed by the header object, it lets the second mapper hand back a
  // row that the first one made.
  const known = new WeakMap<ThreadHeader, never>();
  const noon = new Date(1970, 0, 1, 12).getTime();
  const [today, old] = makeStableRowMapper(noon, known)(headers);
  const [yesterday, stillOld] = makeStableRowMapper(noon + 86_400_000, known)(headers);
  assert.notEqual(yesterday, today);
  assert.equal(stillOld, old);
});
