// @vitest-environment jsdom
import { act, render, renderHook } from '@testing-library/react';
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { EngineEvent, EventOf } from '../../engine/events.ts';
import type { MessageModel, ThreadHeader } from '../../engine/mail.ts';
import type { InitialThreadPage, ReaderBridge } from '../readerPort.ts';
import { exampleHeader } from '../search/exampleHeader.ts';
import type { FolderCounts } from '../threadLists.ts';
import { createRealDataSource, resolveLiveDataSource, type LiveDataSourceDeps } from './dataSource.ts';
import { DataSourceProvider, PageDataSource, useDataSource, useLiveDataSource } from './DataSourceProvider.tsx';
import { DEBOUNCE_MS } from './deltaBridge.ts';
import { useFolderCounts } from './folderCounts.ts';
import { EMPTY_MESSAGES, useMessageBody } from './messageBody.ts';
import { ThreadCollection } from './threadCollection.ts';
import { useThreadList } from './useThreadList.ts';

const A = 'acc:a@mail.example';
const B = 'acc:b@mail.example';

const header = (threadId: string, account_id = A) => exampleHeader(threadId, { account_id });
const delta = (account_id: string, ...added: ThreadHeader[]): EventOf<'delta'> => ({
  event: 'delta',
  account_id,
  added,
  updated: [],
  removed: [],
});
const page = (accountId: string, ...headers: ThreadHeader[]): InitialThreadPage => ({
  accountId,
  folder: 'inbox',
  headers,
  total: headers.length,
});

/**
 * An event feed driven by hand. `listeners` is open to the tests, so that they can count who is
 * still subscribed.
 */
function createEngine() {
  const listeners = new Set<(event: EngineEvent) => void>();
  return {
    listeners,
    subscribe(callback: (event: EngineEvent) => void) {
      listeners.add(callback);
      return () => void listeners.delete(callback);
    },
    // Goes over a copy, because a listener may subscribe another while it is called, and a Set
    // also visits what is added during its walk.
    say: (event: EngineEvent) => [...listeners].forEach((listener) => listener(event)),
  };
}

/**
 * Runs inside `act`, so that React has applied the resulting state before the next assertion. Even
 * 0 ms lets promises that are already settled run their callbacks first.
 */
const pause = (ms = 0) => act(() => new Promise((resolve) => setTimeout(resolve, ms)));

/**
 * The cast hides what is absent: a method not given in `more` is undefined at run time, and only
 * `listThreads` has a default.
 */
const bridgeWith = (more: Partial<LiveDataSourceDeps['readerBridge']>) =>
  ({ listThreads: async () => [], ...more }) as ReaderBridge;

test('the page shows the active account alone, and misses no change while it changes the account', async () => {
  const engine = createEngine();
  const mail = new Map([[A, page(A, header('a1'))]]);
  const deps: LiveDataSourceDeps = {
    subscribeEvents: engine.subscribe,
    readerBridge: bridgeWith({
      async getInitialPageForAccount(accountId) {
        const answer = mail.get(accountId) ?? null;
        // The engine goes on while the answer is on its way.
        if (answer) engine.say(delta(accountId, header(`${accountId.slice(4, 5)}2`, accountId)));
        return answer;
      },
    }),
  };
  function List() {
    const source = useDataSource();
    return source && <Rows collection={source.collection} />;
  }
  function Rows({ collection }: { collection: ThreadCollection }) {
    return useThreadList(collection)
      .map(({ thread_id }) => thread_id)
      .join(' ');
  }
  function Page({ accountId }: { accountId: string }) {
    const { source, sourceMode, subscribeEvents } = useLiveDataSource(deps, accountId);
    return (
      <DataSourceProvider source={source} subscribeEvents={subscribeEvents}>
        {sourceMode}: <List />
      </DataSourceProvider>
    );
  }

  const { container, rerender, unmount } = render(<Page accountId={A} />);
  // Waits longer than the debounce, since changes may reach the list only after it.
  await pause(DEBOUNCE_MS + 10);
  assert.equal(container.textContent, 'live: a1 a2');
  // `b0` belongs to the account that is not shown, so it must be missing from the list below.
  engine.say(delta(B, header('b0', B)));
  engine.say(delta(A, header('a3')));
  await pause(DEBOUNCE_MS + 10);
  assert.equal(container.textContent, 'live: a1 a2 a3');

  // The second account was just added: it has no mail until the engine tells of some.
  rerender(<Page accountId={B} />);
  await pause();
  // The answer for this account was null: the mode turns to `mock` and the view has no source to
  // draw rows from.
  assert.equal(container.textContent, 'mock: ');
  // The page has to be in place before the event, because the event itself sets off the next
  // request.
  mail.set(B, page(B, header('b1', B)));
  engine.say(delta(B, header('b1', B)));
  await pause(DEBOUNCE_MS + 10);
  assert.equal(container.textContent, 'live: b1 b2');

  rerender(<Page accountId={A} />);
  // Checked without a pause, so the rows come from the list that stayed open, not from the fresh
  // read that has only begun.
  assert.equal(container.textContent, 'live: a1 a2 a3', 'whoever comes back sees no empty list');
  unmount();
  // That fresh read is still under way at `unmount`. The pause lets it end, and nothing may be
  // left listening afterwards.
  await pause();
  assert.equal(engine.listeners.size, 0);
});

