// @vitest-environment jsdom
import { act, cleanup, renderHook } from '@testing-library/react';
import assert from 'node:assert/strict';
import { afterEach, beforeEach, test, vi } from 'vitest';
import { IPC } from '../../../../bridge/channels.ts';
import type { LiveHybridSearchResult, SearchRequest } from '../../../data/readerPort.ts';
import { exampleHeader } from '../../../data/search/exampleHeader.ts';
import type { ThreadHeader } from '../../../engine/mail.ts';
import { installTestBridge } from '../../testBridge.ts';
import type { UnifiedFolderItem } from '../folders/folderModel.ts';
import type { ListScopeSelection } from '../listScope.ts';
import { NEWS_AFTER_MS, SEARCH_AFTER_MS, useListSearch, type ListSearchRequest } from './listSearch.ts';
import { searchRequestOf, searchScopeLine, searchScopeOf } from './searchScope.ts';

const A = 'acc:a';
const B = 'acc:b';
const CLOUD = 'platform:7';

const mail = (threadId: string, fields: Partial<ThreadHeader> = {}) =>
  exampleHeader(threadId, { account_id: A, subject: `About ${threadId}`, ...fields });

let asked: SearchRequest[];
let answer: (request: SearchRequest) => LiveHybridSearchResult | Promise<LiveHybridSearchResult>;
let push: ReturnType<typeof installTestBridge>['push'];

beforeEach(() => {
  vi.useFakeTimers();
  asked = [];
  ({ push } = installTestBridge({
    async [IPC.search](request: SearchRequest) {
      asked.push(request);
      return answer(request);
    },
  }));
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));

const folder = (role: string, fields: Partial<UnifiedFolderItem> = {}): ListScopeSelection => ({
  item: { role, label: role, opensMergedList: false, mergedReads: [], ...fields } as unknown as UnifiedFolderItem,
  accountId: fields.accountId ?? null,
});
const merged = (...accountIds: string[]) =>
  folder('sent', {
    opensMergedList: true,
    mergedReads: accountIds.map((accountId) => ({ accountId, folder: 'sent' })),
  });

const STARRED = { key: '', view: 'starred' as const, accountIds: [A], label: '' };

test('a search asks the mailboxes of the open list, and says so', () => {
  const view = { ...folder('view::starred'), view: STARRED };
  const cases: [selection: ListScopeSelection | null, request: Partial<SearchRequest> | null, line: string][] = [
    [null, { accountId: A, accountIds: [A, B] }, 'Searching all synced mail in 2 mailboxes'],
    [folder('Trips', { accountId: B }), { accountId: B, folder: 'Trips' }, 'Searching all of Trips'],
    [merged(A, B), { accountId: A, accountIds: [A, B], folder: 'sent' }, 'Searching all of sent in 2 mailboxes'],
    [merged(A, CLOUD), { accountId: A, folder: 'sent' }, 'Searching all of sent'],
    [folder('inbox', { accountId: CLOUD }), null, 'Filtering the messages loaded in this view'],
    [view, null, 'Filtering the messages loaded in this view'],
  ];
  for (const [selection, request, line] of cases) {
    const found = searchScopeOf(selection, [A, B, CLOUD], A);
    const wanted = request && { ...request, query: 'boat', limit: 100 };
    assert.deepEqual([found && searchRequestOf(found, 'boat'), searchScopeLine(found, selection)], [wanted, line]);
  }
});

function search(request: Partial<ListSearchRequest>) {
  const initialProps: ListSearchRequest = {
    term: '',
    selection: null,
    accountIds: [A, B],
    activeAccountId: A,
    loaded: [mail('boats'), mail('cakes')],
    now: 0,
    ...request,
  };
  const { result, rerender } = renderHook(useListSearch, { initialProps });
  return {
    type: (term: string, more: Partial<ListSearchRequest> = {}) => rerender({ ...initialProps, term, ...more }),
    ids: () => result.current.rows?.map(({ threadId }) => threadId).join(' '),
    said: () => [result.current.isComplete, result.current.scopeLine],
    isOver: () => result.current.isOver,
  };
}

test('what is loaded answers at once, the mailbox once the typing rests, and late answers are not heard', async () => {
  const late = Promise.withResolvers<LiveHybridSearchResult>();
  answer = ({ query }) => (query === 'boat' ? late.promise : { headers: [mail('boats'), mail('old')] });
  const { type, ids, said } = search({});
  type('boa');
  assert.deepEqual([ids(), said()[0]], ['boats', false]);
  await pass(SEARCH_AFTER_MS - 1);
  type('boat');
  await pass(SEARCH_AFTER_MS);
  type('boats');
  await pass(SEARCH_AFTER_MS);
  assert.deepEqual([ids(), asked.map(({ query }) => query)], ['boats old', ['boat', 'boats']]);
  late.resolve({ headers: [] });
  await pass(0);
  assert.equal(ids(), 'boats old');
  type(' ');
  assert.equal(ids(), undefined);
});

