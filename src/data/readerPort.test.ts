/*
 * Checks the reader port against a bridge that has only its mandatory members, recording each list
 * request to see what a page fetcher sends. Calls that lack a channel either fail or fall back to
 * an answer that cannot mislead.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { createIpcReaderPort, ReaderChannelUnavailableError, type ReaderBridge } from './readerPort.ts';

test('a page asks for a scope as one request, and an older bridge fails what it cannot answer', async () => {
  const requests: unknown[] = [];
  const folderCounts = [{ folder: 'inbox', total: 1, unread: 0 }];
  const bridge: ReaderBridge = {
    getInitialPage: async () => null,
    listThreads: async (request) => (requests.push(request), []),
    getThreadMessages: async () => [],
    search: async () => ({ headers: [], serverWarning: 'slow' }),
    folderCounts: async () => folderCounts,
  };
  const port = createIpcReaderPort(bridge);
  const accountIds = ['a', 'b'];
  const fetchPage = port.pageFor({ kind: 'folder', accountIds, folder: 'inbox' }, { sort: 'sender', filter: 'unread' });
  // The limit of 900 is cut to `MAX_PAGE`, 500, while the offset passes unchanged.
  await fetchPage(200, 900);
  assert.deepEqual(requests, [
    { accountId: 'a', accountIds, folder: 'inbox', sort: 'sender', filter: 'unread', limit: 500, offset: 200 },
  ]);
  // The fetcher is async, so the error arrives as a rejection when a page is asked for, not from
  // `pageFor` itself.
  await assert.rejects(port.pageFor({ kind: 'view', accountIds: [], view: 'all' })(0, 1), /the scope has no account/);

  const unanswered = [
    port.countThreads({ accountId: 'a', folder: null }),
    port.getThread('t'),
    port.folderDiscoveryForAccount('a'),
    port.viewCountsForAccount('a'),
    port.getInitialPageForAccount('a'),
  ];
  for (const call of unanswered) await assert.rejects(call, ReaderChannelUnavailableError);
  // Strict equality shows that the bridge's general counts are handed on as they are.
  assert.equal(await port.folderCountsForAccount('a'), folderCounts);
  assert.deepEqual(await port.threadIdsMatching({ accountId: 'a', folder: 'f', kind: 'sender', key: 'k' }), {
    total: null,
    threadIds: [],
  });
});