test('the page reads no list for its source until a view needs that, and then the active account’s', async () => {
  const asked: string[] = [];
  const readerBridge = bridgeWith({
    // Its account differs from those asked for, so a read that went past the active account would
    // show as `acc:configured`.
    getInitialPage: async () => page('acc:configured'),
    getInitialPageForAccount: async (accountId) => (asked.push(accountId), page(accountId)),
  });
  const View = ({ isNeeded }: { isNeeded: boolean }) => useDataSource(isNeeded)?.accountId ?? 'none';
  // `deps` is a new object at each render. The hook keeps the first one, so only the account and
  // the need for a source can start a read.
  const shown = (accountId: string | null, ...views: boolean[]) => (
    <PageDataSource deps={{ readerBridge }} activeAccountId={accountId}>
      {views.map((isNeeded, index) => (
        // oxlint-disable-next-line react/no-array-index-key -- they stay where they are
        <View key={index} isNeeded={isNeeded} />
      ))}
    </PageDataSource>
  );
  const { container, rerender } = render(shown(A, false));
  // The cases build on each other: one page is rendered again and `asked` grows. In the second a
  // view asks for the source, but without an account nothing is read; the need is remembered, and
  // the third reads once. A view that needs nothing shows `none` even beside an open source.
  const cases: [accountId: string | null, views: boolean[], text: string, asked: string[]][] = [
    [A, [false], 'none', []],
    [null, [false, true], 'nonenone', []],
    [A, [false, true], `none${A}`, [A]],
    [B, [false, true], `none${B}`, [A, B]],
  ];
  for (const [accountId, views, text, reads] of cases) {
    rerender(shown(accountId, ...views));
    await pause();
    assert.deepEqual([container.textContent, asked], [text, reads]);
  }
});

test('the source is live, absent or failed, and says so', async () => {
  const warnings: string[] = [];
  const resolve = async (bridge: Partial<ReaderBridge>) => {
    const { source, sourceMode } = await resolveLiveDataSource(
      { readerBridge: bridgeWith(bridge), warn: (line) => void warnings.push(line) },
      A,
    );
    return [sourceMode, source?.accountId];
  };
  // A bridge without `getInitialPageForAccount` still gives a live source when its one page
  // belongs to the account asked for.
  assert.deepEqual(await resolve({ getInitialPage: async () => page(A) }), ['live', A]);
  assert.deepEqual(await resolve({ getInitialPageForAccount: async () => null }), ['mock', undefined]);
  // Having no mail yet is no failure, so the null answer has left no warning.
  assert.deepEqual(warnings, []);
  const failing = async () => {
    throw new Error('damaged');
  };
  assert.deepEqual(await resolve({ getInitialPageForAccount: failing }), ['mock', undefined]);
  // The dot does not match a line break and the anchors span the whole text, so this also proves
  // that there was just one warning.
  assert.match(warnings.join('\n'), /^.*mock data.*damaged$/);
  assert.deepEqual(await resolveLiveDataSource(), { source: null, sourceMode: 'mock' });
});

test('a source over a reader of its own pages until it is closed, and closes once', async () => {
  let isOpen = true;
  const config = {
    dbPath: '/store',
    accountId: A,
    folder: 'inbox',
    initialPageSize: 1,
    readerOptions: { busyTimeoutMs: 1 },
  };
  const source = createRealDataSource(config, (dbPath, options) => {
    assert.deepEqual([dbPath, options], ['/store', { busyTimeoutMs: 1 }]);
    return {
      listThreads(accountId, folder, limit, offset) {
        if (offset === 9) throw new Error('damaged');
        // The id repeats the arguments, so the assertions can read from a row how the reader was
        // called.
        return [header([accountId, folder, limit, offset].join(' '))];
      },
      getThreadMessages: () => [],
      folderCounts: (folder) => ({ folder, total: 0, unread: 0 }),
      close() {
        // Fails on a second call, which is how closing the source twice below shows that the
        // reader is closed once.
        assert.ok(isOpen);
        isOpen = false;
      },
    };
  });
  assert.equal(source.collection.list()[0]?.thread_id, `${A} inbox 1 0`);
  // `fetchPage` takes the offset first and the reader the limit first: (5, 2) arrives as limit 2,
  // offset 5.
  assert.equal((await source.fetchPage!(5, 2))[0]?.thread_id, `${A} inbox 2 5`);
  await assert.rejects(source.fetchPage!(9, 2), { message: 'damaged' });
  source.close();
  source.close();
  // Offset 9 made the open reader throw. The empty page shows that a closed source no longer asks
  // it.
  assert.deepEqual([isOpen, await source.fetchPage!(9, 2)], [false, []]);
});