test('a whole mailbox answers with what is here, then with what its server knows; a failure leaves what is loaded', async () => {
  const server = Promise.withResolvers<LiveHybridSearchResult>();
  answer = ({ localOnly }) => (localOnly ? { headers: [mail('here')] } : server.promise);
  const one = search({ accountIds: [A] });
  one.type('x');
  await pass(SEARCH_AFTER_MS);
  assert.equal(one.ids(), 'here');
  server.resolve({ headers: [mail('here'), mail('there')] });
  await pass(0);
  assert.equal(one.ids(), 'here there');

  answer = () => Promise.reject(new Error('busy'));
  const failing = search({});
  failing.type('boat');
  await pass(SEARCH_AFTER_MS);
  assert.deepEqual(
    [failing.ids(), ...failing.said()],
    ['boats', false, 'Full-mailbox search unavailable — filtering this view only'],
  );
  assert.equal(failing.isOver(), true);
  failing.type('boathouse');
  assert.equal(failing.isOver(), false);
  // Nobody else is asked for what a view shows.
  const inView = search({ selection: { ...folder('view::starred'), view: STARRED } });
  inView.type('boathouse');
  assert.equal(inView.isOver(), true);
});

test('mail in the cloud is searched there, and until it has answered nobody says that nothing was found', async () => {
  const inCloud = (threadId: string) => mail(threadId, { account_id: CLOUD });
  const { type, ids, said, isOver } = search({ accountIds: [CLOUD], loaded: [inCloud('boats'), inCloud('cakes')] });
  const cloud = { term: '', isOver: true, mailboxes: 1 };
  type('boat', { cloudSearch: cloud });
  assert.deepEqual([ids(), isOver(), said()[1]], ['boats', false, 'Searching one Inbox in Tavren']);
  type('boat', { cloudSearch: { ...cloud, term: 'boat', isOver: false } });
  assert.equal(isOver(), false);
  type('boat', { cloudSearch: { ...cloud, term: 'boat' }, loaded: [inCloud('by its text')] });
  assert.deepEqual([ids(), isOver()], ['by its text', true]);
});

test('mail that comes later joins what was found, also where the server answers only then', async () => {
  const server = Promise.withResolvers<LiveHybridSearchResult>();
  let here: ThreadHeader[] = [];
  answer = ({ localOnly }) => (localOnly ? { headers: here } : server.promise);
  const { type, ids } = search({ accountIds: [A], loaded: [] });
  const arrive = async (accountId: string, ...all: ThreadHeader[]) => {
    here = all;
    act(() => push(IPC.engineEvent, { event: 'delta', account_id: accountId, added: all, updated: [], removed: [] }));
    await pass(NEWS_AFTER_MS);
  };
  type('code');
  await pass(SEARCH_AFTER_MS);
  assert.equal(ids(), '');
  await arrive(A, mail('first'));
  assert.equal(ids(), 'first');
  server.resolve({ headers: [mail('old')] });
  await pass(0);
  assert.equal(ids(), 'first old');
  await arrive(A, mail('first'), mail('second'));
  assert.equal(ids(), 'first old second');
  const before = asked.length;
  await arrive(B, mail('other'));
  assert.equal(asked.length, before);
});

test('what was found follows the engine: read, archived, thrown away, taken back, gone', async () => {
  answer = () => ({ headers: ['read', 'filed', 'binned', 'gone'].map((id) => mail(id, { unread_count: 1 })) });
  const { type, ids } = search({});
  type('about');
  await pass(SEARCH_AFTER_MS);
  const updated = [
    mail('read'),
    mail('filed', { labels: ['archive'] }),
    mail('binned', { labels: ['trash'] }),
    mail('new'),
  ];
  const hear = (updated: ThreadHeader[], removed: string[] = []) =>
    act(() => push(IPC.engineEvent, { event: 'delta', account_id: A, added: [], updated, removed }));
  hear(updated, ['gone']);
  assert.equal(ids(), 'filed read');
  // What one had begun to answer in it stays among the drafts.
  hear([mail('binned', { labels: ['drafts', 'trash'], unread_count: 0 })]);
  assert.equal(ids(), 'filed read');
  hear([mail('binned')]);
  assert.equal(ids(), 'binned filed read');

  const inBin = (labels: ThreadHeader['labels']) => [mail('lost', { labels })];
  answer = () => ({ headers: inBin(['trash']) });
  const bin = search({ selection: folder('trash'), loaded: [] });
  bin.type('about');
  await pass(SEARCH_AFTER_MS);
  hear(inBin(['inbox']));
  assert.equal(bin.ids(), '');
  hear(inBin(['trash']));
  assert.equal(bin.ids(), 'lost');
});