test('counts that could not be read are unknown, never zero', async () => {
  const collection = new ThreadCollection();
  // One answer for each read, in order: a promise kept, a promise broken, a plain value and a
  // throw, since a reader may answer at once or later.
  const answers: (() => FolderCounts | Promise<FolderCounts>)[] = [
    () => Promise.resolve({ folder: 'inbox', total: 12, unread: 3 }),
    () => Promise.reject(new Error('busy')),
    () => ({ folder: 'inbox', total: 11, unread: 2 }),
    () => {
      throw new Error('closed');
    },
  ];
  const reader = { folderCounts: () => answers.shift()!() };
  const { result } = renderHook(() => useFolderCounts(reader, collection, 'inbox'));
  const seen = [result.current];
  // The first pass only waits for the read begun by rendering. The others apply an empty batch,
  // which changes no row but still makes the hook count again.
  for (const change of [false, true, true, true]) {
    if (change) act(() => void collection.applyBatch([], []));
    await pause();
    seen.push(result.current);
  }
  // The first entry was taken before any answer came: zeros, but not marked unknown. A failure
  // drops the earlier 12 and 3 instead of keeping them, and the next good answer clears the mark.
  assert.deepEqual(
    seen.map(({ total, unread, unknown }) => [total, unread, unknown]),
    [
      [0, 0, undefined],
      [12, 3, undefined],
      [0, 0, true],
      [11, 2, undefined],
      [0, 0, true],
    ],
  );
});

test('a conversation shows its own messages, and stays in view while it is read again', async () => {
  const engine = createEngine();
  // Reads stay open here until the test answers them, so it decides in which order they end.
  const pending: { threadId: string; answer: (texts: string | Error) => void }[] = [];
  const reader = {
    getThreadMessages: (threadId: string) =>
      new Promise<MessageModel[]>((resolve, reject) => {
        const answer = (text: string | Error) =>
          text instanceof Error ? reject(text) : resolve([{ thread_id: threadId, body_text: text } as MessageModel]);
        pending.push({ threadId, answer });
      }),
  };
  const options = { subscribeEvents: engine.subscribe, liveRefreshMs: 20 };
  const initialProps: { threadId: string | null; nonce: number } = { threadId: 'a', nonce: 0 };
  const { result, rerender, unmount } = renderHook(
    ({ threadId, nonce }: typeof initialProps) => useMessageBody(reader, threadId, nonce, options),
    { initialProps },
  );
  const shown = () => {
    const { messages, loading, error } = result.current;
    return [messages[0]?.body_text, loading, error?.message];
  };
  // Answers the oldest open read of that conversation and removes it. There must be one: with an
  // index of -1, `splice` would take the last read, whatever its conversation.
  const answerTo = async (threadId: string, text: string | Error) => {
    const index = pending.findIndex((read) => read.threadId === threadId);
    pending.splice(index, 1)[0]!.answer(text);
    await pause();
  };

  // Changes the conversation while the read of `a` is open. Its late answer must neither show nor
  // end the loading of `b`.
  rerender({ threadId: 'b', nonce: 0 });
  await answerTo('a', 'late');
  assert.deepEqual(shown(), [undefined, true, undefined]);
  await answerTo('b', new Error('gone'));
  assert.deepEqual(shown(), [undefined, false, 'gone']);
  // A new `nonce` reads the same conversation again, and success clears the error.
  rerender({ threadId: 'b', nonce: 1 });
  await answerTo('b', 'body');
  assert.deepEqual(shown(), ['body', false, undefined]);

  // The change to `a` concerns another conversation, and the two to `b` fall within one 20 ms
  // refresh interval. So a single read is open after 40 ms, with the old body still shown and
  // `loading` false.
  engine.say(delta(A, header('a')));
  engine.say(delta(A, header('b')));
  engine.say(delta(A, header('b')));
  await pause(40);
  assert.deepEqual([pending.length, ...shown()], [1, 'body', false, undefined]);
  await answerTo('b', 'body, changed');
  assert.equal(shown()[0], 'body, changed');

  assert.equal(engine.listeners.size, 1);
  rerender({ threadId: null, nonce: 1 });
  // Without a conversation the hook stops listening at once. It gives the shared empty array
  // itself, compared by identity, so that the value stays the same from render to render.
  assert.deepEqual([engine.listeners.size, result.current.messages === EMPTY_MESSAGES], [0, true]);
  unmount();
});
